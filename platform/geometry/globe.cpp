/*
 * Handles shapes whose X is an angle that repeats after a whole turn. Longitudes can be made to
 * run on without jumps, shapes can be cut along a meridian into a window one turn wide, and
 * polygons split there can be joined again. For cutting and joining, parts become chains of
 * vertices that carry z, m and id along; the loose ends are sorted along the cut, paired in a
 * `next` table and walked by one shared routine that yields closed rings. Cutting expects
 * longitudes that run on, and for polygons a place inside, from which it finds out whether the
 * south pole is covered.
 */
#include "platform/geometry/globe.h"

#include <algorithm>
#include <numeric>

namespace qiro {
namespace {

// Of a turn; a tenth of a millimetre on the ground. What is nearer to a cut lies on it.
constexpr double kOnCut = 2.5e-12;

// Keeps a point together with its z, m and id, so that reversing, rotating and splitting chains
// cannot part them.
struct Vertex {
  WKSPoint at;
  double z = kNoValue, m = kNoValue;
  std::int32_t id = 0;
};
using Chain = std::vector<Vertex>;

Vertex vertexOf(const Shape& shape, std::size_t i) {
  return {shape.xy[i], shape.hasZ ? shape.z[i] : kNoValue, shape.hasM ? shape.m[i] : kNoValue,
          shape.hasIds ? shape.ids[i] : 0};
}

// The vertex where the edge from a to b meets x; their X must differ. From (170, 10) to (190, 20),
// x = 180 gives ratio 0.5 and Y = 15. As a new vertex it gets id 0.
Vertex between(const Vertex& a, const Vertex& b, double x) {
  const double ratio = (x - a.at.X) / (b.at.X - a.at.X);
  return {{x, std::lerp(a.at.Y, b.at.Y, ratio)}, std::lerp(a.z, b.z, ratio), std::lerp(a.m, b.m, ratio), 0};
}

Chain chainOf(const Shape& shape, std::size_t part) {
  Chain chain;
  for (std::size_t i = shape.parts[part].start; i < shape.partEnd(part); ++i)
    chain.push_back(vertexOf(shape, i));
  return chain;
}

// Drops a vertex at the same place as the one before it, as arises where a cut meets a vertex. A
// ring's closing vertex stays, since it equals the first and not its neighbour.
void addPart(Shape& shape, const Chain& chain) {
  shape.beginPart();
  for (std::size_t i = 0; i < chain.size(); ++i) {
    if (i == 0 || !(chain[i].at == chain[i - 1].at))
      shape.add(chain[i].at, chain[i].z, chain[i].m, chain[i].id);
  }
}

Shape emptyLike(const Shape& shape) {
  Shape result(shape.type);
  result.setAware(shape.hasZ, shape.hasM, shape.hasIds);
  return result;
}

// Rings out of chains. Each chain has two ends, 2 i where it begins and 2 i + 1 where it ends, and every end
// goes on at another one; `bridge` adds what lies between the two.
template <class Bridge>
std::vector<Chain> linked(const std::vector<Chain>& chains, const std::vector<std::size_t>& next,
                          Bridge bridge) {
  std::vector<Chain> rings;
  std::vector<bool> done(chains.size());
  for (std::size_t first = 0; first < chains.size(); ++first) {
    if (done[first]) continue;
    Chain ring;
    // `end` is where a chain is entered. Entering at an odd end means walking it backwards, hence
    // the reversal, and `end ^ 1` is the end where it is left: chain 2 entered at 5 is left at 4
    // and goes on at next[4]. `next` must pair the ends both ways, or the walk may not return to
    // its start.
    std::size_t end = first * 2;
    do {
      Chain chain = chains[end / 2];
      done[end / 2] = true;
      if (end % 2) std::ranges::reverse(chain);
      bridge(ring, chain, end);
      ring.insert(ring.end(), chain.begin(), chain.end());
      end = next[end ^ 1];
    } while (end != first * 2);
    // The first vertex goes through `bridge` too, so that what lies between the last chain and the
    // start is added, and any shift by whole turns applies to the closing vertex.
    Chain closing{ring.front()};
    bridge(ring, closing, end);
    ring.push_back(closing.front());
    rings.push_back(std::move(ring));
  }
  return rings;
}

}  // namespace

void Globe::unroll(Shape& shape) const {
  // Slightly less than a quarter turn, so a latitude that rounding left just short of the pole
  // still counts as the pole.
  const double pole = turn_ / 4 * (1 - 1e-14);
  Shape result = emptyLike(shape);
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    const std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
    result.beginPart(shape.parts[part].hole);
    // Appends vertex i at longitude x, moved by whole turns next to the vertex before it in the
    // same part: after 179, -179 becomes 181. The first vertex of a part has nothing to follow and
    // keeps x.
    const auto add = [&](std::size_t i, double x) {
      const bool isFirst = result.parts.back().start == result.size();
      const double before = isFirst ? x : result.xy.back().X;
      result.append(shape, i);
      result.xy.back().X = near(x, before);
    };
    const auto isPole = [&](std::size_t i) { return std::fabs(shape.xy[i].Y) >= pole; };
    for (std::size_t i = from; i < to; ++i) {
      // A pole has no longitude of its own, so its vertex is written with that of the neighbour on
      // either side. (10, 80), (0, 90), (100, 80) becomes (10, 80), (10, 90), (100, 90), (100,
      // 80), with an edge along the pole.
      if (isPole(i)) {
        if (i > from && !isPole(i - 1)) add(i, shape.xy[i - 1].X);
        if (i + 1 < to && !isPole(i + 1)) add(i, shape.xy[i + 1].X);
        // A ring that begins there ends where it began, along the pole.
        if (i == from)
          add(i, shape.xy[std::min(i + 1, to - 1)].X);
        else if (i + 1 == to)
          add(i, result.xy[shape.isRing() ? result.parts.back().start : result.size() - 1].X);
      } else {
        add(i, shape.xy[i].X);
      }
    }
  }
  shape = std::move(result);
}

bool Globe::hasLongEdges(const Shape& shape) const {
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    for (std::size_t i = shape.parts[part].start + 1; i < shape.partEnd(part); ++i) {
      // An edge is taken to go the short way round, so more than half a turn means that the
      // numbers jump: 179 to -179 differs by 358.
      if (std::fabs(shape.xy[i].X - shape.xy[i - 1].X) > turn_ / 2) return true;
    }
  }
  return false;
}

// In the middle of the widest piece of a meridian that lies between every other crossing.
WKSPoint Globe::placeInside(const Shape& polygon) const {
  if (polygon.isEmpty()) return {kNoValue, kNoValue};
  std::size_t largest = 0;
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    const auto sizeOf = [&](std::size_t i) { return polygon.partEnd(i) - polygon.parts[i].start; };
    if (sizeOf(part) > sizeOf(largest)) largest = part;
  }
  // The meridian runs through the middle of an edge of the part with the most vertices, so it is
  // sure to meet that ring unless the edge runs along it.
  const std::size_t middle =
      std::midpoint(std::size_t{polygon.parts[largest].start}, polygon.partEnd(largest));
  const double x = std::midpoint(polygon.xy[middle].X, polygon.xy[middle - 1].X);
  std::vector<double> crossings;
  double latitudes = 0;
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    for (std::size_t i = polygon.parts[part].start + 1; i < polygon.partEnd(part); ++i) {
      const WKSPoint &a = polygon.xy[i - 1], &b = polygon.xy[i];
      latitudes += a.Y;
      const double at = near(x, std::midpoint(a.X, b.X));
      // Comparing with > on both ends counts a vertex on the meridian once and leaves out edges
      // along it, for which the division would be by zero.
      if ((a.X > at) != (b.X > at)) crossings.push_back(std::lerp(a.Y, b.Y, (at - a.X) / (b.X - a.X)));
    }
  }
  // An odd number of crossings means that a pole is inside, and the sum of the latitudes tells
  // which. A single crossing at 70 in the north is paired with 90 and gives a place at 80.
  if (crossings.size() % 2) crossings.push_back(latitudes > 0 ? turn_ / 4 : -turn_ / 4);
  std::ranges::sort(crossings);
  WKSPoint best{kNoValue, kNoValue};
  double widest = 0;
  for (std::size_t i = 0; i + 1 < crossings.size(); i += 2) {
    if (crossings[i + 1] - crossings[i] > widest)
      widest = crossings[i + 1] - crossings[i], best = {x, std::midpoint(crossings[i], crossings[i + 1])};
  }
  return best;
}

bool Globe::fitsCut(const Shape& shape, double meridian) const {
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    const std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
    if (from == to) continue;
    const bool isAroundPole = std::fabs(shape.xy[to - 1].X - shape.xy[from].X) > turn_ / 2;
    // The numbers of a ring around a pole run on by a whole turn, so it meets any meridian.
    if (shape.isRing() && isAroundPole) return false;
    double low = shape.xy[from].X, high = low;
    for (std::size_t i = from; i < to; ++i)
      low = std::min(low, shape.xy[i].X), high = std::max(high, shape.xy[i].X);
    const double slack = kOnCut * turn_;
    // The start of the window that the part's lowest X falls in; the slack keeps a vertex a hair
    // west of the cut in the window east of it. With the cut at -180, a part from 170 to 190 gets
    // -180 and passes the far side at 180, while one from 181 to 190 gets 180 and fits.
    const double begin = meridian + turn_ * std::floor((low + slack - meridian) / turn_);
    if (high > begin + turn_ + slack) return false;
  }
  return true;
}

bool Globe::isCutAt(const Shape& polygon, double meridian) const {
  // An edge of each side lies on it, seen from wherever the numbers begin.
  bool west = false, east = false;
  const auto isOn = [&](WKSPoint at) { return std::fabs(at.X - near(meridian, at.X)) < kOnCut * turn_; };
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    const std::size_t from = polygon.parts[part].start, to = polygon.partEnd(part);
    bool touches = false;
    double middle = 0;
    for (std::size_t i = from; i < to; ++i) {
      middle += polygon.xy[i].X / static_cast<double>(to - from);
      touches = touches || (i > from && isOn(polygon.xy[i]) && isOn(polygon.xy[i - 1]));
    }
    if (!touches) continue;
    for (std::size_t i = from; i < to; ++i) {
      // A vertex on the meridian beyond the ring's mean X has the ring to its west. A ring from
      // 170 to 180 has a mean near 175, so its vertices at 180 set `west`.
      if (isOn(polygon.xy[i])) (polygon.xy[i].X > middle ? west : east) = true;
    }
  }
  return west && east;
}

// Drops the edges along the meridian and links what is left across it. Rings without such an edge
// are copied as they are. No ring in the result is marked as a hole, so the caller has to sort
// that out.
Shape Globe::joinedAt(const Shape& polygon, double meridian) const {
  const double slack = kOnCut * turn_, pole = turn_ / 4;
  const auto isOn = [&](const Vertex& at) { return std::fabs(at.at.X - near(meridian, at.at.X)) < slack; };
  Shape result = emptyLike(polygon);
  std::vector<Chain> chains;
  std::vector<Vertex> turns;  // where edges along the meridian begin or end
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    Chain ring = chainOf(polygon, part);
    // Begin behind an edge along the meridian.
    std::size_t start = 0;
    for (std::size_t i = 1; i < ring.size() && !start; ++i) {
      if (isOn(ring[i]) && isOn(ring[i - 1]) && ring[i].at.Y != ring[i - 1].at.Y) start = i;
    }
    if (!start) {
      addPart(result, ring);
      continue;
    }
    ring.pop_back();
    // Without the closing vertex, a start at the last index means the first vertex, hence the
    // remainder: with five vertices, start 4 becomes 0.
    std::rotate(ring.begin(), ring.begin() + static_cast<std::ptrdiff_t>(start % ring.size()), ring.end());
    ring.push_back(ring.front());
    Chain chain{ring.front()};
    for (std::size_t i = 1; i < ring.size(); ++i) {
      // Both ends can lie on the meridian a whole turn apart, as in an edge along the pole from
      // -180 to 180. That one crosses the window and has to stay.
      const bool isAlong =
          isOn(ring[i]) && isOn(ring[i - 1]) && std::fabs(ring[i].at.X - ring[i - 1].at.X) < turn_ / 2;
      if (isAlong) {
        if (chain.size() > 1) chains.push_back(std::move(chain));
        chain = {ring[i]};
        turns.insert(turns.end(), {ring[i - 1], ring[i]});
      } else {
        chain.push_back(ring[i]);
      }
    }
    if (chain.size() > 1) chains.push_back(std::move(chain));
  }
  // Only between every other turn is the polygon on one side alone; equal ones cancel each other.
  std::ranges::sort(turns, {}, [](const Vertex& each) { return each.at.Y; });
  // If the ring in the west has an edge from 0 to 10 and the one in the east from 0 to 6, the
  // sorted turns are 0, 0, 6, 10. The pair 0, 0 vanishes, and 6 to 10 comes back as a real border.
  for (std::size_t i = 0; i + 1 < turns.size(); i += 2) {
    // The two may come from opposite sides of the numbers; a shared X keeps the piece from being a
    // whole turn wide.
    turns[i + 1].at.X = turns[i].at.X;
    if (turns[i + 1].at.Y - turns[i].at.Y > slack) chains.push_back({turns[i], turns[i + 1]});
  }
  // All ends lie on the meridian: those at the same height belong together.
  std::vector<std::size_t> ends(chains.size() * 2), next(ends.size());
  const auto heightOf = [&](std::size_t end) {
    return end % 2 ? chains[end / 2].back().at.Y : chains[end / 2].front().at.Y;
  };
  std::iota(ends.begin(), ends.end(), std::size_t{0});
  std::ranges::sort(ends, {}, heightOf);
  for (std::size_t i = 0; i + 1 < ends.size(); i += 2)
    next[ends[i]] = ends[i + 1], next[ends[i + 1]] = ends[i];
  // Adds no vertices but shifts the coming chain by whole turns: if the ring has reached 180 and
  // the chain begins at -180, all of it moves by 360.
  const auto bridge = [&](const Chain& ring, Chain& chain, std::size_t) {
    if (ring.empty()) return;
    const double shift = near(chain.front().at.X, ring.back().at.X) - chain.front().at.X;
    for (Vertex& each : chain) each.at.X += shift;
  };
  for (const Chain& ring : linked(chains, next, bridge)) {
    // A cap around the pole, cut at the meridian, leaves its edge along the pole behind as a ring
    // of its own, which encloses nothing.
    const bool isPole =
        std::ranges::all_of(ring, [&](const Vertex& each) { return std::fabs(each.at.Y) > pole - slack; });
    if (!isPole) addPart(result, ring);
  }
  return result;
}

// From a place inside straight down: the pole is inside as well when that crosses the rings evenly.
bool Globe::coversSouthPole(const Shape& polygon, WKSPoint inside) const {
  // Without a place inside there is nothing to count from, and the pole is taken as not covered.
  if (!std::isfinite(inside.X)) return false;
  bool covers = true;
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    for (std::size_t i = polygon.parts[part].start + 1; i < polygon.partEnd(part); ++i) {
      const WKSPoint &a = polygon.xy[i - 1], &b = polygon.xy[i];
      const auto turnsPast = [&](WKSPoint at) { return std::floor((at.X - inside.X) / turn_); };
      const double from = turnsPast(a), to = turnsPast(b);
      // One step for each copy of the meridian that the edge passes. With inside.X = 0 and an edge
      // from -10 to 370, the steps are 0 and 1, at X = 0 and 360. An edge that passes none is
      // never divided by its width.
      for (double turn = std::min(from, to) + 1; turn <= std::max(from, to); ++turn) {
        const double ratio = (inside.X + turn * turn_ - a.X) / (b.X - a.X);
        if (std::lerp(a.Y, b.Y, ratio) < inside.Y) covers = !covers;
      }
    }
  }
  return covers;
}

// The window that a cut leaves, with the chains in it.
struct Globe::Cut {
  double west, turn;
  // Pieces of rings in `chains` begin and end on the rim and wait for close(); `rings` are
  // complete. Lines leave all their pieces in `chains`.
  std::vector<Chain> chains, rings;

  // An exact comparison, which works because cutAt first moves vertices close to the meridian
  // right onto it.
  bool isOnRim(double x) const { return std::remainder(x - west, turn) == 0; }

  // Takes a line, or a ring whose last vertex is the first one, by whole turns.
  void add(Chain line, bool isRing) {
    if (isRing && isOnRim(line.front().at.X)) beginInside(line);
    double cell = std::floor((line.front().at.X - west) / turn);
    std::vector<Chain> pieces(1);
    const auto take = [&](Vertex at, double x) {
      at.at.X = x;
      pieces.back().push_back(at);
    };
    for (std::size_t i = 0; i < line.size(); ++i) {
      const double x = line[i].at.X;
      // A loop, since one edge may pass several windows. The window includes its west side but not
      // its east side. With west = -180, the edge from 170 to 190 ends a piece at 180, begins the
      // next at -180 and goes on to -170.
      while (i && (x < west + cell * turn || x >= west + (cell + 1) * turn)) {
        const bool isEast = x >= west + (cell + 1) * turn;
        const Vertex at = between(line[i - 1], line[i], west + (cell + isEast) * turn);
        take(at, isEast ? west + turn : west);
        pieces.emplace_back();
        take(at, isEast ? west : west + turn);
        cell += isEast ? 1 : -1;
      }
      take(line[i], x - cell * turn);
    }
    if (!isRing) {
      chains.insert(chains.end(), pieces.begin(), pieces.end());
    } else if (pieces.size() == 1) {
      rings.push_back(pieces[0]);
    } else {
      // A ring's last piece runs on into its first one, so they become one chain; the vertex they
      // share is left out once.
      pieces.back().insert(pieces.back().end(), pieces.front().begin() + 1, pieces.front().end());
      chains.insert(chains.end(), pieces.begin() + 1, pieces.end());
    }
  }

  // The ends of a ring are joined, so neither may lie on one side of the cut and the other beyond it.
  void beginInside(Chain& ring) const {
    const auto start = std::ranges::find_if(ring, [&](const Vertex& each) { return !isOnRim(each.at.X); });
    if (start == ring.end()) return;
    // Zero for an ordinary ring and a whole turn for one around a pole. Vertices moved from the
    // front to the back get it added, so the numbers still run on: -180, -90, 0, 90, 180 becomes
    // -90, 0, 90, 180, 270.
    const double way = ring.back().at.X - ring.front().at.X;
    ring.pop_back();
    const auto moved = start - ring.begin();
    std::rotate(ring.begin(), start, ring.end());
    for (auto each = ring.end() - moved; each != ring.end(); ++each) each->at.X += way;
    ring.push_back(ring.front());
    ring.back().at.X += way;
  }

  // Places on the rim of the window: up its east side, over the north pole, down the west side.
  double rim() const { return turn + 2; }
  // For a turn of 360 the east side takes 0 to 180 and the west side 181 to 361, so (180, 10) is
  // at 100 and (-180, 10) at 261. The poles get a length of 1 each, which keeps the corners at
  // distinct places.
  double alongRim(const WKSPoint& at) const {
    return at.X > west + turn / 2 ? at.Y + turn / 4 : turn * 3 / 4 + 1 - at.Y;
  }
  std::vector<std::pair<double, WKSPoint>> corners() const {
    const double pole = turn / 4;
    return {{0, {west + turn, -pole}},
            {turn / 2, {west + turn, pole}},
            {turn / 2 + 1, {west, pole}},
            {turn + 1, {west, -pole}}};
  }

  // Closes what the rim cuts open: along it, the inside begins or ends with every chain.
  void close(bool coversSouthPole) {
    const auto corner = corners();
    // With no chain on the rim, the rim is inside as a whole or not at all; if it is inside, the
    // window itself becomes a ring.
    if (chains.empty()) {
      if (!coversSouthPole) return;
      Chain all;
      for (const int i : {0, 1, 2, 3, 0}) all.push_back({corner[static_cast<std::size_t>(i)].second});
      return rings.push_back(all);
    }
    std::vector<std::size_t> ends(chains.size() * 2), next(ends.size());
    std::vector<double> places(ends.size());
    std::vector<bool> isUp(ends.size());
    for (std::size_t i = 0; i < ends.size(); ++i) {
      ends[i] = i;
      places[i] = alongRim(i % 2 ? chains[i / 2].back().at : chains[i / 2].front().at);
    }
    std::ranges::sort(ends, {}, [&](std::size_t end) { return places[end]; });
    const std::size_t count = ends.size();
    for (std::size_t i = 0; i < count; ++i) {
      // The rim starts at the south pole. If that is covered, the first end closes the inside and
      // the second opens it again; if not, the first one opens it. Four ends pair as 1-2 and 3-0
      // when covered, and as 0-1 and 2-3 otherwise.
      const bool isInsideBehind = coversSouthPole == (i % 2 == 1);
      next[ends[i]] = ends[isInsideBehind ? (i + 1) % count : (i + count - 1) % count];
      isUp[ends[i]] = isInsideBehind;
    }
    // `bridge` is told the end that is entered but also needs the one just left.
    std::vector<std::size_t> before(count);
    for (std::size_t i = 0; i < count; ++i) before[next[i]] = i;
    const auto bridge = [&](Chain& ring, const Chain&, std::size_t end) {
      if (ring.empty()) return;
      const std::size_t from = before[end];
      double low = places[isUp[from] ? from : end], high = places[isUp[from] ? end : from];
      // The way leads past the south pole. From 300 to 20 with a rim of 362, high becomes 382, and
      // the second round of corners finds the one at 0 as 362, after the one at 361.
      if (high < low) high += rim();
      Chain passed;
      for (const double turns : {0.0, rim()}) {
        for (const auto& [place, at] : corner) {
          if (place + turns > low && place + turns < high) passed.push_back({at});
        }
      }
      if (!isUp[from]) std::ranges::reverse(passed);
      ring.insert(ring.end(), passed.begin(), passed.end());
    };
    for (Chain& ring : linked(chains, next, bridge)) rings.push_back(std::move(ring));
  }
};

Shape Globe::cutAt(const Shape& shape, double meridian, WKSPoint inside) const {
  Cut cut{meridian, turn_, {}, {}};
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    Chain chain = chainOf(shape, part);
    if (chain.empty()) continue;
    for (Vertex& each : chain) {
      const double on = near(meridian, each.at.X);
      // Puts vertices within the tolerance exactly on the cut; otherwise slivers would remain, and
      // isOnRim would miss them.
      if (std::fabs(each.at.X - on) < kOnCut * turn_) each.at.X = on;
    }
    cut.add(chain, shape.isRing());
  }
  Shape result = emptyLike(shape);
  if (shape.isRing()) cut.close(coversSouthPole(shape, inside));
  for (const Chain& chain : shape.isRing() ? cut.rings : cut.chains) {
    addPart(result, chain);
    // What only ran along the cut, or touched it, is nothing.
    const std::size_t from = result.parts.back().start;
    const bool isNothing =
        shape.isRing() ? std::fabs(signedArea2(result, from, result.size())) < kOnCut * turn_ * kOnCut * turn_
                       : result.size() - from < 2;
    if (!isNothing) continue;
    result.parts.pop_back();
    result.xy.resize(from);
    result.setAware(shape.hasZ, shape.hasM, shape.hasIds);
  }
  // addPart marks no holes, so the rings have to be arranged and oriented anew.
  if (shape.isRing()) {
    arrangeRings(result);
    orientRings(result);
  }
  return result;
}

// Rings with numbers that follow each other, all beside the widest one.
static Shape gathered(const Shape& polygon, const Globe& globe) {
  Shape result = polygon;
  WKSEnvelope widest;
  std::vector<double> middles;
  for (std::size_t part = 0; part < result.parts.size(); ++part) {
    WKSEnvelope ring;
    const std::size_t from = result.parts[part].start;
    for (std::size_t i = from; i < result.partEnd(part); ++i) {
      // Runs the numbers on within the ring first, so that its middle and width below are those of
      // the real ring and not of one that jumps.
      if (i > from) result.xy[i].X = globe.near(result.xy[i].X, result.xy[i - 1].X);
      ring.Union(result.xy[i].X, 0);
    }
    middles.push_back(std::midpoint(ring.XMin, ring.XMax));
    if (widest.IsEmpty() || ring.Width() > widest.Width()) widest = ring;
  }
  for (std::size_t part = 0; part < result.parts.size(); ++part) {
    // A whole number of turns, so the ring keeps its form: one with its middle at -175 beside a
    // widest ring around 170 moves by 360 to 185.
    const double way = globe.near(middles[part], std::midpoint(widest.XMin, widest.XMax)) - middles[part];
    for (std::size_t i = result.parts[part].start; i < result.partEnd(part); ++i) result.xy[i].X += way;
  }
  return result;
}

void arrangeRingsOnGlobe(Shape& polygon, double turn) {
  const Globe globe(turn);
  // The gathered copy is passed along beside the polygon, whose own numbers it leaves alone.
  if (globe.hasLongEdges(polygon))
    arrangeRings(polygon, gathered(polygon, globe));
  else
    arrangeRings(polygon);
}

// The middle of the widest piece of a line through the middle.
WKSPoint placeInside(const Shape& polygon) {
  std::vector<double> heights;
  for (const WKSPoint& at : polygon.xy) heights.push_back(at.Y);
  std::ranges::sort(heights);
  heights.erase(std::unique(heights.begin(), heights.end()), heights.end());
  if (heights.size() < 2) return {kNoValue, kNoValue};
  const std::size_t middle = heights.size() / 2;
  // Lying between two neighbouring heights keeps the line off the vertices. Heights 0, 4 and 10
  // give y = 2.
  const double y = std::midpoint(heights[middle - 1], heights[middle]);
  std::vector<double> crossings;
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    const std::size_t from = polygon.parts[part].start, to = polygon.partEnd(part);
    for (std::size_t i = from; i < to; ++i) {
      // The last vertex is joined to the first, so open rings work too; in a closed one this edge
      // has no height and is not counted.
      const WKSPoint &a = polygon.xy[i], &b = polygon.xy[i + 1 < to ? i + 1 : from];
      if ((a.Y > y) != (b.Y > y)) crossings.push_back(a.X + (y - a.Y) / (b.Y - a.Y) * (b.X - a.X));
    }
  }
  std::ranges::sort(crossings);
  WKSPoint best{kNoValue, kNoValue};
  double widest = 0;
  // The sorted crossings enter and leave the polygon by turns, so just the gaps from the first to
  // the second, the third to the fourth and so on are inside.
  for (std::size_t i = 0; i + 1 < crossings.size(); i += 2) {
    if (crossings[i + 1] - crossings[i] > widest)
      widest = crossings[i + 1] - crossings[i], best = {std::midpoint(crossings[i], crossings[i + 1]), y};
  }
  return best;
}

}  // namespace qiro
