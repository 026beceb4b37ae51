// Rows in the order of their places: those that lie near each other in the world do so in the file, and a map
// window reads few pages.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/geodatabase/table.h"

namespace qiro::consolidation {

// The ids of all features. Those without a place come first.
std::vector<std::int64_t> idsInSpatialOrder(IFeatureClass& features);

// Where a point of the unit square lies on a closed curve that fills it, from 0 to 1.
double spatialCurveKey(double x, double y, int depth);

}  // namespace qiro::consolidation
