// A process on its way into a package: its values name the packed data, and what the tool makes goes into the
// scratch places of whoever runs it.
#pragma once

#include "platform/gp/result.h"
#include "src/consolidation/session.h"

namespace qiro::consolidation {

// A copy; the given process stays as it is. Without `withData` its values stay too, and only the layers that
// they name are noted.
ComPtr<IMdProcess> packProcess(Session& session, const ComPtr<IMdProcess>& process, bool withData);

}  // namespace qiro::consolidation
