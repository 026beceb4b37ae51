/*
 * Copies datasets through GeoprocessingUtil::CopyData and checks what arrived, mostly by asking
 * the SQLite file or the folder directly and not the library that wrote them. A test builds its
 * source in the fixture's folder, names source and target, and calls copy(), which fills in the
 * arguments that the test does not care about. The result code is part of what is checked: S_FALSE
 * means that the call went through but something was left out. What was left out or renamed is
 * told through Losses, whose listener stays set until it is replaced, so tests that set one take
 * it away again.
 */
#include "qiro/utilities/copydata.h"

#include <sys/resource.h>

#include <csignal>
#include <fstream>
#include <iostream>
#include <set>
#include <thread>

#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/utilities.h"
#include "platform/text/stringarray.h"
#include "tests/support/geodatabase.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

// The optional arguments of a copy. Tests set the ones they need by name, which C++ allows only in
// the order of declaration. The pointers do not own anything, so the arrays and the envelope must
// outlive the call.
struct Wishes {
  IArray* keep = nullptr;
  IEnvelope* extent = nullptr;
  bool schemaOnly = false;
  bool keepNames = false;
  // These two belong together by position: a dataset named in the first list gets the name at the
  // same place in the second.
  StringArray from{}, to{};
  IArray *sources = nullptr, *copies = nullptr;
};

class CopyData : public Geodatabase {
 protected:
  // For sources and targets that are known by their path, such as text files, plain folders and
  // single files. nameOf is for datasets that are already open.
  static ComPtr<IName> nameAt(const std::wstring& path) {
    ComPtr<IName> name;
    EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)->GetNameForPath(path.c_str(), name.out()));
    return name;
  }
  static ComPtr<IName> nameOf(IUnknown* dataset) {
    ComPtr<IName> name;
    EXPECT_OK(query<IDataset>(dataset)->get_FullName(name.out()));
    return name;
  }
  // A new geodatabase in the folder, and its name.
  ComPtr<IName> newPackage(const wchar_t* name = L"out.gpkg") {
    ComPtr<IWorkspaceName> made;
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory)
                  ->Create(folder.path().wstring().c_str(), name, nullptr, 0, made.out()));
    return query<IName>(made);
  }
  // Both paths are relative to the test's folder. The target path also carries the name that the
  // copy shall have, while the target itself is the workspace, folder or feature dataset that
  // takes it.
  HRESULT copy(const ComPtr<IName>& source, const wchar_t* sourcePath, const wchar_t* targetPath,
               const ComPtr<IName>& target, const Wishes& wishes = {}) {
    ComPtr<IStringArray> from, to;
    wishes.from.copyTo(from.out()), wishes.to.copyTo(to.out());
    return GeoprocessingUtil::CopyData(
        source.get(), folder.file(sourcePath).c_str(), nullptr, folder.file(targetPath).c_str(), target.get(),
        wishes.keep, L"", wishes.extent, wishes.schemaOnly, true, nullptr, wishes.sources, wishes.copies,
        wishes.keepNames, from.get(), to.get(), nullptr, nullptr);
  }
  // Takes a file name relative to the folder and hides the function of the same name in
  // Geodatabase, which the server tests therefore call with its class name.
  std::string ask(const char* file, const std::string& sql) {
    return askSqlite((folder.path() / file).string(), sql);
  }
  // Lists the registered tables in one line, without those whose names begin with qiro. They are
  // sorted by bytes, so capitals come before small letters in the expected texts.
  std::string tablesIn(const char* file) {
    return ask(file,
               "SELECT group_concat(table_name, \" \") FROM (SELECT table_name FROM gpkg_contents WHERE "
               "table_name NOT LIKE \"qiro%\" ORDER BY 1)");
  }
  // Relates the OBJECTID of the origin to the NUM field of the destination, so every table used as
  // a destination needs a field of that name.
  void relate(const wchar_t* name, const ComPtr<ITable>& origin, const ComPtr<ITable>& destination) {
    ComPtr<IRelationshipClass> relationship;
    ASSERT_OK(features->CreateRelationshipClass(name, query<IObjectClass>(origin).get(),
                                                query<IObjectClass>(destination).get(), L"f", L"b", 2,
                                                L"OBJECTID", L"NUM", relationship.out()));
  }
  ComPtr<IFeatureDataset> makeDataset(const wchar_t* name) {
    ComPtr<IFeatureDataset> dataset;
    EXPECT_OK(features->CreateFeatureDataset(name, spatialReferenceOf(4326).get(), dataset.out()));
    return dataset;
  }
  static ComPtr<ITable> makeMember(IFeatureDataset& dataset, const wchar_t* name) {
    ComPtr<IFeatureClass> made;
    EXPECT_OK(dataset.CreateFeatureClass(
        name, makeFields({shapeField(qiroGeometryPoint), makeField(L"NUM", qiroFieldTypeInteger)}).get(),
        nullptr, nullptr, qiroFTSimple, L"Shape", L"", made.out()));
    return query<ITable>(made);
  }
  void fillWorkspace();
};

// 50 classes and tables in and outside of feature datasets, each related to the one before it.
void CopyData::fillWorkspace() {
  ComPtr<ITable> before;
  const auto water = makeDataset(L"Water");
  for (int i = 0; i < 50; ++i) {
    const std::wstring name = L"class" + std::to_wstring(i);
    ComPtr<ITable> table;
    // The remainder decides the kind: 0 makes a class outside of datasets, 1 a member of Water, 2
    // a plain table. For example 48 is a class of its own, 49 a member and 47 a table.
    if (i % 3 == 0)
      table = createPoints(name.c_str(), 20 + i);
    else if (i % 3 == 1)
      table = makeMember(*water, name.c_str());
    else
      table = createTable(name.c_str(), makeFields({makeField(L"NUM", qiroFieldTypeInteger)}));
    if (i % 3 != 0) {
      ComPtr<ICursor> rows;
      ComPtr<IRowBuffer> row;
      ASSERT_OK(table->Insert(VARIANT_TRUE, rows.out()));
      ASSERT_OK(table->CreateRowBuffer(row.out()));
      // Tables that createPoints did not fill get as many rows as their number says, so class49
      // has 49. The values k * i differ from table to table, which would show rows that landed in
      // the wrong one.
      for (int k = 0; k < i; ++k) {
        ASSERT_OK(setValue(row.get(), L"NUM", Variant(k * i)));
        if (i % 3 == 1) setValue(row.get(), L"Shape", pointAt(k, i));
        ASSERT_OK(rows->InsertRow(row.get(), nullptr));
      }
      ASSERT_OK(rows->Flush());
    }
    // The first class has none before it, so 50 classes give 49 relationships.
    if (before) relate((L"rel" + std::to_wstring(i)).c_str(), before, table);
    before = table;
  }
}

// One file that cannot be read does not keep the others back. Alone it is a failure.
TEST_F(CopyData, OfAFolderNamesWhatCannotBeRead) {
  // Static, because the listener below is a lambda without captures and can reach only what is not
  // a local variable.
  static std::vector<std::wstring> told;
  const auto data = folder.path() / "data";
  std::filesystem::create_directory(data);
  for (const char* const name : {"good", "headless", "halved"})
    run("ogr2ogr '" + (data / name).string() + ".shp' '" + sampleData("africa.gpkg").string() +
        "' countries");
  // The header of a shapefile has 100 bytes, so with 50 there is not even a complete header. The
  // second file keeps its shapes but loses half of its attribute table, so the damage lies deeper
  // in the data.
  std::filesystem::resize_file(data / "headless.shp", 50);
  std::filesystem::resize_file(data / "halved.dbf", std::filesystem::file_size(data / "halved.dbf") / 2);
  std::ofstream(data / "good.kml") << "<kml/>";
  const auto source = nameAt(data.wstring());  // loads who else would listen
  Losses::tellThrough([](const std::wstring& sentence) { told.push_back(sentence); });
  EXPECT_EQ(copy(source, L"data", L"out.gpkg", newPackage()), S_FALSE);
  EXPECT_EQ(tablesIn("out.gpkg"), "good");
  // Each damaged file is named exactly once, neither passed over nor told again when several steps
  // fail on it.
  for (const wchar_t* const name : {L"headless", L"halved"})
    EXPECT_EQ(std::ranges::count_if(told, [&](const auto& words) { return words.starts_with(name); }), 1);
  EXPECT_TRUE(told.back().ends_with(L"the copy does not have 'good.kml'.")) << narrow(told.back());
  EXPECT_TRUE(FAILED(copy(nameAt((data / "halved.shp").wstring()), L"data/halved.shp", L"out.gpkg/halved",
                          nameAt(folder.file(L"out.gpkg")))));
  // The listener outlives the test unless it is taken away, and would then collect what later
  // tests lose.
  Losses::tellThrough(nullptr);
}

// All roads that a whole geodatabase can take, compared with plain SQLite.
TEST_F(CopyData, AWholeWorkspaceArrivesRowByRow) {
  fillWorkspace();
  const auto source = nameOf(workspace.get());
  ASSERT_OK(copy(source, L"city.gdb", L"out.gpkg", newPackage()));
  // The target is named by the source geodatabase, since town.gdb does not exist yet. The path
  // tells where the new one goes, which is beside city.gdb.
  ASSERT_OK(copy(source, L"city.gdb", L"town.gdb", nameAt(folder.file(L"city.gdb"))));
  for (const char* const file : {"out.gpkg", "town.gdb/geodatabase.gpkg"}) {
    SCOPED_TRACE(file);
    // Attaches the source and counts, for each class, the rows that are in one file but not in the
    // other. EXCEPT works in one direction only, so both are asked. The sum is 0 only if no class
    // differs, and the "0" added at the end completes the last plus sign.
    std::string sql = "ATTACH \"" + this->file() + "\" AS s; SELECT ";
    for (int i = 0; i < 50; ++i) {
      const std::string name = "class" + std::to_string(i);
      sql += "(SELECT count(*) FROM (SELECT * FROM main." + name + " EXCEPT SELECT * FROM s." + name +
             ")) + (SELECT count(*) FROM (SELECT * FROM s." + name + " EXCEPT SELECT * FROM main." + name +
             ")) + ";
    }
    EXPECT_EQ(ask(file, sql + "0"), "0");
    // Two empty tables would also count as equal. This makes sure that there were rows to compare.
    EXPECT_EQ(ask(file, "SELECT count(*) FROM class49"), "49");
    // The percent sign is the place for the database, main or s, so that one text serves for both
    // sides of the comparison.
    for (const char* const what :
         {"name, origin, destination FROM %.qiro_relationships",
          "table_name, feature_dataset FROM %.qiro_datasets", "table_name, data_type FROM %.gpkg_contents"}) {
      const auto in = [&](const char* place) {
        std::string text = what;
        return "SELECT " + text.replace(text.find('%'), 1, place);
      };
      EXPECT_EQ(ask(file, "ATTACH \"" + this->file() + "\" AS s; SELECT count(*) FROM (" + in("main") +
                              " EXCEPT " + in("s") + ")"),
                "0");
      EXPECT_EQ(ask(file, "ATTACH \"" + this->file() + "\" AS s; SELECT count(*) FROM (" + in("s") +
                              " EXCEPT " + in("main") + ")"),
                "0");
    }
    EXPECT_EQ(ask(file, "SELECT count(*) FROM qiro_relationships"), "49");
  }
}

class CopyFeatureDataset : public OfEveryKind<CopyData> {};
INSTANTIATE_FOR_KINDS(CopyFeatureDataset);

TEST_P(CopyFeatureDataset, NamesWhatLiesInIt) {
  const auto roads = makeDataset(L"Roads");
  makeMember(*roads, L"Roads_lines"), makeMember(*roads, L"Bridges");
  const auto target = newPackage();
  ASSERT_OK(copy(nameOf(roads.get()), L"city.gdb/Roads", L"out.gpkg/Streets", target));
  // A member whose name begins with that of its dataset has this part replaced, so Roads_lines
  // becomes Streets_lines. Any other gets the new name in front, so Bridges becomes
  // Streets_Bridges. This way a second copy does not collide with the first.
  EXPECT_EQ(tablesIn("out.gpkg"), "Streets_Bridges Streets_lines");
  EXPECT_EQ(
      ask("out.gpkg", "SELECT DISTINCT feature_dataset FROM qiro_datasets WHERE feature_dataset <> \"\""),
      "Streets");
  // With keepNames the members keep their own names. The list of new names still applies, and
  // finds Bridges although it is written in capitals there.
  ASSERT_OK(copy(nameOf(roads.get()), L"city.gdb/Roads", L"out.gpkg/Ways", target,
                 {.keepNames = true, .from = {L"BRIDGES"}, .to = {L"Crossings"}}));
  EXPECT_EQ(tablesIn("out.gpkg"), "Crossings Roads_lines Streets_Bridges Streets_lines");
}

class CopyDataOnServer : public CopyData {
  Kind kind() const override { return Kind::server; }
};

TEST_F(CopyDataOnServer, GoesIntoTheSchemaThatIsNamed) {
  ASSERT_EQ(Geodatabase::ask("CREATE SCHEMA water"), "");
  const auto points = nameOf(createPoints(L"points", 3).get());
  // On a server the part before the dot is a schema. It was created above, and the table has to
  // land there and not under a name with a dot in it.
  ASSERT_OK(copy(points, L"city.pld/points", L"city.pld/water.wells", nameOf(workspace.get())));
  EXPECT_EQ(Geodatabase::ask("SELECT count(*) FROM water.wells"), "3");
}

TEST_F(CopyDataOnServer, TellsWhereEachDatasetWent) {
  const auto roads = makeDataset(L"Roads");
  makeMember(*roads, L"lines");
  const auto sources = create<IArray>(CLSID_Array), copies = create<IArray>(CLSID_Array);
  ASSERT_OK(copy(nameOf(roads.get()), L"city.pld/Roads", L"out.gpkg/Roads", newPackage(),
                 {.sources = sources.get(), .copies = copies.get()}));
  // Two entries fit the dataset and its one member. Both arrays have to be equally long, so that a
  // source can be matched with its copy.
  EXPECT_EQ(countOf(sources.get()), 2);
  EXPECT_EQ(countOf(copies.get()), 2);
}

// Files know no owners: a dot is a letter there.
TEST_F(CopyData, KeepsBothPartsOfANameWithADot) {
  // The tables are made by plain SQL behind the library's back. The workspace is closed before and
  // opened after, so that it reads the list of tables anew.
  closeWorkspace();
  EXPECT_EQ(askSqlite(file(),
                      "CREATE TABLE [roads.2023] (id INTEGER PRIMARY KEY, n INTEGER); "
                      "CREATE TABLE [rivers.2023] (id INTEGER PRIMARY KEY, n INTEGER)"),
            "");
  openWorkspace();
  ASSERT_OK(copy(nameOf(workspace.get()), L"city.gdb", L"out.gpkg", newPackage()));
  // Both names end in the same part. If the word before the dot were dropped as an owner, both
  // tables would be called 2023 and collide. Instead the dot becomes an underscore.
  EXPECT_EQ(tablesIn("out.gpkg"), "rivers_2023 roads_2023");

  // Who takes the schema alone hears it, too.
  static std::wstring told;
  const auto schemas = newPackage(L"schemas.gpkg");
  Losses::tellThrough([](const std::wstring& sentence) { told += sentence; });
  EXPECT_OK(copy(nameOf(workspace.get()), L"city.gdb", L"schemas.gpkg", schemas, {.schemaOnly = true}));
  Losses::tellThrough(nullptr);
  EXPECT_NE(told.find(L"'roads.2023' is 'roads_2023'"), told.npos) << narrow(told);
}

TEST_F(CopyData, KeepsWhatIsListedAndRelated) {
  const auto roads = makeDataset(L"Roads");
  const auto a = makeMember(*roads, L"a"), b = makeMember(*roads, L"b"), c = makeMember(*roads, L"c"),
             d = makeMember(*roads, L"d");
  // The first two relationships form a circle, so whoever follows them has to remember what was
  // visited. The third connects two classes that have nothing to do with the listed one.
  relate(L"a_b", a, b), relate(L"b_a", b, a), relate(L"c_d", c, d);
  const auto keep = create<IArray>(CLSID_Array);
  keep->Add(nameOf(a.get()).get());
  ASSERT_OK(
      copy(nameOf(roads.get()), L"city.gdb/Roads", L"out.gpkg/Roads", newPackage(), {.keep = keep.get()}));
  // Only a was listed. The class b comes along because it is related to a, and c and d stay behind
  // together with their relationship.
  EXPECT_EQ(tablesIn("out.gpkg"), "a b");
  EXPECT_EQ(ask("out.gpkg", "SELECT group_concat(name, \" \") FROM qiro_relationships"), "a_b b_a");
}

// Other programs delete tables, and know nothing of relationships.
TEST_F(CopyData, GoesOnWhereARelationshipHasLostATable) {
  const auto number = makeField(L"NUM", qiroFieldTypeInteger);
  relate(L"owned", createTable(L"owners", makeFields({number})), createPoints(L"lots", 3));
  closeWorkspace();
  // Removes the table and its entry in the list of contents, but leaves the relationship, which
  // now points to an origin that does not exist.
  EXPECT_EQ(askSqlite(file(), "DROP TABLE owners; DELETE FROM gpkg_contents WHERE table_name = \"owners\""),
            "");
  openWorkspace();
  ASSERT_OK(copy(nameAt(folder.file(L"city.gdb/lots")), L"city.gdb/lots", L"out.gpkg/lots", newPackage()));
  // The single class above is copied with success. For the whole geodatabase the broken
  // relationship cannot come along, so the answer is S_FALSE, but lots has to arrive all the same.
  EXPECT_EQ(copy(nameOf(workspace.get()), L"city.gdb", L"all.gpkg", newPackage(L"all.gpkg")), S_FALSE);
  EXPECT_EQ(tablesIn("out.gpkg") + " " + tablesIn("all.gpkg"), "lots lots");
}

TEST_F(CopyData, ExtractsUnderTheWantedName) {
  const auto points = createPoints(L"points", 10);
  const auto files = query<ITableAttachments>(points);
  ComPtr<IAttachmentManager> manager;
  ASSERT_OK(files->AddAttachments());
  ASSERT_OK(files->get_AttachmentManager(manager.out()));
  // One parent lies outside of the extent used below and one inside, so the copy may have only the
  // attachment of the second.
  for (const std::int32_t parent : {1, 5}) {
    std::int32_t id = 0;
    ASSERT_OK(manager->AddAttachment(parent, create<IAttachment>(CLSID_Attachment).get(), &id));
  }
  const auto extent = makeEnvelope({2.5, 2.5, 5.5, 5.5});
  const auto target = newPackage();
  ASSERT_OK(
      copy(nameOf(points.get()), L"city.gdb/points", L"out.gpkg/some", target, {.extent = extent.get()}));
  ASSERT_OK(copy(nameOf(points.get()), L"city.gdb/points", L"out.gpkg/none", target, {.schemaOnly = true}));
  EXPECT_EQ(ask("out.gpkg", "SELECT group_concat(NUM) FROM some"), "3,4,5");
  // The attachment still names 5 as its parent, although that feature is the third one in the
  // copy. Renumbered rows would tear the two apart.
  EXPECT_EQ(ask("out.gpkg", "SELECT REL_OBJECTID FROM some__ATTACH"), "5");
  // Asking both tables also shows that they exist, as a missing one would give an error in place
  // of 0.
  EXPECT_EQ(ask("out.gpkg", "SELECT (SELECT count(*) FROM none) + (SELECT count(*) FROM none__ATTACH)"), "0");

  // Into a feature dataset of the target.
  ComPtr<IUnknown> opened;
  ComPtr<IFeatureDataset> places;
  ASSERT_OK(target->Open(opened.out()));
  ASSERT_OK(query<IFeatureWorkspace>(opened)->CreateFeatureDataset(L"Places", spatialReferenceOf(4326).get(),
                                                                   places.out()));
  ASSERT_OK(copy(nameOf(points.get()), L"city.gdb/points", L"out.gpkg/Places/inside", nameOf(places.get()),
                 {.schemaOnly = true}));
  EXPECT_EQ(ask("out.gpkg", "SELECT feature_dataset FROM qiro_datasets WHERE table_name = \"inside\""),
            "Places");
}

TEST_F(CopyData, LeavesNothingWhenANameIsTakenOrTheToolCancelled) {
  const auto points = createPoints(L"points", 10);
  const auto target = newPackage();
  const auto name = nameOf(points.get());
  ASSERT_OK(copy(name, L"city.gdb/points", L"out.gpkg/points", target));
  EXPECT_TRUE(FAILED(copy(name, L"city.gdb/points", L"out.gpkg/points", target)));
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  cancel->Cancel();
  // Makes the cancelled tracker known as that of the running tool for as long as this object
  // lives. It has to be alive during both copies that follow.
  const RunningTracker running(cancel.get());
  EXPECT_EQ(copy(name, L"city.gdb/points", L"out.gpkg/more", target), E_ABORT);
  EXPECT_EQ(copy(nameOf(workspace.get()), L"city.gdb", L"b.gdb", nameOf(workspace.get())), E_ABORT);
  EXPECT_EQ(tablesIn("out.gpkg"), "points");
  int entries = 0;
  // Counts what does not begin with the name of the package, so files that SQLite may put beside
  // it do not matter. A b.gdb left over from the cancelled copy would make it two.
  for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
    entries += entry.path().filename().string().find("out.gpkg") != 0;
  EXPECT_EQ(entries, 1);  // city.gdb
}

// No file may grow beyond a limit: to the writer it looks like a full disk.
TEST_F(CopyData, SaysWhatTheDiskRefused) {
  // So many points need more room than the 400000 bytes allowed below, so the copy has to fail
  // while it is writing.
  const auto points = nameOf(createPoints(L"points", 20000).get());
  const auto target = newPackage();
  const auto copyOnFullDisk = [&] {
    // A write beyond the limit sends SIGXFSZ, which ends the process by default. Ignored, the
    // write itself fails instead, and the code under test gets to see the error.
    std::signal(SIGXFSZ, SIG_IGN);
    const rlimit limit{400'000, 400'000};
    setrlimit(RLIMIT_FSIZE, &limit);
    const HRESULT result = copy(points, L"city.gdb/points", L"out.gpkg/points", target);
    // EXPECT_EXIT compares its pattern with what the child process writes to the error stream, so
    // the message has to go there.
    std::cerr << pendingError();
    // Leaves without running destructors, so the child does not delete the folder that the parent
    // still uses. The exit code is 0 when the copy failed, as it should.
    std::_Exit(FAILED(result) ? 0 : 1);
  };
  // The lambda runs in a process of its own, so the limit and the ignored signal end with it and
  // do not reach other tests.
  EXPECT_EXIT(copyOnFullDisk(), ::testing::ExitedWithCode(0),
              "out.gpkg. cannot be read or written|disk is full");
  EXPECT_EQ(tablesIn("out.gpkg"), "");
}

// Any folder may hold data, so its name is that of a file.
TEST_F(CopyData, PlainFoldersTakeAndGiveDatasets) {
  const auto points = createPoints(L"points", 10);
  ASSERT_OK(query<IMetadataAccess>(points)->put_Metadata(L"<metadata/>"));
  ComPtr<IRasterDataset> heights;
  ASSERT_OK(
      query<IRasterSaveAs>(relief())->SaveAs(L"heights", workspace.get(), L"TIFF", nullptr, heights.out()));
  std::filesystem::create_directory(folder.path() / "plain");
  const auto plain = nameAt(folder.file(L"plain"));
  ASSERT_OK(copy(nameOf(points.get()), L"city.gdb/points", L"plain/some.shp", plain));
  pendingError();  // of other tests
  ASSERT_OK(copy(nameOf(workspace.get()), L"city.gdb", L"plain", plain));
  EXPECT_EQ(pendingError(), "");
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "plain/some.shp"));
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "plain/points.shp"));
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "plain/heights.tif"));
  ASSERT_OK(copy(plain, L"plain", L"out.gpkg", newPackage()));
  EXPECT_EQ(tablesIn("out.gpkg"), "points some");
  // The values went from the geodatabase to a shapefile and from there to another geodatabase.
  // Equal sums show that the field survived both steps.
  EXPECT_EQ(ask("out.gpkg", "SELECT sum(NUM) FROM some"),
            ask("city.gdb/geodatabase.gpkg", "SELECT sum(NUM) FROM points"));

  ComPtr<IWorkspaceName> made;
  ComPtr<IUnknown> opened;
  ComPtr<IRasterDataset> arrived;
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"new", nullptr, 0, made.out()));
  ASSERT_OK(copy(plain, L"plain", L"new.gdb", query<IName>(made)));
  ASSERT_OK(query<IName>(made)->Open(opened.out()));
  EXPECT_OK(query<IRasterWorkspaceEx>(opened)->OpenRasterDataset(L"heights", arrived.out()));

  // What follows the dot is part of the name and no file type, so .shp is added and 2023 is not
  // replaced.
  EXPECT_OK(copy(nameOf(points.get()), L"city.gdb/points", L"plain/old.2023", plain));
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "plain/old.2023.shp"));
}

// Who asks for a text gets one, and who asks for a table of a geodatabase that.
TEST_F(CopyData, TextTablesBecomeWhatIsAskedFor) {
  std::ofstream(folder.path() / "cities.csv") << "name,size\nRiga,600\n";
  std::filesystem::create_directory(folder.path() / "backup");
  const auto text = nameAt(folder.file(L"cities.csv")), backup = nameAt(folder.file(L"backup"));
  EXPECT_OK(copy(text, L"cities.csv", L"backup/cities.csv", backup));
  // No file type is asked for here, so the table is written as towns.dbf, while the name with .csv
  // before gave a text file.
  EXPECT_OK(copy(text, L"cities.csv", L"backup/towns", backup));
  std::ofstream(folder.path() / "backup/older.csv") << "somebody's";
  // The first two ask for file types that are not written for a table. The third name is taken,
  // and the ten bytes of that file have to be untouched afterwards.
  for (const wchar_t* const refused : {L"backup/cities.xlsx", L"backup/cities.tab", L"backup/older.csv"})
    EXPECT_TRUE(FAILED(copy(text, L"cities.csv", refused, backup))) << narrow(refused);
  EXPECT_EQ(std::filesystem::file_size(folder.path() / "backup/older.csv"), 10);
  EXPECT_OK(copy(text, L"cities.csv", L"out.gpkg/cities", newPackage()));
  std::set<std::string> made;
  for (const auto& entry : std::filesystem::directory_iterator(folder.path() / "backup"))
    made.insert(entry.path().filename().string());
  // The refused copies must not leave anything under their names, and the text copy must not have
  // a cities.dbf beside it.
  EXPECT_TRUE(made.contains("cities.csv") && made.contains("towns.dbf") && !made.contains("cities.dbf") &&
              !made.contains("cities.xlsx") && !made.contains("cities.tab"));
  EXPECT_EQ(tablesIn("out.gpkg"), "cities");
}

TEST_F(CopyData, SaysWhatHasNoSchemaOfItsOwn) {
  std::ofstream(folder.path() / "notes.xls") << "x";
  const auto file = nameAt(folder.file(L"notes.xls"));
  // Such a file is copied as a whole or not at all, so there is nothing to give when only the
  // schema is wanted. The answer is S_FALSE and no file appears. No target is passed, because the
  // path alone says where the copy goes.
  EXPECT_EQ(copy(file, L"notes.xls", L"copy.xls", nullptr, {.schemaOnly = true}), S_FALSE);
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "copy.xls"));
  EXPECT_EQ(copy(file, L"notes.xls", L"copy.xls", nullptr), S_OK);
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "copy.xls"));
}

}  // namespace
}  // namespace qiro::test
