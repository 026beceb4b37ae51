// Pyramids of a raster that a tool has written. It is whole without them, only slower to show: so when they
// fail, the run warns and goes on.
#pragma once

#include "platform/raster/rasterdataset.h"

namespace qiro {

struct PyramidWish {
  std::int32_t levels = -1;
  rstResamplingTypes resampling = RSP_NearestNeighbor;
  std::int32_t compression = qiroCompressionNone, quality = 0;
  VARIANT_BOOL skipFirst = VARIANT_FALSE;
};
void buildOutputPyramids(IRasterDataset* dataset, const PyramidWish& wish, ITrackCancel* cancel);

}  // namespace qiro
