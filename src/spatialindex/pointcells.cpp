/*
 * Keeps points in two stores: new ones in linked lists by grid cell, older ones in a run sorted by
 * cell. Adding only links a point in; once enough have gathered, the next search merges both
 * stores and drops the tree, which is grown again when a nearest-first search asks for it. Lists
 * and cell starts hold positions in the stores, so they must change together.
 */
#include "src/spatialindex/pointcells.h"

#include <cmath>

#include "platform/com/answer.h"

namespace qiro::Geometry_index {

PointGrid::PointGrid(WKSEnvelope extent) : extent_(extent) {
  if (!std::isfinite(extent.XMin + extent.XMax + extent.YMin + extent.YMax)) extent_ = {0, 0, 0, 0};
  const auto cellSize = [&] { return std::sqrt(extent_.Width() * extent_.Height() / kCells); };
  extent_.Expand(extent_.Width() / 5, extent_.Height() / 5, false);
  if (extent_.Width() < 1) extent_.XMax += 1;
  if (extent_.Height() < 1) extent_.YMax += 1;
  // A strip becomes wide enough for one cell.
  const double width = extent_.Width(), height = extent_.Height(), size = cellSize();
  if (size > width) extent_.Expand(height / kCells, 0, false);
  if (size > height) extent_.Expand(0, width / kCells, false);
  size_ = cellSize();
  columns_ = static_cast<int>(std::clamp(extent_.Width() / size_, 1.0, double{kCells}));
  rows_ = static_cast<int>(std::clamp(extent_.Height() / size_, 1.0, double{kCells}));
  // An extent of 100 by 100 grows to 140 by 140, with cells of 4.375 and 32 columns and rows. A
  // 33rd column would make 1056 cells, so none is added.
  if ((columns_ + 1) * rows_ <= kCells) ++columns_;
  if (columns_ * (rows_ + 1) <= kCells) ++rows_;
}

// The last column and row stay empty where there are others.
int PointGrid::stripOf(double value, double low, double high, int count) const {
  // This also catches a value that is not a number, which must not reach the cast to int.
  if (!(value > low)) return 1;
  const int place = value >= high ? count - 1 : static_cast<int>((value - low) / size_) + 1;
  return std::max(std::min(place, count - 1), 1);
}

void PointCells::add(PointIndexRec point) {
  if (added_.size() + sorted_.size() >= INT32_MAX)
    throw Failure{E_FAIL, L"The index cannot hold more points."};
  // The former head becomes next, so a list runs from the newest point to the oldest and ends at
  // -1.
  std::int32_t& head = heads_[grid_.cellOf(grid_.columnOf(point.x), grid_.rowOf(point.y))];
  point.next = head;
  added_.push_back(point);
  head = static_cast<std::int32_t>(added_.size() - 1);
}

void PointCells::sortIn() {
  ScratchArray<PointIndexRec> sorted;
  std::array<std::uint64_t, PointGrid::kCells + 1> starts{};
  const auto added = added_.read(), before = sorted_.read();
  for (std::size_t cell = 0; cell < PointGrid::kCells; ++cell) {
    const auto take = [&](const PointIndexRec& point) { return sorted.push_back(point), true; };
    // Linked points are newer than sorted ones; taking them first keeps the order within the cell.
    visitAdded(cell, added, take);
    visitSorted(cell, before, take);
    starts[cell + 1] = sorted.size();
  }
  sorted_ = std::move(sorted);
  starts_ = starts;
  added_ = {};
  heads_.fill(-1);
  tree_.reset();
}

void PointCells::growTree() {
  Tree tree;
  for (const PointIndexRec& point : sorted_.read()) tree.add({{point.x, point.y}}, {point.z, point.id});
  Uncancelled tracker;
  tree.build(tracker);
  tree_ = std::move(tree);
}

}  // namespace qiro::Geometry_index
