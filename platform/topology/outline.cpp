/*
 * Turns a shape into flat runs of corners and thins such runs for one box. outlineOf gives rings a
 * common direction, and each corner keeps its index in the shape, so reversing a ring loses no
 * link to the source. partNear takes an outline, even one already thinned, and carries its marks
 * for left-out corners and runs over.
 */
#include "platform/topology/outline.h"

namespace qiro::topology {
namespace {

using Corner = Outline::Corner;

// The sides of a box beyond which a place lies, as bits.
unsigned beyond(WKSPoint at, const WKSEnvelope& box) {
  return (at.X < box.XMin ? 1U : 0U) | (at.X > box.XMax ? 2U : 0U) | (at.Y < box.YMin ? 4U : 0U) |
         (at.Y > box.YMax ? 8U : 0U);
}

}  // namespace

Outline outlineOf(const Shape& shape) {
  Outline outline;
  outline.dimension = shape.dimension();
  outline.corners.reserve(shape.size());
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
    if (shape.isRing() && to - from > 1 && shape.xy[from] == shape.xy[to - 1]) --to;
    outline.starts.push_back(static_cast<std::uint32_t>(outline.corners.size()));
    const double area = shape.isRing() ? signedArea2(shape, from, to) : 0;
    const bool turned = shape.parts[part].hole ? area < 0 : area > 0;
    for (std::size_t i = from; i < to; ++i) {
      // In a turned ring with vertices 4 to 7, i = 4 takes vertex 7 and i = 7 takes vertex 4.
      const std::size_t vertex = turned ? to - 1 - (i - from) : i;
      outline.corners.push_back({shape.xy[vertex], static_cast<std::uint32_t>(vertex)});
      outline.box.Union(shape.xy[vertex].X, shape.xy[vertex].Y);
    }
  }
  return outline;
}

Outline partNear(const Outline& outline, const WKSEnvelope& box) {
  Outline part;
  part.dimension = outline.dimension;
  part.lacksRuns = outline.lacksRuns;
  for (std::size_t run = 0; run < outline.starts.size(); ++run) {
    const std::size_t from = outline.starts[run], to = outline.end(run), first = part.corners.size();
    for (std::size_t i = from; i < to;) {
      unsigned sides = beyond(outline.corners[i].at, box);
      std::size_t next = i + 1;
      for (; next < to; ++next) {
        // One side must be common to the whole run. Corners with bits 1, 5 and 4 end it at the
        // second: 1 & 5 is 1, but 1 & 4 is 0.
        const unsigned common = sides & beyond(outline.corners[next].at, box);
        if (!common) break;
        sides = common;
      }
      if (i == from && next == to && sides) break;  // all of it lies beyond one side
      const std::size_t last = next - 1;            // it ends the edge that stands for the run
      part.corners.push_back(outline.corners[i]);
      part.corners.back().skips |= last > i + 1;
      // The run's last corner starts the next round and so is kept too. If corners 1 to 4 lie left
      // of the box, 1 is kept and marked, then 4. Taking at least i + 1 keeps the loop moving.
      i = std::max(last, i + 1);
    }
    if (part.corners.size() == first) {
      part.lacksRuns = true;
      continue;
    }
    part.starts.push_back(static_cast<std::uint32_t>(first));
    for (std::size_t i = first; i < part.corners.size(); ++i)
      part.box.Union(part.corners[i].at.X, part.corners[i].at.Y);
  }
  return part;
}

}  // namespace qiro::topology
