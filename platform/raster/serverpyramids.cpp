// Pyramids of rasters on a server. Each level is computed from the one before it, in a file: the server cannot
// hand out cells while it takes others.
#include <cmath>
#include <filesystem>

#include "platform/geodatabase/transaction.h"
#include "platform/os/files.h"
#include "platform/os/newfolder.h"
#include "platform/raster/serverraster.h"
#include "platform/raster/tilecutter.h"

namespace qiro::raster {
namespace {

constexpr std::int32_t kSmallest = 256;  // no further level when one is as small as this

std::vector<std::int32_t> factorsOf(const CellGrid& grid, const Pyramids& pyramids) {
  const std::int32_t size = std::max(grid.columns, grid.rows);
  std::vector<std::int32_t> factors;
  for (std::int32_t factor = 2; std::ssize(factors) != pyramids.levels; factor *= 2) {
    if (size / (factor / 2) <= (pyramids.levels < 0 ? kSmallest : 2)) break;
    factors.push_back(factor);
  }
  if (pyramids.skipFirst && !factors.empty()) factors.erase(factors.begin());
  return factors;
}

// The same place in larger cells, as other programs reckon it.
CellGrid reduced(const CellGrid& grid, std::int32_t factor) {
  const auto cells = [&](std::int32_t count) { return std::max((count + factor / 2) / factor, 1); };
  return {grid.xMin,           grid.yMax,           grid.cellX * factor,
          grid.cellY * factor, cells(grid.columns), cells(grid.rows)};
}

struct Folder {
  const std::wstring path = newTemporaryFolder();
  ~Folder() {
    std::error_code ignored;
    std::filesystem::remove_all(toSystemPath(path), ignored);
  }
};

}  // namespace

void buildTablesOfPyramids(const ComPtr<WorkspaceObject>& workspace, const store::TiledRaster& raster,
                           const Pyramids& pyramids, const Progress& progress) {
  auto& tables = dynamic_cast<store::RasterTables&>(workspace->store());
  const auto whole = std::make_shared<ServerRaster>(workspace, raster);
  const Folder folder;
  inTransaction(workspace.get(), [&] {
    tables.removeOverviews(raster);
    std::shared_ptr<RasterFile> last = whole;
    double left = 1;
    for (const std::int32_t factor : factorsOf(whole->layout().grid, pyramids)) {
      View view{last, {}, whole->layout(), pyramids.resampling};
      view.layout.grid = reduced(view.layout.grid, factor);
      const TargetFile file{.path = folder.path + L"/" + std::to_wstring(factor) + L".tif",
                            .format = rasterFormat(L"TIFF")};
      // Each level has a quarter of the cells that the last one had.
      engine().save(view, file, {},
                    [&](double done) { return !progress || progress(1 - left * (1 - 0.75 * done)); });
      left /= 4;
      last = engine().open(file.path);
      TileCutter tiles(last, whole->kind());
      tables.createOverview(raster, factor,
                            [&](std::int32_t srid, std::string& tile) { return tiles.next(srid, tile); });
    }
  });
}

}  // namespace qiro::raster
