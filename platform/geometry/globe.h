// Globe: shapes in longitude and latitude whose vertices follow each other around the globe, over 180° and
// further, however their map was cut. For transformed() of coordinatesystem.h, which callers use.
//
//   const Globe globe(360);
//   globe.unroll(shape);                          // no edge is longer than half a turn
//   shape = globe.joinedAt(shape, 180);           // Russia in one piece, Antarctica without its way to the pole
//   shape = globe.cutAt(shape, 30, placeInside);  // for a map that begins and ends at 30°
//
// A polygon is what its rings enclose together, by the even-odd rule; rings may go around the poles.
#pragma once

#include <span>

#include "platform/geometry/shape.h"

namespace qiro {

class CoordinateSystem;

// Throws a Failure for longitudes many turns away, as damaged files have them. transformed() does so, too.
void checkPlaces(std::span<const WKSPoint> places, const CoordinateSystem& system);

class Globe {
 public:
  explicit Globe(double turn) : turn_(turn) {}  // 360 in degrees

  // The same direction as `x`, by whole turns as near to `to` as can be.
  double near(double x, double to) const { return x + turn_ * std::round((to - x) / turn_); }
  // Brings vertices by whole turns next to those before them. A vertex at a pole takes the meridians of both
  // its neighbours.
  void unroll(Shape& shape) const;
  // Whether an edge of a shape that was not unrolled is longer than half a turn.
  bool hasLongEdges(const Shape& shape) const;
  // A place in a polygon that was unrolled. Of what goes around a pole the part at the nearer pole is inside.
  WKSPoint placeInside(const Shape& polygon) const;
  // Whether a map that is cut at a meridian shows every part of the shape in one piece.
  bool fitsCut(const Shape& shape, double meridian) const;
  // Whether a polygon reaches a meridian from both sides.
  bool isCutAt(const Shape& polygon, double meridian) const;
  // Without the edges along a meridian that have the polygon on both sides.
  Shape joinedAt(const Shape& polygon, double meridian) const;
  // With x from the meridian to a turn further. `inside` is any place in a polygon.
  Shape cutAt(const Shape& shape, double meridian, WKSPoint inside) const;

 private:
  struct Cut;
  bool coversSouthPole(const Shape& polygon, WKSPoint inside) const;

  double turn_;
};

// As arrangeRings of shape.h, by where the same vertices lie in another shape.
void arrangeRings(Shape& polygon, const Shape& seen);
// For longitudes: rings across 180 degrees with numbers of both sides hold what lies in them, and not what lies around
// the earth.
void arrangeRingsOnGlobe(Shape& polygon, double turn);

// A place well inside a polygon of any quality; not numbers when it has no area.
WKSPoint placeInside(const Shape& polygon);

}  // namespace qiro
