/*
 * Joins polygons by halves: a large set is split in two by place, each half is joined on its own,
 * and the two areas are then joined like any other pair. Each step lays a frame around its
 * polygons and has the arrangement pick what at least one of them covers. A step that finds no
 * order ends the steps above it with no shape.
 */
#include "platform/topology/joining.h"

#include <algorithm>

namespace qiro::topology {
namespace {

using Part = std::shared_ptr<const Outline>;

constexpr std::ptrdiff_t kAtOnce = 4;  // more of them cross each other more often than their area has corners

// The shape that is divided: a frame around all, of which they cover their part.
Outline frameAround(std::span<const Part> parts) {
  WKSEnvelope box;
  for (const Part& part : parts) box.Union(part->box);
  const double room = std::max(box.Width(), box.Height());
  box.Expand(room, room, false);
  return outlineOf(Shape::envelope(box));
}

}  // namespace

std::optional<Shape> joined(std::span<Part> polygons, double tolerance, Arrangement& arrangement,
                            const std::function<void()>& proceed) {
  // The first place is kept for the frame, which can only be made once the boxes of the others are
  // known.
  std::vector<Part> parts(1);
  if (std::ssize(polygons) <= kAtOnce) {
    parts.insert(parts.end(), polygons.begin(), polygons.end());
  } else {
    WKSEnvelope box;
    for (const Part& part : polygons) box.Union(part->box);
    const bool wide = box.Width() > box.Height();
    const std::size_t half = polygons.size() / 2;
    // Min plus max is twice the middle of a box, which orders them as well as the middle. Of 5
    // polygons 2 go to one half and 3 to the other.
    std::ranges::nth_element(
        polygons, polygons.begin() + static_cast<std::ptrdiff_t>(half), {}, [&](const Part& part) {
          return wide ? part->box.XMin + part->box.XMax : part->box.YMin + part->box.YMax;
        });
    for (const std::span<Part> some : {polygons.first(half), polygons.subspan(half)}) {
      const std::optional<Shape> area = joined(some, tolerance, arrangement, proceed);
      if (!area) return std::nullopt;
      parts.push_back(std::make_shared<const Outline>(outlineOf(*area)));
    }
  }
  proceed();
  parts[0] = std::make_shared<const Outline>(frameAround(std::span(parts).subspan(1)));
  Picked area;
  if (!arrangement.arrange(parts, parts[0]->box, tolerance, {{{.least = 1}, &area}})) return std::nullopt;
  return std::move(area.shape);
}

}  // namespace qiro::topology
