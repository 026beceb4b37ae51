// Saving what a tool computed: the environments' words, against gdalwarp, gdalinfo and the cells themselves.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/geodatabase/dataelement.h"
#include "platform/raster/rasterutil.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/askedtracker.h"
#include "tests/support/rasters.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Each test starts with a folder that holds source.tif, opened as source, and mostly saves through
// saveAs, which hands the raster to GPFunctionBase::SaveRasterAsRasterDataset as a tool would. The
// result is then reopened from disk and compared with cells, with what the GDAL programs make of
// the same input, or with the number of files in the folder. The messages object is shared by all
// saves of one test, so message positions count across them.
class SavedRasters : public RasterFolderTest {
 protected:
  void SetUp() override {
    RasterFolderTest::SetUp();
    utilities = create<IGPUtilities>(CLSID_GPUtilities);
    messages = create<IGPMessages>(CLSID_GPMessages);
    save(relief().get(), L"source.tif", L"TIFF");
    source = open(L"source.tif");
  }
  // What the default settings would add is left out, unless a test asks for it.
  static ComPtr<IGPEnvironmentManager> settings(
      std::initializer_list<std::pair<const wchar_t*, const wchar_t*>> more = {}) {
    // The two NONE values are set first and the test's own afterwards, so a test that names
    // pyramid or rasterStatistics overrides them.
    const auto result = environments({{L"pyramid", L"NONE"}, {L"rasterStatistics", L"NONE"}});
    for (const auto& [name, text] : more) {
      ComPtr<IGPEnvironment> setting;
      result->FindEnvironment(name, setting.out());
      EXPECT_OK(result->SetEnvironmentValue(setting.get(), Variant(text)));
    }
    return result;
  }
  // Returns the result unchecked, so that tests of refusals can use it too. The default settings
  // are built anew at each call, so nothing carries over from one save to the next.
  HRESULT saveAs(const wchar_t* name, IRaster* raster, const ComPtr<IGPEnvironmentManager>& with = settings(),
                 IEnvelope* extent = nullptr, ISpatialReference* reference = nullptr, IRaster* snap = nullptr,
                 const wchar_t* noData = nullptr, ITrackCancel* cancel = nullptr) {
    const auto element = create<IDataElement>(CLSID_DERasterDataset);
    // The name is taken relative to the test's folder and may lead into a geodatabase there, as
    // "city.gdb/old" does.
    element->put_CatalogPath(folder.file(name).c_str());
    return GPFunctionBase::SaveRasterAsRasterDataset(utilities.get(), with.get(), element.get(), raster,
                                                     extent, reference, snap, noData, -1, messages.get(),
                                                     cancel);
  }
  // Counts the direct entries of the folder, directories and side files included, but not what
  // lies inside directories. With source.tif alone it is 1, so a test that expects 1 at its end
  // shows that no half-written or temporary file was left.
  std::size_t fileCount() const {
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(folder.path()), {}));
  }
  static WKSEnvelope extentOf(IRaster* raster) {
    ComPtr<IEnvelope> extent;
    query<IRasterProps>(raster)->get_Extent(extent.out());
    return envelopeOf(extent.get());
  }
  // Meant for rasters that have a NoData value; where none is expected, a test looks at the
  // Variant itself.
  static double noDataOf(IRaster* raster) {
    Variant value;
    query<IRasterProps>(raster)->get_NoDataValue(value.out());
    return value.number();
  }

  ComPtr<IGPUtilities> utilities;
  ComPtr<IGPMessages> messages;
  ComPtr<IRaster> source;
};

TEST_F(SavedRasters, AreClippedToWholeCells) {
  const auto area = makeEnvelope({500310, 5399115, 500899, 5399701}, spatialReferenceOf(32633).get());
  const WKSEnvelope before = envelopeOf(area.get());
  ASSERT_OK(saveAs(L"out.tif", source.get(), settings(), area.get()));
  // Cells are 30 wide and start at 500000, 5400000. The area begins 310 to the right, in column
  // 10, and ends at 899, in column 29, which makes 20 columns. Downwards it runs from 299, in row
  // 9, to 885, in row 29, which makes 21 rows. Cells that the area merely touches are thus kept
  // whole.
  run("gdal_translate -q -srcwin 10 9 20 21 " + file("source.tif") + " " + file("theirs.tif"));
  const auto ours = open(L"out.tif"), theirs = open(L"theirs.tif");
  EXPECT_EQ(numbersOf(ours.get()), numbersOf(theirs.get()));
  EXPECT_EQ(extentOf(ours.get()).YMax, extentOf(theirs.get()).YMax);
  EXPECT_EQ(envelopeOf(area.get()).XMin, before.XMin);  // the caller's area serves again
}

TEST_F(SavedRasters, KeepOneCellOfANarrowArea) {
  // The area is 1 by 1 and lies inside a single cell of 30 by 30; rounding to whole cells must not
  // leave zero of them.
  const auto area = makeEnvelope({500310, 5399115, 500311, 5399116});
  EXPECT_EQ(GPFunctionBase::SetClipArea(source.get(), area.get(), nullptr, nullptr), S_OK);
  EXPECT_EQ(numbersOf(source.get()).size(), 1u);
  // An area that misses the raster gives S_FALSE, which is a success code, so callers have to
  // compare with S_OK to notice it.
  const auto elsewhere = makeEnvelope({0, 0, 10, 10});
  EXPECT_EQ(GPFunctionBase::SetClipArea(source.get(), elsewhere.get(), nullptr, nullptr), S_FALSE);
}

// Grids of arc seconds have no exact coordinates; a raster that lies on the grid stays as it is.
TEST_F(SavedRasters, StayOnTheGridOfTheirSnapRaster) {
  const double second = 1.0 / 3600;
  const Relief degrees{.code = 4326, .cell = second, .xMin = 10, .yMax = 50};
  // Shifts of 1, 8, 15 and so on up to 197 seconds give many different rounding errors in xMin and
  // yMax, though each moved raster still lies on the grid.
  for (int shift = 1; shift < 200; shift += 7) {
    Relief moved = degrees;
    moved.xMin += shift * second, moved.yMax -= shift * second;
    const auto raster = relief(moved);
    ASSERT_OK(GPFunctionBase::SnapRaster(raster.get(), relief(degrees).get(), nullptr, nullptr));
    std::int32_t columns = 0, rows = 0;
    query<IRasterProps>(raster)->get_Width(&columns), query<IRasterProps>(raster)->get_Height(&rows);
    // One number checks both sizes: 60 columns and 40 rows make 60040, while a column added by a
    // rounding error would make 61040. The shift is printed to tell which case failed.
    EXPECT_EQ(columns * 1000 + rows, 60040) << shift;
  }
}

TEST_F(SavedRasters, GrowDownAndLeftToTheSnapGrid) {
  // The snap grid has lines at 499980 and 500080, so the left edge at 500000 moves to 499980. The
  // lower edge at 5398800 moves down to 5398770, which is 13 cells of 100 below 5400070.
  const auto snap = relief({.cell = 100, .xMin = 499980, .yMax = 5400070});
  ASSERT_OK(saveAs(L"out.tif", source.get(), settings(), nullptr, nullptr, snap.get()));
  const WKSEnvelope box = extentOf(open(L"out.tif").get());
  EXPECT_EQ(box.XMin, 499980);
  EXPECT_EQ(box.YMin, 5398770);
  // Right and top need not lie on the snap grid, but must still cover the whole source.
  EXPECT_GE(box.XMax, 501800);
  EXPECT_GE(box.YMax, 5400000);
  // The setting may name a band, as it does for raster tools.
  EXPECT_TRUE(GPFunctionBase::GetOutputSnapRaster(
      settings({{L"snapRaster", folder.file(L"source.tif/Band_1").c_str()}}).get()));
}

// Without an output reference the snap grid is brought into the raster's own.
TEST_F(SavedRasters, SnapToAGridInAnotherSystem) {
  const auto raster = relief({.code = 4326, .cell = 0.001, .xMin = 15, .yMax = 48.75});
  // The raster is in degrees and the snap raster in metres. Its 60 columns of 0.001 degrees may
  // gain or lose a little at the edges, hence the tolerance of 2; metres taken for degrees would
  // not come near that.
  ASSERT_OK(GPFunctionBase::SnapRaster(raster.get(), source.get(), nullptr, nullptr));
  std::int32_t columns = 0;
  query<IRasterProps>(raster)->get_Width(&columns);
  EXPECT_NEAR(columns, 60, 2);
}

// A raster that cannot be brought into the output's system is no output in its own.
TEST_F(SavedRasters, FailWhereTheirSystemCannotShowThem) {
  const auto elsewhere = relief({.code = 4326});  // half a million degrees
  const auto metric = spatialReferenceOf(3035);
  // The save has to fail both without and with a snap raster.
  EXPECT_LT(saveAs(L"out.tif", elsewhere.get(), settings(), nullptr, metric.get()), 0);
  EXPECT_LT(saveAs(L"out.tif", elsewhere.get(), settings(), nullptr, metric.get(), source.get()), 0);
  pendingError();
  // Just source.tif is there: neither failed save left an output behind.
  EXPECT_EQ(fileCount(), 1u);
}

TEST_F(SavedRasters, AreProjected) {
  const auto metric = spatialReferenceOf(3035);
  ASSERT_OK(saveAs(L"out.tif", source.get(), settings(), nullptr, metric.get()));
  const auto ours = open(L"out.tif");
  const WKSEnvelope box = extentOf(ours.get());
  std::int32_t columns = 0, rows = 0;
  query<IRasterProps>(ours)->get_Width(&columns), query<IRasterProps>(ours)->get_Height(&rows);
  char area[200];
  // Our extent and size are handed to gdalwarp, so that the comparison is about the cells and not
  // about the choice of a grid. Seventeen significant digits bring a double back exactly; fewer
  // could shift the grid a little and change cells.
  std::snprintf(area, sizeof area, "-te %.17g %.17g %.17g %.17g -ts %d %d ", box.XMin, box.YMin, box.XMax,
                box.YMax, columns, rows);
  // Overviews are ruled out and the kernel scales fixed at 1, because gdalwarp would otherwise
  // work out scales of its own and could resample differently.
  run("gdalwarp -q -t_srs EPSG:3035 -ovr NONE -wo XSCALE=1 -wo YSCALE=1 " + std::string(area) +
      file("source.tif") + " " + file("theirs.tif"));
  EXPECT_EQ(numbersOf(ours.get()), numbersOf(open(L"theirs.tif").get()));
}

TEST_F(SavedRasters, GetPyramidsStatisticsAndCompression) {
  // Each pyramid level halves the one before and rounds up: 1100x900 gives 550x450, 275x225 and
  // then 138x113, from 137.5 and 112.5.
  const auto large = relief({.columns = 1100, .rows = 900});
  ASSERT_OK(saveAs(L"out.tif", large.get(),
                   settings({{L"pyramid", L"PYRAMIDS -1 NEAREST DEFAULT 75 NO_SKIP"},
                             {L"rasterStatistics", L"STATISTICS 1 1"},
                             {L"compression", L"LZ77"},
                             {L"tileSize", L"100 100"}})));
  const std::string ours = run("gdalinfo " + file("out.tif"));
  // LZ77 is stored as LZW in a TIFF. Tile sides there must be multiples of 16, so the 100 asked
  // for becomes 112.
  for (const char* const wanted :
       {"Overviews: 550x450, 275x225, 138x113", "COMPRESSION=LZW", "Block=112x112"})
    EXPECT_NE(ours.find(wanted), std::string::npos) << wanted << "\n" << ours;
  run("gdal_translate -q " + file("out.tif") + " " + file("theirs.tif"));
  // Cuts out the part from the maximum up to the share of valid cells, which is not compared. The
  // text must contain STATISTICS_MAXIMUM, since substr throws when it is given npos.
  const auto statistics = [](const std::string& info) {
    const std::size_t from = info.find("STATISTICS_MAXIMUM");
    return info.substr(from, info.find("STATISTICS_VALID") - from);
  };
  // Statistics that came along in a side file would merely be repeated; without the file, gdalinfo
  // has to compute them from the cells.
  std::filesystem::remove(file("theirs.tif.aux.xml"));
  EXPECT_EQ(statistics(ours), statistics(run("gdalinfo -stats " + file("theirs.tif"))));
  EXPECT_NE(ours.find("STATISTICS_MAXIMUM"), std::string::npos);
}

// What JPEG cannot hold gets pyramids of another compression instead of none.
TEST_F(SavedRasters, GetPyramidsWhateverTheirCellsAre) {
  for (const auto& [type, bands] : {std::pair(PixelU8, 1), std::pair(PixelU8, 2), std::pair(PixelU8, 4),
                                    std::pair(PixelU1, 1), std::pair(PixelS16, 1), std::pair(PixelF32, 3)}) {
    // One level is asked for, so 520x300 must have an overview of 260x150 and nothing is said of
    // smaller ones. Each round replaces the out.tif of the round before.
    const auto large = relief({.columns = 520, .rows = 300, .bands = bands, .type = type});
    ASSERT_OK(saveAs(L"out.tif", large.get(), settings({{L"pyramid", L"PYRAMIDS 1 BILINEAR JPEG 75"}})));
    EXPECT_NE(run("gdalinfo " + file("out.tif")).find("Overviews: 260x150"), std::string::npos) << type;
  }
}

TEST_F(SavedRasters, SkipCellsAndPassOverValuesInStatistics) {
  // The words ask for every second column and every third row, and leave out the values 100 and
  // 101.
  ASSERT_OK(saveAs(L"out.tif", source.get(), settings({{L"rasterStatistics", L"STATISTICS 2 3 (100;101)"}})));
  const auto saved = open(L"out.tif");
  ComPtr<IRasterBand> band;
  ComPtr<IRasterStatistics> statistics;
  ASSERT_OK(query<IRasterBandCollection>(saved)->Item(0, band.out()));
  ASSERT_OK(band->get_Statistics(statistics.out()));
  ASSERT_TRUE(statistics);
  const auto cells = numbersOf(saved.get());
  double sum = 0, count = 0, mean = 0;
  // Repeats the sampling by hand: rows 0, 3 up to 39 and columns 0, 2 up to 58 make 14 times 30,
  // or 420 cells, before NoData and the two values are left out. Cells come row by row, 60 to a
  // row, so swapped steps would give another mean.
  for (std::size_t row = 0; row < 40; row += 3) {
    for (std::size_t column = 0; column < 60; column += 2) {
      const double value = cells[row * 60 + column];
      if (value != -9999 && value != 100 && value != 101) sum += value, ++count;
    }
  }
  ASSERT_OK(statistics->get_Mean(&mean));
  EXPECT_NEAR(mean, sum / count, 1e-9);
}

// The first two fields go into the save, as the environment's rule and the NoData text; the last
// two are the pixel type and the NoData value expected in the file.
struct NoDataCase {
  const wchar_t* rule;
  const wchar_t* text;
  rstPixelType type;
  double value;
};
TEST_F(SavedRasters, FollowTheRuleForNoData) {
  // A byte ends at 255, so PROMOTION has to widen the cells to 16 bits to hold 256. NONE takes the
  // 7 as it is. The other four ignore it and use an end of the byte range: 255 for MAXIMUM and
  // MAP_DOWN, 0 for MINIMUM and MAP_UP.
  const NoDataCase cases[] = {{L"PROMOTION", L"256", PixelU16, 256}, {L"NONE", L"7", PixelU8, 7},
                              {L"MAXIMUM", L"7", PixelU8, 255},      {L"MINIMUM", L"7", PixelU8, 0},
                              {L"MAP_DOWN", L"7", PixelU8, 255},     {L"MAP_UP", L"7", PixelU8, 0}};
  for (const NoDataCase& test : cases) {
    // The raster has no NoData value of its own, so what the file says can only come from rule and
    // text.
    const auto raster = relief({.type = PixelU8, .noData = std::nullopt});
    ASSERT_OK(saveAs(L"out.tif", raster.get(), settings({{L"nodata", test.rule}}), nullptr, nullptr, nullptr,
                     test.text));
    const auto saved = open(L"out.tif");
    rstPixelType type = PixelUnknown;
    query<IRasterProps>(saved)->get_PixelType(&type);
    EXPECT_EQ(type, test.type) << narrow(test.rule);
    EXPECT_EQ(noDataOf(saved.get()), test.value) << narrow(test.rule);
  }
}

TEST_F(SavedRasters, FreeTheHighestValueOfTheirCells) {
  // A single row of 256 cells in which each byte value occurs once, so that any value that gets
  // changed can be found by its position.
  struct Levels final : raster::CellSource {
    raster::Layout shape{{0, 1, 1, 1, 256, 1}, nullptr, PixelU8, 1, std::nullopt};
    const raster::Layout& layout() const override { return shape; }
    // Values count from the start of the window, so a read of the whole row yields 0 to 255.
    void read(std::int32_t, const raster::Window& window, void* cells) override {
      for (std::size_t at = 0; at < window.cells(); ++at)
        static_cast<std::uint8_t*>(cells)[at] = static_cast<std::uint8_t>(at);
    }
  };
  const auto raster = rasterOf(std::make_shared<Levels>());
  ComPtr<IRaster> result;
  // The rule is given in small letters here and still works. MAP_DOWN needs 255 for NoData, so the
  // cell that held 255 becomes 254, while 3 stays although the text names it.
  ASSERT_OK(GPFunctionBase::SetRasterNoData(raster.get(), workspace.get(), L"3", L"map_down", result.out()));
  const auto cells = numbersOf(result.get());
  EXPECT_EQ(cells[255], 254);
  EXPECT_EQ(cells[3], 3);
  // "nan" is no value of whole cells, and no 0 either.
  ASSERT_OK(GPFunctionBase::SetRasterNoData(raster.get(), workspace.get(), L"nan", L"NONE", result.out()));
  Variant value;
  query<IRasterProps>(result)->get_NoDataValue(value.out());
  EXPECT_TRUE(value.isEmpty());
  // What was missing stays missing, also where "nan" told it.
  const auto holes = relief({.type = PixelF32, .noData = NAN});
  ASSERT_OK(GPFunctionBase::SetRasterNoData(holes.get(), workspace.get(), L"3", L"MAP_DOWN", result.out()));
  // The new NoData value is not NaN, so a NaN left among the cells would no longer count as
  // missing.
  for (const double number : numbersOf(result.get())) ASSERT_FALSE(std::isnan(number));
}

// Cells that a mask hides are missing in the output too, whatever stands under it.
TEST_F(SavedRasters, StayMissingWhereAMaskHidesThem) {
  // As bytes the NoData cells of -9999 are clamped to 0, and "none" takes away the mark that they
  // are missing.
  run("gdal_translate -q -ot Byte -a_nodata none " + file("source.tif") + " " + file("bytes.tif"));
  // The band serves as its own mask, which hides exactly the cells that are 0. The number of zeros
  // in bytes.tif is therefore the number of hidden cells.
  run("gdal_translate -q -b 1 -mask 1 " + file("bytes.tif") + " " + file("masked.tif"));
  const auto bytes = numbersOf(open(L"bytes.tif").get());
  const auto hidden = std::count(bytes.begin(), bytes.end(), 0.0);
  ASSERT_GT(hidden, 0);
  // The NoData value expected for each rule: the text's 250 under NONE, the lowest byte under
  // MAP_UP and the highest under MAP_DOWN. The count works as long as no visible cell has that
  // value; for 0 this is certain, as the mask hides all zeros.
  const std::pair<const wchar_t*, double> cases[] = {{L"NONE", 250}, {L"MAP_UP", 0}, {L"MAP_DOWN", 255}};
  for (const auto& [rule, value] : cases) {
    ASSERT_OK(saveAs(L"out.tif", open(L"masked.tif").get(), settings({{L"nodata", rule}}), nullptr, nullptr,
                     nullptr, L"250"));
    const auto cells = numbersOf(open(L"out.tif").get());
    EXPECT_EQ(std::count(cells.begin(), cells.end(), value), hidden) << narrow(rule);
  }
}

// Colours, properties, metadata and the attribute table go along; counts are those of the cells that are
// left.
TEST_F(SavedRasters, TakeAlongWhatBelongsToThem) {
  const auto classes = relief({.type = PixelU8, .noData = std::nullopt});
  save(classes.get(), L"classes.tif", L"TIFF");
  std::ofstream(file("colors.txt")) << "0 10 20 30\n100 40 50 60\n";
  run("gdaldem color-relief -q " + file("classes.tif") + " " + file("colors.txt") + " " + file("rgb.tif"));
  // A VRT is XML text, so sed can give it a colour table next; the OWNER item is the metadata that
  // has to reach the output.
  run("gdal_translate -q -mo OWNER=me -of VRT " + file("classes.tif") + " " + file("c.vrt"));
  // The band changes from grey to a palette of two entries. The second has number 1 and the colour
  // 4,5,6,255, which is the line looked for in gdalinfo's output further down.
  run("sed -i 's|<ColorInterp>Gray</ColorInterp>|<ColorInterp>Palette</ColorInterp><ColorTable><Entry "
      "c1=\"1\" "
      "c2=\"2\" c3=\"3\" c4=\"255\"/><Entry c1=\"4\" c2=\"5\" c3=\"6\" c4=\"255\"/></ColorTable>|' " +
      file("c.vrt"));
  // Turned back into a real TIFF, since a VRT only refers to the file with the cells.
  run("gdal_translate -q " + file("c.vrt") + " " + file("colored.tif"));
  const auto colored = open(L"colored.tif");
  ComPtr<IRasterDataset> dataset;
  ASSERT_OK(colored->get_RasterDataset(dataset.out()));
  ASSERT_OK(query<IMetadataAccess>(dataset)->put_Metadata(L"<metadata>classes</metadata>"));

  const auto tables = create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory);
  ComPtr<IWorkspace> tableFolder;
  ComPtr<ITable> table;
  ASSERT_OK(tables->OpenFromFile(folder.path().wstring().c_str(), 0, tableFolder.out()));
  ASSERT_OK(query<IFeatureWorkspace>(tableFolder)
                ->CreateTable(L"values",
                              makeFields({makeField(L"VALUE", qiroFieldTypeInteger),
                                          makeField(L"COUNT", qiroFieldTypeDouble),
                                          makeField(L"NAME", qiroFieldTypeString, 10)})
                                  .get(),
                              nullptr, nullptr, L"", table.out()));
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
  ASSERT_OK(table->CreateRowBuffer(row.out()));
  // Each row claims a COUNT of 1, which is wrong for the value 100, so a table copied without
  // counting again would be noticed.
  for (const int value : {100, 199, 250}) {
    Variant id;
    ASSERT_OK(setValue(row.get(), L"VALUE", Variant(value)));
    ASSERT_OK(setValue(row.get(), L"COUNT", Variant(1.0)));
    ASSERT_OK(setValue(row.get(), L"NAME", Variant(L"n")));
    ASSERT_OK(cursor->InsertRow(row.get(), id.out()));
  }
  ASSERT_OK(cursor->Flush());
  ASSERT_OK(query<IRasterDatasetEdit>(dataset)->putref_AttributeTable(table.get()));

  // The area is 300 by 300 at the upper left corner, which is 10 by 10 cells. Most of the raster
  // is cut off, so counts have to change.
  const auto area = makeEnvelope({500000, 5399700, 500300, 5400000});
  ASSERT_OK(saveAs(L"out.tif", colored.get(), settings(), area.get()));
  const std::string info = run("gdalinfo " + file("out.tif"));
  EXPECT_NE(info.find("OWNER=me"), std::string::npos) << info;
  EXPECT_NE(info.find("1: 4,5,6,255"), std::string::npos) << info;
  const auto saved = open(L"out.tif");
  ComPtr<IRasterDataset> result;
  ComPtr<ITable> values;
  BString metadata;
  ASSERT_OK(saved->get_RasterDataset(result.out()));
  ASSERT_OK(query<IMetadataAccess>(result)->get_Metadata(metadata.out()));
  EXPECT_STREQ(metadata.c_str(), L"<metadata>classes</metadata>");
  ASSERT_OK(saved->get_AttributeTable(values.out()));
  ASSERT_TRUE(values);
  const auto cells = numbersOf(saved.get());
  const auto hundred = std::count(cells.begin(), cells.end(), 100.0);
  // Without any cell of 100 left in the area, the comparison of counts would show nothing.
  ASSERT_GT(hundred, 0);
  EXPECT_EQ(valuesOf(values.get(), L"COUNT", where(L"VALUE = 100").get()), std::to_string(hundred));
  // No cell of 250 is left in the area, so its row has to go rather than stay with a count of 0.
  EXPECT_EQ(count(values.get(), where(L"VALUE = 250").get()), 0);

  // Also when the output is the raster itself; and its table is no dataset of the folder.
  values = nullptr;
  // The raster being read is the one being replaced, so its cells, table and metadata must be
  // taken before the old file gives way.
  ASSERT_OK(saveAs(L"out.tif", open(L"out.tif").get()));
  const auto again = open(L"out.tif");
  ASSERT_OK(again->get_AttributeTable(values.out()));
  EXPECT_TRUE(values);
  EXPECT_TRUE(std::filesystem::exists(file("out.tif.xml")));
  // The attribute table lies beside the raster as a .vat.dbf file, which the workspace for
  // shapefiles could take for a table of its own. The loop goes through all table names and none
  // may end that way.
  bool listed = false;
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  ASSERT_OK(tableFolder->get_DatasetNames(qiroDTTable, names.out()));
  while (names->Next(name.out()) == S_OK && name) {
    BString text;
    name->get_Name(text.out());
    listed |= text.view().ends_with(L".vat.dbf");
  }
  EXPECT_FALSE(listed);
}

TEST_F(SavedRasters, RefuseWhatTheFormatCannotHold) {
  // Compared before and after, as a refusal must come before any file is made.
  const std::size_t before = fileCount();
  EXPECT_NE(saveAs(L"picture.png", source.get()), S_OK);
  EXPECT_NE(pendingError().find("The output format cannot store this pixel type."), std::string::npos);
  EXPECT_EQ(fileCount(), before);
  const auto stored = settings();  // a file of settings may hold anything
  ComPtr<IGPEnvironment> factor;
  ASSERT_OK(stored->FindEnvironment(L"parallelProcessingFactor", factor.out()));
  // The text is put straight into the setting's object, not through SetEnvironmentValue as
  // settings() does. The save itself has to notice that "many" is no number.
  ASSERT_OK(factor->putref_Value(valueOf(L"GPString", L"many").get()));
  EXPECT_NE(saveAs(L"out.tif", source.get(), stored), S_OK);
  // This is the first message of the test, so the refusal of the PNG above was told through the
  // pending error and not through the messages.
  EXPECT_TRUE(summaryOf(messages.get(), 0).StartsWithNoCase(L"100/1490"));
  EXPECT_EQ(fileCount(), before);
  pendingError();
}

// A file is read as its extension says: one of another format would take the place of a raster and be none.
TEST_F(SavedRasters, HaveTheExtensionOfTheirFormat) {
  const auto before = numbersOf(source.get());
  ComPtr<IRasterDataset> saved;
  // Ten columns instead of 60, so that the raster would be told from source.tif if it took its
  // place.
  const auto heights = relief({.columns = 10});
  EXPECT_EQ(query<IRasterSaveAs>(heights)->SaveAs(L"source.tif", workspace.get(), L"IMAGINE Image", nullptr,
                                                  saved.out()),
            E_INVALIDARG);
  pendingError();
  EXPECT_EQ(numbersOf(open(L"source.tif").get()), before);
  // The ending ".v2" belongs to no raster format, so the name is kept whole and the format's own
  // extension is added: heights.v2.img.
  save(heights.get(), L"heights.v2", L"IMAGINE Image");
  EXPECT_EQ(numbersOf(open(L"heights.v2.img").get()), numbersOf(heights.get()));
}

// Whoever stops, or runs out of disk, finds the old raster as it was.
TEST_F(SavedRasters, LeaveTheOldOneWhenTheyAreStopped) {
  const auto before = numbersOf(source.get());
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  // Cancelled before the save begins, once with the default settings and once with four parallel
  // parts.
  cancel->Cancel();
  const auto large = relief({.columns = 3000, .rows = 2100});
  EXPECT_EQ(saveAs(L"source.tif", large.get(), settings(), nullptr, nullptr, nullptr, nullptr, cancel.get()),
            E_ABORT);
  EXPECT_EQ(saveAs(L"source.tif", large.get(), settings({{L"parallelProcessingFactor", L"4"}}), nullptr,
                   nullptr, nullptr, nullptr, cancel.get()),
            E_ABORT);
  // While cells are written, as they are or in another system: any thread may hear of it.
  const auto degrees = spatialReferenceOf(4326);
  // The null system writes the cells as they are; the other has them projected on the way.
  for (ISpatialReference* const system : {static_cast<ISpatialReference*>(nullptr), degrees.get()}) {
    // The tracker agrees to go on while time is below 3 and then stops, so the stop comes after
    // the work has begun.
    const auto later = make<AskedTracker>([](int time) { return time < 3; });
    EXPECT_EQ(saveAs(L"source.tif", large.get(), settings(), nullptr, system, nullptr, nullptr, later.get()),
              E_ABORT);
  }
  pendingError();

  // By default this signal ends the process when a file grows beyond the limit. Ignored, it lets
  // the write fail with an error that the save can report.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit old{};
  getrlimit(RLIMIT_FSIZE, &old);
  // The soft limit of 100000 bytes is far below the 6.3 million cells to be written. The hard
  // limit stays as it was, because an ordinary process could not raise it again afterwards.
  const rlimit small{100000, old.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  const HRESULT full = saveAs(L"source.tif", large.get());
  // The limit holds for the whole process, so it is lifted before anything else is written and
  // before the result is checked.
  setrlimit(RLIMIT_FSIZE, &old);
  EXPECT_LT(full, 0);
  pendingError();
  EXPECT_EQ(numbersOf(open(L"source.tif").get()), before);
  // After all the stopped and failed saves the folder holds nothing but the old raster.
  EXPECT_EQ(fileCount(), 1u);
}

TEST_F(SavedRasters, AreWrittenInPartsWhenLarge) {
  const auto large = relief({.columns = 2100, .rows = 2100});
  ASSERT_OK(saveAs(L"parts.tif", large.get(),
                   settings({{L"parallelProcessingFactor", L"4"}, {L"compression", L"LZ77"}})));
  // Shows that the work really was divided; otherwise the comparison of cells would test an
  // ordinary save. The comparison then finds parts that were lost or put in the wrong place.
  EXPECT_STREQ(summaryOf(messages.get(), 0), L"0/0 Distributing operation across 4 parallel instances.");
  EXPECT_EQ(numbersOf(open(L"parts.tif").get()), numbersOf(large.get()));
}

TEST_F(SavedRasters, WarnThatNoServerWritesThem) {
  // A save without a server comes first, so that the messages of an ordinary save are not mistaken
  // for the warning.
  ASSERT_OK(saveAs(L"here.tif", source.get()));
  std::int32_t before = 0, after = 0;
  messages->get_Count(&before);
  ASSERT_OK(
      saveAs(L"there.tif", source.get(), settings({{L"processingServer", L"https://example.org/server"}})));
  messages->get_Count(&after);
  ASSERT_EQ(after, before + 1);
  // Positions start at 0, so the old count is the position of the one new message. FindNoCase
  // gives -1 when the text is missing.
  EXPECT_NE(summaryOf(messages.get(), before).FindNoCase(L"on this machine"), -1);
}

// A tool that makes room for its output and fails gives the old one back; other data is never in its way.
TEST_F(SavedRasters, ComeBackAfterAFailedTool) {
  const auto before = numbersOf(source.get());
  const auto output = create<IDataElement>(CLSID_DERasterDataset);
  output->put_CatalogPath(folder.file(L"source.tif").c_str());
  {
    // Must exist before the output is deleted, as it is what keeps the old raster until finish is
    // told how the tool ended.
    ReplacedOutputs replaced;
    ASSERT_OK(GPFunctionBase::DeleteOutput(output.get(), VARIANT_TRUE, utilities.get(), messages.get()));
    EXPECT_FALSE(std::filesystem::exists(file("source.tif")));
    // A new raster of three columns already has the name when the tool fails; finish has to remove
    // it before the old one can return.
    save(relief({.columns = 3}).get(), L"source.tif", L"TIFF");
    replaced.finish(E_FAIL, messages.get());
  }
  EXPECT_EQ(numbersOf(open(L"source.tif").get()), before);
  EXPECT_EQ(fileCount(), 1u);
  // A plain folder is not a raster dataset. Neither deleting nor saving may touch it, even though
  // overwriting is allowed.
  std::filesystem::create_directory(file("papers"));
  output->put_CatalogPath(folder.file(L"papers").c_str());
  EXPECT_LT(GPFunctionBase::DeleteOutput(output.get(), VARIANT_TRUE, utilities.get(), messages.get()), 0);
  EXPECT_LT(saveAs(L"papers", source.get()), 0);
  pendingError();
  EXPECT_TRUE(std::filesystem::is_directory(file("papers")));
}

// The new raster is whole and has its name already when the tool fails.
TEST_F(SavedRasters, ComeBackWhenTheToolFailsAfterSaving) {
  create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
      ->Create(folder.path().wstring().c_str(), L"city", nullptr, 0, nullptr);
  // Gives the number of cells of the dataset at the path, or 0 if no raster can be opened there,
  // so a lost raster shows up as a wrong number and not as a crash.
  const auto cellsAt = [&](const wchar_t* name) {
    ComPtr<IUnknown> dataset;
    ComPtr<IRaster> raster;
    utilities->OpenDatasetFromPath(folder.file(name).c_str(), dataset.out());
    if (const auto stored = query<IRasterDataset>(dataset)) stored->CreateFullRaster(raster.out());
    return raster ? numbersOf(raster.get()).size() : 0;
  };
  for (const wchar_t* const name : {L"old.tif", L"old.png", L"city.gdb/old"}) {
    const auto cells = [](std::int32_t size) {
      return relief({.columns = size, .rows = size, .type = PixelU8, .noData = {}});
    };
    ASSERT_OK(saveAs(name, cells(5).get()));
    // Failure comes first, since it must bring back the 25 cells that the second round starts
    // from; success then leaves 49.
    for (const HRESULT result : {E_FAIL, S_OK}) {
      ReplacedOutputs run;
      ASSERT_OK(saveAs(name, cells(6).get()));
      // Two saves in one run, 36 cells and then 49. After a failure the raster from before the run
      // has to return, with its 25 cells, and not the one in between.
      ASSERT_OK(saveAs(name, cells(7).get()));
      EXPECT_EQ(cellsAt(name), 49u) << narrow(name);
      run.finish(result, messages.get());
      EXPECT_EQ(cellsAt(name), FAILED(result) ? 25u : 49u) << narrow(name);
    }
  }
}

// Four tools have seen that the place is free; the first one has it.
TEST_F(SavedRasters, TakeNoPlaceThatAnotherProcessWasFasterToTake) {
  create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
      ->Create(folder.path().wstring().c_str(), L"city", nullptr, 0, nullptr);
  for (const wchar_t* const name : {L"new.tif", L"new.png", L"city.gdb/new"}) {
    // Without overwriting the name is free and one process may win. That winner's raster is still
    // there in the second round, where all four may replace it in turn.
    for (const bool overwrite : {false, true}) {
      std::vector<pid_t> children;
      for (std::int32_t size = 5; size < 9; ++size) {
        const pid_t child = fork();
        if (child == 0) {
          // Lives in the child, so each process has its own record of what it replaced, as
          // separate tools would.
          ReplacedOutputs run(overwrite);
          const auto cells = relief({.columns = size, .rows = size, .type = PixelU8, .noData = {}});
          const bool isSaved = SUCCEEDED(run.finish(saveAs(name, cells.get()), nullptr));
          // The error text exists only in the child's memory; the file carries it to the parent,
          // which prints it if the count is wrong. Appending keeps the texts of several children.
          if (!isSaved) std::ofstream(file("said"), std::ios::app) << pendingError() + "\n";
          // Leaves without running destructors or the rest of the test program, which belong to
          // the parent. The exit code is the child's whole answer.
          _exit(isSaved ? 0 : 1);
        }
        children.push_back(child);
      }
      int done = 0, status = 0;
      // Counts the children that ended with 0; one that crashed or was killed has another status
      // and counts as failed.
      for (const pid_t child : children) done += waitpid(child, &status, 0) == child && status == 0;
      EXPECT_EQ(done, overwrite ? 4 : 1) << narrow(name) << "\n" << std::ifstream(file("said")).rdbuf();
      std::filesystem::remove(file("said"));
    }
  }
}

// Nobody can open it, and yet it is not free.
TEST_F(SavedRasters, TakeNoPlaceOfADamagedOne) {
  // The start of a TIFF header and nothing after it: the file has the name but cannot be opened as
  // a raster.
  std::ofstream(file("damaged.tif")) << "II*";
  for (const bool overwrite : {false, true}) {
    ReplacedOutputs run(overwrite);
    // Without overwriting, the save is refused and the damaged file stays for the second round,
    // which may replace it.
    EXPECT_EQ(SUCCEEDED(run.finish(saveAs(L"damaged.tif", source.get()), nullptr)), overwrite);
    pendingError();
  }
  std::filesystem::create_directory(file("damaged.gdb"));
  // The geodatabase's own file is no database here, so nothing can be saved into it, and the error
  // has to name that file.
  std::ofstream(file("damaged.gdb/geodatabase.gpkg")) << "half a copy";
  EXPECT_LT(saveAs(L"damaged.gdb/heights", source.get()), 0);
  EXPECT_NE(pendingError().find("geodatabase.gpkg"), std::string::npos);
}

// The process that was replacing it has died before there was a new one.
TEST_F(SavedRasters, ComeBackAfterTheDeathOfATool) {
  const auto before = numbersOf(source.get());
  // Closes the parent's raster, so that it does not hold the file while the child replaces it.
  source.reset();
  if (const pid_t child = fork(); child == 0) {
    // The object is neither deleted nor ended, and _exit runs no destructors, so the replacement
    // stays as a killed process would leave it.
    auto* const replacement = new Replacement;  // never ended
    ComPtr<IUnknown> dataset;
    utilities->OpenDatasetFromPath(folder.file(L"source.tif").c_str(), dataset.out());
    _exit(SUCCEEDED(replacement->begin(query<IDataset>(dataset).get())) ? 0 : 1);
  } else {
    int status = -1;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    // A status of 0 means that the replacement had begun; otherwise what follows would prove
    // nothing.
    ASSERT_EQ(status, 0);
  }
  EXPECT_FALSE(std::filesystem::exists(file("source.tif")));
  ComPtr<IUnknown> found;
  // The old raster has no file under its name at this point; opening the path is what brings it
  // back. Nothing of the replacement may remain after that.
  EXPECT_OK(utilities->OpenDatasetFromPath(folder.file(L"source.tif").c_str(), found.out()));
  EXPECT_EQ(numbersOf(open(L"source.tif").get()), before);
  EXPECT_EQ(fileCount(), 1u);
}

TEST_F(SavedRasters, GoWithTheirLastReferenceWhenTheyAreTemporary) {
  ComPtr<IRasterDataset> made;
  // VARIANT_FALSE makes the dataset temporary: the file exists while a reference is held and is
  // removed with the last one.
  ASSERT_OK(query<IRasterFileWorkspace>(workspace)->CreateRasterDataset(
      L"scratch.img", L"IMAGINE Image", nullptr, 5, 4, 1, 1, 1, PixelU8, nullptr, VARIANT_FALSE, made.out()));
  EXPECT_TRUE(std::filesystem::exists(file("scratch.img")));
  made = nullptr;
  EXPECT_EQ(fileCount(), 1u);
}

TEST_F(SavedRasters, DoNotDisturbOtherThreads) {
  const auto expected = numbersOf(source.get());
  // The threads count their mismatches here, and the test looks at the sum once they are done.
  std::atomic<int> wrong = 0;
  std::vector<std::jthread> threads;
  for (int thread = 0; thread < 4; ++thread) {
    // The number is captured by value, because the loop goes on changing its own variable while
    // the thread runs.
    threads.emplace_back([&, thread] {
      const std::wstring name = L"thread" + std::to_wstring(thread) + L".tif";
      for (int round = 0; round < 8; ++round) {
        // Each thread opens its own raster and writes under its own name; what they share is
        // source.tif and whatever the library keeps for the process.
        const auto own = open(L"source.tif");
        save(own.get(), name.c_str(), L"TIFF");
        wrong += numbersOf(open(name.c_str()).get()) != expected;
      }
    });
  }
  // Destroying a jthread joins it, so all threads have ended before the count is read.
  threads.clear();
  EXPECT_EQ(wrong, 0);
}

TEST_F(SavedRasters, StayInMemory) {
  const auto element = create<IDataElement>(CLSID_DERasterDataset);
  element->put_CatalogPath(L"in_memory/heights");
  // Called directly, since saveAs would put the name into the test's folder. The messages may be
  // null here.
  ASSERT_OK(GPFunctionBase::SaveRasterAsRasterDataset(utilities.get(), settings().get(), element.get(),
                                                      source.get(), nullptr, nullptr, nullptr, nullptr, -1,
                                                      nullptr, nullptr));
  ComPtr<IRasterDataset> dataset;
  ComPtr<IRaster> raster;
  ASSERT_OK(RasterUtil::OpenRasterDataset(L"in_memory/heights", dataset.out()));
  ASSERT_OK(dataset->CreateFullRaster(raster.out()));
  EXPECT_EQ(numbersOf(raster.get()), numbersOf(source.get()));
  // This raster is not in the folder, so it is deleted here and not left in memory for later
  // tests.
  ASSERT_OK(query<IDataset>(dataset)->Delete());
}

}  // namespace
}  // namespace qiro::test
