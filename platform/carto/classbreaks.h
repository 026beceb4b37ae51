// Where classes of numbers begin and end.
//
//   classBreaks(CLSID_Quantile, distribution, 5)   // 0, 12, 20, 31, 55, 900
//
// The first break is the minimum, each other one the largest value of its class: a value on a break belongs
// to the class below it. There are fewer classes than asked for where there are not enough values.
#pragma once

#include <vector>

#include "platform/com/guid.h"
#include "platform/raster/distribution.h"

namespace qiro {

// `method` is an id of renderer.h. E_INVALIDARG for an unknown one, fewer classes than 1 or no values.
std::vector<double> classBreaks(REFCLSID method, const raster::Distribution& values, std::int32_t classes);
// Always so many classes, some of which may hold nothing: of one width between two values, and with as many
// cells in each.
std::vector<double> equalBreaks(double minimum, double maximum, std::int32_t classes);
std::vector<double> quantileBreaks(const raster::Distribution& values, std::int32_t classes);

}  // namespace qiro
