// Layers live in the process that has them. In the values of a tool they become layer files, for other
// processes.
#pragma once

#include "platform/carto/layer.h"
#include "platform/gp/value.h"
#include "platform/text/string.h"

namespace qiro {

// The value to use instead; null when there is nothing to replace. Lists and tables are changed themselves.
ComPtr<IGPValue> withLayerFiles(IGPValue* value, const String& folder);

}  // namespace qiro
