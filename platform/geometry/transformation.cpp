// transformed(), the way of whole shapes from one coordinate system to another.
#include <numbers>
#include <optional>

#include "platform/com/answer.h"
#include "platform/geometry/areas.h"
#include "platform/geometry/globe.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/systempairs.h"
#include "platform/text/numbers.h"

namespace qiro {
namespace {

using System = std::shared_ptr<const CoordinateSystem>;

constexpr double kRadius = 6.4e6;   // metres, of any earth, for estimates
constexpr double kRoughly = 1e6;    // metres; enough to see which way around the globe an edge runs
constexpr double kWorld = 4 * 4e7;  // metres; a longer edge makes no sense
constexpr double kWide = 5e6;       // metres, on a map; an edge of such a length may be a torn one
constexpr double kLongBend = 100;  // metres, that an edge of such a length may deviate whatever was asked for
constexpr double kAlongCut = 0.1;  // metres, that an edge along a cut may leave it
constexpr double kDegree = std::numbers::pi / 180;

bool isGeographic(const CoordinateSystem& system) {
  return system.kind() == CoordinateSystem::Kind::geographic;
}
double turnOf(const CoordinateSystem& system) { return 2 * std::numbers::pi / system.unit(); }
bool isShown(WKSPoint at) { return std::isfinite(at.X) && std::isfinite(at.Y); }
bool areShown(const Shape& shape) { return std::ranges::all_of(shape.xy, isShown); }

// In radians. PROJ takes no longitude from farther away either: it is no place but a damaged number, and whoever went
// there would go around the globe for ever.
constexpr double kFarthest = 10;
bool isFarAway(WKSPoint at, const CoordinateSystem& geographic) {
  return std::max(std::fabs(at.X), std::fabs(at.Y)) * geographic.unit() > kFarthest;
}

// Follows the edges of a shape on its own map, as seen on another one.
class Follower {
 public:
  Follower(const CoordinateSystem& from, const CoordinateSystem& to, double deviation)
      : from_(from), to_(to), deviation_(deviation), isRound_(isGeographic(to)), globe_(turnOf(to)) {}

  // Edges along a meridian, to either side of it, are followed closely whatever the deviation.
  void followAlong(double meridian) { meridian_ = meridian; }

  Shape operator()(const Shape& shape) {
    Shape there = shape;
    transformPlaces(there.xy, from_, to_);
    // Between geographic systems nothing goes around the globe, whatever the numbers reach.
    if (isRound_ && isGeographic(from_)) {
      const double ratio = turnOf(to_) / turnOf(from_);
      for (std::size_t i = 0; i < shape.size(); ++i)
        there.xy[i].X = globe_.near(there.xy[i].X, shape.xy[i].X * ratio);
    }
    for (std::size_t i = 0; i < shape.size(); ++i) {
      if (!isShown(there.xy[i])) failToShow(shape.xy[i], to_);
    }
    if (!isRound_) checkWhole(shape, there);
    if (!shape.hasParts() || !mayBend(shape, there)) return there;

    Shape result(shape.type);
    result.setAware(shape.hasZ, shape.hasM, shape.hasIds);
    for (std::size_t part = 0; part < shape.parts.size(); ++part) {
      result.beginPart(shape.parts[part].hole);
      for (std::size_t i = shape.parts[part].start; i < shape.partEnd(part); ++i) {
        if (i > shape.parts[part].start) follow(shape, there, i, result);
        result.append(there, i);
      }
    }
    return result;
  }

 private:
  struct Place {
    double ratio;
    WKSPoint here, there;
  };

  // The side of a box in longitude and latitude, say, that goes a quarter around the pole of this map.
  bool mayHaveLongEdges(const Shape& shape) const {
    const WKSEnvelope extent = shape.extent();
    return isGeographic(from_) && !isRound_ &&
           metresHere({extent.XMin, extent.YMin}, {extent.XMax, extent.YMax}) > kWide;
  }

  // Whether an edge may need vertices between its ends: most shapes have short ones alone.
  bool mayBend(const Shape& shape, const Shape& there) const {
    if (meridian_ || std::isinf(deviation_)) return meridian_ || mayHaveLongEdges(shape);
    double longest = 0;
    for (std::size_t part = 0; part < shape.parts.size(); ++part) {
      for (std::size_t i = shape.parts[part].start + 1; i < shape.partEnd(part); ++i) {
        const WKSPoint edge = shape.xy[i] - shape.xy[i - 1];
        longest = std::max(longest, edge.X * edge.X + edge.Y * edge.Y);
      }
    }
    const WKSEnvelope extent = (isRound_ ? there : shape).extent();
    const WKSPoint steepest{0, std::max(std::fabs(extent.YMin), std::fabs(extent.YMax))};
    return bend(metresHere({0, 0}, {std::sqrt(longest), 0}), steepness({0, steepest, steepest})) > deviation_;
  }
  // No map bends an edge by more than this.
  static double bend(double length, double steepness) { return length * length / kRadius * steepness; }

  // Throws for what the other map tears or turns inside out.
  void checkWhole(const Shape& shape, const Shape& there) const {
    const WKSEnvelope extent = there.extent();
    if (!shape.hasParts() || extent.MaxDimension() * to_.unit() < kWide) return;
    const double handedness = shape.isRing() ? handednessAt(placeInside(shape)) : 1;
    for (std::size_t part = 0; part < shape.parts.size(); ++part) {
      const std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
      for (std::size_t i = from + 1; i < to; ++i) {
        if (there.xy[i].Distance(there.xy[i - 1]) * to_.unit() > kWide)
          checkWhole(shape.xy[i - 1], shape.xy[i]);
      }
      // What goes around a pole ends a turn further, and has no inside in degrees.
      if (!shape.isRing() || from == to || !(shape.xy[from] == shape.xy[to - 1])) continue;
      if (signedArea2(shape, from, to) * signedArea2(there, from, to) * handedness < 0)
        failToShow(shape.xy[from], to_);
    }
  }

  // Negative where one of the maps is a mirror image of the other.
  double handednessAt(WKSPoint at) const {
    const double step = 1 / metresHere({0, 0}, {1, 0});
    Shape corner(qiroGeometryRing);
    for (const WKSPoint& each : {at, at + WKSPoint{step, 0}, at + WKSPoint{0, step}}) corner.add(each);
    transformPlaces(corner.xy, from_, to_);
    return signedArea2(corner, 0, 3);
  }

  // Throws for an edge that the other map tears: however short its pieces, one of them stays wide.
  void checkWhole(WKSPoint from, WKSPoint to) const {
    WKSPoint places[] = {from, from, to};
    for (int step = 0; step < 50; ++step) {
      const WKSPoint middle = from + 0.5 * (to - from);
      places[0] = from, places[1] = middle, places[2] = to;
      transformPlaces(places, from_, to_);
      const double first = places[0].Distance(places[1]), second = places[1].Distance(places[2]);
      if (!(std::max(first, second) * to_.unit() > kWide / 10)) return;
      (first > second ? to : from) = middle;
    }
    failToShow(from, to_);
  }

  // Adds what the edge that ends at a vertex needs between its ends.
  void follow(const Shape& shape, const Shape& there, std::size_t end, Shape& result) {
    const std::size_t start = end - 1;
    // A neighbour runs along the same edge the other way, and gets the same vertices.
    Place from{0, shape.xy[start], there.xy[start]}, to{1, shape.xy[end], there.xy[end]};
    const bool isTurned = std::pair(to.here.X, to.here.Y) < std::pair(from.here.X, from.here.Y);
    if (isTurned) std::swap(from, to);
    const double length = metresHere(from.here, to.here);
    if (length > kWorld) failToShow(to.here, to_);
    const double wanted = deviation_;
    if (length > kWide && isGeographic(from_)) deviation_ = std::min(wanted, kLongBend);
    if (isAlong(from.here, to.here)) deviation_ = std::min(wanted, kAlongCut);
    added_.clear();
    if (bend(length, std::max(steepness(from), steepness(to))) > deviation_) halve(from, to, length);
    deviation_ = wanted;
    if (isTurned) std::ranges::reverse(added_);
    const auto between = [&](const std::vector<double>& values, double ratio) {
      return values.empty() ? kNoValue : std::lerp(values[start], values[end], ratio);
    };
    for (const Place& each : added_)
      result.add(each.there, between(there.z, each.ratio), between(there.m, each.ratio));
  }

  void halve(const Place& from, const Place& to, double length) {
    // A long edge may bend one way and then the other.
    const bool isLong = length > 20000;
    const Place middle = along(from, to, 0.5);
    if (length < deviation_ * 0.1) return;
    if (isStraight(from, middle, to, 0.5) &&
        (!isLong || (isStraight(from, along(from, to, 0.25), to, 0.25) &&
                     isStraight(from, along(from, to, 0.75), to, 0.75)))) {
      return;
    }
    halve(from, middle, length / 2);
    added_.push_back(middle);
    halve(middle, to, length / 2);
  }

  Place along(const Place& from, const Place& to, double ratio) const {
    Place place{std::lerp(from.ratio, to.ratio, ratio), from.here + ratio * (to.here - from.here), {}};
    place.there = place.here;
    transformPlaces({&place.there, 1}, from_, to_);
    if (!isShown(place.there)) failToShow(place.here, to_);
    return place;
  }

  // Whether a place of an edge, in the middle or so, lies on the straight way between its ends.
  bool isStraight(const Place& from, const Place& at, const Place& to, double ratio) const {
    const auto apart = [](WKSPoint way, WKSPoint offset) {
      const double square = way.X * way.X + way.Y * way.Y;
      const double along = square > 0 ? (offset.X * way.X + offset.Y * way.Y) / square : 0;
      return offset.Distance(std::clamp(along, 0.0, 1.0) * way);
    };
    if (!isRound_) {
      // What a map enlarges is no more wrong for that.
      const double scale = to.there.Distance(from.there) * to_.unit() / metresHere(from.here, to.here);
      return apart(to.there - from.there, at.there - from.there) * to_.unit() <=
             deviation_ * std::max(scale, 1.0);
    }
    const double across = std::cos(at.there.Y * to_.unit()),
                 width = globe_.near(to.there.X, from.there.X) - from.there.X;
    const double east = globe_.near(at.there.X, from.there.X + ratio * width) - from.there.X;
    const double away =
        apart({width * across, to.there.Y - from.there.Y}, {east * across, at.there.Y - from.there.Y}) *
        to_.unit() * kRadius;
    // Which way around the globe it runs has to be plain, too.
    const double turned = std::fabs(east - ratio * width) * to_.unit();
    return away <= deviation_ && (turned < 0.5 || turned * across * kRadius < 1);
  }

  double metresHere(WKSPoint a, WKSPoint b) const {
    return a.Distance(b) * from_.unit() * (isGeographic(from_) ? kRadius : 1);
  }
  // How much more an edge may bend towards the poles than at the equator.
  double steepness(const Place& place) const {
    if (isRound_) return 1 + std::fabs(std::tan(place.there.Y * to_.unit()));
    return isGeographic(from_) ? 1 + std::fabs(std::tan(place.here.Y * from_.unit())) : 10;
  }
  bool isAlong(WKSPoint from, WKSPoint to) const {
    return meridian_ && from.X == to.X &&
           std::fabs(Globe(turnOf(from_)).near(*meridian_, from.X) - from.X) < 1e-8;
  }

  const CoordinateSystem &from_, &to_;
  double deviation_;
  std::optional<double> meridian_;
  bool isRound_;
  Globe globe_;
  std::vector<Place> added_;
};

// The meridian where the map of a system ends, in its geographic system; none for maps around a pole or a
// place.
std::optional<double> cutOf(const CoordinateSystem& system, const CoordinateSystem& geographic) {
  const double turn = turnOf(geographic);
  if (isGeographic(system)) return system.west() * system.unit() / geographic.unit() + turn;
  if (system.kind() != CoordinateSystem::Kind::projected) return std::nullopt;
  double middle = 0;
  for (const CoordinateSystem::Parameter& each : system.parameters()) {
    if (each.code == 8802 || each.code == 8822 || each.code == 8812 || each.code == 8833)
      middle = each.value * kDegree / geographic.unit();
  }
  const double meridian = Globe(turn).near(middle + turn / 2, turn / 2);
  for (const double latitude : {-60.0, -30.0, 0.5, 30.0, 60.0}) {
    const double y = latitude * kDegree / geographic.unit();
    WKSPoint sides[] = {{meridian - turn * 1e-9, y}, {meridian + turn * 1e-9, y}};
    transformPlaces(sides, geographic, system);
    if (isShown(sides[0]) && isShown(sides[1]) && sides[0].Distance(sides[1]) * system.unit() > 1000)
      return meridian;
  }
  return std::nullopt;
}

// Two geographic systems whose maps begin at different meridians.
bool areTurned(const CoordinateSystem& from, const CoordinateSystem& to) {
  return isGeographic(from) && isGeographic(to) && (from.isTurned() || to.isTurned()) &&
         from.west() * from.unit() != to.west() * to.unit();
}

// Brings parts, or points, that lie whole turns beside a map onto it.
void placeOnMap(Shape& shape, const CoordinateSystem& system) {
  const double turn = turnOf(system), west = system.west();
  const auto move = [&](std::size_t from, std::size_t to) {
    double low = shape.xy[from].X;
    for (std::size_t i = from; i < to; ++i) low = std::min(low, shape.xy[i].X);
    const double way = -turn * std::floor((low + turn * 1e-9 - west) / turn);
    for (std::size_t i = from; way != 0 && i < to; ++i) shape.xy[i].X += way;
  };
  if (!shape.hasParts())
    for (std::size_t i = 0; i < shape.size(); ++i) move(i, i + 1);
  for (std::size_t part = 0; part < shape.parts.size(); ++part)
    if (shape.parts[part].start < shape.partEnd(part)) move(shape.parts[part].start, shape.partEnd(part));
}

// The way from one map to another over the globe.
struct Maps {
  System below, above;  // the geographic systems of both
  std::optional<double> cut,
      nextCut;                    // where the first map ends, if the other one goes on there, and the other
  std::vector<WKSEnvelope> cuts;  // both, on the first map
  WKSEnvelope allCuts;

  Maps(const CoordinateSystem& from, const CoordinateSystem& to)
      : below(from.geographic()), above(to.geographic()) {
    if (!below || !above || (isGeographic(from) && isGeographic(to) && !areTurned(from, to))) return;
    cut = cutOf(from, *below), nextCut = cutOf(to, *above);
    const double turn = turnOf(*above);
    const auto isSame = [&] {
      WKSPoint at{*cut, 0};
      transformPlaces({&at, 1}, *below, *above);
      return std::fabs(Globe(turn).near(at.X, *nextCut) - *nextCut) < turn * 1e-5;
    };
    if (cut && nextCut && isSame()) cut.reset();
    if (nextCut) mark(*above, *nextCut, from);
    if (cut) {
      mark(*below, *cut - turnOf(*below) * 1e-9, from);
      mark(*below, *cut + turnOf(*below) * 1e-9, from);
    }
  }

  bool meet(const WKSEnvelope& extent) const {
    return !extent.Disjoint(allCuts) &&
           std::ranges::any_of(cuts, [&](const WKSEnvelope& each) { return !extent.Disjoint(each); });
  }

 private:
  void mark(const CoordinateSystem& geographic, double meridian, const CoordinateSystem& from) {
    constexpr int kSteps = 180;
    std::vector<WKSPoint> places;
    for (int i = 0; i <= kSteps; ++i)
      places.push_back({meridian, turnOf(geographic) * (i * 0.5 / kSteps - 0.25)});
    transformPlaces(places, geographic, from);
    const double turn = isGeographic(from) ? turnOf(from) : 0;
    for (std::size_t i = 1; i < places.size(); ++i) {
      if (!isShown(places[i - 1]) || !isShown(places[i])) continue;
      WKSEnvelope box;
      box.Union(places[i - 1].X, places[i - 1].Y);
      box.Union(places[i].X, places[i].Y);
      const double bulge = turn ? turn * 1e-6 : box.MaxDimension() / 2;
      box.Expand(bulge, bulge, false);
      // Longitudes may go on beyond half a turn.
      for (const double shift : {-turn, 0.0, turn}) {
        if (shift == 0 || turn) cuts.push_back(box), cuts.back().Move(shift, 0);
      }
    }
    for (const WKSEnvelope& each : cuts) allCuts.Union(each);
  }
};

// The two sides of a cut are the same places: each gets a hair's breadth on its own side, 0.04 mm.
void drawIn(Shape& shape, double meridian, double turn) {
  for (WKSPoint& at : shape.xy)
    at.X = std::clamp(at.X, meridian - turn * (1 - 1e-12), meridian - turn * 1e-12);
}

// How many times longer than wide the box around a ring is.
double slimness(const Shape& shape, std::size_t part) {
  WKSEnvelope box;
  for (std::size_t i = shape.parts[part].start; i < shape.partEnd(part); ++i)
    box.Union(shape.xy[i].X, shape.xy[i].Y);
  return box.MaxDimension() / box.MinDimension();
}

// A ring from 179 to -179 may be an island or a belt around the rest of the earth. A belt so slim is an island.
bool isIsland(const Shape& shape, const Globe& globe) {
  constexpr double kMuchSlimmer = 10;
  Shape unrolled = shape;
  globe.unroll(unrolled);
  for (std::size_t part = 0; part < shape.parts.size(); ++part)
    if (slimness(unrolled, part) * kMuchSlimmer < slimness(shape, part)) return true;
  return false;
}

// Many programs have cut at 180° and left the numbers of the other side: then the short way is meant.
bool hasOtherSide(const Shape& shape, const Globe& globe) {
  return shape.isRing() && globe.hasLongEdges(shape) && (!isValidShape(shape) || isIsland(shape, globe));
}

// Over the globe, when the shape meets an end of one of the maps; nothing when it can go straight. `isTorn`: it cannot.
std::optional<Shape> overGlobe(const Shape& shape, const CoordinateSystem& from, const CoordinateSystem& to,
                               double deviation, bool isTorn = false) {
  const auto maps = rememberedFor<std::shared_ptr<const Maps>>(
      from, to, [&] { return std::make_shared<const Maps>(from, to); });
  if (!maps->meet(boxWhenMended(shape.extent(), from))) return std::nullopt;

  const Globe globe(turnOf(*maps->below)), next(turnOf(*maps->above));
  Shape there = shape;
  bool isMended = false;
  if (!isGeographic(from)) {
    there = Follower(from, *maps->below, std::min(deviation, kRoughly))(shape);
    const std::vector<WKSPoint> numbers = there.xy;
    globe.unroll(there);
    // A side along 180 degrees has the numbers of either end, and a corner at a pole those of any meridian.
    isTorn = isTorn || (isGeographic(to) && numbers != there.xy);
  } else if (hasOtherSide(shape, globe)) {
    globe.unroll(there);
    isMended = true;
  }
  WKSPoint inside;
  if (shape.isRing()) inside = isMended ? globe.placeInside(there) : placeInside(shape);
  const CoordinateSystem& ofInside = isMended ? *maps->below : from;

  const bool joins = maps->cut && shape.isRing() && globe.isCutAt(there, *maps->cut);
  if (joins) there = globe.joinedAt(there, *maps->cut);
  if (!maps->below->sameAs(*maps->above))
    there = Follower(*maps->below, *maps->above, std::numeric_limits<double>::infinity())(there);
  // Of the whole earth no edge is left.
  const bool cuts = maps->nextCut && (isTorn || there.isEmpty() || !next.fitsCut(there, *maps->nextCut));
  if (!joins && !cuts && !isMended) return std::nullopt;

  if (cuts) {
    transformPlaces({&inside, 1}, ofInside, *maps->above);
    there = next.cutAt(there, *maps->nextCut - turnOf(*maps->above), inside);
  }
  if (isGeographic(to)) return there;
  Follower follow(*maps->above, to, deviation);
  if (cuts) {
    drawIn(there, *maps->nextCut, turnOf(*maps->above));
    follow.followAlong(*maps->nextCut);
  }
  there = follow(there);
  // What went around a pole ends a whole turn from where it began.
  for (std::size_t part = 0; shape.isRing() && part < there.parts.size(); ++part)
    there.xy[there.partEnd(part) - 1] = there.xy[there.parts[part].start];
  if (cuts || !shape.isRing()) return there;
  arrangeRings(there), orientRings(there);
  // A polygon around the place where this map has its rim would be what lies around it.
  Areas areas;
  const Areas::Area whole = areas.add(there);
  if (WKSPoint at = inside; std::isfinite(at.X)) {
    transformPlaces({&at, 1}, ofInside, to);
    if (!areas.contain(whole, at)) failToShow(inside, to);
  }
  return there;
}

}  // namespace

void checkPlaces(std::span<const WKSPoint> places, const CoordinateSystem& system) {
  if (!isGeographic(system)) return;
  for (const WKSPoint& at : places)
    if (isFarAway(at, system))
      throw Failure{E_FAIL, std::wstring((L"Longitude " + ToString(at.X) + L" and latitude " +
                                          ToString(at.Y) + L" are no place on the earth.")
                                             .view())};
}

std::optional<Shape> mendedAt180(const Shape& shape, const CoordinateSystem& system) {
  const Globe globe(turnOf(system));
  const auto isPlace = [&](WKSPoint at) { return isShown(at) && !isFarAway(at, system); };
  if (!isGeographic(system) || !std::ranges::all_of(shape.xy, isPlace) || !hasOtherSide(shape, globe))
    return std::nullopt;
  Shape mended = shape;
  globe.unroll(mended);
  return globe.cutAt(mended, system.west(), globe.placeInside(mended));
}

WKSEnvelope boxWhenMended(WKSEnvelope box, const CoordinateSystem& system) {
  const double turn = turnOf(system), west = system.west();
  if (isGeographic(system) && box.Width() > turn / 2)
    box.Union(west, box.YMin), box.Union(west + turn, box.YMin);
  return box;
}

void transformed(Shape& shape, const CoordinateSystem& from, const CoordinateSystem& to, double deviation) {
  if (shape.isEmpty()) return;
  std::optional<Shape> lifted = withNewHeights(shape, from, to);
  if (!lifted && from.sameAs(to)) {
    if (std::isfinite(deviation))
      if (auto meant = mendedAt180(shape, from)) shape = std::move(*meant);
    return;
  }
  checkPlaces(shape.xy, from);
  std::optional<Shape> there;
  // Paths and rings are one part, and stay it.
  const bool mayBeCut =
      (shape.type == qiroGeometryPolyline || shape.type == qiroGeometryPolygon) && areShown(shape);
  if (mayBeCut) {
    Shape flat;
    if (lifted) flat = shape, flat.z = lifted->z;
    const Shape& here = lifted ? flat : shape;
    there = overGlobe(here, from, to, deviation);
    // Between maps with the same ends a polygon keeps its numbers, unless it is compared with others.
    if (!there && std::isfinite(deviation) && isGeographic(to))
      if (const auto meant = mendedAt180(here, from)) there = Follower(from, to, deviation)(*meant);
  }
  try {
    if (!there) there = lifted ? std::move(lifted) : Follower(from, to, deviation)(shape);
  } catch (const Failure&) {
    // One side of it may lie exactly where the other map ends, at the end that is not its own.
    if (mayBeCut) there = overGlobe(shape, from, to, deviation, true);
    if (!there) throw;
  }
  if (areTurned(from, to)) placeOnMap(*there, to);
  shape = std::move(*there);
}

}  // namespace qiro
