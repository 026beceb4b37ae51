// What the operations that make and save rasters share.
#pragma once

#include "platform/raster/rasterdataset.h"
#include "platform/text/string.h"

namespace qiro::raster {

// Kinds of the compression setting as storage definitions have them.
std::int32_t storedCompression(std::int32_t kind);
// Methods of the pyramid setting, which count from 1.
rstResamplingTypes storedResampling(std::int32_t method);

// Leaves the catalogue's text of an error as error information and answers its result.
HRESULT reportCode(std::int32_t code);

}  // namespace qiro::raster
