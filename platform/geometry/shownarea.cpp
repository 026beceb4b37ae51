#include "platform/geometry/shownarea.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "platform/com/answer.h"
#include "platform/geometry/operations.h"

namespace qiro {
namespace {

constexpr double kBeyond = 30;         // degrees
constexpr double kFarthestNorth = 85;  // degrees, on maps that have no place for a pole, or one far outside
constexpr double kHair = 0.01;         // metres
constexpr double kQuarter = 1.5e7;     // metres; no map of use has a pole farther from its middle

double degreeOf(const CoordinateSystem& system) { return std::numbers::pi / 180 / system.unit(); }

bool showsPole(const CoordinateSystem& system, double longitude, double latitude) {
  const auto globe = system.geographic();
  const double degree = degreeOf(*globe);
  WKSPoint at{longitude * degree, latitude * degree};
  transformPlaces({&at, 1}, *globe, system);
  return system.kind() == CoordinateSystem::Kind::geographic || std::fabs(at.Y * system.unit()) < kQuarter;
}

// Metres on the ground in the numbers of a map, enough in all directions.
double widthOn(const CoordinateSystem& system, const WKSEnvelope& extent, double metres) {
  constexpr double kEarthRadius = 6371000, kShortestParallel = 0.1;
  if (system.kind() != CoordinateSystem::Kind::geographic) return metres / system.unit();
  const double farthest = std::max(std::fabs(extent.YMin), std::fabs(extent.YMax)) * system.unit();
  return metres / kEarthRadius / system.unit() / std::max(std::cos(farthest), kShortestParallel);
}

// A side where the own map ends stays a hair's breadth within it.
WKSEnvelope withSidesOnMap(const WKSEnvelope& extent, const CoordinateSystem& system) {
  const WKSEnvelope all = withSides(extent, system);
  if (liesOnMap(all, system)) return all;
  const double hair = widthOn(system, extent, kHair);
  WKSEnvelope sides = extent;
  if (!liesOnMap(extent, system))
    sides.Expand(-std::min(hair, extent.Width() / 4), -std::min(hair, extent.Height() / 4), false);
  for (double WKSEnvelope::*const side :
       {&WKSEnvelope::XMin, &WKSEnvelope::YMin, &WKSEnvelope::XMax, &WKSEnvelope::YMax}) {
    WKSEnvelope tried = sides;
    tried.*side = all.*side;
    if (liesOnMap(tried, system)) sides = tried;
  }
  return sides;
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
  // An endless one would have corners without number.
  extent.YMin = std::max(extent.YMin, -turn), extent.YMax = std::min(extent.YMax, turn);
  const Shape outline = Shape::envelope(extent);
  return extent.Width() > turn / 2 ? densified(outline, turn / 4) : outline;
}

WKSEnvelope withSides(WKSEnvelope extent, const CoordinateSystem& system) {
  const double margin = widthOn(system, extent, 2 * kAsCompared);
  extent.Expand(margin, margin, false);
  return extent;
}

// What lies beyond the end of a map comes back from the globe on its other side, or not at all.
bool liesOnMap(const WKSEnvelope& extent, const CoordinateSystem& system) {
  const auto globe = system.geographic();
  if (!globe) return true;
  if (system.kind() == CoordinateSystem::Kind::geographic) {
    const double turn = 360 * degreeOf(system), west = system.west();
    return extent.XMin >= west && extent.XMax <= west + turn &&
           std::max(-extent.YMin, extent.YMax) <= turn / 4;
  }
  const WKSPoint middle{(extent.XMin + extent.XMax) / 2, (extent.YMin + extent.YMax) / 2};
  const std::array places{WKSPoint{extent.XMin, extent.YMin}, WKSPoint{extent.XMin, middle.Y},
                          WKSPoint{extent.XMin, extent.YMax}, WKSPoint{middle.X, extent.YMin},
                          WKSPoint{middle.X, extent.YMax},    WKSPoint{extent.XMax, extent.YMin},
                          WKSPoint{extent.XMax, middle.Y},    WKSPoint{extent.XMax, extent.YMax}};
  auto back = places;
  transformPlaces(back, system, *globe);
  transformPlaces(back, *globe, system);
  return std::ranges::equal(places, back, [&](WKSPoint a, WKSPoint b) {
    return a.Distance(b) * system.unit() < kHair / 2;  // also false for what is no number
  });
}

Shape shownExtent(const WKSEnvelope& extent, const CoordinateSystem& from, const CoordinateSystem& to) {
  const WKSEnvelope sides = withSidesOnMap(extent, from);
  // Longitudes may go on beyond 180 degrees.
  if (from.kind() != CoordinateSystem::Kind::geographic && !liesOnMap(sides, from))
    throw Failure{E_FAIL, L"The extent is larger than its map."};
  Shape there = outlineOf(sides, from);
  transformed(there, from, to, kAsCompared);
  // What lies at the very end of a map does so in the extent, too.
  const WKSEnvelope box = there.extent();
  there = bufferedSharp(there, widthOn(to, box, 2 * kAsCompared), 2);
  if (to.kind() != CoordinateSystem::Kind::geographic) return there;
  return densified(there, 90 * degreeOf(to));
}

void demandWay(const CoordinateSystem& from, const CoordinateSystem& to) {
  WKSPoint any{};
  transformPlaces({&any, 1}, from, to);
}

Shape shownArea(const Shape& area, const CoordinateSystem& from, const CoordinateSystem& to) {
  Shape there = area;
  demandWay(from, to);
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
