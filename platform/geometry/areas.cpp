/*
 * Tells whether points lie in polygons by counting edges that a ray crosses. add copies the rings
 * into vertices_ and cuts them into runs with extents; contain needs the Area that add returned to
 * find them. Rings count together, so a hole is outside.
 */
#include "platform/geometry/areas.h"

namespace qiro {

Areas::Area Areas::add(const Shape& polygon) {
  Area area{runs_.size(), 0};
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    const std::size_t begin = polygon.parts[part].start, end = polygon.partEnd(part);
    if (begin == end) continue;
    const std::uint64_t first = vertices_.size();
    for (std::size_t i = begin; i < end; ++i) vertices_.push_back(polygon.xy[i]);
    vertices_.push_back(polygon.xy[begin]);  // closes a ring that is open, and does no harm otherwise
    const auto vertex = [&](std::size_t i) { return polygon.xy[i < end - begin ? begin + i : begin]; };
    for (std::size_t from = 0; from < end - begin; from += kRun) {
      const std::size_t to = std::min(from + kRun, end - begin);
      WKSEnvelope extent;
      for (std::size_t i = from; i <= to; ++i) extent.Union(vertex(i).X, vertex(i).Y);
      // Neighbouring runs share a vertex: edges from to `to` need one vertex more than there are
      // edges.
      runs_.push_back({extent.YMin, extent.YMax, extent.XMax, first + from, to - from});
    }
  }
  area.runs = runs_.size() - area.firstRun;
  return area;
}

// A ray to the right leaves an area as often as not.
bool Areas::contain(const Area& area, WKSPoint at) {
  const auto vertices = vertices_.read();
  bool inside = false;
  for (const Run& run : runs_.read().subspan(area.firstRun, area.runs)) {
    // A run wholly to the right must still be counted.
    if (at.Y < run.yMin || at.Y > run.yMax || at.X > run.xMax) continue;
    for (std::uint64_t i = run.first; i < run.first + run.edges; ++i) {
      const WKSPoint &a = vertices[i], &b = vertices[i + 1];
      // Passes over level edges, which would divide by zero, and counts a vertex at the ray's
      // height once where the ring passes through.
      if ((a.Y > at.Y) == (b.Y > at.Y)) continue;
      if (at.X < a.X + (at.Y - a.Y) / (b.Y - a.Y) * (b.X - a.X)) inside = !inside;
    }
  }
  return inside;
}

}  // namespace qiro
