// PointCells: points by the cells of a grid, as many as the disk holds.
//
//   PointCells cells(extent);
//   cells.add({x, y, z, id, 0});   …
//   cells.visit(window, radius, [&](const PointIndexRec& point) { …; return true; });   // false ends it
//
// Cells are visited row by row, the points of each from the newest to the oldest. Those of a cell stand side
// by side; new ones are linked in front of them until they are worth being sorted in.
#pragma once

#include <array>
#include <vector>

#include "platform/geometry/wks.h"
#include "platform/os/scratchfile.h"
#include "qiro/spatialindex/pointindex.h"

namespace qiro::Geometry_index {

// At most 1024 square cells over an extent that is widened by a fifth on each side. Columns and rows count
// from 1; what lies outside belongs to the cells at the border.
class PointGrid {
 public:
  static constexpr int kCells = 1024;

  explicit PointGrid(WKSEnvelope extent);

  int columnOf(double x) const { return placeOf(x, extent_.XMin, extent_.XMax, columns_); }
  int rowOf(double y) const { return placeOf(y, extent_.YMin, extent_.YMax, rows_); }
  std::size_t cellOf(int column, int row) const {
    return static_cast<std::size_t>((row - 1) * columns_ + column - 1);
  }
  int lastColumn() const { return std::max(columns_ - 1, 1); }
  int lastRow() const { return std::max(rows_ - 1, 1); }

 private:
  int placeOf(double value, double low, double high, int count) const;

  WKSEnvelope extent_;
  double size_ = 1;
  int columns_ = 1, rows_ = 1;
};

class PointCells {
 public:
  explicit PointCells(const WKSEnvelope& extent) : grid_(extent) { heads_.fill(-1); }

  void add(PointIndexRec point);

  // The points of all cells that a box, grown by the radius, meets; all points for -0.5 or less.
  template <class Visit>
  void visit(const WKSEnvelope& box, double radius, Visit visit) {
    const bool isEverywhere = !(radius > -0.5);
    const int left = isEverywhere ? 1 : grid_.columnOf(box.XMin - radius),
              right = isEverywhere ? grid_.lastColumn() : grid_.columnOf(box.XMax + radius),
              bottom = isEverywhere ? 1 : grid_.rowOf(box.YMin - radius),
              top = isEverywhere ? grid_.lastRow() : grid_.rowOf(box.YMax + radius);
    if (isWorthSorting()) sortIn();
    const auto added = added_.read(), sorted = sorted_.read();
    for (int row = bottom; row <= top; ++row) {
      for (int column = left; column <= right; ++column) {
        if (!visitCell(grid_.cellOf(column, row), added, sorted, visit)) return;
      }
    }
  }

 private:
  using Points = std::span<const PointIndexRec>;

  template <class Visit>
  bool visitCell(std::size_t cell, Points added, Points sorted, Visit&& visit) const {
    for (std::int32_t i = heads_[cell]; i >= 0; i = added[static_cast<std::size_t>(i)].next) {
      if (!visit(added[static_cast<std::size_t>(i)])) return false;
    }
    for (const PointIndexRec& point : sorted.subspan(starts_[cell], starts_[cell + 1] - starts_[cell])) {
      if (!visit(point)) return false;
    }
    return true;
  }
  bool isWorthSorting() const { return added_.size() > 1000 && added_.size() > sorted_.size() / 8; }
  void sortIn();

  PointGrid grid_;
  std::array<std::int32_t, PointGrid::kCells> heads_;
  ScratchArray<PointIndexRec> added_;
  std::array<std::uint64_t, PointGrid::kCells + 1> starts_{};
  ScratchArray<PointIndexRec> sorted_;
};

}  // namespace qiro::Geometry_index
