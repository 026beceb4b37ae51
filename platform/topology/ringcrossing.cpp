#include "platform/topology/ringcrossing.h"

#include <cstdint>
#include <numeric>
#include <utility>

namespace qiro::topology {
namespace {

// Differences that rounding could have made, with room to spare.
constexpr double kDoubt = 1e-12;

struct Crossing {
  WKSPoint at;
  std::uint32_t edge[2];  // of each ring
  double along[2];        // from 0 to 1 on that edge
  bool entering;          // the first ring goes into the second one
  bool used = false;
};

struct Box {
  double xMin, yMin, xMax, yMax;
  Box(WKSPoint a, WKSPoint b)
      : xMin(std::min(a.X, b.X)),
        yMin(std::min(a.Y, b.Y)),
        xMax(std::max(a.X, b.X)),
        yMax(std::max(a.Y, b.Y)) {}
  bool meets(const Box& other) const {
    return other.xMin <= xMax && other.xMax >= xMin && other.yMin <= yMax && other.yMax >= yMin;
  }
};

// Twice the area of the triangle: positive when `at` lies to the left. Zero for what is in doubt.
double sideOf(WKSPoint from, WKSPoint to, WKSPoint at) {
  const double left = (from.X - at.X) * (to.Y - at.Y), right = (from.Y - at.Y) * (to.X - at.X);
  const double area = left - right;
  return std::fabs(area) > kDoubt * (std::fabs(left) + std::fabs(right)) ? area : 0;
}

class RingCrossing {
 public:
  RingCrossing(const Ring& a, const Ring& b) : rings_{&a, &b} {}

  bool findCrossings();
  bool order();
  bool follow(RingSide side, std::vector<Ring>& parts);

 private:
  bool cross(std::uint32_t edgeOfA, std::uint32_t edgeOfB);
  // The crossing that comes next on a ring.
  std::uint32_t neighbour(int ring, std::uint32_t crossing, int step) const;
  void takeCorners(int ring, const Crossing& from, const Crossing& to, int step, Ring& part) const;

  const Ring* rings_[2];
  std::vector<Crossing> crossings_;
  std::vector<std::uint32_t> order_[2];  // the crossings as each ring meets them
  std::vector<std::uint32_t> place_[2];  // where in that order a crossing stands
};

bool RingCrossing::findCrossings() {
  const Ring &a = *rings_[0], &b = *rings_[1];
  WKSEnvelope boxA, boxB;
  for (const WKSPoint& at : a) boxA.Union(at.X, at.Y);
  for (const WKSPoint& at : b) boxB.Union(at.X, at.Y);
  boxA.Intersect(boxB);
  const Box common({boxA.XMin, boxA.YMin}, {boxA.XMax, boxA.YMax});
  std::vector<std::pair<Box, std::uint32_t>> near;
  for (std::uint32_t i = 0; i + 1 < b.size(); ++i) {
    if (const Box edge(b[i], b[i + 1]); edge.meets(common)) near.emplace_back(edge, i);
  }
  for (std::uint32_t i = 0; i + 1 < a.size(); ++i) {
    const Box edge(a[i], a[i + 1]);
    if (!edge.meets(common)) continue;
    for (const auto& [box, j] : near) {
      if (box.meets(edge) && !cross(i, j)) return false;
    }
  }
  return !crossings_.empty();
}

// False when it is in doubt whether the edges cross.
bool RingCrossing::cross(std::uint32_t edgeOfA, std::uint32_t edgeOfB) {
  const WKSPoint a0 = (*rings_[0])[edgeOfA], a1 = (*rings_[0])[edgeOfA + 1];
  const WKSPoint b0 = (*rings_[1])[edgeOfB], b1 = (*rings_[1])[edgeOfB + 1];
  const double first = sideOf(b0, b1, a0), last = sideOf(b0, b1, a1);
  if (first == 0 || last == 0) return false;
  if ((first > 0) == (last > 0)) return true;
  const double from = sideOf(a0, a1, b0), to = sideOf(a0, a1, b1);
  if (from == 0 || to == 0) return false;
  if ((from > 0) == (to > 0)) return true;
  const double onA = first / (first - last), onB = from / (from - to);
  crossings_.push_back({{std::lerp(a0.X, a1.X, onA), std::lerp(a0.Y, a1.Y, onA)},
                        {edgeOfA, edgeOfB},
                        {onA, onB},
                        last < 0});  // the inside lies to the right
  return true;
}

bool RingCrossing::order() {
  const auto count = static_cast<std::uint32_t>(crossings_.size());
  if (count % 2) return false;
  for (const int ring : {0, 1}) {
    order_[ring].resize(count), place_[ring].resize(count);
    std::iota(order_[ring].begin(), order_[ring].end(), 0U);
    const auto before = [&](std::uint32_t i, std::uint32_t j) {
      const Crossing &x = crossings_[i], &y = crossings_[j];
      return x.edge[ring] != y.edge[ring] ? x.edge[ring] < y.edge[ring] : x.along[ring] < y.along[ring];
    };
    std::sort(order_[ring].begin(), order_[ring].end(), before);
    for (std::uint32_t i = 0; i < count; ++i) {
      const Crossing &x = crossings_[order_[ring][i]], &y = crossings_[order_[ring][(i + 1) % count]];
      // In and out take turns, and neighbours on an edge must not have changed places.
      if (x.entering == y.entering) return false;
      if (x.edge[ring] == y.edge[ring] && i + 1 < count && y.along[ring] - x.along[ring] < kDoubt)
        return false;
      place_[ring][order_[ring][i]] = i;
    }
  }
  return true;
}

std::uint32_t RingCrossing::neighbour(int ring, std::uint32_t crossing, int step) const {
  const auto count = static_cast<std::uint32_t>(crossings_.size());
  return order_[ring][(place_[ring][crossing] + count + static_cast<std::uint32_t>(step)) % count];
}

void RingCrossing::takeCorners(int ring, const Crossing& from, const Crossing& to, int step,
                               Ring& part) const {
  const Ring& corners = *rings_[ring];
  const auto edges = static_cast<std::uint32_t>(corners.size() - 1);
  const bool forward = step > 0;
  std::uint32_t edge = from.edge[ring];
  const bool roundTrip = edge == to.edge[ring] &&
                         (forward ? to.along[ring] <= from.along[ring] : to.along[ring] >= from.along[ring]);
  if (edge == to.edge[ring] && !roundTrip) return;
  do {
    part.push_back(corners[forward ? edge + 1 : edge]);
    edge = (edge + (forward ? 1 : edges - 1)) % edges;
  } while (edge != to.edge[ring]);
}

// Along the first ring on the wanted side, then along the second one within the first, until the way closes.
bool RingCrossing::follow(RingSide side, std::vector<Ring>& parts) {
  const bool inside = side == RingSide::inside;
  const int stepOfB = inside ? 1 : -1;
  for (std::uint32_t start = 0; start < crossings_.size(); ++start) {
    if (crossings_[start].used || crossings_[start].entering != inside) continue;
    Ring part;
    std::uint32_t at = start;
    do {
      if (std::exchange(crossings_[at].used, true)) return false;
      const std::uint32_t turn = neighbour(0, at, 1), next = neighbour(1, turn, stepOfB);
      part.push_back(crossings_[at].at);
      takeCorners(0, crossings_[at], crossings_[turn], 1, part);
      part.push_back(crossings_[turn].at);
      takeCorners(1, crossings_[turn], crossings_[next], stepOfB, part);
      at = next;
    } while (at != start);
    part.push_back(part.front());
    parts.push_back(std::move(part));
  }
  return true;
}

}  // namespace

bool crossRings(const Ring& a, const Ring& b, RingSide side, std::vector<Ring>& parts) {
  RingCrossing crossing(a, b);
  return crossing.findCrossings() && crossing.order() && crossing.follow(side, parts);
}

}  // namespace qiro::topology
