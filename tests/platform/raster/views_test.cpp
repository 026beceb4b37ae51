// Rasters whose properties were changed, against what gdal_translate and gdalwarp make of the same file.
#include <filesystem>
#include <fstream>

#include "platform/raster/combinedraster.h"
#include "platform/raster/rasterengine.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

class Views : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    save(relief().get(), L"source.tif", L"TIFF");
    raster = open(L"source.tif");
    ASSERT_TRUE(raster);
    properties = query<IRasterProps>(raster);
  }
  void setGrid(const WKSEnvelope& extent, std::int32_t columns, std::int32_t rows) {
    ASSERT_OK(properties->put_Width(columns));
    ASSERT_OK(properties->put_Height(rows));
    ASSERT_OK(properties->putref_Extent(makeEnvelope(extent).get()));
  }
  // The raster as it is wanted, read in blocks and saved, must equal what the command makes of the source.
  void expectLike(const std::string& command) {
    run(command + " " + file("source.tif") + " " + file("theirs.tif"));
    const auto theirs = open(L"theirs.tif");
    ASSERT_TRUE(theirs);
    EXPECT_EQ(numbersOf(raster.get()), numbersOf(theirs.get()));
    save(raster.get(), L"ours.tif", L"TIFF");
    EXPECT_EQ(numbersOf(open(L"ours.tif").get()), numbersOf(theirs.get()));
    const auto place = [&](const char* name) {
      const std::string info = run("gdalinfo " + file(name));
      return info.substr(info.find("Origin"), info.find("Metadata") - info.find("Origin"));
    };
    EXPECT_EQ(place("ours.tif"), place("theirs.tif"));
  }

  ComPtr<IRaster> raster;
  ComPtr<IRasterProps> properties;
};

TEST_F(Views, ClipOnTheGrid) {
  setGrid({500300, 5399100, 500900, 5399700}, 20, 20);
  expectLike("gdal_translate -q -projwin 500300 5399700 500900 5399100");
}

TEST_F(Views, GrowWithMissingCells) {
  setGrid({499700, 5398500, 502100, 5400300}, 80, 60);
  expectLike("gdalwarp -q -te 499700 5398500 502100 5400300 -ts 80 60");
}

TEST_F(Views, ResampleToOtherCells) {
  setGrid({500000, 5398800, 501800, 5400000}, 24, 16);
  ASSERT_OK(raster->put_ResampleMethod(RSP_BilinearInterpolation));
  expectLike(
      "gdalwarp -q -r bilinear -te 500000 5398800 501800 5400000 -ts 24 16 -wo XSCALE=0.4 -wo YSCALE=0.4");
}

TEST_F(Views, ProjectWithMissingCells) {
  ASSERT_OK(properties->putref_SpatialReference(spatialReferenceOf(4326).get()));
  ComPtr<IEnvelope> extent;
  std::int32_t columns = 0, rows = 0;
  ASSERT_OK(properties->get_Extent(extent.out()));
  ASSERT_OK(properties->get_Width(&columns));
  ASSERT_OK(properties->get_Height(&rows));
  const WKSEnvelope box = envelopeOf(extent.get());
  EXPECT_NEAR(box.XMin, 15, 1e-9);
  char area[200];
  std::snprintf(area, sizeof area, "-te %.17g %.17g %.17g %.17g -ts %d %d", box.XMin, box.YMin, box.XMax,
                box.YMax, columns, rows);
  expectLike(std::string("gdalwarp -q -t_srs EPSG:4326 -wo XSCALE=1 -wo YSCALE=1 ") + area);
}

TEST_F(Views, GiveMissingCellsANewValue) {
  Variant value(-1.0);
  ASSERT_OK(properties->put_NoDataValue(value));
  ASSERT_OK(properties->put_PixelType(PixelF32));
  expectLike("gdalwarp -q -dstnodata -1 -ot Float32 -te 500000 5398800 501800 5400000 -ts 60 40");
}

TEST_F(Views, AreMadeOfComputedCellsToo) {
  raster = relief();
  properties = query<IRasterProps>(raster);
  setGrid({500030, 5398830, 501770, 5399970}, 29, 19);
  expectLike("gdalwarp -q -te 500030 5398830 501770 5399970 -ts 29 19");
}

// Without a NoData value the places outside must not become heights of 0.
TEST_F(Views, MarkWhatTheSourceDoesNotReach) {
  raster = relief({.type = PixelU8, .noData = std::nullopt});
  properties = query<IRasterProps>(raster);
  setGrid({499970, 5398800, 501800, 5400000}, 61, 40);
  const auto saved = save(raster.get(), L"grown.tif", L"TIFF");
  const auto grown = open(L"grown.tif");
  Variant noData;
  ASSERT_OK(query<IRasterProps>(grown)->get_NoDataValue(noData.out()));
  EXPECT_EQ(noData.number(), 255);
  EXPECT_EQ(numbersOf(grown.get())[0], 255);
}

TEST_F(Views, StackBandsOfOtherGrids) {
  save(relief({.columns = 30, .rows = 20, .cell = 60}).get(), L"coarse.tif", L"TIFF");
  ASSERT_OK(query<IRasterBandCollection>(raster)->AppendBands(
      query<IRasterBandCollection>(open(L"coarse.tif")).get()));
  save(raster.get(), L"both.tif", L"TIFF");
  const auto both = open(L"both.tif");
  std::int32_t count = 0;
  ASSERT_OK(query<IRasterBandCollection>(both)->get_Count(&count));
  EXPECT_EQ(count, 2);
  const auto fine = numbersOf(both.get(), 1), coarse = numbersOf(open(L"coarse.tif").get());
  EXPECT_EQ(fine[0], coarse[0]);
  EXPECT_EQ(fine[61], coarse[0]);
  EXPECT_EQ(fine[2], coarse[1]);
}

// Where a band of bytes does not reach, a 0 would be data.
TEST_F(Views, MarkWhatABandDoesNotReach) {
  const Relief bytes{.type = PixelU8, .noData = std::nullopt};
  Relief half = bytes;
  half.columns = 30;
  raster = relief(bytes);
  ASSERT_OK(
      query<IRasterBandCollection>(raster)->AppendBands(query<IRasterBandCollection>(relief(half)).get()));
  save(raster.get(), L"both.tif", L"TIFF");
  const auto both = open(L"both.tif");
  Variant noData;
  ASSERT_OK(query<IRasterProps>(both)->get_NoDataValue(noData.out()));
  ASSERT_FALSE(noData.isEmpty());
  const auto first = numbersOf(both.get()), second = numbersOf(both.get(), 1);
  EXPECT_EQ(first, numbersOf(relief(bytes).get()));
  EXPECT_EQ(second[29], first[29]);
  EXPECT_EQ(second[30], noData.number());
}

// Bytes stay bytes where all bands have cells, and where one has none it gets none.
TEST_F(Views, CombinedBandsEndWhereTheirRastersEnd) {
  raster = create<IRaster>(CLSID_CombinedRaster);
  properties = query<IRasterProps>(raster);
  for (int i = 0; i < 3; ++i) {
    const Relief shifted{.type = PixelU8, .noData = std::nullopt, .xMin = 500000 + 30.0 * i};
    ASSERT_OK(query<IRasterBandCollection>(raster)->AppendBands(
        query<IRasterBandCollection>(relief(shifted)).get()));
  }
  const auto missing = [&] {
    Variant noData;
    EXPECT_OK(properties->get_NoDataValue(noData.out()));
    return noData;
  };
  rstPixelType type = PixelUnknown;
  setGrid({500060, 5398800, 501800, 5400000}, 58, 40);
  ASSERT_OK(properties->get_PixelType(&type));
  EXPECT_EQ(type, PixelU8);
  EXPECT_TRUE(missing().isEmpty());
  const auto own = numbersOf(relief({.type = PixelU8, .noData = std::nullopt}).get());
  EXPECT_EQ(numbersOf(raster.get(), 0)[0], own[2]);
  EXPECT_EQ(numbersOf(raster.get(), 2)[0], own[0]);

  setGrid({500000, 5398800, 501860, 5400030}, 62, 41);
  ASSERT_OK(properties->get_PixelType(&type));
  EXPECT_EQ(type, PixelS16);
  save(raster.get(), L"grown.tif", L"TIFF");
  const auto grown = open(L"grown.tif");
  for (int band = 0; band < 3; ++band) {
    const auto cells = numbersOf(raster.get(), band);
    EXPECT_EQ(numbersOf(grown.get(), band), cells);
    for (int i = 0; i < 62; ++i) {
      const bool isThere = i >= band && i < band + 60;
      ASSERT_EQ(cells[static_cast<std::size_t>(i)], missing().number());
      ASSERT_EQ(cells[static_cast<std::size_t>(62 + i)],
                isThere ? own[static_cast<std::size_t>(i - band)] : missing().number())
          << band << " " << i;
    }
  }
  ASSERT_OK(properties->putref_SpatialReference(spatialReferenceOf(3035).get()));
  EXPECT_EQ(numbersOf(raster.get(), 1).front(), missing().number());
}

// The value for cells that a rotated raster lacks is looked for among all others, which takes its time.
TEST_F(Views, DescribeFilesWithoutReadingThem) {
  save(relief({.type = PixelU8, .noData = std::nullopt}).get(), L"map.tif", L"TIFF");
  run("gdal_translate -q -scale " + file("map.tif") + " " + file("flat.tif"));
  run("gdal_translate -q -of VRT " + file("flat.tif") + " " + file("flat.vrt"));
  std::ifstream in(file("flat.vrt"));
  std::string text{std::istreambuf_iterator<char>(in), {}};
  const std::size_t from = text.find("<GeoTransform>") + 14;
  std::ofstream(file("flat.vrt")) << text.replace(from, text.find("</GeoTransform>") - from,
                                                  "500000, 25, 10, 5400000, 10, -25");
  run("gdal_translate -q " + file("flat.vrt") + " " + file("rotated.tif"));
  raster = open(L"rotated.tif");
  properties = query<IRasterProps>(raster);
  rstPixelType before = PixelUnknown, after = PixelUnknown;
  Variant noData;
  ASSERT_OK(properties->get_PixelType(&before));
  ASSERT_OK(properties->get_NoDataValue(noData.out()));
  ASSERT_OK(properties->get_PixelType(&after));
  EXPECT_EQ(before, PixelU8);  // as the file says
  EXPECT_EQ(after, PixelS16);  // all bytes are taken
  EXPECT_EQ(numbersOf(raster.get()).front(), noData.number());
}

TEST_F(Views, ReplaceTheirOwnSource) {
  const auto before = numbersOf(raster.get());
  setGrid({500300, 5399100, 500900, 5399700}, 20, 20);
  save(raster.get(), L"source.tif", L"TIFF");
  const auto clipped = numbersOf(open(L"source.tif").get());
  ASSERT_EQ(clipped.size(), 400u);
  EXPECT_EQ(clipped[0], before[10 * 60 + 10]);
}

// Whoever fails leaves the old raster, and nothing of the new one.
TEST_F(Views, KeepTheOldRasterWhenTheNewOneFails) {
  struct Broken final : raster::CellSource {
    raster::Layout shape{{0, 2000, 1, 1, 2000, 2000}, nullptr, PixelF64, 1, -1.0};
    const raster::Layout& layout() const override { return shape; }
    void read(std::int32_t, const raster::Window& window, void*) override {
      if (window.row > 0) throw Failure{E_ABORT, L"enough"};
    }
  };
  const auto before = numbersOf(raster.get());
  ComPtr<IRasterDataset> saved;
  const auto broken = rasterOf(std::make_shared<Broken>());
  EXPECT_EQ(
      query<IRasterSaveAs>(broken)->SaveAs(L"source.tif", workspace.get(), L"TIFF", nullptr, saved.out()),
      E_ABORT);
  EXPECT_NE(pendingError().find("enough"), std::string::npos);
  EXPECT_EQ(numbersOf(open(L"source.tif").get()), before);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 1);
}

// A file that names other files to read from is not what it seems.
TEST_F(Views, RefuseFilesThatReadOthers) {
  run("gdal_translate -q -of VRT " + file("source.tif") + " " + file("other.tif"));
  ComPtr<IRasterDataset> dataset;
  EXPECT_NE(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(L"other.tif", dataset.out()), S_OK);
  pendingError();
  std::ofstream(file("cached.mrf")) << "<MRF_META><CachedSource><Source>source.tif</Source></CachedSource>"
                                       "<Raster><Size x=\"60\" y=\"40\"/></Raster></MRF_META>";
  EXPECT_EQ(query<IRasterFileWorkspace>(workspace)->OpenRasterDataset(L"cached.mrf", dataset.out()),
            E_ACCESSDENIED);
  pendingError();
}

}  // namespace
}  // namespace qiro::test
