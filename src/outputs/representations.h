// The representations that a workspace keeps.
#pragma once

#include "platform/carto/representation.h"
#include "platform/com/comptr.h"

namespace qiro {
struct IWorkspace;

namespace outputs {
ComPtr<IRepresentationWorkspaceExtension> representationsOf(IWorkspace* workspace);  // null for none
}
}  // namespace qiro
