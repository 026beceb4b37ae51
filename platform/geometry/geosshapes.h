// Shapes as the geometries of GEOS, for the .cpp files that call it: operations.cpp and the topology engine.
//
//   const Geometry shared = made(GEOSIntersection_r(engine(), toGeos(a).get(), toGeos(b).get()));
//   return fromGeos(shared, 2, false);
#pragma once

#include <memory>
#include <vector>

#include "platform/com/answer.h"
#include "platform/geometry/shape.h"

struct GEOSGeom_t;
struct GEOSContextHandle_HS;

namespace qiro::geos {

// One engine a thread, for as long as the thread lives.
GEOSContextHandle_HS* engine();

struct Destroy {
  void operator()(GEOSGeom_t* geometry) const;
};
using Geometry = std::unique_ptr<GEOSGeom_t, Destroy>;

// Throws a Failure with what the engine said last.
[[noreturn]] void fail();
// What a call has made; a failure for null.
Geometry made(GEOSGeom_t* geometry);
// The answer of a test; a failure for its third value.
bool answer(char result);
// One geometry of several, which it takes over.
Geometry collected(int type, std::vector<Geometry>& members);

// Lines and polygons come as their "multi" forms. Throws for rings that are none.
Geometry toGeos(const Shape& shape);
// For operations whose results would be wrong for a polygon that is not valid: throws, naming the place.
Geometry toValidGeos(const Shape& shape);
qiroGeometryType typeOfDimension(int dimension);
// What a result has of the dimension: 0 points, 1 lines, 2 areas.
Shape fromGeos(const Geometry& geometry, int dimension, bool hasZ);

WKSPoint xyOf(const Geometry& point);  // not numbers for an empty one

}  // namespace qiro::geos
