/*
 * Sorts points into square cells, so that a search computes distances only to points in the nine
 * cells around the place asked for.
 */
#include "platform/geometry/pointset.h"

namespace qiro {

// With an extent 1,000,000 wide and a distance of 0, cells are 0.001 wide. The smallest positive
// number keeps cellOf() from dividing by zero.
PointSet::PointSet(const WKSEnvelope& extent, double distance)
    : origin_{extent.IsEmpty() ? 0 : extent.XMin, extent.IsEmpty() ? 0 : extent.YMin},
      // Cells stay few enough to be counted, however small the distance.
      distance_(std::max({distance, extent.MaxDimension() * 1e-9, std::numeric_limits<double>::min()})) {}

std::size_t PointSet::Hash::operator()(const Cell& cell) const {
  return static_cast<std::size_t>(cell.column) * 0x9E3779B97F4A7C15U + static_cast<std::size_t>(cell.row);
}

PointSet::Cell PointSet::cellOf(WKSPoint at) const {
  const auto index = [&](double offset) {
    // Rounding down keeps cells equally wide on both sides of the origin; the clamp keeps the
    // conversion, and the steps to neighbours, within 64 bits.
    return static_cast<std::int64_t>(std::clamp(std::floor(offset / distance_), -1e18, 1e18));
  };
  return {index(at.X - origin_.X), index(at.Y - origin_.Y)};
}

void PointSet::add(WKSPoint at) {
  cells_[cellOf(at)].push_back(at);
  ++size_;
}

double PointSet::distanceTo(WKSPoint at) const {
  double nearest = std::numeric_limits<double>::infinity();
  const Cell cell = cellOf(at);
  for (std::int64_t column = cell.column - 1; column <= cell.column + 1; ++column) {
    for (std::int64_t row = cell.row - 1; row <= cell.row + 1; ++row) {
      const auto found = cells_.find({column, row});
      if (found == cells_.end()) continue;
      for (const WKSPoint& held : found->second) {
        nearest = std::min(nearest, std::hypot(held.X - at.X, held.Y - at.Y));
      }
    }
  }
  // Neighbouring cells also hold points farther away than the distance, and these must not count.
  return nearest <= distance_ ? nearest : std::numeric_limits<double>::infinity();
}

}  // namespace qiro
