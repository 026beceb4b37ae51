// The colours that a raster has of itself: by its colour table, or as a photo.
#pragma once

#include "platform/raster/raster.h"

namespace qiro {

// A picture as renderers make it (renderer.h): red, green, blue and opacity, computed when they are read. Null for a
// raster that has numbers and no colours.
ComPtr<IRaster> pictureInOwnColors(IRaster* raster);

}  // namespace qiro
