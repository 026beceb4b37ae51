// What tests of rasters share: a folder that is open as a workspace of rasters, a raster with relief, and the
// programs of GDAL to compare with.
#pragma once

#include <gtest/gtest.h>

#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/os/files.h"
#include "platform/raster/cells.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterworkspace.h"
#include "platform/text/variantvalue.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

struct Relief {
  std::int32_t columns = 60, rows = 40;
  std::int32_t bands = 1;
  rstPixelType type = PixelS16;
  std::optional<double> noData = -9999;
  std::int32_t code = 32633;  // of the coordinate system; 0 for none
  double cell = 30;
  double xMin = 500000, yMax = 5400000;
  bool withHole = true;  // some cells are missing, where there is a NoData value
};
// Heights between 0 and 200, the same for every reader.
ComPtr<IRaster> relief(const Relief& relief = {});

// All cells of a band, row by row.
std::vector<double> numbersOf(IUnknown* raster, std::int32_t band = 0);

// A new raster catalog with a field NAME; one that is not managed refers to rasters elsewhere.
ComPtr<IRasterCatalog> makeCatalog(IWorkspace* workspace, const wchar_t* name, bool managed = true);
// Files of a geodatabase's folder that hold its rasters.
std::size_t rasterFilesIn(const std::filesystem::path& geodatabase);

// What a program prints; fails the test when it fails.
std::string run(const std::string& command);

class RasterFolderTest : public ::testing::Test {
 protected:
  void SetUp() override;
  std::string file(const std::string& name) const { return (folder.path() / name).string(); }
  ComPtr<IRasterDataset> save(IRaster* raster, const wchar_t* name, const wchar_t* format,
                              IRasterStorageDef* storage = nullptr);
  ComPtr<IRaster> open(const wchar_t* name);

  TemporaryFolder folder;
  ComPtr<IWorkspace> workspace;
};

}  // namespace qiro::test
