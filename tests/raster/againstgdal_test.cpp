// Kinds of rasters × tools × settings: each output has the cells that gdalwarp puts there.
#include <algorithm>
#include <cmath>
#include <fstream>

#include "tests/raster/scripttools.h"

namespace qiro::test {
namespace {

// The options go to gdal_translate, which makes source.tif of the relief with them.
struct Kind {
  const char *name, *options;
  const char* place = nullptr;  // of a rotated one
};
// The four corners agree on one turned grid: a column goes 25 metres east and 5 north, a row 5
// east and 27.5 south. For column 60, row 40 that makes 500000 + 1500 + 200 and 5400000 + 300 -
// 1100, as the last point says.
constexpr char kPoints[] =
    "-a_srs EPSG:32633 -gcp 0 0 500000 5400000 -gcp 60 0 501500 5400300 -gcp 0 40 500200 5398900 "
    "-gcp 60 40 501700 5399200";
// The range of "long" goes across 2^53 = 9007199254740992, above which a double no longer holds
// every whole number. The six numbers of "rotated" are a geotransform: a column goes 25 metres
// east and 10 north, a row 10 east and 25 south.
constexpr Kind kKinds[] = {
    {"bytes", ""},
    {"full", "-scale 0 200 0 255"},
    {"marked", "-a_nodata 150"},
    {"bits", "-scale 0 200 0 1 -co NBITS=1"},
    {"floats", "-ot Float32 -scale 0 200 0 2.5 -a_nodata 0"},
    {"long", "-ot Int64 -scale 0 200 9007199254740000 9007199254742001"},
    {"bands", "-b 1 -b 1 -b 1 -b 1 -colorinterp gray,undefined,undefined,undefined"},
    {"rotated", "", "500000, 25, 10, 5400000, 10, -25"},
    {"points", kPoints},
};

struct Settings {
  const wchar_t *system, *extent, *snapRaster;
};
// The last extent begins west and south of the raster, so its output has cells that the source
// does not reach, on the grid of snap.tif.
constexpr Settings kSettings[] = {
    {L"", L"", L""},
    {L"3857", L"", L""},
    {L"", L"500310 5399017 501217 5399709", L""},
    {L"4326", L"500300 5399010 501200 5399700", L""},
    {L"", L"499000 5398000 501200 5399700", L"snap.tif"},
};

// GDAL makes one source of each kind. A tool of ours writes ours.tif from it, gdalwarp writes
// theirs.tif on the same cells, and the two are compared cell by cell.
class AgainstGdal : public RasterTools, public ::testing::WithParamInterface<Kind> {
 protected:
  void SetUp() override {
    RasterTools::SetUp();
    save(relief({.type = PixelU8, .noData = std::nullopt}).get(), L"relief.tif", L"TIFF");
    // Its corner is 7 metres east and 11 north of that of the relief, so snapping to it moves the
    // grid by a part of a cell.
    save(relief({.columns = 9, .xMin = 500007, .yMax = 5400011}).get(), L"snap.tif", L"TIFF");
    // A VRT is text, so turn() can write another geotransform into it before source.tif is made.
    run("gdal_translate -q -of VRT " + file("relief.tif") + " " + file("relief.vrt"));
    if (GetParam().place) turn();
    run("gdal_translate -q " + std::string(GetParam().options) + " " + file("relief.vrt") + " " +
        file("source.tif"));
  }
  // Counts on a relief.vrt that has a geotransform already.
  void turn() {
    std::ifstream in(file("relief.vrt"));
    std::string text{std::istreambuf_iterator<char>(in), {}};
    // 14 is the length of the opening tag, so the replacement starts right behind it.
    const std::size_t from = text.find("<GeoTransform>") + 14;
    // The stream is a temporary: it is closed at the end of the statement, and gdal_translate
    // finds the whole text.
    std::ofstream(file("relief.vrt"))
        << text.replace(from, text.find("</GeoTransform>") - from, GetParam().place);
  }

  // What gdalwarp makes of the source on the cells of our raster.
  std::string theirs(const wchar_t* system) {
    // onCellsOf() asks for the grid of ours.tif, so the tool has to run before this command is
    // built. -nosrcalpha keeps gdalwarp from taking a band for transparency.
    return "gdalwarp -q -overwrite -nosrcalpha -t_srs EPSG:" + (*system ? toUtf8(system) : "32633") +
           onCellsOf(L"ours.tif") + file("source.tif") + " " + file("theirs.tif");
  }
};

TEST_P(AgainstGdal, EveryToolPutsTheSameCellsThere) {
  for (const Settings& each : kSettings) {
    gp.put(L"outputCoordinateSystem", each.system);
    gp.put(L"extent", each.extent);
    gp.put(L"snapRaster", each.snapRaster);
    // The check below compares addresses: options is kPoints itself for that kind, and the first
    // settings are the first element of kSettings. It therefore needs each to be a reference and
    // not a copy.
    for (const bool copies : {true, false}) {
      // One that nobody turns stays as it is.
      if (copies && (GetParam().place || GetParam().options == kPoints) && &each == kSettings) continue;
      const std::string what = toUtf8(each.system) + " " + toUtf8(each.extent) + " " +
                               toUtf8(each.snapRaster) + (copies ? " copied" : " computed");
      // The three numbers say from, to and the new value. These sources have no cells from -9 to
      // -8, so the second tool computes its cells and leaves their values alone.
      const HRESULT hr = copies ? tool(L"CopyRaster_management", {L"source.tif", L"ours.tif"})
                                : tool(L"ReplaceValues_raster", {L"source.tif", L"-9 -8 -9", L"ours.tif"});
      ASSERT_EQ(hr, S_OK) << what << messages;
      run(theirs(each.system));
      const auto ours = cellsOf("ours.tif"), wanted = cellsOf("theirs.tif");
      // The loop below takes both lists by one index, so they must be equally long.
      ASSERT_EQ(ours.size(), wanted.size()) << what;
      std::size_t others = 0;
      // Counted and not expected one by one: a wrong grid gives one line with the number of cells
      // and not thousands.
      for (std::size_t i = 0; i < ours.size(); ++i) others += std::abs(ours[i] - wanted[i]) > 1e-5;
      EXPECT_EQ(others, 0U) << what << " of " << ours.size();
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Kinds, AgainstGdal, ::testing::ValuesIn(kKinds),
                         [](const auto& test) { return std::string(test.param.name); });

// Where gdalwarp gives up.
TEST_F(RasterTools, FewControlPointsTellAPlace) {
  save(relief({.type = PixelU8, .noData = std::nullopt, .withHole = false}).get(), L"relief.tif", L"TIFF");
  // Two opposite corners give the size of a cell, 1500 / 60 = 25 and 1000 / 40 = 25 metres, but
  // would not tell a turn.
  const std::string ends = "-a_srs EPSG:32633 -gcp 0 0 500000 5400000 -gcp 60 40 501500 5399000 ";
  // Four more points of the same grid, such as column 30 at 500000 + 30 * 25 = 500750. Both sets
  // must therefore lead to the same place.
  const std::string marks =
      "-gcp 30 0 500750 5400000 -gcp 60 0 501500 5400000 -gcp 0 40 500000 5399000 -gcp 30 40 500750 5399000 ";
  for (const std::string& points : {ends, ends + marks}) {
    run("gdal_translate -q -of VRT " + points + file("relief.tif") + " " + file("points.vrt") +
        " && gdal_translate -q " + file("points.vrt") + " " + file("points.tif"));
    ASSERT_EQ(tool(L"ReplaceValues_raster", {L"points.tif", L"-9 -8 -9", L"ours.tif"}), S_OK) << messages;
    EXPECT_EQ(cellsOf("ours.tif"), cellsOf("relief.tif")) << points;
    ComPtr<IEnvelope> extent;
    query<IRasterProps>(open(L"ours.tif"))->get_Extent(extent.out());
    // The corner is worked out from the points, so it may be off by a centimetre.
    EXPECT_NEAR(envelopeOf(extent.get()).XMin, 500000, 0.01) << points;
  }
}

// A copy needs none, and tools take them for a picture.
TEST_F(RasterTools, ControlPointsOnOneLineTellNoPlaceAndStay) {
  save(relief({.type = PixelU8, .noData = std::nullopt, .withHole = false}).get(), L"relief.tif", L"TIFF");
  // From point to point the row goes up by half of what the column does: 18.85 for 37.7, then 2.5
  // for 5. So they lie on one line, and how cells lie across it stays open.
  run("gdal_translate -q -of VRT -a_srs EPSG:32633 -gcp 8.1 10.05 500081 5399899.5 -gcp 45.8 28.9 500458 5399711 "
      "-gcp 50.8 31.4 500508 5399686 " +
      file("relief.tif") + " " + file("line.vrt") + " && gdal_translate -q " + file("line.vrt") + " " +
      file("line.tif"));
  ASSERT_EQ(tool(L"CopyRaster_management", {L"line.tif", L"copy.tif"}), S_OK) << messages;
  EXPECT_EQ(cellsOf("copy.tif"), cellsOf("relief.tif"));
  ASSERT_EQ(tool(L"ReplaceValues_raster", {L"line.tif", L"-9 -8 -9", L"ours.tif"}), S_OK) << messages;
  EXPECT_EQ(cellsOf("ours.tif"), cellsOf("relief.tif"));
  // grep -q fails the command when the second point is not in the copy as it was given.
  run("gdalinfo " + file("copy.tif") + " | grep -q '(45.8,28.9) -> (500458,5399711,0)'");
}

// Mercator has no place for the poles.
TEST_F(RasterTools, TheWholeWorldGoesWhereMostOfItHasAPlace) {
  gp.put(L"outputCoordinateSystem", L"3857");
  // 72 cells of 5 degrees go once round the world, from -180 to 180 or from 0 to 360. The second
  // raster passes the 180th degree and must still come out as wide.
  for (const double west : {-180, 0}) {
    save(relief({.columns = 72, .rows = 36, .code = 4326, .cell = 5, .xMin = west, .yMax = 90}).get(),
         L"world.tif", L"TIFF");
    for (const wchar_t* const name : {L"CopyRaster_management", L"MovingWindow_raster"}) {
      ASSERT_EQ(tool(name, {L"world.tif", L"map.tif"}), S_OK) << messages;
      ComPtr<IEnvelope> extent;
      query<IRasterProps>(open(L"map.tif"))->get_Extent(extent.out());
      const WKSEnvelope box = envelopeOf(extent.get());
      // The equator is 2 * pi * 6378137 metres long, which is about 4.0075e7.
      EXPECT_NEAR(box.Width(), 4.0075e7, 1e6) << west;
      EXPECT_NEAR(box.Height(), 4.01e7, 1e6) << west;
      EXPECT_NE(messages.find("map.tif: the part that has no place"), std::string::npos) << messages;
    }
  }
}

// Of a large raster those cells are read that are wanted.
TEST_F(RasterTools, CoarseCellsAreThoseBelowTheirCentres) {
  // 900 million cells of one metre, hardly any of them stored: blocks that a sparse file leaves
  // out are read as 0.
  run("gdal_create -q -ot Byte -outsize 30000 30000 -co SPARSE_OK=TRUE -co TILED=YES -a_srs EPSG:32633 "
      "-a_ullr 500000 5400000 530000 5370000 " +
      file("large.tif"));
  gp.put(L"cellSize", L"300");
  ASSERT_EQ(tool(L"ReplaceValues_raster", {L"large.tif", L"0 1 7", L"coarse.tif"}), S_OK) << messages;
  // 30000 metres make 100 cells of 300. Each finds a 0 below its centre, which lies from 0 to 1
  // and becomes 7.
  EXPECT_EQ(cellsOf("coarse.tif"), std::vector<double>(100 * 100, 7));

  save(relief({.columns = 300, .rows = 200}).get(), L"dem.tif", L"TIFF");
  // The cell size of 300 still holds: 9900 by 8100 metres are 33 by 27 cells. The extent goes 1000
  // metres further north than the raster, so the first rows have missing cells.
  gp.put(L"extent", L"500100 5392900 510000 5401000");
  ASSERT_EQ(tool(L"ReplaceValues_raster", {L"dem.tif", L"-9 -8 -9", L"ours.tif"}), S_OK) << messages;
  run("gdalwarp -q -te 500100 5392900 510000 5401000 -tr 300 300 -dstnodata -9999 " + file("dem.tif") + " " +
      file("theirs.tif"));
  auto ours = cellsOf("ours.tif");
  // Our missing cells have a number below -9999. They get the one that gdalwarp was told to write,
  // so that the lists can be equal.
  for (double& cell : ours) cell = cell < -9999 ? -9999 : cell;
  EXPECT_EQ(ours, cellsOf("theirs.tif"));
}

// The smallest level that the pyramids of such a raster could have is one cell.
TEST_F(RasterTools, PyramidsEndBeforeTheyAreOneCell) {
  // Thirty levels are more than any of these sizes has: 140 cells are down to one after eight
  // halvings. A raster of 2 by 1 is one cell after the first, and one of 1 by 70 can be halved in
  // one direction only.
  gp.put(L"pyramid", L"PYRAMIDS 30 NEAREST");
  for (const auto& [columns, rows] : {std::pair(130, 140), {33, 40}, {2, 1}, {1, 70}}) {
    save(relief({.columns = columns, .rows = rows}).get(), L"high.tif", L"TIFF");
    ASSERT_EQ(tool(L"CopyRaster_management", {L"high.tif", L"copy.tif"}), S_OK) << messages;
    EXPECT_EQ(cellsOf("copy.tif"), cellsOf("high.tif"));
  }
}

TEST_F(RasterTools, LossyPackingSparesMissingCellsAndColours) {
  // 255 marks the missing cells. Lossy packing could turn a neighbour into it, or it into
  // something else.
  save(relief({.type = PixelU8, .noData = 255}).get(), L"bytes.tif", L"TIFF");
  for (const wchar_t* const packing : {L"JPEG 40", L"LERC 3"}) {
    gp.put(L"compression", packing);
    ASSERT_EQ(tool(L"CopyRaster_management", {L"bytes.tif", L"copy.tif"}), S_OK) << messages;
    // Into a TIFF the cells go unchanged, and the messages must say that the wish was not
    // followed.
    EXPECT_EQ(cellsOf("copy.tif"), cellsOf("bytes.tif"));
    EXPECT_NE(messages.find("without loss"), std::string::npos) << messages;
  }
  gp.put(L"compression", L"JPEG 40");
  // A JPEG file cannot do without loss, so here the wish holds and the message must stay away.
  ASSERT_EQ(tool(L"CopyRaster_management", {L"bytes.tif", L"copy.jpg"}), S_OK) << messages;
  EXPECT_EQ(messages.find("without loss"), std::string::npos) << messages;
  run("gdal_translate -q -of JPEG -co QUALITY=40 " + file("bytes.tif") + " " + file("theirs.jpg"));
  // Equal to what GDAL writes at quality 40, which shows that the number has reached the packing.
  EXPECT_EQ(cellsOf("copy.jpg"), cellsOf("theirs.jpg"));
  gp.put(L"compression", L"JPEG 5");
  EXPECT_EQ(tool(L"CopyRaster_management", {L"bytes.tif", L"copy.jpg"}), S_OK) << messages;
}

// Such cells are packed without loss.
TEST_F(RasterTools, CellsThatCannotBePackedAsWishedAreCopied) {
  save(relief({.type = PixelU8, .noData = std::nullopt}).get(), L"relief.tif", L"TIFF");
  gp.put(L"compression", L"LERC 0");
  // 64 bit numbers of either sign and single bits, none of which may lose a cell to the setting.
  for (const char* const kind : {"-ot Int64", "-ot UInt64", "-scale 0 200 0 1 -co NBITS=1"}) {
    run("gdal_translate -q " + std::string(kind) + " " + file("relief.tif") + " " + file("source.tif"));
    ASSERT_EQ(tool(L"CopyRaster_management", {L"source.tif", L"copy.tif"}), S_OK) << kind << messages;
    EXPECT_EQ(cellsOf("copy.tif"), cellsOf("source.tif")) << kind;
  }
}

TEST_F(RasterTools, AnMrfFileKnowsWhichCellsAreMissing) {
  save(relief().get(), L"relief.tif", L"TIFF");
  run("gdal_translate -q -ot Float32 -a_nodata 150 " + file("relief.tif") + " " + file("source.tif"));
  ASSERT_EQ(tool(L"CopyRaster_management", {L"source.tif", L"copy.mrf"}), S_OK) << messages;
  EXPECT_EQ(cellsOf("copy.mrf"), cellsOf("source.tif"));
  // Read from the finished file, so the number has to be stored there and not just known to the
  // run.
  Variant missing;
  query<IRasterProps>(open(L"copy.mrf"))->get_NoDataValue(missing.out());
  EXPECT_EQ(missing.number(), 150);
}

TEST_F(RasterTools, AMaskHidesCellsOfABandByItself) {
  save(relief({.type = PixelU8, .noData = std::nullopt}).get(), L"relief.tif", L"TIFF");
  // Cells up to 100 become 0. The next command takes this band as the mask as well, and a mask
  // hides where it is 0, so precisely the cells of 0 are hidden.
  run("gdal_translate -q -scale 100 200 0 255 " + file("relief.tif") + " " + file("dark.tif"));
  run("gdal_translate -q -b 1 -b 1 -b 1 -mask 1 --config GDAL_TIFF_INTERNAL_MASK YES " + file("dark.tif") +
      " " + file("masked.tif"));
  // Without the mask those cells are found. Otherwise the zero counts below would prove little.
  ASSERT_EQ(tool(L"ReplaceValues_raster", {L"dark.tif", L"0 0.5 7000", L"numbers.tif"}), S_OK) << messages;
  EXPECT_GT(std::ranges::count(cellsOf("numbers.tif"), 7000), 0) << "the cells that are hidden";
  // The whole raster and single bands by their path: the mask has to hold for each way in.
  for (const wchar_t* const input : {L"masked.tif", L"masked.tif/Band_1", L"masked.tif/Band_2"}) {
    ASSERT_EQ(tool(L"ReplaceValues_raster", {input, L"0 0.5 7000", L"seen.tif"}), S_OK) << messages;
    EXPECT_EQ(std::ranges::count(cellsOf("seen.tif"), 7000), 0) << toUtf8(input);
  }
}

TEST_F(RasterTools, ACopyThatTheExtentMissesIsToldToBeWhole) {
  save(relief().get(), L"dem.tif", L"TIFF");
  save(relief({.columns = 9}).get(), L"snap.tif", L"TIFF");
  for (const wchar_t* const snap : {L"", L"snap.tif"}) {
    gp.put(L"snapRaster", snap);
    // Far from the raster, whose corner is at 500000, 5400000.
    gp.put(L"extent", L"0 0 1000 1000");
    ASSERT_EQ(tool(L"CopyRaster_management", {L"dem.tif", L"copy.tif"}), S_OK) << messages;
    EXPECT_NE(messages.find("whole raster"), std::string::npos) << messages;
    // This one meets the raster, so the same copy must come without the message.
    gp.put(L"extent", L"500100 5399000 501000 5399900");
    ASSERT_EQ(tool(L"CopyRaster_management", {L"dem.tif", L"copy.tif"}), S_OK) << messages;
    EXPECT_EQ(messages.find("whole raster"), std::string::npos) << messages;
  }
}

TEST_F(RasterTools, TheRasterThatLendsItsExtentIsNoOutput) {
  save(relief({.columns = 70}).get(), L"dem.tif", L"TIFF");
  save(relief().get(), L"frame.tif", L"TIFF");
  gp.put(L"extent", L"frame.tif");
  for (const wchar_t* const name : {L"Slope_raster", L"CopyRaster_management"})
    EXPECT_TRUE(FAILED(tool(name, {L"dem.tif", L"frame.tif"}))) << messages;
  // The refused runs must have left the cells of the frame as they were.
  EXPECT_EQ(cellsOf("frame.tif"), numbersOf(relief().get()));
  // With another output the same extent is welcome, so it was the output that failed the runs.
  EXPECT_EQ(tool(L"Slope_raster", {L"dem.tif", L"slope.tif"}), S_OK) << messages;
}

// A degree is as long as it is there, and shorter from west to east.
TEST_F(RasterTools, SlopesInDegreesCountMetres) {
  save(relief({.columns = 200, .rows = 150}).get(), L"dem.tif", L"TIFF");
  run("gdalwarp -q -r cubic -t_srs EPSG:4326 " + file("dem.tif") + " " + file("degrees.tif"));
  // Each call writes slope.tif anew and reads it before the next one.
  const auto mean = [&](const wchar_t* input) {
    EXPECT_EQ(tool(L"Slope_raster", {input, L"slope.tif"}), S_OK) << messages;
    double sum = 0, count = 0;
    for (const double cell : cellsOf("slope.tif")) {
      // A slope is not negative, so what lies below 0 is a missing cell and stays out of the mean.
      if (cell >= 0) sum += cell, ++count;
    }
    return sum / count;
  };
  const double metres = mean(L"dem.tif");
  // The warp makes new cells, so the means agree to a tenth and not exactly. Taking degrees for
  // metres would be wrong by far more.
  EXPECT_NEAR(mean(L"degrees.tif"), metres, 0.1 * metres);
}

}  // namespace
}  // namespace qiro::test
