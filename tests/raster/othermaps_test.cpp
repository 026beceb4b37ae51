// What tools make of rasters on other maps, where ordinary data had been lost, doubled or torn.
#include <cmath>
#include <fstream>

#include "tests/raster/scripttools.h"

namespace qiro::test {
namespace {

// Runs raster tools on small rasters whose cells mostly hold one known number, with a system, cell
// size, extent, mask or snap raster taken from another map. A test makes its files with GDAL
// programs or relief, puts settings into gp, calls a tool and then reads the output and the
// messages. Since the burnt number is known, counting it in the output tells how much of the
// source has arrived. A setting stays in force for the later calls of a test until it is put
// again, so the order of the calls matters.
class OtherMapsOfTools : public RasterTools {
 protected:
  raster::CellGrid gridOf(const wchar_t* name) { return qiro::cellsOf(open(name).get())->layout().grid; }
  // Compares doubles exactly, which holds because 5 has an exact form in the Byte, Int16 and
  // Float32 cells used here.
  std::ptrdiff_t count(const char* name, double value) { return std::ranges::count(cellsOf(name), value); }
  // The cell size follows from the options: the corners of -a_ullr divided by -outsize, so 360
  // degrees over 180 columns give cells of 2 degrees.
  void make(const std::string& options, const char* name) {
    run("gdal_create -q -burn 5 " + options + " " + file(name));
  }
};

// A part of the world, by the setting "extent".
TEST_F(OtherMapsOfTools, APartAcrossTheEndsOfItsMapIsCopiedWithCellsOfItsSize) {
  make("-ot Byte -outsize 180 90 -a_srs EPSG:4326 -a_ullr -180 90 180 -90", "world.tif");
  // With cells of 2 degrees, 20 degrees make about 10 columns. In EPSG:3857, which is cut at 180
  // degrees, the part from 170 to 190 lies at both ends, so the output takes the whole width: 360
  // / 2 = 180 columns. The part from 150 to 170 stays in one piece and has 10.
  const struct {
    const wchar_t *extent, *system;
    std::int32_t columns, rows;
    const char* told;
  } cases[] = {
      {L"170 10 190 30", L"32601", 11, 11, ""},
      {L"160 -50 185 -30", L"2193", 13, 12, ""},
      {L"170 10 190 30", L"3857", 180, 11, "The setting 'extent'"},
      {L"150 10 170 30", L"3857", 10, 11, ""},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(toUtf8(each.extent) + " " + toUtf8(each.system));
    gp.put(L"extent", each.extent), gp.put(L"outputCoordinateSystem", each.system);
    ASSERT_EQ(tool(L"CopyRaster_management", {L"world.tif", L"out.tif"}), S_OK) << messages;
    const raster::CellGrid grid = gridOf(L"out.tif");
    EXPECT_EQ(std::pair(grid.columns, grid.rows), std::pair(each.columns, each.rows));
    // The product is cut to a whole number: 11 * 11 * 3 / 4 is 90. In the case of 180 columns this
    // also asks for values between the two ends, not just in the strips beside them.
    EXPECT_GT(count("out.tif", 5), grid.columns * grid.rows * 3 / 4);
    EXPECT_EQ(messages.find("'extent'") != std::string::npos, *each.told != 0) << messages;
  }
}

TEST_F(OtherMapsOfTools, ACopyThatIsFarLargerThanItsSourceIsToldOf) {
  // Cells of 10 km, from the middle of zone 60 at 177 degrees east to 400 km further east, which
  // at this latitude is past 180 degrees.
  make("-ot Byte -outsize 40 30 -a_srs EPSG:32760 -a_ullr 500000 8230000 900000 7930000", "fiji.tif");
  // EPSG:3832 has its middle at 150 degrees east, so 180 lies well inside it and the copy stays in
  // one piece.
  for (const auto& [system, isTold] : {std::pair(L"3857", true), {L"3832", false}, {L"4326", false}}) {
    gp.put(L"outputCoordinateSystem", system);
    for (const wchar_t* const name : {L"CopyRaster_management", L"MovingWindow_raster"}) {
      // The first letter chooses the arguments, as the second tool takes one more than the first.
      ASSERT_EQ(
          name[0] == L'C' ? tool(name, {L"fiji.tif", L"out.tif"}) : tool(name, {L"fiji.tif", L"out.tif", 1}),
          S_OK)
          << messages;
      const std::string warning = "out.tif: it lies across the ends of its map";
      EXPECT_EQ(messages.find(warning) != std::string::npos, isTold) << toUtf8(system) << messages;
      // The source has 40 * 30 = 1200 cells, so about as many must arrive, from both sides of the
      // cut.
      EXPECT_NEAR(static_cast<double>(count("out.tif", 5)), 1200, 150) << toUtf8(system);
    }
  }
}

// Each zone has as many cells of the other raster, whatever its system is used for.
TEST_F(OtherMapsOfTools, ZonesHaveTheirCellsBeyondWhereTheirSystemIsUsed) {
  // 800 km from west to east, far wider than the 6 degrees for which zone 32 is meant.
  save(relief({.columns = 800,
               .rows = 10,
               .code = 25832,
               .cell = 1000,
               .xMin = 300000,
               .yMax = 5400000,
               .withHole = false})
           .get(),
       L"any.tif", L"TIFF");
  // The zone is the column divided by 100, so columns 0 to 799 give zones 0 to 7 of 100 * 10 =
  // 1000 cells. NoData is -1 because 0 is a zone here.
  run("gdal_calc.py --quiet --type=Int32 --NoDataValue=-1 --calc='numpy.indices(A.shape)[1]//100' -A " +
      file("any.tif") + " --outfile=" + file("zones.tif"));
  make("-ot Float32 -outsize 3600 1800 -a_srs EPSG:4326 -a_ullr -180 90 180 -90", "world.tif");
  gp.put(L"cellSize", L"1000");
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"zones.tif", L"VALUE", L"world.tif", L"zones.dbf"}), S_OK)
      << messages;
  // Least and most being equal shows that no zone has lost cells, without reading the zones one by
  // one.
  EXPECT_EQ(run("ogr2ogr -f CSV /vsistdout/ " + file("zones.dbf") +
                " -sql 'SELECT MIN(COUNT) AS least, MAX(COUNT) AS most, COUNT(*) AS zones FROM zones'"),
            "least,most,zones\n\"1000\",\"1000\",\"8\"\n");
}

// Blocks of coarse cells without a source below them are missing.
TEST_F(OtherMapsOfTools, CoarseCellsAreThereWhereTheirSourceIs) {
  make("-ot Float32 -outsize 1000 1000 -a_srs EPSG:25832 -a_ullr 600000 5400000 610000 5390000", "fine.tif");
  make("-ot Float32 -outsize 1000 1000 -a_srs EPSG:3035 -a_ullr 4300000 2900000 4400000 2800000", "wide.tif");
  gp.put(L"outputCoordinateSystem", L"3035"), gp.put(L"cellSize", L"100"), gp.put(L"extent", L"wide.tif");
  ASSERT_EQ(tool(L"MovingWindow_raster", {L"fine.tif", L"out.tif", 1}), S_OK) << messages;
  // The fine raster is 10 km wide and high, which makes 100 * 100 cells of 100 m. The tolerance is
  // for the edges, which are turned between the two systems.
  EXPECT_NEAR(static_cast<double>(count("out.tif", 5)), 10000, 300);
  // The extent is still that of wide.tif, a million cells filled with 5, so the mask alone brings
  // the count down to 10000.
  gp.put(L"mask", L"fine.tif");
  ASSERT_EQ(tool(L"MovingWindow_raster", {L"wide.tif", L"out.tif", 1}), S_OK) << messages;
  EXPECT_NEAR(static_cast<double>(count("out.tif", 5)), 10000, 300);
}

TEST_F(OtherMapsOfTools, AMaskCoversBothSidesOfAGridFrom0) {
  make("-ot Byte -outsize 360 120 -a_srs EPSG:4326 -a_ullr 0 60 360 -60", "from0.tif");
  // Half the width of this map is about 20037508 m, so the mask ends some 0.34 degrees before 180
  // on either side. The nearest centres, at 179.5 and 180.5, are still covered.
  make("-ot Byte -outsize 400 200 -a_srs EPSG:3857 -a_ullr -20000000 10000000 20000000 -10000000",
       "mask.tif");
  gp.put(L"mask", L"mask.tif");
  ASSERT_EQ(tool(L"MovingWindow_raster", {L"from0.tif", L"out.tif", 1}), S_OK) << messages;
  // Two of the 360 columns may be missing where the ends of the mask meet. Losing one half of the
  // mask would cost about 180.
  EXPECT_GE(count("out.tif", 5), 358 * 120);
}

// A town's own grid lies nobody knows where: its parks would cover nothing.
TEST_F(OtherMapsOfTools, FeaturesWithoutAWayToTheCellsAreRefused) {
  make("-ot Byte -outsize 60 50 -a_srs EPSG:25832 -a_ullr 600000 5500000 660000 5450000", "in.tif");
  // The numbers of the park fall within those of in.tif, so without a look at the systems it would
  // seem to cover cells. The stream is a temporary and closes at the end of the statement, before
  // ogr2ogr reads the file.
  std::ofstream(file("parks.csv")) << "WKT,name\n\"POLYGON ((610000 5460000,640000 5460000,640000 5490000,"
                                      "610000 5460000))\",park\n";
  run("ogr2ogr -a_srs 'LOCAL_CS[\"Town\",UNIT[\"metre\",1]]' " + file("parks.shp") + " " + file("parks.csv"));
  EXPECT_NE(tool(L"ZoneTable_raster", {L"parks.shp", L"name", L"in.tif", L"out.dbf"}), S_OK);
  EXPECT_NE(messages.find("There is no way"), std::string::npos) << messages;
  gp.put(L"mask", L"parks.shp");
  EXPECT_NE(tool(L"MovingWindow_raster", {L"in.tif", L"out.tif", 1}), S_OK);
  EXPECT_NE(messages.find("There is no way"), std::string::npos) << messages;
}

// At 99 degrees the map of the cells ends, which show half a world.
TEST_F(OtherMapsOfTools, AMaskAcrossTheEndOfTheMapCoversTheRest) {
  make("-ot Byte -outsize 360 180 -a_srs EPSG:4326 -a_ullr -180 90 180 -90", "world.tif");
  gp.put(L"outputCoordinateSystem", L"25832");
  std::vector<double> cells[2];
  // The second round adds a polygon from 98 to 105 degrees, across the end at 9 + 90 = 99. The
  // land.shp of the first round is still there, hence -overwrite.
  for (const bool isTorn : {false, true}) {
    std::ofstream(file("land.csv")) << "WKT,name\n\"POLYGON ((0 40,20 40,20 60,0 60,0 40))\",home\n"
                                    << (isTorn ? "\"POLYGON ((98 7,105 7,105 20,98 20,98 7))\",far\n" : "");
    run("ogr2ogr -overwrite -a_srs EPSG:4326 " + file("land.shp") + " " + file("land.csv"));
    gp.put(L"mask", L"land.shp");
    ASSERT_EQ(tool(L"MovingWindow_raster", {L"world.tif", L"out.tif", 1}), S_OK) << messages;
    cells[isTorn] = cellsOf("out.tif");
  }
  // Without this, two empty outputs would pass as equal below.
  EXPECT_GT(std::ranges::count(cells[0], 5), 50);
  EXPECT_EQ(cells[0], cells[1]);
}

// Rows of 1.6 degrees are a little longer than the earth is round.
TEST_F(OtherMapsOfTools, RowsAroundTheEarthKeepEastAndWest) {
  make("-ot Int16 -outsize 180 180 -a_srs EPSG:4326 -a_ullr -180 90 0 -90", "west.tif");
  // Not by make, which burns 5: the east needs a value of its own.
  run("gdal_create -q -burn 7 -ot Int16 -outsize 180 180 -a_srs EPSG:4326 -a_ullr 0 90 180 -90 " +
      file("east.tif"));
  run("gdalbuildvrt -q " + file("both.vrt") + " " + file("west.tif") + " " + file("east.tif") +
      " && gdal_translate -q " + file("both.vrt") + " " + file("world.tif"));
  // 360 / 1.6 is 225, but the double next to 1.6 lies a hair above it, so 225 cells come out
  // slightly longer than 360.
  gp.put(L"cellSize", L"1.6");
  ASSERT_EQ(tool(L"MovingWindow_raster", {L"world.tif", L"out.tif", 1}), S_OK) << messages;
  const raster::CellGrid grid = gridOf(L"out.tif");
  const auto cells = cellsOf("out.tif");
  for (std::int32_t column = 0; column < grid.columns; ++column) {
    const double x = grid.xMin + (column + 0.5) * grid.cellX;
    // A centre beyond 180 is in the west again and must hold 5. In a grid from -180, column 112
    // has its centre at 0 and counts as east.
    EXPECT_EQ(cells[static_cast<std::size_t>(50 * grid.columns + column)], x < 0 || x > 180 ? 5 : 7) << x;
  }
}

// A raster as thin as one cell is lost as a whole where no cell of the output has its centre in it.
TEST_F(OtherMapsOfTools, ThinRastersKeepTheirValuesOrAreToldToBeLost) {
  // At 80 degrees north 1000 m of EPSG:3857 are about 0.009 degrees of longitude but 0.0016 of
  // latitude. Two such rows fit into one square cell, so 20 by 2 cells become 20.
  const struct {
    std::int32_t code, columns, rows;
    double cell, xMin, yMax;
    const wchar_t* system;
    double snapCell, snapX, snapY;  // no snap raster without cells
    std::ptrdiff_t there;
  } cases[] = {
      {3857, 1, 1, 1000, 1000000, 15540000, L"4326", 0, 0, 0, 1},
      {3857, 20, 1, 1000, 1000000, 15540000, L"4326", 0, 0, 0, 20},
      {3857, 20, 2, 1000, 1000000, 15540000, L"4326", 0, 0, 0, 20},
      {4326, 1, 20, 0.01, 10, 80, L"3857", 0, 0, 0, 20},
      // Half a cell aside, centres lie on both edges.
      {4326, 1, 1, 0.1, 10.6, 49.4, L"", 0.1, 10.05, 49.95, 1},
      {4326, 20, 1, 0.1, 10.65, 49.35, L"", 0.1, 10, 50, 20},
      {32633, 1, 20, 25, 500062.5, 5399937.5, L"", 25, 500000, 5400000, 20},
      // Cells of a given grid stay where they are.
      {3857, 20, 1, 1000, 1000000, 15540000, L"4326", 0.01, 8, 80.0008, 0},
  };
  for (const auto& each : cases) {
    // Works because each is a reference into cases; a copy would have an address elsewhere.
    SCOPED_TRACE(std::to_string(&each - cases));
    save(relief({.columns = each.columns,
                 .rows = each.rows,
                 .code = each.code,
                 .cell = each.cell,
                 .xMin = each.xMin,
                 .yMax = each.yMax,
                 .withHole = false})
             .get(),
         L"thin.tif", L"TIFF");
    if (each.snapCell > 0) {
      // The snapped case that names a system names 4326, so the snap raster is always in the
      // system of the output. In the last case its rows have centres near 80.0058 and 79.9958,
      // while the source reaches from about 80.0005 to 80.0020 and holds neither.
      const std::int32_t code = *each.system ? 4326 : each.code;
      save(relief({.code = code, .cell = each.snapCell, .xMin = each.snapX, .yMax = each.snapY}).get(),
           L"snap.tif", L"TIFF");
    }
    gp.put(L"outputCoordinateSystem", each.system);
    gp.put(L"snapRaster", each.snapCell > 0 ? L"snap.tif" : L"");
    for (const wchar_t* const name : {L"CopyRaster_management", L"ReplaceValues_raster"}) {
      // The rule has only negative numbers and the count below takes only positive cells, so both
      // tools must give the same count.
      ASSERT_EQ(name[0] == L'C' ? tool(name, {L"thin.tif", L"out.tif"})
                                : tool(name, {L"thin.tif", L"-9 -8 -9", L"out.tif"}),
                S_OK)
          << messages;
      const auto cells = cellsOf("out.tif");
      EXPECT_EQ(std::ranges::count_if(cells, [](double cell) { return cell > 0; }), each.there)
          << toUtf8(name) << messages;
      EXPECT_EQ(messages.find("nothing of a source") != std::string::npos, each.there == 0) << messages;
    }
  }
}

}  // namespace
}  // namespace qiro::test
