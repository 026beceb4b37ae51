#include "platform/geometry/snapping.h"

#include <geos_c.h>

#include "platform/geometry/geosshapes.h"

namespace qiro {

using namespace geos;

// The second step gives b the vertices that a has on its edges.
void snapTogether(Shape& a, Shape& b, double tolerance) {
  const Geometry first = toGeos(a), second = toGeos(b);
  const Geometry moved = made(GEOSSnap_r(engine(), first.get(), second.get(), tolerance));
  const Geometry met = made(GEOSSnap_r(engine(), second.get(), moved.get(), tolerance));
  a = fromGeos(moved, a.dimension(), false);
  b = fromGeos(met, b.dimension(), false);
}

}  // namespace qiro
