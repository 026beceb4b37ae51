/*
 * Compares, combines and repairs shapes, mostly by way of GEOS. A shape is turned into a geometry,
 * a GEOS function works on it with the handle from engine(), and fromGeos reads the result back as
 * a shape of a stated dimension. Relations and distances take shapes as they are, while
 * intersections, unions and differences take them through toValidGeos. PreparedShape keeps one
 * converted geometry for many tests. Removing repeated points and densifying work on the
 * coordinates directly.
 */
#include "platform/geometry/operations.h"

#include <geos_c.h>

#include <algorithm>
#include <cstdlib>
#include <span>
#include <string>

#include "platform/geometry/geosshapes.h"
#include "platform/os/files.h"

namespace qiro {

using namespace geos;

namespace {

using BinaryTest = char (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*);

// The value of a Relation is the index into this table, so its order must follow the enumeration.
// The table in PreparedShape::related has the same order, and a new relation needs a place in
// both.
BinaryTest testOf(Relation relation) {
  constexpr BinaryTest tests[] = {GEOSIntersects_r, GEOSTouches_r,  GEOSCrosses_r, GEOSOverlaps_r,
                                  GEOSWithin_r,     GEOSContains_r, GEOSEquals_r,  GEOSDisjoint_r,
                                  GEOSCovers_r,     GEOSCoveredBy_r};
  return tests[static_cast<std::size_t>(relation)];
}

// Of which one is empty, or both.
bool relatedWhenEmpty(const Shape& a, const Shape& b, Relation relation) {
  return relation == Relation::disjoint || (relation == Relation::equals && a.isEmpty() && b.isEmpty());
}

}  // namespace

bool related(const Shape& a, const Shape& b, Relation relation) {
  if (a.isEmpty() || b.isEmpty()) return relatedWhenEmpty(a, b, relation);
  // GEOS tests give 0, 1, or 2 for an exception. Converted to bool directly, a 2 would pass for
  // true.
  return answer(testOf(relation)(engine(), toGeos(a).get(), toGeos(b).get()));
}

bool relatedByPattern(const Shape& a, const Shape& b, const std::string& pattern) {
  return answer(GEOSRelatePattern_r(engine(), toGeos(a).get(), toGeos(b).get(), pattern.c_str()));
}

// The prepared geometry refers to `geometry` and does not own it. The body of the destructor runs
// before the members go, so the two are released in the order that GEOS needs.
struct PreparedShape::Impl {
  Geometry geometry;
  const GEOSPreparedGeometry* prepared = nullptr;
  std::size_t points = 0;
  ~Impl() { GEOSPreparedGeom_destroy_r(engine(), prepared); }
};

PreparedShape::PreparedShape(const Shape& shape) : impl_(std::make_unique<Impl>()) {
  impl_->geometry = toGeos(shape);
  impl_->prepared = GEOSPrepare_r(engine(), impl_->geometry.get());
  if (!impl_->prepared) fail();
  impl_->points = shape.size();
}

// Defined here because the unique_ptr needs the complete Impl to delete it.
PreparedShape::~PreparedShape() = default;

bool PreparedShape::related(const Shape& other, Relation relation) const {
  using Test = char (*)(GEOSContextHandle_t, const GEOSPreparedGeometry*, const GEOSGeometry*);
  // The null stands at the place of Relation::equals, which has no prepared test here; the return
  // below then compares the plain geometries through testOf.
  constexpr Test tests[] = {GEOSPreparedIntersects_r,
                            GEOSPreparedTouches_r,
                            GEOSPreparedCrosses_r,
                            GEOSPreparedOverlaps_r,
                            GEOSPreparedWithin_r,
                            GEOSPreparedContains_r,
                            nullptr,
                            GEOSPreparedDisjoint_r,
                            GEOSPreparedCovers_r,
                            GEOSPreparedCoveredBy_r};
  // The same rule as relatedWhenEmpty, told from the count of points because the shape itself is
  // not kept.
  if (other.isEmpty() || impl_->points == 0)
    return relation == Relation::disjoint ||
           (relation == Relation::equals && other.isEmpty() && impl_->points == 0);
  const Geometry tested = toGeos(other);
  const Test test = tests[static_cast<std::size_t>(relation)];
  return answer(test ? test(engine(), impl_->prepared, tested.get())
                     : testOf(relation)(engine(), impl_->geometry.get(), tested.get()));
}

bool PreparedShape::relatedByPattern(const Shape& other, const std::string& pattern) const {
  return answer(GEOSRelatePattern_r(engine(), impl_->geometry.get(), toGeos(other).get(), pattern.c_str()));
}

// GEOS compares all segments with each other here, until a pair is near enough. Its way to the distance finds
// segments in trees, which pays when both have many.
bool PreparedShape::isWithin(const Shape& other, double distance) const {
  constexpr std::size_t many = 50;  // points, measured
  if (other.isEmpty()) return false;
  const Geometry tested = toGeos(other);
  // The smaller of the two decides: one point against 10,000 has a minimum of 1 and takes the
  // first way, while 50 against 50 takes the second.
  if (std::min(impl_->points, other.size()) < many)
    return answer(GEOSPreparedDistanceWithin_r(engine(), impl_->prepared, tested.get(), distance));
  double nearest = 0;
  if (!GEOSPreparedDistance_r(engine(), impl_->prepared, tested.get(), &nearest)) fail();
  return nearest <= distance;
}

double distanceBetween(const Shape& a, const Shape& b, WKSPoint* nearestOnA, WKSPoint* nearestOnB) {
  // An empty shape gives -1, which is below any limit, so callers must look for it before they
  // compare. The nearest places are not written then.
  if (a.isEmpty() || b.isEmpty()) return -1;
  const Geometry first = toGeos(a), second = toGeos(b);
  double distance = 0;
  if (!GEOSDistance_r(engine(), first.get(), second.get(), &distance)) fail();
  if (nearestOnA || nearestOnB) {
    // The sequence belongs to the caller and has two points, the first on `a` and the second on
    // `b`.
    GEOSCoordSequence* const points = GEOSNearestPoints_r(engine(), first.get(), second.get());
    if (!points) fail();
    WKSPoint near[2];
    for (unsigned i = 0; i < 2; ++i) GEOSCoordSeq_getXY_r(engine(), points, i, &near[i].X, &near[i].Y);
    GEOSCoordSeq_destroy_r(engine(), points);
    if (nearestOnA) *nearestOnA = near[0];
    if (nearestOnB) *nearestOnB = near[1];
  }
  return distance;
}

Shape bufferedSharp(const Shape& shape, double distance, double limit) {
  // The 16 is the number of segments in a quarter circle, which shapes the round caps. Corners are
  // mitred instead, as far as `limit` lets them reach. The result has no heights.
  return fromGeos(made(GEOSBufferWithStyle_r(engine(), toGeos(shape).get(), distance, 16, GEOSBUF_CAP_ROUND,
                                             GEOSBUF_JOIN_MITRE, limit)),
                  2, false);
}

Shape intersectionOf(const Shape& a, const Shape& b, int dimension) {
  // A negative dimension asks for the lesser of both: a line and a polygon share lines. It is
  // settled before the test for empty shapes, so that an empty answer has the right type too.
  if (dimension < 0) dimension = std::min(a.dimension(), b.dimension());
  const bool z = a.hasZ || b.hasZ;
  if (a.isEmpty() || b.isEmpty()) return Shape(typeOfDimension(dimension));
  const Geometry shared = made(GEOSIntersection_r(engine(), toValidGeos(a).get(), toValidGeos(b).get()));
  return fromGeos(shared, dimension, z);
}

Shape clippedTo(const WKSEnvelope& box, const Shape& shape) {
  return fromGeos(
      made(GEOSClipByRect_r(engine(), toGeos(shape).get(), box.XMin, box.YMin, box.XMax, box.YMax)),
      shape.dimension(), false);
}

Shape unionOf(const Shape& a, const Shape& b) { return unionOfAll({a, b}); }

namespace {

// Neighbours first, two by two. The engine's own way for many leaves holes without any width.
Geometry united(std::span<Geometry> members) {
  // `members` must not be empty, or the halving would never end; unionOfAll comes here with two or
  // more. A single member is moved out, so the caller's geometries are used up.
  if (members.size() == 1) return std::move(members.front());
  // Five members split into 2 and 3, and the 3 into 1 and 2. Large geometries thus meet only near
  // the end, not at each step as when adding one by one.
  const std::size_t half = members.size() / 2;
  const Geometry a = united(members.first(half)), b = united(members.subspan(half));
  return made(GEOSUnion_r(engine(), a.get(), b.get()));
}

}  // namespace

Shape unionOfAll(const std::vector<Shape>& shapes) {
  int dimension = 0;
  bool z = false;
  std::vector<const Shape*> order;
  for (const Shape& shape : shapes) {
    // Empty shapes count for the dimension though they are not united: nothing but empty polygons
    // gives an empty polygon.
    dimension = std::max(dimension, shape.dimension());
    z = z || shape.hasZ;
    if (!shape.isEmpty()) order.push_back(&shape);
  }
  if (order.empty()) return Shape(typeOfDimension(dimension));
  // united() pairs what stands side by side in the list, so sorting by the western edge lets
  // shapes that are likely to touch meet early.
  std::ranges::sort(order, {}, [](const Shape* shape) { return shape->extent().XMin; });
  const bool areAlike = std::ranges::all_of(
      order, [&](const Shape* shape) { return shape->dimension() == order.front()->dimension(); });
  std::vector<Geometry> members;
  for (const Shape* const shape : order) members.push_back(toValidGeos(*shape));
  // One alone may still cover itself, and different kinds go together in that way alone.
  if (areAlike && members.size() > 1) return fromGeos(united(members), dimension, z);
  return fromGeos(made(GEOSUnaryUnion_r(engine(), collected(GEOS_GEOMETRYCOLLECTION, members).get())),
                  dimension, z);
}

Shape differenceOf(const Shape& a, const Shape& b) {
  // With nothing to take away, `a` comes back untouched, with its measures and ids and without
  // passing through toValidGeos.
  if (a.isEmpty() || b.isEmpty()) return a;
  return fromGeos(made(GEOSDifference_r(engine(), toValidGeos(a).get(), toValidGeos(b).get())), a.dimension(),
                  a.hasZ);
}

Shape symmetricDifferenceOf(const Shape& a, const Shape& b) {
  return fromGeos(made(GEOSSymDifference_r(engine(), toValidGeos(a).get(), toValidGeos(b).get())),
                  std::max(a.dimension(), b.dimension()), a.hasZ || b.hasZ);
}

Shape convexHull(const Shape& shape) {
  const Geometry hull = made(GEOSConvexHull_r(engine(), toGeos(shape).get()));
  const int type = GEOSGeomTypeId_r(engine(), hull.get());
  // The hull of one place is a point, and that of places on one line is a line; the dimension
  // follows what came out.
  return fromGeos(hull, type == GEOS_POINT ? 0 : type == GEOS_LINESTRING ? 1 : 2, shape.hasZ);
}

std::array<WKSPoint, 4> clusterRectangle(const std::vector<WKSPoint>& points) {
  Shape cloud(qiroGeometryMultipoint);
  std::array<WKSPoint, 4> corners;
  // This answer stays for fewer than two points, and also when all points are the same place and
  // the rectangle has no extent.
  corners.fill(points.empty() ? WKSPoint{kNoValue, kNoValue} : points.front());
  if (points.size() < 2) return corners;
  // Seen from one of them: the engine turns around the origin, and far from it loses millimetres.
  for (const WKSPoint& point : points) cloud.xy.push_back(point - points.front());
  const Geometry rectangle = made(GEOSMinimumRotatedRectangle_r(engine(), toGeos(cloud).get()));
  // Points on one line have no area around them: their rectangle is that line, there and back.
  const int dimension = GEOSGeom_getDimensions_r(engine(), rectangle.get());
  Shape outline = fromGeos(rectangle, dimension, false);
  for (WKSPoint& point : outline.xy) point = point + points.front();
  // The ring of a rectangle repeats its first corner at the end, so the first four vertices are
  // the corners.
  if (dimension == 2 && outline.size() >= 4) std::copy_n(outline.xy.begin(), 4, corners.begin());
  if (dimension == 1)
    corners = {outline.xy.front(), outline.xy.back(), outline.xy.back(), outline.xy.front()};
  return corners;
}

Shape triangulated(const Shape& polygon) {
  Shape corners(qiroGeometryMultipoint);
  corners.hasZ = polygon.hasZ;
  if (polygon.isEmpty()) return corners;
  const Shape triangles = fromGeos(
      made(GEOSConstrainedDelaunayTriangulation_r(engine(), toValidGeos(polygon).get())), 2, polygon.hasZ);
  // A triangle comes back as a closed ring of four points. Without the repeated last one, every
  // three points of the result are one triangle.
  for (const Shape::Part& part : triangles.parts) corners.append(triangles, part.start, part.start + 3);
  return corners;
}

Shape boundaryOf(const Shape& shape) {
  // The boundary is one dimension lower: polygons give their rings as lines, and lines give their
  // end points.
  return fromGeos(made(GEOSBoundary_r(engine(), toGeos(shape).get())), shape.dimension() - 1, shape.hasZ);
}

bool isValidShape(const Shape& shape, std::wstring* reason) {
  if (shape.isEmpty() || shape.dimension() < 1) return true;
  // A shape that toGeos refuses throws a Failure. That counts as not valid, with the words of the
  // failure as the reason.
  try {
    const Geometry geometry = toGeos(shape);
    if (answer(GEOSisValid_r(engine(), geometry.get()))) return true;
    if (reason) {
      char* const text = GEOSisValidReason_r(engine(), geometry.get());
      *reason = fromUtf8(text ? text : "");
      // The text was allocated by GEOS and must be released by it as well.
      GEOSFree_r(engine(), text);
    }
  } catch (const Failure& error) {
    if (reason) *reason = error.words;
  }
  return false;
}

namespace {

// Without points that repeat their neighbour, and without parts that are left too short.
Shape withoutRepeated(const Shape& shape) {
  Shape result(shape.type);
  result.setAware(shape.hasZ, shape.hasM, shape.hasIds);
  bool dropped = false;
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    const std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
    // Holes follow their outer ring, so each outer ring begins anew and `dropped` holds for the
    // holes up to the next one.
    if (!shape.parts[part].hole) dropped = false;
    if (dropped) continue;  // the holes of a ring that is gone
    const std::size_t before = result.size();
    result.beginPart(shape.parts[part].hole);
    for (std::size_t i = from; i < to; ++i) {
      // The first vertex of a part is kept without a look at the one before, which belongs to
      // another part. Places that return later in the part stay.
      if (i == from || !(shape.xy[i] == shape.xy[i - 1])) result.append(shape, i);
    }
    // A closed triangle takes four points, a line two.
    const std::size_t least = shape.isRing() ? 4 : 2;
    // A part that got no points counts as closed, since there is no first vertex to read or
    // repeat.
    const bool closed = !shape.isRing() || result.size() == before || result.xy[before] == result.xy.back();
    if (!closed) result.append(result, before);
    // The ring A B B A is left as A B A, three points, and goes, and its holes with it. A hole
    // that is too short goes alone.
    if (result.size() - before < least) {
      dropped = !shape.parts[part].hole;
      result.parts.pop_back();
      result.xy.resize(before);
      // Brings heights, measures and ids back to the length of the shortened xy; otherwise the
      // next part would be out of step with them.
      result.setAware(shape.hasZ, shape.hasM, shape.hasIds);
    }
  }
  return result;
}

// What several parts or loops cover stays covered, once.
Geometry madeValid(const Geometry& polygon) {
  const std::unique_ptr<GEOSMakeValidParams, void (*)(GEOSMakeValidParams*)> rules(
      GEOSMakeValidParams_create_r(engine()),
      [](GEOSMakeValidParams* made) { GEOSMakeValidParams_destroy_r(engine(), made); });
  if (!rules) fail();
  GEOSMakeValidParams_setMethod_r(engine(), rules.get(), GEOS_MAKE_VALID_STRUCTURE);
  // Rings that collapse to a line or a point are left out, so that only areas come back.
  GEOSMakeValidParams_setKeepCollapsed_r(engine(), rules.get(), 0);
  return made(GEOSMakeValidWithParams_r(engine(), polygon.get(), rules.get()));
}

}  // namespace

// Multipoints lose repeated places, lines lose repeated neighbours, and polygons also get their
// rings arranged, repaired and oriented. Single points come back as they are.
Shape simplified(const Shape& shape) {
  if (shape.type == qiroGeometryMultipoint) {
    Shape unique(shape.type);
    unique.setAware(shape.hasZ, shape.hasM, shape.hasIds);
    std::vector<std::size_t> order(shape.size());
    for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
    const auto before = [&](std::size_t a, std::size_t b) {
      const WKSPoint &p = shape.xy[a], &q = shape.xy[b];
      // The index breaks ties, so of equal places the earliest is kept. For (5,5), (1,1), (5,5)
      // the order is 1, 0, 2; the last is dropped and the others keep their original sequence.
      return p.X != q.X ? p.X < q.X : p.Y != q.Y ? p.Y < q.Y : a < b;
    };
    std::sort(order.begin(), order.end(), before);
    std::vector<bool> keep(shape.size(), true);
    for (std::size_t i = 1; i < order.size(); ++i)
      keep[order[i]] = !(shape.xy[order[i]] == shape.xy[order[i - 1]]);
    for (std::size_t i = 0; i < shape.size(); ++i) {
      if (keep[i]) unique.append(shape, i);
    }
    return unique;
  }
  if (!shape.hasParts() || shape.isEmpty()) return shape;
  Shape clean = withoutRepeated(shape);
  if (clean.type != qiroGeometryPolygon || clean.isEmpty()) return clean;
  arrangeRings(clean);
  // Only invalid polygons are rebuilt, because that makes new vertices. fromGeos is told of
  // heights alone, so setAware declares measures and ids again afterwards.
  if (!isValidShape(clean)) {
    clean = fromGeos(madeValid(toGeos(clean)), 2, shape.hasZ);
    clean.setAware(shape.hasZ, shape.hasM, shape.hasIds);
  }
  // Comes last, since the repair may have made other rings.
  orientRings(clean);
  return clean;
}

Shape generalized(const Shape& shape, double maximumOffset) {
  if (!shape.hasParts()) return shape;
  Shape result = fromGeos(made(GEOSTopologyPreserveSimplify_r(engine(), toGeos(shape).get(), maximumOffset)),
                          shape.dimension(), shape.hasZ);
  // The dimension alone does not tell a path or a ring from other types, so the type is put back.
  result.type = shape.type;
  return result;
}

Shape densified(const Shape& shape, double maximumLength) {
  // Written as a negation so that a length that is not a number is refused too. A length of 0
  // would ask for endless steps.
  if (!shape.hasParts() || !(maximumLength > 0)) return shape;
  Shape result(shape.type);
  result.setAware(shape.hasZ, shape.hasM, shape.hasIds);
  const auto between = [](const std::vector<double>& values, std::size_t i, double ratio) {
    return values.empty() ? kNoValue : values[i] + (values[i + 1] - values[i]) * ratio;
  };
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    result.beginPart(shape.parts[part].hole);
    for (std::size_t i = shape.parts[part].start; i < shape.partEnd(part); ++i) {
      result.append(shape, i);
      if (i + 1 == shape.partEnd(part)) break;
      const WKSPoint a = shape.xy[i], b = shape.xy[i + 1];
      // Rounding up keeps the pieces within the limit: 10 at most 4 long gives ceil(2.5) = 3
      // pieces and two new points, at 1/3 and 2/3. Repeated vertices give 0 steps and no new
      // point.
      const double steps = std::ceil(std::hypot(b.X - a.X, b.Y - a.Y) / maximumLength);
      for (double step = 1; step < steps; ++step) {
        const double ratio = step / steps;
        result.add({a.X + (b.X - a.X) * ratio, a.Y + (b.Y - a.Y) * ratio}, between(shape.z, i, ratio),
                   between(shape.m, i, ratio));
      }
    }
  }
  return result;
}

// The centre of mass may lie outside the shape, as with a horseshoe; labelPointOf gives a place on
// the shape itself.
WKSPoint centroidOf(const Shape& shape) {
  return xyOf(made(GEOSGetCentroid_r(engine(), toGeos(shape).get())));
}
WKSPoint labelPointOf(const Shape& shape) {
  return xyOf(made(GEOSPointOnSurface_r(engine(), toGeos(shape).get())));
}

}  // namespace qiro
