// What tools hand to each other at a place of this machine: "Prepare" writes "city.gdb/mid", and "Report" reads it. In
// the package that is one place, too: where the data came that "Report" asks for. What nobody asks for is written to the
// scratch places (scratchplaces.h).
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Where the tools of a toolbox write, and those that they run: before the first of them is packed.
void noteWhatToolsMake(PackageRun& run, IGPToolbox& toolbox);
// Whether one of them makes the data at a path, whose folder or geodatabase is there.
bool isMadeByTools(const PackageRun& run, const String& path);

// The place of such data when it is not here yet.
String placeToBeMade(PackageRun& run, const String& path);
// The folder for a file of a target's source: what tools make anew has to lie where they work.
const String& folderForFile(const PackageRun& run, Target& target, const String& file);

// When all tools are packed, and before anything is made of them. `process`: that of a result, or null.
void joinPlaces(PackageRun& run, IMdProcess* process);

}  // namespace qiro::consolidation
