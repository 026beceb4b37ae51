// What rasters lost that were told to be whole: each case against GDAL's programs on the same file.
#include <cmath>
#include <filesystem>

#include "platform/carto/renderer.h"
#include "tests/raster/scripttools.h"

namespace qiro::test {
namespace {

// Makes rasters with GDAL's command-line programs, puts them through the raster tools and checks
// that cells, gaps, opacity and messages come out as expected. A Case is one row of such a
// comparison: CellsStay makes the source, runs the tool into ours.tif, lets a GDAL program write
// theirs.tif and compares the two cell by cell. The tool has to run first, because the gdalwarp
// command is built from ours.tif. WholeWorlds uses the same comparison for maps with edges and
// poles. The other tests stand on RasterTools alone and look for counts or messages.
struct Case {
  const char *name, *source;  // a command that makes "source.*" of "relief.tif", in their folder
  const wchar_t *input, *system;
  std::initializer_list<const wchar_t*> tool;  // its name, and what it takes behind the input; %: the output
  const char *theirs, *options;                // "gdalwarp" works on the cells of our output
  std::int32_t bands = 1;
};
// Band 1 is taken four times, but the fourth copy is stretched from 100 to 200 instead of 0 to
// 200. A cell of 150 becomes 191 in the first three bands and about 128 in the fourth, and one of
// 100 or less becomes 0 there. If the fourth band were taken for opacity, such cells would vanish.
// The string ends in a space so that further options can follow directly.
constexpr const char* kInfrared =
    "gdal_translate -q -b 1 -b 1 -b 1 -b 1 -ot Byte -scale_1 0 200 -scale_2 0 200 -scale_3 0 200 "
    "-scale_4 100 200 ";
// The number for gaps is the lowest double, far beyond the range of a float. Code that narrows it
// on the way gets minus infinity, which no longer equals the number that the file names.
constexpr const char* kGap =
    "gdalwarp -q -ot Float64 -dstnodata -1.7976931348623157e308 relief.tif source.tif";
// The first step moves the cells to degrees; the second only labels them with a vertical system
// (5773, EGM96 heights) and changes no number. The cases therefore pass -novshift, which keeps
// gdalwarp from shifting the heights, so the tools are expected to leave them alone too.
constexpr const char* kHeights =
    "gdalwarp -q -t_srs EPSG:4326 relief.tif flat.tif && gdal_translate -q -a_srs EPSG:4326+5773 flat.tif "
    "source.tif";

// Sources that begin with a dash are only the end of a command and get kInfrared put before them.
// The cases with four bands pass -nosrcalpha, so that gdalwarp treats the fourth band as numbers
// and not as opacity.
const Case kCases[] = {
    {"bandsOfAnImg",
     "-of HFA relief.tif source.img",
     L"source.img",
     L"",
     {L"CopyRaster_management", L"%"},
     "gdalwarp",
     "-nosrcalpha",
     4},
    {"bandsOfABil",
     "-of EHdr relief.tif source.bil",
     L"source.bil",
     L"3857",
     {L"CopyRaster_management", L"%"},
     "gdalwarp",
     "-nosrcalpha -t_srs EPSG:3857",
     4},
    {"gapsOf64Bits", kGap, L"source.tif", L"", {L"MovingWindow_raster", L"%", L"1"}, "gdalwarp", ""},
    {"gapsOf64BitsElsewhere",
     kGap,
     L"source.tif",
     L"3857",
     {L"MovingWindow_raster", L"%", L"1"},
     "gdalwarp",
     "-t_srs EPSG:3857"},
    {"slopesAroundGaps", kGap, L"source.tif", L"", {L"Slope_raster", L"%"}, "gdaldem slope", "-q"},
    {"heightsWithoutThem",
     kHeights,
     L"source.tif",
     L"3857",
     {L"MovingWindow_raster", L"%", L"1"},
     "gdalwarp",
     "-novshift -t_srs EPSG:3857"},
    {"heightsWithOthers",
     kHeights,
     L"source.tif",
     L"EPSG:32633+3855",
     {L"ReplaceValues_raster", L"-9 -8 -9", L"%"},
     "gdalwarp",
     "-novshift -t_srs EPSG:32633"},
    {"copiedHeights",
     kHeights,
     L"source.tif",
     L"32633",
     {L"CopyRaster_management", L"%"},
     "gdalwarp",
     "-novshift -t_srs EPSG:32633"},
};

class CellsStay : public RasterTools, public ::testing::WithParamInterface<Case> {
 protected:
  // Missing cells are alike, whatever number stands for them.
  std::vector<double> shown(const char* name, std::int32_t band) {
    std::vector<double> cells = cellsOf(name, band);
    Variant missing;
    // The number for gaps is read once and applied to whichever band was asked for. It becomes
    // NAN, so two files may use different numbers for their gaps and still be alike.
    query<IRasterProps>(open(fromUtf8(name).c_str()))->get_NoDataValue(missing.out());
    for (double& cell : cells) {
      if (!missing.isEmpty() && cell == missing.number()) cell = NAN;
    }
    return cells;
  }
  void expectSameCells(const std::string& what, std::int32_t bands = 1, double most = 0) {
    for (std::int32_t band = 0; band < bands; ++band) {
      const auto ours = shown("ours.tif", band), theirs = shown("theirs.tif", band);
      // An ASSERT here leaves only this helper; the test that called it goes on with its next
      // step.
      ASSERT_EQ(ours.size(), theirs.size()) << what;
      std::size_t others = 0;
      // Two gaps count as alike: the isnan results agree, and the difference of two NANs is NAN,
      // which is not greater than 1e-3. A gap on one side only is caught by the first half, since
      // the second would miss it.
      for (std::size_t i = 0; i < ours.size(); ++i)
        others += std::isnan(ours[i]) != std::isnan(theirs[i]) || std::abs(ours[i] - theirs[i]) > 1e-3;
      // The limit is a share of the cells: 0.002 allows 20 others among 10000, and the default of
      // 0 allows none.
      EXPECT_LE(others, most * ours.size()) << what << ": of " << ours.size() << " in band " << band;
    }
  }
};

TEST_P(CellsStay, AsGdalHasThem) {
  const Case& one = GetParam();
  save(relief().get(), L"relief.tif", L"TIFF");
  const std::string make = one.source[0] == '-' ? std::string(kInfrared) + one.source : one.source;
  // The command changes to the test's folder first, because the sources name their files without a
  // path.
  run("cd " + file("") + " && " + make);
  gp.put(L"outputCoordinateSystem", one.system);
  // The input always comes first, then what the case lists behind the tool's name. For
  // heightsWithOthers that gives source.tif, "-9 -8 -9" and ours.tif. Only the first character of
  // a value is compared with %, so no other value may begin with it.
  std::vector<Variant> values{Variant(one.input)};
  for (const wchar_t* const value : std::span(one.tool).subspan(1))
    values.emplace_back(*value == L'%' ? L"ours.tif" : value);
  Variant result;
  ASSERT_EQ(gp.call(*one.tool.begin(), values, result), S_OK);
  // Only gdalwarp is given the grid of ours.tif, which must exist by now. gdaldem works on the
  // grid of its input, so its case sets no output system that would move the cells.
  const bool warps = std::string_view(one.theirs) == "gdalwarp";
  run("cd " + file("") + " && " + one.theirs + " " + one.options + (warps ? onCellsOf(L"ours.tif") : " ") +
      toUtf8(one.input) + " theirs.tif");
  expectSameCells(one.name, one.bands);
}

INSTANTIATE_TEST_SUITE_P(Losses, CellsStay, ::testing::ValuesIn(kCases),
                         [](const auto& test) { return std::string(test.param.name); });

// A number that no byte can be hides none, also where rows that begin in the south are turned.
TEST_F(RasterTools, CellsStayBesideANumberThatTheyCannotHave) {
  // In the first box the upper edge, 5400000, is less than the lower one, so its rows begin in the
  // south; the second has north on top. The number for gaps, 9999, does not fit a byte, and
  // forcing it into one by clamping would give 255, the very number of all 6 x 4 = 24 cells.
  for (const char* const box : {"600000 5400000 606000 5404000", "600000 5404000 606000 5400000"}) {
    run("gdal_create -q -outsize 6 4 -burn 255 -ot Byte -a_nodata 9999 -a_srs EPSG:25832 -a_ullr " +
        std::string(box) + " " + file("in.tif"));
    ASSERT_EQ(tool(L"MovingWindow_raster", {L"in.tif", L"out.tif", 1}), S_OK) << messages;
    EXPECT_EQ(std::ranges::count(cellsOf("out.tif"), 255), 24) << box;
  }
}

// ENVI files without a system say that it is "Arbitrary"; that of a building site leads nowhere.
TEST_F(RasterTools, RastersWithoutAWayToOtherMapsAreTurnedAndTakenForThoseOfTheOutput) {
  // The upper edge is 0 and the lower one 4, so these rows begin in the south as well and have to
  // be turned.
  const std::string make = "gdal_create -q -outsize 6 4 -burn 7 -ot Byte -a_ullr 0 0 6 4 ";
  run(make + "-of ENVI " + file("plain.dat"));
  run(make + "-a_srs 'LOCAL_CS[\"Site\",UNIT[\"metre\",1]]' " + file("site.tif"));
  for (const wchar_t* const input : {L"plain.dat", L"site.tif"}) {
    ASSERT_EQ(tool(L"MovingWindow_raster", {input, L"out.tif", 1}), S_OK) << messages;
    EXPECT_EQ(std::ranges::count(cellsOf("out.tif"), 7), 24) << toUtf8(input);
  }
  // Now an output system is set, but plain.dat has none to start from. Its cells must be kept as
  // they are, all 24 of them, and a message has to say so.
  gp.put(L"outputCoordinateSystem", L"25832");
  ASSERT_EQ(tool(L"MovingWindow_raster", {L"plain.dat", L"out.tif", 1}), S_OK) << messages;
  EXPECT_EQ(std::ranges::count(cellsOf("out.tif"), 7), 24);
  EXPECT_NE(messages.find("plain.dat: it has no coordinate system"), std::string::npos) << messages;
}

TEST_F(RasterTools, AFileWithoutWordsForItsSystemIsToldOf) {
  run("gdal_create -q -outsize 18 9 -burn 7 -ot Byte -a_srs EPSG:4326 -a_ullr -180 90 180 -90 " +
      file("in.tif"));
  // The tools are to succeed even though the .img file cannot name this system; only the message
  // tells of it. Both a copy and a computed raster are tried.
  gp.put(L"outputCoordinateSystem", L"8857");
  ASSERT_EQ(tool(L"CopyRaster_management", {L"in.tif", L"out.img"}), S_OK) << messages;
  EXPECT_NE(messages.find("does not have the coordinate system"), std::string::npos) << messages;
  ASSERT_EQ(tool(L"MovingWindow_raster", {L"in.tif", L"out.img", 1}), S_OK) << messages;
  EXPECT_NE(messages.find("does not have the coordinate system"), std::string::npos) << messages;
}

// Some formats know no opacity, and some take the last of four bands for it where nobody says what that is.
TEST_F(RasterTools, CopiesKeepOpacityApartOrTellOfIt) {
  save(relief({.type = PixelU8, .noData = 255}).get(), L"relief.tif", L"TIFF");
  run("cd " + file("") + " && " + kInfrared + "-colorinterp gray,undefined,undefined,undefined relief.tif " +
      "infrared.tif && " + kInfrared + "-colorinterp red,green,blue,alpha relief.tif clear.tif");
  // isTold means that the tool has to mention opacity because the copy differs from its source in
  // this: either the format cannot keep it, or it takes the fourth band for it.
  const struct {
    const wchar_t *source, *copy;
    bool isTold;
  } cases[] = {
      {L"infrared.tif", L"a.mrf", false}, {L"infrared.tif", L"a.img", false},
      {L"infrared.tif", L"a.png", true},  {L"clear.tif", L"b.mrf", false},
      {L"clear.tif", L"b.png", false},    {L"clear.tif", L"b.img", true},
      {L"clear.tif", L"b.bil", true},     {L"infrared.tif", L"a.bsq", false},
  };
  for (const auto& [source, copy, isTold] : cases) {
    const std::string what = toUtf8(source) + " " + toUtf8(copy);
    ASSERT_EQ(tool(L"CopyRaster_management", {source, copy}), S_OK) << what << messages;
    EXPECT_EQ(messages.find("opacity") != std::string::npos, isTold) << what << messages;
    // Only clear.tif has opacity, and a message means that the copy turned out the other way. So
    // clear.tif to b.img gives true != true, no opacity, while infrared.tif to a.png gives false
    // != true, a fourth band taken for it.
    const bool hasOpacity = (source[0] == L'c') != isTold;
    // The shell's ! turns round the result of the whole pipeline, so the command then succeeds
    // only if grep finds no alpha band.
    run(std::string(hasOpacity ? "" : "! ") + "gdalinfo " + file(toUtf8(copy).c_str()) +
        " | grep -q ColorInterp=Alpha");
  }
  run("gdalinfo " + file("b.bil") + " | grep -q ColorInterp=Blue");
}

// What lies beyond the edge of a map has no place on earth, though some systems name one.
constexpr const char* kOnMap = "gdalwarp -q -overwrite --config CHECK_WITH_INVERT_PROJ YES -t_srs ";

// Tests of this class are written with TEST_F and have no parameter, so they must not call
// GetParam.
class WholeWorlds : public CellsStay {};

TEST_F(WholeWorlds, HaveEachPlaceOnTheirMaps) {
  for (const char* const system : {"EPSG:8857", "ESRI:54012", "ESRI:54008", "ESRI:54042", "ESRI:54009"}) {
    gp.put(L"outputCoordinateSystem", fromUtf8(system).c_str());
    for (const int columns : {50, 72, 150, 360, 500}) {
      const std::string what = system + (" " + std::to_string(columns));
      // Half as many rows as columns, with cells of 360 / columns degrees, cover the earth
      // exactly: 50 columns give 25 rows of 7.2 degrees.
      save(relief({.columns = columns,
                   .rows = columns / 2,
                   .code = 4326,
                   .cell = 360.0 / columns,
                   .xMin = -180,
                   .yMax = 90})
               .get(),
           L"world.tif", L"TIFF");
      for (const bool copies : {true, false}) {
        ASSERT_EQ(copies ? tool(L"CopyRaster_management", {L"world.tif", L"ours.tif"})
                         : tool(L"ReplaceValues_raster", {L"world.tif", L"-9 -8 -9", L"ours.tif"}),
                  S_OK)
            << what << messages;
        // The -overwrite in kOnMap matters here: theirs.tif is left from the round before, and
        // gdalwarp would otherwise write into that file with its old grid and system.
        run(kOnMap + (system + onCellsOf(L"ours.tif")) + file("world.tif") + " " + file("theirs.tif"));
        // Other blocks have other neighbours to take a place from.
        expectSameCells(what + (copies ? " copied" : " computed"), 1, copies ? 0 : 0.002);
      }
    }
  }
}

// Large maps are made in parts, and whole parts may lie beyond their edge.
TEST_F(WholeWorlds, HaveCornersWithoutPlaces) {
  save(relief({.columns = 2600,
               .rows = 1300,
               .type = PixelF64,
               .code = 4326,
               .cell = 360.0 / 2600,
               .xMin = -180,
               .yMax = 90})
           .get(),
       L"world.tif", L"TIFF");
  gp.put(L"outputCoordinateSystem", L"ESRI:54009");
  ASSERT_EQ(tool(L"CopyRaster_management", {L"world.tif", L"ours.tif"}), S_OK) << messages;
  run("gdalwarp -q -t_srs ESRI:54009" + onCellsOf(L"ours.tif") + file("world.tif") + " " +
      file("theirs.tif"));
  // Gaps are NAN by now and fail the comparison with 0, so only cells with a number are counted.
  // The two counts may differ by a thousandth; the cells themselves are not compared.
  const auto placed = [&](const char* name) {
    return static_cast<double>(std::ranges::count_if(shown(name, 0), [](double cell) { return cell >= 0; }));
  };
  EXPECT_NEAR(placed("ours.tif"), placed("theirs.tif"), 1e-3 * placed("theirs.tif"));
}

// The pole has no place on Mercator's map; all around it has.
TEST_F(WholeWorlds, PolesAreLeftOut) {
  gp.put(L"outputCoordinateSystem", L"3857");
  for (const int code : {3031, 3413}) {
    // 120 cells of 50000 metres make 6000 km, from -3e6 to 3e6, so the pole lies in the middle of
    // the grid.
    save(relief({.columns = 120, .rows = 120, .code = code, .cell = 50000, .xMin = -3e6, .yMax = 3e6}).get(),
         L"polar.tif", L"TIFF");
    for (const bool copies : {true, false}) {
      ASSERT_EQ(copies ? tool(L"CopyRaster_management", {L"polar.tif", L"ours.tif"})
                       : tool(L"ReplaceValues_raster", {L"polar.tif", L"-9 -8 -9", L"ours.tif"}),
                S_OK)
          << code << messages;
      // Only the copy is held to the message; for the computed raster the condition is true
      // without a look at it.
      EXPECT_TRUE(!copies || messages.find("has no place") != std::string::npos) << messages;
      run(kOnMap + ("EPSG:3857" + onCellsOf(L"ours.tif")) + file("polar.tif") + " " + file("theirs.tif"));
      expectSameCells(std::to_string(code) + (copies ? " copied" : " computed"));
      const auto cells = shown("ours.tif", 0);
      // Two files full of gaps would agree as well, so enough cells must have a number.
      EXPECT_GT(std::ranges::count_if(cells, [](double cell) { return cell >= 0; }), 30000);
    }
  }
}

TEST_F(RasterTools, FeaturesOverCellsLeaveTheLibraryAsItWas) {
  save(relief().get(), L"dem.tif", L"TIFF");
  run("gdal_polygonize.py -q " + file("dem.tif") + " -f 'ESRI Shapefile' " + file("areas.shp"));
  gp.put(L"mask", L"areas.shp");
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"slope.tif"}), S_OK) << messages;
  // The settings last from one call to the next, so the mask is taken away before the second run.
  // That run needs another cell size and system, and must still work after features were used as a
  // mask.
  gp.put(L"mask", L"");
  gp.put(L"cellSize", L"900");
  gp.put(L"outputCoordinateSystem", L"3857");
  EXPECT_EQ(tool(L"Slope_raster", {L"dem.tif", L"slope.tif"}), S_OK) << messages;
}

TEST_F(RasterTools, TellThatNumbersArePacked) {
  save(relief().get(), L"relief.tif", L"TIFF");
  // These options only note a scale and an offset in the file; the stored numbers stay the same.
  run("gdal_translate -q -a_scale 0.1 -a_offset 5 " + file("relief.tif") + " " + file("packed.tif"));
  for (const auto& [input, isTold] : {std::pair(L"relief.tif", false), {L"packed.tif", true}}) {
    ASSERT_EQ(tool(L"Slope_raster", {input, L"slope.tif"}), S_OK) << messages;
    EXPECT_EQ(messages.find("packed, with the scale 0.1 and the offset 5") != messages.npos, isTold)
        << messages;
  }
}

TEST_F(RasterTools, WholeNumbersOf64BitsAreWhole) {
  save(relief().get(), L"relief.tif", L"TIFF");
  run("gdal_translate -q -ot Int16 -scale 0 200 0 3 " + file("relief.tif") + " " + file("short.tif"));
  run("gdal_translate -q -ot Int64 " + file("short.tif") + " " + file("long.tif"));
  // Both calls write the same zones.dbf, so each returns the table as text before the other
  // replaces it. The check is an EXPECT because an ASSERT cannot be used in a function that
  // returns a value.
  const auto zones = [&](const wchar_t* name) {
    EXPECT_EQ(tool(L"ZoneTable_raster", {name, L"VALUE", L"relief.tif", L"zones.dbf"}), S_OK) << messages;
    return run("ogrinfo -q -al " + file("zones.dbf"));
  };
  EXPECT_EQ(zones(L"long.tif"), zones(L"short.tif"));
  const auto renderer = create<IRasterRenderer>(CLSID_RasterUniqueValueRenderer);
  VARIANT_BOOL can = VARIANT_FALSE;
  EXPECT_OK(renderer->CanRender(open(L"long.tif").get(), &can));
  EXPECT_TRUE(can);
}

TEST_F(RasterTools, APictureWithoutItsEndIsToldOf) {
  save(relief({.columns = 600, .rows = 600, .type = PixelU8, .noData = std::nullopt}).get(), L"relief.tif",
       L"TIFF");
  run("gdal_translate -q -of JPEG " + file("relief.tif") + " " + file("whole.jpg"));
  const std::filesystem::path cut = file("cut.jpg");
  std::filesystem::copy_file(file("whole.jpg"), cut);
  // Half of the bytes leave the header and the first part of the picture readable. The copy still
  // succeeds, and only the message tells the cut file from the whole one.
  std::filesystem::resize_file(cut, std::filesystem::file_size(cut) / 2);
  for (const wchar_t* const copy : {L"copy.tif", L"copy.jpg"}) {
    ASSERT_EQ(tool(L"CopyRaster_management", {L"whole.jpg", copy}), S_OK) << messages;
    EXPECT_EQ(messages.find("the end of the picture"), std::string::npos) << messages;
    ASSERT_EQ(tool(L"CopyRaster_management", {L"cut.jpg", copy}), S_OK) << messages;
    EXPECT_NE(messages.find("the end of the picture"), std::string::npos) << messages;
  }
}

// A JPEG changes their numbers.
TEST_F(RasterTools, GapsOfAPictureStayGaps) {
  save(relief({.type = PixelU8, .noData = 255}).get(), L"relief.tif", L"TIFF");
  run("gdal_translate -q -b 1 -b 1 -b 1 " + file("relief.tif") + " " + file("photo.tif"));
  // The mask band is written out as a raster of its own and its histogram compared, so it does not
  // matter whether gaps come from a number or from a mask.
  const auto gaps = [&](const char* name) {
    run("gdal_translate -q -b mask " + file(name) + " " + file("mask.tif"));
    return run("gdalinfo -hist " + file("mask.tif") + " | grep -A1 buckets");
  };
  // The raster serves as both zones and values. JPEG may move cells to other zones, but the sum
  // over all zones stays the number of cells that are not gaps.
  const auto counted = [&](const char* name) {
    const std::wstring cells = fromUtf8(name);
    EXPECT_EQ(tool(L"ZoneTable_raster", {cells.c_str(), L"VALUE", cells.c_str(), L"zones.dbf"}), S_OK)
        << messages;
    return run("ogrinfo -q -sql 'SELECT SUM(\"COUNT\") FROM zones' " + file("zones.dbf"));
  };
  for (const auto& [name, copy] : {std::pair(L"relief.tif", "relief.jpg"), {L"photo.tif", "photo.jpg"}}) {
    ASSERT_EQ(tool(L"CopyRaster_management", {name, fromUtf8(copy).c_str()}), S_OK) << messages;
    EXPECT_EQ(gaps(copy), gaps("relief.tif")) << copy;
    EXPECT_EQ(counted(copy), counted("relief.tif")) << copy;
  }
}

TEST_F(RasterTools, PyramidsKnowNumbersOf64Bits) {
  save(relief({.columns = 600, .rows = 600}).get(), L"relief.tif", L"TIFF");
  run("gdalwarp -q -ot Float64 -dstnodata -1.7976931348623157e308 " + file("relief.tif") + " " +
      file("dem.tif"));
  for (const wchar_t* const method : {L"NEAREST", L"BILINEAR"}) {
    gp.put(L"pyramid", (std::wstring(L"PYRAMIDS 2 ") + method).c_str());
    ASSERT_EQ(tool(L"CopyRaster_management", {L"dem.tif", L"copy.tif"}), S_OK) << messages;
    // At half the size GDAL can read from the pyramid level instead of the full cells, so the
    // result shows what was stored there.
    run("gdal_translate -q -outsize 50% 50% " + file("copy.tif") + " " + file("half.tif"));
    const auto cells = cellsOf("half.tif");
    // Minus infinity would mean that the number for gaps had passed through a float; the two gaps
    // must keep the lowest double exactly.
    EXPECT_EQ(std::ranges::count(cells, -HUGE_VAL), 0);
    EXPECT_EQ(std::ranges::count(cells, std::numeric_limits<double>::lowest()), 2) << toUtf8(method);
  }
}

}  // namespace
}  // namespace qiro::test
