// Which tools lists show to users.
#pragma once

#include "platform/com/comptr.h"

namespace qiro::GeoprocessingUtil {

// For a tool, or the name of one. Hidden are tools that others replace, that serve only the system, or that
// also stand in another toolbox.
bool IsVisibleTool(IUnknown* object);

}  // namespace qiro::GeoprocessingUtil
