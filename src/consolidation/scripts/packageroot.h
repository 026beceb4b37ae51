// The folder that the package of a toolbox stands for.
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Its own, or the one around it that holds all that its scripts tell as seen from themselves.
String rootOf(PackageRun& run, IGPToolbox& toolbox);

// Where a script would lie that its toolbox keeps.
String placeOfKeptScript(const String& toolboxFolder, const String& tool);

}  // namespace qiro::consolidation
