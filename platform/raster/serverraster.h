// The raster that a table of tiles is, to be read like a file: each window brings the tiles that it touches, and
// what was read last stays at hand.
#pragma once

#include <map>

#include "platform/geodatabase/store/rastertables.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/raster/filesbeside.h"
#include "platform/raster/tiles.h"

namespace qiro::raster {

class ServerRaster final : public RasterFile {
 public:
  // `beside` is what no tile says. Throws for rasters that cannot be shown as they are: rotated ones above all.
  ServerRaster(ComPtr<WorkspaceObject> workspace, store::TiledRaster raster, SaidBeside beside = {});

  const store::TiledRaster& table() const { return raster_; }
  const TileKind& kind() const;  // that has room for all cells

  const Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const Window& window, void* cells) override;
  const std::wstring& path() const override { return path_; }
  const Extras& extras() const override { return beside_.extras; }
  std::optional<BandStatistics> statistics(std::int32_t band) const override {
    return beside_.statistics.at(static_cast<std::size_t>(band));
  }
  bool hasMask() const override { return false; }
  std::int32_t pyramidLevels() const override { return raster_.overviews; }
  std::wstring compression() const override { return {}; }
  std::int32_t tileWidth() const override { return raster_.tileColumns; }
  std::int32_t tileHeight() const override { return raster_.tileRows; }
  std::vector<std::wstring> files() const override { return {}; }
  StoredForm form() const override { return {}; }

 private:
  // The raster is read in blocks of the size of its tiles, whose places need not be the tiles' own.
  struct Key {
    std::int32_t band, row, column;
    auto operator<=>(const Key&) const = default;
  };
  struct Block {
    std::vector<char> cells;
    std::uint64_t lastUse = 0;
  };
  struct Blocks {  // from, and up to
    std::int32_t column, row, endColumn, endRow;
  };
  void refuseOddForm() const;
  void settleCells();  // one type and one value of missing cells for all bands
  Window windowOf(const Key& block) const;
  bool isThere(std::int32_t band, const Blocks& blocks);
  void load(std::int32_t band, const Blocks& blocks);
  void put(const struct TileCells& tile, std::int32_t band, const Blocks& blocks);
  void forgetOldest(std::size_t needed);

  const ComPtr<WorkspaceObject> workspace_;
  const store::TiledRaster raster_;
  SaidBeside beside_;
  const std::wstring path_;
  Layout layout_;
  std::map<Key, Block> blocks_;
  std::size_t memory_ = 0;
  std::uint64_t uses_ = 0;
};

// Makes the pyramids of such a raster, a table for each level, in place of those that it has.
void buildTablesOfPyramids(const ComPtr<WorkspaceObject>& workspace, const store::TiledRaster& raster,
                           const Pyramids& pyramids, const Progress& progress);

}  // namespace qiro::raster
