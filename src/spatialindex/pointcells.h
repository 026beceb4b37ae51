// PointCells: points by the cells of a grid, as many as the disk holds.
//
//   PointCells cells(extent);
//   cells.add({x, y, z, id, 0});   …
//   cells.visit(window, radius, [&](const PointIndexRec& point) { …; return true; });   // false ends it
//   cells.nearestFirst(window, radius, visit);   // the same points; the visitor may lower the radius
//
// Cells are visited row by row, the points of each from the newest to the oldest. Those of a cell stand side
// by side; new ones are linked in front of them until they are worth being sorted in. Where the order does
// not matter, a tree over the sorted ones finds the nearest: few cells hold many points each.
#pragma once

#include <array>
#include <optional>

#include "platform/geometry/planarmetric.h"
#include "platform/os/scratchfile.h"
#include "qiro/spatialindex/pointindex.h"
#include "src/spatialindex/pagingquadtree.h"

namespace qiro::Geometry_index {

// At most 1024 square cells over an extent that is widened by a fifth on each side. Columns and rows count
// from 1; what lies outside belongs to the cells at the border.
class PointGrid {
 public:
  static constexpr int kCells = 1024;

  explicit PointGrid(WKSEnvelope extent);

  int columnOf(double x) const { return stripOf(x, extent_.XMin, extent_.XMax, columns_); }
  int rowOf(double y) const { return stripOf(y, extent_.YMin, extent_.YMax, rows_); }
  std::size_t cellOf(int column, int row) const {
    return static_cast<std::size_t>((row - 1) * columns_ + column - 1);
  }
  int lastColumn() const { return std::max(columns_ - 1, 1); }
  int lastRow() const { return std::max(rows_ - 1, 1); }

 private:
  int stripOf(double value, double low, double high, int count) const;  // a column or a row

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
    if (isWorthSorting()) sortIn();
    const auto added = added_.read(), sorted = sorted_.read();
    forEachCell(box, radius, [&](std::size_t cell) {
      return visitAdded(cell, added, visit) && visitSorted(cell, sorted, visit);
    });
  }

  // The points within the absolute radius of a box, and some others.
  template <class Visit>
  void nearestFirst(const WKSEnvelope& box, const double& radius, Visit visit) {
    if (isWorthSorting()) sortIn();
    if (!tree_) growTree();
    Box<2> from;
    from.add(PlanarMetric::Point{{box.XMin, box.YMin}});
    from.add(PlanarMetric::Point{{box.XMax, box.YMax}});
    const PlanarMetric metric;
    double reach = metric.reachOf(radius);
    bool goesOn = true;
    tree_->nearestFirst(from, reach, [&](const auto& entry, double) {
      const WKSPoint at = entry.extent.at;
      goesOn = visit(PointIndexRec{at.X, at.Y, entry.piece.z, entry.piece.id, 0});
      reach = metric.reachOf(radius);
      return goesOn;
    });
    const auto added = added_.read();
    if (!goesOn || added.empty()) return;
    forEachCell(box, std::fabs(radius), [&](std::size_t cell) { return visitAdded(cell, added, visit); });
  }

 private:
  using Points = std::span<const PointIndexRec>;

  struct TreePiece {
    double z;
    std::int32_t id;
    bool isFirst = false;  // nobody counts
  };
  using Tree = Paging_quad_tree<PlanarMetric::Point, TreePiece>;

  template <class Visit>
  void forEachCell(const WKSEnvelope& box, double radius, Visit visitCell) const {
    const bool isEverywhere = !(radius > -0.5);
    const int left = isEverywhere ? 1 : grid_.columnOf(box.XMin - radius),
              right = isEverywhere ? grid_.lastColumn() : grid_.columnOf(box.XMax + radius),
              bottom = isEverywhere ? 1 : grid_.rowOf(box.YMin - radius),
              top = isEverywhere ? grid_.lastRow() : grid_.rowOf(box.YMax + radius);
    for (int row = bottom; row <= top; ++row) {
      for (int column = left; column <= right; ++column) {
        if (!visitCell(grid_.cellOf(column, row))) return;
      }
    }
  }
  template <class Visit>
  bool visitAdded(std::size_t cell, Points added, Visit&& visit) const {
    for (std::int32_t i = heads_[cell]; i >= 0; i = added[static_cast<std::size_t>(i)].next) {
      if (!visit(added[static_cast<std::size_t>(i)])) return false;
    }
    return true;
  }
  template <class Visit>
  bool visitSorted(std::size_t cell, Points sorted, Visit&& visit) const {
    for (const PointIndexRec& point : sorted.subspan(starts_[cell], starts_[cell + 1] - starts_[cell])) {
      if (!visit(point)) return false;
    }
    return true;
  }
  bool isWorthSorting() const { return added_.size() > 1000 && added_.size() > sorted_.size() / 8; }
  void sortIn();
  void growTree();

  PointGrid grid_;
  std::array<std::int32_t, PointGrid::kCells> heads_;
  ScratchArray<PointIndexRec> added_;
  std::array<std::uint64_t, PointGrid::kCells + 1> starts_{};
  ScratchArray<PointIndexRec> sorted_;
  std::optional<Tree> tree_;  // over the sorted ones, when it was asked for
};

}  // namespace qiro::Geometry_index
