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
  // `shift`: how far it lies from the source; `first`: its first column there.
  TurnedCells(std::shared_ptr<CellSource> source, double shift, std::int32_t first)
      : source_(std::move(source)), layout_(source_->layout()), first_(first) {
    layout_.grid.xMin += shift;
  }
  const Layout& layout() const override { return layout_; }

  // In two pieces where the window has the source's ends in its middle.
  void read(std::int32_t band, const Window& window, void* cells) override {
    const std::int32_t turn = layout_.grid.columns, from = (window.column + first_) % turn;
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
  const std::int32_t first_;
  std::vector<std::byte> piece_;
};

// Whether it reaches once around the earth.
bool isRound(const CellGrid& grid, double turn) {
  constexpr double kNearly = 1e-3;  // of a cell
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
  if (isCovered || !layout.system || layout.system->kind() != CoordinateSystem::Kind::geographic)
    return source;
  if (wanted.system && !wanted.system->sameAs(*layout.system)) return source;
  // What a mask hides would be numbers in other cells.
  const auto file = std::dynamic_pointer_cast<RasterFile>(source);
  if (file && file->hasMask()) return source;
  // As near to the middle of what is wanted as whole turns allow, or whole cells where it has no ends.
  const double turn = 2 * std::numbers::pi / layout.system->unit();
  const double step = isRound(grid, turn) ? grid.cellX : turn;
  const double steps =
      std::round(((extent.XMin + extent.XMax) / 2 - (grid.xMin + grid.extent().XMax) / 2) / step);
  const bool hasMore = commonWidth(grid, grid.xMin + steps * step, extent) >
                       std::max(commonWidth(grid, grid.xMin, extent), 0.0) + grid.cellX / 2;
  if (!hasMore) return source;
  const double first = isRound(grid, turn) ? std::fmod(steps, grid.columns) : 0;
  return std::make_shared<TurnedCells>(source, steps * step,
                                       static_cast<std::int32_t>(first < 0 ? first + grid.columns : first));
}

}  // namespace qiro::raster
