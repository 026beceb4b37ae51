/*
 * Brings two shapes that differ slightly onto common vertices, and tells whether one has a vertex
 * on an edge of the other. Vertices keeps the places of one shape in a box index; snapped() builds
 * the other shape anew from it, moving its vertices to near ones and adding those that lie beside
 * its edges. snapTogether() does this first for a and then for b against the moved a, so the order
 * of the two steps counts. meetInVertices() changes neither shape and looks only where their
 * widened boxes overlap.
 */
#include "platform/geometry/snapping.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "platform/geometry/boxindex.h"

namespace qiro {
namespace {

// The vertices of a shape, to be found near places and along edges.
class Vertices {
 public:
  Vertices(const Shape& shape, double tolerance)
      : places_(shape.xy), tolerance_(tolerance), tree_(boxesOf(shape.xy)) {}

  // The nearest one within the tolerance, or the place itself.
  WKSPoint near(WKSPoint at) {
    // The index answers for a square box, whose corners are farther away than the tolerance; the
    // distance decides below.
    tree_.find(around(at, at), met_);
    WKSPoint best = at;
    double least = tolerance_;
    for (const std::uint32_t i : met_) {
      if (const double distance = places_[i].Distance(at); distance <= least)
        least = distance, best = places_[i];
    }
    return best;
  }

  // Those that lie beside an edge, in its direction, without its ends.
  const std::vector<std::pair<double, WKSPoint>>& along(WKSPoint from, WKSPoint to) {
    // The list is reused: what is returned holds only until the next call.
    beside_.clear();
    const WKSPoint way = to - from;
    const double square = way.X * way.X + way.Y * way.Y;
    if (!(square > 0)) return beside_;
    tree_.find(around(from, to), met_);
    for (const std::uint32_t i : met_) {
      const WKSPoint offset = places_[i] - from;
      // The ratio is the position along the edge. From (0, 0) to (10, 0) with a tolerance of 0.1,
      // a vertex at (4, 0.05) has 0.4, lies 0.05 aside and is taken.
      const double ratio = (offset.X * way.X + offset.Y * way.Y) / square;
      const bool isBeside = ratio > 0 && ratio < 1 && offset.Distance(ratio * way) <= tolerance_ &&
                            !(places_[i] == from) && !(places_[i] == to);
      if (isBeside) beside_.push_back({ratio, places_[i]});
    }
    // The index may meet them in any order, but they have to be added in the direction of the
    // edge.
    std::ranges::sort(beside_, {}, [](const auto& each) { return each.first; });
    return beside_;
  }

 private:
  static std::vector<WKSEnvelope> boxesOf(const std::vector<WKSPoint>& places) {
    std::vector<WKSEnvelope> boxes;
    for (const WKSPoint& at : places) boxes.push_back({at.X, at.Y, at.X, at.Y});
    return boxes;
  }
  WKSEnvelope around(WKSPoint a, WKSPoint b) const {
    WKSEnvelope box;
    box.Union(a.X, a.Y), box.Union(b.X, b.Y);
    box.Expand(tolerance_, tolerance_, false);
    return box;
  }

  // A reference, not a copy: the shape has to outlive this object and keep its places while it is
  // in use.
  const std::vector<WKSPoint>& places_;
  double tolerance_;
  BoxIndex tree_;
  std::vector<std::uint32_t> met_;
  std::vector<std::pair<double, WKSPoint>> beside_;
};

Shape snapped(const Shape& shape, Vertices& others) {
  Shape result(shape.type);
  // Leaves out a place that repeats the last one of the same part, as when two vertices move to
  // one. The first vertex of a part is never compared with the end of the part before.
  const auto add = [&](WKSPoint at) {
    if (result.parts.empty() || result.parts.back().start == result.size() || !(result.xy.back() == at))
      result.add(at);
  };
  if (!shape.hasParts()) {
    // Points without parts are only moved; their number stays, even where two fall together.
    for (const WKSPoint& at : shape.xy) result.add(others.near(at));
    return result;
  }
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    result.beginPart(shape.parts[part].hole);
    WKSPoint before;
    for (std::size_t i = shape.parts[part].start; i < shape.partEnd(part); ++i) {
      const WKSPoint at = others.near(shape.xy[i]);
      if (i > shape.parts[part].start) {
        // Looks along the edge between the moved ends, since that is the one the result will have.
        for (const auto& [ratio, beside] : others.along(before, at)) add(beside);
      }
      add(at);
      before = at;
    }
  }
  return result;
}

WKSEnvelope boxOf(WKSPoint a, WKSPoint b) {
  return {std::min(a.X, b.X), std::min(a.Y, b.Y), std::max(a.X, b.X), std::max(a.Y, b.Y)};
}

bool isOnEdge(WKSPoint at, WKSPoint from, WKSPoint to, double tolerance) {
  const WKSPoint way = to - from, offset = at - from;
  const double square = way.X * way.X + way.Y * way.Y;
  // An edge without length is treated as its first end.
  const double along = square > 0 ? (way.X * offset.X + way.Y * offset.Y) / square : 0;
  return offset.Distance(std::clamp(along, 0.0, 1.0) * way) <= tolerance;
}

// `both`: where the two can meet.
bool hasVertexOnEdge(const Shape& shape, const Shape& other, const WKSEnvelope& both, double tolerance) {
  constexpr std::size_t kFew = 64;
  std::vector<WKSEnvelope> places;
  for (const WKSPoint& at : shape.xy) {
    if (!both.Disjoint({at.X, at.Y, at.X, at.Y})) places.push_back({at.X, at.Y, at.X, at.Y});
  }
  if (places.empty()) return false;
  std::optional<BoxIndex> tree;
  // Few places are tested one by one for every edge; an index is built only for more than 64.
  if (places.size() > kFew) tree.emplace(places);
  for (std::size_t part = 0; part < other.parts.size(); ++part) {
    for (std::size_t i = other.parts[part].start + 1; i < other.partEnd(part); ++i) {
      const WKSPoint from = other.xy[i - 1], to = other.xy[i];
      WKSEnvelope edge = boxOf(from, to);
      if (edge.Disjoint(both)) continue;
      edge.Expand(tolerance, tolerance, false);
      // True lets the search go on; the first place on the edge ends it.
      const auto isElsewhere = [&](const WKSEnvelope& at) {
        return at.Disjoint(edge) || !isOnEdge({at.XMin, at.YMin}, from, to, tolerance);
      };
      const bool none =
          tree ? tree->visit(edge, [&](std::uint32_t place) { return isElsewhere(places[place]); })
               : std::ranges::all_of(places, isElsewhere);
      if (!none) return true;
    }
  }
  return false;
}

}  // namespace

bool meetInVertices(const Shape& a, const Shape& b, double tolerance) {
  WKSEnvelope both = a.extent();
  // What is calculated differs from the true place by that much.
  constexpr double rounding = 1e-14;
  // At coordinates around 5,000,000 this adds 0.00000005.
  tolerance += rounding * std::max({std::fabs(both.XMin), std::fabs(both.XMax), std::fabs(both.YMin),
                                    std::fabs(both.YMax)});
  both.Expand(tolerance, tolerance, false);
  WKSEnvelope other = b.extent();
  other.Expand(tolerance, tolerance, false);
  both.Intersect(other);
  return !both.IsEmpty() &&
         (hasVertexOnEdge(a, b, both, tolerance) || hasVertexOnEdge(b, a, both, tolerance));
}

// The second step gives b the vertices that a has on its edges.
void snapTogether(Shape& a, Shape& b, double tolerance) {
  // Refers to the places of b, so it must not be used any more once b is replaced below.
  Vertices ofB(b, tolerance);
  Shape moved = snapped(a, ofB);
  Vertices ofA(moved, tolerance);
  b = snapped(b, ofA);
  a = std::move(moved);
}

}  // namespace qiro
