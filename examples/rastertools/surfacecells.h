// SurfaceCells: the heights of a surface in the cells of the analysis, for tools that look at how they change. Where
// the surface has other cells, heights lie between those of its own: repeated ones would be steps.
//
//   SurfaceCells<float> heights(surface, environment, 1);
//   const auto around = heights.read(block);  // what is not a number is missing, or not known
#pragma once

#include <algorithm>
#include <array>
#include <optional>

#include "operators.h"

namespace rastertools {

template <class Number>
class SurfaceCells {
 public:
  // `margin`: as many cells around a block are read, too.
  SurfaceCells(IGeoDataset* surface, IRasterAnalysisEnvironment* environment, std::int32_t margin);

  using Block = typename BasicInputCells<Number>::Block;
  Block read(const raster::Window& block);
  // Whether heights come from between those of the surface's own cells.
  bool liesBetween() const { return half_.larger() > 0; }
  // Then, for a cell of the last block whose own height is known, and not all of those around it: three rows of
  // three. Within half a cell of its ends the surface goes on as it comes from the other side. Empty where it ends
  // beside the cell.
  std::optional<std::array<Number, 9>> around(std::int32_t row, std::int32_t column) const;

 private:
  // Half a cell of the surface, in cells of the analysis. So near to its edge, and to missing cells, it has no heights
  // on all sides, and those that are there would be repeated. 0 where no half cell counts.
  struct Half {
    std::int32_t columns, rows;
    bool isTurned;  // on another map what lies across a corner is further away than one cell
    std::int32_t larger() const { return std::max(columns, rows); }
  };
  static Half halfOf(IGeoDataset* surface, IRasterAnalysisEnvironment* environment);

  const std::int32_t margin_;
  const Half half_;
  BasicInputCells<Number> cells_;
  Block heights_{};
  std::vector<Number> known_;
  std::ptrdiff_t stride_ = 0;  // of what is known
};

}  // namespace rastertools
