/*
 * Reads the bytes of one geometry by recursive descent and flattens it into a single shape of
 * points, lines or areas. geometry() reads a head and picks the branch: containers call it again
 * for each member, while lines and rings go through path() to vertices(), which turns arcs into
 * short segments and hands each corner to add(). Each head sets z_ and m_, and these decide how
 * many numbers vertex() reads next, so a head has to be read before its vertices. A false result
 * anywhere ends the whole read with nothing.
 */
#include "platform/geometry/plainshape.h"

#include <cmath>
#include <numbers>

#include "platform/geometry/wkbbytes.h"
#include "platform/geometry/wkbtype.h"

namespace qiro {
namespace {

// Codes up to `triangle` that have no name here are read by geometry() as containers of other
// geometries.
enum Kind : std::uint32_t {
  point = 1,
  lineString = 2,
  polygon = 3,
  multiPoint = 4,
  collection = 7,
  circularString = 8,
  compoundCurve = 9,
  curvePolygon = 10,
  polyhedralSurface = 15,
  tin = 16,
  triangle = 17,
};
// Deeper nesting fails the read, so that recursion stays bounded whatever the bytes say.
constexpr int kDeepest = 32;

struct Vertex {
  double x, y, z, m;
};

// From one point of an arc to the next, without the first of them: a corner every four degrees, on the side
// of the centre that `sweep` tells.
template <class Add>
void followArc(const Vertex& from, const Vertex& to, double centreX, double centreY, double sweep, Add add) {
  const double radius = std::hypot(from.x - centreX, from.y - centreY);
  const double start = std::atan2(from.y - centreY, from.x - centreX);
  // A quarter circle gives 90 / 4 = 22.5, so 23 steps. The small subtraction keeps rounding from
  // adding a step when the sweep is an exact multiple of four degrees.
  const int steps =
      std::max(1, static_cast<int>(std::ceil(std::fabs(sweep) / (std::numbers::pi / 45) - 1e-9)));
  for (int i = 1; i < steps; ++i) {
    const double share = static_cast<double>(i) / steps, angle = start + sweep * share;
    add(Vertex{centreX + radius * std::cos(angle), centreY + radius * std::sin(angle),
               from.z + (to.z - from.z) * share, from.m + (to.m - from.m) * share});
  }
  // The end is passed on as it was read, not computed, so that the next arc or line starts on
  // exactly the same point.
  add(to);
}

// An arc through three points; a whole circle when it ends where it begins.
template <class Add>
void followArc(const Vertex& a, const Vertex& b, const Vertex& c, Add add) {
  const double bx = b.x - a.x, by = b.y - a.y, cx = c.x - a.x, cy = c.y - a.y;
  // Positive when a, b, c turn to the left, negative to the right, near zero when they lie on one
  // straight line.
  const double side = bx * cy - by * cx;
  const bool isCircle = cx == 0 && cy == 0;
  // A straight arc has no centre and `side` would divide by almost nothing, so its points are
  // joined directly. The tolerance grows with the coordinates' differences; a middle point equal
  // to an end lands here too.
  if (!isCircle && std::fabs(side) <= 1e-12 * (std::fabs(bx * cy) + std::fabs(by * cx)))
    return add(b), add(c);
  const double bb = bx * bx + by * by, cc = cx * cx + cy * cy;
  // The centre of the circle through all three; for a whole circle b is taken as the point
  // opposite a. With (0,0), (1,1), (2,0), `side` is -2 and the centre (1,0), and each half sweeps
  // a quarter turn to the right.
  const double x = isCircle ? a.x + bx / 2 : a.x + (cy * bb - by * cc) / (2 * side);
  const double y = isCircle ? a.y + by / 2 : a.y + (bx * cc - cx * bb) / (2 * side);
  const double turn = isCircle || side > 0 ? 1 : -1;
  const auto sweep = [&](const Vertex& from, const Vertex& to) {
    double angle = turn * (std::atan2(to.y - y, to.x - x) - std::atan2(from.y - y, from.x - x));
    // Angles jump at half a turn. Adding a full one makes the sweep positive in the direction of
    // the turn, before the sign is put back.
    if (angle <= 0) angle += 2 * std::numbers::pi;
    return turn * angle;
  };
  followArc(a, b, x, y, sweep(a, b), add);
  followArc(b, c, x, y, sweep(b, c), add);
}

class Reader : WkbBytes {
 public:
  explicit Reader(std::string_view bytes) : WkbBytes(bytes) {}

  std::optional<PlainShape> all() {
    // Bytes left over count as damage. A type that is still null means that no member ever set
    // one, as in an empty collection.
    if (!geometry(0) || !bytes_.empty() || plain_.shape.type == qiroGeometryNull) return {};
    return std::move(plain_);
  }

 private:
  Shape& shape() { return plain_.shape; }

  bool geometry(int depth) {
    std::uint32_t kind = 0, count = 0;
    if (depth > kDeepest || !head(kind)) return false;
    switch (kind) {
      case point:
        // A point within a container becomes one of a multipoint, even if it is the only one.
        return isOf(depth == 0 ? qiroGeometryPoint : qiroGeometryMultipoint) && vertices(1, false);
      case lineString:
      case circularString:
      case compoundCurve:
        if (!isOf(qiroGeometryPolyline)) return false;
        shape().beginPart();
        return path(kind, depth);
      case polygon:
      case triangle:
      case curvePolygon:
        return isOf(qiroGeometryPolygon) && rings(kind, depth);
      default:
        if (kind > triangle || !word(count)) return false;
        // Setting the type before the members lets a multipoint without points still give a shape.
        if (kind == multiPoint && !isOf(qiroGeometryMultipoint)) return false;
        plain_.wasJoined = plain_.wasJoined || kind == collection || kind == polyhedralSurface || kind == tin;
        for (; count > 0; --count) {
          if (!geometry(depth + 1)) return false;
        }
        return true;
    }
  }

  // All members are of one kind.
  bool isOf(qiroGeometryType type) {
    // The first member fixes the type and whether there are z and m; a later one that differs in
    // any of them fails here.
    if (shape().type == qiroGeometryNull) {
      shape() = Shape(type);
      shape().setAware(z_, m_, false);
    }
    return shape().type == type && shape().hasZ == z_ && shape().hasM == m_;
  }

  bool rings(std::uint32_t kind, int depth) {
    std::uint32_t count = 0;
    if (!word(count)) return false;
    for (std::uint32_t i = 0; i < count; ++i) {
      std::uint32_t ring = lineString;
      // Every ring after the first is a hole.
      shape().beginPart(i > 0);
      // Only the rings of a curve polygon have heads of their own; the others start with their
      // count and are plain lines.
      if ((kind == curvePolygon && !head(ring)) || !path(ring, depth + 1)) return false;
    }
    return true;
  }

  // The rest of a line, behind its head. The parts of a compound curve begin where the last one ended.
  bool path(std::uint32_t kind, int depth) {
    std::uint32_t count = 0;
    if (depth > kDeepest || !word(count)) return false;
    if (kind == lineString || kind == circularString) return vertices(count, kind == circularString);
    if (kind != compoundCurve) return false;
    for (; count > 0; --count) {
      std::uint32_t part = 0;
      if (!head(part) || (part != lineString && part != circularString) || !path(part, depth + 1))
        return false;
    }
    return true;
  }

  bool vertices(std::uint32_t count, bool areArcs) {
    const std::size_t size = sizeof(double) * (2 + z_ + m_);
    // The count is compared with the bytes that are left before anything is read. Arcs share their
    // ends, so n of them need 2n + 1 points: five points make two arcs, and four are refused.
    if (count > bytes_.size() / size || (areArcs && count > 0 && count % 2 == 0)) return false;
    Vertex last{}, middle{};
    for (std::uint32_t i = 0; i < count; ++i) {
      Vertex at{};
      if (!vertex(at)) return false;
      if (!areArcs || i == 0) {
        add(at);
      } else if (i % 2 == 1) {
        // Odd points are only kept as the middle of an arc; `last` has to stay at its start until
        // the end is read.
        middle = at;
        continue;
      } else {
        plain_.hadCurves = true;
        followArc(last, middle, at, [&](const Vertex& each) { add(each); });
      }
      last = at;
    }
    return true;
  }

  void add(const Vertex& at) {
    const bool isInPart = shape().hasParts() && shape().size() > shape().parts.back().start;
    const WKSPoint place{at.x, at.y};
    // Drops a point that repeats the x and y of the one before it in the same part, whatever its z
    // and m. This is what joins the pieces of a compound curve without doubled corners.
    if (!(isInPart && shape().xy.back() == place)) shape().add(place, at.z, at.m);
  }

  bool vertex(Vertex& at) {
    double values[4] = {};
    for (int i = 0; i < 2 + z_ + m_; ++i) {
      if (!number(values[i])) return false;
    }
    // m follows directly after y when there is no z. Only x and y have to be finite; z and m may
    // be anything.
    at = {values[0], values[1], z_ ? values[2] : kNoValue, m_ ? values[2 + z_] : kNoValue};
    return std::isfinite(at.x) && std::isfinite(at.y);
  }

  bool head(std::uint32_t& kind) {
    if (!WkbBytes::head(kind)) return false;
    const WkbType type = wkbTypeOf(kind);
    kind = type.kind, z_ = type.z, m_ = type.m;
    return true;
  }

  PlainShape plain_;
  bool z_ = false, m_ = false;
};

}  // namespace

std::optional<PlainShape> plainShapeOf(std::string_view wkb) { return Reader(wkb).all(); }

}  // namespace qiro
