// What tools hand to each other at a place of this machine: "Prepare" writes "city.gdb/mid", and "Report" reads it. In
// the package that is one place, too: where the data came that "Report" asks for. What nobody asks for is written to the
// scratch places (scratchplaces.h).
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// For data that a tool asks for and that is not here: where another tool of the package may make it.
String placeToBeMade(PackageRun& run, const String& path);

// When all tools are packed, and before anything is made of them. `process`: that of a result, or null. Throws for data
// that is not here, and that none of them makes.
void joinPlaces(PackageRun& run, IMdProcess* process);

}  // namespace qiro::consolidation
