// A raster that nobody else has, of one that others share, as that of a layer. Who changes it changes nothing else, and
// it may be read in another thread.
#pragma once

#include "platform/raster/raster.h"

namespace qiro {

// It shows the same cells, of the data that is there now. Null for none.
ComPtr<IRaster> ownRasterOf(IRaster* shared);

}  // namespace qiro
