// Data that somebody prepared to reach other people's files, or to keep a program waiting for ever.
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/com/runningtracker.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/relationship.h"
#include "platform/os/files.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

TEST(OwnFiles, LieInTheFolderWhereTheDatasetLeads) {
  const TemporaryFolder folder;
  const auto path = [&](const char* name) { return fromUtf8((folder.path() / name).string()); };
  fs::create_directory(folder.path() / "data");
  for (const char* const name : {"data/a.shp", "data/a.prj", "b.prj"})
    std::ofstream(folder.path() / name) << name;
  fs::create_symlink(folder.path() / "data/a.shp", folder.path() / "a.shp");
  fs::create_symlink(folder.path() / "data/a.prj", folder.path() / "a.prj");
  fs::create_symlink("/dev/zero", folder.path() / "data/a.cpg");
  ASSERT_EQ(::mkfifo((folder.path() / "data/a.sbn").c_str(), 0600), 0);
  const struct {
    const char *dataset, *file;
    bool isOwn;
  } cases[] = {{"data/a.shp", "data/a.prj", true},  {"a.shp", "a.prj", true},
               {"a.shp", "b.prj", false},           {"data/a.shp", "b.prj", false},
               {"data/a.shp", "a.prj", true},       {"b.prj", "a.prj", false},
               {"data/a.shp", "data/a.cpg", false}, {"data/a.shp", "data/a.sbn", false},
               {"data/a.shp", "data/none", false}};
  for (const auto& test : cases) {
    std::string text;
    EXPECT_EQ(isOwnFile(path(test.dataset), path(test.file)), test.isOwn) << test.dataset << " " << test.file;
    EXPECT_EQ(readOwnFile(path(test.dataset), path(test.file), text), test.isOwn)
        << test.dataset << " " << test.file;
  }
  std::string text;
  EXPECT_FALSE(readOwnFile(path("data/a.shp"), path("data/a.prj"), text, 3));  // too long
}

class GeodatabasesOfStrangers : public Geodatabase {
 protected:
  HRESULT reopen() {
    closeWorkspace();
    const HRESULT hr = factory->OpenFromFile(path().c_str(), 0, workspace.out());
    if (FAILED(hr)) return hr;
    ComPtr<IEnumDatasetName> names;
    return workspace->get_DatasetNames(qiroDTAny, names.out());
  }
};

// SQLite deletes the file that a journal names at its end.
TEST_F(GeodatabasesOfStrangers, DeleteNoFileThatTheirJournalNames) {
  closeWorkspace();
  const std::string victim = (folder.path() / "letter.txt").string();
  std::ofstream(victim) << "dear";
  std::uint32_t sum = 0;
  for (const char c : victim) sum += static_cast<std::uint32_t>(c);
  const auto number = [](std::uint32_t value) {
    return std::string{static_cast<char>(value >> 24), static_cast<char>(value >> 16),
                       static_cast<char>(value >> 8), static_cast<char>(value)};
  };
  std::string journal = "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7" + std::string(504, '\0');
  journal += number(0) + victim + number(static_cast<std::uint32_t>(victim.size())) + number(sum) +
             "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7";
  std::ofstream(file() + "-journal", std::ios::binary) << journal;
  EXPECT_EQ(reopen(), E_ACCESSDENIED);
  EXPECT_NE(pendingError().find("letter.txt"), std::string::npos);
  EXPECT_TRUE(fs::exists(victim));
  fs::remove(file() + "-journal");
  EXPECT_OK(reopen());
}

// They say of any table that a dead run has left it.
TEST_F(GeodatabasesOfStrangers, DeleteNoTablesThatOthersPutThere) {
  for (const char* const record : {"-5* x", "-5 x", "5 x"}) {
    createPoints(L"results", 3);
    closeWorkspace();
    ask("INSERT INTO qiro_objects VALUES ('aside', 'results', '', CAST('" + std::string(record) +
        "' AS BLOB))");
    openWorkspace();
    ComPtr<ITable> results;
    ASSERT_OK(features->OpenTable(L"results", results.out())) << record;
    ASSERT_OK(query<IDataset>(results)->Delete());
  }
}

TEST_F(GeodatabasesOfStrangers, HaveNoListsWithoutEnd) {
  closeWorkspace();
  const std::string made =
      "PRAGMA writable_schema = on; DROP TABLE gpkg_contents; CREATE VIEW gpkg_contents AS WITH "
      "RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) SELECT 'a' || i AS table_name, "
      "'features' AS data_type, NULL AS identifier FROM n";
  ASSERT_EQ(askSqlite(file(), made), "");
  EXPECT_EQ(reopen(), STG_E_INVALIDHEADER);
  EXPECT_NE(pendingError().find("gpkg_contents"), std::string::npos);
}

// A few letters make values that fill the memory, or none for ever.
TEST_F(GeodatabasesOfStrangers, AreDescribedWithoutAllThatTheirViewsAndColumnsMake) {
  closeWorkspace();
  ASSERT_EQ(
      askSqlite(file(),
                "CREATE VIEW endless AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n) "
                "SELECT nullif(i, i) AS made FROM n; "
                "CREATE VIEW large AS SELECT zeroblob(500000000) AS made; "
                "CREATE VIEW small AS SELECT zeroblob(5) AS made; "
                "CREATE TABLE computed (id INTEGER PRIMARY KEY); INSERT INTO computed VALUES (1); "
                "ALTER TABLE computed ADD COLUMN made AS (zeroblob(500000000))"),
      "");
  openWorkspace();
  for (const auto& [view, type] : {std::pair(L"endless", qiroFieldTypeString),
                                   {L"large", qiroFieldTypeString},
                                   {L"computed", qiroFieldTypeString},
                                   {L"small", qiroFieldTypeBlob}}) {
    ComPtr<ITable> table;
    std::int32_t made = -1;
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    auto found = qiroFieldTypeUnknown;
    ASSERT_OK(features->OpenTable(view, table.out()));
    ASSERT_OK(table->FindField(L"made", &made));
    ASSERT_OK(table->get_Fields(fields.out()));
    ASSERT_OK(fields->get_Field(made, field.out()));
    ASSERT_OK(field->get_Type(&found));
    EXPECT_EQ(found, type) << narrow(view);
  }
}

// Attachments go with their table, and other tables are none.
TEST_F(GeodatabasesOfStrangers, MakeNoTableOfOthersAnAttachment) {
  createTable(L"results", makeFields({makeField(L"ID", qiroFieldTypeOID)}));
  const auto attached =
      query<ITableAttachments>(createTable(L"roads", makeFields({makeField(L"ID", qiroFieldTypeOID)})));
  ASSERT_OK(attached->AddAttachments());
  closeWorkspace();
  ASSERT_EQ(askSqlite(file(), "UPDATE qiro_relationships SET destination = 'results'"), "");
  openWorkspace();
  ComPtr<ITable> roads;
  ASSERT_OK(features->OpenTable(L"roads", roads.out()));
  ASSERT_OK(query<IDataset>(roads)->Delete());
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM results"), "0");
}

TEST_F(GeodatabasesOfStrangers, MakeNoFilesElsewhere) {
  closeWorkspace();
  fs::create_symlink(folder.path() / "made.txt", file() + "-lock");
  openWorkspace();
  createPoints(L"points", 3);
  closeWorkspace();
  EXPECT_FALSE(fs::exists(folder.path() / "made.txt"));
}

class FoldersOfStrangers : public GeodatabasesOfStrangers {
 protected:
  ComPtr<IFeatureWorkspace> openFolder(CLSID kind) {
    ComPtr<IWorkspace> found;
    EXPECT_OK(create<IWorkspaceFactory>(kind)->OpenFromFile(fromUtf8(folder.path().string()).c_str(), 0,
                                                            found.out()));
    return query<IFeatureWorkspace>(found);
  }
};

TEST_F(FoldersOfStrangers, NeverKeepWaiting) {
  for (const char* const name : {"a.shp", "a.dbf", "b.dbf", "c.csv"})
    ASSERT_EQ(::mkfifo((folder.path() / name).c_str(), 0444), 0);
  fs::create_symlink("/dev/zero", folder.path() / "d.csv");
  const auto shapes = openFolder(CLSID_ShapefileWorkspaceFactory);
  ComPtr<IEnumDatasetName> names;
  EXPECT_OK(query<IWorkspace>(shapes)->get_DatasetNames(qiroDTAny, names.out()));
  ComPtr<IDatasetName> name;
  while (names && names->Next(name.out()) == S_OK) {
  }
  ComPtr<ITable> table;
  for (const wchar_t* const each : {L"a.shp", L"a.dbf", L"b.dbf"})
    EXPECT_NE(shapes->OpenTable(each, table.out()), S_OK) << narrow(each);
  const auto texts = openFolder(CLSID_TextFileWorkspaceFactory);
  for (const wchar_t* const each : {L"c.csv", L"d.csv"})
    EXPECT_NE(texts->OpenTable(each, table.out()), S_OK) << narrow(each);
  pendingError();
}

// Whoever edits a stranger's shapes must not change a table elsewhere.
TEST_F(FoldersOfStrangers, HaveNoPartsElsewhere) {
  const auto shapes = openFolder(CLSID_ShapefileWorkspaceFactory);
  ComPtr<ITable> table;
  ComPtr<IFeatureClass> made;
  ASSERT_OK(shapes->CreateFeatureClass(L"a.shp", makeFields({shapeField(qiroGeometryPoint)}).get(), nullptr,
                                       nullptr, qiroFTSimple, L"Shape", L"", made.out()));
  made = nullptr;
  fs::create_directory(folder.path() / "home");
  for (const char* const part : {"a.dbf", "a.shx"}) {
    fs::rename(folder.path() / part, folder.path() / "home" / part);
    fs::create_symlink(folder.path() / "home" / part, folder.path() / part);
    EXPECT_EQ(shapes->OpenTable(L"a.shp", table.out()), E_ACCESSDENIED) << part;
    pendingError();
    table = nullptr;
    fs::remove(folder.path() / part);
    fs::rename(folder.path() / "home" / part, folder.path() / part);
  }
  EXPECT_OK(shapes->OpenTable(L"a.shp", table.out()));
}

// A few bytes that stand for many gigabytes, or for more fields than there is room for.
TEST_F(FoldersOfStrangers, HoldNoMoreThanTheirFilesDo) {
  constexpr int kPoints = 200'000, kRows = 2000;
  ASSERT_NE(answerOf("python3 - '" + folder.path().string() + "' <<'END'\nPOINTS, ROWS = " +
                     std::to_string(kPoints) + ", " + std::to_string(kRows) + R"(
import struct, sys
line = struct.pack("<i4d3i", 3, 0, 0, 1, 1, 1, POINTS, 0) + struct.pack("<2d", 0, 1) * POINTS
def head(size): return struct.pack(">7i", 9994, 0, 0, 0, 0, 0, size // 2) + struct.pack("<2i8d", 1000, 3, 0, 0, 1, 1, 0, 0, 0, 0)
def write(ending, data): open(sys.argv[1] + "/a." + ending, "wb").write(data)
write("shp", head(108 + len(line)) + struct.pack(">2i", 1, len(line) // 2) + line)
write("shx", head(100 + 8 * ROWS) + struct.pack(">2i", 50, len(line) // 2) * ROWS)
write("dbf", struct.pack("<4BI2H20x", 3, 126, 1, 1, ROWS, 65, 2) + struct.pack("<11sc4xBB14x", b"N", b"C", 1, 0) + b"\r" + b" 1" * ROWS)
write("csv", b"," * 1000000)
print("made")
END
)"),
            "");
  ComPtr<ITable> table;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  ASSERT_OK(openFolder(CLSID_ShapefileWorkspaceFactory)->OpenTable(L"a.shp", table.out()));
  ASSERT_OK(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
  int rows = 0;
  for (Variant shape; cursor->NextRow(row.out()) == S_OK && row->get_Value(1, shape.out()) == S_OK;) ++rows;
  EXPECT_LT(rows, 100);
  EXPECT_NE(pendingError().find("in one place"), std::string::npos);
  EXPECT_NE(openFolder(CLSID_TextFileWorkspaceFactory)->OpenTable(L"a.csv", table.out()), S_OK);
  EXPECT_NE(pendingError().find("more columns"), std::string::npos);
}

TEST_F(FoldersOfStrangers, ShapefilesThatAreLinksChangeWhereTheyLead) {
  fs::create_directory(folder.path() / "home");
  copyData("shapefiles/countries", folder.path() / "home");
  for (const char* const part : {"shp", "shx", "dbf"})
    fs::create_symlink(folder.path() / "home" / (std::string("countries.") + part),
                       folder.path() / (std::string("lands.") + part));
  const auto shapes = openFolder(CLSID_ShapefileWorkspaceFactory);
  ComPtr<ITable> lands;
  ASSERT_OK(shapes->OpenTable(L"lands", lands.out()));
  const std::int32_t before = count(lands.get());
  ASSERT_OK(lands->AddField(makeField(L"MORE", qiroFieldTypeInteger).get()));
  ASSERT_OK(lands->DeleteSearchedRows(where(L"FID < 5").get()));
  lands = nullptr;  // the file is packed
  for (const char* const part : {"shp", "shx", "dbf"})
    EXPECT_TRUE(fs::is_symlink(folder.path() / (std::string("lands.") + part))) << part;
  ComPtr<IWorkspace> home;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                ->OpenFromFile(folder.file(L"home").c_str(), 0, home.out()));
  ASSERT_OK(query<IFeatureWorkspace>(home)->OpenTable(L"countries", lands.out()));
  std::int32_t index = -1;
  ASSERT_OK(lands->FindField(L"MORE", &index));
  EXPECT_GT(index, 0);
  EXPECT_EQ(count(lands.get()), before - 5);
}

TEST_F(GeodatabasesOfStrangers, HaveTheirDatabaseInTheirFolder) {
  createPoints(L"points", 3);
  closeWorkspace();
  fs::create_directory(folder.path() / "theirs.gdb");
  fs::create_symlink(file(), folder.path() / "theirs.gdb/geodatabase.gpkg");
  const std::wstring theirs = fromUtf8((folder.path() / "theirs.gdb").string());
  EXPECT_NE(factory->OpenFromFile(theirs.c_str(), 0, workspace.out()), S_OK);
  pendingError();
}

// Whoever deletes a workspace must know which of the two goes.
TEST_F(GeodatabasesOfStrangers, AreNotDeletedWhileTheyAreOpenByALinkToo) {
  createPoints(L"points", 3);
  fs::create_directory_symlink(folder.path() / "city.gdb", folder.path() / "link.gdb");
  const std::wstring link = fromUtf8((folder.path() / "link.gdb").string());
  ComPtr<IWorkspace> byLink;
  ASSERT_OK(factory->OpenFromFile(link.c_str(), 0, byLink.out()));
  EXPECT_LT(query<IDataset>(byLink)->Delete(), 0);
  EXPECT_NE(pendingError().find("link.gdb"), std::string::npos);
  EXPECT_TRUE(fs::is_symlink(folder.path() / "link.gdb"));
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM points"), "3");
}

// A search that could take years ends when the running tool is cancelled.
TEST_F(GeodatabasesOfStrangers, KeepNobodyWaitingWhoCancels) {
  const auto points = createPoints(L"points", 300);
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  const RunningTracker running(cancel.get());
  const std::jthread user([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    cancel->Cancel();
  });
  std::int32_t rows = 0;
  EXPECT_EQ(
      points->RowCount(
          where(L"(SELECT count(*) FROM points a, points b, points c, points d, points e) > 0").get(), &rows),
      E_ABORT);
}

TEST_F(GeodatabasesOfStrangers, GoAsLinks) {
  createPoints(L"points", 3);
  closeWorkspace();
  fs::create_directory_symlink(folder.path() / "city.gdb", folder.path() / "link.gdb");
  const std::wstring link = fromUtf8((folder.path() / "link.gdb").string());
  ASSERT_OK(factory->OpenFromFile(link.c_str(), 0, workspace.out()));
  EXPECT_OK(query<IDataset>(workspace)->Delete());
  workspace = nullptr;
  EXPECT_FALSE(fs::is_symlink(folder.path() / "link.gdb"));
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM points"), "3");
}

}  // namespace
}  // namespace qiro::test
