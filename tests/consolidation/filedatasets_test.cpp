// Datasets that are files: shapefiles, text tables with and without points, rasters.
#include <fstream>

#include "framework/messages/runningmessages.h"
#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/geodatabase/name.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "src/consolidation/takeninhand.h"
#include "tests/consolidation/packing.h"
#include "tests/consolidation/registered.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;
using namespace consolidation;

// Data files are set out in a folder called town, packed, and then the copies in the package are
// read and compared with their sources. The text table wells.csv is there for each test, while
// shapefiles and rasters are added where they are wanted. Most checks read through GDAL's programs
// or through the datasets, so that they compare content and not bytes. Where a copy could still
// lead back to its source, town is moved away while the copy is read. JoinedPoints adds a table
// joined to a file, and JoinedPointsOnServer puts that table on a server.
class FileDatasets : public Packing {
 protected:
  void SetUp() override {
    // The base comes first, as create_directory makes one level and needs the folder above it to
    // exist.
    Packing::SetUp();
    fs::create_directory(town);
    // The stream is a temporary and closes at the end of the statement, so the table is whole on
    // disk before a test opens it. The points it gives are (1, 2) and (3, 4).
    std::ofstream(town / "wells.csv") << "NAME,X,Y\nfirst,1,2\nsecond,3,4\n";
  }
  // Takes the lower corner, then the upper one, in the units of the EPSG code: degrees for 4326,
  // metres for the UTM zones 32633 and 32636.
  static ComPtr<IEnvelope> box(double x1, double y1, double x2, double y2, int code) {
    return makeEnvelope({x1, y1, x2, y2}, spatialReferenceOf(code).get());
  }
  // A raster that does not open gives an empty vector and also a failed expectation. Without the
  // latter, two rasters that both fail to open would compare as equal.
  std::vector<double> cellsOf(const std::wstring& path) {
    ComPtr<IRaster> raster;
    const auto held = query<IRasterDataset>(dataset(path));
    EXPECT_OK(held ? held->CreateFullRaster(raster.out()) : E_FAIL);
    return raster ? numbersOf(raster.get()) : std::vector<double>();
  }
  // Reads the same in the package, when the source is gone.
  void expectSame(const std::string& command, const std::string& source, const std::string& copy) {
    const std::string before = run(command + " " + (town / source).string());
    // With town out of the way, a copy that still referred to its source could not be read.
    fs::rename(town, folder.path() / "gone");
    std::string after = run(command + " " + (package / copy).string());
    // Moved back before anything is compared, so that later steps of the test find their sources.
    fs::rename(folder.path() / "gone", town);
    // ogrinfo prints the path that it was given, which differs between the two runs. Each mention
    // of the copy's path becomes the source's. The search may begin anew each time, as the path
    // put in does not contain the one that is sought.
    for (std::size_t at; (at = after.find((package / copy).string())) != std::string::npos;)
      after.replace(at, (package / copy).string().size(), (town / source).string());
    EXPECT_EQ(after, before);
  }
  const fs::path town = folder.path() / "town";
};

TEST_F(FileDatasets, GoAlongAsFiles) {
  copyData("shapefiles/countries", town);
  ASSERT_OK(pack({(town / "countries.shp").wstring(), (town / "wells.csv").wstring()}));
  // Copies are given relative to the package and in the order of the sources. The name of the
  // source's folder, town, is kept below commondata.
  EXPECT_EQ(copies, (std::vector<std::string>{"commondata/town/countries.shp", "commondata/town/wells.csv"}));
  expectSame("ogrinfo -ro -al -q", "countries.shp", "commondata/town/countries.shp");
  expectSame("ogrinfo -ro -al -q", "wells.csv", "commondata/town/wells.csv");
}

// Other systems make such names, where they are two files.
TEST_F(FileDatasets, NamesThatDifferInLetterCaseStayApart) {
  copyData("shapefiles/countries", town);
  std::ofstream(town / "WELLS.csv") << "NAME\nonly\n";
  // The twins must differ in content, or a mixed-up copy would go unnoticed. Countries.shp gets
  // the one feature with FID 1, dem.tif holds four cells of 1 and DEM.tif four of 7. This needs a
  // file system that tells letter cases apart.
  run("cd " + town.string() + " && ogr2ogr Countries.shp countries.shp -where 'FID = 1' && gdal_create -q " +
      "-outsize 2 2 -burn 1 dem.tif && gdal_create -q -outsize 2 2 -burn 7 DEM.tif");
  std::vector<std::wstring> sources;
  for (const char* const name :
       {"countries.shp", "Countries.shp", "wells.csv", "WELLS.csv", "dem.tif", "DEM.tif"})
    sources.push_back((town / name).wstring());
  ASSERT_OK(pack(sources));
  // The first four sources are tables, and a count of rows tells twins apart: wells.csv has two
  // and WELLS.csv has one.
  for (std::size_t i = 0; i < 4; ++i)
    EXPECT_EQ(count(query<ITable>(dataset((package / copies[i]).wstring())).get()),
              count(query<ITable>(dataset(sources[i])).get()))
        << copies[i];
  // The last two sources are rasters, which are told apart by their cells.
  for (std::size_t i = 4; i < 6; ++i)
    EXPECT_EQ(cellsOf((package / copies[i]).wstring()), cellsOf(sources[i])) << copies[i];
}

TEST_F(FileDatasets, HaveNothingOfWhatTheExtentLeavesOut) {
  copyData("shapefiles/countries", town);
  Options options;
  // A square degree of open water in the South Pacific, which no country touches.
  options.extent = box(-140, -40, -139, -39, 4326);
  ASSERT_OK(pack({(town / "countries.shp").wstring()}, options));
  // The copy has to exist and open as a layer, though without features.
  EXPECT_NE(run("ogrinfo -ro -so -al " + (package / copies[0]).string()).find("Feature Count: 0"),
            std::string::npos);
  // The header of a shapefile is 100 bytes long, so any shape left behind would make the file
  // larger.
  EXPECT_LT(fs::file_size((package / copies[0])), 101u);  // no more than the header
  // The same extent must now leave files alone: the shapefile comes whole although none of its
  // features lie within.
  options.extentForDatabasesOnly = true;
  fs::remove_all(package), fs::create_directory(package);
  ASSERT_OK(pack({(town / "countries.shp").wstring()}, options));
  expectSame("ogrinfo -ro -al -q", "countries.shp", copies[0]);
}

// Whoever made the map may have meant its reader's files.
TEST_F(FileDatasets, PointsOfAPrivateTableStayWithIt) {
  const auto fields = create<IPropertySet>(CLSID_PropertySet);
  fields->SetProperty(L"XField", Variant(L"X"));
  fields->SetProperty(L"YField", Variant(L"Y"));
  const auto name = create<IXYEventSourceName>(CLSID_XYEventSourceName);
  const fs::path keys = folder.path() / ".keys";
  ComPtr<IName> table;
  ComPtr<IUnknown> points;
  // The table moves away and a link takes its place, so the path that the points refer to looks
  // like that of an ordinary file in town.
  fs::create_directory(keys), fs::rename(town / "wells.csv", keys / "wells.csv");
  fs::create_symlink(keys / "wells.csv", town / "wells.csv");
  query<IDataset>(dataset((town / "wells.csv").wstring()))->get_FullName(table.out());
  name->putref_EventTableName(table.get());
  name->putref_EventProperties(fields.get());
  ASSERT_OK(query<IName>(name)->Open(points.out()));
  // The table could slip in as a copied file or as rows of converted features, so both settings
  // are tried.
  for (const bool converted : {false, true}) {
    Options options;
    options.forceSimpleCopy = converted;
    ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
      // While this object lives, data is packed as belonging to the document town.mxd, which is
      // the case that the rule is about.
      const consolidation::WithinDocument here(packageRun, folder.file(L"town.mxd"));
      EXPECT_TRUE(consolidation::copyData(packageRun, query<IDataset>(points)).isPrivate);
    }));
    // The word stands in a row of the table, so it would be found wherever the content had ended
    // up.
    EXPECT_FALSE(holds("second"));
  }
}

// The points have no storage of their own: they are a table's name with the fields for X and Y.
// The copy must be such a name again, leading to the table in the package, and must open when the
// source is gone.
TEST_F(FileDatasets, PointsOfATableAreMadeFromItsCopy) {
  const auto fields = create<IPropertySet>(CLSID_PropertySet);
  fields->SetProperty(L"XField", Variant(L"X"));
  fields->SetProperty(L"YField", Variant(L"Y"));
  const auto name = create<IXYEventSourceName>(CLSID_XYEventSourceName);
  ComPtr<IName> table;
  ComPtr<IUnknown> points;
  query<IDataset>(dataset((town / "wells.csv").wstring()))->get_FullName(table.out());
  name->putref_EventTableName(table.get());
  name->putref_EventProperties(fields.get());
  ASSERT_OK(query<IName>(name)->Open(points.out()));
  for (const bool converted : {false, true}) {
    Options options;
    options.copyDataA = options.skipServerSupportTests = converted;
    fs::remove_all(package), fs::create_directory(package);
    ComPtr<IName> copied;
    ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
      // The name is taken out of the run, as the copy is to be opened afresh from it once the
      // package is finished.
      consolidation::copyData(packageRun, query<IDataset>(points)).dataset->get_FullName(copied.out());
    }));
    // Still points made from a table, and not features that were written out.
    const auto own = query<IXYEventSourceName>(copied);
    ASSERT_TRUE(own);
    ASSERT_OK(own->get_EventTableName(table.out()));
    // This replaces the source table's name in the variable; from here on it is the copy's table
    // that is looked at.
    EXPECT_TRUE(catalogPathOf(table.get()).StartsWithNoCase(package.wstring()));
    // Opening must now do with what the package holds.
    fs::rename(town, folder.path() / "gone");
    ComPtr<IUnknown> opened;
    ASSERT_OK(query<IName>(copied)->Open(opened.out()));
    EXPECT_EQ(valuesOf(query<ITable>(opened).get(), L"NAME"), "first second");
    EXPECT_TRUE(query<IFeatureClass>(opened));
    // The next round packs the same source again and needs it in its place.
    fs::rename(folder.path() / "gone", town);
  }

  // An extent chooses among features: the table behind them would bring all.
  Options options;
  // The first point, (1, 2), lies within this box and the second, (3, 4), outside of it.
  options.extent = box(0, 0, 2, 3, 4326);
  fs::remove_all(package), fs::create_directory(package);
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
    const auto copy = consolidation::copyData(packageRun, query<IDataset>(points)).dataset;
    EXPECT_EQ(valuesOf(query<ITable>(copy).get(), L"NAME"), "first");
  }));
  // The whole package is searched, since a table copied along would still hold the row that the
  // extent leaves out.
  EXPECT_FALSE(holds("second"));
}

// Points whose coordinates come out of a joined file, so that they cannot be made without it. The
// table is a parameter, and the same checks serve for a text file and for a table on a server.
class JoinedPoints : public FileDatasets {
 protected:
  // Points of a table that is joined to a file, packed. What they have of that file.
  std::string depthsOf(const std::wstring& wells) {
    std::ofstream(town / "depths.csv") << "WELL,DEPTH\nfirst,10\nsecond,20\n";
    const auto table = dataset(wells), file = dataset((town / "depths.csv").wstring());
    const auto relationships = create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory);
    const auto shown = create<IStandaloneTable>(CLSID_StandaloneTable);
    const auto fields = create<IPropertySet>(CLSID_PropertySet);
    const auto name = create<IXYEventSourceName>(CLSID_XYEventSourceName);
    ComPtr<IRelationshipClass> depths;
    ComPtr<ITable> joined;
    ComPtr<IName> joinedName;
    ComPtr<IUnknown> points;
    EXPECT_OK(shown->putref_Table(query<ITable>(table).get()));
    // Rows are matched where the file's WELL equals the table's NAME. This must also find the
    // column of the server's table, which is written in small letters.
    EXPECT_OK(relationships->OpenRelationshipClass(L"r", query<IObjectClass>(file).get(), L"WELL",
                                                   query<IObjectClass>(table).get(), L"NAME", L"", L"",
                                                   qiroRelCardinalityOneToOne, depths.out()));
    EXPECT_OK(query<IJoinHost>(shown)->AddJoin(depths.get(), qiroLeftOuterJoin));
    // The display table is the one with the joined fields. Its name, not the plain table's, is
    // what the points are made of.
    EXPECT_OK(query<IDisplayTable>(shown)->get_DisplayTable(joined.out()));
    EXPECT_OK(query<IDataset>(joined)->get_FullName(joinedName.out()));
    // Both axes take the joined field, which gives points at (10, 10) and (20, 20). If the join
    // were lost, there would be no coordinates.
    for (const wchar_t* const axis : {L"XField", L"YField"})
      fields->SetProperty(axis, Variant(L"depths.csv.DEPTH"));
    name->putref_EventTableName(joinedName.get());
    name->putref_EventProperties(fields.get());
    EXPECT_OK(query<IName>(name)->Open(points.out()));
    std::string found;
    EXPECT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
      const auto copy = consolidation::copyData(packageRun, query<IDataset>(points)).dataset;
      EXPECT_TRUE(catalogPathOf(copy.get()).StartsWithNoCase(package.wstring()));
      // The join calls the field depths.csv.DEPTH; in the copy, the dots have become underscores.
      found = valuesOf(query<ITable>(copy).get(), L"depths_csv_DEPTH");
      // Asked for once more within the same run, the points must come from the first copy and not
      // be written a second time.
      const auto again = consolidation::copyData(packageRun, query<IDataset>(points)).dataset;
      EXPECT_EQ(catalogPathOf(again.get()), catalogPathOf(copy.get())) << "two layers share the copy";
    })) << pendingError();
    return found;
  }
};
class JoinedPointsOnServer : public JoinedPoints {
 protected:
  Kind kind() const override { return Kind::server; }
};

TEST_F(JoinedPoints, OfTwoFilesComeAlong) { EXPECT_EQ(depthsOf((town / "wells.csv").wstring()), "10 20"); }
// The file would be missed beside the table that stays on its server.
TEST_F(JoinedPointsOnServer, ComeAlongWithTheFile) {
  // The names equal the values of WELL in depths.csv, so that the join finds a depth for both
  // rows.
  onServer->ask("CREATE TABLE wells (id serial PRIMARY KEY, name text)");
  onServer->ask("INSERT INTO wells (name) VALUES ('first'), ('second')");
  EXPECT_EQ(depthsOf(path(L"wells")), "10 20");
  const auto registration = registerClass<KnownStores>(CLSID_DataStoreRegistry, L"test.KnownStores");
  // Now the geodatabase counts as a store that is known, and its data might stay where it is. The
  // points must come along all the same, with the same depths.
  KnownStores::folder = path();
  fs::remove_all(package), fs::create_directory(package);
  EXPECT_EQ(depthsOf(path(L"wells")), "10 20");
  // The member is static and outlives this test, so it is emptied for those that follow.
  KnownStores::folder.clear();
}

TEST_F(FileDatasets, RastersHaveTheSameCells) {
  const auto folders = create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
  ComPtr<IWorkspace> rasters;
  ComPtr<IRasterDataset> saved;
  ASSERT_OK(folders->OpenFromFile(town.wstring().c_str(), 0, rasters.out()));
  // The same relief is saved twice, as a TIFF file in town and as a raster in the geodatabase, so
  // that both ways of copying are compared.
  ASSERT_OK(
      query<IRasterSaveAs>(relief())->SaveAs(L"land.tif", rasters.get(), L"TIFF", nullptr, saved.out()));
  ASSERT_OK(query<IRasterSaveAs>(relief())->SaveAs(L"land", workspace.get(), L"", nullptr, saved.out()));
  // The last raster saved is let go before it is packed.
  saved.reset();
  ASSERT_OK(pack({(town / "land.tif").wstring(), path(L"land")}));
  ASSERT_EQ(copies.size(), 2u);
  // The checksum covers the cells, and the other two lines show that size and position are kept as
  // well.
  const auto sums = [](const std::string& file) {
    return run("gdalinfo -checksum " + file + " | grep -E 'Checksum|Size is|Origin'");
  };
  EXPECT_EQ(sums((package / copies[0]).string()), sums((town / "land.tif").string()));
  EXPECT_EQ(cellsOf((package / copies[1]).wstring()), cellsOf(path(L"land")));
}

TEST_F(FileDatasets, RastersAreCutToTheExtent) {
  ComPtr<IRasterDataset> saved;
  ASSERT_OK(query<IRasterSaveAs>(relief())->SaveAs(L"land", workspace.get(), L"", nullptr, saved.out()));
  saved.reset();
  Options options;
  // The box is 300 by 300 metres and 100 cells are expected, which is 10 by 10 cells of 30 metres.
  options.extent = box(500000, 5400000 - 300, 500300, 5400000, 32633);
  ASSERT_OK(pack({path(L"land")}, options));
  EXPECT_EQ(cellsOf((package / copies[0]).wstring()).size(), 100u);

  // One that lies elsewhere leaves a place for whoever uses it.
  options.extent = box(1, 1, 2, 2, 4326);
  fs::remove_all(package), fs::create_directory(package);
  ASSERT_OK(pack({path(L"land")}, options));
  // A raster without any common ground with the extent still arrives, with a single cell.
  EXPECT_EQ(cellsOf((package / copies[0]).wstring()).size(), 1u);
  WKSEnvelope extent;
  ASSERT_OK(options.extent->QueryWKSCoords(&extent));
  // Cutting needs the extent in the raster's own coordinates, which are metres here. The caller's
  // object must still hold degrees afterwards.
  EXPECT_EQ(extent.XMax, 2);  // the caller's own
}

// As a file and in a geodatabase, whole and cut to an extent.
TEST_F(FileDatasets, RastersOfOtherProgramsTravelWithoutThePlacesInTheirMetadata) {
  fs::copy(sampleData("elevation.tif"), town / "elevation.tif");
  // The metadata lies beside the raster under its full name with .xml added. It has one part worth
  // keeping and one that tells of a connection.
  std::ofstream(town / "elevation.tif.xml")
      << "<metadata><title>Heights</title><from>SERVER=markserver;USER=u;PASSWORD=p</from></metadata>";
  for (const bool isConverted : {false, true}) {
    // The null pointer stands for no extent at all.
    for (const auto& extent : {ComPtr<IEnvelope>(), box(300000, 126000, 315000, 140000, 32636)}) {
      Options options;
      options.copyDataA = options.skipServerSupportTests = isConverted;
      options.extent = extent;
      fs::remove_all(package), fs::create_directory(package);
      ASSERT_OK(pack({(town / "elevation.tif").wstring()}, options));
      // The box is 15000 by 14000 metres, and at 100 metres a cell that leaves 150 by 140 of the
      // 300 by 240 cells.
      EXPECT_EQ(cellsOf((package / copies[0]).wstring()).size(), extent ? 150u * 140u : 300u * 240u);
      EXPECT_TRUE(holds("Heights"));
      EXPECT_FALSE(holds("markserver"));
    }
  }
}

// Alone, in their geodatabase, and in a folder. A raster that is lost is named.
TEST_F(FileDatasets, CatalogsBringTheRastersThatTheyReferTo) {
  const auto folders = create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
  ComPtr<IWorkspace> rasters;
  ComPtr<IRasterDataset> saved, item;
  ASSERT_OK(folders->OpenFromFile(town.wstring().c_str(), 0, rasters.out()));
  auto sheets = makeCatalog(workspace.get(), L"sheets", false);
  for (const wchar_t* const name : {L"land.tif", L"lost.tif"}) {
    ASSERT_OK(query<IRasterSaveAs>(relief())->SaveAs(name, rasters.get(), L"TIFF", nullptr, saved.out()));
    ASSERT_OK(putCatalogItem({sheets.get(), -1, name, saved.get()}, item.out()));
  }
  // Handles on the rasters and the catalog are dropped before files are deleted and the
  // geodatabase is packed.
  saved.reset(), item.reset(), sheets.reset();
  // Deleted after it was entered, so the catalog has an item whose raster is gone.
  fs::remove(town / "lost.tif");
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  ASSERT_OK(pack({path(L"sheets")}));
  // The first package is put aside to be examined later, and the next one begins in an empty
  // folder.
  fs::rename(package, folder.path() / "alone"), fs::create_directory(package);
  ASSERT_OK(pack({path()}));
  // The geodatabase is about to be moved, so it must not be open.
  closeWorkspace();
  fs::create_directory(folder.path() / "all");
  fs::rename(folder.path() / "city.gdb", folder.path() / "all/city.gdb");
  fs::create_directory(folder.path() / "there");
  ConsolidateProjectClass packing;
  ASSERT_OK(packing.ConsolidateFolder(folder.file(L"all").c_str(), false, folder.file(L"there"), nullptr,
                                      false, false, L"", nullptr, nullptr));
  // The rasters referred to are gone now, and whatever opens below is read from the packages.
  fs::remove_all(town);
  // The first two places have the folder v105 in between. A packed folder keeps its own layout
  // instead.
  for (const wchar_t* const copy : {L"alone/v105/city.gdb", L"package/v105/city.gdb", L"there/city.gdb"}) {
    const auto catalog = query<IRasterCatalog>(dataset(folder.file(copy) + L"/sheets"));
    ASSERT_OK(openCatalogItem(catalog.get(), 1, item.out()));
    ComPtr<IRaster> cells;
    ASSERT_OK(item->CreateFullRaster(cells.out()));
    EXPECT_EQ(numbersOf(cells.get()).size(), 2400u);
    // Item 2 is the lost raster: its row is still asked for, but it cannot be opened in any of the
    // packages.
    EXPECT_LT(openCatalogItem(catalog.get(), 2, item.out()), 0);
  }
  std::int32_t told = 0;
  ASSERT_OK(messages->get_Count(&told));
  // There were three runs and each had one lost raster to tell of.
  ASSERT_EQ(told, 3);
  for (std::int32_t i = 0; i < told; ++i)
    EXPECT_NE(textOf(messages.get(), i).find("lost.tif"), std::string::npos) << textOf(messages.get(), i);
}

}  // namespace
}  // namespace qiro::test
