/*
 * Keeps the parallel arrays of a shape in step and sorts the rings of polygons into exteriors and
 * holes. Sorting goes in stages: ringsOf measures the rings, eachNestedPair finds pairs whose
 * boxes nest, shareWithin tests some places of the inner ring against the outer, and
 * putHolesBehind rebuilds the polygon in the new order. arrangeRings decides by depth of nesting
 * alone, arrangeOrientedRings by the direction in which each ring runs. During this work rings are
 * known by their index in the list of ringsOf, not by their part number.
 */
#include "platform/geometry/shape.h"

#include <algorithm>
#include <memory>
#include <numeric>

#include "platform/geometry/globe.h"

namespace qiro {
namespace {

// Missing values are not a number, which never equals itself; with a plain comparison a shape with
// a missing z would differ from its own copy.
bool sameValues(const std::vector<double>& a, const std::vector<double>& b) {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](double x, double y) { return x == y || (std::isnan(x) && std::isnan(y)); });
}

// Whether a ray to the right of a point crosses an edge.
bool isCrossed(WKSPoint a, WKSPoint b, WKSPoint at) {
  // One end must lie above the point and the other not, so a corner at just that height is not
  // counted twice, and a level edge never gets as far as the division. For the edge (4, 0) to (4,
  // 2) and the point (1, 1), 1 < 4 is a crossing.
  return (a.Y > at.Y) != (b.Y > at.Y) && at.X < (b.X - a.X) * (at.Y - a.Y) / (b.Y - a.Y) + a.X;
}

// The even-odd rule: whether a ray from the point crosses the ring an odd number of times.
bool insideRing(const Shape& shape, std::size_t from, std::size_t to, WKSPoint at) {
  bool inside = false;
  for (std::size_t i = from, j = to - 1; i < to; j = i++) {
    if (isCrossed(shape.xy[i], shape.xy[j], at)) inside = !inside;
  }
  return inside;
}

// The edges of a ring by height, for rings that are asked often: a ray from a point needs only those that
// reach its y.
class EdgesByHeight {
 public:
  // The height of the box is cut into one band for every four corners, and one more: 40 corners
  // give 12 starts, which bound 11 bands. An edge is listed in each band it touches, so a question
  // reads one band only.
  EdgesByHeight(const Shape& shape, std::size_t from, std::size_t to, const WKSEnvelope& box)
      : shape_(shape), from_(from), to_(to), box_(box), starts_((to - from) / 4 + 2) {
    const auto eachBand = [&](auto visit) {
      for (std::size_t i = from_, j = to_ - 1; i < to_; j = i++) {
        const auto [low, high] = std::minmax(shape_.xy[i].Y, shape_.xy[j].Y);
        for (std::size_t band = bandOf(low), last = bandOf(high); band <= last; ++band) visit(band, i);
      }
    };
    // Counted one place further on, so that the running sum below turns starts_[band] into the
    // first entry of that band and the last element into the number of all entries.
    eachBand([&](std::size_t band, std::size_t) { ++starts_[band + 1]; });
    for (std::size_t band = 1; band < starts_.size(); ++band) starts_[band] += starts_[band - 1];
    edges_.resize(starts_.back());
    // The filling moves these positions along, while starts_ must keep the beginnings for
    // contains.
    std::vector<std::size_t> next(starts_.begin(), starts_.end() - 1);
    eachBand([&](std::size_t band, std::size_t edge) { edges_[next[band]++] = edge; });
  }

  bool contains(WKSPoint at) const {
    // Written as a negation so that a y that is not a number is refused too. Below the box bandOf
    // would turn a negative number into an unsigned one.
    if (!(at.Y >= box_.YMin && at.Y <= box_.YMax)) return false;
    bool inside = false;
    const std::size_t band = bandOf(at.Y);
    for (std::size_t k = starts_[band]; k < starts_[band + 1]; ++k) {
      const std::size_t i = edges_[k];
      // An edge runs from the corner before it to corner i; the first one closes the ring from its
      // last corner.
      if (isCrossed(shape_.xy[i], shape_.xy[i == from_ ? to_ - 1 : i - 1], at)) inside = !inside;
    }
    return inside;
  }

 private:
  std::size_t bandOf(double y) const {
    const std::size_t bands = starts_.size() - 1;
    // With a box from 0 to 10 and 11 bands, y = 5 gives 5.5 and so band 5; y = 10 gives 11, which
    // the limit below brings back to band 10. A ring without height has all its edges in band 0.
    const double place = box_.Height() > 0 ? (y - box_.YMin) / box_.Height() * static_cast<double>(bands) : 0;
    return std::min(static_cast<std::size_t>(place), bands - 1);
  }

  // Only referred to: the shape must outlive this index, with its coordinates unchanged.
  const Shape& shape_;
  std::size_t from_, to_;
  WKSEnvelope box_;
  std::vector<std::size_t> starts_;  // of the bands, among the edges
  std::vector<std::size_t> edges_;   // each by its second corner
};

// A run of coordinates, `to` excluded, with what the search finds out about it. The area is twice
// the real one and without sign, as it serves for comparing only. Parents are indexes into the
// list of rings.
struct Ring {
  std::size_t from, to;
  double area;
  WKSEnvelope box;
  int depth = 0;
  int parent = -1;  // the smallest ring around it
  std::unique_ptr<EdgesByHeight> edges = nullptr;

  bool contains(const Shape& polygon, WKSPoint at) {
    constexpr std::size_t kFew = 32;
    // Short rings are walked edge by edge. From 32 corners on, the first question builds the index
    // and later ones use it again.
    if (to - from < kFew) return insideRing(polygon, from, to, at);
    if (!edges) edges = std::make_unique<EdgesByHeight>(polygon, from, to, box);
    return edges->contains(at);
  }
};

std::vector<Ring> ringsOf(const Shape& polygon) {
  std::vector<Ring> rings;
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    Ring ring{polygon.parts[part].start, polygon.partEnd(part), 0, {}};
    // Parts without coordinates are dropped, so from here on ring and part numbers may differ.
    if (ring.from == ring.to) continue;
    ring.area = std::fabs(signedArea2(polygon, ring.from, ring.to));
    for (std::size_t i = ring.from; i < ring.to; ++i) ring.box.Union(polygon.xy[i].X, polygon.xy[i].Y);
    rings.push_back(std::move(ring));
  }
  return rings;
}

// How much of a ring lies in another one, from 0 to 1: as some places along it say. Rings may share corners,
// and damaged ones cross.
double shareWithin(const Shape& polygon, const Ring& inner, Ring& outer) {
  constexpr std::size_t kPlaces = 9;
  // A ring lies only in a strictly larger one. Two equal rings are therefore not inside each
  // other, and no two can each be the other's parent.
  if (outer.area <= inner.area || !outer.box.Contains(inner.box)) return 0;
  const std::size_t count = inner.to - inner.from, places = std::min(count, kPlaces);
  std::size_t votes = 0;
  for (std::size_t place = 0; place < places; ++place) {
    // Spreads the places evenly: of 20 edges it takes 0, 2, 4, 6, 8, 11, 13, 15 and 17. The
    // middles of edges are asked, since corners may be shared with the outer ring and lie right on
    // its outline.
    const std::size_t i = place * count / places;
    const WKSPoint a = polygon.xy[inner.from + i];
    const WKSPoint b = polygon.xy[inner.from + (i + 1) % count];
    votes += outer.contains(polygon, {(a.X + b.X) / 2, (a.Y + b.Y) / 2});
  }
  return static_cast<double>(votes) / static_cast<double>(places);
}

// Calls `visit` for all pairs of which one ring's extent may hold the other's, inner ring first. Goes from
// left to right, and looks only at the rings that reach so far.
template <class Visit>
void eachNestedPair(const std::vector<Ring>& rings, Visit visit) {
  std::vector<std::size_t> order(rings.size());
  std::iota(order.begin(), order.end(), std::size_t{0});
  // Of rings that begin at the same place the larger comes first, as it may hold the others.
  std::ranges::sort(order, [&](std::size_t a, std::size_t b) {
    return std::pair(rings[a].box.XMin, -rings[a].area) < std::pair(rings[b].box.XMin, -rings[b].area);
  });
  std::vector<std::size_t> reached;
  for (const std::size_t inner : order) {
    // The left sides only grow from here on, so a ring that ends before this one begins can hold
    // none of the later ones either.
    std::erase_if(reached, [&](std::size_t outer) { return rings[outer].box.XMax < rings[inner].box.XMin; });
    for (const std::size_t outer : reached) {
      if (rings[outer].box.Contains(rings[inner].box)) visit(inner, outer);
    }
    reached.push_back(inner);
  }
}

// Every ring that is no hole, with its holes behind it: those whose parent it is.
void putHolesBehind(Shape& polygon, const std::vector<Ring>& rings, bool (*isHole)(const Ring&)) {
  // Holes are written only behind a ring that is no hole itself, so isHole must choose rings that
  // have a parent, and one that is an exterior.
  std::vector<std::vector<std::size_t>> holes(rings.size());
  for (std::size_t i = 0; i < rings.size(); ++i) {
    if (isHole(rings[i])) holes[static_cast<std::size_t>(rings[i].parent)].push_back(i);
  }
  Shape arranged(polygon.type);
  // Awareness comes first, as append fills only the arrays that the receiving shape is aware of.
  arranged.setAware(polygon.hasZ, polygon.hasM, polygon.hasIds);
  for (std::size_t i = 0; i < rings.size(); ++i) {
    if (isHole(rings[i])) continue;
    arranged.beginPart();
    arranged.append(polygon, rings[i].from, rings[i].to);
    for (const std::size_t hole : holes[i]) {
      arranged.beginPart(true);
      arranged.append(polygon, rings[hole].from, rings[hole].to);
    }
  }
  polygon = std::move(arranged);
}

}  // namespace

Shape Shape::point(double x, double y) {
  Shape shape(qiroGeometryPoint);
  shape.add({x, y});
  return shape;
}

Shape Shape::envelope(const WKSEnvelope& box) {
  Shape shape(qiroGeometryPolygon);
  // An empty box gives a polygon without parts. Otherwise the first corner is repeated to close
  // the ring.
  if (box.IsEmpty()) return shape;
  shape.beginPart();
  for (const WKSPoint corner : {WKSPoint{box.XMin, box.YMin},
                                {box.XMax, box.YMin},
                                {box.XMax, box.YMax},
                                {box.XMin, box.YMax},
                                {box.XMin, box.YMin}}) {
    shape.add(corner);
  }
  return shape;
}

int Shape::dimension() const {
  switch (type) {
    case qiroGeometryPoint:
    case qiroGeometryMultipoint:
      return 0;
    case qiroGeometryPolyline:
    case qiroGeometryPath:
    case qiroGeometryLine:
      return 1;
    case qiroGeometryPolygon:
    case qiroGeometryRing:
    case qiroGeometryEnvelope:
      return 2;
    default:
      return -1;
  }
}

void Shape::clear() { xy.clear(), z.clear(), m.clear(), ids.clear(), parts.clear(); }

void Shape::add(WKSPoint at, double zValue, double mValue, std::int32_t id) {
  xy.push_back(at);
  if (hasZ) z.push_back(zValue);
  if (hasM) m.push_back(mValue);
  if (hasIds) ids.push_back(id);
}

void Shape::append(const Shape& source, std::size_t from, std::size_t to) {
  // Growing is left to the arrays: room for exactly these would be made anew at every call.
  const auto take = [&](auto& own, const auto& theirs, bool wanted, bool there, auto missing) {
    if (!wanted) return;
    // A shape may append a piece of itself. Inserting a vector's own range into it is not allowed,
    // and growing may move the elements, so each is copied by index first.
    if (there && &own == &theirs) {
      for (std::size_t i = from; i < to; ++i) own.push_back(decltype(missing)(own[i]));
    } else if (there) {
      own.insert(own.end(), theirs.begin() + static_cast<std::ptrdiff_t>(from),
                 theirs.begin() + static_cast<std::ptrdiff_t>(to));
    } else {
      // What the source lacks is filled in, or the array would fall behind xy.
      own.resize(own.size() + (to - from), missing);
    }
  };
  take(xy, source.xy, true, true, WKSPoint());
  take(z, source.z, hasZ, source.hasZ, kNoValue);
  take(m, source.m, hasM, source.hasM, kNoValue);
  take(ids, source.ids, hasIds, source.hasIds, std::int32_t{0});
}

void Shape::append(const Shape& source) {
  // Taken before any coordinate is added: onto 5 coordinates, parts that start at 0 and 4 come to
  // start at 5 and 9. For the same reason a source without parts gets its one part before its
  // coordinates.
  const auto offset = static_cast<std::uint32_t>(xy.size());
  if (hasParts()) {
    for (const Part& part : source.parts) parts.push_back({part.start + offset, part.hole});
    if (source.parts.empty() && !source.isEmpty()) beginPart();
  }
  append(source, 0, source.size());
}

void Shape::setAware(bool zAware, bool mAware, bool idAware) {
  hasZ = zAware, hasM = mAware, hasIds = idAware;
  // Values already there stay; new places are marked as missing, and switching off drops the
  // array.
  z.resize(hasZ ? size() : 0, kNoValue);
  m.resize(hasM ? size() : 0, kNoValue);
  ids.resize(hasIds ? size() : 0, 0);
}

void Shape::reverse(std::size_t from, std::size_t to) {
  const auto turn = [&](auto& values) {
    if (values.empty()) return;
    std::reverse(values.begin() + static_cast<std::ptrdiff_t>(from),
                 values.begin() + static_cast<std::ptrdiff_t>(to));
  };
  turn(xy), turn(z), turn(m), turn(ids);
}

WKSEnvelope Shape::extent() const {
  WKSEnvelope box;
  for (const WKSPoint& at : xy) box.Union(at.X, at.Y);
  return box;
}

void Shape::range(const std::vector<double>& values, double& low, double& high) {
  low = high = kNoValue;
  for (const double value : values) {
    if (std::isnan(value)) continue;
    // Low and high are not a number until the first value that is there replaces them.
    low = std::isnan(low) ? value : std::min(low, value);
    high = std::isnan(high) ? value : std::max(high, value);
  }
}

bool operator==(const Shape& a, const Shape& b) {
  return a.type == b.type && a.hasZ == b.hasZ && a.hasM == b.hasM && a.hasIds == b.hasIds && a.xy == b.xy &&
         a.parts == b.parts && a.ids == b.ids && sameValues(a.z, b.z) && sameValues(a.m, b.m);
}

// Sums the cross products of neighbouring corners. The square (0, 0), (1, 0), (1, 1), (0, 1) gives
// 2. A repeated closing corner adds nothing, and fewer than three corners give 0.
double signedArea2(const Shape& shape, std::size_t from, std::size_t to) {
  double sum = 0;
  if (to - from < 3) return 0;
  const WKSPoint origin = shape.xy[from];  // near numbers keep their digits
  for (std::size_t i = from, j = to - 1; i < to; j = i++) {
    sum += (shape.xy[j].X - origin.X) * (shape.xy[i].Y - origin.Y) -
           (shape.xy[i].X - origin.X) * (shape.xy[j].Y - origin.Y);
  }
  return sum;
}

void orientRings(Shape& polygon) {
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    const std::size_t from = polygon.parts[part].start, to = polygon.partEnd(part);
    const double area = signedArea2(polygon, from, to);
    // Rings of no area are left as they run, and a second call changes nothing.
    if (polygon.parts[part].hole ? area < 0 : area > 0) polygon.reverse(from, to);
  }
}

void arrangeRings(Shape& polygon) { arrangeRings(polygon, polygon); }

// Judges the rings by the coordinates of `seen` but moves those of `polygon`. The ranges found in
// one are used on the other, so both need the same parts with the same starts.
void arrangeRings(Shape& polygon, const Shape& seen) {
  if (polygon.parts.size() < 2) {
    if (!polygon.parts.empty()) polygon.parts[0].hole = false;
    return;
  }
  std::vector<Ring> rings = ringsOf(seen);
  eachNestedPair(rings, [&](std::size_t inner, std::size_t outer) {
    // More than half of the places must lie inside: 5 of 9 will do, 4 will not.
    if (shareWithin(seen, rings[inner], rings[outer]) <= 0.5) return;
    ++rings[inner].depth;
    const int parent = rings[inner].parent;
    if (parent < 0 || rings[outer].area < rings[static_cast<std::size_t>(parent)].area)
      rings[inner].parent = static_cast<int>(outer);
  });
  // Odd depth is a hole: of a ring, a lake in it and an island in the lake, with depths 0, 1 and
  // 2, only the lake is one, and the island becomes an exterior.
  putHolesBehind(polygon, rings, [](const Ring& ring) { return ring.depth % 2 == 1; });
}

void arrangeOrientedRings(Shape& polygon) {
  std::vector<Ring> rings = ringsOf(polygon);
  std::vector<bool> turnsLeft;
  // A ring without area counts as turning left, and so as a hole if some ring holds it.
  for (const Ring& ring : rings) turnsLeft.push_back(signedArea2(polygon, ring.from, ring.to) >= 0);
  const auto lefts = std::ranges::count(turnsLeft, true);
  // With exteriors only and no empty parts to drop, the polygon is already in order.
  if (lefts == 0 && rings.size() == polygon.parts.size()) return;
  if (lefts == std::ssize(rings)) return arrangeRings(polygon);  // its writer did not know of directions

  // A hole belongs to the smallest ring around it; when it crosses outlines, to the one that has most of it.
  std::vector<std::pair<double, double>> best(rings.size());
  eachNestedPair(rings, [&](std::size_t inner, std::size_t outer) {
    if (!turnsLeft[inner] || turnsLeft[outer]) return;
    const double share = shareWithin(polygon, rings[inner], rings[outer]);
    // Pairs compare by share first, then by smaller area. A hole with 5 of 9 places in a ring of
    // area 10 and all 9 in one of area 50 has rank 1 in both, and the 10 wins.
    const std::pair rank(share > 0.5 ? 1 : share, -rings[outer].area);
    // The first best is (0, 0). A ring that holds no place ranks (0, -area), which is less, and so
    // never becomes a parent.
    if (rank <= best[inner]) return;
    best[inner] = rank;
    rings[inner].parent = static_cast<int>(outer);
  });
  // A ring that turns left but found no parent stays as an exterior.
  putHolesBehind(polygon, rings, [](const Ring& ring) { return ring.parent >= 0; });
}

}  // namespace qiro
