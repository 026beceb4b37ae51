// Extents and grids whose longitudes begin elsewhere: each finds the cells of its own place.
#include <cmath>
#include <fstream>
#include <numbers>

#include "tests/raster/scripttools.h"

namespace qiro::test {
namespace {

struct Case {
  const wchar_t *input, *extent;
  std::int32_t columns;
  double west;
};
constexpr double kMetres = 111319.4908;  // of a degree in Web Mercator
const Case kCases[] = {
    {L"from0.tif", L"-125 25 -65 50", 60, 235},
    {L"from0.tif", L"235 25 295 50", 60, 235},
    {L"from180.tif", L"235 25 295 50", 60, -125},
    {L"from180.tif", L"-125 25 -65 50", 60, -125},
};

class RasterLongitudes : public RasterTools {
 protected:
  void SetUp() override {
    RasterTools::SetUp();
    const std::string grid = "gdal_create -outsize 360 120 -burn 5 -a_srs EPSG:4326 -a_ullr ";
    run(grid + "0 60 360 -60 " + file("from0.tif"));
    run(grid + "-180 60 180 -60 " + file("from180.tif"));
    run("gdal_create -outsize 20 20 -burn 5 -a_srs EPSG:4326 -a_ullr 0 20 20 0 " + file("small.tif"));
  }
  std::string cellsInZones() const {
    return run("ogr2ogr -f CSV /vsistdout/ " + file("zones.dbf") +
               " -sql 'SELECT SUM(COUNT) AS cells, COUNT(*) AS zones FROM zones'");
  }
  WKSEnvelope extentOf(const wchar_t* name) {
    ComPtr<IEnvelope> extent;
    query<IRasterProps>(open(name))->get_Extent(extent.out());
    return envelopeOf(extent.get());
  }
};

TEST_F(RasterLongitudes, AreFoundByExtentsOfEitherKind) {
  for (const wchar_t* const name : {L"CopyRaster_management", L"MovingWindow_raster"}) {
    for (const Case& each : kCases) {
      SCOPED_TRACE(toUtf8(std::wstring(name) + L" " + each.input + L" " + each.extent));
      gp.put(L"extent", each.extent);
      ASSERT_EQ(tool(name, {each.input, L"out.tif"}), S_OK) << messages;
      std::int32_t columns = 0;
      query<IRasterProps>(open(L"out.tif"))->get_Width(&columns);
      EXPECT_EQ(columns, each.columns);
      EXPECT_NEAR(extentOf(L"out.tif").XMin, each.west, 1e-9);
      const auto cells = cellsOf("out.tif");
      EXPECT_EQ(std::ranges::count(cells, 5), std::ssize(cells));
    }
  }
}

// A map in metres has one number for each place, the output that of the extent.
TEST_F(RasterLongitudes, AreThoseOfTheExtentAlsoForOtherMaps) {
  run("gdal_create -outsize 20 20 -burn 5 -a_srs EPSG:32660 -a_ullr 700000 200000 1200000 0 " +
      file("utm.tif"));
  run("gdal_create -outsize 20 20 -burn 5 -a_srs EPSG:4326 -a_ullr 170 10 190 -10 " + file("east.tif"));
  run("gdal_create -outsize 20 20 -burn 5 -a_srs EPSG:4326 -a_ullr -190 10 -170 -10 " + file("west.tif"));
  gp.put(L"outputCoordinateSystem", 4326);
  for (const wchar_t* const name : {L"CopyRaster_management", L"MovingWindow_raster"}) {
    for (const auto& [grid, from] : {std::pair(L"east.tif", 170), {L"west.tif", -190}}) {
      SCOPED_TRACE(toUtf8(std::wstring(name) + L" " + grid));
      gp.put(L"extent", grid), gp.put(L"snapRaster", grid);
      ASSERT_EQ(tool(name, {L"utm.tif", L"out.tif"}), S_OK) << messages;
      const WKSEnvelope extent = extentOf(L"out.tif");
      EXPECT_TRUE(extent.XMin >= from && extent.XMax < from + 20.1) << extent.XMin << " " << extent.XMax;
      EXPECT_GT(std::ranges::count(cellsOf("out.tif"), 5), 0);
    }
  }
}

// No cell of the world's map is far from the pole's, wherever that map begins.
TEST_F(RasterLongitudes, AreAllUnderAMaskAroundAPole) {
  run("gdal_create -outsize 144 72 -burn 5 -a_srs EPSG:4326 -a_ullr 0 90 360 -90 " + file("world.tif"));
  run("gdal_create -outsize 160 160 -burn 1 -a_srs EPSG:3031 -a_ullr -2000000 2000000 2000000 -2000000 " +
      file("pole.tif"));
  gp.put(L"mask", L"pole.tif");
  ASSERT_EQ(tool(L"ReplaceValues_raster", {L"world.tif", L"1 2 3", L"out.tif"}), S_OK) << messages;
  const std::vector<double> cells = cellsOf("out.tif");
  ASSERT_EQ(cells.size(), 144 * 72);
  EXPECT_EQ(std::count(cells.end() - 5 * 144, cells.end(), 5), 5 * 144);  // to 77.5 degrees south
}

// Areas from 0 to 360 degrees and from -180 to 180 are the same ones, to whichever grid they are brought.
TEST_F(RasterLongitudes, HaveTheCellsOfAreasOfEitherKind) {
  for (const auto& [name, west] : {std::pair("east", 0), {"west", -360}}) {
    std::ofstream rows(file(std::string(name) + ".csv"));
    rows << "zone,shape\n";
    for (const int zone : {200, 260, 340})
      rows << zone << ",\"POLYGON ((" << zone + west << " 10," << zone + west << " 20," << zone + west + 10
           << " 20," << zone + west + 10 << " 10," << zone + west << " 10))\"\n";
    rows.close();
    run("ogr2ogr " + file(std::string(name) + ".shp") + " " + file(std::string(name) + ".csv") +
        " -a_srs EPSG:4326 -oo GEOM_POSSIBLE_NAMES=shape -oo KEEP_GEOM_COLUMNS=NO");
  }
  for (const wchar_t* const areas : {L"east.shp", L"west.shp"}) {
    for (const wchar_t* const grid : {L"from0.tif", L"from180.tif"}) {
      SCOPED_TRACE(toUtf8(std::wstring(areas) + L" " + grid));
      ASSERT_EQ(tool(L"ZoneTable_raster", {areas, L"zone", grid, L"zones.dbf"}), S_OK) << messages;
      EXPECT_EQ(cellsInZones(), "cells,zones\n\"300\",\"3\"\n");
      gp.put(L"mask", areas);
      ASSERT_EQ(tool(L"MovingWindow_raster", {grid, L"out.tif", 1}), S_OK) << messages;
      gp.put(L"mask", L"");
      EXPECT_EQ(std::ranges::count(cellsOf("out.tif"), 5), 300);
    }
  }
}

// Each grid goes on where its numbers end: none of the cells is missing where both are asked for.
TEST_F(RasterLongitudes, MeetInAllCellsWhereverTheyBegin) {
  run("gdal_translate -ot Int32 " + file("from180.tif") + " " + file("zones180.tif"));
  run("gdal_translate -ot Int32 " + file("from0.tif") + " " + file("zones0.tif"));
  for (const auto& [zones, values] :
       {std::pair(L"zones180.tif", L"from0.tif"), {L"zones0.tif", L"from180.tif"}}) {
    ASSERT_EQ(tool(L"ZoneTable_raster", {zones, L"VALUE", values, L"zones.dbf"}), S_OK) << messages;
    EXPECT_EQ(cellsInZones(), "cells,zones\n\"43200\",\"1\"\n");
  }
  run("gdal_create -outsize 20 20 -burn 5 -a_srs EPSG:4326 -a_ullr -120 20 -100 0 " + file("west.tif"));
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"zones0.tif", L"VALUE", L"west.tif", L"zones.dbf"}), S_OK)
      << messages;
  EXPECT_EQ(cellsInZones(), "cells,zones\n\"400\",\"1\"\n");
}

// Each of 36 places around the earth has a number of its own, wherever a grid begins. Some cells are missing, by their
// value or behind a mask.
enum class Missing : std::uint8_t { none, byValue, byMask };
double cellAt(int place, int row, Missing way) {
  place = (place % 36 + 36) % 36;
  return way != Missing::none && (place + row) % 7 == 0 ? NAN : 1 + place + 100 * row;
}

// All in cells of ten degrees.
struct Crossing {
  int begin, end;  // of the grid
  Missing way;
  int from, to;        // the extent, across the ends of it
  int first, columns;  // of a copy: from the first to the last place where the grid has cells
};
const Crossing kCrossings[] = {
    {-18, 18, Missing::none, 16, 20, 16, 4},    {-18, 18, Missing::byMask, -20, -16, -20, 4},
    {-18, 18, Missing::byValue, 52, 56, 16, 4}, {0, 36, Missing::byMask, -2, 2, -2, 4},
    {0, 36, Missing::none, -17, 17, -17, 34},   {0, 36, Missing::byMask, -18, 18, 0, 36},
    {-17, 17, Missing::none, 15, 21, 15, 6},    {-17, 17, Missing::byMask, 15, 21, 15, 6},
    {-17, 17, Missing::byValue, 15, 21, 15, 6}, {16, 20, Missing::none, -18, 18, 16, 4},
    {16, 20, Missing::byMask, -18, 18, 16, 4},  {-20, -16, Missing::byValue, 0, 36, -20, 4},
};

class CrossedRasters : public RasterLongitudes {
 protected:
  void makeGrid(const Crossing& grid) {
    std::ofstream text(file("grid.asc"));
    text << "ncols " << grid.end - grid.begin << "\nnrows 2\nxllcorner " << grid.begin * 10
         << "\nyllcorner 0\ncellsize 10\nNODATA_value -9\n";
    for (int row = 0; row < 2; ++row) {
      for (int place = grid.begin; place < grid.end; ++place) {
        const double cell = cellAt(place, row, grid.way);
        text << (std::isnan(cell) ? -9 : cell) << " ";
      }
      text << "\n";
    }
    text.close();
    run("gdal_translate -q -ot Int16 -a_srs EPSG:4326 " +
        std::string(grid.way == Missing::byMask ? "-b 1 -mask 1 -a_nodata none " : "") + file("grid.asc") +
        " " + file("grid.tif"));
  }
  // Where the output begins, and how many columns it has; -1 for those with other cells than the places there.
  std::pair<int, int> columnsOf(const Crossing& grid) {
    const auto cells = numbersWithoutHidden(open(L"out.tif").get());
    const raster::Layout& layout = cells->layout();
    const int first = static_cast<int>(std::lround(layout.grid.xMin / 10)), columns = layout.grid.columns;
    std::vector<double> found(static_cast<std::size_t>(columns) * 2);
    raster::readNumbers(*cells, 0, {0, 0, columns, 2}, found.data());
    for (int at = 0; at < 2 * columns; ++at) {
      const int place = first + at % columns, steps = ((place - grid.begin) % 36 + 36) % 36;
      const double wanted = steps < grid.end - grid.begin ? cellAt(place, at / columns, grid.way) : NAN;
      const double number = found[static_cast<std::size_t>(at)];
      if (std::isnan(wanted) ? number != layout.noData : number != wanted) return {first, -1};
    }
    return {first, columns};
  }
};

TEST_F(CrossedRasters, HaveTheirCellsOnBothSides) {
  for (const Crossing& each : kCrossings) {
    SCOPED_TRACE(&each - kCrossings);
    makeGrid(each);
    gp.put(L"extent", String::formatted(L"%d 0 %d 20", each.from * 10, each.to * 10).c_str());
    ASSERT_EQ(tool(L"CopyRaster_management", {L"grid.tif", L"out.tif"}), S_OK) << messages;
    EXPECT_EQ(columnsOf(each), std::pair(each.first, each.columns));
    ASSERT_EQ(tool(L"MovingWindow_raster", {L"grid.tif", L"out.tif", 1}), S_OK) << messages;
    EXPECT_EQ(columnsOf(each).second, each.to - each.from);
  }
}

// The other system has its map's ends where the extent lies: what is shown there is as wide as that map.
TEST_F(CrossedRasters, AreProjectedWithCellsOfTheirSize) {
  gp.put(L"extent", L"170 10 190 30");
  for (const auto& [system, columns] : {std::pair(L"3832", 20), {L"3857", 360}}) {
    gp.put(L"outputCoordinateSystem", system);
    ASSERT_EQ(tool(L"CopyRaster_management", {L"from180.tif", L"out.tif"}), S_OK) << messages;
    std::int32_t found = 0;
    query<IRasterProps>(open(L"out.tif"))->get_Width(&found);
    EXPECT_EQ(found, columns);
    const auto cells = cellsOf("out.tif");
    EXPECT_EQ(std::ranges::count(cells, 5), std::ssize(cells));
  }
}

// Its numbers run from 179 to -179, and so does the extent that its layer tells.
TEST_F(RasterLongitudes, HaveTheCellsOfAnIslandAcross180Degrees) {
  std::ofstream(file("island.csv")) << "zone,shape\n1,\"POLYGON ((178 10,178 20,-178 20,-178 10,178 10))\"\n";
  run("ogr2ogr " + file("island.shp") + " " + file("island.csv") +
      " -a_srs EPSG:4326 -oo GEOM_POSSIBLE_NAMES=shape -oo KEEP_GEOM_COLUMNS=NO");
  for (const wchar_t* const grid : {L"from0.tif", L"from180.tif"}) {
    ASSERT_EQ(tool(L"ZoneTable_raster", {L"island.shp", L"zone", grid, L"zones.dbf"}), S_OK) << messages;
    EXPECT_EQ(cellsInZones(), "cells,zones\n\"40\",\"1\"\n");
  }
}

// Where a grid around the earth begins, and whether it has a column twice, is a matter of its file.
TEST_F(RasterLongitudes, AreTheSameEarthOnEveryMap) {
  const struct {
    int begin, columns;  // of ten degrees
  } grids[] = {{-18, 36}, {0, 36}, {-3, 36}, {0, 37}, {-19, 38}};
  for (const auto& [begin, columns] : grids) {
    const std::string name = file(std::to_string(begin) + "_" + std::to_string(columns));
    std::ofstream text(name + ".asc");
    text << "ncols " << columns << "\nnrows 18\nxllcorner " << begin * 10 << "\nyllcorner -90\ncellsize 10\n";
    for (int row = 0; row < 18; ++row)
      for (int place = begin; place < begin + columns; ++place)
        text << 1e6 * std::sin((place + 0.5) * std::numbers::pi / 18) + 1e5 * row << " ";
    text.close();
    run("gdal_translate -q -ot Float32 -a_srs EPSG:4326 " + name + ".asc " + name + ".tif");
  }
  const std::pair<const wchar_t*, const wchar_t*> maps[] = {{L"3395", L""}, {L"3832", L""},
                                                            {L"3995", L""}, {L"2193", L"108 -36 252 36"},
                                                            {L"4258", L""}, {L"4267", L""}};
  for (const auto& [map, extent] : maps) {  // two of them in degrees
    gp.put(L"outputCoordinateSystem", map);
    gp.put(L"extent", extent);
    for (const wchar_t* const name : {L"Slope_raster", L"CopyRaster_management"}) {
      std::vector<double> wanted;
      for (const auto& [begin, columns] : grids) {
        const auto grid = String::formatted(L"%d_%d.tif", begin, columns);
        SCOPED_TRACE(toUtf8(std::wstring(map) + L" " + name + L" " + grid.c_str()));
        ASSERT_EQ(tool(name, {grid.c_str(), L"out.tif"}), S_OK) << messages;
        const std::vector<double> cells = cellsOf("out.tif");
        if (wanted.empty()) wanted = cells;
        EXPECT_LT(std::ranges::count_if(cells, [](double cell) { return cell < -1e30; }),
                  std::ssize(cells) / 4);
        ASSERT_EQ(cells.size(), wanted.size());
        for (std::size_t i = 0; i < cells.size(); ++i) ASSERT_NEAR(cells[i], wanted[i], 0.01) << i;
      }
    }
  }
}

// There is nothing to clip; the system that was asked for counts all the same.
TEST_F(RasterLongitudes, ARasterBesideTheExtentIsProjectedWhole) {
  gp.put(L"extent", L"100 0 110 10");
  gp.put(L"outputCoordinateSystem", L"3857");
  ASSERT_EQ(tool(L"CopyRaster_management", {L"small.tif", L"out.tif"}), S_OK) << messages;
  EXPECT_NE(messages.find("whole raster"), std::string::npos) << messages;
  EXPECT_NEAR(extentOf(L"out.tif").XMax, 20 * kMetres, kMetres);
}

}  // namespace
}  // namespace qiro::test
