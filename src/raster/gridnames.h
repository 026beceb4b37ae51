// How long the names of grids may be, in bytes. A stack is a folder of several grids.
#pragma once

#include <cstdint>

namespace qiro::rastertools {

inline constexpr std::int32_t kGridNameLimit = 13, kStackNameLimit = 9;

}  // namespace qiro::rastertools
