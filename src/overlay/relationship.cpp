#include "src/overlay/relationship.h"

#include <algorithm>

namespace qiro {
namespace {

bool isNear(WKSPoint a, WKSPoint b, double tolerance) { return a == b || a.Distance(b) <= tolerance; }

bool hasNear(const Shape& points, WKSPoint at, double tolerance) {
  return std::ranges::any_of(points.xy, [&](const WKSPoint& each) { return isNear(each, at, tolerance); });
}
bool meet(const Shape& a, const Shape& b, double tolerance) {
  return std::ranges::any_of(a.xy, [&](const WKSPoint& at) { return hasNear(b, at, tolerance); });
}
bool covers(const Shape& points, const Shape& others, double tolerance) {
  return std::ranges::all_of(others.xy, [&](const WKSPoint& at) { return hasNear(points, at, tolerance); });
}

// Of polygons the rings; lines are their own outline here.
Shape outlineOf(const Shape& shape) { return shape.dimension() == 2 ? boundaryOf(shape) : shape; }

bool comparesOutlines(LocationMethod method) {
  return method == LocationMethod::shareALineSegment || method == LocationMethod::crossedByTheOutline;
}

Shape selectingPart(const Shape& shape, const Relationship& relationship) {
  if (relationship.distance < 0) return buffered(shape, relationship.distance);
  return comparesOutlines(relationship.method) ? outlineOf(shape) : shape;
}

}  // namespace

Surroundings surroundingsOf(const Relationship& relationship) {
  if (relationship.distance < 0 || relationship.heightUnit > 0) return {};
  switch (relationship.method) {
    case LocationMethod::intersect:
      return {true, true, true};
    case LocationMethod::contains:
    case LocationMethod::completelyContains:
    case LocationMethod::containsClementini:
      return {true, false, true};
    case LocationMethod::within:
    case LocationMethod::completelyWithin:
    case LocationMethod::withinClementini:
      return {true, true, false};
    case LocationMethod::identical:
    case LocationMethod::boundaryTouches:
    case LocationMethod::shareALineSegment:
    case LocationMethod::crossedByTheOutline:
      return {true, false, false};
    default:
      return {};
  }
}

Shape centreOf(const Shape& shape) {
  const WKSPoint centre = shape.dimension() == 1 ? pointAlong(shape, 0.5) : centroidOf(shape);
  return Shape::point(centre.X, centre.Y);
}

SelectingShape::SelectingShape(const Shape& shape, const Relationship& relationship)
    : relationship_(relationship), shape_(selectingPart(shape, relationship)), prepared_(shape_) {
  if (relationship.heightUnit > 0 && hasHeights(shape_)) inSpace_.emplace(shape_, relationship.heightUnit);
}

// Polygons that cross themselves make some tests fail: they are repaired then.
bool SelectingShape::selects(const Shape& input) const {
  if (shape_.isEmpty() || input.isEmpty()) return false;
  try {
    return test(input);
  } catch (const Failure&) {
    Relationship again = relationship_;
    again.distance = std::max(again.distance, 0.0);  // the shape is shrunk already
    return SelectingShape(simplified(shape_), again).test(simplified(input));
  }
}

// The patterns name what this shape's inside, outline and outside share with the input's.
bool SelectingShape::test(const Shape& input) const {
  const double tolerance = relationship_.tolerance;
  switch (relationship_.method) {
    case LocationMethod::intersect:
      return meets(input);
    case LocationMethod::contains:
      return isWithin(input);
    case LocationMethod::completelyContains:
      return prepared_.relatedByPattern(input, isLines(input) ? "**F*FF***" : "*FF*FF***");
    case LocationMethod::containsClementini:
      return isPoints(input) ? covers(input, shape_, tolerance) : prepared_.related(input, Relation::within);
    case LocationMethod::within:
      return isPoints(input) ? covers(shape_, input, tolerance) : prepared_.related(input, Relation::covers);
    case LocationMethod::completelyWithin:
      return prepared_.relatedByPattern(input, isLines(input) ? "****F*FF*" : "***FF*FF*");
    case LocationMethod::withinClementini:
      return isPoints(input) ? covers(shape_, input, tolerance)
                             : prepared_.related(input, Relation::contains);
    case LocationMethod::identical:
      return isPoints(input) ? covers(shape_, input, tolerance) && covers(input, shape_, tolerance)
                             : prepared_.related(input, Relation::equals);
    case LocationMethod::boundaryTouches:
      return touches(input);
    case LocationMethod::shareALineSegment:
      return prepared_.relatedByPattern(outlineOf(input), "1********");
    case LocationMethod::crossedByTheOutline:
      return prepared_.related(outlineOf(input), Relation::crosses);
    default:
      return false;  // no matter of two shapes
  }
}

bool SelectingShape::meets(const Shape& input) const {
  if (inSpace_ && hasHeights(input)) {
    ShapeInSpace other(input, relationship_.heightUnit);
    return inSpace_->isWithin(other, std::max(relationship_.distance, relationship_.tolerance));
  }
  if (relationship_.distance > 0) return prepared_.isWithin(input, relationship_.distance);
  return isPoints(input) ? meet(shape_, input, relationship_.tolerance)
                         : prepared_.related(input, Relation::intersects);
}

// With a distance, everything around this shape has to lie in the input too.
bool SelectingShape::isWithin(const Shape& input) const {
  if (isPoints(input)) return covers(input, shape_, relationship_.tolerance);
  return prepared_.related(input, Relation::coveredBy) &&
         (relationship_.distance <= 0 ||
          distanceBetween(boundaryOf(input), shape_) >= relationship_.distance);
}

// The outlines meet, and the shapes do nothing more than that.
bool SelectingShape::touches(const Shape& input) const {
  if (isLines(input)) return prepared_.related(input, Relation::touches);
  const bool lower = shape_.dimension() < input.dimension();
  const Shape &small = lower ? shape_ : input, &large = lower ? input : shape_;
  if (small.dimension() == 0) {
    const Shape outline = boundaryOf(large);  // a line's are its ends
    return outline.dimension() == 0 ? meet(outline, small, relationship_.tolerance)
                                    : related(outline, small, Relation::intersects);
  }
  if (small.dimension() == 2)
    return prepared_.relatedByPattern(input, "****T****") && !prepared_.related(input, Relation::overlaps);
  return related(boundaryOf(large), small, Relation::intersects) && !related(small, large, Relation::crosses);
}

}  // namespace qiro
