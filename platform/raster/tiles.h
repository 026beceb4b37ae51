// Tiles of rasters on a server, as PostGIS writes them in text: where a tile lies, and for each band the kind of
// its cells, the value of missing ones, and the cells.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/raster/cells.h"

namespace qiro::raster {

// The kinds of cells that PostGIS has: "8BUI". Signed bytes are numbers of 16 bits everywhere else.
struct TileKind {
  const char* name;
  rstPixelType type;    // that has room for them
  std::uint8_t number;  // in tiles
  std::uint8_t bytes;   // of a cell
};
const TileKind* tileKind(std::string_view name);  // null for an unknown one
// The kind for cells of a type; null where there is none.
const TileKind* tileKindFor(rstPixelType type, bool isSignedByte);

class TileWriter {
 public:
  TileWriter(const Layout& layout, const TileKind& kind) : layout_(layout), kind_(kind) {}
  // Begins a tile of some cells of the raster; its bands follow, each as the layout's type.
  void begin(const Window& window, std::int32_t srid);
  void addBand(const void* cells);
  void end(std::string& text) const;

 private:
  void renameMissing(double name);

  const Layout& layout_;
  const TileKind& kind_;
  std::vector<char> bytes_;
  std::size_t cells_ = 0;  // of the tile
};

// So many cells of the value.
std::vector<char> cellsOf(double value, std::size_t count, rstPixelType type);

// The cells of a tile's first band as another raster has them.
struct TileCells {
  double xMin = 0, yMax = 0;
  std::int32_t columns = 0, rows = 0;
  std::vector<char> cells;  // as the type asked for
};
// Missing cells get the value given. Throws when the text is no tile.
TileCells readTile(std::string_view text, rstPixelType type, std::optional<double> missing);

}  // namespace qiro::raster
