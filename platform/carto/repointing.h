// Names and layers that get their data from elsewhere. For all that lay beside a file: relativesources.h.
#pragma once

#include <functional>

#include "platform/carto/layer.h"
#include "platform/geodatabase/name.h"

namespace qiro {

// The workspace that a name leads into, or that it is the name of; null for others.
ComPtr<IWorkspaceName> workspaceBehind(IName* name);

// Gives the name a workspace that was changed by `change`. If nothing opens there, the name stays as it was.
// Other names in the same workspace stay in any case.
HRESULT repointName(IName* name, const std::function<HRESULT(IWorkspaceName2&)>& change);

// The layer or table shows the data of another name from now on, the same rows of it and the same ones
// selected.
HRESULT repointLayer(IUnknown* layer, IName* name);

}  // namespace qiro
