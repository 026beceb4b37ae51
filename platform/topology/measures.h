// Heights, measures and ids of a piece: those that its feature has at the same places. At a corner of the
// feature they are the corner's, on its edge they lie between the ends, and inside a polygon between its
// edges to the left and to the right.
//
//   giveMeasures(feature.shape, picked);
#pragma once

#include "platform/topology/arrangement.h"

namespace qiro::topology {

void giveMeasures(const Shape& feature, Picked& piece);

// For a piece whose own feature has no heights or no measures: those of another one that covers the same places.
void takeMissing(const Shape& other, double tolerance, Shape& piece);

}  // namespace qiro::topology
