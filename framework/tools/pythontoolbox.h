// Python toolboxes (".pyt"): tools that one script file brings. Listing them reads the file and runs nothing
// of it.
#pragma once

#include "platform/gp/toolbox.h"
#include "platform/text/string.h"

namespace qiro {

// The same object for the same file, as long as somebody holds it.
ComPtr<IGPToolbox> openPythonToolbox(const String& path);

// Refuses one whose tools cannot run: there is no list of them, or no function for one. An empty list is fine.
void requireFunctions(IGPToolbox& toolbox);

}  // namespace qiro
