// Tables that are read and never written here: whoever copies one copies its file.
#pragma once

#include "platform/text/dataformats.h"
#include "platform/text/filesystempath.h"

namespace qiro {

inline bool isWorkbook(const FileSystemPath& path) { return path.GetExtension().StartsWithNoCase(L".xls"); }
inline bool isReadOnlyTable(const FileSystemPath& path) {
  return isWorkbook(path) || formatOf(path.view()).kind == DataFormatKind::textTable;
}

}  // namespace qiro
