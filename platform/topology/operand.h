// What one step of an overlay works on, and the set operations between two of them.
//
//   const SetOperations sets(tolerance);
//   const Geometry shared = sets.shared(a, b, 2);       // null when they share no area
//
// Results have one dimension alone, and no parts or holes thinner than the tolerance: what is left of the
// noise of floating coordinates would grow from step to step.
#pragma once

#include <vector>

#include "platform/geometry/geosshapes.h"

struct GEOSPrepGeom_t;

namespace qiro::topology {

// A geometry with what is asked of it again and again.
class Operand {
 public:
  explicit Operand(geos::Geometry geometry);
  ~Operand();
  Operand(const Operand&) = delete;
  Operand& operator=(const Operand&) = delete;

  const geos::Geometry& geometry() const { return geometry_; }
  const WKSEnvelope& box() const { return box_; }
  std::size_t points() const { return points_; }
  // Both false is right for all that is not clear at little cost.
  bool isApartFrom(const Operand& other) const;
  bool holds(const Operand& other) const;  // strictly inside

 private:
  const GEOSPrepGeom_t* prepared() const;

  geos::Geometry geometry_;
  WKSEnvelope box_;
  std::size_t points_;
  mutable const GEOSPrepGeom_t* prepared_ = nullptr;  // an index of its segments, made when first asked
};

class SetOperations {
 public:
  explicit SetOperations(double tolerance) : tolerance_(tolerance) {}

  // All throw a Failure when the operation fails with plain coordinates and on the grid of the tolerance.
  geos::Geometry shared(const geos::Geometry& a, const geos::Geometry& b, int dimension) const;
  geos::Geometry without(const geos::Geometry& a, const geos::Geometry& b, int dimension) const;
  geos::Geometry united(const std::vector<const geos::Geometry*>& members) const;
  // What lies in a box, or a little beyond; null for nothing.
  geos::Geometry near(const geos::Geometry& geometry, WKSEnvelope box) const;

  // The geometry as results are.
  geos::Geometry cleaned(geos::Geometry geometry, int dimension) const;

 private:
  template <class Operation, class OnGrid>
  geos::Geometry attempt(Operation plain, OnGrid onGrid) const;
  bool isThin(const GEOSGeom_t* part, int dimension) const;
  bool isThinHole(const GEOSGeom_t* ring) const;
  bool hasThinHoles(const GEOSGeom_t* part) const;
  geos::Geometry withoutThinHoles(const GEOSGeom_t* polygon) const;

  double tolerance_;
};

WKSEnvelope boxOf(const geos::Geometry& geometry);

}  // namespace qiro::topology
