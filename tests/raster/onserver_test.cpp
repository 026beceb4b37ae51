// Rasters of a geodatabase on a server, held against what GDAL reads and what raster2pgsql writes there.
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <clocale>
#include <fstream>
#include <thread>

#include "platform/carto/layerkinds.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/scriptobject.h"
#include "platform/raster/rasterutil.h"
#include "qiro/support/latebound.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/raster/probe.h"
#include "tests/support/askedtracker.h"
#include "tests/support/busyclient.h"
#include "tests/support/killedchild.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

// Holds two workspaces side by side: the server geodatabase of the base class, and a folder of
// raster files. Tests move a raster from one to the other and compare what comes out. The static
// helpers open a raster anew by its path at each call, so they see what was stored, not what an
// object in memory still knows.
class RastersOnServer : public GeodatabaseOnServer {
 protected:
  // A fatal failure in here keeps googletest from running the test body, so tests can use files
  // without checking it.
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, files.out()));
  }
  // A failure is recorded together with the path and does not end the test; the caller then gets
  // the pointer as the call left it, which is why open() tests it first.
  static ComPtr<IRasterDataset> datasetAt(const std::wstring& path) {
    ComPtr<IRasterDataset> dataset;
    EXPECT_OK(RasterUtil::OpenRasterDataset(path.c_str(), dataset.out())) << narrow(path);
    return dataset;
  }
  // Gives the four numbers of the first band as one string, with the six decimals of
  // std::to_string, so two rasters count as equal when they agree that far. A band that succeeds
  // but hands out no statistics gives "none", which the test of deleted statistics relies on.
  static std::string statisticsOf(const std::wstring& raster) {
    ComPtr<IRasterBand> band;
    ComPtr<IRasterStatistics> found;
    double minimum = 0, maximum = 0, mean = 0, deviation = 0;
    EXPECT_OK(query<IRasterBandCollection>(datasetAt(raster))->Item(0, band.out()));
    EXPECT_OK(band->get_Statistics(found.out()));
    if (!found) return "none";
    found->get_Minimum(&minimum), found->get_Maximum(&maximum), found->get_Mean(&mean);
    found->get_StandardDeviation(&deviation);
    return std::to_string(minimum) + " " + std::to_string(maximum) + " " + std::to_string(mean) + " " +
           std::to_string(deviation);
  }
  // Returns null when the dataset cannot be opened; by then datasetAt has already recorded the
  // failure.
  static ComPtr<IRaster> open(const std::wstring& path) {
    const auto dataset = datasetAt(path);
    ComPtr<IRaster> raster;
    if (dataset) {
      EXPECT_OK(dataset->CreateFullRaster(raster.out()));
    }
    return raster;
  }
  // Saves into the server workspace under a name that may also be "catalog/item". The result is
  // returned unchecked, since some tests want the call to fail and then look at the pending error.
  HRESULT save(IRaster* raster, const wchar_t* name, IRasterStorageDef* storage = nullptr) const {
    ComPtr<IRasterDataset> saved;
    return query<IRasterSaveAs>(raster)->SaveAs(name, workspace.get(), L"", storage, saved.out());
  }
  // With mode=2 GDAL takes the whole table as one raster instead of one raster for each row. The
  // quotes are for the shell, as the connection string contains spaces.
  std::string forGdal(const std::string& table) const {
    return "\"" + onServer->forGdal() + " schema=public table=" + table + " mode=2\"";
  }
  std::string file(const std::string& name) const { return (folder.path() / name).string(); }
  // Keeps the lines that must agree between a table and a file: size, origin, cell size, checksums
  // and missing values. Driver, metadata and block size differ by nature and are filtered out.
  static std::string checksums(const std::string& raster) {
    return run("gdalinfo -checksum " + raster + " | grep -E 'Checksum|NoData|^Origin|^Pixel Size|^Size is'");
  }

  // The words need only be part of the pending error. If they are not, the whole error is shown as
  // the reason of the failure.
  static ::testing::AssertionResult says(const char* words) {
    const std::string error = pendingError();
    if (error.find(words) != std::string::npos) return ::testing::AssertionSuccess();
    return ::testing::AssertionFailure() << error;
  }

  // The folder of the test as a workspace, where the tests write their TIFFs and copy rasters back
  // to.
  ComPtr<IWorkspace> files;
};

// The name is the pixel type as PostGIS spells it, and also part of the table name; the options
// make gdal_translate turn the byte raster into that type.
struct Kind {
  const char *name, *options;
};
// The scales stretch 0 to 200 over much of the range of each type: a cell of 100 becomes 0 in
// 16BSI and 32500 in 16BUI. 8BUI keeps its cells and only declares 7 as missing, and 64BF repeats
// the band three times, so several bands are covered too.
constexpr Kind kKinds[] = {{"1BB", "-scale 0 200 0 1 -co NBITS=1"},
                           {"2BUI", "-scale 0 200 0 3 -co NBITS=2"},
                           {"4BUI", "-scale 0 200 0 15 -co NBITS=4"},
                           {"8BSI", "-scale 0 200 0 255 -co PIXELTYPE=SIGNEDBYTE"},
                           {"8BUI", "-a_nodata 7"},
                           {"16BSI", "-ot Int16 -scale 0 200 -9000 9000 -a_nodata -9000"},
                           {"16BUI", "-ot UInt16 -scale 0 200 0 65000"},
                           {"32BSI", "-ot Int32 -scale 0 200 -2000000000 2000000000"},
                           {"32BUI", "-ot UInt32 -scale 0 200 0 4000000000"},
                           {"32BF", "-ot Float32 -scale 0 200 -1.5 2.5 -a_nodata nan"},
                           {"64BF", "-ot Float64 -scale 0 200 -1e300 1e300 -b 1 -b 1 -b 1"}};

// Each kind of cells goes there and back, and other programs read the same from the table as from the file.
TEST_F(RastersOnServer, AreThoseOfOtherPrograms) {
  // The source declares no missing value, so the options of each kind alone decide whether there
  // is one.
  const Relief bytes{.columns = 300, .rows = 270, .type = PixelU8, .noData = std::nullopt};
  ComPtr<IRasterDataset> made;
  ASSERT_OK(
      query<IRasterSaveAs>(relief(bytes))->SaveAs(L"relief.tif", files.get(), L"TIFF", nullptr, made.out()));
  for (const Kind& kind : kKinds) {
    SCOPED_TRACE(kind.name);
    // The letter in front is there because a plain SQL name cannot begin with a digit. The
    // capitals must survive as well: the query below looks for exactly "k1BB".
    const std::string name = std::string("k") + kind.name, source = name + ".tif";
    run("gdal_translate -q " + std::string(kind.options) + " " + file("relief.tif") + " " + file(source));
    const auto raster = open(folder.file(fromUtf8(source).c_str()));
    ASSERT_OK(save(raster.get(), fromUtf8(name).c_str()));
    EXPECT_EQ(checksums(forGdal(name)), checksums(file(source)));
    // The view has one pixel type for each band; the first is enough, as the bands of 64BF are
    // copies of one.
    EXPECT_EQ(ask("SELECT pixel_types[1] FROM gis.raster_columns WHERE r_table_name = '" + name + "'"),
              kind.name);
    // GDAL has been asked above; this reads the table back through the library itself and compares
    // the cells with those of the file.
    EXPECT_EQ(numbersOf(open(path(fromUtf8(name))).get()), numbersOf(raster.get()));
  }
}

// Cells without a value stay that, whatever stands for them, and everybody can list the rasters.
TEST_F(RastersOnServer, KnowMissingCellsByOddNumbers) {
  // One row of four cells. The 5 is declared missing further down, which leaves 1, 2 and 2.
  std::ofstream(file("few.asc")) << "ncols 4\nnrows 1\nxllcorner 0\nyllcorner 0\ncellsize 1\n1 5 2 2\n";
  // Besides smallest and largest value this compares the share of valid cells, which would change
  // if a missing cell were taken for a number or the other way round.
  const auto said = [](const std::string& raster) {
    return run("gdalinfo -stats " + raster + " | grep -oE 'Type=[A-Za-z0-9]*|STATISTICS_(MIN|MAX|VALID).*'");
  };
  // NaN equals nothing, not even itself, so a plain comparison does not find it. The other two are
  // the ends of the double range: written with 15 digits, 1.79769313486232e308 is already too
  // large and reads as infinity.
  for (const auto& [type, value] :
       {std::pair("Float32", "nan"), std::pair("Float64", "-1.7976931348623157e308"),
        std::pair("Float64", "1.7976931348623157e308")}) {
    SCOPED_TRACE(value);
    // The same file is written in each pass, hence -overwrite. The 5 becomes the missing value of
    // this pass.
    run("gdalwarp -q -overwrite -srcnodata 5 -dstnodata " + std::string(value) + " -ot " + type + " " +
        file("few.asc") + " " + file("few.tif"));
    ASSERT_OK(save(open(folder.file(L"few.tif")).get(), L"few")) << pendingError();
    // Three cells count, from 1 to 2. If the missing value were not recognised, the count would be
    // 4.
    EXPECT_EQ(ask("SELECT s.count, s.min, s.max FROM few, gis.st_summarystats(rast) s"), "3|1|2");
    // Counting a column leaves out nulls, so "1" says that the view can be read at all and that it
    // knows a missing value for the one table.
    EXPECT_EQ(ask("SELECT count(nodata_values) FROM gis.raster_columns"), "1");
    ASSERT_OK(
        query<IDataset>(datasetAt(path(L"few")))->Copy(L"back.tif", files.get(), ComPtr<IDataset>().out()));
    EXPECT_EQ(said(file("back.tif")), said(file("few.tif")));
    // Makes room for the copy of the next pass, which uses the same name.
    ASSERT_OK(query<IDataset>(datasetAt(folder.file(L"back.tif")))->Delete());
  }
}

// PostGIS has no constraint for the size of the large ones, and knows ten digits of that of the others. A raster that
// nobody can open would take the place of the old one.
TEST_F(RastersOnServer, KeepTheSizeOfTheirCells) {
  // One cell size has six digits before the point, the other is 0.0000925925..., which has no end
  // in decimals. Cut to ten digits, neither would come back as the same double.
  for (const double size : {112761.82010256781, 1 / 10800.0}) {
    SCOPED_TRACE(size);
    char corner[60];
    // 17 digits bring back the same double. Each number takes at most 24 characters, so two of
    // them with a space and the final zero fit into the 60.
    std::snprintf(corner, sizeof corner, "%.17g %.17g", 300 * size, -200 * size);
    run("gdal_create -outsize 300 200 -burn 5 -a_ullr 0 0 " + std::string(corner) + " " + file("flat.tif"));
    const auto raster = open(folder.file(L"flat.tif"));
    ASSERT_OK(save(raster.get(), L"flat")) << pendingError();
    // Compared exactly, and with the grid of the file rather than with size, since GDAL works out
    // the cell size from the corners and may round in doing so.
    EXPECT_EQ(cellsOf(open(path(L"flat")).get())->layout().grid, cellsOf(raster.get())->layout().grid);
  }
}

// German numbers have a comma, and "-1.5" would be -1.
TEST_F(RastersOnServer, KnowMissingCellsWhereNumbersHaveAComma) {
  // Saved while numbers still have a point, so that what is tested is the reading of -1.5 under
  // other settings.
  ASSERT_OK(save(relief({.type = PixelF32, .noData = -1.5}).get(), L"relief")) << pendingError();
  // Builds the German settings in the folder of the test, so they need not be installed. Where
  // that fails, the command still counts as done and setlocale below finds out.
  run("localedef -i de_DE -f UTF-8 --no-archive '" + file("de_DE.UTF-8") + "' 2>/dev/null || true");
  ::setenv("LOCPATH", folder.path().c_str(), 1);
  // LOCPATH is set just around this call, so that the C library looks into the folder. If the
  // settings are not found, the result is null and the old ones stay in force.
  const bool isGerman = std::setlocale(LC_NUMERIC, "de_DE.UTF-8") != nullptr;
  ::unsetenv("LOCPATH");
  const auto missing = cellsOf(open(path(L"relief")).get())->layout().noData;
  // The setting holds for the whole process, so it is put back before anything is checked or
  // skipped; later tests would otherwise run with a comma.
  std::setlocale(LC_NUMERIC, "C");
  EXPECT_EQ(missing, -1.5);
  // Skipped after the check, so a machine without German settings still proves that -1.5 comes
  // back with a point.
  if (!isGerman) GTEST_SKIP() << "this machine has no German settings";
}

// What raster2pgsql loads is a raster here too: listed, read by window, copied, renamed, replaced, deleted.
TEST_F(RastersOnServer, AreDatasetsLikeOthers) {
  ComPtr<IRasterDataset> made;
  const auto heights = relief({.columns = 300, .rows = 270});
  ASSERT_OK(query<IRasterSaveAs>(heights)->SaveAs(L"relief.tif", files.get(), L"TIFF", nullptr, made.out()));
  // Tiles of 64 by 50 do not divide 300 by 270 evenly: there are 5 across and 6 down, the last
  // ones 44 wide and 20 high. The inner redirection keeps messages out of the SQL file.
  run("(raster2pgsql -s 32633 -t 64x50 -C -I -Y " + file("relief.tif") + " public.theirs 2>/dev/null) > " +
      file("load.sql"));
  // Without the three characters of GDAL's "PG:" prefix the rest is a connection string that psql
  // understands. ON_ERROR_STOP lets psql fail at the first bad statement instead of loading half
  // of the raster.
  run("psql \"" + onServer->forGdal().substr(3) + "\" -qX -v ON_ERROR_STOP=1 -f " + file("load.sql") + " >" +
      file("log"));
  const auto theirs = open(path(L"theirs"));
  ASSERT_TRUE(theirs);
  EXPECT_EQ(numbersOf(theirs.get()), numbersOf(heights.get()));
  const auto cells = cellsOf(theirs.get());
  // The window covers columns 62 to 65 and rows 48 to 50, so it crosses the tile edges at column
  // 64 and row 50. Its twelve cells come from four tiles and must be put together in the right
  // places.
  std::int16_t some[12] = {}, same[12] = {};
  cells->read(0, {62, 48, 4, 3}, some);
  cellsOf(heights.get())->read(0, {62, 48, 4, 3}, same);
  EXPECT_TRUE(std::ranges::equal(some, same));

  // Metadata is set on the file before the copy, to see that it travels to the server with the
  // raster.
  ASSERT_OK(query<IMetadataAccess>(made)->put_Metadata(L"<metadata/>"));
  ASSERT_OK(query<IDataset>(made)->Copy(L"ours", workspace.get(), ComPtr<IDataset>().out()));
  BString document;
  ComPtr<IRasterDataset> ours;
  // Opened again by its path, so that the metadata is read from the server.
  ASSERT_OK(RasterUtil::OpenRasterDataset(path(L"ours").c_str(), ours.out()));
  ASSERT_OK(query<IMetadataAccess>(ours)->get_Metadata(document.out()));
  EXPECT_STREQ(document.c_str(), L"<metadata/>");
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  std::string listed;
  ASSERT_OK(workspace->get_DatasetNames(qiroDTRasterDataset, names.out()));
  // Ends when the names run out or one cannot be read. What stands before the last dot is cut off,
  // which leaves ".ours" and ".theirs".
  for (BString text; names->Next(name.out()) == S_OK && SUCCEEDED(name->get_Name(text.out()));)
    listed += narrow(text.view().substr(text.view().rfind(L'.'))) + " ";
  EXPECT_EQ(listed, ".ours .theirs ");

  // A view shows the new raster, and nothing is left of the old one.
  EXPECT_EQ(ask("CREATE VIEW seen AS SELECT gis.st_width(rast) AS wide FROM ours"), "");
  // PostgreSQL ties a view to the table itself and not to its name, and refuses to drop a table
  // that a view uses. The replacement has to get the new cells to the view all the same.
  ASSERT_OK(save(relief({.columns = 10}).get(), L"ours"));
  // The view has a row for each tile; a single "10" means that the new raster is one tile and that
  // no old tile is left.
  EXPECT_EQ(ask("SELECT wide FROM seen"), "10");
  // These are ours and theirs. The view does not count, as its column is a number and no raster.
  EXPECT_EQ(ask("SELECT count(*) FROM gis.raster_columns"), "2");
  ComPtr<IRasterDataset> dataset;
  ASSERT_OK(RasterUtil::OpenRasterDataset(path(L"theirs").c_str(), dataset.out()));
  ASSERT_OK(query<IDataset>(dataset)->Copy(L"back.tif", files.get(), ComPtr<IDataset>().out()));
  EXPECT_EQ(checksums(file("back.tif")), checksums(file("relief.tif")));
  // The same object is used after its renaming: Delete below must hit the table under its new
  // name.
  ASSERT_OK(query<IDataset>(dataset)->Rename(L"hills"));
  EXPECT_EQ(numbersOf(open(path(L"hills")).get()).size(), 300u * 270);
  ASSERT_OK(query<IDataset>(dataset)->Delete());
  EXPECT_EQ(ask("SELECT count(*) FROM gis.raster_columns"), "1");
}

// Colours, names, statistics and the attribute table have no place in tiles, and are there all the same: as they
// were, after other things have changed, and in the file that they come back to.
TEST_F(RastersOnServer, KeepWhatLiesBesideTheirCells) {
  // The grid holds nothing but numbers; description, colours and category names are added by the
  // VRT that refers to it.
  std::ofstream(file("classes.asc"))
      << "ncols 4\nnrows 2\nxllcorner 0\nyllcorner 0\ncellsize 1\n1 2 2 3\n3 3 1 1\n";
  std::ofstream(file("classes.vrt"))
      << "<VRTDataset rasterXSize='4' rasterYSize='2'><GeoTransform>0,1,0,2,0,-1</GeoTransform><VRTRasterBand "
         "dataType='Byte' band='1'><Description>Use</Description><ColorInterp>Palette</ColorInterp><ColorTable>"
         "<Entry c1='0' c2='0' c3='0' c4='255'/><Entry c1='10' c2='200' c3='30' c4='255'/><Entry c1='255' c2='0' "
         "c3='0' c4='255'/><Entry c1='0' c2='0' c3='255' c4='255'/></ColorTable><CategoryNames><Category/>"
         "<Category>Wood</Category><Category>Town</Category><Category>Lake</Category></CategoryNames>"
         "<SimpleSource><SourceFilename relativeToVRT='1'>classes.asc</SourceFilename></SimpleSource>"
         "</VRTRasterBand></VRTDataset>";
  // Turns the VRT into a real file that carries its colours and names.
  run("gdal_translate -q " + file("classes.vrt") + " " + file("classes.tif"));
  // Run for what it leaves behind: with -stats GDAL stores the statistics beside the file, where
  // the copy has to find them.
  run("gdalinfo -stats " + file("classes.tif"));
  // The attribute table of a raster file is a dBASE table named after it. This one has a single
  // row, for the value 2, which occurs twice in the grid.
  run("ogr2ogr -f 'ESRI Shapefile' " + file("classes.tif.vat.dbf") +
      " '{\"type\":\"Feature\",\"geometry\":null,\"properties\":{\"VALUE\":2,\"COUNT\":2,\"OWNER\":\"Ada\"}}'");
  // Leaves out what depends on how a raster is stored, such as files, driver and block size, so
  // that what remains must be equal to the letter.
  const auto said = [&](const std::string& name) {
    return run(
        "gdalinfo -stats " + file(name) +
        " | grep -vE '^(Files|      |  Min=|    STATISTICS_VALID|Driver|Image Structure|  INTERLEAVE)' | "
        "sed 's/Block=[^ ]*//'");
  };
  // Reads OWNER from the first row of the attribute table. A raster without one gives "no table",
  // so a lost table shows up as a readable difference and not as a crash.
  const auto owner = [](const std::wstring& raster) {
    ComPtr<ITable> table;
    ComPtr<IRow> row;
    Variant name;
    std::int32_t field = -1;
    ComPtr<IRasterBand> band;
    EXPECT_OK(query<IRasterBandCollection>(datasetAt(raster))->Item(0, band.out()));
    EXPECT_OK(band->get_AttributeTable(table.out()));
    if (!table) return std::string("no table");
    ComPtr<ICursor> rows;
    EXPECT_OK(table->FindField(L"OWNER", &field));
    EXPECT_OK(table->Search(nullptr, VARIANT_FALSE, rows.out()));
    EXPECT_OK(rows->NextRow(row.out()));
    EXPECT_OK(query<IRowBuffer>(row)->get_Value(field, name.out()));
    return toUtf8(name.text().view());
  };
  // Made sure of before the copy: if the file itself had no table, the comparisons further down
  // would mean nothing.
  ASSERT_EQ(owner(folder.file(L"classes.tif")), "Ada");
  ASSERT_OK(query<IDataset>(datasetAt(folder.file(L"classes.tif")))
                ->Copy(L"classes", workspace.get(), ComPtr<IDataset>().out()));
  EXPECT_EQ(owner(path(L"classes")), "Ada");
  EXPECT_EQ(statisticsOf(path(L"classes")), statisticsOf(folder.file(L"classes.tif")));

  const auto dataset = datasetAt(path(L"classes"));
  // Statistics change and the name changes, while the attribute table and the colours are left
  // alone; the checks after the copy show that neither step has cost them anything.
  ASSERT_OK(query<IRasterDatasetEdit>(dataset)->DeleteStatistics());
  // statisticsOf opens the raster anew, so this proves that the statistics are gone from the
  // server.
  EXPECT_EQ(statisticsOf(path(L"classes")), "none");
  ASSERT_OK(query<IRasterDatasetEdit>(dataset)->ComputeStatistics(VARIANT_FALSE));
  ASSERT_OK(query<IDataset>(dataset)->Rename(L"uses"));
  ASSERT_OK(
      query<IDataset>(datasetAt(path(L"uses")))->Copy(L"back.tif", files.get(), ComPtr<IDataset>().out()));
  EXPECT_EQ(owner(folder.file(L"back.tif")), "Ada");
  // These were computed by the library after the deletion, those of the file by GDAL; both must
  // arrive at the same numbers.
  EXPECT_EQ(statisticsOf(path(L"uses")), statisticsOf(folder.file(L"classes.tif")));
  EXPECT_EQ(said("back.tif"), said("classes.tif"));
  ASSERT_OK(query<IDataset>(datasetAt(path(L"uses")))->Delete());
  // Whatever was kept for the raster outside its tiles must go with it, and leave no row in the
  // catalog.
  EXPECT_EQ(ask("SELECT count(*) FROM qiro_catalog.objects"), "0");
}

// Pyramids are overviews to other programs, wherever the raster goes; they are no datasets of their own.
TEST_F(RastersOnServer, HavePyramids) {
  ASSERT_OK(save(relief({.columns = 1100, .rows = 700}).get(), L"heights"));
  // grep fails when it finds nothing, which is a valid answer for a raster without pyramids; "||
  // true" turns that into an empty string.
  const auto overviews = [&](const std::string& name) {
    return run("gdalinfo " + forGdal(name) + " | grep -o 'Overviews: .*' || true");
  };
  const auto pyramid = query<IRasterPyramid>(datasetAt(path(L"heights")));
  // Starts as true, so that a call that forgets to write its answer does not pass for "no".
  VARIANT_BOOL present = VARIANT_TRUE;
  ASSERT_OK(pyramid->get_IsPresent(&present));
  EXPECT_FALSE(present);
  // Building a second time must replace the levels, neither failing nor adding them twice.
  for (int times = 0; times < 2; ++times)
    ASSERT_OK(pyramid->Build(-1, RSP_NearestNeighbor, qiroCompressionNone, 0, VARIANT_FALSE, nullptr));
  ASSERT_OK(pyramid->get_IsPresent(&present));
  EXPECT_TRUE(present);
  // Each level halves the one before and rounds up: 1100 by 700 gives 550 by 350, then 275 by 175,
  // then 138 by 88.
  EXPECT_EQ(overviews("heights"), "Overviews: 550x350, 275x175, 138x88\n");
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  ASSERT_OK(workspace->get_DatasetNames(qiroDTAny, names.out()));
  // The levels are tables with raster columns too, yet even a list of every kind of dataset has
  // just the one name.
  EXPECT_EQ(names->Next(name.out()), S_OK);
  EXPECT_EQ(names->Next(name.out()), S_FALSE);

  // The tables of the levels refer to their raster by name, so a rename has to bring them along or
  // GDAL no longer finds them.
  ASSERT_OK(query<IDataset>(datasetAt(path(L"heights")))->Rename(L"hills"));
  EXPECT_EQ(overviews("hills"), "Overviews: 550x350, 275x175, 138x88\n");
  ASSERT_OK(
      query<IDataset>(datasetAt(path(L"hills")))->Copy(L"copy", workspace.get(), ComPtr<IDataset>().out()));
  EXPECT_EQ(overviews("copy"), "Overviews: 550x350, 275x175, 138x88\n");
  // The new raster has no pyramids. Were the old levels left in place, other programs would show
  // the old picture when zoomed out.
  ASSERT_OK(save(relief({.columns = 10}).get(), L"copy"));
  EXPECT_EQ(overviews("copy"), "");
  ASSERT_OK(query<IDataset>(datasetAt(path(L"hills")))->Delete());
  // Level tables would be counted here as well, so "1" means that those of hills went with it.
  EXPECT_EQ(ask("SELECT count(*) FROM gis.raster_columns"), "1");
}

// Opening a raster must not touch the tables of another one, or a single long replacement would
// hold up everybody who opens anything.
TEST_F(RastersOnServer, AreOpenedWhileOthersAreReplaced) {
  for (const wchar_t* const name : {L"heights", L"hills"}) {
    ASSERT_OK(save(relief({.columns = 600, .rows = 600}).get(), name));
    ASSERT_OK(query<IRasterPyramid>(datasetAt(path(name)))
                  ->Build(-1, RSP_NearestNeighbor, qiroCompressionNone, 0, VARIANT_FALSE, nullptr));
  }
  // LOCK TABLE without a mode takes the strongest lock, for which even a SELECT has to wait, and
  // the open transaction keeps it. The locked table is the first pyramid level of hills.
  const BusyClient other(*onServer, "BEGIN; LOCK TABLE o_2_hills");
  EXPECT_TRUE(open(path(L"heights")).get() != nullptr) << pendingError();
}

// The rows of a raster catalog have tables of their own, which no list shows and which go with them.
TEST_F(RastersOnServer, LieInCatalogs) {
  const auto tables = [&] { return ask("SELECT count(*) FROM gis.raster_columns"); };
  // The number of cells tells the rasters apart. The default relief has 60 by 40 cells, which
  // makes 2400; with 10 columns it is 400. A row that cannot be opened gives 0.
  const auto size = [](IRasterCatalog* catalog, std::int32_t row) {
    ComPtr<IRasterDataset> item;
    ComPtr<IRaster> raster;
    EXPECT_OK(openCatalogItem(catalog, row, item.out()));
    if (item) {
      EXPECT_OK(item->CreateFullRaster(raster.out()));
    }
    return raster ? numbersOf(raster.get()).size() : 0;
  };
  const auto sheets = makeCatalog(workspace.get(), L"sheets");
  ASSERT_TRUE(sheets);
  ASSERT_OK(save(relief().get(), L"sheets/north"));
  ASSERT_OK(save(relief({.columns = 10}).get(), L"sheets/south"));
  EXPECT_EQ(size(sheets.get(), 1), 2400u);
  EXPECT_EQ(numbersOf(open(path(L"sheets/north")).get()), numbersOf(relief().get()));
  EXPECT_EQ(tables(), "2");
  // Replacing an item keeps its row: row 1 now has 20 by 40 cells, and the table of the old raster
  // is gone, as the count stays at 2.
  ASSERT_OK(save(relief({.columns = 20}).get(), L"sheets/north"));
  EXPECT_EQ(size(sheets.get(), 1), 800u);
  EXPECT_EQ(tables(), "2");
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  ASSERT_OK(workspace->get_DatasetNames(qiroDTAny, names.out()));
  ASSERT_OK(names->Next(name.out()));
  EXPECT_TRUE(query<IRasterCatalogName>(name));
  EXPECT_EQ(names->Next(name.out()), S_FALSE);

  // To a file and back, with all rasters.
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                ->Create(folder.path().wstring().c_str(), L"town", nullptr, 0, nullptr));
  ComPtr<IWorkspace> town;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                ->OpenFromFile(folder.file(L"town.gdb").c_str(), 0, town.out()));
  ComPtr<IDataset> copy, back;
  // In the copy row 2 is still the southern sheet with its 400 cells, so the rows keep their order
  // and their numbers.
  ASSERT_OK(query<IDataset>(sheets)->Copy(L"sheets", town.get(), copy.out())) << pendingError();
  EXPECT_EQ(size(query<IRasterCatalog>(copy).get(), 2), 400u);
  // The way back makes two new tables on the server, 2 + 2 = 4.
  ASSERT_OK(copy->Copy(L"again", workspace.get(), back.out())) << pendingError();
  EXPECT_EQ(size(query<IRasterCatalog>(back).get(), 1), 800u);
  EXPECT_EQ(tables(), "4");
  // A copy within the server must have rasters of its own, not refer to those of sheets; deleting
  // one catalog would otherwise empty the other. Hence 6.
  ASSERT_OK(query<IDataset>(sheets)->Copy(L"third", workspace.get(), ComPtr<IDataset>().out()))
      << pendingError();
  EXPECT_EQ(tables(), "6");

  // Counted after Compact, so what is held here is the effect of both steps: the two tables of the
  // emptied catalog are gone, 6 - 2 = 4.
  ASSERT_OK(query<ITable>(back)->DeleteSearchedRows(nullptr));
  ASSERT_OK(query<IDatabaseCompact>(workspace)->Compact());
  EXPECT_EQ(tables(), "4");
  // Takes its own two tables along; those that remain belong to the third catalog.
  ASSERT_OK(query<IDataset>(sheets)->Delete());
  EXPECT_EQ(tables(), "2");
}

// A catalog that another one replaces takes its rasters along.
TEST_F(RastersOnServer, GoWithTheirReplacedCatalog) {
  ASSERT_TRUE(makeCatalog(workspace.get(), L"sheets"));
  ASSERT_OK(save(relief().get(), L"sheets/north"));
  ASSERT_OK(save(relief({.columns = 10}).get(), L"sheets/south"));
  ASSERT_EQ(ask("CREATE SCHEMA archive"), "");
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  Variant result;
  gp.put(L"overwriteOutput", true);
  // Each name comes twice: the first call makes the catalog, the second replaces it. Two rasters
  // of sheets and two of copy make 4, those in archive make 6, and a second call must not raise
  // the number.
  for (const wchar_t* const name : {L"copy", L"copy", L"archive.copy", L"archive.copy"}) {
    const HRESULT hr =
        gp.call(L"CopyRasterCatalogItems_management", {path(L"sheets").c_str(), path(name).c_str()}, result);
    // Overwrites result with the messages, which is why the outcome of the tool was put aside
    // before.
    gp.call(L"GetMessages", {}, result);
    ASSERT_EQ(hr, S_OK) << toUtf8(result.text().view());
    EXPECT_EQ(ask("SELECT count(*) FROM gis.raster_columns"), name[0] == L'c' ? "4" : "6");
  }
  EXPECT_EQ(ask("SELECT count(*) FROM archive.copy"), "2");
}

// Whoever gives up in the middle leaves the old raster with all that belongs to it, and nothing else.
TEST_F(RastersOnServer, ComeBackWhenTheirReplacementIsUndone) {
  ASSERT_OK(save(relief({.columns = 600, .rows = 400}).get(), L"heights"));
  ASSERT_OK(query<IRasterDatasetEdit>(datasetAt(path(L"heights")))->ComputeStatistics(VARIANT_FALSE));
  // Opens the raster by its path at each call, since the table behind it is replaced in between.
  const auto build = [&] {
    return query<IRasterPyramid>(datasetAt(path(L"heights")))
        ->Build(-1, RSP_NearestNeighbor, qiroCompressionNone, 0, VARIANT_FALSE, nullptr);
  };
  ASSERT_OK(build());
  // Everything that could betray a leftover or a loss, in one string: statistics, checksums and
  // overviews as GDAL sees them, and the names of all tables in public, where a half-written one
  // would turn up.
  const auto state = [&] {
    return statisticsOf(path(L"heights")) + run("gdalinfo -checksum " + forGdal("heights")) +
           ask("SELECT string_agg(relname, ' ' ORDER BY relname) FROM pg_class WHERE relkind = 'r' AND relnamespace = "
               "'public'::regnamespace");
  };
  const std::string before = state();
  // Makes sure that the string really speaks of pyramids; without them the comparisons below would
  // prove less than they seem to.
  EXPECT_NE(before.find("Overviews: 300x200"), std::string::npos) << before;
  {
    // Lets the work go on for the first two questions and stops it at the third, when the
    // replacement is under way. The block ends the tracker's time, so it does not disturb the
    // builds that follow.
    const auto cancel = make<AskedTracker>([](int time) { return time <= 2; });
    const RunningTracker running(cancel.get());
    EXPECT_EQ(save(relief({.columns = 1000, .rows = 1000}).get(), L"heights"), E_ABORT);
  }
  EXPECT_EQ(state(), before);
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  // Here both the save and the new pyramids succeed first, and the transaction has to take back
  // the two together.
  ASSERT_OK(save(relief({.columns = 700, .rows = 10}).get(), L"heights"));
  ASSERT_OK(build());
  ASSERT_OK(transaction->AbortTransaction());
  EXPECT_EQ(state(), before);
}

// Whoever comes second replaces what the first has made, or is told that he cannot; either raster is whole.
TEST_F(RastersOnServer, TakeTurnsWhenSeveralSaveOne) {
  const auto small = relief({.columns = 300}), large = relief({.columns = 400});
  ASSERT_OK(save(small.get(), L"heights"));
  // Counted by two threads at once, therefore atomic.
  std::atomic<int> failures = 0;
  // Each thread makes a raster of its own and shares just the workspace and the name of the
  // output.
  const auto saveOften = [&](std::int32_t columns) {
    const auto raster = relief({.columns = columns});
    for (int times = 0; times < 5; ++times)
      if (FAILED(save(raster.get(), L"heights")))
        ++failures, std::fprintf(stderr, "refused: %s\n", pendingError().c_str());
  };
  std::thread other(saveOften, 300);
  saveOften(400);
  other.join();
  // Stricter than being told: with five saves on each side, waiting for one's turn must be enough
  // for all ten.
  EXPECT_EQ(failures, 0);
  const std::vector<double> now = numbersOf(open(path(L"heights")).get());
  // A mixture of tiles would equal neither: one raster has 300 by 40 cells, the other 400 by 40.
  EXPECT_TRUE(now == numbersOf(small.get()) || now == numbersOf(large.get()));
  EXPECT_EQ(ask("SELECT count(*) FROM gis.raster_columns"), "1");
}

// None of two processes holds what the other waits for: both would give up in the end, and say so.
TEST_F(RastersOnServer, AreReplacedByProcessesInTurn) {
  ComPtr<IRasterDataset> made;
  ASSERT_OK(query<IRasterSaveAs>(relief())->SaveAs(L"relief.tif", files.get(), L"TIFF", nullptr, made.out()));
  ASSERT_OK(save(relief().get(), L"heights"));
  // Everything that hangs on the connection is let go before the fork. A child would inherit the
  // same socket, and two processes talking over it would garble each other's answers.
  made.reset();
  closeWorkspace();
  // Makes its geoprocessor itself, so each process gets one of its own after the fork. The number
  // of failures, 0 to 4, also serves as exit code.
  const auto replaceOften = [&] {
    LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
    Variant result;
    int failures = 0;
    gp.put(L"overwriteOutput", true);
    for (int times = 0; times < 4; ++times)
      failures += FAILED(gp.call(L"CopyRaster_management",
                                 {folder.file(L"relief.tif").c_str(), path(L"heights").c_str()}, result));
    return failures;
  };
  std::vector<pid_t> others;
  for (int count = 0; count < 3; ++count) {
    others.push_back(::fork());
    // _exit leaves out the rest of the test, its teardown and the exit handlers, which are the
    // business of the parent.
    if (others.back() == 0) ::_exit(replaceOften());
  }
  // The parent takes part as the fourth process, which makes 16 replacements of one raster.
  EXPECT_EQ(replaceOften(), 0);
  for (const pid_t other : others) {
    // Starts at -1, so that a failed wait does not look like a good end. 0 means that the child
    // ended by itself and counted no failure.
    int status = -1;
    ::waitpid(other, &status, 0);
    EXPECT_EQ(status, 0);
  }
  EXPECT_EQ(ask("SELECT count(*) FROM gis.raster_columns"), "1");
}

// Several processes find what a dead run has left. One of them ends it: they had locked each other out.
TEST_F(RastersOnServer, OfDeadRunsAreTidiedUpInTurn) {
  const std::vector<std::wstring> names = {L"heights", L"hills", L"valleys", L"woods"};
  for (const std::wstring& name : names) ASSERT_OK(save(relief().get(), name.c_str()));
  // As above, no connection may be open when processes are forked.
  closeWorkspace();
  // The child replaces four rasters within a run that it does not finish. The run is returned,
  // because its destructor would otherwise end it in good order when the function is left.
  KilledChild([&] {
    openWorkspace();
    auto run = std::make_unique<ReplacedOutputs>(true);
    for (const std::wstring& name : names) EXPECT_OK(save(relief({.columns = 7}).get(), name.c_str()));
    return run;
  });
  std::vector<pid_t> others;
  // Eight processes open the workspace at about the same time; opening it is all they do, so the
  // tidying has to happen there.
  for (int count = 0; count < 8; ++count) {
    others.push_back(::fork());
    if (others.back() == 0) {
      openWorkspace();
      ::_exit(HasFailure());
    }
  }
  for (const pid_t other : others) ::waitpid(other, nullptr, 0);
  // The old rasters that the dead run had put aside are no longer listed as such.
  EXPECT_EQ(ask("SELECT count(*) FROM qiro_catalog.objects WHERE kind = 'aside'"), "0");
  // PostgreSQL ends a deadlock by breaking off one of the transactions, which could pass unnoticed
  // if another process finished the work. Its own counter gives it away.
  EXPECT_EQ(ask("SELECT deadlocks FROM pg_stat_database WHERE datname = current_database()"), "0");
}

// Tools take rasters from the server and put them there, also in place of others; where a database cannot keep
// them, their validation says so.
TEST_F(RastersOnServer, ToolsWorkWithThem) {
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  std::string told;
  // Keeps the outcome before GetMessages overwrites the result, and leaves the messages in told
  // for whichever check fails next.
  const auto slope = [&](const std::wstring& from, const std::wstring& to) {
    Variant result;
    const HRESULT hr = gp.call(L"Slope_raster", {Variant(from.c_str()), Variant(to.c_str())}, result);
    gp.call(L"GetMessages", {}, result);
    told = toUtf8(result.text().view());
    return hr;
  };
  gp.put(L"overwriteOutput", true);
  ASSERT_OK(save(relief({.columns = 300, .rows = 270}).get(), L"heights"));
  // The same tool writing to a file sets the standard for what it writes to the server.
  ASSERT_EQ(slope(path(L"heights"), folder.file(L"wanted.tif")), S_OK) << told;
  // The first run makes the table, the second replaces it. The comment given in between belongs to
  // the user and must outlast the replacement.
  for (int run = 0; run < 2; ++run) {
    ASSERT_EQ(slope(path(L"heights"), path(L"steep")), S_OK) << told;
    if (run == 0) ask("COMMENT ON TABLE steep IS 'for the forest office'");
  }
  // The table comment may go on with a part that begins with "qiro: " on a new line; what stands
  // before it is the user's text.
  EXPECT_EQ(ask("SELECT split_part(obj_description('steep'::regclass), E'\nqiro: ', 1)"),
            "for the forest office");
  EXPECT_EQ(numbersOf(open(path(L"steep")).get()), numbersOf(open(folder.file(L"wanted.tif")).get()));
  // The output of the tool has a pyramid level, o_2_steep, while heights, which was saved
  // directly, has none. Nothing is left of the first steep.
  EXPECT_EQ(ask("SELECT string_agg(r_table_name, ' ' ORDER BY r_table_name) FROM gis.raster_columns"),
            "heights o_2_steep steep");

  // Across the ends of its map a raster has the cells of both sides.
  const Relief world{.columns = 360, .rows = 20, .code = 4326, .cell = 1, .xMin = -180, .yMax = 20};
  Variant copied;
  ASSERT_OK(save(relief(world).get(), L"world"));
  ASSERT_EQ(
      gp.call(L"CopyRaster_management", {path(L"world").c_str(), folder.file(L"world.tif").c_str()}, copied),
      S_OK);
  // From 170 to 190 degrees the extent passes the edge at 180: ten columns come from the right end
  // of the raster and ten from the left, with 20 rows, which makes 400 cells.
  gp.put(L"extent", L"170 0 190 20");
  ASSERT_EQ(slope(folder.file(L"world.tif"), folder.file(L"wanted.tif")), S_OK) << told;
  ASSERT_EQ(slope(path(L"world"), folder.file(L"found.tif")), S_OK) << told;
  const auto across = numbersOf(open(folder.file(L"found.tif")).get());
  EXPECT_EQ(across.size(), 400u);
  EXPECT_EQ(across, numbersOf(open(folder.file(L"wanted.tif")).get()));
  // The extent stays with the geoprocessor until it is changed, so it is cleared before the next
  // tool runs.
  gp.put(L"extent", L"");

  run("ogr2ogr -f GPKG " + file("other.gpkg") + " '{\"type\":\"Point\",\"coordinates\":[1,2]}'");
  // A GeoPackage made for points is no place for this output. The message must name it, and
  // "Running" must be missing from the messages, which shows that the tool was turned down before
  // it started.
  EXPECT_TRUE(FAILED(slope(path(L"heights"), folder.file(L"other.gpkg") + L"/steep")));
  EXPECT_NE(told.find("other.gpkg"), std::string::npos) << told;
  EXPECT_EQ(told.find("Running"), std::string::npos) << told;
}

// They lie in the schema that their path names, or in the user's own, and those of others stay. Inputs alone are also
// found in other schemas, as tables are.
TEST_F(RastersOnServer, LieWhereTheirPathsSay) {
  ASSERT_OK(save(relief({.columns = 30}).get(), L"plan"));
  ASSERT_OK(save(relief({.columns = 20}).get(), L"twin"));
  // The path of an empty name is that of the database with a separator at its end, which is cut
  // off below for the workspace setting.
  const std::wstring database = path(L"");
  closeWorkspace();
  // With PostgreSQL's usual search path the schema named like the user comes before public, so
  // from here on an output without a schema belongs there.
  ASSERT_EQ(ask("CREATE SCHEMA archive; CREATE SCHEMA qiro"), "");  // named like the user
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  Variant result;
  gp.put(L"overwriteOutput", true);
  gp.put(L"workspace", database.substr(0, database.size() - 1).c_str());
  // Lists each raster with its number of columns, worked out from its right edge: 900 beyond a
  // multiple of 500000, at 30 to a cell, makes 30. The number tells which source a raster was made
  // from.
  const auto rasters = [&] {
    return ask(
        "SELECT string_agg(r_table_schema || '.' || r_table_name || ' ' || gis.st_xmax(extent)::int % 500000 / 30, "
        "', ' ORDER BY 1) FROM (SELECT * FROM gis.raster_columns ORDER BY r_table_schema, r_table_name) r");
  };
  ASSERT_EQ(rasters(), "public.plan 30, public.twin 20");
  const auto run = [&](const wchar_t* tool, std::vector<Variant> values) {
    const HRESULT hr = gp.call(tool, std::move(values), result);
    gp.call(L"GetMessages", {}, result);
    return hr;
  };
  // The first pass makes the outputs, the second has to replace those in archive and arrive at the
  // same list.
  for (int times = 0; times < 2; ++times) {
    ASSERT_EQ(run(L"CopyRaster_management", {L"plan", L"archive.twin"}), S_OK)
        << toUtf8(result.text().view());
    ASSERT_EQ(run(L"Slope_raster", {L"twin", L"archive.steep"}), S_OK) << toUtf8(result.text().view());
    // The output has no schema and goes to qiro.plan with 20 columns, although public has a plan;
    // that one must keep its 30.
    ASSERT_EQ(run(L"CopyRaster_management", {L"public.twin", L"plan"}), S_OK) << toUtf8(result.text().view());
    ASSERT_EQ(run(L"Slope_raster", {L"public.plan", L"twin"}), S_OK) << toUtf8(result.text().view());
    EXPECT_EQ(
        rasters(),
        "archive.steep 20, archive.twin 30, public.plan 30, public.twin 20, qiro.plan 20, qiro.twin 30");
    // With these two gone, plan and twin as inputs mean those in public again. Otherwise the
    // second pass would find the swapped ones and archive.twin would have 20 columns.
    ASSERT_EQ(ask("DROP TABLE qiro.plan, qiro.twin"), "");
  }
}

// Pyramids that a user may not see, of rasters in a schema that he may not enter, are nothing to his lists.
TEST_F(RastersOnServer, LeaveTheListsOfOthersWhole) {
  // Roles belong to the whole server and not to one database, so the name is derived from that of
  // the test's own.
  const std::string user = onServer->name() + "_reader";
  ASSERT_OK(save(relief({.columns = 1100, .rows = 700}).get(), L"heights"));
  ASSERT_OK(query<IRasterPyramid>(datasetAt(path(L"heights")))
                ->Build(1, RSP_NearestNeighbor, qiroCompressionNone, 0, VARIANT_FALSE, nullptr));
  ASSERT_OK(save(relief().get(), L"plan"));
  // Moving the raster leaves the constraint of its overview behind, as that names the schema in a
  // text; it is rewritten to say closed. The new user may read the tables in public, o_2_heights
  // among them, but has no right to enter closed.
  ASSERT_EQ(
      ask("CREATE SCHEMA closed; ALTER TABLE heights SET SCHEMA closed; DO $$ BEGIN EXECUTE (SELECT 'ALTER TABLE "
          "o_2_heights DROP CONSTRAINT enforce_overview_rast, ADD CONSTRAINT enforce_overview_rast ' || "
          "replace(pg_get_constraintdef(oid), '''public''', '''closed''') FROM pg_constraint WHERE conname = "
          "'enforce_overview_rast'); END $$; CREATE ROLE " +
          user + " LOGIN PASSWORD 'secret'; GRANT SELECT ON ALL TABLES IN SCHEMA public TO " + user),
      "");
  const auto connection = onServer->connection();
  connection->SetProperty(L"USER", Variant(fromUtf8(user).c_str()));
  connection->SetProperty(L"PASSWORD", Variant(L"secret"));
  std::string listed;
  {
    // Lives in a block of its own, so that the connection of the reader is released before the
    // role is dropped.
    ComPtr<IWorkspace> opened;
    ComPtr<IEnumDatasetName> names;
    ComPtr<IDatasetName> name;
    ASSERT_OK(factory->Open(connection.get(), 0, opened.out()));
    EXPECT_OK(opened->get_DatasetNames(qiroDTRasterDataset, names.out())) << pendingError();
    for (BString text; names && names->Next(name.out()) == S_OK && SUCCEEDED(name->get_Name(text.out()));)
      listed += narrow(text.view().substr(text.view().rfind(L'.'))) + " ";
  }
  // Neither heights nor its overview is listed, and above all the list does not fail because of
  // them.
  EXPECT_EQ(listed, ".plan ");
  closeWorkspace();
  // PostgreSQL does not drop a role that still has rights, so these go first. The role would
  // otherwise outlive the test on the server.
  ask("DROP OWNED BY " + user + " CASCADE; DROP ROLE " + user);
}

// What tiles have no room for is told; heights and the colours of bands are kept beside them.
TEST_F(RastersOnServer, TellWhatStaysInFiles) {
  ComPtr<IRasterDataset> made;
  ASSERT_OK(query<IRasterSaveAs>(relief({.bands = 3, .type = PixelU8, .noData = std::nullopt}))
                ->SaveAs(L"relief.tif", files.get(), L"TIFF", nullptr, made.out()));
  // Gives the raster a system with heights and its bands the colours red, green and blue, which
  // are to survive the way to the server and back.
  run("gdal_translate -q -a_srs EPSG:4326+5773 -a_ullr 10 50 11 49 -colorinterp red,green,blue " +
      file("relief.tif") + " " + file("placed.tif"));
  // Three points and no other position: the corners of the 60 by 40 cells lie at 10 50, 11 50 and
  // 10 49.
  run("gdal_translate -q -of VRT -a_srs EPSG:4326 -gcp 0 0 10 50 -gcp 60 0 11 50 -gcp 0 40 10 49 " +
      file("relief.tif") + " " + file("points.vrt"));
  run("gdal_translate -q " + file("points.vrt") + " " + file("points.tif"));
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  Variant result;
  gp.put(L"overwriteOutput", true);
  // Returns the messages and not the outcome; whether the copy is there is seen from the checks
  // that follow.
  const auto copy = [&](const std::wstring& from, const std::wstring& to) {
    gp.call(L"CopyRaster_management", {from.c_str(), to.c_str()}, result);
    gp.call(L"GetMessages", {}, result);
    return toUtf8(result.text().view());
  };
  EXPECT_NE(copy(folder.file(L"points.tif"), path(L"points")).find("control points"), std::string::npos);
  // The points are lost but not the place: they put cell 0 0 at 10 50, and there the upper left
  // tile begins.
  EXPECT_EQ(
      ask("SELECT round(min(ST_UpperLeftX(rast))) || ' ' || round(max(ST_UpperLeftY(rast))) FROM points"),
      "10 50");
  EXPECT_EQ(copy(folder.file(L"placed.tif"), path(L"placed")).find("does not have"), std::string::npos);
  copy(path(L"placed"), folder.file(L"back.tif"));
  const std::string said = run("gdalinfo " + file("back.tif"));
  EXPECT_NE(said.find("EGM96 height"), std::string::npos) << said;
  EXPECT_NE(said.find("ColorInterp=Blue"), std::string::npos) << said;
  const std::string mrf = copy(folder.file(L"points.tif"), folder.file(L"points.mrf"));
  // Between files the points are kept. gdalinfo counts them from 0, so this is the third and last.
  EXPECT_NE(run("gdalinfo " + file("points.mrf")).find("GCP[  2]"), std::string::npos) << mrf;
}

// What cannot be kept is said in words, and nothing is half there.
TEST_F(RastersOnServer, SayWhatTheyLack) {
  ComPtr<IRasterDataset> made;
  ASSERT_OK(query<IRasterSaveAs>(relief())->SaveAs(L"relief.tif", files.get(), L"TIFF", nullptr, made.out()));
  for (const auto& [options, words] :
       {std::pair("-ot Int64", "64 bits"), std::pair("-ot CFloat32", "cannot store such cells")}) {
    run("gdal_translate -q " + std::string(options) + " " + file("relief.tif") + " " + file("odd.tif"));
    // The file opens well; it is the save that has to refuse such cells.
    EXPECT_TRUE(FAILED(save(open(folder.file(L"odd.tif")).get(), L"odd")));
    EXPECT_TRUE(says(words));
  }
  createPoints(L"wells", 1);
  // An existing table that is no raster must not be replaced, though the name is taken.
  EXPECT_TRUE(FAILED(save(relief().get(), L"wells")));
  EXPECT_TRUE(says("is no raster"));
  // Without CASCADE PostgreSQL refuses this while a table has a raster column, so the empty answer
  // also shows that the failed saves left none.
  EXPECT_EQ(ask("DROP EXTENSION postgis_raster"), "");
  EXPECT_TRUE(FAILED(save(relief().get(), L"heights")));
  EXPECT_TRUE(says("CREATE EXTENSION postgis_raster"));
  // The same lack must be known when a place is merely asked about, before anything is written.
  const auto refused = Place::at(path(L"heights").c_str(), L"").refusal(DataKind::raster, true);
  ASSERT_TRUE(refused);
  // Tables in the making have names that begin with draft; after all these failures there is none.
  EXPECT_EQ(ask("SELECT count(*) FROM pg_class WHERE relname LIKE 'draft%'"), "0");
}

// Rows that a tool has produced are stored under the path of its output element, and the schema in
// that path counts.
TEST_F(RastersOnServer, ProducedRowsGoIntoTheSchemaOfTheOutput) {
  ASSERT_EQ(ask("CREATE SCHEMA archive"), "");
  const auto tool = make<OutputProbe>(std::vector<GPGSXFunc::ParamRecord>{});
  auto made = createPoints(L"made", 3);
  const auto output = elementFor(CLSID_DETable, path(L"archive.towns"));
  // detach gives the reference away, so made is empty afterwards and must not be used again.
  EXPECT_OK(tool->ConnectOutTableToDETable(made.detach(), query<IDETable>(output).get()));
  EXPECT_EQ(ask("SELECT count(*) FROM archive.towns"), "3");
}

// A layer takes the path of a raster on the server like that of a file, and finds the one band of
// the default relief.
TEST_F(RastersOnServer, LayersAreMadeOfTheirPaths) {
  ASSERT_OK(save(relief({}).get(), L"dem"));
  const auto layer = create<IRasterLayer>(CLSID_RasterLayer);
  std::int32_t bands = 0;
  ASSERT_OK(layer->CreateFromFilePath(path(L"dem").c_str()));
  ASSERT_OK(layer->get_BandCount(&bands));
  EXPECT_EQ(bands, 1);
}

}  // namespace
}  // namespace qiro::test
