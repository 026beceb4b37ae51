#include "platform/raster/roundearth.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <vector>

#include "platform/raster/rasterfile.h"

namespace qiro::raster {
namespace {

class TurnedCells final : public CellSource {
 public:
  TurnedCells(std::shared_ptr<CellSource> source, std::int32_t first)
      : source_(std::move(source)), layout_(source_->layout()), first_(first) {
    layout_.grid.xMin += first * layout_.grid.cellX;
  }
  const Layout& layout() const override { return layout_; }

  // In two pieces where the window has the source's ends in its middle.
  void read(std::int32_t band, const Window& window, void* cells) override {
    const std::int32_t turn = layout_.grid.columns, from = ((window.column + first_) % turn + turn) % turn;
    const std::int32_t before = std::min(window.columns, turn - from);
    if (before == window.columns) return source_->read(band, {from, window.row, before, window.rows}, cells);
    copy(band, {from, window.row, before, window.rows}, 0, window.columns, cells);
    copy(band, {0, window.row, window.columns - before, window.rows}, before, window.columns, cells);
  }

 private:
  void copy(std::int32_t band, const Window& piece, std::int32_t column, std::int32_t columns, void* cells) {
    const std::size_t size = cellBytes(layout_.type), length = static_cast<std::size_t>(piece.columns) * size;
    piece_.resize(piece.cells() * size);
    source_->read(band, piece, piece_.data());
    for (std::size_t row = 0; row < static_cast<std::size_t>(piece.rows); ++row) {
      const std::size_t place = row * static_cast<std::size_t>(columns) + static_cast<std::size_t>(column);
      std::memcpy(static_cast<std::byte*>(cells) + place * size, piece_.data() + row * length, length);
    }
  }

  const std::shared_ptr<CellSource> source_;
  Layout layout_;
  const std::int32_t first_;  // column of the source, counted on beyond its ends
  std::vector<std::byte> piece_;
};

bool isAroundTheEarth(const Layout& layout) {
  constexpr double kNearly = 1e-3;  // of a cell
  const CellGrid& grid = layout.grid;
  if (!layout.system || layout.system->kind() != CoordinateSystem::Kind::geographic) return false;
  const double turn = 2 * std::numbers::pi / layout.system->unit();
  return std::abs(grid.columns * grid.cellX - turn) < kNearly * grid.cellX;
}

double commonWidth(const CellGrid& grid, double west, const WKSEnvelope& wanted) {
  return std::min(west + grid.columns * grid.cellX, wanted.XMax) - std::max(west, wanted.XMin);
}

}  // namespace

std::shared_ptr<CellSource> beginningFor(const Layout& wanted, const std::shared_ptr<CellSource>& source) {
  const Layout& layout = outlineOf(*source);
  const CellGrid& grid = layout.grid;
  const WKSEnvelope extent = wanted.grid.extent();
  const bool isCovered = extent.XMin >= grid.xMin && extent.XMax <= grid.extent().XMax;
  if (isCovered || !isAroundTheEarth(layout)) return source;
  if (wanted.system && !wanted.system->sameAs(*layout.system)) return source;
  // What a mask hides would be numbers in other cells.
  const auto file = std::dynamic_pointer_cast<RasterFile>(source);
  if (file && file->hasMask()) return source;
  // One turn around the middle of what is wanted.
  const double shift = (extent.XMin + extent.XMax) / 2 - (grid.xMin + grid.extent().XMax) / 2;
  const double first = std::round(shift / grid.cellX);
  const bool hasMore = commonWidth(grid, grid.xMin + first * grid.cellX, extent) >
                       commonWidth(grid, grid.xMin, extent) + grid.cellX / 2;
  return hasMore ? std::make_shared<TurnedCells>(source, static_cast<std::int32_t>(first)) : source;
}

}  // namespace qiro::raster
