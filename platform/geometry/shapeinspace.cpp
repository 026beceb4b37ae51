/*
 * Finds the least distance in three dimensions between two shapes. The constructor splits a shape
 * into parts, each a line, a ring with the holes that follow it, or the whole of a shape without
 * parts, and scales the heights to the unit of x and y. nearest() passes over parts whose boxes
 * lie farther apart than the best distance so far, and approach() takes the others apart into
 * points, edges or triangles and compares those through a box tree. Distances stay squared on the
 * way; distanceTo() draws the root at the end.
 */
#include "platform/geometry/shapeinspace.h"

#include "platform/geometry/operations.h"

namespace qiro {
namespace {

// As a starting bound it lets every box through, and its root is still infinite, which is what
// distanceTo() answers for an empty shape.
constexpr double kFar = std::numeric_limits<double>::infinity();

WKSPointZ operator-(const WKSPointZ& a, const WKSPointZ& b) { return {a.X - b.X, a.Y - b.Y, a.Z - b.Z}; }
WKSPointZ along(const WKSPointZ& from, const WKSPointZ& way, double ratio) {
  return {from.X + ratio * way.X, from.Y + ratio * way.Y, from.Z + ratio * way.Z};
}
double dot(const WKSPointZ& a, const WKSPointZ& b) { return a.X * b.X + a.Y * b.Y + a.Z * b.Z; }
WKSPointZ cross(const WKSPointZ& a, const WKSPointZ& b) {
  return {a.Y * b.Z - a.Z * b.Y, a.Z * b.X - a.X * b.Z, a.X * b.Y - a.Y * b.X};
}
double squared(const WKSPointZ& way) { return dot(way, way); }

// Lets a single place be added to a box: its low and high sides are the same.
struct Corner {
  WKSPointZ at;
  double low(int axis) const { return axis == 0 ? at.X : axis == 1 ? at.Y : at.Z; }
  double high(int axis) const { return low(axis); }
};

WKSPointZ vertexAt(const Shape& shape, std::size_t i) { return {shape.xy[i].X, shape.xy[i].Y, shape.z[i]}; }

double toEdge(const WKSPointZ& at, const WKSPointZ& from, const WKSPointZ& to) {
  const WKSPointZ way = to - from;
  // The ratio tells how far along the edge the nearest place lies. From (0, 0, 0) to (10, 0, 0), a
  // place at (12, 3, 0) has 1.2, which is clamped to 1 and gives 4 + 9 = 13. An edge without
  // length takes 0 instead of a division by zero.
  const double length = squared(way), ratio = length > 0 ? dot(at - from, way) / length : 0;
  return squared(at - along(from, way, std::clamp(ratio, 0.0, 1.0)));
}

// Straight edges are nearest at an end of one of them, or where both run past each other.
double betweenEdges(const WKSPointZ& a, const WKSPointZ& b, const WKSPointZ& c, const WKSPointZ& d) {
  const double least = std::min({toEdge(a, c, d), toEdge(b, c, d), toEdge(c, a, b), toEdge(d, a, b)});
  const WKSPointZ one = b - a, other = d - c, offset = a - c;
  // Zero for parallel edges and for one without length; an end is among the nearest places then,
  // so `least` already holds the answer.
  const double slant = dot(one, other), all = squared(one) * squared(other) - slant * slant;
  if (!(all > 0)) return least;
  // `s` and `t` are where the two endless lines come closest, as ratios of each edge. For (0, 0,
  // 0)-(2, 0, 0) and (1, -1, 1)-(1, 1, 1) both are 0.5 and the result is 1, while the ends alone
  // give 2.
  const double s = (slant * dot(other, offset) - squared(other) * dot(one, offset)) / all;
  const double t = (squared(one) * dot(other, offset) - slant * dot(one, offset)) / all;
  if (s < 0 || s > 1 || t < 0 || t > 1) return least;
  return std::min(least, squared(along(a, one, s) - along(c, other, t)));
}

// How far an edge is from the inside of a triangle; infinitely where its rim is nearer.
double toFace(const WKSPointZ& from, const WKSPointZ& to, const std::array<WKSPointZ, 3>& corners) {
  // The normal keeps its length, so the products with it below are heights times that length;
  // dividing their squares by `length` gives squared heights.
  const WKSPointZ normal = cross(corners[1] - corners[0], corners[2] - corners[0]);
  const double length = squared(normal);
  if (!(length > 0)) return kFar;
  // A place is over the triangle when it is on the inner side of all three edges, seen along the
  // normal. Its height does not matter, nor which way round the corners run; the rim counts as
  // inside.
  const auto isOver = [&](const WKSPointZ& at) {
    for (int i = 0; i < 3; ++i) {
      const WKSPointZ& corner = corners[i];
      if (dot(cross(corners[(i + 1) % 3] - corner, at - corner), normal) < 0) return false;
    }
    return true;
  };
  const double start = dot(from - corners[0], normal), end = dot(to - corners[0], normal);
  // With its ends on different sides the edge passes through the plane: products of 2 and -6 put
  // that place at a quarter of the way.
  if ((start < 0) != (end < 0) && isOver(along(from, to - from, start / (start - end)))) return 0;
  double least = kFar;
  if (isOver(from)) least = start * start / length;
  if (isOver(to)) least = std::min(least, end * end / length);
  return least;
}

// A polygon part turned so that x and y are the plane in which it covers most: its other sides may be edges.
// `turns`: by how many axes; three of them are none.
Shape turned(const Shape& shape, int turns) {
  // The copy keeps the parts. One turn makes (x, y, z) into (y, z, x), so the axes are never
  // mirrored.
  Shape result = shape;
  for (std::size_t i = 0; i < shape.size(); ++i) {
    const double values[] = {shape.xy[i].X, shape.xy[i].Y, shape.z[i]};
    result.xy[i] = {values[turns % 3], values[(turns + 1) % 3]};
    result.z[i] = values[(turns + 2) % 3];
  }
  return result;
}

// The cross products of a fan over the outer ring add up to a normal whose largest component
// belongs to the plane of the largest outline. A sum of (5, 0, 1) asks for one turn, which makes y
// and z the plane.
int bestTurns(const Shape& polygon) {
  WKSPointZ normal;
  const WKSPointZ first = vertexAt(polygon, 0);
  for (std::size_t i = 1; i + 1 < polygon.partEnd(0); ++i) {
    const WKSPointZ each = cross(vertexAt(polygon, i) - first, vertexAt(polygon, i + 1) - first);
    normal = {normal.X + each.X, normal.Y + each.Y, normal.Z + each.Z};
  }
  const double x = std::fabs(normal.X), y = std::fabs(normal.Y), z = std::fabs(normal.Z);
  return z >= x && z >= y ? 0 : x >= y ? 1 : 2;
}

Shape trianglesOf(const Shape& polygon) {
  const int turns = bestTurns(polygon);
  const Shape seen = simplified(turned(polygon, turns));
  // The turns add up to three, which brings back the original axes. An empty result makes
  // takeApart() fall back to the outline.
  return seen.isEmpty() ? seen : turned(triangulated(seen), 3 - turns);
}

// Of the parts from `part` on: those that belong together.
Shape partOf(const Shape& shape, std::size_t& part, double heightUnit) {
  Shape result(shape.type);
  result.hasZ = true;
  const std::size_t from = shape.hasParts() ? shape.parts[part].start : 0;
  do {
    // Starts are counted from the first vertex of this part. The first ring becomes an outer one
    // even if it is marked as a hole.
    if (shape.hasParts())
      result.parts.push_back({static_cast<std::uint32_t>(shape.parts[part].start - from),
                              shape.parts[part].hole && !result.parts.empty()});
    // Moves on at least once, also for a shape without parts; the loop in the constructor relies
    // on it to end.
    ++part;
  } while (part < shape.parts.size() && shape.parts[part].hole);
  const std::size_t to = shape.hasParts() ? shape.partEnd(part - 1) : shape.size();
  for (std::size_t i = from; i < to; ++i) {
    result.xy.push_back(shape.xy[i]);
    result.z.push_back(shape.z[i] * heightUnit);
  }
  return result;
}

}  // namespace

bool hasHeights(const Shape& shape) {
  // One vertex without a height is enough for a no; a shape with heights but no vertices passes.
  return shape.hasZ && std::ranges::none_of(shape.z, [](double z) { return std::isnan(z); });
}

ShapeInSpace::Piece::Piece(std::initializer_list<WKSPointZ> places) {
  for (const WKSPointZ& at : places) {
    corners[count++] = at;
    extent.add(Corner{at});
  }
}

ShapeInSpace::ShapeInSpace(const Shape& shape, double heightUnit) {
  for (std::size_t part = 0; !shape.isEmpty() && part < std::max<std::size_t>(shape.parts.size(), 1);) {
    Part& added = parts_.emplace_back();
    added.shape = partOf(shape, part, heightUnit);
    for (std::size_t i = 0; i < added.shape.size(); ++i) added.extent.add(Corner{vertexAt(added.shape, i)});
    extent_.add(added.extent);
  }
}

// Pieces that are there already mark the work as done, so repeated calls cost nothing.
void ShapeInSpace::Part::takeApart() {
  if (!pieces.empty()) return;
  if (shape.isRing()) {
    const Shape corners = trianglesOf(shape);
    for (std::size_t i = 0; i < corners.size(); i += 3)
      pieces.push_back({vertexAt(corners, i), vertexAt(corners, i + 1), vertexAt(corners, i + 2)});
  }
  // An area without any extent is its outline, a line of one point is that.
  if (pieces.empty() && shape.hasParts()) {
    for (std::size_t i = 1; i < shape.partEnd(0); ++i)
      pieces.push_back({vertexAt(shape, i - 1), vertexAt(shape, i)});
  }
  if (pieces.empty()) {
    for (std::size_t i = 0; i < shape.size(); ++i) pieces.push_back({vertexAt(shape, i)});
  }
  tree.build(std::span(pieces));
}

// A point counts as one edge from its only corner to itself, so the same loops serve all kinds of
// pieces. Two triangles are nearest between two edges or between an edge of one and the face of
// the other, hence the tests both ways.
double ShapeInSpace::squaredDistance(const Piece& a, const Piece& b) {
  double least = kFar;
  for (int i = 0; i < a.edges(); ++i) {
    for (int k = 0; k < b.edges(); ++k)
      least = std::min(least, betweenEdges(a.from(i), a.to(i), b.from(k), b.to(k)));
    if (b.count == 3) least = std::min(least, toFace(a.from(i), a.to(i), b.corners));
  }
  for (int k = 0; k < b.edges() && a.count == 3; ++k)
    least = std::min(least, toFace(b.from(k), b.to(k), a.corners));
  return least;
}

void ShapeInSpace::approach(Part& a, Part& b, double& squared, double enough) {
  // Swaps the two so that the tree of the larger part is searched, once for each piece of the
  // smaller one.
  if (a.shape.size() < b.shape.size()) return approach(b, a, squared, enough);
  a.takeApart(), b.takeApart();
  for (const Piece& piece : b.pieces) {
    a.tree.nearestFirst(std::span<const Piece>(a.pieces), piece.extent, squared,
                        [&](const Piece& other, double) {
                          squared = std::min(squared, squaredDistance(piece, other));
                          return squared > enough;
                        });
    if (squared <= enough) return;
  }
}

double ShapeInSpace::nearest(ShapeInSpace& other, double squared, double enough) {
  for (Part& part : parts_) {
    // `squared` falls with every nearer place, so later parts are passed over sooner.
    if (gapSquared(part.extent, other.extent_) > squared) continue;
    for (Part& near : other.parts_) {
      if (gapSquared(part.extent, near.extent) <= squared) approach(part, near, squared, enough);
      if (squared <= enough) return squared;
    }
  }
  return squared;
}

double ShapeInSpace::distanceTo(ShapeInSpace& other) { return std::sqrt(nearest(other, kFar, 0)); }

bool ShapeInSpace::isWithin(ShapeInSpace& other, double distance) {
  if (parts_.empty() || other.parts_.empty()) return false;
  // The bound starts just above the limit, so when nothing is found the result stays above it and
  // the answer is no. For a distance of 5 the limit is 25, and a place at exactly 5 still counts.
  const double enough = distance * distance;
  // Beyond the limit nothing is looked at.
  return nearest(other, std::nextafter(enough, kFar), enough) <= enough;
}

}  // namespace qiro
