// The names of tools and toolboxes, which open to them.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/name.h"

namespace qiro {

// Of a tool (IGPToolName) or a toolbox; those of the installation say so (IGPInstalledToolbox).
ComPtr<IName> fullNameOf(IUnknown* toolOrToolbox);

}  // namespace qiro
