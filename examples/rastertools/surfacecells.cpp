/*
 * Reads the heights of a surface block by block on the grid of the analysis. Construction measures
 * half a cell of the surface in cells of the analysis, and read fetches that many more around each
 * block. Where a half counts, a height is kept only if those half a cell away are there too;
 * otherwise it becomes not a number. For a kept cell with gaps beside it, around fills them from
 * the opposite side, out of what the last read left in the object.
 */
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
  // The half is rounded up: cells of 30 in an analysis of 10 give 1.5, and so 2. kRounded comes
  // off first, so that 20 in 10 stays 1 even if the division ends slightly above it.
  constexpr double kFarSmaller = 0.75, kRounded = 0.01, kMostLookedAt = 64;
  if (fits || own < kFarSmaller * cell) return 0;
  return static_cast<std::int32_t>(std::min(std::ceil(own / cell / 2 - kRounded), kMostLookedAt));
}

// How many times as long as wide cells are on the ground, or as wide as long.
double stretch(const raster::Layout& layout) {
  const raster::CellGrid& grid = layout.grid;
  const bool isInDegrees = layout.system && layout.system->kind() == CoordinateSystem::Kind::geographic;
  // A degree of longitude shrinks with the cosine of the latitude, taken here at the middle row.
  // At 60 degrees a cell that is square in degrees is half as wide as long, which makes the
  // stretch 2.
  const double middle = grid.yMax - grid.rows * grid.cellY / 2,
               width = grid.cellX * (isInDegrees ? std::cos(middle * layout.system->unit()) : 1);
  return std::max(width / grid.cellY, grid.cellY / width);
}

ComPtr<IGeoDataset> withoutSeam(IGeoDataset* surface) {
  const auto cells = cellsOf(surface), whole = raster::withoutSeam(cells);
  return whole == cells ? surface : query<IGeoDataset>(rasterOf(whole, query<IRaster>(surface).get()));
}

}  // namespace

template <class Number>
typename SurfaceCells<Number>::Half SurfaceCells<Number>::halfOf(IGeoDataset* surface,
                                                                 IRasterAnalysisEnvironment* environment) {
  const auto cells = cellsOf(surface);
  const raster::Layout &own = raster::outlineOf(*cells), analysis = layoutOf(environment);
  const raster::CellGrid there = raster::projected(own.grid, own.system.get(), analysis.system.get());
  const bool isSameMap = there == own.grid;
  // Each copy takes its other direction from the analysis, so that columns can fit where rows do
  // not, and the other way round.
  raster::CellGrid columns = there, rows = there;
  columns.yMax = analysis.grid.yMax, columns.cellY = analysis.grid.cellY;
  rows.xMin = analysis.grid.xMin, rows.cellX = analysis.grid.cellX;
  Half half{halfIn(there.cellX, analysis.grid.cellX, isSameMap && columns.isAligned(analysis.grid)),
            halfIn(there.cellY, analysis.grid.cellY, isSameMap && rows.isAligned(analysis.grid)), false};
  // Further than this from a cell, on a map that is turned, may lie another one than that across its corner.
  constexpr double kNear = 0.85;
  // The distance looked at, in cells of the surface. Cells of 30 in an analysis of 10 give 2 * 10
  // / 30 = 0.67; a stretch of 1.3 makes that 0.87, which is beyond kNear.
  const double reach = std::max(half.columns * analysis.grid.cellX / there.cellX,
                                half.rows * analysis.grid.cellY / there.cellY);
  half.isTurned = !isSameMap && reach * stretch(own) > kNear;
  return half;
}

// half_ has to stay declared before cells_ in the class: members are built in that order, and the
// margin of cells_ is made from it.
template <class Number>
SurfaceCells<Number>::SurfaceCells(IGeoDataset* surface, IRasterAnalysisEnvironment* environment,
                                   std::int32_t margin)
    : margin_(margin),
      half_(halfOf(surface, environment)),
      cells_(withoutSeam(surface).get(), environment, margin + half_.larger(), RSP_BilinearInterpolation) {}

template <class Number>
typename SurfaceCells<Number>::Block SurfaceCells<Number>::read(const raster::Window& block) {
  heights_ = cells_.read(block);
  const std::int32_t around = half_.larger(), side = half_.columns;
  if (around == 0) return heights_;
  const std::int32_t columns = block.columns + 2 * margin_, rows = block.rows + 2 * margin_;
  known_.resize(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows));
  Number* known = known_.data();
  for (std::int32_t row = around; row < around + rows; ++row, known += columns) {
    const Number *const above = heights_.row(row - half_.rows) + around,
                        *const here = heights_.row(row) + around,
                        *const below = heights_.row(row + half_.rows) + around;
    for (std::int32_t i = 0; i < columns; ++i) {
      // The sum is only a test: a single height that is not a number makes all of it not a number.
      const Number beside = above[i] + here[i - side] + here[i + side] + below[i],
                   across = half_.isTurned
                                ? 0
                                : above[i - side] + above[i + side] + below[i - side] + below[i + side];
      known[i] = std::isnan(beside + across) ? std::numeric_limits<Number>::quiet_NaN() : here[i];
    }
  }
  stride_ = columns;
  return {known_.data(), columns};
}

template <class Number>
std::optional<std::array<Number, 9>> SurfaceCells<Number>::around(std::int32_t row,
                                                                  std::int32_t column) const {
  // Needs an earlier read, a half above 0 and a margin of at least 1: without a half known_ is
  // never filled, and the neighbours of cells at the block's edge come from the margin.
  const std::int32_t half = half_.larger();
  const auto known = [&](std::int32_t down, std::int32_t right) {
    return known_[static_cast<std::size_t>((row + margin_ + down) * stride_ + column + margin_ + right)];
  };
  const auto height = [&](std::int32_t down, std::int32_t right) {
    return heights_.row(row + margin_ + half + down)[column + margin_ + half + right];
  };
  // Where rows or columns are those of the surface, the next one has to be there.
  for (const std::int32_t down : {-1, 0, 1}) {
    for (const std::int32_t right : {-1, 0, 1}) {
      const bool counts = !half_.isTurned || down == 0 || right == 0;
      // Where a half is 0, read compared a row or column with itself. A step of at least 1 tests
      // the real neighbour.
      if (counts && std::isnan(height(down * std::max(half_.rows, 1), right * std::max(half_.columns, 1))))
        return {};
    }
  }
  const Number here = known(0, 0);
  const auto beside = [&](std::int32_t down, std::int32_t right) {
    if (!std::isnan(known(down, right))) return known(down, right);
    // Goes on in a straight line: 8 in the west and 10 here make an unknown east 12. If the west
    // is unknown as well, the interpolated height is taken.
    const Number goesOn = 2 * here - known(-down, -right);
    return std::isnan(goesOn) ? height(down, right) : goesOn;
  };
  const Number north = beside(-1, 0), west = beside(0, -1), east = beside(0, 1), south = beside(1, 0);
  const auto across = [&](std::int32_t down, std::int32_t right) {
    const Number there = known(down, right);
    // A missing corner lies on the plane through its two sides: north 12 and east 11 around 10
    // give 13.
    return std::isnan(there) ? (down < 0 ? north : south) + (right < 0 ? west : east) - here : there;
  };
  return std::array{across(-1, -1), north,         across(-1, 1), west,        here,
                    east,           across(1, -1), south,         across(1, 1)};
}

// The members are defined in this file, so a tool can use only the number types named here.
template class SurfaceCells<float>;
template class SurfaceCells<double>;

}  // namespace rastertools
