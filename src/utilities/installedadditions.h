// What is installed beside this installation, with help and toolboxes of its own. For the files of this
// folder.
#pragma once

#include <vector>

#include "platform/text/filesystempath.h"

namespace qiro {

// The folders of extensions, in the order in which they are registered.
std::vector<FileSystemPath> extensionFolders();

// The folders "qiro" inside the packages of the scripting runtime. The runtime is the installation's own
// ("Python32", "bin/Python"), the one that the registry names, or the system's.
std::vector<FileSystemPath> scriptingPackageFolders();

}  // namespace qiro
