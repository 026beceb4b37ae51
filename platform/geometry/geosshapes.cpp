/*
 * Turns shapes into GEOS geometries and picks shapes out of GEOS results. On the way in, vertices
 * are copied into coordinate sequences, built into points, lines or polygons, and gathered into
 * one collection; on the way out, a result is walked recursively and the members of the wanted
 * dimension are appended to a shape. Calls go through the current thread's engine, whose error
 * handler stores its last message for the Failure that is thrown when a call yields nothing.
 * Geometries are owned by smart pointers until a GEOS constructor takes them over. M values and
 * ids do not make the trip.
 */
#include "platform/geometry/geosshapes.h"

#include <geos_c.h>

#include <charconv>
#include <string>

#include "platform/os/files.h"

namespace qiro::geos {
namespace {

// Not cleared between calls, so it belongs to a failure only when read right after it.
thread_local std::string lastMessage;

void remember(const char* message, void*) { lastMessage = message; }

// Copies the vertices from `from` up to but without `to`, which must not be an empty range when
// closing. With `close`, an open ring gets its first vertex again at the end: 4 to 7 gives four
// vertices, 4, 5, 6 and 4.
GEOSCoordSequence* sequence(const Shape& shape, std::size_t from, std::size_t to, bool close) {
  const bool open = close && !(shape.xy[from] == shape.xy[to - 1]);
  const auto count = static_cast<unsigned>(to - from + open);
  GEOSCoordSequence* result = nullptr;
  // Without z the points can be copied as one block, which relies on WKSPoint being just X and Y
  // side by side. Z lives in an array of its own and has to be interleaved first.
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
  // With the room reserved, push_back cannot throw and lose a geometry that was just released.
  result.reserve(members.size());
  for (Geometry& member : members) result.push_back(member.release());
  return result;
}

std::wstring placeText(WKSPoint at) {
  const auto text = [](double value) {
    // The shortest form of a double takes at most 24 characters, and to_chars ignores the locale.
    char digits[32];
    return fromUtf8({digits, std::to_chars(digits, std::end(digits), value).ptr});
  };
  return L"(" + text(at.X) + L", " + text(at.Y) + L")";
}

Geometry ringOf(const Shape& shape, std::size_t part) {
  const std::size_t from = shape.parts[part].start, to = shape.partEnd(part);
  // A repeated closing vertex is not a corner: four vertices with the last equal to the first make
  // three and pass, three such vertices make two and fail. The part must not be empty, as its
  // first vertex is read here.
  if (to - from - (shape.xy[from] == shape.xy[to - 1]) < 3) {
    throw Failure{E_FAIL,
                  L"The polygon's ring at " + placeText(shape.xy[from]) + L" has fewer than three corners."};
  }
  return made(GEOSGeom_createLinearRing_r(engine(), sequence(shape, from, to, true)));
}

void appendRun(const GEOSGeometry* geometry, Shape& shape) {
  const GEOSCoordSequence* const run = GEOSGeom_getCoordSeq_r(engine(), geometry);
  unsigned count = 0;
  if (!run || !GEOSCoordSeq_getSize_r(engine(), run, &count)) fail();
  const std::size_t at = shape.size();
  shape.xy.resize(at + count);
  if (!shape.hasZ) {
    // An empty run has no element at `at` whose address could be taken.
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
  // Leaving before beginPart keeps parts without vertices out of the shape.
  if (GEOSisEmpty_r(engine(), geometry) == 1) return;
  // From GEOS_MULTIPOINT to GEOS_GEOMETRYCOLLECTION the types consist of members. These still
  // belong to their parent, so they are not wrapped in a Geometry.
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
      // Holes follow their outer ring directly, the order toGeos reads them in.
      shape.beginPart(true);
      appendRun(GEOSGetInteriorRingN_r(engine(), geometry, i), shape);
    }
  }
}

}  // namespace

GEOSContextHandle_t engine() {
  struct Engine {
    GEOSContextHandle_t handle = GEOS_init_r();
    Engine() { GEOSContext_setErrorMessageHandler_r(handle, remember, nullptr); }
    ~Engine() { GEOS_finish_r(handle); }
  };
  thread_local const Engine instance;
  return instance.handle;
}

void fail() {
  const std::string reason = lastMessage.empty() ? "no reason given" : lastMessage;
  throw Failure{E_FAIL, L"The geometry operation failed: " + fromUtf8(reason)};
}

void Destroy::operator()(GEOSGeometry* geometry) const { GEOSGeom_destroy_r(engine(), geometry); }

Geometry made(GEOSGeometry* geometry) {
  if (!geometry) fail();
  return Geometry(geometry);
}

bool answer(char result) {
  // GEOS tests return 0 for no, 1 for yes and 2 for an exception.
  if (result == 2) fail();
  return result == 1;
}

Geometry collected(int type, std::vector<Geometry>& members) {
  std::vector<GEOSGeometry*> all = released(members);
  return made(GEOSGeom_createCollection_r(engine(), type, all.data(), static_cast<unsigned>(all.size())));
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
        // GEOS refuses a line of one vertex, which would make the whole conversion fail.
        if (to - from < 2) continue;
        members.push_back(made(GEOSGeom_createLineString_r(engine(), sequence(shape, from, to, false))));
      }
      return collected(GEOS_MULTILINESTRING, members);
    case qiroGeometryPolygon:
    case qiroGeometryRing:
      // The inner loop moves `part` on: with outer, hole, hole, outer it takes 1 and 2 as holes
      // and stops at 3.
      for (std::size_t part = 0; part < shape.parts.size();) {
        // The holes of an empty outer ring are passed over with it.
        const bool isNothing = shape.parts[part].start == shape.partEnd(part);
        Geometry outer = isNothing ? nullptr : ringOf(shape, part);
        std::vector<Geometry> holes;
        for (++part; part < shape.parts.size() && shape.parts[part].hole; ++part) {
          if (!isNothing && shape.parts[part].start != shape.partEnd(part))
            holes.push_back(ringOf(shape, part));
        }
        if (isNothing) continue;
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

Geometry toValidGeos(const Shape& shape) {
  Geometry geometry = toGeos(shape);
  if (shape.dimension() < 2) return geometry;
  char* reason = nullptr;
  GEOSGeometry* place = nullptr;
  const char valid = GEOSisValidDetail_r(engine(), geometry.get(), 0, &reason, &place);
  // Owned from here on, so it is freed even if answer() throws; the reason is copied and freed
  // before that for the same cause.
  const Geometry where(place);
  const std::wstring why = fromUtf8(reason ? reason : "");
  GEOSFree_r(engine(), reason);
  if (answer(valid)) return geometry;
  throw Failure{E_FAIL, L"The polygon is not valid: " + why + L" at " +
                            (where ? placeText(xyOf(where)) : std::wstring(L"an unknown place")) + L"."};
}

qiroGeometryType typeOfDimension(int dimension) {
  return dimension == 0   ? qiroGeometryMultipoint
         : dimension == 1 ? qiroGeometryPolyline
                          : qiroGeometryPolygon;
}

Shape fromGeos(const Geometry& geometry, int dimension, bool hasZ) {
  Shape shape(typeOfDimension(dimension));
  // Z is kept if it was asked for and the result has it.
  shape.hasZ = hasZ && GEOSHasZ_r(engine(), geometry.get()) == 1;
  collect(geometry.get(), shape);
  return shape;
}

}  // namespace qiro::geos
