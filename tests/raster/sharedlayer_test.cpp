// Tools that are given the name of a raster layer, one after the other and at once.
#include <thread>

#include "platform/carto/layerkinds.h"
#include "platform/gp/utilities.h"
#include "tests/raster/scripttools.h"

namespace qiro::test {
namespace {

// Registers one raster layer under the name "heights", which tools accept in place of a path, and
// saves it as a layer file too. The slope of the file beneath serves as the yardstick: whichever
// way a tool reaches the raster, the cells have to equal wanted.tif.
class SharedRasterLayer : public RasterTools {
 protected:
  void SetUp() override {
    RasterTools::SetUp();
    const auto layer = create<IRasterLayer>(CLSID_RasterLayer);
    save(relief({.columns = 200, .rows = 150}).get(), L"dem.tif", L"TIFF");
    ASSERT_OK(layer->CreateFromFilePath(folder.file(L"dem.tif").c_str()));
    ASSERT_OK(query<ILayer>(layer)->put_Name(L"heights"));
    ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)->AddLayer(query<ILayer>(layer).get()));
    ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"heights.lyr").c_str()));
    ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"wanted.tif"}), S_OK) << messages;
  }
  // The layer is registered outside the fixture and has to be taken out again, or later tests
  // would find it.
  void TearDown() override { create<IGPUtilities>(CLSID_GPUtilities)->RemoveLayer(L"heights"); }
};

TEST_F(SharedRasterLayer, StaysAsItIsWhateverAToolMakesOfIt) {
  gp.put(L"extent", L"500300 5399010 500900 5399910");
  gp.put(L"cellSize", L"60");
  ASSERT_EQ(tool(L"Slope_raster", {L"heights", L"part.tif"}), S_OK) << messages;
  gp.put(L"extent", L""), gp.put(L"cellSize", L"");
  // The extent is 600 by 900 m, which makes 10 columns and 15 rows of 60 m. The runs after it must
  // give whole rasters again, untouched by these settings.
  EXPECT_EQ(cellsOf("part.tif").size(), 10u * 15);
  for (const wchar_t* const layer : {L"heights", L"heights.lyr"}) {
    ASSERT_EQ(tool(L"Slope_raster", {layer, L"whole.tif"}), S_OK) << messages;
    EXPECT_TRUE(cellsOf("whole.tif") == cellsOf("wanted.tif")) << narrow(layer);
  }
  gp.put(L"cellSize", L"heights.lyr");
  // The output would replace dem.tif, on which the layer that lends the cell size rests.
  EXPECT_TRUE(FAILED(tool(L"Slope_raster", {L"wanted.tif", L"dem.tif"})));
}

TEST_F(SharedRasterLayer, GivesEachThreadItsCells) {
  const auto nameOf = [](int thread) { return "own" + std::to_string(thread) + ".tif"; };
  const auto work = [&](int thread) {
    // Each thread has a geoprocessor and an output of its own; what they share is the layer.
    LateBound own(create<IDispatch>(CLSID_GeoprocessorObject));
    Variant result;
    own.put(L"workspace", folder.path().wstring().c_str());
    own.put(L"overwriteOutput", true);
    for (int round = 0; round < 5; ++round)
      EXPECT_OK(own.call(L"Slope_raster", {L"heights", fromUtf8(nameOf(thread)).c_str()}, result))
          << narrow(own.thrown().view());
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(cellsOf(nameOf(i).c_str()) == cellsOf("wanted.tif")) << i;
}

}  // namespace
}  // namespace qiro::test
