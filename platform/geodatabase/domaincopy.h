// Domains that come along with a table into another workspace.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/domain.h"

namespace qiro {

// A copy of a domain that the workspace knows from now on, if it did not already: under a number where
// another one has its name.
ComPtr<IDomain> domainIn(IWorkspaceDomains& workspace, const ComPtr<IDomain>& domain);

}  // namespace qiro
