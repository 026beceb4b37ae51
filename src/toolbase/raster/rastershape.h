// What a new dataset takes over from a raster.
#pragma once

#include "platform/geometry/geometry.h"
#include "platform/raster/raster.h"

namespace qiro::raster {

struct RasterShape {
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  WKSEnvelope box;
  double cellX = 0, cellY = 0;
  std::int32_t columns = 0, rows = 0, bands = 1;
  rstPixelType type = PixelUnknown;
  VARIANT_BOOL hasColors = VARIANT_FALSE;  // in its first band
};
HRESULT readShape(IRaster* raster, RasterShape& shape);

}  // namespace qiro::raster
