// What is not a single dataset: folders, plain files, whole geodatabases.
//
// Each answers where its copy lies, so that whoever names the source can name the copy. Data that the server
// has, and what lies in the package already, stays: then that is the source's own path. Metadata files lose
// what tells of this machine.
#pragma once

#include "platform/geodatabase/dataelement.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// The work of a package of a folder: the folder's content goes into the package folder, and its documents and
// layer files are pointed at the copies. Throws, before anything is written, when the package lies in the
// folder.
void packFolder(PackageRun& run, const String& folder);

// What lay at a path below `from` when that was copied to `to`; empty for other paths.
String placeInCopy(const String& path, const String& from, const String& to);

// The copy of a file that came with the folder that is packed; empty for others.
String placeThatCame(const PackageRun& run, const String& file);

// A folder with all that it holds, into one that is there. Nothing is copied when a file has its name there
// already.
void copyWholeFolder(const String& from, const String& to);

// Files of one folder into another one, each with what belongs to it: all or none. What is there already stays.
void copyFilesOf(PackageRun& run, const String& folder, const std::vector<String>& names, const String& to);

// One file, no document. Metadata loses what tells of this machine, a connection its password.
void copyFileAsItMayTravel(const String& from, const String& to);

// A workspace or folder with all that it holds, for elements of one. Marks its target as copied whole.
ComPtr<IDataElement> copyWorkspace(PackageRun& run, IDataElement& source);

// A plain file, a map document or a layer file, into the common data.
ComPtr<IDataElement> copyFileData(PackageRun& run, IDataElement& source);

// A folder's content into another one, which may exist. Without `allFolders` only sub-folders that are data
// come along.
void copyFolderToFolder(PackageRun& run, const String& from, const String& to, bool allFolders);

}  // namespace qiro::consolidation
