// Rasters that a server keeps as all its clients know them: a table whose rows are tiles. What a tile is made
// of, those know who read and write cells (platform/raster/tiles.h); here it is a text.
//
//   if (auto* const tables = dynamic_cast<store::RasterTables*>(&workspace.store())) …
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/geometry/wks.h"

namespace qiro {
struct ISpatialReference;
}

namespace qiro::store {

// As its table says, without a look at the tiles but for one.
struct TiledRaster {
  std::wstring name;            // with owner and database
  std::uint32_t table = 0;      // that the server knows it by, whatever it is called
  std::string column;           // with the tiles
  double xMin = 0, yMax = 0;    // the upper left corner
  double cellX = 1, cellY = 1;  // cellY is negative where rows begin in the south
  bool isRotated = false;
  std::int32_t columns = 0, rows = 0;
  std::int32_t tileColumns = 0, tileRows = 0;  // of the largest tiles
  std::int32_t srid = 0;
  ComPtr<ISpatialReference> reference;        // null for none
  std::vector<std::string> cells;             // of each band: "8BUI"
  std::vector<std::optional<double>> noData;  // the same
  std::vector<bool> isElsewhere;              // the same: its cells lie in files of the server
  std::int32_t overviews = 0;                 // how many smaller forms of it there are
};

class RasterTables {
 public:
  // Why no raster can be made here, in words for users; empty where they can.
  virtual std::wstring flawForRasters() = 0;
  virtual TiledRaster describeRaster(std::wstring_view name) = 0;  // throws when there is none
  // The tiles that have cells in a rectangle, with this band alone, from 0.
  virtual void readTiles(const TiledRaster& raster, std::size_t band, const WKSEnvelope& place,
                         const std::function<void(std::string_view tile)>& take) = 0;
  // A new table. `next` is told the number of the reference and writes the next tile; false at the end.
  using NextTile = std::function<bool(std::int32_t srid, std::string& tile)>;
  virtual void createRaster(std::wstring_view name, ISpatialReference* reference, const NextTile& next) = 0;

  // Smaller forms of a raster, whose cells are larger by a factor: tables that other programs look for when they
  // show all of it. They are no datasets, and go, stay and change their names with the raster.
  virtual void createOverview(const TiledRaster& raster, std::int32_t factor, const NextTile& next) = 0;
  virtual void removeOverviews(const TiledRaster& raster) = 0;

  // Rasters that belong to rows of other tables are no datasets.
  virtual void hideRaster(std::wstring_view name) = 0;
  virtual std::vector<std::wstring> hiddenRasters() = 0;

  // What has no place in tiles, as bytes that the server does not know; empty for none.
  virtual std::string keptBeside(const TiledRaster& raster) = 0;
  virtual void keepBeside(std::wstring_view name, const std::string& bytes) = 0;

 protected:
  ~RasterTables() = default;
};

}  // namespace qiro::store
