#include "platform/raster/onmap.h"

#include <algorithm>
#include <cmath>

#include "platform/com/answer.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/shownarea.h"
#include "platform/raster/cellgrid.h"

namespace qiro::raster {
namespace {

constexpr double kAroundEarth = 4.4e7;  // metres; no sound picture of the earth is larger

bool isGeographic(const CoordinateSystem& system) {
  return system.kind() == CoordinateSystem::Kind::geographic;
}
WKSPoint placeIn(WKSPoint at, const CoordinateSystem& from, const CoordinateSystem& to) {
  transformPlaces({&at, 1}, from, to);
  return at;
}
WKSPoint middleOf(const WKSEnvelope& box) { return {(box.XMin + box.XMax) / 2, (box.YMin + box.YMax) / 2}; }

// Sides bend, so they are cut into pieces first. The whole area goes over, with the pole that may lie in it.
Shape outlineIn(const WKSEnvelope& extent, const CoordinateSystem& from, const CoordinateSystem& to) {
  Shape outline = densified(Shape::envelope(extent), std::max(extent.MaxDimension() / 20, 1e-12));
  transformed(outline, from, to);
  return outline;
}

bool holdsPole(const WKSEnvelope& extent, const CoordinateSystem& system) {
  const auto globe = system.geographic();
  if (!globe || isGeographic(system)) return false;
  for (const double side : {-0.25, 0.25}) {
    const WKSPoint pole = placeIn({0, side * turnOf(globe.get())}, *globe, system);
    if (std::isfinite(pole.X) && extent.Contains(WKSEnvelope{pole.X, pole.Y, pole.X, pole.Y})) return true;
  }
  return false;
}

// How long the way from corner to corner is in another system. Where its map ends between them, the corners may lie
// anywhere: then the ways on both sides count.
double diagonalIn(const WKSEnvelope& extent, const CoordinateSystem& from, const CoordinateSystem& to) {
  const WKSPoint low = placeIn({extent.XMin, extent.YMin}, from, to),
                 high = placeIn({extent.XMax, extent.YMax}, from, to);
  if (holdsPole(extent, from)) return low.Distance(high);  // the way leads over it
  Shape way(qiroGeometryPolyline);
  way.beginPart();
  way.add({extent.XMin, extent.YMin}), way.add({extent.XMax, extent.YMax});
  try {
    way = densified(way, extent.MaxDimension() / 20);
    transformed(way, from, to);
  } catch (const Failure&) {
    return low.Distance(high);  // some of it has no place there
  }
  if (way.parts.size() < 2) return low.Distance(high);
  double length = 0;
  for (std::size_t part = 0; part < way.parts.size(); ++part)
    length += way.xy[way.parts[part].start].Distance(way.xy[way.partEnd(part) - 1]);
  return length;
}

const WKSEnvelope& largestOf(const std::vector<WKSEnvelope>& parts) {
  return *std::ranges::max_element(parts, {}, [](const WKSEnvelope& each) { return each.Area(); });
}

}  // namespace

OnMap::OnMap(const WKSEnvelope& extent, const CoordinateSystem& from, const CoordinateSystem& to)
    : from_(from), to_(to), parts_{extent}, measured_(extent) {
  if (extent.IsEmpty() || from.sameAs(to)) return;
  const double turn = turnOf(&from);
  MapRegion known;
  if (extent.Width() > turn * (1 - 1e-9) && !(known = regionOf(to)).use.IsEmpty()) {
    // Where a grid around the earth begins is a matter of its file: for the other map it ends where that is not used.
    parts_[0].XMin = (known.use.XMin + known.use.XMax - 360) / 720 * turn;
    parts_[0].XMax = parts_[0].XMin + turn;
    measured_ = parts_[0];
  }
  if (showsSoundly(parts_[0])) return;
  isWhole_ = false;
  known = regionOf(to);
  const WKSEnvelope all = parts_[0];
  for (const WKSEnvelope& each : {known.room, known.use}) {
    parts_ = partsWithin(each, all, from);
    if (!parts_.empty() && std::ranges::all_of(parts_, [&](const auto& part) { return showsSoundly(part); }))
      break;
  }
  if (parts_.empty()) parts_ = {all};
  const std::vector<WKSEnvelope> used = partsWithin(known.use, all, from);
  measured_ = largestOf(used.empty() ? parts_ : used);
}

// Whether all of it has a place there, and around the same earth: some maps turn it inside out, or have a pole that lies
// as far outside as one likes.
bool OnMap::showsSoundly(const WKSEnvelope& part) const {
  try {
    WKSEnvelope box = outlineIn(part, from_, to_).extent();
    if (box.IsEmpty() || (!isGeographic(to_) && box.MaxDimension() * to_.unit() > kAroundEarth)) return false;
    for (const WKSPoint corner : {WKSPoint{part.XMin, part.YMin}, {part.XMax, part.YMax}})
      if (!std::isfinite(placeIn(corner, from_, to_).X)) return false;
    if (isGeographic(to_)) return true;
    const double slack = box.MaxDimension() / 100;
    box.Expand(slack, slack, false);
    for (const double x : {0.25, 0.5, 0.75}) {
      for (const double y : {0.25, 0.5, 0.75}) {
        const WKSPoint at =
            placeIn({std::lerp(part.XMin, part.XMax, x), std::lerp(part.YMin, part.YMax, y)}, from_, to_);
        if (!box.Contains(WKSEnvelope{at.X, at.Y, at.X, at.Y})) return false;
      }
    }
    return true;
  } catch (const Failure&) {
    return false;
  }
}

bool OnMap::isTorn() const {
  if (isGeographic(to_)) return false;  // longitudes go on
  const auto isCut = [&](const WKSEnvelope& part) {
    try {
      return outlineIn(part, from_, to_).parts.size() > 1;
    } catch (const Failure&) {
      return false;
    }
  };
  return !from_.sameAs(to_) && std::ranges::any_of(parts_, isCut);
}

WKSEnvelope OnMap::extent() const {
  WKSEnvelope all;
  for (const WKSEnvelope& part : parts_) {
    WKSEnvelope box = transformed(part, from_, to_);
    const double turn = turnOf(&to_);
    if (isGeographic(to_) && holdsPole(part, from_)) {
      box.XMin = to_.west(), box.XMax = box.XMin + turn;
    } else if (box.Width() > turn / 2 && !isGeographic(from_)) {
      const double middle = placeIn(middleOf(part), from_, to_).X;
      const WKSEnvelope turned = transformed(part, from_, *to_.beginningAt(middle - turn / 2));
      if (turned.Width() < 0.999 * turn) box = turned;
    }
    all.Union(box);
  }
  if (isWhole_ || isGeographic(to_)) return all;
  // A pole may lie in the middle of what has a place, and as far outside of the other map as one likes.
  WKSEnvelope room;
  for (const WKSEnvelope& part : partsWithin(regionOf(to_).room, {-1e300, -1e300, 1e300, 1e300}, to_))
    room.Union(part);
  if (!room.IsEmpty()) all.Intersect(room);
  return all;
}

double OnMap::cellSize(double cellX, double cellY) const {
  const double size =
      diagonalIn(measured_, from_, to_) / std::hypot(measured_.Width() / cellX, measured_.Height() / cellY);
  if (!(size > 0 && std::isfinite(size)))
    throw Failure{E_INVALIDARG, L"The extent has no cell size in the other coordinate system."};
  return size;
}

}  // namespace qiro::raster
