// Relations, measures and set operations on shapes. They look at x and y; results take z by
// interpolation where the inputs have it.
//
// A set operation on a polygon that is not valid throws a Failure whose text names the place;
// simplified() repairs it. Relations, measures and buffers take polygons as they are.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "platform/com/answer.h"
#include "platform/geometry/shape.h"

namespace qiro {

enum class Relation {
  intersects,
  touches,
  crosses,
  overlaps,
  within,
  contains,
  equals,
  disjoint,
  covers,
  coveredBy
};

bool related(const Shape& a, const Shape& b, Relation relation);
// The nine intersections of interiors, boundaries and exteriors against a pattern such as "T*F**F***".
bool relatedByPattern(const Shape& a, const Shape& b, const std::string& pattern);

// A shape made ready to be tested against many others.
class PreparedShape {
 public:
  explicit PreparedShape(const Shape& shape);
  ~PreparedShape();
  PreparedShape(const PreparedShape&) = delete;
  PreparedShape& operator=(const PreparedShape&) = delete;
  // Whether this shape has the relation to the other one.
  bool related(const Shape& other, Relation relation) const;
  bool relatedByPattern(const Shape& other, const std::string& pattern) const;
  bool isWithin(const Shape& other, double distance) const;  // of the other one

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

// -1 when one of them is empty. The nearest points may be null.
double distanceBetween(const Shape& a, const Shape& b, WKSPoint* nearestOnA = nullptr,
                       WKSPoint* nearestOnB = nullptr);

Shape buffered(const Shape& shape, double distance);
// With sharp corners, cut where they reach farther than `limit` times the distance.
Shape bufferedSharp(const Shape& shape, double distance, double limit);
// `dimension`: 0 points, 1 lines, 2 areas of what they share; -1: the smaller one of theirs.
Shape intersectionOf(const Shape& a, const Shape& b, int dimension = -1);
// What lies in a box, without heights: much faster than an intersection, for polygons that are valid.
Shape clippedTo(const WKSEnvelope& box, const Shape& shape);
Shape unionOf(const Shape& a, const Shape& b);
Shape unionOfAll(const std::vector<Shape>& shapes);
Shape differenceOf(const Shape& a, const Shape& b);
Shape symmetricDifferenceOf(const Shape& a, const Shape& b);
Shape convexHull(const Shape& shape);
// The corners, in order, of the smallest rectangle of any direction around all points.
std::array<WKSPoint, 4> clusterRectangle(const std::vector<WKSPoint>& points);
// Triangles that cover a polygon without its holes: three corners each, with the heights that it has there.
Shape triangulated(const Shape& polygon);
Shape boundaryOf(const Shape& shape);

// Whether the shape keeps the rules of its kind; `reason`, if given, names the fault and its place.
bool isValidShape(const Shape& shape, std::wstring* reason = nullptr);
// Repaired: polygons valid, exterior rings clockwise and before their holes, repeated points gone.
Shape simplified(const Shape& shape);
Shape generalized(const Shape& shape, double maximumOffset);
// No segment longer than the length.
Shape densified(const Shape& shape, double maximumLength);

double lengthOf(const Shape& shape);    // of outlines for polygons
double length3dOf(const Shape& shape);  // not a number while a z is missing
double areaOf(const Shape& shape);
WKSPoint centroidOf(const Shape& shape);
WKSPoint labelPointOf(const Shape& shape);  // inside an area, on a line

// The nearest place on the shape's outline within a radius.
struct Hit {
  WKSPoint at;
  double distance = 0;
  std::int32_t part = 0;
  std::int32_t segment = 0;  // within the part
  bool rightSide = false;
};
bool hitTest(const Shape& shape, WKSPoint from, double radius, Hit& hit);
// The place of a hit as a point, with the z and m between the vertices around it and the id of a vertex.
Shape pointAt(const Shape& shape, const Hit& hit);
// The point at a ratio (0 to 1) of a line's length.
WKSPoint pointAlong(const Shape& line, double ratio);

}  // namespace qiro
