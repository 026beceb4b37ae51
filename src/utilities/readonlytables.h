// Tables that are read and never written here: whoever copies one copies its file. And files that no geodatabase takes.
#pragma once

#include "platform/com/answer.h"
#include "platform/datafiles/dataformats.h"
#include "platform/text/filesystempath.h"

namespace qiro {

inline bool isWorkbook(const FileSystemPath& path) { return path.GetExtension().StartsWithNoCase(L".xls"); }
inline bool isReadOnlyTable(const FileSystemPath& path) {
  return isWorkbook(path) || formatOf(path.view()).kind == DataFormatKind::textTable;
}

// Nobody would find a plain file in a geodatabase.
inline Failure needsFolder(const String& file) {
  return {E_INVALIDARG,
          L"'" + file.str() + L"' is a file of a kind that geodatabases do not keep: copy it into a folder."};
}

}  // namespace qiro
