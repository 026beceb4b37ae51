#include "platform/geometry/operations.h"

#include <geos_c.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <string>

#include "platform/os/files.h"

namespace qiro {
namespace {

thread_local std::string lastMessage;

void remember(const char* message, void*) { lastMessage = message; }

// One engine a thread, for as long as the thread lives.
GEOSContextHandle_t engine() {
  struct Engine {
    GEOSContextHandle_t handle = GEOS_init_r();
    Engine() { GEOSContext_setErrorMessageHandler_r(handle, remember, nullptr); }
    ~Engine() { GEOS_finish_r(handle); }
  };
  thread_local const Engine instance;
  return instance.handle;
}

[[noreturn]] void fail() {
  const std::string reason = lastMessage.empty() ? "no reason given" : lastMessage;
  throw Failure{E_FAIL, L"The geometry operation failed: " + fromUtf8(reason)};
}

struct Destroy {
  void operator()(GEOSGeometry* geometry) const { GEOSGeom_destroy_r(engine(), geometry); }
};
using Geometry = std::unique_ptr<GEOSGeometry, Destroy>;

Geometry made(GEOSGeometry* geometry) {
  if (!geometry) fail();
  return Geometry(geometry);
}

bool answer(char result) {
  if (result == 2) fail();
  return result == 1;
}

GEOSCoordSequence* sequence(const Shape& shape, std::size_t from, std::size_t to, bool close) {
  const bool open = close && !(shape.xy[from] == shape.xy[to - 1]);
  const auto count = static_cast<unsigned>(to - from + open);
  GEOSCoordSequence* result = nullptr;
  if (!shape.hasZ && !open) {
    result = GEOSCoordSeq_copyFromBuffer_r(engine(), &shape.xy[from].X, count, 0, 0);
  } else {
    std::vector<double> values;
    values.reserve(count * 3);
    for (std::size_t k = 0; k < count; ++k) {
      const std::size_t i = from + k < to ? from + k : from;
      values.insert(values.end(), {shape.xy[i].X, shape.xy[i].Y});
      if (shape.hasZ) values.push_back(shape.z[i]);
    }
    result = GEOSCoordSeq_copyFromBuffer_r(engine(), values.data(), count, shape.hasZ, 0);
  }
  if (!result) fail();
  return result;
}

// The members as the engine takes them over: it frees them, also when it fails.
std::vector<GEOSGeometry*> released(std::vector<Geometry>& members) {
  std::vector<GEOSGeometry*> result;
  result.reserve(members.size());
  for (Geometry& member : members) result.push_back(member.release());
  return result;
}

Geometry collected(int type, std::vector<Geometry>& members) {
  std::vector<GEOSGeometry*> all = released(members);
  return made(GEOSGeom_createCollection_r(engine(), type, all.data(), static_cast<unsigned>(all.size())));
}

std::wstring placeText(WKSPoint at) {
  const auto text = [](double value) {
    char digits[32];
    return fromUtf8({digits, std::to_chars(digits, std::end(digits), value).ptr});
  };
  return L"(" + text(at.X) + L", " + text(at.Y) + L")";
}

Geometry ringOf(const Shape& shape, std::size_t part) {
  const std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
  if (from == to) throw Failure{E_FAIL, L"A ring of the polygon has no points."};
  if (to - from - (shape.xy[from] == shape.xy[to - 1]) < 3) {
    throw Failure{E_FAIL,
                  L"The polygon's ring at " + placeText(shape.xy[from]) + L" has fewer than three corners."};
  }
  return made(GEOSGeom_createLinearRing_r(engine(), sequence(shape, from, to, true)));
}

Geometry toGeos(const Shape& shape) {
  std::vector<Geometry> members;
  switch (shape.type) {
    case qiroGeometryPoint:
      if (shape.isEmpty()) return made(GEOSGeom_createEmptyPoint_r(engine()));
      return made(GEOSGeom_createPoint_r(engine(), sequence(shape, 0, 1, false)));
    case qiroGeometryMultipoint:
      for (std::size_t i = 0; i < shape.size(); ++i) {
        members.push_back(made(GEOSGeom_createPoint_r(engine(), sequence(shape, i, i + 1, false))));
      }
      return collected(GEOS_MULTIPOINT, members);
    case qiroGeometryPolyline:
    case qiroGeometryPath:
      for (std::size_t part = 0; part < shape.parts.size(); ++part) {
        const std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
        if (to - from < 2) continue;
        members.push_back(made(GEOSGeom_createLineString_r(engine(), sequence(shape, from, to, false))));
      }
      return collected(GEOS_MULTILINESTRING, members);
    case qiroGeometryPolygon:
    case qiroGeometryRing:
      for (std::size_t part = 0; part < shape.parts.size();) {
        Geometry outer = ringOf(shape, part++);
        std::vector<Geometry> holes;
        while (part < shape.parts.size() && shape.parts[part].hole) holes.push_back(ringOf(shape, part++));
        std::vector<GEOSGeometry*> inner = released(holes);
        members.push_back(made(GEOSGeom_createPolygon_r(engine(), outer.release(), inner.data(),
                                                        static_cast<unsigned>(inner.size()))));
      }
      return collected(GEOS_MULTIPOLYGON, members);
    default:
      throw Failure{E_FAIL, L"This kind of geometry takes no part in geometry operations."};
  }
}

WKSPoint xyOf(const Geometry& point) {
  WKSPoint at{kNoValue, kNoValue};
  if (GEOSisEmpty_r(engine(), point.get()) == 1) return at;
  GEOSGeomGetX_r(engine(), point.get(), &at.X);
  GEOSGeomGetY_r(engine(), point.get(), &at.Y);
  return at;
}

// For operations whose results would be wrong for a polygon that is not valid.
Geometry toValidGeos(const Shape& shape) {
  Geometry geometry = toGeos(shape);
  if (shape.dimension() < 2) return geometry;
  char* reason = nullptr;
  GEOSGeometry* place = nullptr;
  const char valid = GEOSisValidDetail_r(engine(), geometry.get(), 0, &reason, &place);
  const Geometry where(place);
  const std::wstring why = fromUtf8(reason ? reason : "");
  GEOSFree_r(engine(), reason);
  if (answer(valid)) return geometry;
  throw Failure{E_FAIL, L"The polygon is not valid: " + why + L" at " +
                            (where ? placeText(xyOf(where)) : std::wstring(L"an unknown place")) + L"."};
}

void appendRun(const GEOSGeometry* geometry, Shape& shape) {
  const GEOSCoordSequence* const run = GEOSGeom_getCoordSeq_r(engine(), geometry);
  unsigned count = 0;
  if (!run || !GEOSCoordSeq_getSize_r(engine(), run, &count)) fail();
  const std::size_t at = shape.size();
  shape.xy.resize(at + count);
  if (!shape.hasZ) {
    if (count) GEOSCoordSeq_copyToBuffer_r(engine(), run, &shape.xy[at].X, 0, 0);
    return;
  }
  shape.z.resize(at + count);
  std::vector<double> values(std::size_t{count} * 3);
  if (count) GEOSCoordSeq_copyToBuffer_r(engine(), run, values.data(), 1, 0);
  for (std::size_t i = 0; i < count; ++i) {
    shape.xy[at + i] = {values[i * 3], values[i * 3 + 1]};
    shape.z[at + i] = values[i * 3 + 2];
  }
}

// Takes what has the shape's own dimension out of a result.
void collect(const GEOSGeometry* geometry, Shape& shape) {
  const int type = GEOSGeomTypeId_r(engine(), geometry);
  if (GEOSisEmpty_r(engine(), geometry) == 1) return;
  if (type >= GEOS_MULTIPOINT) {
    const int count = GEOSGetNumGeometries_r(engine(), geometry);
    for (int i = 0; i < count; ++i) collect(GEOSGetGeometryN_r(engine(), geometry, i), shape);
  } else if (type == GEOS_POINT && shape.dimension() == 0) {
    appendRun(geometry, shape);
  } else if ((type == GEOS_LINESTRING || type == GEOS_LINEARRING) && shape.dimension() == 1) {
    shape.beginPart();
    appendRun(geometry, shape);
  } else if (type == GEOS_POLYGON && shape.dimension() == 2) {
    shape.beginPart();
    appendRun(GEOSGetExteriorRing_r(engine(), geometry), shape);
    const int holes = GEOSGetNumInteriorRings_r(engine(), geometry);
    for (int i = 0; i < holes; ++i) {
      shape.beginPart(true);
      appendRun(GEOSGetInteriorRingN_r(engine(), geometry, i), shape);
    }
  }
}

qiroGeometryType typeOfDimension(int dimension) {
  return dimension == 0   ? qiroGeometryMultipoint
         : dimension == 1 ? qiroGeometryPolyline
                          : qiroGeometryPolygon;
}

Shape fromGeos(const Geometry& geometry, int dimension, bool hasZ) {
  Shape shape(typeOfDimension(dimension));
  shape.hasZ = hasZ && GEOSHasZ_r(engine(), geometry.get()) == 1;
  collect(geometry.get(), shape);
  return shape;
}

using BinaryTest = char (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*);

BinaryTest testOf(Relation relation) {
  constexpr BinaryTest tests[] = {GEOSIntersects_r, GEOSTouches_r,  GEOSCrosses_r, GEOSOverlaps_r,
                                  GEOSWithin_r,     GEOSContains_r, GEOSEquals_r,  GEOSDisjoint_r,
                                  GEOSCovers_r,     GEOSCoveredBy_r};
  return tests[static_cast<std::size_t>(relation)];
}

}  // namespace

bool related(const Shape& a, const Shape& b, Relation relation) {
  if (a.isEmpty() || b.isEmpty()) return relation == Relation::disjoint;
  return answer(testOf(relation)(engine(), toGeos(a).get(), toGeos(b).get()));
}

bool relatedByPattern(const Shape& a, const Shape& b, const std::string& pattern) {
  return answer(GEOSRelatePattern_r(engine(), toGeos(a).get(), toGeos(b).get(), pattern.c_str()));
}

struct PreparedShape::Impl {
  Geometry geometry;
  const GEOSPreparedGeometry* prepared = nullptr;
  ~Impl() { GEOSPreparedGeom_destroy_r(engine(), prepared); }
};

PreparedShape::PreparedShape(const Shape& shape) : impl_(std::make_unique<Impl>()) {
  impl_->geometry = toGeos(shape);
  impl_->prepared = GEOSPrepare_r(engine(), impl_->geometry.get());
  if (!impl_->prepared) fail();
}

PreparedShape::~PreparedShape() = default;

bool PreparedShape::related(const Shape& other, Relation relation) const {
  using Test = char (*)(GEOSContextHandle_t, const GEOSPreparedGeometry*, const GEOSGeometry*);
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
  if (other.isEmpty()) return relation == Relation::disjoint;
  const Geometry tested = toGeos(other);
  const Test test = tests[static_cast<std::size_t>(relation)];
  return answer(test ? test(engine(), impl_->prepared, tested.get())
                     : testOf(relation)(engine(), impl_->geometry.get(), tested.get()));
}

double distanceBetween(const Shape& a, const Shape& b, WKSPoint* nearestOnA, WKSPoint* nearestOnB) {
  if (a.isEmpty() || b.isEmpty()) return -1;
  const Geometry first = toGeos(a), second = toGeos(b);
  double distance = 0;
  if (!GEOSDistance_r(engine(), first.get(), second.get(), &distance)) fail();
  if (nearestOnA || nearestOnB) {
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

Shape buffered(const Shape& shape, double distance) {
  return fromGeos(made(GEOSBuffer_r(engine(), toGeos(shape).get(), distance, 16)), 2, false);
}

Shape bufferedSharp(const Shape& shape, double distance, double limit) {
  return fromGeos(made(GEOSBufferWithStyle_r(engine(), toGeos(shape).get(), distance, 16, GEOSBUF_CAP_ROUND,
                                             GEOSBUF_JOIN_MITRE, limit)),
                  2, false);
}

Shape intersectionOf(const Shape& a, const Shape& b, int dimension) {
  if (dimension < 0) dimension = std::min(a.dimension(), b.dimension());
  const bool z = a.hasZ || b.hasZ;
  if (a.isEmpty() || b.isEmpty()) return Shape(typeOfDimension(dimension));
  const Geometry shared = made(GEOSIntersection_r(engine(), toValidGeos(a).get(), toValidGeos(b).get()));
  return fromGeos(shared, dimension, z);
}

Shape unionOf(const Shape& a, const Shape& b) { return unionOfAll({a, b}); }

Shape unionOfAll(const std::vector<Shape>& shapes) {
  std::vector<Geometry> members;
  int dimension = 0;
  bool z = false;
  for (const Shape& shape : shapes) {
    members.push_back(toValidGeos(shape));
    dimension = std::max(dimension, shape.dimension());
    z = z || shape.hasZ;
  }
  return fromGeos(made(GEOSUnaryUnion_r(engine(), collected(GEOS_GEOMETRYCOLLECTION, members).get())),
                  dimension, z);
}

Shape differenceOf(const Shape& a, const Shape& b) {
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
  return fromGeos(hull, type == GEOS_POINT ? 0 : type == GEOS_LINESTRING ? 1 : 2, shape.hasZ);
}

std::array<WKSPoint, 4> clusterRectangle(const std::vector<WKSPoint>& points) {
  Shape cloud(qiroGeometryMultipoint);
  cloud.xy = points;
  std::array<WKSPoint, 4> corners;
  corners.fill(points.empty() ? WKSPoint{kNoValue, kNoValue} : points.front());
  if (points.size() < 2) return corners;
  const Geometry rectangle = made(GEOSMinimumRotatedRectangle_r(engine(), toGeos(cloud).get()));
  // Points on one line have no area around them: their rectangle is that line, there and back.
  const int dimension = GEOSGeom_getDimensions_r(engine(), rectangle.get());
  const Shape outline = fromGeos(rectangle, dimension, false);
  if (dimension == 2 && outline.size() >= 4) std::copy_n(outline.xy.begin(), 4, corners.begin());
  if (dimension == 1)
    corners = {outline.xy.front(), outline.xy.back(), outline.xy.back(), outline.xy.front()};
  return corners;
}

std::vector<WKSPoint> triangulated(const Shape& polygon) {
  std::vector<WKSPoint> corners;
  if (polygon.isEmpty()) return corners;
  const Shape triangles =
      fromGeos(made(GEOSConstrainedDelaunayTriangulation_r(engine(), toValidGeos(polygon).get())), 2, false);
  corners.reserve(triangles.parts.size() * 3);
  for (const Shape::Part& part : triangles.parts) {
    for (std::size_t i = 0; i < 3; ++i) corners.push_back(triangles.xy[part.start + i]);
  }
  return corners;
}

Shape boundaryOf(const Shape& shape) {
  return fromGeos(made(GEOSBoundary_r(engine(), toGeos(shape).get())), shape.dimension() - 1, shape.hasZ);
}

bool isValidShape(const Shape& shape, std::wstring* reason) {
  if (shape.isEmpty() || shape.dimension() < 1) return true;
  try {
    const Geometry geometry = toGeos(shape);
    if (answer(GEOSisValid_r(engine(), geometry.get()))) return true;
    if (reason) {
      char* const text = GEOSisValidReason_r(engine(), geometry.get());
      *reason = fromUtf8(text ? text : "");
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
    if (!shape.parts[part].hole) dropped = false;
    if (dropped) continue;  // the holes of a ring that is gone
    const std::size_t before = result.size();
    result.beginPart(shape.parts[part].hole);
    for (std::size_t i = from; i < to; ++i) {
      if (i == from || !(shape.xy[i] == shape.xy[i - 1])) result.append(shape, i);
    }
    const std::size_t least = shape.isRing() ? 4 : 2;
    const bool closed = !shape.isRing() || result.size() == before || result.xy[before] == result.xy.back();
    if (!closed) result.append(result, before);
    if (result.size() - before < least) {
      dropped = !shape.parts[part].hole;
      result.parts.pop_back();
      result.xy.resize(before);
      result.setAware(shape.hasZ, shape.hasM, shape.hasIds);
    }
  }
  return result;
}

}  // namespace

Shape simplified(const Shape& shape) {
  if (shape.type == qiroGeometryMultipoint) {
    Shape unique(shape.type);
    unique.setAware(shape.hasZ, shape.hasM, shape.hasIds);
    std::vector<std::size_t> order(shape.size());
    for (std::size_t i = 0; i < order.size(); ++i) order[i] = i;
    const auto before = [&](std::size_t a, std::size_t b) {
      const WKSPoint &p = shape.xy[a], &q = shape.xy[b];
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
  if (!isValidShape(clean)) {
    clean = fromGeos(made(GEOSMakeValid_r(engine(), toGeos(clean).get())), 2, shape.hasZ);
    clean.setAware(shape.hasZ, shape.hasM, shape.hasIds);
  }
  orientRings(clean);
  return clean;
}

Shape generalized(const Shape& shape, double maximumOffset) {
  if (!shape.hasParts()) return shape;
  Shape result = fromGeos(made(GEOSTopologyPreserveSimplify_r(engine(), toGeos(shape).get(), maximumOffset)),
                          shape.dimension(), shape.hasZ);
  result.type = shape.type;
  return result;
}

Shape densified(const Shape& shape, double maximumLength) {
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

WKSPoint centroidOf(const Shape& shape) {
  return xyOf(made(GEOSGetCentroid_r(engine(), toGeos(shape).get())));
}
WKSPoint labelPointOf(const Shape& shape) {
  return xyOf(made(GEOSPointOnSurface_r(engine(), toGeos(shape).get())));
}

}  // namespace qiro
