// Toolboxes of the installation that need programs which are not there. For the files of this folder.
#pragma once

#include <vector>

#include "platform/text/filesystempath.h"

namespace qiro {

// Reads a list of "PROGRAM TOOLBOX.tbx" lines; a program that stands in two lines one after the other ends
// it. Programs are looked for in the installation's "bin". Without a list no toolbox is missing.
std::vector<String> missingToolboxes(const FileSystemPath& list, const String& installation);

}  // namespace qiro
