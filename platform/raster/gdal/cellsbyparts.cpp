// Views whose cells are far larger than those of the source.
#include <gdal.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "platform/com/answer.h"
#include "platform/raster/gdal/views.h"
#include "platform/raster/onmap.h"

namespace qiro::raster {
namespace {

// Warps one window at a time into a dataset in memory and keeps the last one with all its bands.
// Reading the next band of the same window then only copies cells.
class CellsByParts final : public CellSource {
 public:
  explicit CellsByParts(const View& view) : view_(view), mostRows_(rowsAtOnce(view)) {}
  const Layout& layout() const override { return view_.layout; }

  // Who reads a raster block by block asks for the same window of each band.
  void read(std::int32_t band, const Window& window, void* cells) override {
    // A window that is too high is cut from the top: with 100 rows at once, 250 become 100, 100
    // and 50. Each piece follows the one before in `cells`, as rows are stored from top to bottom.
    if (window.rows > mostRows_) {
      Window above = window, below = window;
      above.rows = mostRows_, below.row += mostRows_, below.rows -= mostRows_;
      read(band, above, cells);
      const std::size_t size = above.cells() * cellBytes(view_.layout.type);
      return read(band, below, static_cast<char*>(cells) + size);
    }
    if (!part_ || !isSame(window)) compute(window);
    readCells(part_.get(), band, {0, 0, window.columns, window.rows}, view_.layout.type, cells);
  }

 private:
  bool isSame(const Window& window) const {
    return window.column == window_.column && window.row == window_.row &&
           window.columns == window_.columns && window.rows == window_.rows;
  }
  // The window becomes a view of its own, with the corner moved and the size reduced, so that the
  // warper computes no cell outside it.
  void compute(const Window& window) {
    View part = view_;
    CellGrid& grid = part.layout.grid;
    grid.xMin += window.column * grid.cellX, grid.yMax -= window.row * grid.cellY;
    grid.columns = window.columns, grid.rows = window.rows;
    part_.reset(GDALCreate(GDALGetDriverByName("MEM"), "", window.columns, window.rows, part.layout.bands,
                           static_cast<GDALDataType>(dataTypeOf(part.layout.type)), nullptr));
    if (!part_) throw Failure{E_OUTOFMEMORY, L"There is no memory for the cells of a raster."};
    putLayout(part_.get(), part.layout);
    // The warper leaves alone what has no source below it.
    for (std::int32_t band = 1; part.layout.noData && band <= part.layout.bands; ++band)
      GDALFillRaster(GDALGetRasterBand(part_.get(), band), *part.layout.noData, 0);
    warpInto(part_.get(), part, 1, {});
    window_ = window;
  }

  View view_;
  std::int32_t mostRows_;
  // Counts only when part_ is there.
  Window window_;
  Dataset part_;
};

// Nearest neighbour by arithmetic alone: each cell copies the source cell under its centre, and
// only those source rows are read. Type and bands are the source's, so the bytes can be copied
// unchanged.
class PickedCells final : public CellSource {
 public:
  PickedCells(std::shared_ptr<CellSource> source, const CellGrid& grid)
      : source_(std::move(source)), layout_(source_->layout()) {
    layout_.grid = grid;
  }
  const Layout& layout() const override { return layout_; }

  void read(std::int32_t band, const Window& window, void* cells) override {
    const CellGrid &from = source_->layout().grid, &grid = layout_.grid;
    const std::size_t size = cellBytes(layout_.type);
    // The first and last wanted columns bound the stretch of a source row that is needed;
    // positions in `row` count from `left`.
    const std::int32_t left =
        below(grid.xMin - from.xMin, grid.cellX, window.column, from.cellX, from.columns);
    const std::int32_t right = below(grid.xMin - from.xMin, grid.cellX, window.column + window.columns - 1,
                                     from.cellX, from.columns);
    std::vector<char> row(size * static_cast<std::size_t>(right - left + 1));
    auto* to = static_cast<char*>(cells);
    for (std::int32_t i = window.row; i < window.row + window.rows; ++i) {
      // Vertical offsets are measured downwards from yMax, so they are turned round against the
      // horizontal ones.
      const std::int32_t place = below(from.yMax - grid.yMax, grid.cellY, i, from.cellY, from.rows);
      source_->read(band, {left, place, right - left + 1, 1}, row.data());
      for (std::int32_t j = window.column; j < window.column + window.columns; ++j, to += size) {
        const std::int32_t at = below(grid.xMin - from.xMin, grid.cellX, j, from.cellX, from.columns) - left;
        std::memcpy(to, row.data() + size * static_cast<std::size_t>(at), size);
      }
    }
  }

 private:
  // The cell of the source below the centre of another one.
  static std::int32_t below(double offset, double cell, std::int32_t index, double step, std::int32_t count) {
    // With no offset, cells of 100 over cells of 10 and index 2, the centre is at 250, which is
    // source cell 25. Clamping catches centres that rounding puts just outside the source.
    return std::clamp(static_cast<std::int32_t>((offset + (index + 0.5) * cell) / step), 0, count - 1);
  }

  std::shared_ptr<CellSource> source_;
  Layout layout_;
};

// Cells whose centre lies between two places.
std::pair<std::int32_t, std::int32_t> centresIn(double from, double to, double cell, std::int32_t count) {
  // Gives the first cell whose centre is not before the place. With cells of 10, from 12 to 40
  // gives 1 and 4, so cells 1, 2 and 3 with centres at 15, 25 and 35. The limits are applied
  // before the cast, as a far place would not fit into 32 bits.
  const auto first = [&](double place) {
    return static_cast<std::int32_t>(std::clamp(std::ceil(place / cell - 0.5), 0.0, 1.0 * count));
  };
  return {first(from), first(to)};
}

}  // namespace

// Null means that picking will not do for this view: another resampling, a change of system, a
// source with a mask, or no centre over the source.
std::shared_ptr<CellSource> pickedCells(const View& view) {
  const Layout &source = view.source->layout(), &wanted = view.layout;
  const auto own = std::dynamic_pointer_cast<DatasetSource>(view.source);
  // Where either system is missing, the two count as the same.
  const bool isProjected = source.system && wanted.system && !source.system->sameAs(*wanted.system);
  if (view.resampling != RSP_NearestNeighbor || isProjected ||
      (own && (own->unturned() || hasMask(own->dataset()))))
    return nullptr;
  CellGrid grid = wanted.grid;
  const WKSEnvelope room = source.grid.extent();
  const auto [left, right] =
      centresIn(room.XMin - grid.xMin, room.XMax - grid.xMin, grid.cellX, grid.columns);
  const auto [top, bottom] = centresIn(grid.yMax - room.YMax, grid.yMax - room.YMin, grid.cellY, grid.rows);
  if (left >= right || top >= bottom) return nullptr;
  // The grid shrinks to the cells that have source below their centre, so the result can be
  // smaller than the view; its own layout tells where it lies.
  grid.xMin += left * grid.cellX, grid.yMax -= top * grid.cellY;
  grid.columns = right - left, grid.rows = bottom - top;
  return std::make_shared<PickedCells>(view.source, grid);
}

std::int32_t rowsAtOnce(const View& view) {
  const Layout &source = view.source->layout(), &wanted = view.layout;
  const double turn = turnOf(wanted.system.get());
  const bool isOfPole =
      std::isfinite(turn) && source.system && holdsPole(source.grid.extent(), *source.system);
  // Near a pole one part covers at most a sixth of a turn: if a turn is 360 and a cell 0.5, that
  // is 120 rows. At least 1 is needed, since read would otherwise split off empty windows without
  // end.
  return isOfPole ? std::max(static_cast<std::int32_t>(turn / 6 / wanted.grid.cellY), 1) : wanted.grid.rows;
}

std::shared_ptr<CellSource> cellsByParts(const View& view) { return std::make_shared<CellsByParts>(view); }

}  // namespace qiro::raster
