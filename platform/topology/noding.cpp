/*
 * Turns the edges of all added shapes into edges between common nodes. Corners are first grouped
 * into nodes; then come rounds in which edges are compared, cut at nodes they pass and at
 * crossings, and split, until a round finds nothing to cut. Edges name corners while shapes are
 * added and nodes once makeEdges has run, and their source index leads back to the edge as it
 * came. The lists of cuts, meetings, boxes and order are working space that the steps fill for
 * each other, so their sequence matters.
 */
#include "platform/topology/noding.h"

#include <numeric>

#include "platform/topology/bands.h"

namespace qiro::topology {
namespace {

constexpr std::uint32_t kNone = ~std::uint32_t{0};
// A split edge may bend into the way of others, so it takes several rounds; this bounds them.
constexpr int kRounds = 12;
// A node less than one tolerance beside an edge, and less than one along it from an end, is within
// the root of 2, about 1.414, tolerances of that end. takeUp refuses such a node, but it is in the
// reach of the corner.
constexpr double kReach = 1.42;        // of corners, in tolerances: what is nearer to an end than to an edge
constexpr std::size_t kFewFresh = 24;  // edges that are compared with all others one by one
constexpr std::size_t kFew = 512;      // edges that need no bands

double cross(WKSPoint a, WKSPoint b) { return a.X * b.Y - a.Y * b.X; }
double dot(WKSPoint a, WKSPoint b) { return a.X * b.X + a.Y * b.Y; }
bool before(WKSPoint a, WKSPoint b) { return a.X != b.X ? a.X < b.X : a.Y < b.Y; }

// Where the lines through two edges cross; the same for either order and direction of them.
WKSPoint crossingOfLines(WKSPoint a0, WKSPoint a1, WKSPoint b0, WKSPoint b1) {
  if (before(a1, a0)) std::swap(a0, a1);
  if (before(b1, b0)) std::swap(b0, b1);
  // Both edges run from left to right by now. With the pair in a fixed order too, the same numbers
  // go through the same steps, so even the rounding is equal.
  if (before(b0, a0) || (a0 == b0 && before(b1, a1))) std::swap(a0, b0), std::swap(a1, b1);
  const WKSPoint a = a1 - a0, b = b1 - b0;
  const double along = cross(b0 - a0, b) / cross(a, b);
  // Measured from the nearer end, which keeps the rounding error small: at 0.9 it goes back 0.1
  // from a1.
  return along < 0.5 ? a0 + along * a : a1 + (along - 1) * a;
}

}  // namespace

void Noding::begin(double tolerance, const WKSEnvelope& area, std::size_t corners) {
  tolerance_ = tolerance;
  reach_ = kReach * tolerance;
  area_ = area;
  sources_.clear(), corners_.clear(), nodes_.clear(), edges_.clear();
  // A ring has as many edges as corners and a line one fewer, so the count of corners is room
  // enough for edges and sources too.
  sources_.reserve(corners), corners_.reserve(corners), edges_.reserve(corners);
  shapes_ = runs_ = 0;
}

void Noding::add(const Outline& outline) {
  const auto base = static_cast<std::uint32_t>(corners_.size());
  for (const Outline::Corner& corner : outline.corners) corners_.push_back({corner.at, shapes_, 0});
  for (std::size_t run = 0; run < outline.starts.size(); ++run) {
    const auto from = outline.starts[run], to = static_cast<std::uint32_t>(outline.end(run));
    ++runs_;
    const std::uint32_t edges = outline.dimension == 2 ? to - from : to - from - 1;
    for (std::uint32_t i = from; i < from + edges; ++i) {
      const std::uint32_t next = i + 1 < to ? i + 1 : from;
      const Outline::Corner &a = outline.corners[i], &b = outline.corners[next];
      // Judged by the box of the edge: one that passes diagonally by a corner of the area may
      // still count as near, which costs time but loses nothing.
      const bool far = a.skips || std::max(a.at.X, b.at.X) < area_.XMin ||
                       std::min(a.at.X, b.at.X) > area_.XMax || std::max(a.at.Y, b.at.Y) < area_.YMin ||
                       std::min(a.at.Y, b.at.Y) > area_.YMax;
      // Until makeEdges runs, from and to are places in corners_, not nodes. A far edge is not
      // fresh, and compareEdges passes over it.
      edges_.push_back(
          {base + i, base + next, static_cast<std::uint32_t>(sources_.size()), far, false, !far});
      sources_.push_back({a.at, b.at, shapes_, a.vertex, b.vertex, runs_});
    }
  }
  ++shapes_;
}

bool Noding::run() {
  makeEdges();
  giveBackLarge(corners_);
  bool isDone = false;
  for (int round = 0; round < kRounds && !isDone; ++round) {
    compareEdges();
    cutCrossings();
    // Only a round without cuts shows that the edges are done, because the pieces of a split may
    // meet others. If the last round still cuts, the result is false.
    isDone = cuts_.empty();
    if (!isDone) splitEdges();
  }
  giveBackLarge(boxes_, order_, split_);
  return isDone;
}

// --- Nodes ------------------------------------------------------------------------------------------------

void Noding::makeEdges() {
  // Corners of far edges alone have nobody to meet.
  constexpr std::uint32_t alone = ~std::uint32_t{0}, near = alone - 1;
  // The node field serves as a mark here. All edges set their marks before any corner is handled,
  // since a corner between a far and a near edge has to count as near.
  for (Corner& corner : corners_) corner.node = alone;
  for (const Edge& edge : edges_) {
    if (!edge.far) corners_[edge.from].node = corners_[edge.to].node = near;
  }
  order_.clear();
  for (std::uint32_t i = 0; i < corners_.size(); ++i) {
    if (corners_[i].node == near) {
      order_.push_back(i);
    } else {
      corners_[i].node = static_cast<std::uint32_t>(nodes_.size());
      nodes_.push_back({corners_[i].at, false});
    }
  }
  settle(corners_, order_, true, false);
  // From here on the ends are nodes. Edges whose two corners fell into one node have no length
  // left and go.
  for (Edge& edge : edges_) edge.from = corners_[edge.from].node, edge.to = corners_[edge.to].node;
  std::erase_if(edges_, [](const Edge& edge) { return edge.from == edge.to; });
}

// Makes the nodes of some corners. These are taken apart wherever a gap in x or y is wider than they reach,
// by turns: what is left in one group is near to each other. `whole`: there is no such gap the other way.
void Noding::settle(std::vector<Corner>& corners, std::span<std::uint32_t> near, bool byX, bool whole) {
  if (near.size() < 2) return settleGroup(corners, near);
  const auto place = [&](std::uint32_t i) { return byX ? corners[i].at.X : corners[i].at.Y; };
  std::ranges::sort(near, {}, place);
  std::size_t from = 0;
  for (std::size_t i = 1; i < near.size(); ++i) {
    // Corners within reach of each other are no farther apart in x or y either, so a wider gap
    // parts none that could share a node. With a reach of 1.42, x values of 0, 1 and 5 make one
    // group of 0 and 1, and another of 5.
    if (place(near[i]) - place(near[i - 1]) <= reach_) continue;
    settle(corners, near.subspan(from, i - from), !byX, true);
    from = i;
  }
  // The rest is tried the other way, unless neither way shows a gap any more: then it is one
  // group.
  if (from > 0 || !whole) return settle(corners, near.subspan(from), !byX, true);
  settleGroup(corners, near);
}

// A corner makes a node unless there is one already; then all go to the nearest.
void Noding::settleGroup(std::vector<Corner>& corners, std::span<std::uint32_t> near) {
  const auto isFirst = [&](std::uint32_t i) { return corners[i].shape == 0; };
  if (near.size() > 1) {
    std::ranges::sort(near, [&](std::uint32_t i, std::uint32_t j) {
      // The first shape's corners make their nodes before all others, which then move to them.
      return isFirst(i) != isFirst(j) ? isFirst(i) : before(corners[i].at, corners[j].at);
    });
  }
  const std::size_t first = nodes_.size();
  std::size_t others = first;  // where the nodes of the other shapes begin: both runs go from left to right
  const auto nearest = [&](WKSPoint at) {
    // The size of nodes_ stands for none found.
    std::pair best{reach_, nodes_.size()};
    for (const auto& [from, to] : {std::pair(first, others), std::pair(others, nodes_.size())}) {
      const auto begin = nodes_.begin() + static_cast<std::ptrdiff_t>(from),
                 end = nodes_.begin() + static_cast<std::ptrdiff_t>(to);
      // Each run is sorted by x, so the search can jump to the first node within reach and stop at
      // the first one beyond.
      auto node = std::partition_point(begin, end, [&](const Node& n) { return n.at.X < at.X - reach_; });
      for (; node != end && node->at.X <= at.X + reach_; ++node) {
        const double distance = at.Distance(node->at);
        // A node exactly at the reach counts if there is no other yet; of equally near ones the
        // first found stays.
        if (distance < best.first || (distance == best.first && best.second == nodes_.size()))
          best = {distance, static_cast<std::size_t>(node - nodes_.begin())};
      }
    }
    return best.second;
  };
  for (const std::uint32_t i : near) {
    if (near.size() == 1 || nearest(corners[i].at) == nodes_.size()) nodes_.push_back({corners[i].at, false});
    if (isFirst(i)) others = nodes_.size();
  }
  // This needs a pass of its own: a node made later may be nearer than the one that kept a corner
  // from making its own.
  for (const std::uint32_t i : near)
    corners[i].node = static_cast<std::uint32_t>(near.size() == 1 ? first : nearest(corners[i].at));
}

// --- Edges ------------------------------------------------------------------------------------------------

// Finds what edges take up and where they cross. All that is not fresh has been compared before.
void Noding::compareEdges() {
  cuts_.clear(), meetings_.clear(), boxes_.clear(), order_.clear();
  boxes_.reserve(edges_.size());
  for (std::uint32_t i = 0; i < edges_.size(); ++i) {
    if (edges_[i].far) continue;
    const WKSPoint a = nodes_[edges_[i].from].at, b = nodes_[edges_[i].to].at;
    const double half = tolerance_ / 2;
    // order_ takes the place that the box is about to get, so this comes before the push.
    if (edges_[i].fresh) order_.push_back(static_cast<std::uint32_t>(boxes_.size()));
    // Half a tolerance on every side lets two boxes touch whenever their edges are within one
    // tolerance of each other.
    boxes_.push_back({std::min(a.X, b.X) - half, std::min(a.Y, b.Y) - half, std::max(a.X, b.X) + half,
                      std::max(a.Y, b.Y) + half, i});
  }
  if (order_.size() > kFewFresh) return sweepEdges();
  for (const std::uint32_t i : order_) {
    const Box& fresh = boxes_[i];
    for (std::uint32_t j = 0; j < boxes_.size(); ++j) {
      const Box& other = boxes_[j];
      // Two fresh edges would meet here twice; the pair is taken only where j is the later one.
      // This also keeps an edge from being held against itself.
      if (other.xMin <= fresh.xMax && other.xMax >= fresh.xMin && other.yMin <= fresh.yMax &&
          other.yMax >= fresh.yMin && (j > i || !edges_[other.edge].fresh)) {
        compare(fresh.edge, other.edge);
      }
    }
  }
}

// From left to right. Of many edges those in bands above each other, so that few are held against each other.
void Noding::sweepEdges() {
  // Sorting moves the boxes, so the places in order_ no longer fit; the list is filled again below
  // or not used.
  std::ranges::sort(boxes_, {}, &Box::xMin);
  if (boxes_.size() < kFew) {
    order_.resize(boxes_.size());
    std::iota(order_.begin(), order_.end(), 0U);
    return sweep(order_, [](double) { return true; });
  }
  const Bands bands(boxes_.size(),
                    [&](std::uint32_t i) { return std::pair(boxes_[i].yMin, boxes_[i].yMax); });
  // A box may lie in several bands, and a pair then turns up more than once. It counts only in the
  // band of the higher of the two lower ends: boxes from 1 to 6 and from 4 to 9 are compared in
  // the band of height 4.
  for (std::size_t band = 0; band < bands.count(); ++band)
    sweep(bands[band], [&](double y) { return bands.bandOf(y) == band; });
}

// `isOurs`: whether a pair that begins at a height belongs to this sweep.
template <class IsOurs>
void Noding::sweep(std::span<const std::uint32_t> boxes, IsOurs isOurs) {
  // The boxes have to come by rising xMin: the inner loop ends at the first that begins to the
  // right of this one, as none after it can touch it.
  for (std::size_t i = 0; i < boxes.size(); ++i) {
    const Box& box = boxes_[boxes[i]];
    const bool fresh = edges_[box.edge].fresh;
    for (std::size_t j = i + 1; j < boxes.size() && boxes_[boxes[j]].xMin <= box.xMax; ++j) {
      const Box& other = boxes_[boxes[j]];
      if (other.yMin <= box.yMax && other.yMax >= box.yMin && (fresh || edges_[other.edge].fresh) &&
          isOurs(std::max(box.yMin, other.yMin))) {
        compare(box.edge, other.edge);
      }
    }
  }
}

void Noding::compare(std::uint32_t a, std::uint32_t b) {
  const Edge &first = edges_[a], &second = edges_[b];
  const bool fromShared = second.from == first.from || second.from == first.to,
             toShared = second.to == first.from || second.to == first.to;
  if (fromShared && toShared) return;
  bool taken = false;
  // Each end is tried even after one was taken, so that one round records all nodes passed.
  if (!fromShared) taken |= takeUp(a, second.from);
  if (!toShared) taken |= takeUp(a, second.to);
  if (first.from != second.from && first.from != second.to) taken |= takeUp(b, first.from);
  if (first.to != second.from && first.to != second.to) taken |= takeUp(b, first.to);
  // A taken node means a split and another look in the next round. Straight edges with a common
  // end have no second place to cross.
  if (taken || fromShared || toShared) return;
  const WKSPoint a0 = nodes_[first.from].at, a1 = nodes_[first.to].at, b0 = nodes_[second.from].at,
                 b1 = nodes_[second.to].at;
  // They cross only if each has the ends of the other on different sides.
  const bool apart = (cross(a1 - a0, b0 - a0) > 0) == (cross(a1 - a0, b1 - a0) > 0) ||
                     (cross(b1 - b0, a0 - b0) > 0) == (cross(b1 - b0, a1 - b0) > 0);
  if (!apart) meetings_.push_back({a, b, crossingOf(first, second)});
}

// An edge takes up a node that it passes.
bool Noding::takeUp(std::uint32_t edge, std::uint32_t node) {
  const WKSPoint from = nodes_[edges_[edge].from].at, way = nodes_[edges_[edge].to].at - from,
                 at = nodes_[node].at - from;
  const double aside = cross(way, at), square = dot(way, way);
  // Squares on both sides save the root: with a tolerance of 0.001 and a length of 10, an aside of
  // 0.005 is a distance of 0.0005, so the node is near enough. An edge without length leaves here,
  // as 0 >= 0.
  if (aside * aside >= tolerance_ * tolerance_ * square) return false;
  const double along = dot(way, at) / square, end = tolerance_ / std::sqrt(square);
  // Places within one tolerance of an end are refused, so an edge shorter than two tolerances
  // takes up nothing.
  if (!(along >= end && along <= 1 - end)) return false;
  cuts_.push_back({edge, along, node, true});
  return true;
}

WKSPoint Noding::crossingOf(const Edge& a, const Edge& b) const {
  const WKSPoint a0 = nodes_[a.from].at, a1 = nodes_[a.to].at, b0 = nodes_[b.from].at, b1 = nodes_[b.to].at;
  const Source &first = source(a), &second = source(b);
  // The sources do not change when edges are split, so their crossing is free of what earlier
  // rounds moved. Parallel ones give no finite place, the comparison below fails, and the present
  // crossing is used.
  const WKSPoint asTheyCame = crossingOfLines(first.a, first.b, second.a, second.b);
  const WKSPoint now = crossingOfLines(a0, a1, b0, b1);
  // Of edges that were bent the sources may cross elsewhere.
  return asTheyCame.Distance(now) <= tolerance_ ? asTheyCame : now;
}

// Edges that have to take up a node are compared again before they are crossed.
void Noding::cutCrossings() {
  if (meetings_.empty()) return;
  isCut_.assign(edges_.size(), 0);
  for (const Cut& cut : cuts_) isCut_[cut.edge] = 1;
  std::erase_if(meetings_, [&](const Meeting& each) { return isCut_[each.a] || isCut_[each.b]; });
  const std::size_t first = nodes_.size();
  crossings_.clear(), order_.clear();
  for (const Meeting& each : meetings_) {
    crossings_.push_back({each.at, 0, endNear(each)});
    if (crossings_.back().node == kNone) order_.push_back(static_cast<std::uint32_t>(crossings_.size() - 1));
  }
  // Crossings near an end have their node already. The others are settled like corners, so that
  // three edges crossing at nearly one place can share a single node.
  settle(crossings_, order_, true, false);
  for (std::size_t node = first; node < nodes_.size(); ++node) nodes_[node].crossing = true;
  for (std::size_t i = 0; i < meetings_.size(); ++i) {
    const std::uint32_t node = crossings_[i].node;
    for (const std::uint32_t edge : {meetings_[i].a, meetings_[i].b}) {
      // The share along the edge is measured to the node, not to the crossing, because the two may
      // differ; the edge bends when they do.
      const WKSPoint from = nodes_[edges_[edge].from].at, way = nodes_[edges_[edge].to].at - from;
      cuts_.push_back({edge, dot(way, nodes_[node].at - from) / dot(way, way), node,
                       !(nodes_[node].at == meetings_[i].at)});
    }
  }
}

// An end of the two edges that takes the place of their crossing.
std::uint32_t Noding::endNear(const Meeting& meeting) const {
  const Edge &a = edges_[meeting.a], &b = edges_[meeting.b];
  std::uint32_t nearest = kNone;
  double least = reach_;
  for (const std::uint32_t end : {a.from, a.to, b.from, b.to}) {
    const double distance = meeting.at.Distance(nodes_[end].at);
    // An end within reach is used instead of a new node, which would leave a tiny edge between the
    // two.
    if (distance <= least) least = distance, nearest = end;
  }
  return nearest;
}

void Noding::splitEdges() {
  // In this order the cuts can be read in one pass beside the edges, and the pieces of an edge
  // stay in sequence, as edges() promises.
  std::ranges::sort(cuts_, [](const Cut& a, const Cut& b) {
    return a.edge != b.edge ? a.edge < b.edge : a.along != b.along ? a.along < b.along : a.node < b.node;
  });
  split_.clear();
  std::size_t next = 0;
  for (std::uint32_t i = 0; i < edges_.size(); ++i) {
    Edge edge = edges_[i];
    // An edge without cuts has met all others. Pieces of the others are fresh themselves, so those
    // pairs are still looked at.
    edge.fresh = next < cuts_.size() && cuts_[next].edge == i;
    const std::size_t first = next;
    while (next < cuts_.size() && cuts_[next].edge == i) edge.bent |= cuts_[next++].bends;
    const std::uint32_t to = edge.to;
    // An edge from node 3 to 7 with cuts at 0.2 for node 9 and at 0.6 for node 5 becomes 3 to 9, 9
    // to 5 and 5 to 7. A cut at an end, or the same node twice in a row, adds no piece.
    for (std::size_t cut = first; cut < next; ++cut) {
      if (cuts_[cut].node == edge.from || cuts_[cut].node == to) continue;
      edge.to = cuts_[cut].node;
      split_.push_back(edge);
      edge.from = edge.to;
    }
    edge.to = to;
    if (edge.from != to) split_.push_back(edge);
  }
  edges_.swap(split_);
}

}  // namespace qiro::topology
