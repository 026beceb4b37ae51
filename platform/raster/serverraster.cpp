/*
 * Serves windows of cells out of a table of tiles, keeping in memory, as blocks, what it has
 * fetched. The constructor refuses forms that it cannot show and settles one cell type and one
 * missing value for all bands. After that read() walks over the rows of blocks that a window
 * touches; where a block is lacking, load() makes room, fills new blocks with missing cells and
 * lets put() lay each arriving tile over them. The steps share blocks_, memory_ and uses_, so a
 * block that is added or dropped must be counted in memory_ too.
 */
#include "platform/raster/serverraster.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>

#include "platform/geometry/heightsystem.h"
#include "platform/geometry/spatialreference.h"
#include "platform/os/utf8.h"

namespace qiro::raster {
namespace {

// In bytes, for each open raster. A single row of blocks that needs more is loaded all the same.
constexpr std::size_t kMemory = 96 << 20;

// Rounds, since a quotient of doubles may end just short of the whole number: 255.9999 has to
// become 256 and not 255.
std::int32_t stepsIn(double distance, double step) {
  return static_cast<std::int32_t>(std::lround(distance / step));
}

// Windows that do not meet give counts of zero or less: columns 0 to 255 against a window from 300
// on give 256 - 300 = -44.
Window common(const Window& one, const Window& other) {
  const std::int32_t column = std::max(one.column, other.column), row = std::max(one.row, other.row);
  return {column, row, std::min(one.column + one.columns, other.column + other.columns) - column,
          std::min(one.row + one.rows, other.row + other.rows) - row};
}

// Copies the cells that two places have in common.
void copyCells(const char* from, const Window& source, char* to, const Window& target, std::size_t bytes) {
  const Window both = common(source, target);
  // A negative count would become a huge size in memcpy. Rows need no such test, as the loop then
  // does not run.
  if (both.columns <= 0) return;
  // The offset of a row's first common cell. With 4 bytes a cell, column 300 in row 2 of a place
  // that begins at column 256, row 0 and is 256 wide lies at (2 * 256 + 44) * 4 = 2224.
  const auto at = [&](const Window& place, std::int32_t row) {
    return (static_cast<std::size_t>(row - place.row) * static_cast<std::size_t>(place.columns) +
            static_cast<std::size_t>(both.column - place.column)) *
           bytes;
  };
  for (std::int32_t row = both.row; row < both.row + both.rows; ++row)
    std::memcpy(to + at(target, row), from + at(source, row), static_cast<std::size_t>(both.columns) * bytes);
}

}  // namespace

ServerRaster::ServerRaster(ComPtr<WorkspaceObject> workspace, store::TiledRaster raster, SaidBeside beside)
    : workspace_(std::move(workspace)),
      raster_(std::move(raster)),
      beside_(std::move(beside)),
      path_(workspace_->store().path() + L"/" + raster_.name) {
  // Has to come first: settleCells() uses what tileKind() finds without asking whether it is null.
  refuseOddForm();
  layout_.grid = {raster_.xMin, raster_.yMax, raster_.cellX, raster_.cellY, raster_.columns, raster_.rows};
  layout_.system = withHeightsOf(beside_.system.get(), coordinateSystemOf(raster_.reference.get()));
  layout_.bands = static_cast<std::int32_t>(raster_.cells.size());
  settleCells();
  // One entry for each band, even where nothing was said about it; statistics() would throw
  // otherwise.
  beside_.extras.bands.resize(raster_.cells.size());
  beside_.statistics.resize(raster_.cells.size());
}

// The first band's own kind counts only if all bands share it and settleCells() has kept its type.
// So bands that are all "8BSI" can stay signed bytes, although their cells are PixelS16 in memory.
const TileKind& ServerRaster::kind() const {
  const TileKind* const first = tileKind(raster_.cells.front());
  const bool isOfAll = std::ranges::count(raster_.cells, raster_.cells.front()) == std::ssize(raster_.cells);
  return isOfAll && first->type == layout_.type ? *first : *tileKindFor(layout_.type, false);
}

void ServerRaster::refuseOddForm() const {
  const auto refuse = [&](const std::wstring& why) {
    throw Failure{E_INVALIDARG, L"'" + raster_.name + L"' cannot be opened: " + why};
  };
  if (raster_.isRotated) refuse(L"its rows do not run east.");
  // Written this way round so that a height that is no number is refused as well.
  if (!(raster_.cellY > 0)) refuse(L"its rows begin in the south.");
  if (std::ranges::find(raster_.isElsewhere, true) != raster_.isElsewhere.end())
    refuse(L"its cells lie in files of the server.");
  for (const std::string& cells : raster_.cells)
    if (!tileKind(cells)) refuse(L"its cells are of the unknown type '" + fromUtf8(cells) + L"'.");
}

void ServerRaster::settleCells() {
  const auto isLikeFirst = [](const auto& list, auto isSame) {
    return std::ranges::all_of(list, [&](const auto& each) { return isSame(each, list.front()); });
  };
  // What is no number is equal to nothing, and yet the same value.
  const auto isSameMissing = [](const std::optional<double>& one, const std::optional<double>& other) {
    return one == other || (one && other && std::isnan(*one) && std::isnan(*other));
  };
  layout_.type = tileKind(raster_.cells.front())->type;
  // Bands of different kinds meet in doubles, which hold whole numbers of 32 bits and floats
  // exactly.
  if (!isLikeFirst(raster_.cells, std::equal_to())) layout_.type = PixelF64;
  if (!raster_.noData.empty()) layout_.noData = raster_.noData.front();
  if (raster_.noData.empty() || isLikeFirst(raster_.noData, isSameMissing)) return;
  // Bands that mark missing cells differently, say with 0 and with 255, can share neither number,
  // as each may be a real value in the other band. So a roomier type is taken and its smallest
  // value stands for all of them; readTile() translates each band's own.
  layout_.type = layout_.type == PixelF32 ? PixelF64 : roomierType(layout_.type);
  layout_.noData = rangeOf(layout_.type)->smallest;
}

// Blocks at the right and lower edge are cut: of 600 columns in tiles of 256, block 2 begins at
// column 512 and has 88 columns. Its rows lie that close together in memory too.
Window ServerRaster::windowOf(const Key& block) const {
  const std::int32_t column = block.column * raster_.tileColumns, row = block.row * raster_.tileRows;
  return {column, row, std::min(raster_.tileColumns, raster_.columns - column),
          std::min(raster_.tileRows, raster_.rows - row)};
}

void ServerRaster::read(std::int32_t band, const Window& window, void* cells) {
  // Without this, an empty window at column 0 and row 0 would still load a block.
  if (window.cells() == 0) return;
  // The ends are exclusive: columns 200 to 299 in tiles of 256 touch the blocks from 200 / 256 = 0
  // up to 299 / 256 + 1 = 2.
  const Blocks blocks{window.column / raster_.tileColumns, window.row / raster_.tileRows,
                      (window.column + window.columns - 1) / raster_.tileColumns + 1,
                      (window.row + window.rows - 1) / raster_.tileRows + 1};
  const std::size_t bytes = cellBytes(layout_.type);
  for (std::int32_t row = blocks.row; row < blocks.endRow; ++row) {
    const Blocks line{blocks.column, row, blocks.endColumn, row + 1};
    // One block that is lacking brings its whole row anew, in a single request. Loading may drop
    // blocks of the rows before, whose cells have been copied out by then.
    if (!isThere(band, line)) load(band, line);
    for (std::int32_t column = line.column; column < line.endColumn; ++column) {
      const Key key{band, row, column};
      Block& block = blocks_[key];
      block.lastUse = ++uses_;
      copyCells(block.cells.data(), windowOf(key), static_cast<char*>(cells), window, bytes);
    }
  }
}

bool ServerRaster::isThere(std::int32_t band, const Blocks& blocks) {
  for (std::int32_t column = blocks.column; column < blocks.endColumn; ++column)
    if (!blocks_.contains({band, blocks.row, column})) return false;
  return true;
}

void ServerRaster::load(std::int32_t band, const Blocks& blocks) {
  const std::size_t bytes = cellBytes(layout_.type);
  const auto perBlock =
      static_cast<std::size_t>(raster_.tileColumns) * static_cast<std::size_t>(raster_.tileRows) * bytes;
  // Before the new blocks are made: their lastUse is still 0, so they would be the first to go.
  // The sum takes all blocks as new and uncut, and so is never too low.
  forgetOldest(perBlock * static_cast<std::size_t>(blocks.endColumn - blocks.column));
  for (std::int32_t column = blocks.column; column < blocks.endColumn; ++column) {
    const Key key{band, blocks.row, column};
    std::vector<char>& cells = blocks_[key].cells;
    // A block that was kept has been counted in memory_ already.
    if (!cells.empty()) continue;
    const Window place = windowOf(key);
    // What no tile covers stays like this: missing, or 0 if the raster has no value for that.
    cells = cellsOf(layout_.noData.value_or(0), place.cells(), layout_.type);
    memory_ += cells.size();
  }
  const CellGrid& grid = layout_.grid;
  const Window first = windowOf({band, blocks.row, blocks.column}),
               last = windowOf({band, blocks.row, blocks.endColumn - 1});
  // A little less than all cells: tiles that only touch them have none of them.
  const WKSEnvelope place{grid.xMin + (first.column + 0.25) * grid.cellX,
                          grid.yMax - (first.row + first.rows - 0.25) * grid.cellY,
                          grid.xMin + (last.column + last.columns - 0.25) * grid.cellX,
                          grid.yMax - (first.row + 0.25) * grid.cellY};
  dynamic_cast<store::RasterTables&>(workspace_->store())
      .readTiles(raster_, static_cast<std::size_t>(band), place, [&](std::string_view text) {
        // Tiles arrive in the layout's type and with its missing value, so that put() needs only
        // to copy bytes.
        put(readTile(text, layout_.type, layout_.noData), band, blocks);
      });
}

// A tile is placed by its upper left corner, so it may spread over several blocks and a block may
// be pieced together from several tiles. With xMin at 1000 and cells of 10, a tile at 3560 begins
// in column 256.
void ServerRaster::put(const TileCells& tile, std::int32_t band, const Blocks& blocks) {
  const CellGrid& grid = layout_.grid;
  const Window own{stepsIn(tile.xMin - grid.xMin, grid.cellX), stepsIn(grid.yMax - tile.yMax, grid.cellY),
                   tile.columns, tile.rows};
  for (std::int32_t column = blocks.column; column < blocks.endColumn; ++column) {
    const Key key{band, blocks.row, column};
    copyCells(tile.cells.data(), own, blocks_[key].cells.data(), windowOf(key), cellBytes(layout_.type));
  }
}

void ServerRaster::forgetOldest(std::size_t needed) {
  // Ends when nothing is left, even if `needed` alone is more than the limit.
  while (!blocks_.empty() && memory_ + needed > kMemory) {
    const auto oldest =
        std::ranges::min_element(blocks_, {}, [](const auto& entry) { return entry.second.lastUse; });
    memory_ -= oldest->second.cells.size();
    blocks_.erase(oldest);
  }
}

}  // namespace qiro::raster
