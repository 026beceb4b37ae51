#include "platform/geometry/planarmetric.h"

namespace qiro {
namespace {

Separation toSegment(WKSPoint at, const Segment& segment) {
  const WKSPoint along = segment.to - segment.from, offset = at - segment.from;
  const double square = along.X * along.X + along.Y * along.Y;
  const double ratio = square > 0 ? (offset.X * along.X + offset.Y * along.Y) / square : 0;
  const WKSPoint nearest = !(ratio > 0) ? segment.from
                           : ratio >= 1 ? segment.to
                                        : segment.from + ratio * along;
  const double dx = at.X - nearest.X, dy = at.Y - nearest.Y;
  return {std::sqrt(dx * dx + dy * dy), at, nearest};
}

double side(const Segment& line, WKSPoint at) {
  return (line.to.X - line.from.X) * (at.Y - line.from.Y) - (line.to.Y - line.from.Y) * (at.X - line.from.X);
}

double sizeOf(WKSPoint at) { return std::fabs(at.X) + std::fabs(at.Y); }

}  // namespace

// They cross where the ends of each lie on both sides of the other. Pieces of one straight line seem to do so
// by rounding, however far apart they are: the place has to lie on both.
std::optional<WKSPoint> crossingOf(const Segment& a, const Segment& b) {
  constexpr double kRounding = 1e-14;
  const double from = side(a, b.from), to = side(a, b.to);
  if ((from < 0) == (to < 0) || (side(b, a.from) < 0) == (side(b, a.to) < 0)) return std::nullopt;
  const WKSPoint at = b.from + from / (from - to) * (b.to - b.from);
  const double size = sizeOf(a.from) + sizeOf(a.to) + sizeOf(b.from) + sizeOf(b.to);
  if (!(toSegment(at, a).distance <= kRounding * size)) return std::nullopt;
  return at;
}

Separation PlanarMetric::between(const Segment& a, const Segment& b, double) const {
  if (a.isPoint()) return toSegment(a.from, b);
  if (b.isPoint()) return toSegment(b.from, a).turned();
  if (const auto at = crossingOf(a, b)) return {0, *at, *at};
  Separation best = toSegment(a.from, b);
  for (const Separation& other :
       {toSegment(a.to, b), toSegment(b.from, a).turned(), toSegment(b.to, a).turned()}) {
    if (other.distance < best.distance) best = other;
  }
  return best;
}

double PlanarMetric::direction(WKSPoint from, WKSPoint to) const {
  return std::atan2(to.Y - from.Y, to.X - from.X);
}

}  // namespace qiro
