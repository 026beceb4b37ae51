// PointMeasure: how far points lie from a geometry, on the plane and up or down.
//
//   PointMeasure measure(shape, zTolerance);
//   if (const auto match = measure.to(point, radius)) …          // within the radius and the tolerance
#pragma once

#include <optional>

#include "platform/geometry/boxindex.h"
#include "platform/geometry/measuredoutline.h"
#include "platform/geometry/planarmetric.h"
#include "qiro/spatialindex/pointindex.h"
#include "src/spatialindex/neartable.h"

namespace qiro::Geometry_index {

class PointMeasure {
 public:
  PointMeasure(const Shape& shape, double zTolerance);

  const Shape& shape() const { return shape_; }
  bool testsZ() const { return zTolerance_ > -1; }
  // Points inside an area are at no distance, and come without a place on the geometry.
  std::optional<NearMatch> to(const PointIndexRec& point, double radius);
  // The place on the geometry that a match was measured from, with its z.
  Shape pointOf(const NearMatch& match) const;

 private:
  bool takesZ(double distance) const { return !testsZ() || distance <= zTolerance_; }
  double heightAt(WKSPoint at);  // of the surface of an area; not a number where it has none
  std::optional<NearMatch> toVertices(const PointIndexRec& point, double radius) const;
  std::optional<NearMatch> toOutline(const PointIndexRec& point, double radius);

  const Shape& shape_;
  double zTolerance_;
  Shape triangles_;  // of an area with heights, once one is asked for
  std::optional<BoxIndex> triangleBoxes_;
  std::vector<std::uint32_t> met_;
  std::optional<MeasuredOutline<PlanarMetric>> outline_;  // of lines and areas
};

}  // namespace qiro::Geometry_index
