#include "src/spatialindex/pointmeasure.h"

#include "platform/geometry/operations.h"

namespace qiro::Geometry_index {

PointMeasure::PointMeasure(const Shape& shape, double zTolerance) : shape_(shape), zTolerance_(zTolerance) {
  if (shape.hasParts()) outline_.emplace(PlanarMetric(), shape);
  if (shape.hasZ) Shape::range(shape.z, zLow_, zHigh_);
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
    if (!(square <= radius * radius) || !takesZ(zDistance)) continue;
    const double distance = std::sqrt(square);
    const bool isNearer = !best || distance < best->distance ||
                          (testsZ() && distance == best->distance && zDistance < best->zDistance);
    if (isNearer) best = NearMatch{distance, point.id, {point.x, point.y}, at, zDistance, point.z};
  }
  return best;
}

// An area reaches from its lowest to its highest place.
double PointMeasure::zDistanceTo(double z) const {
  return std::isnan(z) ? z : std::max({0.0, zLow_ - z, z - zHigh_});
}

std::optional<NearMatch> PointMeasure::toOutline(const PointIndexRec& point, double radius) {
  const WKSPoint at{point.x, point.y};
  const bool countsZ = testsZ() && shape_.hasZ;
  if (outline_->contains(at)) {
    const double zDistance = countsZ ? zDistanceTo(point.z) : 0;
    if (!countsZ || takesZ(zDistance)) return NearMatch{0, point.id, at, {}, zDistance, point.z};
  }
  Hit hit;
  if (countsZ) {
    if (!hitTest(shape_, at, radius, hit)) return std::nullopt;
    const double zDistance = std::fabs(qiro::placeOf(shape_, hit).z[0] - point.z);
    if (!takesZ(zDistance)) return std::nullopt;
    return NearMatch{hit.distance, point.id, at, hit.at, zDistance, point.z};
  }
  const Separation found = outline_->nearest({at, at}, radius);
  if (!(found.distance <= radius)) return std::nullopt;
  return NearMatch{found.distance, point.id, at, found.onA, 0, point.z};
}

Shape PointMeasure::placeOf(const NearMatch& match) const {
  Hit hit;
  hitTest(shape_, *match.from, std::numeric_limits<double>::infinity(), hit);
  return qiro::placeOf(shape_, hit);
}

}  // namespace qiro::Geometry_index
