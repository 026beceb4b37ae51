#include "platform/geometry/shownarea.h"

#include <algorithm>
#include <numbers>

#include "platform/com/answer.h"
#include "platform/geometry/operations.h"

namespace qiro {
namespace {

// Data is kept on a map far beyond its region, but not on the other side of the globe.
constexpr double kBeyond = 30;  // degrees

// Around the region of a system, in another one: two boxes where it reaches over 180 degrees.
std::vector<WKSEnvelope> regionsOf(const CoordinateSystem& system, const CoordinateSystem& in) {
  const auto globe = system.geographic();
  const WKSEnvelope use = system.areaOfUse();
  if (!globe || use.IsEmpty()) return {};
  const double degree = std::numbers::pi / 180 / globe->unit();
  std::vector<WKSEnvelope> regions;
  for (const double turn : {-360.0, 0.0, 360.0}) {
    const double west = std::max(use.XMin - kBeyond + turn, -180.0),
                 east = std::min(use.XMax + kBeyond + turn, 180.0);
    if (west >= east) continue;
    const double south = std::max(use.YMin - kBeyond, -90.0), north = std::min(use.YMax + kBeyond, 90.0);
    regions.push_back(
        transformed(WKSEnvelope{west * degree, south * degree, east * degree, north * degree}, *globe, in));
  }
  return regions;
}

}  // namespace

Shape shownArea(const Shape& area, const CoordinateSystem& from, const CoordinateSystem& to) {
  Shape there = area;
  try {
    transformed(there, from, to, kAsCompared);
    return there;
  } catch (const Failure&) {
    const std::vector<WKSEnvelope> regions = regionsOf(to, from);
    if (regions.empty()) throw;
    there = Shape(area.type);
    for (const WKSEnvelope& region : regions) {
      Shape part = intersectionOf(area, Shape::envelope(region), area.dimension());
      if (part.isEmpty()) continue;
      transformed(part, from, to, kAsCompared);
      there = there.isEmpty() ? part : unionOf(there, part);
    }
    return there;
  }
}

}  // namespace qiro
