/*
 * Measures how far a stored point lies from one query geometry, and drops it when it is beyond the
 * radius or the z tolerance. Lines and areas are measured through an outline made once, other
 * shapes vertex by vertex. Heights inside an area come from triangles that are made at the first
 * need and kept for later points.
 */
#include "src/spatialindex/pointmeasure.h"

#include "platform/geometry/operations.h"

namespace qiro::Geometry_index {

// The shape is held by reference and must outlive the measure.
PointMeasure::PointMeasure(const Shape& shape, double zTolerance) : shape_(shape), zTolerance_(zTolerance) {
  if (shape.hasParts()) outline_.emplace(PlanarMetric(), shape);
}

std::optional<NearMatch> PointMeasure::to(const PointIndexRec& point, double radius) {
  return outline_ ? toOutline(point, radius) : toVertices(point, radius);
}

std::optional<NearMatch> PointMeasure::toVertices(const PointIndexRec& point, double radius) const {
  std::optional<NearMatch> best;
  for (std::size_t i = 0; i < shape_.size(); ++i) {
    const WKSPoint at = shape_.xy[i];
    const double dx = at.X - point.x, dy = at.Y - point.y, square = dx * dx + dy * dy;
    const double z = shape_.hasZ ? shape_.z[i] : kNoValue, zDistance = std::fabs(z - point.z);
    // Written so that values that are not numbers fail: a shape without z gives no match when z is
    // tested.
    if (!(square <= radius * radius) || !takesZ(zDistance)) continue;
    const double distance = std::sqrt(square);
    const bool isNearer = !best || distance < best->distance ||
                          (testsZ() && distance == best->distance && zDistance < best->zDistance);
    if (isNearer) best = NearMatch{distance, point.id, {point.x, point.y}, at, zDistance, point.z};
  }
  return best;
}

double PointMeasure::heightAt(WKSPoint at) {
  if (!triangleBoxes_) {
    // Three points in a row make one triangle, so point i belongs to box i / 3.
    triangles_ = triangulated(simplified(shape_));
    std::vector<WKSEnvelope> boxes(triangles_.size() / 3);
    for (std::size_t i = 0; i < triangles_.size(); ++i)
      boxes[i / 3].Union(triangles_.xy[i].X, triangles_.xy[i].Y);
    triangleBoxes_.emplace(boxes);
  }
  met_.clear();
  triangleBoxes_->find({at.X, at.Y, at.X, at.Y}, met_);
  double height = kNoValue, best = -std::numeric_limits<double>::infinity();
  for (const std::uint32_t triangle : met_) {
    const WKSPoint* const corner = &triangles_.xy[std::size_t{triangle} * 3];
    const double* const z = &triangles_.z[std::size_t{triangle} * 3];
    const WKSPoint a = corner[1] - corner[0], b = corner[2] - corner[0], way = at - corner[0];
    const double area = a.X * b.Y - a.Y * b.X;
    // A flat triangle would lead to a division by zero.
    if (area == 0) continue;
    // The weights of the second and third corner. With corners (0, 0), (10, 0), (0, 10) and
    // heights 0, 10, 20, the place (2, 3) gets 0.2 and 0.3, so the height is 2 + 6 = 8.
    const double toA = (way.X * b.Y - way.Y * b.X) / area, toB = (a.X * way.Y - a.Y * way.X) / area;
    // On an edge rounding may put it just outside of both triangles: the one that it is deepest in counts.
    const double depth = std::min({toA, toB, 1 - toA - toB});
    if (depth > best) best = depth, height = z[0] + toA * (z[1] - z[0]) + toB * (z[2] - z[0]);
  }
  return height;
}

// A point inside an area is at distance 0. If its height there is out of tolerance, it can still
// match the nearest place on the outline. A shape without z is measured on the plane alone,
// whatever the tolerance.
std::optional<NearMatch> PointMeasure::toOutline(const PointIndexRec& point, double radius) {
  const WKSPoint at{point.x, point.y};
  const bool countsZ = testsZ() && shape_.hasZ;
  if (outline_->contains(at)) {
    const double zDistance = countsZ ? std::fabs(heightAt(at) - point.z) : 0;
    if (!countsZ || takesZ(zDistance)) return NearMatch{0, point.id, at, {}, zDistance, point.z};
  }
  Hit hit;
  if (countsZ) {
    if (!hitTest(shape_, at, radius, hit)) return std::nullopt;
    const double zDistance = std::fabs(qiro::pointAt(shape_, hit).z[0] - point.z);
    if (!takesZ(zDistance)) return std::nullopt;
    return NearMatch{hit.distance, point.id, at, hit.at, zDistance, point.z};
  }
  const Separation found = outline_->nearest({at, at}, radius);
  if (!(found.distance <= radius)) return std::nullopt;
  return NearMatch{found.distance, point.id, at, found.onA, 0, point.z};
}

// Needs a match with a place on the geometry, as it reads it unchecked; answer tests this first.
// The place is looked up again to get its z.
Shape PointMeasure::pointOf(const NearMatch& match) const {
  Hit hit;
  hitTest(shape_, *match.from, std::numeric_limits<double>::infinity(), hit);
  return qiro::pointAt(shape_, hit);
}

}  // namespace qiro::Geometry_index
