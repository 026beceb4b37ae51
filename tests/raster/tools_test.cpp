// Raster tools from a script to a saved raster, against another program and the cells themselves.
#include <algorithm>
#include <cmath>
#include <fstream>
#include <numbers>

#include "tests/raster/scripttools.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Expects a raster of ours first and one of gdaldem second, since each marks its missing cells in
// its own way: below -1e30 here, -9999 there. Cells missing in both agree; all others may differ
// by rounding only.
void expectSame(const std::vector<double>& ours, const std::vector<double>& theirs) {
  ASSERT_EQ(ours.size(), theirs.size());
  for (std::size_t i = 0; i < ours.size(); ++i) {
    const bool missing = ours[i] < -1e30;
    ASSERT_EQ(missing, theirs[i] == -9999) << i;
    if (missing) continue;
    ASSERT_NEAR(ours[i], theirs[i], 1e-4) << i;
  }
}

TEST_F(RasterTools, EqualsAnotherProgramCellByCell) {
  save(relief({.columns = 700, .rows = 500}).get(), L"dem.tif", L"TIFF");
  run("gdaldem slope -q " + file("dem.tif") + " " + file("theirs.tif"));
  // A scale of 0.5 makes gdaldem's heights count double, which matches the factor 2.0 given to our
  // tool.
  run("gdaldem slope -q -p -s 0.5 " + file("dem.tif") + " " + file("percent.tif"));
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"ours.tif"}), S_OK) << messages;
  expectSame(cellsOf("ours.tif"), cellsOf("theirs.tif"));
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"ours.tif", L"PERCENT_RISE", 2.0}), S_OK) << messages;
  expectSame(cellsOf("ours.tif"), cellsOf("percent.tif"));
}

// 40 by 20 heights, which begin in the north-west.
void saveHeights(const std::string& name, double (*height)(int column, int row)) {
  // The corner and cell size in the header are placeholders for the format, as the tests give the
  // grid its real place with -a_ullr. The file is closed on return, so a command that follows
  // reads all of it.
  std::ofstream grid(name);
  grid << "ncols 40\nnrows 20\nxllcorner 0\nyllcorner 0\ncellsize 1\nnodata_value -9999\n";
  // Cells run row by row: number 41 is column 1 of row 1, and column 39 ends a line.
  for (int i = 0; i < 800; ++i) grid << height(i % 40, i / 40) << (i % 40 == 39 ? "\n" : " ");
}

// In the middle of a cell, however it is divided, the heights beside it are as far away as they are high.
TEST_F(RasterTools, LongCellsAreAsSteepAsTheyAre) {
  saveHeights(file("hills.asc"), [](int column, int row) {
    // One cell in the middle is missing, so that the treatment of gaps is compared as well.
    return column == 20 && row == 9 ? -9999.0 : column * column % 17 * 3 + row * row % 13 * 2;
  });
  // 600 m over 40 columns and 100 m over 20 rows make cells of 15 by 5 m.
  run("gdal_translate -q -ot Float32 -a_srs EPSG:25833 -a_ullr 400000 5800000 400600 5799900 " +
      file("hills.asc") + " " + file("dem.tif"));
  run("gdaldem slope -q " + file("dem.tif") + " " + file("theirs.tif"));
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"ours.tif"}), S_OK) << messages;
  const auto ours = cellsOf("ours.tif");
  std::vector<double> middle;
  // The tool divides each long cell into three square ones, 120 to a row. Numbers 1, 4, 7 and so
  // on are the middle ones, and as 120 is a multiple of 3 the count stays in step from row to row.
  for (std::size_t i = 1; i < ours.size(); i += 3) middle.push_back(ours[i]);
  expectSame(middle, cellsOf("theirs.tif"));
}

TEST_F(RasterTools, APlaneIsAsSteepInAllCells) {
  // The plane rises by 15 per column. Across columns of 15 m that is 45 degrees; across 5 m it is
  // the arc tangent of 3, or 71.57. At 71 degrees north 0.0025 degrees of longitude are about 91
  // m, which gives 9.37. The field nearly is the tolerance in degrees.
  const struct {
    const char *system, *place;
    double slope;
    const wchar_t *cellSize = L"", *output = L"";
    double nearly = 0.05;
  } cases[] = {
      {"25833", "400000 5800000 400600 5799900", 45},     // 15 by 5 m
      {"25833", "400000 5800000 400200 5799700", 71.57},  // 5 by 15 m
      {"25833", "400000 5800000 400600 5799700", 45, L"4"},
      {"25833", "400000 5800000 400600 5799700", 45, L"40", L"",
       2},  // means of several cells, fewer at the edge
      {"25833", "400000 5800000 400600 5799700", 45, L"", L"3035"},
      {"4326", "25 71 25.1 70.98333333333333", 9.37},  // 9" by 3", as height models are in the north
      {"4326", "25 71 25.1 70.98333333333333", 9.37, L"", L"3067"},
  };
  saveHeights(file("plane.asc"), [](int column, int) { return column * 15.0; });
  for (const auto& [system, place, slope, cellSize, output, nearly] : cases) {
    const std::string what = std::string(place) + " " + toUtf8(cellSize) + " " + toUtf8(output);
    run(std::string("gdal_translate -q -ot Float32 -a_srs EPSG:") + system + " -a_ullr " + place + " " +
        file("plane.asc") + " " + file("plane.tif"));
    // Both settings are put in every round, even when empty, so that none is left over from the
    // case before.
    gp.put(L"cellSize", cellSize);
    gp.put(L"outputCoordinateSystem", output);
    ASSERT_EQ(tool(L"Slope_raster", {L"plane.tif", L"slope.tif"}), S_OK) << what << messages;
    std::vector<double> cells = cellsOf("slope.tif");
    const std::size_t all = cells.size();
    std::erase_if(cells, [](double cell) { return cell < -1e30; });
    // Cells at the edge may be missing, but without this check a nearly empty output could pass.
    ASSERT_GT(cells.size(), all / 2) << what;
    // With the least and the greatest slope near the wanted one, all cells between them are near
    // it too.
    EXPECT_NEAR(std::ranges::min(cells), slope, nearly) << what;
    EXPECT_NEAR(std::ranges::max(cells), slope, nearly) << what;
  }
}

// Where a cell is missing across a corner, heights there would come from the others alone.
TEST_F(RasterTools, APlaneIsAsSteepAroundItsGaps) {
  // The gap is four columns wide and three rows high, in a plane that rises by 10 m per cell of 10
  // m and so is 45 degrees steep.
  saveHeights(file("plane.asc"), [](int column, int row) {
    return column > 11 && column < 16 && row > 6 && row < 10 ? -9999.0 : column * 10.0;
  });
  for (const auto& [from, place, to] : {std::tuple("25833", "400000 5800000 400400 5799800", L"32632"),
                                        {"4326", "13 40 13.00468 39.9982", L"25833"}}) {  // 10 m each
    run(std::string("gdal_translate -q -ot Float32 -a_srs EPSG:") + from + " -a_ullr " + place + " " +
        file("plane.asc") + " " + file("plane.tif"));
    // At 2.5 m each cell becomes 16, so the 800 cells of the grid make roughly 12800. More than
    // 8000 of them must be known, which a tool that gave up around the gap too widely would miss.
    gp.put(L"cellSize", L"2.5"), gp.put(L"outputCoordinateSystem", to);
    ASSERT_EQ(tool(L"Slope_raster", {L"plane.tif", L"slope.tif"}), S_OK) << messages;
    std::vector<double> cells = cellsOf("slope.tif");
    std::erase_if(cells, [](double cell) { return cell < -1e30; });
    ASSERT_GT(cells.size(), 8000U) << from;
    EXPECT_NEAR(std::ranges::min(cells), 45, 1) << from;
    EXPECT_NEAR(std::ranges::max(cells), 45, 1) << from;
  }
}

// Where gdaldem knows the slopes of the surface's own cells ours are known, in whatever cells and on whatever map.
TEST_F(RasterTools, SlopesEndOneCellBesideTheSurface) {
  saveHeights(file("hills.asc"), [](int column, int row) {
    // The gaps are a single cell, two columns that break off at different rows, and the whole
    // first row, so edges of several shapes are tried.
    const bool isGap =
        (column == 12 && row == 9) || (column == 16 && row > 3) || (column == 20 && row > 6) || row == 0;
    return isGap ? -9999 : 60 * std::sin(column / 5.0) * std::cos(row / 6.0);
  });
  run("gdal_translate -q -ot Float32 -a_srs EPSG:25833 -a_ullr 400000 5800000 400400 5799800 " +
      file("hills.asc") + " " + file("dem.tif"));
  run("gdaldem slope -q " + file("dem.tif") + " " + file("steep.tif"));
  // The first two pairs change just the cells; the others move the surface to another map, with
  // and without a cell size.
  for (const auto& [cellSize, system] :
       {std::pair(L"8", L"25833"), {L"3", L"25833"}, {L"", L"3035"}, {L"8", L"3035"}, {L"", L"32632"}}) {
    const std::string what = toUtf8(cellSize) + " " + toUtf8(system);
    gp.put(L"cellSize", cellSize), gp.put(L"outputCoordinateSystem", system);
    ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"ours.tif"}), S_OK) << what << messages;
    // Brings one of gdaldem's rasters onto the cells of ours.tif, so that they can be compared by
    // index. The tool must have run before, as the grid is read from its output. gdalwarp takes
    // the nearest cell unless told otherwise, so no values are mixed.
    const auto brought = [&](const char* name) {
      run("gdalwarp -q -overwrite -t_srs EPSG:" + toUtf8(system) + onCellsOf(L"ours.tif") + file(name) + " " +
          file("theirs.tif"));
      return cellsOf("theirs.tif");
    };
    const auto ours = cellsOf("ours.tif"), slopes = brought("steep.tif"), heights = brought("dem.tif");
    ASSERT_EQ(ours.size(), slopes.size());
    // lost counts cells whose slope gdaldem knows and we do not, invented those where we give a
    // slope though the height itself is missing, and others those that differ by more than 10
    // degrees.
    int lost = 0, invented = 0, others = 0;
    for (std::size_t i = 0; i < ours.size(); ++i) {
      // One limit serves for all three lists, since onCellsOf hands our missing value to gdalwarp.
      const bool isKnown = ours[i] > -1e30, isWanted = slopes[i] > -1e30;
      lost += isWanted && !isKnown, invented += isKnown && heights[i] < -1e30;
      others += isWanted && isKnown && std::abs(ours[i] - slopes[i]) > 10;
    }
    EXPECT_EQ(lost, 0) << what;
    EXPECT_EQ(invented, 0) << what;
    EXPECT_EQ(others, 0) << what;
  }
}

// Its first column lies beside its last one, in whatever cells and on whatever map.
TEST_F(RasterTools, ASurfaceAroundTheEarthHasNoSeam) {
  // One full wave over the 40 columns: the column after the last would equal the first, so the
  // surface itself has no step at 180 degrees.
  saveHeights(file("earth.asc"),
              [](int column, int) { return 1e6 * std::sin(column * std::numbers::pi / 20); });
  run("gdal_translate -q -ot Float32 -a_srs EPSG:4326 -a_ullr -180 90 180 -90 " + file("earth.asc") + " " +
      file("earth.tif"));
  for (const wchar_t* const output : {L"", L"3832"}) {  // a map of the Pacific, with 180 degrees inside
    // The cell size is in the units of the output, degrees for the file's own system and metres
    // for the map.
    for (const wchar_t* const cellSize : {L"", *output ? L"200000" : L"3"}) {
      gp.put(L"outputCoordinateSystem", output);
      gp.put(L"cellSize", cellSize);
      ASSERT_EQ(tool(L"Slope_raster", {L"earth.tif", L"slope.tif"}), S_OK) << messages;
      std::int32_t columns = 0, rows = 0;
      const auto properties = query<IRasterProps>(open(L"slope.tif"));
      properties->get_Width(&columns), properties->get_Height(&rows);
      const auto slopes = cellsOf("slope.tif");
      // The first cell of the middle row, which lies at the equator.
      const double* const equator = slopes.data() + rows / 2 * columns;
      const bool isAllAround = !*output;
      // In degrees the raster goes all round, and the remainder compares the last column with the
      // first. A map has real edges, so just the middle half of its columns is compared there.
      for (int i = isAllAround ? 0 : columns / 4; i < (isAllAround ? columns : columns * 3 / 4); ++i)
        EXPECT_NEAR(equator[i], equator[(i + 1) % columns], 1.7)
            << toUtf8(output) << " " << toUtf8(cellSize) << " " << i;
    }
  }
}

// A mean of classes would be none of them, and so their cells are repeated.
TEST_F(RasterTools, LongCellsThatCountSeveralTimesAreToldOf) {
  // 40 units over 4 columns and 30 over 6 rows make cells of 10 by 5; the second raster has 60
  // over 6 and so square ones.
  run("gdal_create -q -ot Byte -outsize 4 6 -burn 9 -a_srs EPSG:25833 -a_ullr 0 30 40 0 " + file("long.tif"));
  run("gdal_create -q -ot Byte -outsize 4 6 -burn 9 -a_srs EPSG:25833 -a_ullr 0 60 40 0 " +
      file("square.tif"));
  for (const bool isLong : {true, false}) {
    ASSERT_EQ(tool(L"MovingWindow_raster", {isLong ? L"long.tif" : L"square.tif", L"out.tif", 3, L"SUM"}),
              S_OK)
        << messages;
    // The note has to appear for the long cells and must not for the square ones.
    EXPECT_EQ(messages.find("long.tif: its cells are not square") != std::string::npos, isLong) << messages;
  }
}

TEST_F(RasterTools, OneBandMayBeTheInput) {
  save(relief({.bands = 3}).get(), L"three.tif", L"TIFF");
  // The other program is told to use band 2 as well. Our output has a single band, whichever one
  // was read.
  run("gdaldem slope -q -b 2 " + file("three.tif") + " " + file("theirs.tif"));
  ASSERT_EQ(tool(L"Slope_raster", {L"three.tif/Band_2", L"ours.tif"}), S_OK) << messages;
  expectSame(cellsOf("ours.tif"), cellsOf("theirs.tif"));
}

// Each month's band may be called "ndvi".
TEST_F(RasterTools, BandsAreFoundByTheirNumbersOrNamesOfTheirOwn) {
  save(relief({.bands = 4}).get(), L"four.tif", L"TIFF");
  // The line break in the script is needed, as Python allows no for after a semicolon. The second
  // band is named "Band_1" on purpose, like the numbered name of the first.
  run("/usr/bin/python3 -c 'from osgeo import gdal; f = gdal.Open(\"" + file("four.tif") +
      "\", 1)\nfor i, n in enumerate([\"ndvi\", \"Band_1\", \"NDVI\", \"red\"]): f.GetRasterBand(i + 1).SetDescription(n)'");
  // A numbered name goes before a band's own, so Band_1 is the first band although the second is
  // called so. "ndvi" fits bands 1 and 3, because case does not count, and is refused, as is a
  // fifth band of four.
  const struct {
    const wchar_t* name;
    int band;  // 0: refused
  } cases[] = {{L"Band_1", 1}, {L"band_2", 2}, {L"Band_3", 3}, {L"Band_4", 4},
               {L"red", 4},    {L"ndvi", 0},   {L"Band_5", 0}};
  for (const auto& [name, band] : cases) {
    const std::wstring input = std::wstring(L"four.tif/") + name;
    ASSERT_EQ(tool(L"Slope_raster", {input.c_str(), L"ours.tif"}) == S_OK, band > 0)
        << toUtf8(input) << messages;
    if (band == 0) continue;
    run("gdaldem slope -q -b " + std::to_string(band) + " " + file("four.tif") + " " + file("theirs.tif"));
    expectSame(cellsOf("ours.tif"), cellsOf("theirs.tif"));
  }
  tool(L"Slope_raster", {L"four.tif/ndvi", L"ours.tif"});
  // The refusal offers the numbered names, which are not ambiguous.
  EXPECT_NE(messages.find("several bands 'ndvi'. Name one of them: Band_1, Band_3."), std::string::npos)
      << messages;
  // The raster itself becomes the workspace, and its bands are what is listed.
  gp.put(L"workspace", folder.file(L"four.tif").c_str());
  Variant list;
  ASSERT_OK(gp.call(L"ListRasters", {}, list));
  std::wstring names;
  LateBound bands(list.object());
  // The enumeration ends with an empty name or with a result other than S_OK.
  for (Variant name; bands.call(L"Next", {}, name) == S_OK && !name.text().IsEmpty();)
    names += name.text().str() + L" ";
  // Each name in the list leads back to its band. "red" is unique and stays; the other three would
  // be ambiguous or mistaken for another band, so they appear by number.
  EXPECT_EQ(names, L"Band_1 Band_2 Band_3 red ");
}

// Who gives a whole picture hears which of its bands counts.
TEST_F(RasterTools, OfSeveralBandsTheOneIsToldThatIsUsed) {
  save(relief({.bands = 3}).get(), L"three.tif", L"TIFF");
  ASSERT_EQ(tool(L"Slope_raster", {L"three.tif", L"ours.tif"}), S_OK);
  EXPECT_NE(messages.find("Of 3 bands '" + file("three.tif") + "/Band_1' is used."), std::string::npos)
      << messages;
  // Whoever names the band has chosen already, so nothing is told.
  ASSERT_EQ(tool(L"Slope_raster", {L"three.tif/Band_2", L"ours.tif"}), S_OK);
  EXPECT_EQ(messages.find("bands"), std::string::npos) << messages;
}

// Between "water" and "wood" lies nothing.
TEST_F(RasterTools, CodesAreCopiedWithoutMeans) {
  run("gdal_create -q -ot Byte -outsize 6 6 -burn 9 -a_srs EPSG:32633 -a_ullr 500000 5400000 500060 5399940 " +
      file("plain.tif"));
  const std::string open = "/usr/bin/python3 -c 'from osgeo import gdal; f = gdal.Open(\"";
  // The opening of a script that makes an attribute table and marks it as athematic, that is, as
  // one about measured values.
  const std::string measured =
      "t = gdal.RasterAttributeTable(); t.SetTableType(gdal.GRTT_ATHEMATIC); t.SetRowCount(1); ";
  // Each entry changes the file in one way that may or may not make its values codes. Nothing, a
  // histogram, and a column for class names without a name in it leave them measured. A class
  // name, a colour table, category names or a plain table of values make them codes.
  const std::string changes[] = {
      "",
      measured + "t.CreateColumn(\"Histogram\", 1, 1); b.SetDefaultRAT(t)",
      measured + "t.CreateColumn(\"Class_Names\", 2, 2); b.SetDefaultRAT(t)",
      measured +
          "t.CreateColumn(\"Class_Names\", 2, 2); t.SetValueAsString(0, 0, \"water\"); b.SetDefaultRAT(t)",
      "c = gdal.ColorTable(); c.SetColorEntry(9, (1, 2, 3)); b.SetColorTable(c)",
      "b.SetCategoryNames([\"water\", \"wood\"])",
      "t = gdal.RasterAttributeTable(); t.CreateColumn(\"VALUE\", 0, 5); t.SetRowCount(1); b.SetDefaultRAT(t)"};
  // Bilinear resampling onto another system is what would produce means, so cells without any
  // prove that the setting was overruled.
  gp.put(L"resamplingMethod", L"BILINEAR");
  gp.put(L"outputCoordinateSystem", L"4326");
  for (const std::string& change : changes) {
    // The star also removes a file that GDAL may have written beside the raster, so no table
    // survives into the next round. Then the left three of the six columns are set to 1 beside the
    // 9 on the right.
    run("rm -f " + file("codes.tif*") + " && cp " + file("plain.tif") + " " + file("codes.tif") + " && " +
        open + file("codes.tif") +
        "\", 1); b = f.GetRasterBand(1); b.WriteRaster(0, 0, 3, 6, bytes([1] * 18)); " + change + "'");
    ASSERT_EQ(tool(L"CopyRaster_management", {L"codes.tif", L"copy.tif"}), S_OK) << messages;
    const auto cells = cellsOf("copy.tif");
    // A table marked as measured counts as such unless a class is really named in it.
    const bool isMeasured = change.starts_with(measured) && change.find("water") == change.npos;
    const bool hasCodes = !change.empty() && !isMeasured;
    // Just 1 and 9 are in the file, so anything between them is a mean.
    const bool hasMeans = std::ranges::any_of(cells, [](double cell) { return cell > 1 && cell < 9; });
    EXPECT_EQ(hasMeans, !hasCodes) << change;
    EXPECT_EQ(messages.find("has codes") != std::string::npos, hasCodes) << messages;
  }
}

TEST_F(RasterTools, CellsThatAMaskOfTheFileHidesAreMissing) {
  save(relief({}).get(), L"dem.tif", L"TIFF");
  // The bytes start at 1, so that 0 is left for missing cells. Afterwards one file hides these by
  // a mask and the other by a declared value.
  run("gdal_translate -q -ot Byte -scale 0 1000 1 255 -a_nodata none " + file("dem.tif") + " " +
      file("bytes.tif"));
  run("gdal_translate -q -mask 1 " + file("bytes.tif") + " " + file("masked.tif"));
  run("gdal_translate -q -a_nodata 0 " + file("bytes.tif") + " " + file("marked.tif"));
  ASSERT_EQ(tool(L"Slope_raster", {L"masked.tif", L"ours.tif"}), S_OK) << messages;
  ASSERT_EQ(tool(L"Slope_raster", {L"marked.tif", L"wanted.tif"}), S_OK) << messages;
  EXPECT_EQ(cellsOf("ours.tif"), cellsOf("wanted.tif"));
  // Without a missing cell in the output the comparison would say nothing about masks.
  EXPECT_LT(std::ranges::min(cellsOf("ours.tif")), -1e30);
}

// Cuts the mean out of what gdalinfo prints; 16 is the length of the searched words. A slope is
// not negative, so -1 can stand for no mean.
double meanOf(const std::string& told) {
  const std::size_t at = told.find("STATISTICS_MEAN=");
  return at == std::string::npos ? -1 : std::stod(told.substr(at + 16));
}
TEST_F(RasterTools, StatisticsAreGatheredOnTheWay) {
  save(relief({.columns = 700, .rows = 500}).get(), L"dem.tif", L"TIFF");
  run("gdaldem slope -q " + file("dem.tif") + " " + file("theirs.tif"));
  gp.put(L"rasterStatistics", L"STATISTICS 1 1");
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"ours.tif"}), S_OK) << messages;
  // Without -stats gdalinfo prints just what is stored in the file, so our mean must have been
  // saved with the output. Theirs is computed on the spot.
  EXPECT_NEAR(meanOf(run("gdalinfo " + file("ours.tif"))),
              meanOf(run("gdalinfo -stats " + file("theirs.tif"))), 1e-4);
  gp.put(L"rasterStatistics", L"NONE");
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"bare.tif"}), S_OK) << messages;
  // With NONE nothing may be stored.
  EXPECT_EQ(meanOf(run("gdalinfo " + file("bare.tif"))), -1);
}

TEST_F(RasterTools, SettingsPlaceTheCells) {
  save(relief({.columns = 70, .rows = 50}).get(), L"dem.tif", L"TIFF");
  save(relief({.columns = 20, .rows = 10, .xMin = 500330, .yMax = 5399700}).get(), L"part.tif", L"TIFF");
  // The raster begins at 500000 and 5400000 with cells of 30 m, so this extent starts at column 10
  // and row 3 and holds 20 by 30 cells. That is the window cut from gdaldem's result below.
  gp.put(L"extent", L"500300 5399010 500900 5399910");
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"extent.tif"}), S_OK) << messages;
  run("gdaldem slope -q " + file("dem.tif") + " " + file("whole.tif"));
  // The slopes are cut after they were computed from the whole raster, so our cells at the edge of
  // the extent must have used the heights outside it.
  run("gdal_translate -q -srcwin 10 3 20 30 " + file("whole.tif") + " " + file("window.tif"));
  expectSame(cellsOf("extent.tif"), cellsOf("window.tif"));

  gp.put(L"cellSize", L"60");
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"coarse.tif"}), S_OK) << messages;
  // 600 by 900 m in cells of 60 m.
  EXPECT_EQ(cellsOf("coarse.tif").size(), 10u * 15);

  gp.put(L"cellSize", L"30");
  gp.put(L"mask", L"part.tif");
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"masked.tif"}), S_OK) << messages;
  const auto all = cellsOf("extent.tif"), masked = cellsOf("masked.tif"), mask = cellsOf("part.tif");
  ASSERT_EQ(masked.size(), all.size());
  for (std::size_t i = 0; i < all.size(); ++i) {
    const std::size_t column = i % 20, row = i / 20;
    // The mask starts 30 m east and 210 m south of the extent, that is, one column and seven rows
    // in, and is 10 rows high. Cell 141 of the extent, column 1 of row 7, is therefore cell 0 of
    // the mask. Where the mask itself is missing it hides as well.
    const bool isCovered = column >= 1 && row >= 7 && row < 17 && mask[(row - 7) * 20 + column - 1] != -9999;
    if (isCovered) {
      ASSERT_EQ(masked[i], all[i]) << i;
    } else {
      ASSERT_LT(masked[i], -1e30) << i;
    }
  }
}

// The numbers of an extent count where the input lies; a dataset brings its own system.
TEST_F(RasterTools, AnExtentCountsInTheSystemOfTheInput) {
  // Without a hole every cell inside has a slope, so a missing one in the output would mean that
  // the extent was misplaced.
  save(relief({.columns = 70, .rows = 50, .withHole = false}).get(), L"dem.tif", L"TIFF");
  save(relief({.columns = 20, .rows = 30, .xMin = 500300, .yMax = 5399910}).get(), L"frame.tif", L"TIFF");
  gp.put(L"outputCoordinateSystem", L"3857");
  gp.put(L"cellSize", L"45");
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"all.tif"}), S_OK) << messages;
  for (const wchar_t* const extent : {L"500300 5399010 500900 5399910", L"frame.tif"}) {
    gp.put(L"extent", extent);
    ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"part.tif"}), S_OK) << messages;
    const auto cells = cellsOf("part.tif");
    // The frame holds 20 by 30 cells of 30 m. Web Mercator enlarges areas at this latitude about
    // 2.27 times, so in cells of 45 units some 605 are due; 40 more or fewer allow for the slanted
    // edges.
    EXPECT_NEAR(static_cast<double>(cells.size()), 20 * 30 * 30 * 30 / 45. / 45 * 2.27, 40) << toUtf8(extent);
    EXPECT_TRUE(std::ranges::all_of(cells, [](double cell) { return cell >= 0; })) << toUtf8(extent);
  }
}

TEST_F(RasterTools, ARasterLendsItsCellSizeInAnySystem) {
  save(relief({.columns = 70, .rows = 50}).get(), L"dem.tif", L"TIFF");
  save(relief({.cell = 70}).get(), L"coarse.tif", L"TIFF");
  run("gdalwarp -q -t_srs EPSG:4326 " + file("coarse.tif") + " " + file("degrees.tif"));
  // A raster in the same system lends exactly its 70 m. One in degrees has to be converted to
  // metres, and its cells are not equally long both ways, hence the range.
  for (const auto& [raster, least, most] :
       {std::tuple(L"coarse.tif", 70.0, 70.0), {L"degrees.tif", 50, 90}}) {
    gp.put(L"cellSize", raster);
    ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"out.tif"}), S_OK) << messages;
    ComPtr<IPnt> cell;
    double size = 0;
    query<IRasterProps>(open(L"out.tif"))->get_MeanCellSize(cell.out());
    cell->get_X(&size);
    EXPECT_GE(size, least) << toUtf8(raster);
    EXPECT_LE(size, most) << toUtf8(raster);
  }
  // The setting still names the raster that is now gone, so the tool must refuse the run instead
  // of falling back on another size.
  std::filesystem::remove(file("degrees.tif"));
  EXPECT_TRUE(FAILED(tool(L"Slope_raster", {L"dem.tif", L"out.tif"})));
  EXPECT_NE(messages.find("degrees.tif does not exist"), std::string::npos) << messages;
}

TEST_F(RasterTools, MasksMayBeFeaturesAndMustBeThere) {
  save(relief({.withHole = false}).get(), L"dem.tif", L"TIFF");
  // The stream is a temporary and closes at the end of the statement, before ogr2ogr reads the
  // file.
  std::ofstream(file("lake.csv")) << "id,WKT\n1,\"POLYGON((500300 5399100,500300 5399700,501200 5399700,"
                                     "501200 5399100,500300 5399100))\"\n";
  run("ogr2ogr -a_srs EPSG:32633 -oo GEOM_POSSIBLE_NAMES=WKT " + file("lake.shp") + " " + file("lake.csv"));
  // This run without a mask gives the values that the covered cells must keep.
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"all.tif"}), S_OK) << messages;
  gp.put(L"mask", L"lake.shp");
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"lake.tif"}), S_OK) << messages;
  const auto all = cellsOf("all.tif"), masked = cellsOf("lake.tif");
  ASSERT_EQ(masked.size(), all.size());
  for (std::size_t i = 0; i < all.size(); ++i) {
    const std::size_t column = i % 60, row = i / 60;
    // The polygon begins 300 m east and 300 m south of the raster's corner and measures 900 by 600
    // m. In cells of 30 m those are columns 10 to 39 and rows 10 to 29.
    const bool isCovered = column >= 10 && column < 40 && row >= 10 && row < 30;
    ASSERT_EQ(masked[i] < -1e30, !isCovered) << column << " " << row;
    if (isCovered) {
      ASSERT_EQ(masked[i], all[i]);
    }
  }
  gp.put(L"mask", L"gone.shp");
  // A mask that cannot be found stops the tool; ignoring it would give an output that looks masked
  // and is not.
  EXPECT_NE(tool(L"Slope_raster", {L"dem.tif", L"unmasked.tif"}), S_OK);
  EXPECT_NE(messages.find("gone.shp does not exist"), std::string::npos) << messages;
}

TEST_F(RasterTools, ASnapRasterMustBeThere) {
  save(relief().get(), L"dem.tif", L"TIFF");
  gp.put(L"snapRaster", L"gone.tif");
  EXPECT_NE(tool(L"Slope_raster", {L"dem.tif", L"out.tif"}), S_OK);
  EXPECT_NE(messages.find("gone.tif does not exist"), std::string::npos) << messages;
  // The refusal has to come before an output is begun.
  EXPECT_FALSE(std::filesystem::exists(file("out.tif")));
}

TEST_F(RasterTools, RangesGetNewValues) {
  save(relief().get(), L"dem.tif", L"TIFF");
  const auto old = cellsOf("dem.tif");
  // Ranges are "from to new", divided by semicolons. The last word decides whether cells outside
  // all ranges keep their values or become missing.
  const struct {
    const wchar_t *ranges, *others;
    double low, high;  // what 0 to 50 and 50 to 100 become
    bool keepsOthers;
  } cases[] = {{L"0 50 1;50 100 -2", L"DATA", 1, -2, true}, {L"0 50 0.5;50 100 7", L"NODATA", 0.5, 7, false}};
  for (const auto& test : cases) {
    ASSERT_EQ(tool(L"ReplaceValues_raster", {L"dem.tif", test.ranges, L"new.tif", test.others}), S_OK)
        << messages;
    // New values that are whole give an Int32 raster, while 0.5 needs another type.
    EXPECT_EQ(run("gdalinfo " + file("new.tif")).find("Type=Int32") != std::string::npos, test.keepsOthers);
    const auto cells = cellsOf("new.tif");
    ASSERT_EQ(cells.size(), old.size());
    for (std::size_t i = 0; i < cells.size(); ++i) {
      const bool isOther = old[i] > 100 || old[i] == -9999;
      if (!isOther) {
        // 50 ends the first range and begins the second, and it goes to the second.
        ASSERT_EQ(cells[i], old[i] < 50 ? test.low : test.high) << i;
      } else if (old[i] == -9999 || !test.keepsOthers) {
        // The limit holds for both types, as the lowest Int32 is about -2.1e9 and the missing
        // value of the floating-point output lies far lower.
        ASSERT_LT(cells[i], -2e9) << i;
      } else {
        ASSERT_EQ(cells[i], old[i]) << i;
      }
    }
  }
  // Numbers of nine digits are beyond what a Float32 holds exactly, which ends at 16777216. A
  // detour through floats would change them. The range -5 to -1 touches no cell, so the copy has
  // to be equal.
  run("gdal_translate -q -ot Int32 -a_nodata none -scale 0 200 123456789 123456989 " + file("dem.tif") + " " +
      file("ids.tif"));
  ASSERT_EQ(tool(L"ReplaceValues_raster", {L"ids.tif", L"-5 -1 1", L"same.tif"}), S_OK) << messages;
  const auto same = cellsOf("same.tif"), ids = cellsOf("ids.tif");
  ASSERT_EQ(same.size(), ids.size());
  for (std::size_t i = 0; i < ids.size(); ++i) ASSERT_EQ(same[i], ids[i]) << i;
  // These values are above 2147483647, the greatest Int32, and must not wrap round.
  run("gdal_translate -q -ot UInt32 -a_nodata none -scale 0 200 4000000000 4000000200 " + file("dem.tif") +
      " " + file("large.tif"));
  ASSERT_EQ(tool(L"ReplaceValues_raster", {L"large.tif", L"-5 -1 1", L"same.tif"}), S_OK) << messages;
  EXPECT_EQ(cellsOf("same.tif"), cellsOf("large.tif"));
  // An end belongs to its range unless another one begins there.
  for (const auto& [ranges, wanted] : {std::pair{L"1 3 10;4 6 20", "10 10 10 20 20 20 7"},
                                       {L"1 3 10;3 6 20", "10 10 20 20 20 20 7"},
                                       {L"3 3 10;3 4 20", "1 2 10 20 5 6 7"}}) {
    std::ofstream(file("steps.asc"))
        << "ncols 7\nnrows 1\nxllcorner 0\nyllcorner 0\ncellsize 1\n1 2 3 4 5 6 7\n";
    run("gdal_translate -q -ot Byte " + file("steps.asc") + " " + file("steps.tif"));
    ASSERT_EQ(tool(L"ReplaceValues_raster", {L"steps.tif", ranges, L"new.tif"}), S_OK) << messages;
    std::string found;
    for (const double cell : cellsOf("new.tif"))
      found += (found.empty() ? "" : " ") + std::to_string(int(cell));
    EXPECT_EQ(found, wanted) << toUtf8(ranges);
  }
  // One has a word for a number, the other a comma where a semicolon belongs. Both are refused as
  // a whole, with the text as it was given.
  for (const wchar_t* const bad : {L"0 ten 1", L"0 10 1,10 20 2"}) {
    EXPECT_NE(tool(L"ReplaceValues_raster", {L"dem.tif", bad, L"bad.tif"}), S_OK);
    EXPECT_NE(messages.find("'" + toUtf8(bad) + "' is no range"), std::string::npos) << messages;
  }
  EXPECT_FALSE(std::filesystem::exists(file("bad.tif")));
}

// Codes are whole numbers: the one beside the missing value is a code like others.
TEST_F(RasterTools, CodesBesideTheMissingValueStay) {
  std::ofstream out(file("codes.asc"));
  // The columns hold in turn the missing value, its two neighbours below and a plain 5, ten
  // columns each, which makes 200 cells of each. A tolerant comparison would lose 9999998.
  out << "ncols 40\nnrows 20\nxllcorner 500000\nyllcorner 5400000\ncellsize 30\nNODATA_value 9999999\n";
  for (int row = 0; row < 20; ++row) {
    for (int column = 0; column < 40; ++column)
      out << (column < 10 ? 9999999 : column < 20 ? 9999998 : column < 30 ? 9999997 : 5) << " ";
    out << "\n";
  }
  // This stream lives until the end of the test, so it must be closed before gdal_translate reads
  // the file.
  out.close();
  run("gdal_translate -q -ot Int32 -a_srs EPSG:32633 " + file("codes.asc") + " " + file("codes.tif"));
  const auto countsIn = [&](const char* name) {
    std::map<double, int> counts;
    for (const double cell : cellsOf(name)) ++counts[cell];
    return counts;
  };
  // The first corner given lies south of the second, so the rows run northwards.
  run("gdal_translate -q -a_ullr 500000 5400000 501200 5400600 " + file("codes.tif") + " " +
      file("south.tif"));
  std::map<double, int> counts;
  for (const wchar_t* const name : {L"codes.tif", L"south.tif"}) {  // whose rows begin in the south
    // The one range changes 5 to 6 and shows that the tool has worked, while the large codes must
    // come through.
    ASSERT_EQ(tool(L"ReplaceValues_raster", {name, L"5 5 6", L"new.tif"}), S_OK) << messages;
    counts = countsIn("new.tif");
    EXPECT_EQ(counts[9999998], 200);
    EXPECT_EQ(counts[9999997], 200);
    EXPECT_EQ(counts[6], 200);
  }
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"codes.tif", L"VALUE", L"codes.tif", L"zones.dbf"}), S_OK)
      << messages;
  // The three codes are a zone each, and the missing cells are none.
  EXPECT_NE(run("ogrinfo -al " + file("zones.dbf")).find("Feature Count: 3"), std::string::npos);
  gp.put(L"outputCoordinateSystem", L"25832");
  for (const wchar_t* const name : {L"CopyRaster_management", L"ReplaceValues_raster"}) {
    // The first letter tells the two tools apart, as the second needs a range as well. It is one
    // that fits no cell, so both just move the codes to another map.
    const HRESULT hr = *name == L'C' ? tool(name, {L"codes.tif", L"there.tif"})
                                     : tool(name, {L"codes.tif", L"-9 -8 1", L"there.tif"});
    ASSERT_EQ(hr, S_OK) << messages;
    counts = countsIn("there.tif");
    // In another system the cells fall a little differently, so the counts may vary but the codes
    // themselves may not.
    EXPECT_NEAR(counts[9999998], 200, 20);
    EXPECT_NEAR(counts[9999997], 200, 20);
    EXPECT_NEAR(counts[5], 200, 20);
  }
}

TEST_F(RasterTools, OutputsGoIntoGeodatabasesToo) {
  save(relief().get(), L"dem.tif", L"TIFF");
  create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
      ->Create(folder.path().wstring().c_str(), L"city", nullptr, 0, nullptr);
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"city.gdb/steep"}), S_OK) << messages;
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"steep.tif"}), S_OK) << messages;
  // Reads the slopes back from the geodatabase by taking the slope of them. The same is then done
  // by gdaldem with the slopes in a file, so writing and reading are tested together.
  ASSERT_EQ(tool(L"Slope_raster", {L"city.gdb/steep", L"twice.tif"}), S_OK) << messages;
  run("gdaldem slope -q " + file("steep.tif") + " " + file("theirs.tif"));
  expectSame(cellsOf("twice.tif"), cellsOf("theirs.tif"));
}

TEST_F(RasterTools, OutputsBecomeItemsOfRasterCatalogs) {
  save(relief().get(), L"dem.tif", L"TIFF");
  save(relief({.columns = 20}).get(), L"part.tif", L"TIFF");
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ComPtr<IWorkspace> city;
  factory->Create(folder.path().wstring().c_str(), L"city", nullptr, 0, nullptr);
  ASSERT_EQ(factory->OpenFromFile(folder.file(L"city.gdb").c_str(), 0, city.out()), S_OK);
  const auto sheets = makeCatalog(city.get(), L"sheets");
  const auto table = query<ITable>(sheets);
  // The second run replaces the item, the third adds one.
  for (const auto& [input, name, items] : {std::tuple(L"dem.tif", L"city.gdb/sheets/north", 1),
                                           {L"part.tif", L"city.gdb/sheets/north", 1},
                                           {L"dem.tif", L"city.gdb/sheets/south", 2}}) {
    ASSERT_EQ(tool(L"Slope_raster", {input, name}), S_OK) << messages;
    EXPECT_EQ(count(table.get()), items);
  }
  gp.put(L"overwriteOutput", false);
  // An item counts as an existing output just like a file, so it is protected when overwriting is
  // off.
  EXPECT_TRUE(FAILED(tool(L"Slope_raster", {L"dem.tif", L"city.gdb/sheets/north"})));
  EXPECT_NE(messages.find("already exists"), std::string::npos) << messages;
  gp.put(L"overwriteOutput", true);
  gp.put(L"workspace", folder.file(L"city.gdb/sheets").c_str());
  // With the catalog as workspace and no output given, the tool makes up a name, and a new one for
  // the second run although overwriting is allowed. The input needs its full path here.
  for (int i = 0; i < 2; ++i)
    ASSERT_EQ(tool(L"Slope_raster", {folder.file(L"dem.tif").c_str()}), S_OK) << messages;
  EXPECT_EQ(test::valuesOf(table.get(), L"NAME"), "north south Slope_tif1 Slope_tif2");
  gp.put(L"workspace", folder.path().wstring().c_str());
  ComPtr<IRasterDataset> item;
  ComPtr<IRaster> north;
  // Row 1 is still "north": the second run changed the item and kept its row. Its cells must be
  // those made from part.tif, which the run below computes again for comparison.
  ASSERT_EQ(openCatalogItem(sheets.get(), 1, item.out()), S_OK);
  item->CreateFullRaster(north.out());
  ASSERT_EQ(tool(L"Slope_raster", {L"part.tif", L"out.tif"}), S_OK) << messages;
  EXPECT_EQ(numbersOf(north.get()), cellsOf("out.tif"));
}

TEST_F(RasterTools, ItemsOfCatalogsHaveNothingToDoWithOthersOfTheirName) {
  ComPtr<IWorkspaceName> made;
  ComPtr<IUnknown> city;
  save(relief().get(), L"dem.tif", L"TIFF");
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                ->Create(folder.path().wstring().c_str(), L"city", nullptr, 0, made.out()));
  ASSERT_OK(query<IName>(made)->Open(city.out()));
  const auto sheets = query<ITable>(makeCatalog(query<IWorkspace>(city).get(), L"sheets"));
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"city.gdb/steep"}), S_OK) << messages;
  const auto steep = cellsOf("city.gdb/steep");
  // A raster and an item of one name live in the same geodatabase. In the second round the raster
  // is the input and its namesake in the catalog the output, which must not be taken for the same
  // thing.
  for (const wchar_t* const input : {L"dem.tif", L"city.gdb/steep"}) {
    ASSERT_EQ(tool(L"Slope_raster", {input, L"city.gdb/sheets/steep"}), S_OK) << messages;
    EXPECT_EQ(valuesOf(sheets.get(), L"NAME"), "steep");
    // From dem.tif the item gets the same slopes as the raster; from the raster it gets slopes of
    // slopes, which differ. The string_view makes this a comparison of text, not of pointers.
    EXPECT_EQ(cellsOf("city.gdb/sheets/steep") == steep, input == std::wstring_view(L"dem.tif"));
  }
  // Neither run may have touched the raster outside the catalog.
  EXPECT_EQ(cellsOf("city.gdb/steep"), steep);
  ASSERT_EQ(tool(L"Slope_raster", {L"city.gdb/sheets/steep", L"twice.tif"}), S_OK) << messages;
}

TEST_F(RasterTools, ItemsOfCatalogsAreFoundCopiedAndDeletedByTheirPaths) {
  save(relief().get(), L"dem.tif", L"TIFF");
  save(relief({.columns = 20}).get(), L"part.tif", L"TIFF");
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ComPtr<IWorkspace> city;
  factory->Create(folder.path().wstring().c_str(), L"city", nullptr, 0, nullptr);
  ASSERT_EQ(factory->OpenFromFile(folder.file(L"city.gdb").c_str(), 0, city.out()), S_OK);
  const auto table = query<ITable>(makeCatalog(city.get(), L"sheets"));
  const auto exists = [&](const wchar_t* path) {
    Variant answer;
    EXPECT_EQ(gp.call(L"Exists", {path}, answer), S_OK);
    return answer.boolean();
  };
  // A raster of the name that the item will get, but beside the catalog and with other cells. Any
  // confusion of the two shows below.
  ASSERT_EQ(tool(L"Slope_raster", {L"part.tif", L"city.gdb/north"}), S_OK) << messages;
  EXPECT_FALSE(exists(L"city.gdb/sheets/north"));
  gp.put(L"overwriteOutput", false);
  // This succeeds with overwriting off, so the raster beside the catalog is not mistaken for an
  // existing output.
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"city.gdb/sheets/north"}), S_OK) << messages;
  EXPECT_TRUE(exists(L"city.gdb/sheets/north"));
  // An item can also be addressed by its row.
  EXPECT_TRUE(exists(L"city.gdb/sheets/OBJECTID=1"));
  EXPECT_FALSE(exists(L"city.gdb/sheets/south"));

  // Copying and deleting leave the other raster alone.
  const auto other = cellsOf("city.gdb/north");
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto part = valueOf(L"DERasterDataset", folder.file(L"part.tif").c_str());
  const auto north = valueOf(L"DERasterDataset", folder.file(L"city.gdb/sheets/north").c_str());
  // The target exists already, so the copy has to replace the item's cells.
  ASSERT_EQ(query<IGPUtilitiesData>(utilities)->Copy(part.get(), north.get()), S_OK);
  EXPECT_EQ(cellsOf("city.gdb/sheets/north"), cellsOf("part.tif"));
  ASSERT_EQ(utilities->Delete(north.get()), S_OK);
  // Deleting takes away the whole row, not just the raster in it.
  EXPECT_EQ(count(table.get()), 0);
  EXPECT_FALSE(exists(L"city.gdb/sheets/north"));
  EXPECT_EQ(cellsOf("city.gdb/north"), other);

  // The file that a row refers to is not the catalog's.
  const auto links = makeCatalog(city.get(), L"links", false);
  ComPtr<IRasterDataset> outside, item;
  ASSERT_EQ(RasterUtil::OpenRasterDataset(folder.file(L"part.tif").c_str(), outside.out()), S_OK);
  // The -1 asks for a new row. This catalog was made with false, so the row refers to part.tif
  // where it lies.
  ASSERT_EQ(putCatalogItem({links.get(), -1, L"part", outside.get()}, item.out()), S_OK);
  ASSERT_TRUE(exists(L"city.gdb/links/part"));
  const auto link = valueOf(L"DERasterDataset", folder.file(L"city.gdb/links/part").c_str());
  ASSERT_EQ(utilities->Delete(link.get()), S_OK);
  // The row is gone while the file remains.
  EXPECT_FALSE(exists(L"city.gdb/links/part"));
  EXPECT_TRUE(exists(L"part.tif"));
}

TEST_F(RasterTools, AFailedRunLeavesWhatWasThere) {
  save(relief().get(), L"dem.tif", L"TIFF");
  save(relief({.columns = 5, .rows = 5}).get(), L"old.tif", L"TIFF");
  const auto old = cellsOf("old.tif");
  // "nothing" is no range, and the tool must find that out before it removes the old output.
  EXPECT_NE(tool(L"ReplaceValues_raster", {L"dem.tif", L"nothing", L"old.tif"}), S_OK);
  EXPECT_EQ(cellsOf("old.tif"), old);
  std::filesystem::copy_file(file("dem.tif"), file("cut.tif"));
  // The first 100 bytes are left, so the input is still there but its cells cannot be read.
  std::filesystem::resize_file(file("cut.tif"), 100);
  EXPECT_NE(tool(L"Slope_raster", {L"cut.tif", L"old.tif"}), S_OK);
  EXPECT_NE(messages.find("cut.tif"), std::string::npos) << messages;
  EXPECT_EQ(cellsOf("old.tif"), old);
  // The output names a folder that holds someone's file. Overwriting is on in this fixture, yet it
  // must not extend to a folder and its contents.
  std::filesystem::create_directory(file("data"));
  std::ofstream(file("data/notes.txt")) << "mine";
  EXPECT_NE(tool(L"Slope_raster", {L"dem.tif", L"data"}), S_OK);
  EXPECT_TRUE(std::filesystem::exists(file("data/notes.txt")));
}

}  // namespace
}  // namespace qiro::test
