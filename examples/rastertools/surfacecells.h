// SurfaceCells: the heights of a surface in the cells of the analysis, for tools that look at how they change. Where
// the surface has other cells, heights lie between those of its own: repeated ones would be steps.
//
//   SurfaceCells<float> heights(surface, environment, 1);
//   const auto around = heights.read(block);  // what is not a number is missing, or not known
#pragma once

#include <algorithm>

#include "operators.h"

namespace rastertools {

template <class Number>
class SurfaceCells {
 public:
  // `margin`: as many cells around a block are read, too.
  SurfaceCells(IGeoDataset* surface, IRasterAnalysisEnvironment* environment, std::int32_t margin);

  using Block = typename BasicInputCells<Number>::Block;
  Block read(const raster::Window& block);

 private:
  // Half a cell of the surface, in cells of the analysis. So near to its edge, and to missing cells, it has no heights
  // on all sides, and those that are there would be repeated. 0 where no half cell counts.
  struct Half {
    std::int32_t columns, rows;
    std::int32_t larger() const { return std::max(columns, rows); }
  };
  static Half halfOf(IGeoDataset* surface, IRasterAnalysisEnvironment* environment);

  const std::int32_t margin_;
  const Half half_;
  BasicInputCells<Number> heights_;
  std::vector<Number> known_;
};

}  // namespace rastertools
