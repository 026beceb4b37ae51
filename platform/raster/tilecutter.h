// Cuts cells into the tiles that a server keeps, from the upper left corner on.
//
//   raster::TileCutter tiles(file, *raster::tileKind("8BUI"));
//   tables.createRaster(name, reference, [&](std::int32_t srid, std::string& tile) { return tiles.next(srid, tile); });
#pragma once

#include "platform/raster/rasterengine.h"
#include "platform/raster/tiles.h"

namespace qiro::raster {

class TileCutter {
 public:
  // In tiles as large as the file's own, where it has any.
  TileCutter(std::shared_ptr<RasterFile> file, const TileKind& kind);

  // False at the end. Throws E_ABORT when the running tool is cancelled.
  bool next(std::int32_t srid, std::string& text);

 private:
  std::shared_ptr<RasterFile> file_;
  TileWriter writer_;
  Window next_;
  std::vector<char> cells_;
};

}  // namespace qiro::raster
