// Cover: a shape that points are held against, again and again. An index of its edges is made once, so a
// point costs little whatever the shape's size.
//
//   const Cover cover(polygon);
//   if (cover.holds(at, tolerance)) …
#pragma once

#include "platform/geometry/geosshapes.h"

struct GEOSPrepGeom_t;

namespace qiro::topology {

class Cover {
 public:
  explicit Cover(const Shape& shape);
  ~Cover();
  Cover(const Cover&) = delete;
  Cover& operator=(const Cover&) = delete;

  // Inside, on the border, or no farther from it than the tolerance.
  bool holds(WKSPoint at, double tolerance) const;

 private:
  WKSPoint only_;  // of a single point, which needs no index
  geos::Geometry geometry_;
  const GEOSPrepGeom_t* prepared_ = nullptr;
};

}  // namespace qiro::topology
