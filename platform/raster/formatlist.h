// All formats that rasters are stored in, for those who show them.
#pragma once

#include <span>

#include "platform/raster/formats.h"

namespace qiro {

std::span<const RasterFormat> rasterFormats();

}  // namespace qiro
