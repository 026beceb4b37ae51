// Shape: the plain value behind every geometry, arrays of coordinates and where their parts begin.
//
//   Shape line(qiroGeometryPolyline);
//   line.beginPart();
//   line.add({0, 0});
//   line.add({1, 1});
//
// Storage, projection and the operations of operations.h work on it; the geometry objects of
// interfaces hold one each. A point is a shape of one coordinate, a multipoint has no parts.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/geometry/wks.h"

namespace qiro {

enum qiroGeometryType : std::int32_t {
  qiroGeometryNull = 0,
  qiroGeometryPoint = 1,
  qiroGeometryMultipoint = 2,
  qiroGeometryPolyline = 3,
  qiroGeometryPolygon = 4,
  qiroGeometryEnvelope = 5,
  qiroGeometryPath = 6,
  qiroGeometryAny = 7,
  qiroGeometryMultiPatch = 9,
  qiroGeometryRing = 11,
  qiroGeometryLine = 13,
  qiroGeometryCircularArc = 14,
  qiroGeometryBezier3Curve = 15,
  qiroGeometryEllipticArc = 16,
  qiroGeometryBag = 17,
  qiroGeometryTriangleStrip = 18,
  qiroGeometryTriangleFan = 19,
  qiroGeometryRay = 20,
  qiroGeometrySphere = 21,
};

struct Shape {
  struct Part {
    std::uint32_t start = 0;
    bool hole = false;  // in the exterior ring before it
    friend bool operator==(const Part&, const Part&) = default;
  };

  qiroGeometryType type = qiroGeometryNull;
  bool hasZ = false;
  bool hasM = false;
  bool hasIds = false;
  std::vector<WKSPoint> xy;
  std::vector<double> z;  // as long as xy where aware, else empty; not a number where missing
  std::vector<double> m;
  std::vector<std::int32_t> ids;
  std::vector<Part> parts;

  Shape() = default;
  explicit Shape(qiroGeometryType kind) : type(kind) {}
  static Shape point(double x, double y);
  static Shape envelope(const WKSEnvelope& box);  // as a polygon of one ring

  bool isEmpty() const { return xy.empty(); }
  std::size_t size() const { return xy.size(); }
  // Paths and rings are the parts of lines and polygons alone: they have one part.
  bool hasParts() const {
    return type == qiroGeometryPolyline || type == qiroGeometryPolygon || type == qiroGeometryPath ||
           type == qiroGeometryRing;
  }
  bool isRing() const { return type == qiroGeometryPolygon || type == qiroGeometryRing; }
  std::size_t partEnd(std::size_t part) const {
    return part + 1 < parts.size() ? parts[part + 1].start : xy.size();
  }
  int dimension() const;  // 0 points, 1 lines, 2 areas, -1 none

  void clear();  // the coordinates; type and awareness stay
  void beginPart(bool hole = false) { parts.push_back({static_cast<std::uint32_t>(xy.size()), hole}); }
  void add(WKSPoint at, double zValue = kNoValue, double mValue = kNoValue, std::int32_t id = 0);
  void append(const Shape& source, std::size_t index) { append(source, index, index + 1); }
  void append(const Shape& source, std::size_t from, std::size_t to);
  // All coordinates of another shape, with its parts.
  void append(const Shape& source);
  void setAware(bool zAware, bool mAware, bool idAware);
  void reverse(std::size_t from, std::size_t to);

  WKSEnvelope extent() const;
  // Smallest and largest of the values that are there; not a number when there are none.
  static void range(const std::vector<double>& values, double& low, double& high);

  friend bool operator==(const Shape& a, const Shape& b);
};

// Twice the signed area of a run of coordinates: positive when it turns to the left.
double signedArea2(const Shape& shape, std::size_t from, std::size_t to);

// Finds out which rings of a polygon are holes, by what they lie in, and puts every hole behind its
// exterior ring. For rings that come from formats and callers that do not say it.
void arrangeRings(Shape& polygon);
// Exterior rings clockwise, holes the other way.
void orientRings(Shape& polygon);
// The same as arrangeRings, for rings whose directions say what they are, as orientRings leaves them.
// Exterior rings stay what they are where they overlap.
void arrangeOrientedRings(Shape& polygon);

}  // namespace qiro
