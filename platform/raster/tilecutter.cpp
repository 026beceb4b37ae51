/*
 * Walks over a raster row by row of tiles and writes one tile with all its bands at each call of
 * next(). The place of the coming tile is kept in next_, and one buffer serves all bands in turn.
 */
#include "platform/raster/tilecutter.h"

#include <algorithm>

#include "platform/com/runningtracker.h"

namespace qiro::raster {
namespace {

constexpr std::int32_t kTile = 256, kLargestTile = 2048;

}  // namespace

TileCutter::TileCutter(std::shared_ptr<RasterFile> file, const TileKind& kind)
    : file_(std::move(file)), writer_(file_->layout(), kind) {
  // Rows that are stored one behind the other are no tiles.
  const bool isTiled = file_->tileWidth() < file_->layout().grid.columns &&
                       file_->tileWidth() <= kLargestTile && file_->tileHeight() <= kLargestTile;
  // This is the full size; next() cuts it at the edges, so 600 columns in tiles of 256 give 256,
  // 256 and 88.
  next_ = {0, 0, isTiled ? file_->tileWidth() : kTile, isTiled ? file_->tileHeight() : kTile};
}

bool TileCutter::next(std::int32_t srid, std::string& text) {
  const Layout& layout = file_->layout();
  if (next_.row >= layout.grid.rows) return false;
  // Asked before each tile, so cancelling waits for one tile at most.
  if (RunningTracker::isCancelled()) throw E_ABORT;
  const Window tile{next_.column, next_.row, std::min(next_.columns, layout.grid.columns - next_.column),
                    std::min(next_.rows, layout.grid.rows - next_.row)};
  writer_.begin(tile, srid);
  cells_.resize(tile.cells() * cellBytes(layout.type));
  for (std::int32_t band = 0; band < layout.bands; ++band) {
    file_->read(band, tile, cells_.data());
    writer_.addBand(cells_.data());
  }
  writer_.end(text);
  next_.column += next_.columns;
  if (next_.column >= layout.grid.columns) next_.column = 0, next_.row += next_.rows;
  return true;
}

}  // namespace qiro::raster
