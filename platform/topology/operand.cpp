/*
 * Puts the geometries of an overlay through GEOS: tests between two operands, and operations that
 * make new geometries. Sharing and taking away try a short way for plain polygons first; otherwise
 * GEOS works in full precision and, if that fails and there is a tolerance, again on a grid. The
 * results of both ways pass through cleaned, which drops parts of another dimension or too thin to
 * count and gives null when nothing is left.
 */
#include "platform/topology/operand.h"

#include <geos_c.h>

#include <algorithm>

#include "platform/topology/ringcrossing.h"

namespace qiro::topology {

using namespace geos;

WKSEnvelope boxOf(const Geometry& geometry) {
  WKSEnvelope box;
  // An empty geometry has no extent to ask for, so the box stays as it was made.
  if (GEOSisEmpty_r(engine(), geometry.get()) == 1) return box;
  GEOSGeom_getExtent_r(engine(), geometry.get(), &box.XMin, &box.YMin, &box.XMax, &box.YMax);
  return box;
}

// Box and count are read from geometry_, since the parameter has been moved from; geometry_ must
// be initialised before them.
Operand::Operand(Geometry geometry)
    : geometry_(std::move(geometry)),
      box_(boxOf(geometry_)),
      points_(static_cast<std::size_t>(GEOSGetNumCoordinates_r(engine(), geometry_.get()))) {}

Operand::~Operand() {
  // The prepared form refers to geometry_ and has to go while that still exists.
  if (prepared_) GEOSPreparedGeom_destroy_r(engine(), prepared_);
}

const GEOSPreparedGeometry* Operand::prepared() const {
  // Made at the first question and then kept, so operands that are never asked cost nothing.
  if (!prepared_) prepared_ = GEOSPrepare_r(engine(), geometry_.get());
  if (!prepared_) fail();
  return prepared_;
}

bool Operand::isApartFrom(const Operand& other) const {
  // Boxes that lie apart settle it without preparing anything.
  return box_.Disjoint(other.box_) ||
         !answer(GEOSPreparedIntersects_r(engine(), prepared(), other.geometry_.get()));
}

bool Operand::holds(const Operand& other) const {
  // Proper containment: an operand that touches the border from inside is not held.
  return box_.Contains(other.box_) && GEOSGeom_getDimensions_r(engine(), geometry_.get()) == 2 &&
         answer(GEOSPreparedContainsProperly_r(engine(), prepared(), other.geometry_.get()));
}

template <class Operation, class OnGrid>
Geometry SetOperations::attempt(Operation plain, OnGrid onGrid) const {
  if (Geometry result{plain()}) return result;
  // The grid is only the second choice, because it rounds the coordinates to steps of the
  // tolerance.
  if (tolerance_ > 0) return made(onGrid());
  fail();
}

namespace {

constexpr std::size_t kPlain = 400;  // corners up to which every edge may be held against every other one

// The only ring of a polygon without heights; empty for all others.
Ring plainRing(const Geometry& geometry) {
  const GEOSGeometry* polygon = geometry.get();
  if (GEOSGeomTypeId_r(engine(), polygon) == GEOS_MULTIPOLYGON) {
    if (GEOSGetNumGeometries_r(engine(), polygon) != 1) return {};
    polygon = GEOSGetGeometryN_r(engine(), polygon, 0);
  }
  // Heights rule the short way out, as the flat copy below would lose them.
  if (GEOSGeomTypeId_r(engine(), polygon) != GEOS_POLYGON ||
      GEOSGetNumInteriorRings_r(engine(), polygon) != 0 || GEOSHasZ_r(engine(), polygon) == 1) {
    return {};
  }
  const GEOSCoordSequence* const corners =
      GEOSGeom_getCoordSeq_r(engine(), GEOSGetExteriorRing_r(engine(), polygon));
  unsigned count = 0;
  // A closed ring repeats its first corner, so the smallest has 4. Two rings of 400 corners have
  // 399 edges each, which makes 159,201 pairs at most.
  if (!corners || !GEOSCoordSeq_getSize_r(engine(), corners, &count) || count < 4 || count > kPlain)
    return {};
  Ring ring(count);
  // GEOS writes x and y in turn into one buffer, so the points of a Ring must be pairs of doubles
  // without gaps.
  GEOSCoordSeq_copyToBuffer_r(engine(), corners, &ring[0].X, 0, 0);
  char turnsLeft = 0;
  GEOSCoordSeq_isCCW_r(engine(), corners, &turnsLeft);
  // crossRings is given both rings clockwise, with the inside to the right.
  if (turnsLeft) std::reverse(ring.begin(), ring.end());
  return ring;
}

// Null when the polygons are not as plain as that.
Geometry crossedPlainly(const Geometry& a, const Geometry& b, RingSide side) {
  const Ring first = plainRing(a), second = first.empty() ? Ring() : plainRing(b);
  std::vector<Ring> parts;
  if (second.empty() || !crossRings(first, second, side, parts)) return nullptr;
  std::vector<Geometry> polygons;
  for (const Ring& part : parts) {
    GEOSCoordSequence* const corners =
        GEOSCoordSeq_copyFromBuffer_r(engine(), &part[0].X, static_cast<unsigned>(part.size()), 0, 0);
    // Each call takes over what it is given: the ring owns the corners, the polygon the ring.
    polygons.push_back(
        made(GEOSGeom_createPolygon_r(engine(), GEOSGeom_createLinearRing_r(engine(), corners), nullptr, 0)));
  }
  Geometry result = polygons.size() == 1 ? std::move(polygons[0]) : collected(GEOS_MULTIPOLYGON, polygons);
  // An invalid result is dropped, and null sends the caller on to GEOS.
  return GEOSisValid_r(engine(), result.get()) == 1 ? std::move(result) : nullptr;
}

}  // namespace

Geometry SetOperations::shared(const Geometry& a, const Geometry& b, int dimension) const {
  if (Geometry plain = dimension == 2 ? crossedPlainly(a, b, RingSide::inside) : nullptr)
    return cleaned(std::move(plain), dimension);
  return cleaned(attempt([&] { return GEOSIntersection_r(engine(), a.get(), b.get()); },
                         [&] { return GEOSIntersectionPrec_r(engine(), a.get(), b.get(), tolerance_); }),
                 dimension);
}

Geometry SetOperations::without(const Geometry& a, const Geometry& b, int dimension) const {
  if (Geometry plain = dimension == 2 ? crossedPlainly(a, b, RingSide::outside) : nullptr)
    return cleaned(std::move(plain), dimension);
  return cleaned(attempt([&] { return GEOSDifference_r(engine(), a.get(), b.get()); },
                         [&] { return GEOSDifferencePrec_r(engine(), a.get(), b.get(), tolerance_); }),
                 dimension);
}

Geometry SetOperations::united(const std::vector<const Geometry*>& members) const {
  std::vector<Geometry> copies;
  // The collection gets copies, so the members stay with the caller.
  for (const Geometry* member : members) copies.push_back(made(GEOSGeom_clone_r(engine(), member->get())));
  const Geometry all = collected(GEOS_GEOMETRYCOLLECTION, copies);
  return attempt([&] { return GEOSUnaryUnion_r(engine(), all.get()); },
                 [&] { return GEOSUnaryUnionPrec_r(engine(), all.get(), tolerance_); });
}

Geometry SetOperations::near(const Geometry& geometry, WKSEnvelope box) const {
  // The cut lies beyond the box, so that nothing in it meets the new edges.
  box.Expand(1.02, 1.02, true);
  box.Expand(tolerance_, tolerance_, false);
  // A box without area makes no rectangle to cut with, and a geometry wholly inside needs no cut.
  if (box.Width() == 0 || box.Height() == 0 || box.Contains(boxOf(geometry)))
    return made(GEOSGeom_clone_r(engine(), geometry.get()));
  const Geometry area = made(GEOSGeom_createRectangle_r(engine(), box.XMin, box.YMin, box.XMax, box.YMax));
  const int dimension = GEOSGeom_getDimensions_r(engine(), geometry.get());
  // With a tolerance of 0 no thin part is dropped, so the cut removes only what lies outside or
  // merely touches its edge. There is no second try on a grid either.
  return SetOperations(0).shared(geometry, area, dimension);
}

// A result stays as it is as long as nothing has to go.
Geometry SetOperations::cleaned(Geometry geometry, int dimension) const {
  // These pointers belong to geometry, which has to live until the copies are made.
  std::vector<const GEOSGeometry*> kept;
  bool changed = false;
  const auto choose = [&](const auto& self, const GEOSGeometry* part) -> void {
    // GEOS numbers the single kinds below this one; collections are opened to any depth.
    if (GEOSGeomTypeId_r(engine(), part) >= GEOS_MULTIPOINT) {
      const int count = GEOSGetNumGeometries_r(engine(), part);
      for (int i = 0; i < count; ++i) self(self, GEOSGetGeometryN_r(engine(), part, i));
    } else if (GEOSisEmpty_r(engine(), part) == 1 || GEOSGeom_getDimensions_r(engine(), part) != dimension ||
               isThin(part, dimension)) {
      changed = true;
    } else {
      kept.push_back(part);
      changed = changed || hasThinHoles(part);
    }
  };
  choose(choose, geometry.get());
  if (kept.empty()) return nullptr;
  if (!changed) return geometry;
  constexpr int multi[] = {GEOS_MULTIPOINT, GEOS_MULTILINESTRING, GEOS_MULTIPOLYGON};
  std::vector<Geometry> parts;
  for (const GEOSGeometry* part : kept)
    parts.push_back(hasThinHoles(part) ? withoutThinHoles(part) : made(GEOSGeom_clone_r(engine(), part)));
  return parts.size() == 1 ? std::move(parts[0]) : collected(multi[dimension], parts);
}

bool SetOperations::isThin(const GEOSGeometry* part, int dimension) const {
  if (dimension == 0 || tolerance_ == 0) return false;
  double length = 0, area = 0;
  GEOSLength_r(engine(), part, &length);
  if (dimension == 1) return length < tolerance_;
  GEOSArea_r(engine(), part, &area);
  // A long strip has an area of length times width and a border of about twice its length, so this
  // compares its width with the tolerance. For 100 by 0.0005 and a tolerance of 0.001, 0.1 is less
  // than 0.200001: thin.
  return 2 * area < tolerance_ * length;
}

bool SetOperations::isThinHole(const GEOSGeometry* ring) const {
  // A ring alone counts as a line without area, so a polygon is made of a copy to measure it.
  return isThin(made(GEOSGeom_createPolygon_r(engine(), GEOSGeom_clone_r(engine(), ring), nullptr, 0)).get(),
                2);
}

bool SetOperations::hasThinHoles(const GEOSGeometry* part) const {
  const int type = GEOSGeomTypeId_r(engine(), part);
  // Only polygons are asked for holes, and without a tolerance none can be thin.
  const int holes = type == GEOS_POLYGON && tolerance_ > 0 ? GEOSGetNumInteriorRings_r(engine(), part) : 0;
  for (int i = 0; i < holes; ++i) {
    if (isThinHole(GEOSGetInteriorRingN_r(engine(), part, i))) return true;
  }
  return false;
}

Geometry SetOperations::withoutThinHoles(const GEOSGeometry* polygon) const {
  std::vector<GEOSGeometry*> holes;
  const int count = GEOSGetNumInteriorRings_r(engine(), polygon);
  for (int i = 0; i < count; ++i) {
    const GEOSGeometry* const ring = GEOSGetInteriorRingN_r(engine(), polygon, i);
    // Copies again: the new polygon takes over its shell and holes, while the old one keeps its
    // own.
    if (!isThinHole(ring)) holes.push_back(GEOSGeom_clone_r(engine(), ring));
  }
  return made(GEOSGeom_createPolygon_r(engine(),
                                       GEOSGeom_clone_r(engine(), GEOSGetExteriorRing_r(engine(), polygon)),
                                       holes.data(), static_cast<unsigned>(holes.size())));
}

}  // namespace qiro::topology
