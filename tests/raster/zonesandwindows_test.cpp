// The tools Moving Window and Zone Table against plain programs, and what all sample tools show before a run
// against what they make.
#include <algorithm>
#include <cmath>
#include <fstream>
#include <map>

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/gp/function.h"
#include "platform/raster/analysisutil.h"
#include "tests/raster/scripttools.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Runs the raster tools on small made-up rasters and layers and compares their output, cell by
// cell or row by row, with figures worked out here by simple loops. The window test and
// expectTable both take their expected numbers from statisticsOf, so its conventions for ties,
// median and deviation are what the tools are held to. Tests write inputs into the fixture's
// folder, run a tool by name and read the result back from disk. Settings put on gp stay for the
// runs that follow within a test. The last test calls the functions directly and compares what
// validation announced with what the run made.
constexpr double kHole = -9999;

// Of values in any order; those that only whole numbers have are there for all.
std::map<std::string, double> statisticsOf(std::vector<double> values) {
  // The list must not be empty, as front() and back() are read below. Sorting also makes the
  // median a plain lookup: of 1, 2, 3, 4 it takes index (4 - 1) / 2 = 1, so the lower of the two
  // middle values, 2.
  std::ranges::sort(values);
  const auto count = static_cast<double>(values.size());
  double sum = 0, squares = 0;
  std::map<double, int> times;
  for (const double value : values) sum += value, ++times[value];
  // Needs the finished sum, hence a second pass. The squares are later divided by the count, not
  // by the count less one, so a single value has a deviation of 0.
  for (const double value : values) squares += (value - sum / count) * (value - sum / count);
  // The map runs upwards and the comparisons are strict, so the smallest value wins a tie. For 3,
  // 3, 5, 5, 7 the majority is 3 and the minority is 7.
  auto rare = times.begin(), frequent = times.begin();
  for (auto one = times.begin(); one != times.end(); ++one) {
    if (one->second < rare->second) rare = one;
    if (one->second > frequent->second) frequent = one;
  }
  // The keys are the column names that expectTable looks up. The area takes 900 for a cell, so a
  // raster whose table is checked here needs cells of 30 by 30 units; the one of the whole world
  // has them in degrees.
  return {{"Count", count},
          {"Area", count * 900},
          {"Min", values.front()},
          {"Max", values.back()},
          {"Range", values.back() - values.front()},
          {"Variety", static_cast<double>(times.size())},
          {"Majority", frequent->first},
          {"Minority", rare->first},
          {"Median", values[(values.size() - 1) / 2]},
          {"Mean", sum / count},
          {"Std", std::sqrt(squares / count)},
          {"Sum", sum}};
}

// Gives each test a folder with an empty file geodatabase, and a check for the tables of zones.
class ZonesAndWindows : public RasterTools {
 protected:
  // The size of the default relief, which the tests use to turn a row and column into an index,
  // row by row from the top: row * kColumns + column.
  static constexpr int kColumns = 60, kRows = 40;

  void SetUp() override {
    RasterTools::SetUp();
    // Outputs named "city.gdb/..." need this workspace to exist before a tool runs.
    create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
        ->Create(folder.path().wstring().c_str(), L"city", nullptr, 0, nullptr);
  }
  // Each zone's row against the cells that a plain program found for it.
  void expectTable(const wchar_t* name, const wchar_t* field,
                   const std::map<std::string, std::vector<double>>& zones) {
    ComPtr<IUnknown> opened;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)
                  ->OpenDatasetFromPath(folder.file(name).c_str(), opened.out()));
    const auto table = query<ITable>(opened);
    ASSERT_TRUE(table);
    // Together with the lookup of each row below, this catches zones that are missing as well as
    // ones that should not be there.
    ASSERT_EQ(count(table.get()), static_cast<std::int32_t>(zones.size()));
    ASSERT_OK(table->Search(nullptr, VARIANT_TRUE, rows.out()));
    while (rows->NextRow(row.out()) == S_OK) {
      // Zones are compared as text, so numbers and names share one kind of key: 70000 is looked up
      // as "70000".
      const std::string zone = narrow(valueOf(row.get(), field).text().view());
      const auto values = zones.find(zone);
      ASSERT_NE(values, zones.end()) << zone;
      for (const auto& [column, expected] : statisticsOf(values->second)) {
        std::int32_t index = -1;
        Variant value;
        table->FindField(fromUtf8(column).c_str(), &index);
        // statisticsOf gives the full set for any values, while a table may lack some of the
        // columns; those are passed over.
        if (index < 0) continue;
        row->get_Value(index, value.out());
        // The tolerance grows with the number: 1e-6 for values up to 1, but 5 for a sum of
        // 5,000,000.
        EXPECT_NEAR(value.number(), expected, 1e-6 * std::max(1.0, std::abs(expected)))
            << zone << " " << column;
        // The tolerance above would let a large sum be off by whole units, so sums without a
        // fraction must match to the last digit.
        if (column == "Sum" && expected == std::floor(expected)) {
          EXPECT_EQ(value.number(), expected) << zone;
        }
      }
    }
  }
};

TEST_F(ZonesAndWindows, WindowsEqualAPlainProgram) {
  save(relief().get(), L"dem.tif", L"TIFF");
  const auto cells = cellsOf("dem.tif");
  const std::pair<const wchar_t*, const char*> statistics[] = {{L"MEAN", "Mean"},   {L"SUM", "Sum"},
                                                               {L"MINIMUM", "Min"}, {L"MAXIMUM", "Max"},
                                                               {L"RANGE", "Range"}, {L"STD", "Std"}};
  for (const auto& [keyword, name] : statistics) {
    // Size 1 has the cell alone in its window, 3 reaches one neighbour to each side, and 7 reaches
    // 7 / 2 = 3.
    for (const int size : {1, 3, 7}) {
      ASSERT_EQ(tool(L"MovingWindow_raster", {L"dem.tif", L"out.tif", size, keyword}), S_OK) << messages;
      const auto result = cellsOf("out.tif");
      ASSERT_EQ(result.size(), cells.size());
      for (int row = 0; row < kRows; ++row) {
        for (int column = 0; column < kColumns; ++column) {
          std::vector<double> around;
          // Windows are cut off at the edges of the raster, not filled up: with size 3, a corner
          // has 2 by 2 cells.
          for (int y = std::max(row - size / 2, 0); y <= std::min(row + size / 2, kRows - 1); ++y) {
            for (int x = std::max(column - size / 2, 0); x <= std::min(column + size / 2, kColumns - 1);
                 ++x) {
              const double cell = cells[static_cast<std::size_t>(y * kColumns + x)];
              // Holes are left out of the window but do not spoil it. A hole with neighbours that
              // have values therefore gets a result of its own, since the middle cell is not
              // treated apart.
              if (cell != kHole) around.push_back(cell);
            }
          }
          const double found = result[static_cast<std::size_t>(row * kColumns + column)];
          if (around.empty()) {
            // Where the window has no value at all, the output must hold its own mark for nothing,
            // a hugely negative number and not the -9999 of the input.
            ASSERT_LT(found, -1e30);
          } else {
            ASSERT_NEAR(found, statisticsOf(around)[name], 1e-3)
                << name << size << " " << column << " " << row;
          }
        }
      }
    }
  }
  // A window of even size has no middle cell, so the tool must refuse it and say why.
  EXPECT_NE(tool(L"MovingWindow_raster", {L"dem.tif", L"out.tif", 4}), S_OK);
  EXPECT_NE(messages.find("odd number"), std::string::npos) << messages;
}

// Those of 32 bits have more digits than floating-point numbers of that size.
TEST_F(ZonesAndWindows, LargeNumbersAreAsExactAsSmallOnes) {
  // Floats of 32 bits are 128 apart at this size, so neighbouring heights would fall together if
  // the tool passed them through such numbers.
  constexpr double kMore = 1234567890;
  save(relief({.withHole = false}).get(), L"small.tif", L"TIFF");
  // The scale maps 0 to 1234567890 and 1 to one more, so it adds the same amount to each height.
  // The relief has no hole, because a -9999 would be moved along with the rest and become an
  // ordinary number.
  run("gdal_translate -q -a_nodata none -ot Int32 -scale 0 1 1234567890 1234567891 " + file("small.tif") +
      " " + file("large.tif"));
  // How much each statistic must grow when all cells grow by kMore. The sum of nine cells grows by
  // 11,111,111,010, more than 32 bits hold, while range and deviation stay as they are.
  const struct {
    const wchar_t* keyword;
    double more;
  } statistics[] = {{L"MEAN", kMore},    {L"SUM", 9 * kMore}, {L"MINIMUM", kMore},
                    {L"MAXIMUM", kMore}, {L"RANGE", 0},       {L"STD", 0}};
  // Row 5, column 7. The 40 cells from here end at column 46 of the same row, so each window of 3
  // by 3 is complete; one cut off at an edge would have fewer than nine cells and its sum would
  // grow by less.
  const std::size_t inside = 5 * kColumns + 7;
  for (const auto& [keyword, more] : statistics) {
    std::vector<double> results[2];
    for (const bool isLarge : {false, true}) {
      const wchar_t* const input = isLarge ? L"large.tif" : L"small.tif";
      ASSERT_EQ(tool(L"MovingWindow_raster", {input, L"out.tif", 3, keyword}), S_OK) << messages;
      results[isLarge] = cellsOf("out.tif");
    }
    for (std::size_t i = inside; i < inside + 40; ++i)
      ASSERT_NEAR(results[1][i] - more, results[0][i], 1e-4) << toUtf8(keyword) << i;
  }
  ASSERT_EQ(tool(L"Slope_raster", {L"small.tif", L"small_slope.tif"}), S_OK) << messages;
  ASSERT_EQ(tool(L"Slope_raster", {L"large.tif", L"large_slope.tif"}), S_OK) << messages;
  // A slope comes from differences between neighbours, in which the added amount cancels out, so
  // the results must be equal and not just close.
  EXPECT_EQ(cellsOf("large_slope.tif"), cellsOf("small_slope.tif"));
}

// Files may not tell which of their numbers stands for nothing.
TEST_F(ZonesAndWindows, AHugeNumberCountsWhereItLies) {
  std::vector<float> cells(20 * 20, 7);
  for (const float huge : {1e20F, std::numeric_limits<float>::infinity()}) {
    cells.front() = huge;
    // The stream is a temporary that closes at the end of the statement, so the bytes are on disk
    // before the tool reads them. They are bare floats; the header below describes them and names
    // no value for missing data.
    std::ofstream(file("huge.dat"), std::ios::binary)
        .write(reinterpret_cast<const char*>(cells.data()), std::ssize(cells) * 4);
    std::ofstream(file("huge.hdr"))
        << "ENVI\nsamples = 20\nlines = 20\nbands = 1\ndata type = 4\ninterleave = bsq\n"
           "byte order = 0\nmap info = {Arbitrary, 1, 1, 0, 20, 1, 1}\n";
    ASSERT_EQ(tool(L"MovingWindow_raster", {L"huge.dat", L"out.tif", 3, L"MEAN"}), S_OK) << messages;
    const auto means = cellsOf("out.tif");
    // The huge number is in the corner, where it lies in the windows of four cells: its own, the
    // one to the right, the one below and the one between these. Those must not come out as 7, as
    // they would if it were taken for a hole; the others must.
    EXPECT_EQ(std::ranges::count(means, 7), std::ssize(means) - 4);
  }
}

// Takes a raster as zones: by its values, in both kinds of table and with numbers too large for 16
// or for signed 32 bits, then by a column of its attribute table.
TEST_F(ZonesAndWindows, TablesOfRasterZonesEqualAPlainProgram) {
  save(relief({.type = PixelF32}).get(), L"real.tif", L"TIFF");
  save(relief().get(), L"whole.tif", L"TIFF");
  // Zones of their own, from the heights of another place.
  save(relief({.xMin = 500000, .yMax = 5400000, .withHole = false}).get(), L"heights.tif", L"TIFF");
  // Four classes with gaps in their numbers. 70000 does not fit into 16 bits, so the zones need a
  // wider type.
  ASSERT_EQ(tool(L"ReplaceValues_raster",
                 {L"heights.tif", L"0 50 0;50 100 2;100 150 3;150 201 70000", L"zones.tif"}),
            S_OK)
      << messages;
  // The expected figures come from the whole numbers alone and serve for both inputs below, as
  // both rasters hold the same relief.
  const auto zones = cellsOf("zones.tif"), values = cellsOf("whole.tif");
  std::map<std::string, std::vector<double>> expected;
  for (std::size_t i = 0; i < zones.size(); ++i) {
    if (values[i] != kHole) expected[std::to_string(static_cast<int>(zones[i]))].push_back(values[i]);
  }
  // Makes sure that all four classes occur; otherwise the checks below could pass without the
  // large number.
  ASSERT_GE(expected.size(), 4u);
  for (const wchar_t* const input : {L"whole.tif", L"real.tif"}) {
    for (const wchar_t* const output : {L"city.gdb/zones", L"zones.dbf"}) {
      ASSERT_EQ(tool(L"ZoneTable_raster", {L"zones.tif", L"VALUE", input, output}), S_OK) << messages;
      expectTable(output, L"VALUE", expected);
    }
  }

  EXPECT_NE(run("ogrinfo -so -al " + file("zones.dbf")).find("VALUE: Integer"), std::string::npos);

  // Numbers of 32 bits without a sign are larger than those of the fields for whole ones.
  run("gdal_translate -q -ot UInt32 -scale 0 1 0 50000 -a_nodata none " + file("zones.tif") + " " +
      file("large.tif"));
  for (const wchar_t* const output : {L"city.gdb/large", L"large.dbf"})
    EXPECT_EQ(tool(L"ZoneTable_raster", {L"large.tif", L"VALUE", L"whole.tif", output}), S_OK) << messages;

  // Classes of real numbers are zones as well.
  ASSERT_EQ(tool(L"ReplaceValues_raster", {L"real.tif", L"0 100 1;100 1000 2", L"classes.tif", L"NODATA"}),
            S_OK)
      << messages;
  EXPECT_EQ(tool(L"ZoneTable_raster", {L"classes.tif", L"VALUE", L"real.tif", L"classes.dbf"}), S_OK)
      << messages;

  // The attribute table says that the first two are one zone, has no name for one, and knows no other. Its last
  // row is about no cells.
  std::ofstream(file("table.csv")) << "VALUE,LAND\n0,low\n2,low\n3,high\n4,\n,none\n";
  // The name, with .vat.dbf after that of the raster, is what makes this its attribute table.
  // Without detection of types, the numbers in VALUE would arrive as text.
  run("ogr2ogr -oo AUTODETECT_TYPE=YES " + file("zones.tif.vat.dbf") + " " + file("table.csv"));
  // Zones 0 and 2 share a name, so their cells are pooled before the statistics are taken; a
  // median or deviation cannot be put together from two finished rows. Zone 70000 is not in the
  // table and must not appear.
  std::map<std::string, std::vector<double>> lands{{"low", expected["0"]}, {"high", expected["3"]}};
  lands["low"].insert(lands["low"].end(), expected["2"].begin(), expected["2"].end());
  // A band and its dataset must both lead to the same attribute table. The second run writes over
  // the table of the first.
  for (const wchar_t* const input : {L"zones.tif/Band_1", L"zones.tif"}) {
    ASSERT_EQ(tool(L"ZoneTable_raster", {input, L"LAND", L"whole.tif", L"city.gdb/lands"}), S_OK) << messages;
    expectTable(L"city.gdb/lands", L"LAND", lands);
  }
  // The row left out is that of value 4, which has no name. The value missing from the table is
  // 70000. The row without a value must not be counted in either message.
  EXPECT_NE(messages.find("zones.tif: 1 row was left out for want of a value in 'LAND'."), std::string::npos)
      << messages;
  EXPECT_NE(messages.find("zones.tif: 1 value of its cells is not in its attribute table"), std::string::npos)
      << messages;
}

// 1 / 49 * 49 is less than 1.
TEST_F(ZonesAndWindows, SumsOfWholeNumbersAreWhole) {
  const auto saveCells = [&](const std::string& name, double others, double last) {
    std::ofstream grid(file("cells.asc"));
    grid << "ncols 7\nnrows 7\nxllcorner 500000\nyllcorner 5400000\ncellsize 30\n";
    for (int i = 0; i < 48; ++i) grid << others << (i % 7 == 6 ? "\n" : " ");
    // The stream is still open when gdal_translate reads the file, so it must be flushed first.
    grid << last << "\n" << std::flush;
    run("gdal_translate -q -ot Int16 -a_srs EPSG:32633 " + file("cells.asc") + " " + file(name));
  };
  // One zone of 49 cells, of which 48 are 0 and the last is 1. A sum made from the mean, 1 / 49 *
  // 49, falls just short of 1, which the exact check in expectTable finds.
  saveCells("zone.tif", 1, 1), saveCells("values.tif", 0, 1);
  std::vector<double> values(49);
  values.back() = 1;
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"zone.tif", L"VALUE", L"values.tif", L"city.gdb/sums"}), S_OK)
      << messages;
  expectTable(L"city.gdb/sums", L"VALUE", {{"1", values}});
}

TEST_F(ZonesAndWindows, FeaturesAreZonesByTheCentresOfCells) {
  save(relief().get(), L"whole.tif", L"TIFF");
  const auto values = cellsOf("whole.tif");
  ComPtr<IWorkspace> city;
  ComPtr<IFeatureClass> parks;
  ComPtr<IFeatureCursor> rows;
  create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
      ->OpenFromFile(folder.file(L"city.gdb").c_str(), 0, city.out());
  // The keys are 120345678900000001 and ...2. Doubles of that size are 16 apart, so reading KEY as
  // one would merge both zones.
  ASSERT_OK(query<IFeatureWorkspace>(city)->CreateFeatureClass(
      L"parks",
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolygon, 32633),
                  makeField(L"NAME", qiroFieldTypeString, 9), largeNumberField(L"KEY")})
          .get(),
      nullptr, nullptr, qiroFTSimple, L"Shape", L"", parks.out()));
  ASSERT_OK(parks->Insert(VARIANT_TRUE, rows.out()));
  // The later one lies over the earlier one; two of them are one zone.
  const std::map<std::string, std::string> keys{{"north", "120345678900000002"},
                                                {"south", "120345678900000001"}};
  const struct {
    const wchar_t* name;
    WKSEnvelope box;
  } boxes[] = {{L"north", {500040, 5399500, 500900, 5399990}},
               {L"south", {500100, 5398900, 501700, 5399700}},
               {L"north", {501600, 5399000, 501790, 5399100}}};
  // The zone that each cell ends up in, empty for none. A later box overwrites an earlier one, so
  // the features must be inserted in the order of the list.
  std::vector<std::string> zoneOf(values.size());
  for (const auto& [name, box] : boxes) {
    ComPtr<IFeatureBuffer> row;
    parks->CreateFeatureBuffer(row.out());
    setValue(query<IRowBuffer>(row).get(), L"NAME", name);
    setValue(query<IRowBuffer>(row).get(), L"KEY", Variant(fromUtf8(keys.at(narrow(name))).c_str()));
    row->putref_Shape(makeGeometry(Shape::envelope(box), spatialReferenceOf(32633).get()).get());
    ASSERT_OK(rows->InsertFeature(row.get(), nullptr));
    for (std::size_t i = 0; i < values.size(); ++i) {
      // The centre of the cell, half a cell in from the corner at 500000, 5400000. The first box
      // takes columns 1 to 29 and rows 0 to 16. No centre lies on the border of a box, so it does
      // not matter here that the comparisons are strict.
      const double x = 500015 + 30.0 * static_cast<double>(i % kColumns),
                   y = 5399985 - 30.0 * static_cast<double>(i / kColumns);
      if (x > box.XMin && x < box.XMax && y > box.YMin && y < box.YMax) zoneOf[i] = narrow(name);
    }
  }
  // The inserted rows must be written out before the tool reads the class.
  ASSERT_OK(rows->Flush());
  std::map<std::string, std::vector<double>> expected;
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (!zoneOf[i].empty() && values[i] != kHole) expected[zoneOf[i]].push_back(values[i]);
  }
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"city.gdb/parks", L"NAME", L"whole.tif", L"city.gdb/byname"}), S_OK)
      << messages;
  expectTable(L"city.gdb/byname", L"NAME", expected);
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"city.gdb/parks", L"KEY", L"whole.tif", L"city.gdb/bykey"}), S_OK)
      << messages;
  expectTable(L"city.gdb/bykey", L"KEY",
              {{keys.at("north"), expected["north"]}, {keys.at("south"), expected["south"]}});
  // The counterpart of the check below: the parks have a coordinate system, so the warning must
  // not appear for them.
  EXPECT_EQ(messages.find("no coordinate system"), std::string::npos) << messages;

  // The same parks in a class that names no system.
  ComPtr<IFeatureClass> loose;
  ComPtr<IFeature> park;
  ASSERT_OK(query<IFeatureWorkspace>(city)->CreateFeatureClass(
      L"loose",
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolygon, 0)}).get(),
      nullptr, nullptr, qiroFTSimple, L"Shape", L"", loose.out()));
  ASSERT_OK(loose->CreateFeature(park.out()));
  park->putref_Shape(makeGeometry(Shape::envelope(boxes[0].box)).get());
  ASSERT_OK(park->Store());
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"city.gdb/loose", L"OBJECTID", L"whole.tif", L"city.gdb/byid"}), S_OK)
      << messages;
  // Without a system the run still succeeds, but it must give a warning.
  EXPECT_NE(messages.find("no coordinate system"), std::string::npos) << messages;

  // A field that does not exist, and one that holds shapes: both runs must fail, with a message
  // that tells which is the matter.
  EXPECT_NE(tool(L"ZoneTable_raster", {L"city.gdb/parks", L"NUMBER", L"whole.tif", L"city.gdb/none"}), S_OK);
  EXPECT_NE(messages.find("NUMBER"), std::string::npos) << messages;
  EXPECT_NE(tool(L"ZoneTable_raster", {L"city.gdb/parks", L"Shape", L"whole.tif", L"city.gdb/none"}), S_OK);
  EXPECT_NE(messages.find("Shapes tell no zones apart"), std::string::npos) << messages;
}

// The island's ring has the numbers of both sides, and goes around the globe.
TEST_F(ZonesAndWindows, ZonesGoOnBehind180) {
  // In cells of 30 degrees, the coast covers one column and two rows, so 2 cells. The island goes
  // from 120 over 180 to -120, four columns and 8 cells. The north lies above all the rasters and
  // must get no row.
  std::ofstream(file("seas.json")) << R"({"type": "FeatureCollection", "features": [
    {"type": "Feature", "properties": {"NAME": "coast"}, "geometry": {"type": "Polygon", "coordinates":
      [[[0, -30], [30, -30], [30, 30], [0, 30], [0, -30]]]}},
    {"type": "Feature", "properties": {"NAME": "island"}, "geometry": {"type": "Polygon", "coordinates":
      [[[120, -30], [180, -30], [-120, -30], [-120, 30], [180, 30], [120, 30], [120, -30]]]}},
    {"type": "Feature", "properties": {"NAME": "north"}, "geometry": {"type": "Polygon", "coordinates":
      [[[-180, 60], [180, 60], [180, 90], [-180, 90], [-180, 60]]]}}]})";
  run("ogr2ogr " + file("seas.gpkg") + " " + file("seas.json"));
  run("gdal_create -outsize 12 2 -burn 5 -a_srs EPSG:4326 -a_ullr -180 30 180 -30 " + file("world.tif"));
  run("gdal_create -outsize 12 2 -burn 5 -a_srs EPSG:4326 -a_ullr 0 30 360 -30 " + file("from0.tif"));
  run("gdal_create -outsize 1 2 -burn 5 -a_srs EPSG:4326 -a_ullr -180 30 -150 -30 " + file("rim.tif"));
  // The same world, once cut at 180 and once at 0. In the first the island lies in two pieces at
  // opposite edges, in the second in one piece from 120 to 240.
  for (const wchar_t* const cells : {L"world.tif", L"from0.tif"}) {
    ASSERT_EQ(tool(L"ZoneTable_raster", {L"seas.gpkg/seas", L"NAME", cells, L"city.gdb/world"}), S_OK)
        << messages;
    expectTable(L"city.gdb/world", L"NAME", {{"coast", {5, 5}}, {"island", std::vector<double>(8, 5)}});
  }
  // Aligned to another raster, the world has a column more than it is wide.
  run("gdal_create -outsize 3 3 -burn 5 -a_srs EPSG:4326 -a_ullr 10 30 100 -60 " + file("snap.tif"));
  // The snap raster moves the borders of the columns to 10, 40, 70 and so on, which takes 13
  // columns to cover 360 degrees.
  gp.put(L"snapRaster", L"snap.tif"), gp.put(L"mask", L"seas.gpkg/seas");
  ASSERT_EQ(tool(L"MovingWindow_raster", {L"from0.tif", L"masked.tif", 1}), S_OK) << messages;
  // A window of one cell passes the 5 through, so this counts the cells that the mask lets pass.
  // The centres now lie at 25 for the coast and at 145, 175, 205 and 235 for the island, each in
  // two rows.
  EXPECT_EQ(std::ranges::count(cellsOf("masked.tif"), 5), 2 + 8);
  // Both settings would otherwise apply to the next run as well.
  gp.put(L"snapRaster", L""), gp.put(L"mask", L"");
  // The raster is just the column from -180 to -150, which the island reaches only by going on
  // past 180.
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"seas.gpkg/seas", L"NAME", L"rim.tif", L"city.gdb/rim"}), S_OK)
      << messages;
  expectTable(L"city.gdb/rim", L"NAME", {{"island", {5, 5}}});
}

// Between 22.5 and 67.5 metres lies the middle of one cell of the raster, and of two that are moved by half a cell.
TEST_F(ZonesAndWindows, ZonesAreCountedInTheCellsOfASnapRaster) {
  std::ofstream(file("strip.csv")) << "NAME,WKT\nstrip,\"POLYGON((22.5 0,22.5 30,67.5 30,67.5 0,22.5 0))\"\n";
  run("ogr2ogr -a_srs EPSG:32633 -oo GEOM_POSSIBLE_NAMES=WKT " + file("strip.shp") + " " + file("strip.csv"));
  run("gdal_create -outsize 10 10 -burn 5 -a_srs EPSG:32633 -a_ullr 0 300 300 0 " + file("value.tif"));
  run("gdal_create -outsize 10 10 -burn 5 -a_srs EPSG:32633 -a_ullr 15 300 315 0 " + file("snap.tif"));
  // Centres at 15, 45 and 75 put one cell into the strip; moved by 15 they lie at 30, 60 and 90,
  // which puts in two.
  for (const auto& [snap, cells] : {std::pair(L"", std::vector<double>(1, 5)), {L"snap.tif", {5, 5}}}) {
    gp.put(L"snapRaster", snap);
    ASSERT_EQ(tool(L"ZoneTable_raster", {L"strip.shp", L"NAME", L"value.tif", L"city.gdb/strips"}), S_OK)
        << messages;
    expectTable(L"city.gdb/strips", L"NAME", {{"strip", cells}});
  }
}

// Points on borders between cells lie in those to the right and below, also at the edge of their layer.
TEST_F(ZonesAndWindows, ZonesAtTheEdgeOfTheirLayerAreCounted) {
  std::ofstream points(file("wells.csv"));
  std::map<std::string, std::vector<double>> expected;
  points << "NAME,X,Y\n";
  for (int i = 0; i < 9; ++i) {
    // The wells stand at 60, 90 and 120 across and 90, 120 and 150 up, all multiples of 30 and so
    // on corners where four cells meet. Each has a cell of its own to the right and below.
    points << "well" << i << "," << 60 + 30 * (i % 3) << "," << 90 + 30 * (i / 3) << "\n";
    expected["well" + std::to_string(i)] = {5};
  }
  // The file must be complete before ogr2ogr reads it.
  points.close();
  run("ogr2ogr -a_srs EPSG:32633 -oo X_POSSIBLE_NAMES=X -oo Y_POSSIBLE_NAMES=Y " + file("wells.shp") + " " +
      file("wells.csv"));
  run("gdal_create -outsize 10 10 -burn 5 -a_srs EPSG:32633 -a_ullr 0 300 300 0 " + file("value.tif"));
  for (const wchar_t* const snap : {L"", L"value.tif"}) {
    gp.put(L"snapRaster", snap);
    ASSERT_EQ(tool(L"ZoneTable_raster", {L"wells.shp", L"NAME", L"value.tif", L"city.gdb/wells"}), S_OK)
        << messages;
    expectTable(L"city.gdb/wells", L"NAME", expected);
  }
  // A row of them has no height.
  run("ogr2ogr -where \"Y = '90'\" " + file("row.shp") + " " + file("wells.shp"));
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"row.shp", L"NAME", L"value.tif", L"city.gdb/row"}), S_OK)
      << messages;
  expectTable(L"city.gdb/row", L"NAME", {{"well0", {5}}, {"well1", {5}}, {"well2", {5}}});
  // The next sheet has those on its border. Where only areas touch, it has none of their cells, and takes nobody's table away.
  run("gdal_create -outsize 10 10 -burn 5 -a_srs EPSG:32633 -a_ullr 120 300 420 0 " + file("next.tif"));
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"wells.shp", L"NAME", L"next.tif", L"city.gdb/next"}), S_OK)
      << messages;
  expectTable(L"city.gdb/next", L"NAME", {{"well2", {5}}, {"well5", {5}}, {"well8", {5}}});
  // Begins at 300, where value.tif ends, so the two share a border but no cell. The run must fail,
  // and the table that an earlier run wrote under the same name must still be there.
  run("gdal_create -outsize 10 10 -burn 5 -a_srs EPSG:32633 -a_ullr 300 300 600 0 " + file("far.tif"));
  EXPECT_NE(tool(L"ZoneTable_raster", {L"value.tif", L"VALUE", L"far.tif", L"city.gdb/row"}), S_OK);
  expectTable(L"city.gdb/row", L"NAME", {{"well0", {5}}, {"well1", {5}}, {"well2", {5}}});
}

// A zone may have parts that cannot be projected into the system of the raster; the parts that can
// must still count.
TEST_F(ZonesAndWindows, ZonesMayReachBeyondTheCoordinateSystem) {
  save(relief().get(), L"whole.tif", L"TIFF");
  // A country with a province on the other side of an ocean, which no UTM zone shows together.
  std::ofstream(file("land.csv")) << "NAME,WKT\nland,\"MULTIPOLYGON(((14.5 48,14.5 49.5,15.5 49.5,15.5 48,"
                                     "14.5 48)),((-75.2 2,-75.2 3,-74 3,-74 2,-75.2 2)))\"\n";
  run("ogr2ogr -a_srs EPSG:4326 -oo GEOM_POSSIBLE_NAMES=WKT " + file("land.shp") + " " + file("land.csv"));
  std::vector<double> values = cellsOf("whole.tif");
  // The first part covers the raster completely, so all cells with a value are expected.
  std::erase(values, kHole);
  ASSERT_EQ(tool(L"ZoneTable_raster", {L"land.shp", L"NAME", L"whole.tif", L"city.gdb/lands"}), S_OK)
      << messages;
  expectTable(L"city.gdb/lands", L"NAME", {{"land", values}});
}

// What a band's element says, or what a raster is.
std::string summaryOf(const raster::CellGrid& grid, bool isWhole) {
  // Written as text, so that what was shown and what was made can be compared at once and a
  // failure prints both. std::to_string keeps six decimals, which hides the last digits of
  // rounding.
  return std::to_string(grid.columns) + "x" + std::to_string(grid.rows) + " of " +
         std::to_string(grid.cellX) + " from " + std::to_string(grid.xMin) + " " +
         std::to_string(grid.extent().YMin) + (isWhole ? " whole" : " real");
}
std::string shownBy(IUnknown* element) {
  ComPtr<IArray> bands;
  query<IDataElement>(element)->get_Children(bands.out());
  const auto band = elementAt<IDERasterBand>(bands.get(), 0);
  // Never equals a summary, so an output without a described band fails the comparison instead of
  // crashing.
  if (!band) return "nothing";
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  raster::CellGrid grid;
  VARIANT_BOOL isWhole = VARIANT_FALSE;
  std::int32_t code = 0;
  band->get_Width(&grid.columns), band->get_Height(&grid.rows);
  band->get_CellSizeX(&grid.cellX), band->get_CellSizeY(&grid.cellY);
  band->get_IsInteger(&isWhole);
  query<IDEGeoDataset>(band)->get_Extent(extent.out());
  query<IDEGeoDataset>(element)->get_SpatialReference(reference.out());
  if (reference) reference->get_FactoryCode(&code);
  // The grid is kept by its top edge, so this is worked out from the bottom: 5398410 + 53 * 30 =
  // 5400000. summaryOf goes back to the bottom by way of extent().
  grid.xMin = envelopeOf(extent.get()).XMin,
  grid.yMax = envelopeOf(extent.get()).YMin + grid.rows * grid.cellY;
  return summaryOf(grid, isWhole != VARIANT_FALSE) + " in " + std::to_string(code);
}
std::string fieldsOf(IFields* fields) {
  std::string text;
  std::int32_t count = 0;
  // Without fields the text stays empty, which differs from that of a real table.
  if (fields) fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    qiroFieldType type = qiroFieldTypeUnknown;
    fields->get_Field(i, field.out());
    field->get_Name(name.out()), field->get_Type(&type);
    text += narrow(name.view()) + ":" + std::to_string(type) + " ";
  }
  return text;
}

// Validates each function and writes down what its output promises to be, then runs it with the
// same parameters and settings and compares that with the dataset on disk.
TEST_F(ZonesAndWindows, RunsMakeWhatValidationShowed) {
  save(relief({.columns = 71, .rows = 53}).get(), L"dem.tif", L"TIFF");
  const std::wstring dem = folder.file(L"dem.tif");
  ASSERT_EQ(tool(L"Slope_raster", {L"dem.tif", L"first.tif"}), S_OK) << messages;  // loads the toolboxes
  // Can be created only after the run above has loaded the toolboxes.
  const auto toolbox = create<IGPFunctionFactory>("{A3C9E1D4-5B27-4F60-8E1A-7D2C6B90F314}"_guid);
  ASSERT_TRUE(toolbox);
  // The inputs stand in the order of the function's parameters; those after the last one given
  // here keep what get_ParameterInfo set.
  const struct {
    const wchar_t* name;
    std::vector<std::wstring> inputs;  // empty for the output
    bool isTable = false;
  } tools[] = {{L"Slope", {dem, L""}},
               {L"ReplaceValues", {dem, L"0 100 1;100 201 2", L""}},
               {L"MovingWindow", {dem, L"", L"5"}},
               {L"ZoneTable", {dem, L"VALUE", dem, L""}, true}};
  // No settings, then an extent that is no multiple of the cell size (890 / 45 is about 19.8), so
  // that both sides must round alike, then another coordinate system.
  const std::initializer_list<std::pair<const wchar_t*, const wchar_t*>> settings[] = {
      {},
      {{L"extent", L"500310 5398500 501200 5399600"}, {L"cellSize", L"45"}},
      {{L"outputCoordinateSystem", L"3857"}}};
  int number = 0;
  for (const auto& one : tools) {
    for (const auto& given : settings) {
      for (const bool inDatabase : {false, true}) {
        // Numbered through all 4 * 3 * 2 = 24 runs, so no output meets one left by another.
        const std::wstring name = L"r" + std::to_wstring(++number);
        const std::wstring output =
            folder.file(inDatabase ? L"city.gdb/" + name : name + (one.isTable ? L".dbf" : L".tif"));
        const std::string about = narrow(one.name) + " " + narrow(output);
        ComPtr<IGPFunction> function;
        ComPtr<IArray> parameters;
        ComPtr<IGPMessages> found;
        ComPtr<IGPValue> shown;
        ASSERT_OK(toolbox->GetFunction(one.name, function.out()));
        ASSERT_OK(function->get_ParameterInfo(parameters.out()));
        for (std::size_t i = 0; i < one.inputs.size(); ++i) {
          const auto parameter = elementAt<IGPParameter>(parameters.get(), static_cast<std::int32_t>(i));
          ComPtr<IGPDataType> type;
          ComPtr<IGPValue> value;
          parameter->get_DataType(type.out());
          const bool isOutput = one.inputs[i].empty();
          ASSERT_OK(
              create<IGPUtilities>(CLSID_GPUtilities)
                  ->MakeValueForType((isOutput ? output : one.inputs[i]).c_str(), type.get(), value.out()));
          query<IGPParameterEdit>(parameter)->putref_Value(value.get());
          query<IGPParameterEdit>(parameter)->put_Altered(VARIANT_TRUE);
          // The same object that Validate receives as the output; the description is read from it
          // afterwards.
          if (isOutput) shown = value;
        }
        const auto manager = environments(given);
        ASSERT_OK(function->Validate(parameters.get(), VARIANT_TRUE, manager.get(), found.out()));
        ComPtr<IFields> fields;
        if (one.isTable) query<IDETable>(shown)->get_Fields(fields.out());
        // Turned into text before the run, so that nothing Execute does to the value can change
        // what was promised.
        const std::string promised = one.isTable ? fieldsOf(fields.get()) : shownBy(shown.get());
        const auto said = create<IGPMessages>(CLSID_GPMessages);
        // The name is qualified because summaryOf in the unnamed namespace above would otherwise
        // hide the one for messages.
        ASSERT_OK(function->Execute(parameters.get(), nullptr, manager.get(), said.get()))
            << about << narrow(qiro::test::summaryOf(said.get(), 0).view());

        ComPtr<IUnknown> made;
        // Opened anew by its path, so the comparison is with what was stored and not with the
        // value in the parameter.
        ASSERT_OK(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(output.c_str(), made.out()))
            << about;
        if (one.isTable) {
          ASSERT_OK(query<IClass>(made)->get_Fields(fields.out()));
          EXPECT_EQ(fieldsOf(fields.get()), promised) << about;
          continue;
        }
        ComPtr<IRaster> cells;
        ComPtr<ISpatialReference> reference;
        std::int32_t code = 0;
        ASSERT_OK(query<IRasterDataset>(made)->CreateFullRaster(cells.out()));
        query<IGeoDataset>(made)->get_SpatialReference(reference.out());
        if (reference) reference->get_FactoryCode(&code);
        const raster::Layout layout = qiro::cellsOf(cells.get())->layout();
        // Built in the same form as in shownBy, with 0 as the code where there is no reference.
        EXPECT_EQ(summaryOf(layout.grid, isInteger(layout.type)) + " in " + std::to_string(code), promised)
            << about;
      }
    }
  }
}

}  // namespace
}  // namespace qiro::test
