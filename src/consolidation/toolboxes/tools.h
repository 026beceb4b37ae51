// Tools of users' own on their way into a package, with all that they use: the tools that they run, data,
// scripts, help and layer files. Tools of the installation stay: whoever opens the package has them.
#pragma once

#include "platform/gp/toolbox.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// The tool to use in the package: a copy in a toolbox file there, or the tool itself. Where there were
// personal geodatabases their users get file geodatabases.
ComPtr<IGPTool> packTool(PackageRun& run, const ComPtr<IGPTool>& tool);
bool isOfPersonalGeodatabases(IGPTool& tool);
// The toolbox file that has the copies of a toolbox's tools, as far as they were packed. Made
// at the first question, under the given name or the toolbox's own.
ComPtr<IGPToolbox> packagedToolbox(PackageRun& run, const ComPtr<IGPToolbox>& toolbox,
                                   const String& name = {});
// At the end: writes the toolbox files of the package, each once, and forgets what was packed into them.
void storeToolboxes(PackageRun& run);

}  // namespace qiro::consolidation
