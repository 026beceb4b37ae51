// Copies of data as files: plain files and folders, whole geodatabases, and datasets that copy themselves.
//
//   FolderPaste(name, L"/data/city.gdb", nullptr, L"/backup/town.gdb");
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/gp/datatype.h"
#include "platform/text/string.h"

namespace qiro::GeoprocessingUtil {

// The destination is the path of the copy. It stands there whole or, after a failure, not at all.
HRESULT FolderPaste(IName* source, String sourcePath, IGPDataType* dataType, String destinationPath);

// Its three steps: for names of files, of datasets and of workspaces. 0 for a failure; `handled` says whether
// the name was of the step's kind.
int FolderPasteFileNames(IName* name, String destinationPath, bool* handled);
int FolderPasteDatasetNames(IName* name, String destinationPath, bool* handled);
int FolderPasteWorkspaceNames(IName* name, String destinationPath, bool* handled);

// A folder as a workspace of the dataset's kind, made when it is missing; null when that cannot be.
void GetDestinationWorkspace(IDatasetName* dataset, String folder, IWorkspace** workspace, int& flag);

// Takes blanks and then one delimiter off each end; 0 for none.
void StripDelimiters(String& text, wchar_t prefix, wchar_t suffix);

// The files behind a name, its metadata (.xml) among them, and the folder they lie in.
void ExtractFileNamesToPaste(IName* name, int& count, String& folder, IFileNames** files);

// Whether a name ends in a mark such as " - Copy", or in the mark and a number. `prefix`: what is before it.
int NameContainsCopyString(const String& name, const String& copyString, String& prefix);

// Copies files and folders into a folder, replacing files; 0 when one of them fails. `flags` has no effect:
// nobody is asked.
int CopyFiles(IFileNames* files, const wchar_t* destinationFolder, unsigned short flags);

}  // namespace qiro::GeoprocessingUtil
