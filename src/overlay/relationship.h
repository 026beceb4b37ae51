// Whether an input feature stands in a spatial relationship to a selecting one, decided on their shapes.
//
//   const SelectingShape district(shape, {LocationMethod::within, 0, tolerance});
//   if (district.selects(house)) …
//
// A selecting shape is made ready once for many inputs.
#pragma once

#include <map>
#include <memory>
#include <optional>

#include "platform/geometry/operations.h"
#include "platform/geometry/shapeinspace.h"
#include "src/spatialindex/shapecuts.h"

namespace qiro {

// The numbers that callers know the relationships by.
enum class LocationMethod : std::int32_t {
  intersect = 0,
  intersect3D = 1,
  withinADistance = 2,
  withinADistance3D = 3,
  contains = 4,
  completelyContains = 5,  // nothing of it on the outline
  containsClementini = 6,  // not on the outline alone
  within = 7,
  completelyWithin = 8,
  withinClementini = 9,
  identical = 10,
  boundaryTouches = 11,
  shareALineSegment = 12,
  crossedByTheOutline = 13,
  haveTheirCenterIn = 14,  // intersect, for centreOf() the input
  closest = 15,
  withinADistanceGeodesic = 16,
  closestGeodesic = 17,
};

struct Relationship {
  LocationMethod method;
  double distance = 0;   // negative: the selecting polygons are taken that much smaller
  double tolerance = 0;  // what is this near to each other is in one place
  // In space: a unit of the heights in that of x and y. Of two shapes of which one has no heights none count.
  double heightUnit = 0;
};

// What follows when one feature lies inside of the other, away from its outline, or the two do not meet: no
// shape needs a look then.
struct Surroundings {
  bool tell = false;    // whether that is all that counts
  bool inside = false;  // an input inside of a selecting polygon is selected by it
  bool around = false;  // and one around a selecting feature
};
Surroundings surroundingsOf(const Relationship& relationship);

// The relationship that the selecting feature has to the input then, if it is one of these.
std::optional<Relationship> converseOf(Relationship relationship);

class SelectingShape {
 public:
  SelectingShape(const Shape& shape, const Relationship& relationship);

  // Throws a Failure for shapes that no repair makes comparable.
  bool selects(const Shape& input) const;

 private:
  const SelectingShape& around(const Shape& input) const;
  bool isOfVertices(const Shape& input) const;
  bool mayTolerate(bool exactly, const Shape& input) const;
  bool isNearOutline(const Shape& input) const;
  bool mayNearlyCover(const Shape& input) const;
  bool testTogether(const Shape& input) const;
  bool test(const Shape& input) const;
  bool meets(const Shape& input) const;
  bool isWithin(const Shape& input) const;  // this one in the input
  bool touches(const Shape& input) const;
  bool isPoints(const Shape& input) const { return shape_.dimension() == 0 && input.dimension() == 0; }
  bool isLines(const Shape& input) const { return shape_.dimension() == 1 && input.dimension() == 1; }

  Relationship relationship_;
  Shape shape_;
  PreparedShape prepared_;
  mutable std::optional<PreparedShape> outline_;  // once it is asked for
  mutable std::optional<ShapeInSpace> inSpace_;
  mutable std::unique_ptr<const SelectingShape> repaired_;
  // Parts of a large shape, each made ready too.
  mutable std::uint32_t asked_ = 0;
  mutable Geometry_index::ShapeCuts cuts_;
  mutable std::map<const Shape*, std::unique_ptr<const SelectingShape>> parts_;
};

// The point that stands for a feature: half way along a line, else the centre of gravity.
Shape centreOf(const Shape& shape);

}  // namespace qiro
