#include "platform/geometry/geodesicmetric.h"

#include <geodesic.h>

#include <limits>
#include <numbers>
#include <tuple>

#include "platform/com/answer.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/planarmetric.h"

namespace qiro {
namespace {

constexpr double kRadians = std::numbers::pi / 180;
constexpr double kLongestEdge = 50000;  // metres
constexpr double kRoundEnough = 0.01;   // squared eccentricities that shortWay takes
constexpr double kAnyGap = 5;           // squared, more than there is
constexpr double kRounding = 1e-14;     // of a gap

using Vector = std::array<double, 3>;

Vector difference(const Vector& a, const Vector& b) { return {a[0] - b[0], a[1] - b[1], a[2] - b[2]}; }
double product(const Vector& a, const Vector& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }

WKSPoint along(const Segment& edge, double ratio) {
  if (ratio <= 0) return edge.from;
  if (ratio >= 1) return edge.to;
  return edge.from + ratio * (edge.to - edge.from);
}

// The difference of two longitudes in degrees, within half a turn, as exactly as they are given.
double eastwards(double from, double to) {
  const double way = to - from;
  if (std::fabs(way) <= 180) return way;
  const double subtracted = to - way;
  const double lost = (to - (way + subtracted)) + (subtracted - from);
  return std::remainder(way, 360) + lost;
}

// A place by its latitude, in degrees: cosine and sine of its reduced one.
struct Reduced {
  Reduced(double latitude, double axisRatio) {
    const double across = std::sin((90 - std::fabs(latitude)) * kRadians);  // 0 at the poles
    const double up = std::sin(latitude * kRadians) * axisRatio;
    const double length = std::sqrt(across * across + up * up);
    cosine = across / length, sine = up / length;
  }
  double cosine, sine;
};

// The shortest way between places that lie near to each other, for a larger half axis of 1; negative for those
// farther apart than a fiftieth of that, 127 km on the Earth. Up to there the cut through the ellipsoid along the
// normal in the middle is as long as the shortest way, to nanometres. On the auxiliary sphere the cut leaves the
// chord by a height in a fixed direction, so that square roots tell its slope, and three of them its length. Both
// ends count alike, and so do both sides: what lies as far is as far to the last bit.
double shortWay(const Reduced& a, const Reduced& b, double east, double axisRatio) {
  constexpr double kFar = 0.02 * 0.02;
  const double half = std::sin(east * kRadians / 2);
  const double outwards = b.cosine - a.cosine, up = b.sine - a.sine;
  const double level = outwards * outwards + 4 * (a.cosine * b.cosine) * half * half;
  const double chord = level + up * up;  // squared, on the auxiliary sphere
  const double length = level + axisRatio * axisRatio * up * up;
  if (length == 0) return 0;
  if (!(length < kFar)) return -1;

  const double middle = (a.sine + b.sine) / 2, stretch = 1 / (axisRatio * axisRatio);
  const double normal = 1 - chord / 4 + middle * middle * (stretch - 1);
  const double tilt = up * middle * (stretch - 1);
  const double square = 1 - chord / 4 + middle * middle * (stretch * stretch - 1);
  const auto stretchAt = [&](double place) {  // from the middle, -0.5 to 0.5
    const double depth = (0.25 - place * place) * chord, along = normal + tilt * place;
    const double root = std::sqrt(along * along + depth * square);
    const double slope = (place * chord + tilt * depth / (along + root)) / root;
    return std::sqrt(1 + normal * slope * slope / length);
  };
  const double outer = std::sqrt(0.6) / 2;  // Gauss's places
  return std::sqrt(length) * (8 * stretchAt(0) + 5 * (stretchAt(outer) + stretchAt(-outer))) / 18;
}

}  // namespace

// The shortest way between two places; the direction is the one it arrives in.
struct GeodesicMetric::Way {
  double length = 0;
  double leaving = 0, arriving = 0;  // radians, from north to the east
};

GeodesicMetric::GeodesicMetric(std::shared_ptr<const CoordinateSystem> system) : system_(std::move(system)) {
  if (!system_ || system_->kind() != CoordinateSystem::Kind::geographic ||
      std::isnan(system_->semiMajorAxis()) || std::isnan(system_->semiMinorAxis())) {
    throw Failure{E_FAIL, L"Distances on the ellipsoid need a geographic coordinate system with a datum."};
  }
  const double a = system_->semiMajorAxis(), b = system_->semiMinorAxis();
  const auto ellipsoid = std::make_shared<geod_geodesic>();
  geod_init(ellipsoid.get(), a, (a - b) / a);
  ellipsoid_ = ellipsoid;
  degrees_ = system_->unit() / kRadians;
  turn_ = 360 / degrees_;
  semiMajor_ = a;
  axisRatio_ = b / a;
  eccentricitySquared_ = 1 - axisRatio_ * axisRatio_;
  std::tie(sharpest_, flattest_) = std::minmax({b * b / a, a * a / b});
  const double curvature = a / sharpest_, least = a / flattest_;
  spread_ = (curvature * curvature - least * least) / 12;
}

bool GeodesicMetric::takes(const Shape& shape) const {
  return std::ranges::all_of(
      shape.xy, [&](WKSPoint at) { return std::fabs(at.X) <= 2 * turn_ && std::fabs(at.Y) <= turn_ / 2; });
}

// In degrees. What lies beyond a pole, as in data with a margin around the world, counts as the pole.
double GeodesicMetric::latitude(WKSPoint at) const { return std::clamp(at.Y * degrees_, -90.0, 90.0); }

GeodesicMetric::Point GeodesicMetric::pointOf(WKSPoint at) const {
  const double east = at.X * system_->unit(), north = latitude(at) * kRadians;
  // The reduced latitude: its tangent is that of the latitude, times b / a.
  const double across = std::cos(north), up = std::sin(north) * axisRatio_;
  const double length = std::sqrt(across * across + up * up);
  const double radius = across / length;
  return {{radius * std::cos(east), radius * std::sin(east), up / length * axisRatio_}, at};
}

// How far an edge can leave the straight line between its ends: an eighth of its largest second derivative.
double GeodesicMetric::bulgeOf(const Segment& edge) const {
  const double size =
      (std::fabs(edge.to.X - edge.from.X) + std::fabs(edge.to.Y - edge.from.Y)) * system_->unit();
  return size * size * 0.13;
}

Box<3> GeodesicMetric::boxOf(const Segment& segment) const {
  Box<3> box;
  box.add(pointOf(segment.from));
  if (segment.isPoint()) return box;
  box.add(pointOf(segment.to));
  box.grow(bulgeOf(segment));
  return box;
}

double GeodesicMetric::reachOf(double distance) const {
  const double angle = distance / flattest_;
  if (angle >= std::numbers::pi) return kAnyGap;
  const double gap = 2 * std::sin(angle / 2) * flattest_ / semiMajor_ * (1 + 1e-12) + kRounding;
  return gap * gap;
}

// The longest way that a chord can have, in metres; infinite for those around a good part of the globe.
double GeodesicMetric::longestWay(double gap) const {
  const double sine = gap * semiMajor_ / 2 / sharpest_;
  return sine > 0.5 ? std::numeric_limits<double>::infinity() : 2 * std::asin(sine) * sharpest_;
}

double GeodesicMetric::rivalGap(double gapSquared) const {
  constexpr double kNear =
      0.01;  // up to 600 km the first term of the series is enough, with some of it to spare
  if (gapSquared >= kNear) return reachOf(longestWay(std::sqrt(gapSquared)));
  // The two small numbers together are never less than what rounding does to the square: 2 * kRounding * gap.
  return gapSquared * (1 + 1.1 * spread_ * gapSquared + 1e6 * kRounding) + 1e-6 * kRounding;
}

GeodesicMetric::Surroundings GeodesicMetric::around(const Box<3>& box) const {
  constexpr double kMeasured = 1e-6;  // metres, by which measuring may be wrong
  Vector middle;
  for (int i = 0; i < 3; ++i) middle[i] = (box.low(i) + box.high(i)) / 2;
  const double up = middle[2] / axisRatio_;
  const double length = std::sqrt(middle[0] * middle[0] + middle[1] * middle[1] + up * up);
  if (length < 0.5) return {{}, std::numeric_limits<double>::infinity()};  // a good part of the globe
  double corner = 0;
  for (int i = 0; i < 3; ++i) {
    middle[i] /= length;
    const double side = std::max(middle[i] - box.low(i), box.high(i) - middle[i]);
    corner += side * side;
  }
  const double north = std::atan2(middle[2], std::hypot(middle[0], middle[1]) * axisRatio_ * axisRatio_);
  const WKSPoint at{std::atan2(middle[1], middle[0]) / system_->unit(), north / system_->unit()};
  return {{middle, at}, longestWay(std::sqrt(corner)) + kMeasured};
}

GeodesicMetric::Way GeodesicMetric::way(WKSPoint from, WKSPoint to) const {
  Way result;
  geod_inverse(ellipsoid_.get(), latitude(from), from.X * degrees_, latitude(to), to.X * degrees_,
               &result.length, &result.leaving, &result.arriving);
  result.leaving *= kRadians;
  result.arriving *= kRadians;
  return result;
}

double GeodesicMetric::distance(WKSPoint a, WKSPoint b) const {
  if (std::fabs(eccentricitySquared_) < kRoundEnough) {
    const double near = shortWay({latitude(a), axisRatio_}, {latitude(b), axisRatio_},
                                 eastwards(a.X * degrees_, b.X * degrees_), axisRatio_);
    if (near >= 0) return near * semiMajor_;
  }
  double length = 0;
  geod_inverse(ellipsoid_.get(), latitude(a), a.X * degrees_, latitude(b), b.X * degrees_, &length, nullptr,
               nullptr);
  return length;
}

double GeodesicMetric::direction(WKSPoint from, WKSPoint to) const { return way(from, to).leaving; }

// Newton's steps to where the cosine of the way's angle is largest: unlike the length, that is smooth where
// the edge runs through the place itself. The first guess is good, so that two or three steps do.
Separation GeodesicMetric::toEdge(WKSPoint at, const Segment& edge, double limit) const {
  if (edge.isPoint()) return {distance(at, edge.from), at, edge.from};
  const Vector place = pointOf(at).vector, from = pointOf(edge.from).vector;
  const Vector chord = difference(pointOf(edge.to).vector, from), offset = difference(place, from);
  const double square = product(chord, chord);
  double ratio = square > 0 ? std::clamp(product(offset, chord) / square, 0.0, 1.0) : 0;
  Vector gap = offset;
  for (int i = 0; i < 3; ++i) gap[i] -= ratio * chord[i];
  const double least = std::sqrt(product(gap, gap)) - bulgeOf(edge);
  if (least > 0 && least * least > reachOf(limit)) return {};

  Separation best;
  const auto look = [&](double where) {
    const WKSPoint there = along(edge, where);
    const Way found = way(at, there);
    if (found.length < best.distance) best = {found.length, at, there};
    return found;
  };
  const double width = (edge.to.X - edge.from.X) * system_->unit();
  const double height = (edge.to.Y - edge.from.Y) * system_->unit();
  for (int step = 0; step < 8; ++step) {
    const Way found = look(ratio);
    if (found.length == 0) break;
    const double there = latitude(along(edge, ratio)) * kRadians;
    const double sine = std::sin(there), flat = 1 - eccentricitySquared_ * sine * sine;
    const double east = semiMajor_ / std::sqrt(flat) * std::cos(there) * width;
    const double north = semiMajor_ * (1 - eccentricitySquared_) / (flat * std::sqrt(flat)) * height;
    const double angle = found.length / semiMajor_;
    const double toEast = std::sin(found.arriving), toNorth = std::cos(found.arriving);
    const double slope = east * toEast + north * toNorth;
    // The edge leaves the shortest way between its ends, the more so the farther from the equator.
    const double turning = sine * width * (east * toNorth - 2 * north * toEast);
    const double bend =
        std::cos(angle) * (east * east + north * north) + semiMajor_ * std::sin(angle) * turning;
    if (bend <= 0) {  // seen from there the edge is hollow, and nearest at one of its ends
      look(0), look(1);
      break;
    }
    const double next = std::clamp(ratio - semiMajor_ * std::sin(angle) * slope / bend, 0.0, 1.0);
    const double move = std::fabs(next - ratio);
    ratio = next;
    if (move * std::fabs(slope) < 1e-6 && move * (std::fabs(east) + std::fabs(north)) < 1e-3) break;
  }
  best.distance = distance(best.onA, best.onB);  // as far as a point in that place
  return best;
}

Separation GeodesicMetric::between(const Segment& a, const Segment& b, double limit) const {
  if (a.isPoint()) return toEdge(a.from, b, limit);
  if (b.isPoint()) return toEdge(b.from, a, limit).turned();

  // Whether they cross is seen in longitude and latitude, b moved beside a by whole turns.
  const double shift = turn_ * std::round((a.from.X - b.from.X) / turn_);
  const Segment moved{{b.from.X + shift, b.from.Y}, {b.to.X + shift, b.to.Y}};
  if (const auto at = crossingOf(a, moved)) return {0, *at, {at->X - shift, at->Y}};

  Separation best;
  const auto take = [&](const Separation& other) {
    const bool closer = other.distance < best.distance;
    if (closer) best = other;
    return closer;
  };
  for (const WKSPoint end : {a.from, a.to}) take(toEdge(end, b, std::min(limit, best.distance)));
  for (const WKSPoint end : {b.from, b.to}) take(toEdge(end, a, std::min(limit, best.distance)).turned());
  if (std::isinf(best.distance)) return best;
  // Edges are a little curved: the nearest places can both lie between the ends.
  for (int step = 0; step < 8; ++step) {
    const double before = best.distance;
    take(toEdge(best.onB, a, before).turned());
    take(toEdge(best.onA, b, before));
    if (before - best.distance < 1e-6) break;
  }
  return best;
}

Shape GeodesicMetric::readied(const Shape& shape) const {
  return densified(shape, kLongestEdge / semiMajor_ / system_->unit());
}

}  // namespace qiro
