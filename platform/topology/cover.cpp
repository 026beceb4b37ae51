/*
 * Holds points against one shape: the constructor keeps a single point as it is and prepares
 * anything else in GEOS once, and a null prepared_ tells holds to measure the distance to that
 * point instead.
 */
#include "platform/topology/cover.h"

#include <geos_c.h>

namespace qiro::topology {

using namespace geos;

namespace {

// What lies within a distance, as an octagon: to measure a distance GEOS would go through all edges.
Geometry around(WKSPoint at, double distance) {
  // The factor is the tangent of 22.5 degrees, so the sides touch the circle of that distance: for
  // a distance of 1 the corners are 1.08 away.
  const double far = distance, near = distance * 0.41421356;
  const double corners[] = {at.X + far,  at.Y + near, at.X + near, at.Y + far,  at.X - near, at.Y + far,
                            at.X - far,  at.Y + near, at.X - far,  at.Y - near, at.X - near, at.Y - far,
                            at.X + near, at.Y - far,  at.X + far,  at.Y - near, at.X + far,  at.Y + near};
  // Nine points, as the first comes again to close the ring. The ring takes over the sequence, and
  // the polygon the ring.
  GEOSCoordSequence* const ring = GEOSCoordSeq_copyFromBuffer_r(engine(), corners, 9, 0, 0);
  return made(GEOSGeom_createPolygon_r(engine(), GEOSGeom_createLinearRing_r(engine(), ring), nullptr, 0));
}

}  // namespace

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
         (tolerance > 0 &&
          answer(GEOSPreparedIntersects_r(engine(), prepared_, around(at, tolerance).get())));
}

}  // namespace qiro::topology
