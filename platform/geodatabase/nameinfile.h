// Files call the schema of their tables "main", and names may begin with it; but other programs have made tables that are
// called "main.roads" themselves.
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro {

String nameInFile(IWorkspace* workspace, const String& name);

}  // namespace qiro
