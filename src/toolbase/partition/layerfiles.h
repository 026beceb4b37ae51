// Layers live in the process that has them. In the values of a tool they become layer files, for other
// processes.
#pragma once

#include "platform/carto/layer.h"
#include "platform/gp/value.h"
#include "platform/text/string.h"

namespace qiro {

// The layer of a value: its own, or the one that this process knows by its text.
ComPtr<ILayer> layerOf(IGPValue* value);

// The value to use instead; null when there is nothing to replace. Lists and tables are changed themselves.
ComPtr<IGPValue> withLayerFiles(IGPValue* value, const String& folder);

}  // namespace qiro
