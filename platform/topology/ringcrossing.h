// Two plain polygons that cross each other, one ring each: the commonest case of an overlay, and a simple
// one. GEOS nodes, labels and checks whatever is thrown at it; here the rings are followed from crossing to
// crossing, in a quarter of the time.
//
//   std::vector<Ring> shared;
//   if (!crossRings(a, b, RingSide::inside, shared)) …      // not that simple: leave it to GEOS
//
// The method is Weiler's and Atherton's. It answers only when every orientation on the way is beyond doubt:
// corners on edges, edges on edges and near misses are refused.
#pragma once

#include <vector>

#include "platform/geometry/wks.h"

namespace qiro::topology {

using Ring = std::vector<WKSPoint>;  // clockwise, the first corner again at the end

enum class RingSide { inside, outside };

// What `a` has on that side of `b`. False also when the rings do not cross at all.
bool crossRings(const Ring& a, const Ring& b, RingSide side, std::vector<Ring>& parts);

}  // namespace qiro::topology
