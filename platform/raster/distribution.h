// How the values of a raster are spread over its cells.
//
//   const raster::Distribution heights = raster::distributionOf(*cellsOf(dem), 0);
//   heights.mean, heights.values.front().count
#pragma once

#include <functional>
#include <vector>

#include "platform/raster/cells.h"

namespace qiro::raster {

struct ValueCount {
  double value = 0;
  std::int64_t count = 0;
};

// Up to 65,536 different values are kept as they are. Where there are more, neighbours count as the highest
// of them, so that memory stays small however many cells there are.
struct Distribution {
  std::vector<ValueCount> values;  // ascending
  bool isExact = true;
  std::int64_t count = 0;
  double minimum = 0, maximum = 0, mean = 0, deviation = 0;
};

// Reads all cells once. Missing ones are left out.
Distribution distributionOf(CellSource& source, std::int32_t band);

// Calls `take` with the values of a band, row by row, and how many equal ones stand together.
void eachValue(CellSource& source, std::int32_t band,
               const std::function<void(double value, std::int64_t count)>& take);

}  // namespace qiro::raster
