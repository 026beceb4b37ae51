// The parameters of users' own tools on their way into a package: what they are set to before anybody fills them,
// what their users may choose from, and the layer files that they are drawn with.
#pragma once

#include "platform/gp/toolbox.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// In place: the copy of a tool, with its toolbox in hand (takeninhand.h).
void packParameters(PackageRun& run, IGPTool& tool);

}  // namespace qiro::consolidation
