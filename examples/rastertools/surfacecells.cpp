#include "surfacecells.h"

#include <algorithm>
#include <cmath>

#include "platform/raster/rasterengine.h"
#include "platform/raster/roundearth.h"

namespace rastertools {
namespace {

// `fits`: the cells of both are the same. Of cells that are more than a hundred times as long not all of the half is
// looked at, as blocks would have more neighbours than cells.
std::int32_t halfIn(double own, double cell, bool fits) {
  constexpr double kFarSmaller = 0.75, kRounded = 0.01, kMostLookedAt = 64;
  if (fits || own < kFarSmaller * cell) return 0;
  return static_cast<std::int32_t>(std::min(std::ceil(own / cell / 2 - kRounded), kMostLookedAt));
}

ComPtr<IGeoDataset> withoutSeam(IGeoDataset* surface) {
  const auto cells = cellsOf(surface), whole = raster::withoutSeam(cells);
  return whole == cells ? surface : query<IGeoDataset>(rasterOf(whole));
}

}  // namespace

template <class Number>
typename SurfaceCells<Number>::Half SurfaceCells<Number>::halfOf(IGeoDataset* surface,
                                                                 IRasterAnalysisEnvironment* environment) {
  const auto cells = cellsOf(surface);
  const raster::Layout &own = raster::outlineOf(*cells), analysis = layoutOf(environment);
  const raster::CellGrid there = raster::projected(own.grid, own.system.get(), analysis.system.get());
  const bool isSameMap = there == own.grid;
  raster::CellGrid columns = there, rows = there;
  columns.yMax = analysis.grid.yMax, columns.cellY = analysis.grid.cellY;
  rows.xMin = analysis.grid.xMin, rows.cellX = analysis.grid.cellX;
  return {halfIn(there.cellX, analysis.grid.cellX, isSameMap && columns.isAligned(analysis.grid)),
          halfIn(there.cellY, analysis.grid.cellY, isSameMap && rows.isAligned(analysis.grid))};
}

template <class Number>
SurfaceCells<Number>::SurfaceCells(IGeoDataset* surface, IRasterAnalysisEnvironment* environment,
                                   std::int32_t margin)
    : margin_(margin),
      half_(halfOf(surface, environment)),
      heights_(withoutSeam(surface).get(), environment, margin + half_.larger(), RSP_BilinearInterpolation) {}

template <class Number>
typename SurfaceCells<Number>::Block SurfaceCells<Number>::read(const raster::Window& block) {
  const Block heights = heights_.read(block);
  const std::int32_t around = half_.larger(), side = half_.columns;
  if (around == 0) return heights;
  const std::int32_t columns = block.columns + 2 * margin_, rows = block.rows + 2 * margin_;
  known_.resize(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows));
  Number* known = known_.data();
  for (std::int32_t row = around; row < around + rows; ++row, known += columns) {
    const Number *const above = heights.row(row - half_.rows) + around,
                        *const here = heights.row(row) + around,
                        *const below = heights.row(row + half_.rows) + around;
    for (std::int32_t i = 0; i < columns; ++i) {
      const Number beside = above[i - side] + above[i] + above[i + side] + here[i - side] + here[i + side] +
                            below[i - side] + below[i] + below[i + side];
      known[i] = std::isnan(beside) ? beside : here[i];
    }
  }
  return {known_.data(), columns};
}

template class SurfaceCells<float>;
template class SurfaceCells<double>;

}  // namespace rastertools
