// SurfaceCells: the heights of a surface in the cells of the analysis, for tools that look at how they change. Where
// the surface has other cells, heights lie between those of its own: repeated ones would be steps.
//
//   SurfaceCells<float> heights(surface, environment, 1);
//   const auto around = heights.read(block);  // what is not a number is missing, or not known
#pragma once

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
  std::int32_t margin_;
  std::unique_ptr<InputCells>
      known_;  // how much of a height comes from cells that are there; null where all does
  BasicInputCells<Number> heights_;
  std::vector<Number> block_;
};

}  // namespace rastertools
