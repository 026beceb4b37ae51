#include "platform/raster/onmap.h"

#include <algorithm>
#include <cmath>

#include "platform/com/answer.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/shownarea.h"
#include "platform/os/utf8.h"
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

}  // namespace

bool holdsPole(const WKSEnvelope& extent, const CoordinateSystem& system) {
  const auto globe = system.geographic();
  if (!globe || isGeographic(system)) return false;
  for (const double side : {-0.25, 0.25}) {
    const WKSPoint pole = placeIn({0, side * turnOf(globe.get())}, *globe, system);
    if (std::isfinite(pole.X) && extent.Contains(WKSEnvelope{pole.X, pole.Y, pole.X, pole.Y})) return true;
  }
  return false;
}

namespace {

// The way from corner to corner on another map, as far as it leads from one place to the other: how long, and how far
// apart its ends are. Where that map ends between them, the corners may lie anywhere: then the ways on both sides count.
struct Way {
  double length = 0, distance = 0;

  // Its ends may lie side by side, as those of a ring around a pole do.
  bool isBent() const { return length > 1.5 * distance; }
};

Way diagonalIn(const WKSEnvelope& extent, const CoordinateSystem& from, const CoordinateSystem& to) {
  const double distance =
      placeIn({extent.XMin, extent.YMin}, from, to).Distance(placeIn({extent.XMax, extent.YMax}, from, to));
  const Way straight{distance, distance};
  if (holdsPole(extent, from)) return straight;  // it leads over the pole
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  line.add({extent.XMin, extent.YMin}), line.add({extent.XMax, extent.YMax});
  try {
    line = densified(line, extent.MaxDimension() / 20);
    transformed(line, from, to);
  } catch (const Failure&) {
    return straight;  // some of it has no place there
  }
  if (line.parts.size() < 2) return {lengthOf(line), distance};
  Way way{lengthOf(line), 0};
  for (std::size_t part = 0; part < line.parts.size(); ++part)
    way.distance += line.xy[line.parts[part].start].Distance(line.xy[line.partEnd(part) - 1]);
  return way;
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
  if (known.use.IsEmpty()) parts_ = {all};
  const std::vector<WKSEnvelope> used = partsWithin(known.use, all, from);
  if (!used.empty() || !parts_.empty()) measured_ = largestOf(used.empty() ? parts_ : used);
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

// Of each side on which the other map has some of it.
std::vector<WKSEnvelope> OnMap::sides() const {
  std::vector<WKSEnvelope> boxes;
  for (const WKSEnvelope& part : parts_) {
    try {
      const Shape outline = outlineIn(part, from_, to_);
      for (std::size_t ring = 0; ring < outline.parts.size(); ++ring) {
        if (outline.parts[ring].hole) continue;
        WKSEnvelope& box = boxes.emplace_back();
        for (std::size_t at = outline.parts[ring].start; at < outline.partEnd(ring); ++at)
          box.Union(outline.xy[at].X, outline.xy[at].Y);
      }
    } catch (const Failure&) {  // some of it has no place there
    }
  }
  return boxes;
}

bool OnMap::isTorn() const {
  return !isGeographic(to_) && !from_.sameAs(to_) && sides().size() > parts_.size();
}

bool OnMap::isMostlyBetween() const {
  if (!isTorn()) return false;
  double shown = 0;
  WKSEnvelope all;
  for (const WKSEnvelope& side : sides()) shown += side.Width(), all.Union(side);
  return shown < all.Width() / 2;
}

// Longitudes go on where their map ends, so that a box is no wider than what lies in it.
WKSEnvelope OnMap::boxAround(const WKSEnvelope& part) const {
  const double turn = turnOf(&to_);
  WKSEnvelope box = transformed(part, from_, to_);
  if (!isGeographic(to_) || box.Width() <= turn / 2 || part.Width() > 0.999 * turnOf(&from_)) return box;
  if (holdsPole(part, from_)) return {to_.west(), box.YMin, to_.west() + turn, box.YMax};
  const auto around = to_.beginningAt(placeIn(middleOf(part), from_, to_).X - turn / 2);
  WKSEnvelope piece;
  if (isGeographic(from_)) {
    for (const double x : {part.XMin, part.XMax})
      for (const double y : {part.YMin, part.YMax}) {
        const WKSPoint corner = placeIn({x, y}, from_, *around);
        piece.Union(corner.X, corner.Y);
      }
  } else {
    piece = transformed(part, from_, *around);
  }
  return piece.Width() < 0.999 * turn ? piece : box;
}

WKSEnvelope OnMap::extent() const {
  if (parts_.empty())
    throw Failure{E_INVALIDARG,
                  L"Nothing of the extent lies on the map of '" + fromUtf8(to_.name()) + L"', or near it."};
  WKSEnvelope all;
  for (const WKSEnvelope& part : parts_) all.Union(boxAround(part));
  if (isWhole_ || isGeographic(to_)) return all;
  // A pole may lie in the middle of what has a place, and as far outside of the other map as one likes.
  WKSEnvelope room;
  for (const WKSEnvelope& part : partsWithin(regionOf(to_).room, {-1e300, -1e300, 1e300, 1e300}, to_))
    room.Union(part);
  if (!room.IsEmpty()) all.Intersect(room);
  return all;
}

double OnMap::cellSize(double cellX, double cellY) const {
  const double columns = measured_.Width() / cellX, rows = measured_.Height() / cellY;
  const Way diagonal = diagonalIn(measured_, from_, to_);
  const double size = diagonal.isBent()
                          ? std::sqrt(areaOf(outlineIn(measured_, from_, to_)) / (columns * rows))
                          : diagonal.distance / std::hypot(columns, rows);
  if (!(size > 0 && std::isfinite(size)))
    throw Failure{E_INVALIDARG, L"The extent has no cell size in the other coordinate system."};
  return size;
}

}  // namespace qiro::raster
