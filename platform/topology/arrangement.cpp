/*
 * Cuts the first shape along the others and hands out its pieces by how many of the others cover
 * them. The noding turns the shapes into edges between common nodes; connect() sorts and merges
 * the edges around each node, counting works out what lies beside the edges it reaches, and each
 * pick gathers lines or rings from those numbers. The order is begin(), add() with the first shape
 * first, run(), then the picks. Where rings cannot be closed, arrange() starts all of it anew with
 * a larger tolerance.
 */
#include "platform/topology/arrangement.h"

#include <utility>

namespace qiro::topology {
namespace {

constexpr std::size_t kMany = 512;  // edges that are looked up by their height

double cross(WKSPoint a, WKSPoint b) { return a.X * b.Y - a.Y * b.X; }
bool goesUp(WKSPoint way) { return way.Y > 0 || (way.Y == 0 && way.X > 0); }

double farthest(const WKSEnvelope& box) {
  return std::max({std::fabs(box.XMin), std::fabs(box.XMax), std::fabs(box.YMin), std::fabs(box.YMax)});
}
// Of the edges that reach into an area.
double farthestAround(const WKSEnvelope& area, const Outline& outline) {
  double found = 0;
  for (std::size_t run = 0; run < outline.starts.size(); ++run) {
    const std::size_t from = outline.starts[run], to = outline.end(run);
    for (std::size_t i = outline.dimension == 2 ? from : from + 1; i < to; ++i) {
      const WKSPoint a = outline.corners[i > from ? i - 1 : to - 1].at, b = outline.corners[i].at;
      const WKSEnvelope edge{std::min(a.X, b.X), std::min(a.Y, b.Y), std::max(a.X, b.X), std::max(a.Y, b.Y)};
      if (!edge.Disjoint(area)) found = std::max(found, farthest(edge));
    }
  }
  return found;
}

}  // namespace

bool Arrangement::arrange(std::span<const std::shared_ptr<const Outline>> outlines, const WKSEnvelope& area,
                          double tolerance, std::initializer_list<std::pair<Wanted, Picked*>> picks) {
  // Places nearer to each other than that cannot be told apart by calculating.
  constexpr double rounding = 4e-15;
  tolerance = std::max(tolerance, rounding * farthest(area));
  for (const auto& outline : outlines) {  // long edges cross as inexactly as their ends are far away
    if (rounding * farthest(outline->box) > tolerance)
      tolerance = std::max(tolerance, rounding * farthestAround(area, *outline));
  }
  std::size_t corners = 0;
  for (const auto& outline : outlines) corners += outline->corners.size();
  // The tolerance is tried at one, four and sixteen times its value. Each try begins from nothing
  // and repeats all picks, even those that had succeeded, so that the results come from the same
  // nodes.
  for (const double largest = kLargestTolerance * tolerance; tolerance <= largest; tolerance *= 4) {
    begin(tolerance, area, corners);
    for (const auto& outline : outlines) add(*outline);
    if (run() && std::ranges::all_of(picks, [&](const auto& each) { return pick(each.first, *each.second); }))
      return true;
  }
  return false;
}

void Arrangement::begin(double tolerance, const WKSEnvelope& area, std::size_t corners) {
  // Edges that are bent stay within reach.
  constexpr double room = 16;
  tolerance_ = tolerance;
  WKSEnvelope reached = area;
  reached.Expand(room * tolerance_, room * tolerance_, false);
  noding_.begin(tolerance_, reached, corners);
  giveBackLarge(borders_, merged_, starts_, counts_, ends_, visited_, places_, uses_);
  dimensions_.clear();
}

void Arrangement::add(const Outline& outline) {
  if (dimensions_.empty()) hasAllOfFirst_ = !outline.lacksRuns;
  noding_.add(outline);
  dimensions_.push_back(outline.dimension);
}

bool Arrangement::run() {
  if (!noding_.run()) return false;
  connect();
  visited_.assign(noding_.nodes().size(), 0);
  for (std::uint32_t i = 0; i < borders_.size(); ++i) {
    const Edge& edge = noding_.edges()[i];
    // One start is enough for all edges that can be reached from it within the area; what is still
    // uncounted here needs a start of its own. Edges with no end in the area stay uncounted, and
    // the picks treat them as unwanted.
    if (edge.far || merged_[i] != i || borders_[i].counted) continue;
    for (const std::uint32_t node : {edge.from, edge.to}) {
      if (!visited_[node] && noding_.isInArea(noding_.nodes()[node].at)) {
        countFrom(node);
        break;
      }
    }
  }
  bands_.reset();
  if (dimensions_[0] == 1) giveBackLarge(starts_, counts_, ends_);  // only rings are followed around nodes
  return true;
}

// --- Edges around nodes -----------------------------------------------------------------------------------

void Arrangement::connect() {
  const auto& edges = noding_.edges();
  const auto count = static_cast<std::uint32_t>(edges.size());
  starts_.assign(noding_.nodes().size() + 1, 0);
  for (const Edge& edge : edges) ++starts_[edge.from], ++starts_[edge.to];
  std::uint32_t start = 0;
  // Turns the numbers of ends into the places where each node's ends begin: 2, 3 and the closing 0
  // become 0, 2 and 5, and `start` arrives at 5, the number of all ends.
  for (std::uint32_t& each : starts_) start += std::exchange(each, start);
  ends_.resize(start);
  counts_.assign(noding_.nodes().size(), 0);
  borders_.clear(), borders_.reserve(count), merged_.resize(count);
  for (std::uint32_t i = 0; i < count; ++i) {
    const Edge& edge = edges[i];
    ends_[starts_[edge.from] + counts_[edge.from]++] = {i, true};
    ends_[starts_[edge.to] + counts_[edge.to]++] = {i, false};
    merged_[i] = i;
    borders_.push_back(borderOf(i));
  }
  for (std::uint32_t node = 0; node < counts_.size(); ++node) {
    if (counts_[node] < 2) continue;
    sortAround(around(node));
    mergeAround(node);
  }
}

Arrangement::Border Arrangement::borderOf(std::uint32_t edge) const {
  const std::uint32_t shape = noding_.source(noding_.edges()[edge]).shape;
  Border border;
  // A polygon lies to the right of its edges, so crossing one from left to right adds one cover.
  // An edge of a line separates nothing and keeps a step of zero.
  if (dimensions_[shape] == 2) (shape == 0 ? border.step.first : border.step.others) = 1;
  return border;
}

WKSPoint Arrangement::wayOf(const End& end) const {
  const Edge& edge = noding_.edges()[end.edge];
  const WKSPoint from = noding_.nodes()[edge.from].at, to = noding_.nodes()[edge.to].at;
  return end.leaves ? to - from : from - to;
}

// The upper and the lower half are kept apart because the sign of the cross product orders only
// directions less than half a turn from each other. Ends with the same direction are sorted by
// their other node, then by edge: those that mergeAround() puts together are neighbours, and the
// lowest edge comes first at both of their nodes.
void Arrangement::sortAround(std::span<End> ends) const {
  std::ranges::sort(ends, [this](const End& a, const End& b) {
    const WKSPoint first = wayOf(a), second = wayOf(b);
    if (goesUp(first) != goesUp(second)) return goesUp(first);
    const double turn = cross(first, second);
    if (turn != 0) return turn > 0;
    const std::uint32_t one = otherNode(a), other = otherNode(b);
    return one != other ? one < other : a.edge < b.edge;
  });
}

// Edges with the same ends become one, the first of them.
void Arrangement::mergeAround(std::uint32_t node) {
  const std::span<End> ends = around(node);
  std::uint32_t kept = 0;
  for (std::size_t i = 0; i < ends.size();) {
    const End first = ends[i];
    const std::uint32_t other = otherNode(first);
    Border& border = borders_[first.edge];
    std::uint32_t last = 0;
    std::size_t next = i + 1;
    for (; next < ends.size() && otherNode(ends[next]) == other && !isFar(first) && !isFar(ends[next]);
         ++next) {
      const std::uint32_t edge = ends[next].edge, shape = noding_.source(noding_.edges()[edge]).shape;
      merged_[edge] = first.edge;
      if (node > other) continue;  // its other end has put them together
      const Sides step = borders_[edge].step;
      // An edge that runs the other way has its sides exchanged, so its step is subtracted. Where
      // the first polygon, {1, 0}, and another, {0, 1}, share an edge in opposite directions, the
      // step becomes {1, -1}: the first lies on the right, the other on the left.
      border.step = ends[next].leaves == first.leaves ? border.step + step : border.step - step;
      border.lines += shape != last && dimensions_[shape] == 1;
      border.touches |= shape != 0;
      last = shape;
    }
    ends[kept++] = first;
    i = next;
  }
  counts_[node] = kept;
}

// --- What lies beside an edge -----------------------------------------------------------------------------

// Goes around a node, and from there along the edges to all others that hang together with it.
void Arrangement::countFrom(std::uint32_t node) {
  // A ray from the node has passed the edge that runs along it.
  const WKSPoint way = wayOf(around(node)[0]);
  countAround(node, way.Y == 0 && way.X > 0 ? 1 : 0, sidesAbove(node));
  while (!waiting_.empty()) {
    node = waiting_.back();
    waiting_.pop_back();
    if (visited_[node] || !noding_.isInArea(noding_.nodes()[node].at)) continue;
    const std::span<End> ends = around(node);
    // An edge that had just been counted put this node on the list, so one is found. The round
    // begins behind it with what lies there: the left side of an edge that leaves, the right side
    // of one that arrives.
    const auto known = std::ranges::find_if(ends, [&](const End& end) { return borders_[end.edge].counted; });
    const Border& border = borders_[known->edge];
    countAround(node, static_cast<std::size_t>(known - ends.begin()) + 1,
                known->leaves ? border.left : border.left + border.step);
  }
}

// `sides`: what lies before the edge at which the round begins.
void Arrangement::countAround(std::uint32_t node, std::size_t first, Sides sides) {
  const std::span<End> ends = around(node);
  visited_[node] = 1;
  for (std::size_t i = 0; i < ends.size(); ++i) {
    const End& end = ends[(first + i) % ends.size()];
    Border& border = borders_[end.edge];
    // Counterclockwise, an edge that leaves is crossed from right to left, one that arrives from
    // left to right. With {1, 0} before an edge that leaves with a step of {1, 0}, {0, 0} lies
    // behind it.
    const Sides next = end.leaves ? sides - border.step : sides + border.step;
    if (!border.counted && !isFar(end)) {
      border.left = end.leaves ? next : sides;
      border.counted = true;
      waiting_.push_back(otherNode(end));
    }
    sides = next;
  }
}

// What lies at a node, above a ray from it to the right: all that the ray crosses farther on.
Arrangement::Sides Arrangement::sidesAbove(std::uint32_t node) {
  // Far to the right nothing covers, so the steps of all crossed edges add up to the sides at the
  // node. A square from x = 4 to 8 has its left edge going up and its right one going down: from x
  // = 5 only the right one is crossed, which makes 1; from x = 1 both are, which makes 0.
  const auto& edges = noding_.edges();
  const auto& nodes = noding_.nodes();
  const WKSPoint at = nodes[node].at;
  Sides sides;
  const auto take = [&](std::uint32_t i) {
    const Edge& edge = edges[i];
    const WKSPoint from = nodes[edge.from].at, to = nodes[edge.to].at;
    // Ends at the node's own height count as below, so level edges are never crossed, and of two
    // edges that pass through this height in a common corner just one is. Edges at the node belong
    // to the round around it, and merged ones are already in the step of the edge they went into.
    if ((from.Y <= at.Y) == (to.Y <= at.Y) || edge.from == node || edge.to == node || merged_[i] != i) return;
    const bool up = from.Y <= at.Y;
    // The cross product is needed only where the edge reaches to both sides of the node: the
    // crossing is to the right if the node lies left of an edge going up, or right of one going
    // down.
    if (std::max(from.X, to.X) < at.X ||
        (std::min(from.X, to.X) <= at.X && (cross(to - from, at - from) > 0) != up))
      return;
    sides = up ? sides - borders_[i].step : sides + borders_[i].step;
  };
  if (edges.size() >= kMany && !bands_) {
    bands_.emplace(edges.size(), [&](std::uint32_t i) {
      return std::minmax(nodes[edges[i].from].at.Y, nodes[edges[i].to].at.Y);
    });
  }
  if (bands_) {
    for (const std::uint32_t i : bands_->at(at.Y)) take(i);
  } else {
    for (std::uint32_t i = 0; i < edges.size(); ++i) take(i);
  }
  return sides;
}

// --- Results ----------------------------------------------------------------------------------------------

bool Arrangement::pick(const Wanted& wanted, Picked& picked) {
  picked.of = Picked::nothing;
  picked.origins.clear();
  picked.shape = Shape(dimensions_[0] == 1 ? qiroGeometryPolyline : qiroGeometryPolygon);
  if (dimensions_[0] == 2) return pickRings(wanted, picked);
  pickLines(wanted, picked);
  return true;
}

// Along the paths as they came, so that what runs back over itself stays.
void Arrangement::pickLines(const Wanted& wanted, Picked& picked) {
  const auto& edges = noding_.edges();
  bool whole = hasAllOfFirst_;
  path_.clear();
  for (std::uint32_t i = 0; i < edges.size() && noding_.source(edges[i]).shape == 0; ++i) {
    const Border& border = borders_[merged_[i]];
    const Sides right = border.left + border.step;
    // A line on the border of a polygon is covered by it, so the fuller side counts: 0 on the left
    // and 1 on the right make 1. Different polygons on the two sides, 1 and 1, make 1 as well, not
    // 2.
    std::int32_t over = border.lines + std::max(border.left.others, right.others);
    // Edges of another shape can run here with nothing on either side, such as a polygon's that go
    // to and fro. They count as one cover.
    if (over == 0 && border.touches) over = 1;
    const bool kept = border.counted && wanted.holds(over);
    whole &= kept;
    const bool begins = i == 0 || noding_.source(edges[i]).run != noding_.source(edges[i - 1]).run;
    if (!path_.empty() && (!kept || begins)) takePath(picked);
    if (kept) path_.push_back(i);
  }
  if (!path_.empty()) takePath(picked);
  if (!picked.shape.isEmpty()) picked.of = whole ? Picked::whole : Picked::part;
}

void Arrangement::takePath(Picked& picked) {
  const auto& edges = noding_.edges();
  const std::size_t first = picked.shape.size();
  double length = 0;
  for (std::size_t i = 0; i < path_.size(); ++i) {
    const Edge& edge = edges[path_[i]];
    const WKSPoint from = noding_.nodes()[edge.from].at, to = noding_.nodes()[edge.to].at;
    length += from.Distance(to);
    if (i > 0 && isNeedless(edge.from, path_[i - 1], path_[i])) continue;
    if (i == 0) picked.shape.beginPart();
    picked.shape.add(from);
    picked.origins.push_back(originOf(edge.from, path_[i]));
  }
  const std::uint32_t end = edges[path_.back()].to;
  picked.shape.add(noding_.nodes()[end].at);
  picked.origins.push_back(originOf(end, path_.back()));
  path_.clear();
  // Pieces shorter than the tolerance are taken back: corners, origins and part together, so that
  // the lists still match.
  if (length >= tolerance_) return;
  picked.shape.xy.resize(first), picked.origins.resize(first);
  picked.shape.parts.pop_back();
}

bool Arrangement::pickRings(const Wanted& wanted, Picked& picked) {
  bool whole = hasAllOfFirst_, any = false;
  for (std::uint32_t i = 0; i < borders_.size(); ++i) {
    Border& border = borders_[i];
    border.direction = Border::unwanted;
    if (merged_[i] != i) continue;
    const auto holds = [&](Sides sides) { return sides.first > 0 && wanted.holds(sides.others); };
    const bool left = border.counted && holds(border.left),
               right = border.counted && holds(border.left + border.step);
    // Turned so that the wanted side lies on the right. With both sides wanted, or neither, the
    // edge bounds nothing.
    if (left != right) border.direction = right ? Border::forward : Border::backward, any = true;
    // The first shape is whole only if the result's border runs exactly where its own does;
    // `picked.shape` then stays empty.
    whole &= (left != right) == (border.step.first != 0);
  }
  if (!any) return true;
  picked.of = whole ? Picked::whole : Picked::part;
  if (whole) return true;
  places_.assign(noding_.nodes().size(), 0), uses_.assign(noding_.nodes().size(), 0);
  for (std::uint32_t i = 0; i < borders_.size(); ++i) {
    const Edge& edge = noding_.edges()[i];
    if (borders_[i].direction != Border::unwanted) ++uses_[edge.from], ++uses_[edge.to];
  }
  for (std::uint32_t i = 0; i < borders_.size(); ++i) {
    if (borders_[i].direction != Border::unwanted && !follow(i, picked)) return false;
  }
  if (picked.shape.isEmpty()) picked.of = Picked::nothing;
  return true;
}

// Follows the border of one wanted face. Where it comes back to a node, a ring is complete.
bool Arrangement::follow(std::uint32_t edge, Picked& picked) {
  const auto& edges = noding_.edges();
  path_.clear();
  for (;;) {
    Border& border = borders_[edge];
    const bool forward = border.direction == Border::forward;
    const std::uint32_t from = forward ? edges[edge].from : edges[edge].to,
                        to = forward ? edges[edge].to : edges[edge].from;
    path_.push_back(edge);
    // Places count from 1, as 0 means that the node is not on the path. Where a path A, B, C, D
    // comes back to B, the place is 2: the last three edges are the ring, and the edge from A to B
    // stays.
    places_[from] = static_cast<std::uint32_t>(path_.size());
    if (const std::uint32_t place = places_[to]) {
      const auto ring = std::span(path_).subspan(place - 1);
      takeRing(ring, picked);
      for (const std::uint32_t each : ring) {
        places_[edges[each].from] = places_[edges[each].to] = 0;
        borders_[each].direction = Border::unwanted;
      }
      path_.resize(place - 1);
      if (path_.empty()) return true;
      // The node where the ring closed is the end of the path that is left.
    }
    const std::optional<std::uint32_t> next = nextOf(edge, to);
    if (!next) return false;
    edge = *next;
  }
}

// The next edge on the border of the same face: the first one around the node, with nothing but the face
// between.
std::optional<std::uint32_t> Arrangement::nextOf(std::uint32_t edge, std::uint32_t node) {
  // The wanted side is to the right of the edge that arrives, which is counterclockwise from it.
  // If the next border edge does not lead away from the node, or there is none, the sides
  // contradict each other, and arrange() tries a larger tolerance.
  const std::span<End> ends = around(node);
  const auto from = static_cast<std::size_t>(std::ranges::find(ends, edge, &End::edge) - ends.begin());
  for (std::size_t i = 1; i < ends.size(); ++i) {
    const End& end = ends[(from + i) % ends.size()];
    const auto direction = borders_[end.edge].direction;
    if (direction == Border::unwanted) continue;
    if (end.leaves != (direction == Border::forward)) return std::nullopt;
    return end.edge;
  }
  return std::nullopt;
}

void Arrangement::takeRing(std::span<const std::uint32_t> ring, Picked& picked) const {
  Shape& shape = picked.shape;
  const std::size_t first = shape.size();
  for (std::size_t i = 0; i < ring.size(); ++i) {
    const Edge& edge = noding_.edges()[ring[i]];
    const bool forward = borders_[ring[i]].direction == Border::forward;
    const std::uint32_t node = forward ? edge.from : edge.to, before = ring[i > 0 ? i - 1 : ring.size() - 1];
    if (uses_[node] == 2 && isNeedless(node, before, ring[i])) continue;  // no other ring touches here
    shape.add(noding_.nodes()[node].at);
    picked.origins.push_back(originOf(node, noding_.source(edge).shape == 0 ? ring[i] : before));
  }
  if (shape.size() - first > 2) {
    shape.append(shape, first);
    picked.origins.push_back(Origin(picked.origins[first]));
    const double area = signedArea2(shape, first, shape.size());
    if (std::fabs(area) > 0) {
      shape.parts.push_back({static_cast<std::uint32_t>(first), area > 0});
      return;
    }
  }
  shape.xy.resize(first), picked.origins.resize(first);  // it is thinner than the tolerance
}

// A crossing on an edge that goes straight on.
bool Arrangement::isNeedless(std::uint32_t node, std::uint32_t before, std::uint32_t after) const {
  const Edge &first = noding_.edges()[before], &second = noding_.edges()[after];
  return noding_.nodes()[node].crossing && first.source == second.source && !first.bent && !second.bent;
}

Origin Arrangement::originOf(std::uint32_t node, std::uint32_t edge) const {
  const Noding::Source& source = noding_.source(noding_.edges()[edge]);
  if (source.shape != 0) return {};
  // How far along its source edge the node lies, measured at its foot: on an edge from (0, 0) to
  // (10, 0), a node at (4, 1) gives 40 / 100 = 0.4. The clamp catches a foot beyond the ends; an
  // edge without length gives 0.
  const WKSPoint way = source.b - source.a, at = noding_.nodes()[node].at - source.a;
  const double square = way.X * way.X + way.Y * way.Y;
  const double along = square > 0 ? (way.X * at.X + way.Y * at.Y) / square : 0;
  return {source.vertexA, source.vertexB, std::clamp(along, 0.0, 1.0)};
}

}  // namespace qiro::topology
