// What tools compute with: input cells as the analysis has them, in blocks with their neighbours, and results
// that are computed block by block.
#pragma once

#include <functional>
#include <vector>

#include "rastertool.h"

namespace rastertools {

inline constexpr float kMissing = -3.402823466e+38F;  // in results; in blocks missing cells are not a number

template <class Number>
inline constexpr rstPixelType kPixelType = sizeof(Number) == sizeof(float) ? PixelF32 : PixelF64;

// The cells of the analysis, for a result of a type.
raster::Layout layoutOf(IRasterAnalysisEnvironment* environment, rstPixelType type = PixelF32);

// An input in the cells of the analysis: its own where they fit, else brought there. `Number` is float, or
// double for numbers that float would round.
template <class Number>
class BasicInputCells {
 public:
  // `margin`: so many cells around a block are looked at. They may lie outside of the analysis.
  // `resampling`: what cells have that do not fit. Classes are repeated; a surface has heights in between.
  BasicInputCells(IGeoDataset* input, IRasterAnalysisEnvironment* environment, std::int32_t margin = 0,
                  rstResamplingTypes resampling = RSP_NearestNeighbor);

  // Rows of a block with its margin on all sides; valid until the next call.
  struct Block {
    const Number* cells;
    std::ptrdiff_t stride;                                                      // from one row to the next
    const Number* row(std::int32_t row) const { return cells + row * stride; }  // from the margin's first
  };
  Block read(const raster::Window& block, std::int32_t band = 0);

 private:
  std::shared_ptr<raster::CellSource> cells_;
  std::int32_t margin_;
  std::vector<Number> block_;
};
using InputCells = BasicInputCells<float>;

// Whether the numbers of an input may have more digits than float keeps.
bool needsDouble(IGeoDataset* input);

// One band of floating-point cells. `compute` fills a block; what is not a number is missing.
template <class Number>
class BasicComputedCells final : public raster::CellSource {
 public:
  using Compute = std::function<void(const raster::Window& block, Number* cells)>;
  BasicComputedCells(const raster::Layout& layout, Compute compute)
      : layout_(layout), compute_(std::move(compute)) {}
  const raster::Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const raster::Window& block, void* cells) override;

 private:
  raster::Layout layout_;
  Compute compute_;
};
using ComputedCells = BasicComputedCells<float>;

// The same cells as whole numbers.
std::shared_ptr<raster::CellSource> wholeNumbers(std::shared_ptr<raster::CellSource> cells);

// The mask of the analysis, a raster or features: where it has no cells, no results are wanted. Null for
// none.
std::shared_ptr<InputCells> maskOf(IRasterAnalysisEnvironment* environment);
// The cells where the mask of the analysis has some too; all of them without a mask.
std::shared_ptr<raster::CellSource> masked(std::shared_ptr<raster::CellSource> cells,
                                           IRasterAnalysisEnvironment* environment);

}  // namespace rastertools
