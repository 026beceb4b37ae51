// PlanarMetric: distances in the plane, as MeasuredOutline and the spatial indexes ask for them.
//
// A metric puts places into a space (here the plane itself) where boxes can be compared cheaply, says how
// far things within a distance can lie apart there, and measures segments exactly. See GeodesicMetric.
#pragma once

#include <array>
#include <optional>

#include "platform/geometry/boxes.h"
#include "platform/geometry/separation.h"
#include "platform/geometry/shape.h"

namespace qiro {

// Where two segments cross.
std::optional<WKSPoint> crossingOf(const Segment& a, const Segment& b);

class PlanarMetric {
 public:
  static constexpr int kDimensions = 2;
  static constexpr bool kMeasuresFast = true;  // places
  struct Point {
    static constexpr int kDimensions = 2;
    WKSPoint at;
    double low(int axis) const { return axis == 0 ? at.X : at.Y; }
    double high(int axis) const { return low(axis); }
  };

  // False for what has no place, or one too far away for the square of a distance.
  bool takes(const Shape& shape) const {
    constexpr double kFarthest = 1e150;
    return std::ranges::all_of(
        shape.xy, [](WKSPoint at) { return std::fabs(at.X) <= kFarthest && std::fabs(at.Y) <= kFarthest; });
  }
  Point pointOf(WKSPoint at) const { return {at}; }
  Box<2> boxOf(const Segment& segment) const {
    Box<2> box;
    box.add(pointOf(segment.from));
    box.add(pointOf(segment.to));
    return box;
  }
  // The square of the largest gap between things within a distance.
  double reachOf(double distance) const { return distance * distance * (1 + 1e-15); }

  double distance(const Point& a, const Point& b) const { return std::sqrt(gapSquared(a, b)); }
  Separation between(const Segment& a, const Segment& b, double limit) const;
  double direction(WKSPoint from, WKSPoint to) const;  // from the x axis to the left

  // By how much a place can be moved and still be the same one.
  static constexpr std::array<double, 1> turns() { return {0}; }
  // Ready to be measured: as it is.
  const Shape& readied(const Shape& shape) const { return shape; }
};

}  // namespace qiro
