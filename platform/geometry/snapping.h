// Shapes that are to be compared although their places differ by a hair.
#pragma once

#include "platform/geometry/shape.h"

namespace qiro {

// Wherever the two come within the tolerance of each other they meet afterwards, in vertices that both have.
// Heights are left out. Polygons may have to be repaired then.
void snapTogether(Shape& a, Shape& b, double tolerance);

// Whether a vertex of one line or polygon lies within the tolerance of the other's edges. Outlines that do
// not meet like this are apart or cross.
bool meetInVertices(const Shape& a, const Shape& b, double tolerance);

}  // namespace qiro
