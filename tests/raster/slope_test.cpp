// The tool Slope from a script to a saved raster, against another program.
#include <cmath>
#include <fstream>

#include "platform/gp/scriptobject.h"
#include "platform/raster/rasterutil.h"
#include "qiro/support/latebound.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

// Runs the slope tool through the late-bound geoprocessor and reads its saved output back, to be
// compared with that of gdaldem. Relative names lead into the test's folder, where outputs may be
// replaced.
class SlopeTool : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    gp.put(L"workspace", folder.path().wstring().c_str());
    gp.put(L"overwriteOutput", true);
  }
  // Keeps the result of the run while a second call fetches the messages.
  HRESULT slope(std::initializer_list<Variant> values) {
    Variant result;
    const HRESULT hr = gp.call(L"Slope_raster", values, result);
    gp.call(L"GetMessages", {}, result);
    messages = toUtf8(result.text().view());
    return hr;
  }
  std::vector<double> cellsOf(const char* name) {
    ComPtr<IRasterDataset> dataset;
    ComPtr<IRaster> raster;
    EXPECT_EQ(RasterUtil::OpenRasterDataset(fromUtf8(file(name)).c_str(), dataset.out()), S_OK);
    if (!dataset) return {};
    dataset->CreateFullRaster(raster.out());
    return numbersOf(raster.get());
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  std::string messages;
};

// Compares cell by cell, with the sizes first, as the loop reads both lists by one index.
void expectSame(const std::vector<double>& ours, const std::vector<double>& theirs) {
  ASSERT_EQ(ours.size(), theirs.size());
  for (std::size_t i = 0; i < ours.size(); ++i) {
    const bool missing = ours[i] < -1e30;
    // The two programs mark missing cells differently, ours with a huge negative number and
    // gdaldem with -9999. They must agree on which cells are missing.
    ASSERT_EQ(missing, theirs[i] == -9999) << i;
    if (missing) continue;
    ASSERT_NEAR(ours[i], theirs[i], 1e-4) << i;
  }
}

TEST_F(SlopeTool, EqualsAnotherProgramCellByCell) {
  save(relief({.columns = 700, .rows = 500}).get(), L"dem.tif", L"TIFF");
  run("gdaldem slope -q " + file("dem.tif") + " " + file("theirs.tif"));
  // gdaldem divides heights by its scale, so 0.5 doubles them just as the factor 2.0 does below.
  run("gdaldem slope -q -p -s 0.5 " + file("dem.tif") + " " + file("percent.tif"));
  ASSERT_EQ(slope({L"dem.tif", L"ours.tif"}), S_OK) << messages;
  expectSame(cellsOf("ours.tif"), cellsOf("theirs.tif"));
  ASSERT_EQ(slope({L"dem.tif", L"ours.tif", L"PERCENT_RISE", 2.0}), S_OK) << messages;
  expectSame(cellsOf("ours.tif"), cellsOf("percent.tif"));
}

}  // namespace
}  // namespace qiro::test
