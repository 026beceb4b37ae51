// Lengths, areas and places along lines: plain arithmetic on the coordinates.
#include "platform/geometry/operations.h"

namespace qiro {
namespace {

double distance(WKSPoint a, WKSPoint b) { return std::hypot(b.X - a.X, b.Y - a.Y); }

// The segments of a shape: calls visit(part, index within the part, from, to) until it answers false.
template <class Visit>
void forEachSegment(const Shape& shape, Visit visit) {
  // Shapes without parts give no segments, so lengthOf is 0 for points. Comparing i + 1 with the
  // end, not i with the end less one, keeps an empty part at index 0 from wrapping around.
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    const std::size_t from = shape.parts[part].start;
    for (std::size_t i = from; i + 1 < shape.partEnd(part); ++i) {
      if (!visit(part, i - from, shape.xy[i], shape.xy[i + 1])) return;
    }
  }
}

WKSPoint nearestOn(WKSPoint a, WKSPoint b, WKSPoint at) {
  const double dx = b.X - a.X, dy = b.Y - a.Y;
  const double square = dx * dx + dy * dy;
  // The ratio is where the perpendicular from `at` meets the line, held to the segment. From (0,0)
  // to (10,0), the place (12,3) gives 120 / 100 = 1.2, held to 1, thus (10,0). A segment without
  // length answers with `a`.
  const double ratio =
      square > 0 ? std::clamp(((at.X - a.X) * dx + (at.Y - a.Y) * dy) / square, 0.0, 1.0) : 0.0;
  return {a.X + dx * ratio, a.Y + dy * ratio};
}

}  // namespace

double lengthOf(const Shape& shape) {
  double length = 0;
  forEachSegment(shape, [&](std::size_t, std::size_t, WKSPoint a, WKSPoint b) {
    length += distance(a, b);
    return true;
  });
  return length;
}

double length3dOf(const Shape& shape) {
  if (!shape.hasZ) return kNoValue;
  double length = 0;
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    for (std::size_t i = shape.parts[part].start; i + 1 < shape.partEnd(part); ++i) {
      length += std::hypot(distance(shape.xy[i], shape.xy[i + 1]), shape.z[i + 1] - shape.z[i]);
    }
  }
  return length;
}

double areaOf(const Shape& shape) {
  if (!shape.isRing()) return 0;
  double area = 0;
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    const double ring = std::fabs(signedArea2(shape, shape.parts[part].start, shape.partEnd(part))) / 2;
    // The first part adds its area even when it is marked as a hole. A ring of 10 by 10 with a
    // hole of 2 by 2 gives 100 - 4 = 96.
    area += part > 0 && shape.parts[part].hole ? -ring : ring;
  }
  return area;
}

bool hitTest(const Shape& shape, WKSPoint from, double radius, Hit& hit) {
  // Starting at the radius lets a place exactly that far away count. Later ones must be nearer, so
  // the first of equals wins. `hit` stays as it was when nothing is found.
  double best = radius;
  bool found = false;
  const auto take = [&](WKSPoint at, std::size_t part, std::size_t segment, bool right) {
    const double away = distance(from, at);
    if (away > best || (found && away == best)) return;
    best = away;
    found = true;
    hit = {at, away, static_cast<std::int32_t>(part), static_cast<std::int32_t>(segment), right};
  };
  if (!shape.hasParts()) {
    for (std::size_t i = 0; i < shape.size(); ++i) take(shape.xy[i], 0, i, false);
    return found;
  }
  forEachSegment(shape, [&](std::size_t part, std::size_t segment, WKSPoint a, WKSPoint b) {
    // The cross product is negative to the right of the way from a to b: from (0,0) to (0,10), the
    // place (3,5) gives 0 * 5 - 10 * 3 = -30.
    const bool right = (b.X - a.X) * (from.Y - a.Y) - (b.Y - a.Y) * (from.X - a.X) < 0;
    take(nearestOn(a, b, from), part, segment, right);
    return true;
  });
  return found;
}

Shape pointAt(const Shape& shape, const Hit& hit) {
  const std::size_t start = shape.parts.empty() ? 0 : shape.parts[static_cast<std::size_t>(hit.part)].start;
  const std::size_t from = start + static_cast<std::size_t>(hit.segment);
  // For points the segment of a hit is the index of the point, so both ends are the same and the
  // ratio 0 copies its values.
  const std::size_t to = shape.hasParts() ? from + 1 : from;
  const double length = distance(shape.xy[from], shape.xy[to]);
  const double ratio = length > 0 ? distance(shape.xy[from], hit.at) / length : 0;
  const auto between = [&](const std::vector<double>& values) {
    return ratio == 0 ? values[from] : ratio == 1 ? values[to] : std::lerp(values[from], values[to], ratio);
  };
  Shape place = Shape::point(hit.at.X, hit.at.Y);
  place.setAware(shape.hasZ, shape.hasM, shape.hasIds);
  if (shape.hasZ) place.z[0] = between(shape.z);
  if (shape.hasM) place.m[0] = between(shape.m);
  // Ids cannot be interpolated: a place between two vertices gets 0.
  if (shape.hasIds) place.ids[0] = ratio == 0 ? shape.ids[from] : ratio == 1 ? shape.ids[to] : 0;
  return place;
}

WKSPoint pointAlong(const Shape& line, double ratio) {
  double left = lengthOf(line) * std::clamp(ratio, 0.0, 1.0);
  // The last vertex stands when rounding leaves a little length after all segments.
  WKSPoint result = line.isEmpty() ? WKSPoint{kNoValue, kNoValue} : line.xy.back();
  forEachSegment(line, [&](std::size_t, std::size_t, WKSPoint a, WKSPoint b) {
    const double length = distance(a, b);
    // Equal lengths stop here: a quarter of segments 4 and 12 long leaves 4, and 4 < 4 fails, so
    // the answer is the end of the first one.
    if (length < left) {
      left -= length;
      return true;
    }
    const double part = length > 0 ? left / length : 0;
    result = {a.X + (b.X - a.X) * part, a.Y + (b.Y - a.Y) * part};
    return false;
  });
  return result;
}

}  // namespace qiro
