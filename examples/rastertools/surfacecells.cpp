#include "surfacecells.h"

#include <algorithm>
#include <cmath>

#include "platform/raster/rasterengine.h"

namespace rastertools {
namespace {

// Within half a cell of its edge, and of missing cells, a surface has no heights on all sides, and those that are
// there would be repeated. Null where no half cell counts: the analysis has the same cells, or far larger ones.
std::unique_ptr<InputCells> knownPartOf(IGeoDataset* surface, IRasterAnalysisEnvironment* environment,
                                        std::int32_t margin) {
  constexpr double kFarSmaller = 0.75;
  raster::Layout layout = layoutOf(environment);
  const raster::CellGrid analysis = layout.grid;
  const auto stored = cellsOf(surface);
  const raster::Layout& own = raster::outlineOf(*stored);
  const raster::CellGrid there = raster::projected(own.grid, own.system.get(), layout.system.get());
  const bool isSame = there == own.grid && own.grid.isAligned(analysis);
  if (isSame || std::max(there.cellX, there.cellY) < kFarSmaller * analysis.cellX) return nullptr;

  layout.system = own.system;
  layout.grid = own.grid;
  layout.grid.xMin -= own.grid.cellX, layout.grid.yMax += own.grid.cellY;
  layout.grid.columns += 2, layout.grid.rows += 2;
  const auto cells = std::make_shared<InputCells>(query<IGeoDataset>(rasterOf(stored)).get(), layout.grid);
  const auto isThere = std::make_shared<ComputedCells>(layout, [=](const raster::Window& block, float* part) {
    const float* const heights = cells->read(block).cells;
    std::transform(heights, heights + block.cells(), part,
                   [](float height) { return std::isnan(height) ? 0.0F : 1.0F; });
  });
  return std::make_unique<InputCells>(query<IGeoDataset>(rasterOf(isThere)).get(), environment, margin,
                                      RSP_BilinearInterpolation);
}

}  // namespace

template <class Number>
SurfaceCells<Number>::SurfaceCells(IGeoDataset* surface, IRasterAnalysisEnvironment* environment,
                                   std::int32_t margin)
    : margin_(margin),
      known_(knownPartOf(surface, environment, margin)),
      heights_(surface, environment, margin, RSP_BilinearInterpolation) {}

template <class Number>
typename SurfaceCells<Number>::Block SurfaceCells<Number>::read(const raster::Window& block) {
  constexpr float kAll = 0.999F;
  const Block heights = heights_.read(block);
  if (!known_) return heights;
  const float* const known = known_->read(block).cells;
  block_.resize(static_cast<std::size_t>(heights.stride * (block.rows + 2 * margin_)));
  for (std::size_t i = 0; i < block_.size(); ++i)
    block_[i] = known[i] > kAll ? heights.cells[i] : std::numeric_limits<Number>::quiet_NaN();
  return {block_.data(), heights.stride};
}

template class SurfaceCells<float>;
template class SurfaceCells<double>;

}  // namespace rastertools
