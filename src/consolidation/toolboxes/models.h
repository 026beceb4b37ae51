// The models of users' own on their way into a package: the tools that they run, and what their processes and
// variables name.
#pragma once

#include "platform/gp/toolbox.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// In place: the copy of a tool, with its toolbox in hand (takeninhand.h).
void packModel(PackageRun& run, IGPModelTool& tool);

}  // namespace qiro::consolidation
