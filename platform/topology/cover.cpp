#include "platform/topology/cover.h"

#include <geos_c.h>

namespace qiro::topology {

using namespace geos;

Cover::Cover(const Shape& shape) {
  if (shape.size() == 1) {
    only_ = shape.xy[0];
    return;
  }
  geometry_ = toGeos(shape);
  prepared_ = GEOSPrepare_r(engine(), geometry_.get());
  if (!prepared_) fail();
}

Cover::~Cover() {
  if (prepared_) GEOSPreparedGeom_destroy_r(engine(), prepared_);
}

bool Cover::holds(WKSPoint at, double tolerance) const {
  if (!prepared_) return at.Distance(only_) <= tolerance;
  const Geometry point = made(GEOSGeom_createPointFromXY_r(engine(), at.X, at.Y));
  return answer(GEOSPreparedIntersects_r(engine(), prepared_, point.get())) ||
         answer(GEOSPreparedDistanceWithin_r(engine(), prepared_, point.get(), tolerance));
}

}  // namespace qiro::topology
