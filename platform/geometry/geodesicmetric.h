// GeodesicMetric: distances in metres on the ellipsoid of a geographic system, whose coordinates are used.
// Edges are straight in longitude and latitude.
//
// Searches compare boxes in space: a place becomes a vector from the middle of the ellipsoid, in larger half axes.
// Nowhere is the ellipsoid flatter than its flattest place, nor more curved than its sharpest one: a way is as long
// as its chord in a circle somewhere between those two. So straight gaps between vectors bound true distances from
// both sides, within 3 metres at 500 km, and neither the poles nor the 180th meridian need any care.
#pragma once

#include <array>
#include <memory>

#include "platform/geometry/boxes.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/separation.h"

struct geod_geodesic;

namespace qiro {

class GeodesicMetric {
 public:
  static constexpr int kDimensions = 3;
  static constexpr bool kMeasuresFast = false;  // places
  struct Point {
    static constexpr int kDimensions = 3;
    std::array<double, 3> vector;
    WKSPoint at;
    double low(int axis) const { return vector[axis]; }
    double high(int axis) const { return vector[axis]; }
  };

  // Throws a Failure for a system that is not geographic.
  explicit GeodesicMetric(std::shared_ptr<const CoordinateSystem> system);

  // False for what has coordinates that make no sense as angles.
  bool takes(const Shape& shape) const;
  // As those of PlanarMetric. The segments are short: pieces of shapes that readied() gave.
  Point pointOf(WKSPoint at) const;
  Box<3> boxOf(const Segment& segment) const;
  double reachOf(double distance) const;
  // Places with a larger gap (squared, as both are) than this are never nearer than those with the given one.
  double rivalGap(double gapSquared) const;
  // A place in the middle of a box, and how far from there a place in the box can lie at most.
  struct Surroundings {
    Point middle;
    double farthest;
  };
  Surroundings around(const Box<3>& box) const;
  double distance(const Point& a, const Point& b) const { return distance(a.at, b.at); }
  // May answer an infinite distance for what lies farther apart than the limit.
  Separation between(const Segment& a, const Segment& b, double limit) const;
  double direction(WKSPoint from, WKSPoint to) const;  // from north to the east, in radians
  std::array<double, 3> turns() const { return {0, turn_, -turn_}; }
  // Without edges longer than 50 km.
  Shape readied(const Shape& shape) const;

  double distance(WKSPoint a, WKSPoint b) const;
  const CoordinateSystem& system() const { return *system_; }

 private:
  struct Way;
  Way way(WKSPoint from, WKSPoint to) const;
  Separation toEdge(WKSPoint at, const Segment& edge, double limit) const;
  double latitude(WKSPoint at) const;
  double bulgeOf(const Segment& edge) const;
  double longestWay(double gap) const;

  std::shared_ptr<const CoordinateSystem> system_;
  std::shared_ptr<const geod_geodesic> ellipsoid_;
  double degrees_ = 1;                  // in one unit of the system
  double turn_ = 360;                   // in units
  double sharpest_ = 0, flattest_ = 0;  // radii of curvature, in metres
  double spread_ = 0;                   // of ways with one gap: squared, as a part of it, by the gap's square
  double semiMajor_ = 0, axisRatio_ = 1, eccentricitySquared_ = 0;
};

}  // namespace qiro
