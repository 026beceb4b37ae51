#include "platform/geometry/shownarea.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/com/answer.h"
#include "platform/geometry/operations.h"

namespace qiro {
namespace {

constexpr double kBeyond = 30;         // degrees
constexpr double kFarthestNorth = 85;  // degrees, on maps that have no place for a pole, or one far outside
constexpr double kQuarter = 1.5e7;     // metres; no map of use has a pole farther from its middle

double degreeOf(const CoordinateSystem& system) { return std::numbers::pi / 180 / system.unit(); }

bool showsPole(const CoordinateSystem& system, double longitude, double latitude) {
  const auto globe = system.geographic();
  const double degree = degreeOf(*globe);
  WKSPoint at{longitude * degree, latitude * degree};
  transformPlaces({&at, 1}, *globe, system);
  return system.kind() == CoordinateSystem::Kind::geographic || std::fabs(at.Y * system.unit()) < kQuarter;
}

}  // namespace

MapRegion regionOf(const CoordinateSystem& system) {
  MapRegion region{system.areaOfUse(), {}};
  if (!system.geographic() || region.use.IsEmpty()) return {};
  const WKSEnvelope& use = region.use;
  region.room = use;
  const double middle = (use.XMin + use.XMax) / 2;
  const double half = use.Width() > 180 ? 180 : std::min(use.Width() / 2 + kBeyond, 180.0);
  region.room.XMin = middle - half, region.room.XMax = middle + half;
  const double north = showsPole(system, middle, 90) ? 90 : kFarthestNorth,
               south = showsPole(system, middle, -90) ? -90 : -kFarthestNorth;
  region.room.YMax = std::max(use.YMax, std::min(use.YMax + kBeyond, north));
  region.room.YMin = std::min(use.YMin, std::max(use.YMin - kBeyond, south));
  return region;
}

std::vector<WKSEnvelope> partsWithin(const WKSEnvelope& region, const WKSEnvelope& extent,
                                     const CoordinateSystem& system) {
  std::vector<WKSEnvelope> parts;
  const auto globe = system.geographic();
  if (!globe || region.IsEmpty()) return parts;
  const double degree = degreeOf(*globe), turn = 360 * degree;
  const auto add = [&](WKSEnvelope part) {
    part.Intersect(extent);
    if (!part.IsEmpty() && part.Width() > 0 && part.Height() > 0) parts.push_back(part);
  };
  WKSEnvelope there{region.XMin * degree, region.YMin * degree, region.XMax * degree, region.YMax * degree};
  if (system.kind() == CoordinateSystem::Kind::geographic) {
    there.Move(turn * std::floor((extent.XMin - there.XMax) / turn), 0);
    for (; there.XMin < extent.XMax; there.Move(turn, 0)) add(there);
    return parts;
  }
  // Maps end at 180 degrees for those who ask for a box there.
  for (const double side : {-turn, 0.0, turn}) {
    WKSEnvelope piece = there;
    piece.Move(side, 0);
    piece.XMin = std::max(piece.XMin, -turn / 2), piece.XMax = std::min(piece.XMax, turn / 2);
    if (piece.XMin < piece.XMax) add(transformed(piece, *globe, system));
  }
  return parts;
}

// However slim a wide one is, it is no island across the ends of its map: it has corners between its sides.
Shape outlineOf(WKSEnvelope extent, const CoordinateSystem& system) {
  if (system.kind() != CoordinateSystem::Kind::geographic) return Shape::envelope(extent);
  const double turn = 360 * degreeOf(system);
  extent.XMax = std::min(extent.XMax, extent.XMin + turn);
  const Shape outline = Shape::envelope(extent);
  return extent.Width() > turn / 2 ? densified(outline, turn / 4) : outline;
}

Shape shownArea(const Shape& area, const CoordinateSystem& from, const CoordinateSystem& to) {
  Shape there = area;
  try {
    transformed(there, from, to, kAsCompared);
    return there;
  } catch (const Failure&) {
    const MapRegion region = regionOf(to);
    if (region.room.IsEmpty()) throw;
    there = Shape(area.type);
    for (const WKSEnvelope& each : partsWithin(region.room, area.extent(), from)) {
      Shape part = intersectionOf(area, Shape::envelope(each), area.dimension());
      if (part.isEmpty()) continue;
      transformed(part, from, to, kAsCompared);
      there = there.isEmpty() ? part : unionOf(there, part);
    }
    return there;
  }
}

}  // namespace qiro
