// Datasets in packages: which road they take, and that they are whole, alone and nobody else's.
#include <sys/resource.h>

#include <csignal>

#include "framework/messages/runningmessages.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/geoprocessor.h"
#include "tests/consolidation/packing.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

using namespace consolidation;

// Builds small sources in a scratch folder or on a database server, packs them, and checks what
// arrives in the package. As a rule source paths go to pack(); afterwards routes() tells the roads
// taken and copies holds the relative paths of the results, in the order of the sources. The
// contents are then checked from outside: by SQL on geodatabase.gpkg, with GDAL's tools, or by
// asking holds() for a marker word. Tests that start from an opened object, pass a tracker or look
// at what copyData returns call makePackage themselves. Loops that pack into the same place empty
// the package folder between rounds, so that no round sees the results of the one before.
class Datasets : public OfEveryKind<Packing> {};
INSTANTIATE_FOR_KINDS(Datasets);

// Sets both copy switches and leaves the other options at their defaults, so that a test can add
// an extent to the result without touching the rest.
Options copyingAll() {
  Options options;
  options.copyDataA = options.copyDataB = true;
  return options;
}

// The points are asked for twice: the third request must be answered with the path of the first
// copy, not with a second table. The other table is created as Notes and asked for as notes, so it
// has to be found whatever the case of its name.
TEST_P(Datasets, OpenWhereTheirSourceIsGone) {
  createPoints(L"points", 5);
  createTable(L"Notes", makeFields({makeField(L"TEXT", qiroFieldTypeString, 50)}));
  ASSERT_OK(pack({path(L"points"), path(L"notes"), path(L"points")}, copyingAll()));
  EXPECT_EQ(routes(), "rows, rows, copied before");
  EXPECT_EQ(copies[0], copies[2]);
  // From here on nothing of the source may be left to answer. The connections are closed first,
  // then the package is moved and the source deleted, so an absolute path or a reference back to
  // the source would show as a failure in ogrinfo.
  closeWorkspace();
  onServer.reset();
  std::filesystem::rename(package, folder.path() / "moved");
  std::filesystem::remove_all(folder.path() / "city.gdb");
  const std::string file = (folder.path() / "moved" / "v105" / "city.gdb" / "geodatabase.gpkg").string();
  // createPoints puts its points on the diagonal, starting at 0: five points run from (0, 0) to
  // (4, 4), which is the extent expected below.
  const std::string told = run("ogrinfo -ro -so -al " + file);
  EXPECT_NE(told.find("Layer name: points"), std::string::npos) << told;
  EXPECT_NE(told.find("Feature Count: 5"), std::string::npos) << told;
  EXPECT_NE(told.find("Extent: (0.000000, 0.000000) - (4.000000, 4.000000)"), std::string::npos) << told;
}

TEST_P(Datasets, BringNothingAlongThatIsNotWanted) {
  const auto points = createPoints(L"points", 300);
  // Changes one existing row by its id, so that a known word lies at a known place.
  const auto write = [&](int id, const wchar_t* word) {
    ComPtr<IRow> row;
    ASSERT_OK(points->GetRow(id, row.out()));
    ASSERT_OK(setValue(row.get(), L"NAME", Variant(word)));
    ASSERT_OK(row->Store());
  };
  // Row ids start at 1 and points at 0, so row 3 lies at (2, 2), within the extent below, and row
  // 200 at (199, 199), far outside it.
  write(3, L"wanted");
  write(200, L"SECRETMARK");
  Options options = copyingAll();
  options.extent = create<IEnvelope>(CLSID_Envelope);
  ASSERT_OK(options.extent->PutCoords(-1, -1, 10, 10));
  ASSERT_OK(pack({path(L"points")}, options));
  EXPECT_TRUE(holds("wanted"));
  EXPECT_FALSE(holds("SECRETMARK"));
  // The ids are those of the source: selections and conditions hold.
  const std::string file = (package / "v105" / "city.gdb" / "geodatabase.gpkg").string();
  // The points 0 to 10 lie within -1 to 10, the one on the border included. That makes 11 rows,
  // and with ids from 1 the last of them is 11.
  EXPECT_EQ(askSqlite(file, "SELECT count(*), max(OBJECTID) FROM points"), "11|11");
}

// The points are in degrees and the extent in metres, so the extent has to be projected before
// rows are compared with it. Taken as degrees, -1000 to 1000000 would let in all 50 points.
TEST_P(Datasets, AreCutToAnExtentInAnotherSystem) {
  createPoints(L"points", 50);
  Options options = copyingAll();
  options.extent = create<IEnvelope>(CLSID_Envelope);
  ASSERT_OK(options.extent->PutCoords(-1000, -1000, 1e6, 1e6));  // metres: up to 9 degrees
  ASSERT_OK(query<IGeometry>(options.extent)->putref_SpatialReference(spatialReferenceOf(3857).get()));
  ASSERT_OK(pack({path(L"points")}, options));
  const std::string file = (package / "v105/city.gdb/geodatabase.gpkg").string();
  // A million metres are about 8.98 degrees of longitude. The points 0 to 8 lie within and the
  // point at 9 just outside, which leaves nine rows.
  EXPECT_EQ(askSqlite(file, "SELECT count(*) FROM points"), "9");
}

// Fixes the kind of source to a server, for tests that send SQL through onServer. Their tests use
// TEST_F and so run once, not once for each kind as those of Datasets do.
class PackedServers : public Packing {
 protected:
  Kind kind() const override { return Kind::server; }
};

// Two tables named roads differ in their schema alone, and a package has one flat set of names for
// them, so the second becomes roads_1. The differing row counts, 3 and 2, show that neither was
// taken for the other.
TEST_F(PackedServers, OwnersAndViewsOnServerKeepTheirRows) {
  createPoints(L"roads", 3);
  onServer->ask("CREATE SCHEMA other");
  onServer->ask("CREATE TABLE other.roads (id serial PRIMARY KEY, name text)");
  onServer->ask("INSERT INTO other.roads (name) VALUES ('one'), ('two')");
  // The view has no key of its own. Serial ids start at 1, so its two rows have the lengths 10 and
  // 20.
  onServer->ask("CREATE VIEW long_roads AS SELECT name, id * 10 AS length FROM other.roads");
  // SQLite does not tell column names apart by case, so the second column has to arrive as name_1.
  // The two rows are equal in every column, and both must still be copied.
  onServer->ask("CREATE TABLE twice (name text, \"Name\" text)");  // no key tells its rows apart
  onServer->ask("INSERT INTO twice VALUES ('a', 'b'), ('a', 'b')");
  ASSERT_OK(pack({path(L"roads"), path(L"other.roads"), path(L"long_roads"), path(L"twice")}, copyingAll()));
  const std::string file = (package / "v105/city.gdb/geodatabase.gpkg").string();
  EXPECT_EQ(copies[0], "v105/city.gdb/roads");
  EXPECT_EQ(copies[1], "v105/city.gdb/roads_1");
  EXPECT_EQ(askSqlite(file, "SELECT count(*) FROM roads"), "3");
  EXPECT_EQ(askSqlite(file, "SELECT group_concat(name) FROM roads_1"), "one,two");
  EXPECT_EQ(askSqlite(file, "SELECT group_concat(length) FROM long_roads"), "10,20");
  EXPECT_EQ(askSqlite(file, "SELECT group_concat(name), group_concat(name_1) FROM twice"), "a,a|b,b");
}

// Comments on tables and columns become descriptions in the GeoPackage, but the first line of a
// tool's own mark and texts that hold a connection stay behind. Each unwanted part carries a word
// beginning with "mark" that can be searched for.
TEST_F(PackedServers, OnServerWhatTablesSayGoesAlongWithoutConnections) {
  onServer->ask("CREATE TABLE wells (id serial PRIMARY KEY, depth int, owner text)");
  // As a tool of ours leaves it whose process has died.
  onServer->ask("COMMENT ON TABLE wells IS E'qiro kind markname ab12\\nAll wells & springs < 10 m'");
  // Of the two column comments this one is harmless and must arrive; the next one holds a
  // connection string and must not.
  onServer->ask("COMMENT ON COLUMN wells.depth IS 'in metres'");
  onServer->ask("COMMENT ON COLUMN wells.owner IS 'from SERVER=markserver;USER=markuser;PASSWORD=markword'");
  // The dot belongs to the name here and does not part a schema from a table. In the copy it
  // becomes an underscore, giving Straßen_Nord.
  onServer->ask("CREATE TABLE \"Straßen.Nord\" (id serial PRIMARY KEY)");
  ASSERT_OK(pack({path(L"wells"), path(L"Straßen.Nord")}, copyingAll()));
  for (const char* const word : {"markname", "markserver", "markuser", "markword"})
    EXPECT_FALSE(holds(word)) << word;
  const std::string file = (package / "v105/city.gdb/geodatabase.gpkg").string();
  // The first line of the comment is gone and the second has come through with & and < as plain
  // characters, not as XML entities.
  EXPECT_EQ(askSqlite(file, "SELECT description FROM gpkg_contents WHERE table_name = 'wells'"),
            "All wells & springs < 10 m");
  EXPECT_EQ(askSqlite(file, "SELECT group_concat(description) FROM gpkg_data_columns"), "in metres");
  // The source has no rows, so 0 is the right count; the query can give it because the empty table
  // was created all the same.
  EXPECT_EQ(askSqlite(file, "SELECT count(*) FROM Straßen_Nord"), "0");
}

// A connection string and a path in a home folder both tell of the machine. Each is put in an
// element of its own, so both kinds have to be filtered from the metadata, not just the passwords.
TEST_P(Datasets, TellNothingOfTheMachineInTheirMetadata) {
  const auto metadata = query<IMetadataAccess>(createPoints(L"points", 1));
  ASSERT_OK(metadata->put_Metadata(
      L"<metadata><title>Wells</title><from>SERVER=markserver;USER=markuser;PASSWORD=markword</from>"
      L"<at>/home/markname/data</at></metadata>"));
  ASSERT_OK(pack({path(L"points")}, copyingAll()));
  for (const char* const word : {"markserver", "markuser", "markword", "markname"})
    EXPECT_FALSE(holds(word)) << word;
}

// The points are made from the columns of a plain table, so the extent has to work on computed
// shapes. The table's row outside the extent must not slip in by way of the table that the points
// come from.
TEST_F(Packing, PointsOfATableWithinAnExtentLeaveTheOtherRowsBehind) {
  const auto towns = createTable(L"towns", makeFields({makeField(L"NAME", qiroFieldTypeString, 20),
                                                       makeField(L"X", qiroFieldTypeDouble)}));
  for (const auto& [name, x] : {std::pair{L"Accra", 1.0}, std::pair{L"Farmark", 50.0}}) {
    ComPtr<IRow> row;
    ASSERT_OK(towns->CreateRow(row.out()));
    ASSERT_OK(setValue(row.get(), L"NAME", Variant(name)));
    ASSERT_OK(setValue(row.get(), L"X", Variant(x)));
    ASSERT_OK(row->Store());
  }
  ComPtr<IName> table;
  ComPtr<IUnknown> points;
  ASSERT_OK(query<IDataset>(towns)->get_FullName(table.out()));
  const auto coordinates = create<IPropertySet>(CLSID_PropertySet);
  // X serves as both coordinates: Accra lies at (1, 1) and Farmark at (50, 50). The extent of 0 to
  // 10 keeps the first and leaves the second.
  coordinates->SetProperty(L"XField", Variant(L"X")), coordinates->SetProperty(L"YField", Variant(L"X"));
  const auto name = create<IXYEventSourceName>(CLSID_XYEventSourceName);
  name->putref_EventTableName(table.get()), name->putref_EventProperties(coordinates.get());
  name->putref_SpatialReference(spatialReferenceOf(4326).get());
  // The name describes the points completely, with table, columns and reference system, before
  // Open makes a dataset of it.
  ASSERT_OK(query<IName>(name)->Open(points.out()));
  Options options;
  options.extent = create<IEnvelope>(CLSID_Envelope);
  ASSERT_OK(options.extent->PutCoords(0, 0, 10, 10));
  // These points exist only as an opened object and have no path for pack(), so copyData is called
  // on the object within a package run.
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, options,
                                       [&] { copyData(packageRun, query<IDataset>(points)); }));
  EXPECT_EQ(routes(), "rows");
  EXPECT_TRUE(holds("Accra"));
  EXPECT_FALSE(holds("Farmark"));
}

// The table itself has to be there: without it the query could not answer 0.
TEST_F(Packing, SchemaOnlyHasNoRows) {
  createPoints(L"points", 3);
  Options options;
  options.schemaOnly = true;
  ASSERT_OK(pack({path(L"points")}, options));
  EXPECT_EQ(askSqlite((package / "v105/city.gdb/geodatabase.gpkg").string(), "SELECT count(*) FROM points"),
            "0");
}

// Each kind of source, whatever the options say of it, has one road.
TEST_F(Packing, EveryKindHasItsRoad) {
  const std::filesystem::path shared = sampleData("africa.gpkg").parent_path();
  std::filesystem::copy(shared / "africa.gpkg", folder.path() / "africa.gpkg");
  // This overload takes the name of a sample and a folder, and provides the countries.shp used
  // below. The one that packs takes a package run and a dataset.
  copyData("shapefiles/countries", folder.path());
  createPoints(L"points", 1);
  // The table in memory has no file to copy, so its rows must be read from the workspace. Both
  // stay in scope until the loop below has packed them.
  const auto memory = create<IWorkspaceFactory>(CLSID_InMemoryWorkspaceFactory);
  ComPtr<IWorkspace> inMemory;
  ComPtr<ITable> table;
  ASSERT_OK(memory->OpenFromFile(L"in_memory", 0, inMemory.out()));
  ASSERT_OK(query<IFeatureWorkspace>(inMemory)->CreateTable(
      L"packed_notes", makeFields({makeField(L"N", qiroFieldTypeInteger)}).get(), nullptr, nullptr, L"",
      table.out()));

  Options converting;
  converting.copyDataA = converting.skipServerSupportTests = true;
  // The expected copy is a path relative to the package. A leading asterisk means that only the
  // end of the path is compared.
  struct Case {
    std::wstring source;
    Options options;
    const char *route, *copy;
  };
  // The points are packed with default options and again with converting ones, and must take the
  // same road to the same place. The GeoPackage becomes a .geodatabase of the same base name, and
  // the table in memory, which has no database file to name its copy after, goes to data0.gdb.
  const Case cases[] = {
      {path(L"points"), {}, "rows", "v105/city.gdb/points"},
      {path(L"points"), converting, "rows", "v105/city.gdb/points"},
      {folder.file(L"africa.gpkg/countries"), {}, "rows", "v105/africa.geodatabase/countries"},
      {folder.file(L"countries.shp"), converting, "rows", "*.gdb/countries"},
      {L"in_memory/packed_notes", {}, "rows", "v105/data0.gdb/packed_notes"},
  };
  for (const Case& each : cases) {
    // Each round starts with an empty package, so that the expected names are not changed by
    // copies from the round before.
    std::filesystem::remove_all(package);
    std::filesystem::create_directory(package);
    ASSERT_OK(pack({each.source}, each.options)) << narrow(each.source);
    EXPECT_EQ(routes(), each.route) << narrow(each.source);
    const std::string_view wanted = each.copy;
    // For "*.gdb/countries" the asterisk is cut off and the copy has to end with ".gdb/countries";
    // the other cases must match as a whole.
    EXPECT_TRUE(wanted.front() == '*' ? copies[0].ends_with(wanted.substr(1)) : copies[0] == wanted)
        << copies[0];
  }
}

// The two geodatabases are called city.gdb and City.gdb and their tables roads and Roads, which
// would be one on a file system or in a database that ignores case. The second geodatabase is
// renamed to city1.gdb, and its table can then keep its name.
TEST_F(Packing, NamesThatBecomeTheSameStayApart) {
  createPoints(L"roads", 1);
  std::filesystem::create_directory(folder.path() / "a");
  const auto other = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  ASSERT_OK(other->Create((folder.path() / "a").wstring().c_str(), L"City", nullptr, 0, nullptr));
  {
    // The workspace and the table are released at the end of this block, before the packing opens
    // the geodatabase by its path.
    ComPtr<IWorkspace> second;
    ComPtr<ITable> table;
    ASSERT_OK(other->OpenFromFile(folder.file(L"a/City.gdb").c_str(), 0, second.out()));
    ASSERT_OK(query<IFeatureWorkspace>(second)->CreateTable(
        L"Roads", makeFields({makeField(L"N", qiroFieldTypeInteger)}).get(), nullptr, nullptr, L"",
        table.out()));
  }
  ASSERT_OK(pack({path(L"roads"), folder.file(L"a/City.gdb/Roads")}));
  EXPECT_EQ(copies[0], "v105/city.gdb/roads");
  EXPECT_EQ(copies[1], "v105/city1.gdb/Roads");
}

// The classes are asked for one by one, yet the second must join the feature dataset that the
// first has brought, not get another one with a number after its name.
TEST_F(Packing, ClassesOfAFeatureDatasetStayTogether) {
  ComPtr<IFeatureDataset> transport;
  ASSERT_OK(features->CreateFeatureDataset(L"transport", spatialReferenceOf(4326).get(), transport.out()));
  for (const wchar_t* const name : {L"roads", L"rails"}) {
    ComPtr<IFeatureClass> made;
    ASSERT_OK(transport->CreateFeatureClass(name, makeFields({shapeField(qiroGeometryPoint)}).get(), nullptr,
                                            nullptr, qiroFTSimple, L"Shape", L"", made.out()));
  }
  ASSERT_OK(pack({path(L"transport/roads"), path(L"transport/rails")}));
  EXPECT_EQ(copies[0], "v105/city.gdb/transport/roads");
  EXPECT_EQ(copies[1], "v105/city.gdb/transport/rails");
}

// Only the feature dataset is asked for. Two roads are recorded for it: one for the container and
// one for the rows of the class within.
TEST_F(Packing, AFeatureDatasetBringsItsClasses) {
  ComPtr<IFeatureDataset> transport;
  ComPtr<IFeatureClass> roads;
  ASSERT_OK(features->CreateFeatureDataset(L"transport", spatialReferenceOf(4326).get(), transport.out()));
  ASSERT_OK(transport->CreateFeatureClass(L"roads", makeFields({shapeField(qiroGeometryPoint)}).get(),
                                          nullptr, nullptr, qiroFTSimple, L"Shape", L"", roads.out()));
  ASSERT_OK(pack({path(L"transport")}));
  EXPECT_EQ(routes(), "feature dataset, rows");
  // The packed class is opened by its path, which also shows that it lies within the copied
  // feature dataset.
  EXPECT_TRUE(dataset((package / "v105/city.gdb/transport/roads").wstring()));
}

// A tool that comes with the installation is marked as kept, and the caller gets back the very
// object it passed in, not an equal one. The checks run within the package run, where the result
// of copyData is at hand.
TEST_F(Packing, ToolsOfTheInstallationStay) {
  ComPtr<IGeoProcessorImpl> geoprocessor;
  ComPtr<IGPTool> tool;
  create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)->GetGeoprocessor(geoprocessor.out());
  ASSERT_TRUE(geoprocessor);
  ASSERT_OK(geoprocessor->FindTool(L"CreateFileGDB_management", tool.out()));
  ASSERT_OK(consolidation::makePackage(packageRun, {package.wstring()}, {}, [&] {
    const Packed packed = copyData(packageRun, query<IDataset>(tool));
    EXPECT_TRUE(packed.isKept && isSameObject(packed.dataset, tool));
  }));
}

// Houses are related to rooms and to cars, but cars are not packed. The relationship to rooms
// comes along without being asked for; the one to cars would point to a missing table and stays
// out, which leaves one entry.
TEST_F(Packing, RelationshipsComeAlongWithBothOfTheirTables) {
  const auto number = makeFields({makeField(L"NUM", qiroFieldTypeInteger)});
  const auto houses = createTable(L"houses", number), rooms = createTable(L"rooms", number),
             cars = createTable(L"cars", number);
  for (const auto& [name, to] : {std::pair{L"house_rooms", rooms}, std::pair{L"house_cars", cars}}) {
    ComPtr<IRelationshipClass> made;
    ASSERT_OK(features->CreateRelationshipClass(name, query<IObjectClass>(houses).get(),
                                                query<IObjectClass>(to).get(), L"has", L"of", 2, L"OBJECTID",
                                                L"NUM", made.out()));
  }
  // The table on the far side of the relationship comes first, so the relationship cannot be
  // copied with it; it has to wait until houses is there too.
  ASSERT_OK(pack({path(L"rooms"), path(L"houses")}));
  const auto copy = dataset((package / "v105/city.gdb/house_rooms").wstring());
  EXPECT_TRUE(query<IRelationshipClass>(copy));
  EXPECT_EQ(askSqlite((package / "v105/city.gdb/geodatabase.gpkg").string(),
                      "SELECT count(*) FROM qiro_relationships"),
            "1");
}

// A file that may not grow is as good as a full disk.
// Whichever of the two is asked for first, and with what the package leaves out.
TEST_F(Packing, AttachmentsComeWithTheirRows) {
  const auto stops = createPoints(L"stops", 4);
  ComPtr<IAttachmentManager> files;
  ASSERT_OK(query<ITableAttachments>(stops)->AddAttachments());
  ASSERT_OK(query<ITableAttachments>(stops)->get_AttachmentManager(files.out()));
  // Each of the four points gets one attachment whose name carries the id of its row: note1 for
  // row 1, up to note4 for row 4.
  for (std::int32_t parent = 1, id = 0; parent <= 4; ++parent) {
    const auto note = create<IAttachmentEdit>(CLSID_Attachment);
    ASSERT_OK(note->put_Name((L"note" + std::to_wstring(parent)).c_str()));
    ASSERT_OK(files->AddAttachment(parent, query<IAttachment>(note).get(), &id));
  }
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  // Collects the messages of the packing for the check at the end.
  const RunningMessages running(messages.get());
  Options options;
  options.extent = create<IEnvelope>(CLSID_Envelope);
  // The points lie at 0 to 3, so 2 and 3 are within: the rows with ids 3 and 4, named p2 and p3.
  // The attachments of the first two rows must stay behind with them.
  ASSERT_OK(options.extent->PutCoords(1.5, 1.5, 9, 9));
  // The first round passes path() without a dataset name. The second names the attachment table
  // before its parent, so the table is reached before the rows that decide which attachments are
  // wanted.
  for (const std::vector<std::wstring>& paths :
       {std::vector{path()}, {path(L"stops__ATTACH"), path(L"stops")}}) {
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    ASSERT_OK(pack(paths, options));
    // The join finds its partners only if the copied rows keep their ids, as REL_OBJECTID still
    // holds those of the source.
    EXPECT_EQ(askSqlite((package / "v105/city.gdb/geodatabase.gpkg").string(),
                        "SELECT ATT_NAME, NAME FROM stops__ATTACH JOIN stops ON REL_OBJECTID = OBJECTID"),
              "note3|p2\nnote4|p3");
  }
  std::int32_t told = 0;
  messages->get_Count(&told);
  // Leaving out attachments together with their rows is what was asked for, so it must cause no
  // message.
  EXPECT_EQ(told, 0) << textOf(messages.get(), 0);
}

// Cells of complex numbers are read, and never written.
TEST_F(Packing, RastersThatNobodyWritesGoAsTheyAre) {
  const std::string source = (folder.path() / "radar.tif").string();
  run("gdal_translate -q -ot CFloat32 '" + sampleData("elevation.tif").string() + "' '" + source + "'");
  // The path goes between these two parts. The first opens the quotation mark around it and the
  // second closes it.
  const std::string sum = "gdalinfo -checksum '", grep = "' | grep Checksum";
  // Neither converting nor cutting may change the cells. All four combinations are compared with
  // the source by checksum, and the extent covers the whole world, so even a cut has nothing to
  // take away.
  for (const bool converts : {false, true}) {
    for (const bool isCut : {false, true}) {
      std::filesystem::remove_all(package), std::filesystem::create_directory(package);
      Options options;
      options.copyDataA = converts;
      if (isCut) options.extent = create<IEnvelope>(CLSID_Envelope);
      ASSERT_TRUE(!isCut || options.extent->PutCoords(-180, -90, 180, 90) == S_OK);
      ASSERT_OK(pack({folder.file(L"radar.tif")}, options)) << converts << isCut;
      EXPECT_EQ(run(sum + (package / copies.at(0)).string() + grep), run(sum + source + grep));
    }
  }
}

// What the extent cuts out of a rotated raster lies in rows that run east.
TEST_F(Packing, RotatedRastersAreCutWithAWarning) {
  const std::string place = folder.path().string();
  // The rotation is written into a VRT and then made into a TIFF. With these numbers a step of one
  // column goes 0.1 east and 0.05 north, so the rows climb by about 27 degrees.
  run("cd '" + place + "' && gdal_translate -q -of VRT '" + sampleData("elevation.tif").string() +
      "' t.vrt && sed -i 's|<GeoTransform>.*</GeoTransform>|<GeoTransform>10, 0.1, 0.05, 10, 0.05, -0.1</GeoTransform>|' "
      "t.vrt && gdal_translate -q t.vrt turned.tif");
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const RunningMessages running(messages.get());
  Options options;
  options.extent = create<IEnvelope>(CLSID_Envelope);
  ASSERT_OK(options.extent->PutCoords(10.5, 9.5, 11, 10));
  ASSERT_OK(pack({folder.file(L"turned.tif")}, options));
  // The packing succeeds and the change is told as a message, so the warning has to be looked for
  // among the messages and not in the result.
  EXPECT_NE(textOf(messages.get(), 0).find("the direction of its rows"), std::string::npos)
      << textOf(messages.get(), 0);
}

// A band is packed with its raster.
TEST_F(Packing, BandsAreThoseOfThePackedRaster) {
  // The band is asked for before its raster. Both must lead to one copy, so the band's path is
  // that of the raster with /Band_1 behind it, whether or not data are converted.
  std::filesystem::copy(sampleData("elevation.tif"), folder.path() / "elevation.tif");
  for (const bool converts : {false, true}) {
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    Options options;
    options.copyDataA = converts;
    EXPECT_OK(pack({folder.file(L"elevation.tif/Band_1"), folder.file(L"elevation.tif")}, options));
    // Ends the test here if a copy is missing, since the next line reads both entries.
    ASSERT_EQ(copies.size(), 2U);
    EXPECT_EQ(copies[0], copies[1] + "/Band_1");
  }
}

TEST_F(Packing, FullDisksAreToldWithTheNameOfTheDataset) {
  createPoints(L"points", 3000);
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  // Only the soft limit is lowered. The hard limit stays as it was, because an ordinary process
  // could not raise it again.
  const rlimit small{300'000, before.rlim_max};
  // A write beyond the limit raises SIGXFSZ, which would end the process. With the signal ignored
  // the write fails with an error that the packing can report.
  std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  const HRESULT result = pack({path(L"points")});
  // Restored before anything is checked, so that the test's own output is not held to the limit.
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_TRUE(FAILED(result));
  EXPECT_NE(pendingError().find("city.gdb/points' could not be packaged. "), std::string::npos);
  // The same package folder is used again without being emptied here, so the failed run must have
  // left nothing in the way.
  EXPECT_OK(pack({path(L"points")}));  // the place is free again
}

// Wherever the room ends, also for the indexes behind all rows.
TEST_F(Packing, FullDisksLeaveAllOrNothing) {
  std::vector<std::wstring> all;
  for (int i = 0; i < 20; ++i) {
    const std::wstring name = L"points" + std::to_wstring(i);
    createPoints(name.c_str(), 3);
    all.push_back(path(name));
  }
  rlimit before{};
  getrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, SIG_IGN);
  int failed = 0;
  // Twelve limits from 400,000 to 2,050,000 bytes, so that the room runs out at different stages
  // of the work on the twenty tables.
  for (rlim_t size = 400'000; size < 2'200'000; size += 150'000) {
    const rlimit small{size, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    const HRESULT result = pack(all);
    setrlimit(RLIMIT_FSIZE, &before);
    pendingError();
    failed += FAILED(result);
    // A run that fails must leave the folder empty, and one that succeeds must leave something in
    // it. Which of the two happens at a given size is not laid down.
    EXPECT_EQ(std::filesystem::is_empty(package), FAILED(result)) << size;
    std::filesystem::remove_all(package);
    std::filesystem::create_directory(package);
  }
  // Without a single failure the limits would have been too wide to test anything.
  EXPECT_GT(failed, 0);
}

// The table is long enough for the tracker to be asked again while rows are being copied.
// Cancelling there must end the run with E_ABORT and remove the table that was begun.
TEST_F(Packing, CancelledRunsEndAmongTheRowsAndLeaveNoTable) {
  createPoints(L"points", 20'000);
  int asked = 0;  // the sixth time is the second one after the row copy has begun
  // The tracker passes the number of the question, counted from 1. The answers to the first five
  // are to go on, the sixth is to stop.
  const auto cancel = make<AskedTracker>([&](int time) { return (asked = time) < 6; });
  RunPlace place{package.wstring()};
  place.trackCancel = cancel.get();
  EXPECT_EQ(consolidation::makePackage(packageRun, place, {},
                                       [&] { copyData(packageRun, dataset(path(L"points"))); }),
            E_ABORT);
  // After the refusal nobody asks again: the run ends at once and does not start on further work.
  EXPECT_EQ(asked, 6);
  EXPECT_FALSE(holds("points"));
}

TEST_F(Packing, SourcesStayAsTheyWere) {
  createPoints(L"points", 50);
  closeWorkspace();
  const std::string source = (folder.path() / "city.gdb").string();
  // Sorting makes the two listings comparable. Since the files are listed as well as hashed, one
  // that was added or removed would show up just like a changed one.
  const std::string sums = "cd " + source + " && find . -type f | sort | xargs sha256sum";
  const std::string before = run(sums);
  // Without write permission the source must still open and be read to its end, so the packing
  // cannot rely on leaving a lock or a log beside it.
  run("chmod -R a-w " + source);
  EXPECT_OK(pack({path(L"points")}));
  EXPECT_EQ(run(sums), before);
  // Given back so that the scratch folder can be deleted.
  run("chmod -R u+w " + source);
}

// Whoever may see other rows brings them.
TEST_F(PackedServers, OnServerEachLoginBringsTheRowsThatItSees) {
  // Roles belong to the whole PostgreSQL server and not to one database, so their names are built
  // from the name of this test's own.
  const std::string one = onServer->name() + "_one", two = onServer->name() + "_two";
  ASSERT_EQ(
      onServer->ask(
          "CREATE ROLE " + one + " LOGIN PASSWORD 'x'; CREATE ROLE " + two +
          " LOGIN PASSWORD 'x'; CREATE TABLE notes (id serial PRIMARY KEY, who name, note text); INSERT "
          "INTO notes (who, note) VALUES ('" +
          one + "', 'a'), ('" + two +
          "', 'b'); ALTER TABLE notes ENABLE ROW LEVEL SECURITY; CREATE POLICY own ON notes USING (who = "
          "current_user); GRANT SELECT ON notes TO PUBLIC"),
      "");
  std::vector<std::wstring> sources;
  for (const std::string& user : {one, two}) {
    const auto connection = onServer->connection();
    connection->SetProperty(L"USER", Variant(fromUtf8(user).c_str()));
    connection->SetProperty(L"PASSWORD", Variant(L"x"));
    const std::wstring name = user == one ? L"one" : L"two";
    // Each login gets a connection file of its own, one.pld and two.pld, which differ in user but
    // lead to the same database.
    ASSERT_OK(factory->Create(folder.path().wstring().c_str(), name.c_str(), connection.get(), 0, nullptr));
    sources.push_back(folder.file((name + L".pld/public.notes").c_str()));
  }
  ASSERT_OK(pack(sources, copyingAll()));
  std::string notes;
  for (const std::string& copy : copies) {
    // The last slash parts the geodatabase from its table, so the names need not be known
    // beforehand, whatever number the second copy was given.
    const std::string table = copy.substr(copy.rfind('/') + 1);
    notes += askSqlite((package / copy.substr(0, copy.rfind('/')) / "geodatabase.gpkg").string(),
                       "SELECT note FROM " + table);
  }
  // The first copy gives a and the second b. A shared copy would give the same letter twice, and
  // one that ignored the policy would give both letters each time.
  EXPECT_EQ(notes, "ab") << copies[0] << " " << copies[1];
  closeWorkspace();
  // PostgreSQL does not drop a role that still owns something or holds rights, so these are
  // removed first.
  onServer->ask("DROP OWNED BY " + one + ", " + two + " CASCADE; DROP ROLE " + one + ", " + two);
}

}  // namespace
}  // namespace qiro::test
