// What we write is read by other programs, and what they wrote comes out as it went in.
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/geodatabase/datasetcopy.h"
#include "platform/os/withoutwaiting.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Checks the exchange of files in both directions: a sample of another program is read, copied and
// extended, and files written here are examined by the sqlite3 and spatialite tools. Many checks
// put the same question to the library and to another process, often while the workspace is still
// open, so they also show that changes are visible across connections. Others alter the rights of
// folders, the effective user or the process itself; they must put these back before the fixture
// tidies up.
class GeoPackage : public Geodatabase {};

// A file that is missing or cannot be opened gives an empty text, which the wait for a reader
// further down relies on.
std::string contentOf(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  std::ostringstream content;
  content << file.rdbuf();
  return content.str();
}

// SQL questions go to the sample itself, but the library is given a copy of it.
const std::filesystem::path countries = sampleData("africa.gpkg");

TEST_F(GeoPackage, OfOthersIsReadAndCopiedAsItIs) {
  const std::filesystem::path file = folder.path() / "countries.gpkg";
  std::filesystem::copy_file(countries, file);
  const std::string before = contentOf(file);

  const auto files = create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory);
  ComPtr<IWorkspace> foreign;
  ComPtr<ITable> table;
  ASSERT_OK(files->OpenFromFile(file.wstring().c_str(), 0, foreign.out()));
  // The table is called countries; the capital shows that names are found whatever their case.
  ASSERT_OK(query<IFeatureWorkspace>(foreign)->OpenTable(L"Countries", table.out()));
  const std::string rows =
      "SELECT fid, hex(geom), name, code, region, area_km2, landlocked FROM countries ORDER BY fid";
  EXPECT_EQ(std::to_string(count(table.get())), askSqlite(countries, "SELECT count(*) FROM countries"));
  // group_concat skips NULL, so rows without a code are turned into '-' to keep their place in the
  // list.
  EXPECT_EQ(valuesOf(table.get(), L"code"),
            askSqlite(countries, "SELECT group_concat(coalesce(code, '-'), ' ') FROM countries"));

  copyTable(*table, L"countries", *workspace);
  EXPECT_EQ(askSqlite(this->file(), rows), askSqlite(countries, rows));
  // The copy keeps the names of table and column, so its index has the same name and can be
  // compared box by box.
  const std::string boxes = "SELECT id, minx, maxx, miny, maxy FROM rtree_countries_geom ORDER BY id";
  EXPECT_EQ(askSqlite(this->file(), boxes), askSqlite(countries, boxes));

  // Both are released first, because the files beside the database may exist as long as it is
  // open.
  table.reset();
  foreign.reset();
  // Compared as a truth value, so a failure does not print the whole binary file.
  EXPECT_TRUE(contentOf(file) == before);
  for (const char* left : {"-wal", "-shm", "-lock"})
    EXPECT_FALSE(std::filesystem::exists(file.string() + left)) << left;
}

TEST_F(GeoPackage, OfOthersIsWrittenByItsOwnRules) {
  const std::filesystem::path path = folder.path() / "countries.gpkg";
  std::filesystem::copy_file(countries, path);
  // The copy may take over read-only rights from the sample.
  std::filesystem::permissions(path, std::filesystem::perms::owner_all);
  const std::string triggers =
      "SELECT group_concat(sql, \"\n\") FROM (SELECT sql FROM sqlite_schema WHERE type = "
      "\"trigger\" ORDER BY name)";
  const std::string before = askSqlite(path, triggers);
  const int known = std::stoi(askSqlite(path, "SELECT count(*) FROM countries"));
  // Marks the end of the original rows. Without this limit a search would also meet rows added in
  // earlier rounds, or those being inserted while it reads.
  const int last = std::stoi(askSqlite(path, "SELECT max(fid) FROM countries"));
  ComPtr<IWorkspace> foreign;
  ComPtr<ITable> table;
  ASSERT_OK(create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory)
                ->OpenFromFile(path.wstring().c_str(), 0, foreign.out()));
  ASSERT_OK(query<IFeatureWorkspace>(foreign)->OpenTable(L"countries", table.out()));
  const auto transaction = query<IWorkspaceTransaction>(foreign);
  ASSERT_OK(transaction->StartTransaction());  // enough at once for the index to be packed
  // Twenty rounds add the original rows once each, so the table ends with 21 times as many.
  for (int round = 0; round < 20; ++round) {   // each time all rows once more
    ComPtr<ICursor> rows, inserts;
    ComPtr<IRow> row;
    ASSERT_OK(
        table->Search(where((L"fid <= " + std::to_wstring(last)).c_str()).get(), VARIANT_TRUE, rows.out()));
    ASSERT_OK(table->Insert(VARIANT_TRUE, inserts.out()));
    while (rows->NextRow(row.out()) == S_OK) ASSERT_OK(inserts->InsertRow(row.get(), nullptr));
    // Sends what the cursor still holds before the transaction is committed.
    ASSERT_OK(inserts->Flush());
  }
  ASSERT_OK(transaction->CommitTransaction());
  const std::string all = std::to_string(21 * known);
  EXPECT_EQ(askSqlite(path, "SELECT feature_count FROM gpkg_ogr_contents WHERE table_name = 'countries'"),
            all);
  EXPECT_EQ(askSqlite(path, "SELECT count(*) FROM rtree_countries_geom"), all);
  EXPECT_EQ(askSqlite(path, "SELECT rtreecheck(\"rtree_countries_geom\")"), "ok");
  // Loading in bulk must leave the triggers of the other program word for word as they were, and
  // the line below allows no table of our own in its file.
  EXPECT_EQ(askSqlite(path, triggers), before);
  EXPECT_EQ(askSqlite(path, "SELECT count(*) FROM sqlite_schema WHERE name LIKE \"qiro%\""), "0");
}

TEST_F(GeoPackage, OfOursIsReadByOtherPrograms) {
  auto table = createPoints(L"points", 2500);  // enough for the index to be packed
  table.reset();
  // NUM runs from 0 to 2499, which adds up to 2499 * 2500 / 2 = 3123750; the greatest name is p999
  // because texts are compared by character. An R-tree keeps 32-bit floats, but whole numbers of
  // this size fit exactly, so minx can be compared with NUM.
  const struct {
    const char* sql;
    const char* answer;
  } cases[] = {
      {"PRAGMA application_id", "1196444487"},
      {"PRAGMA user_version", "10300"},
      {"PRAGMA integrity_check", "ok"},
      {"SELECT rtreecheck('rtree_points_Shape')", "ok"},
      {"SELECT count(*), sum(NUM), max(NAME) FROM points", "2500|3123750|p999"},
      {"SELECT data_type, min_x, max_y, srs_id FROM gpkg_contents WHERE table_name = 'points'",
       "features|0.0|2499.0|4326"},
      {"SELECT geometry_type_name, z, m FROM gpkg_geometry_columns", "POINT|0|0"},
      {"SELECT count(*) FROM rtree_points_Shape WHERE minx >= 100 AND maxx <= 109", "10"},
      {"SELECT count(*) FROM rtree_points_Shape r JOIN points p ON p.OBJECTID = r.id AND r.minx = p.NUM",
       "2500"},
      {"SELECT count(*) FROM sqlite_schema WHERE type = 'trigger' AND name LIKE 'rtree_points_Shape_%'", "6"},
  };
  for (const auto& each : cases) EXPECT_EQ(askSqlite(file(), each.sql), each.answer) << each.sql;
  // Asks a second program to decode the blob, so the shape is not judged by our own reading alone.
  EXPECT_EQ(
      askSqlite(file(), "SELECT AsText(GeomFromGPB(Shape)) FROM points WHERE NUM = 7", "spatialite -silent"),
      "POINT(7 7)");
}

// The index must answer the same whichever way it was filled.
TEST_F(GeoPackage, IndexStaysRightWhateverHappensToRows) {
  const auto table = createPoints(L"points", 3000);
  // A right number of entries is not enough: the join also finds entries that belong to another
  // row or place. It needs x to equal NUM, which each row added below respects.
  const auto check = [&](int rows) {
    EXPECT_EQ(askSqlite(file(), "SELECT rtreecheck('rtree_points_Shape')"), "ok");
    EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM rtree_points_Shape"), std::to_string(rows));
    EXPECT_EQ(askSqlite(file(),
                        "SELECT count(*) FROM points p JOIN rtree_points_Shape r ON r.id = p.OBJECTID "
                        "WHERE r.minx = p.NUM"),
              std::to_string(rows));
  };
  check(3000);
  const auto append = [&](int from, int rows) {
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> buffer;
    ASSERT_OK(table->CreateRowBuffer(buffer.out()));
    ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
    for (int i = from; i < from + rows; ++i) {
      ASSERT_OK(buffer->put_Value(1, pointAt(i, 0)));
      ASSERT_OK(buffer->put_Value(2, Variant(i)));
      ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
      // Reached only by the long load: with from = 3020 it is row 4520, and the 4521 rows up to it
      // must be counted though nothing was flushed yet. Row 5 is then deleted and inserted again
      // in the middle of the load, which leaves the total as it was.
      if (i == from + 1500) {
        EXPECT_EQ(count(table.get()), i + 1);  // a look at the rows while they are loaded
        ASSERT_OK(table->DeleteSearchedRows(where(L"NUM = 5").get()));
        ASSERT_OK(buffer->put_Value(1, pointAt(5, 0)));
        ASSERT_OK(buffer->put_Value(2, Variant(5)));
        ASSERT_OK(cursor->InsertRow(buffer.get(), nullptr));
      }
    }
    ASSERT_OK(cursor->Flush());
  };
  append(3000, 20);  // by the triggers
  check(3020);
  append(3020, 4000);  // packed with the old ones
  check(7020);
  // NUM runs from 0 to 7019 by now, so half of the 7020 rows are odd and go.
  ASSERT_OK(table->DeleteSearchedRows(where(L"NUM % 2 = 1").get()));
  check(3510);
}

TEST_F(GeoPackage, ExtentIsExactAfterEveryChange) {
  const auto table = createPoints(L"points", 10);
  const auto extent = [&] {
    ComPtr<IEnvelope> envelope;
    EXPECT_OK(query<IGeoDataset>(table)->get_Extent(envelope.out()));
    return envelopeOf(envelope.get());
  };
  EXPECT_EQ(extent().XMax, 9);
  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  // 100.1 has no exact 32-bit float, so an extent taken from the index would be rounded and miss
  // the exact comparison.
  ASSERT_OK(row->put_Value(1, pointAt(100.1, 0.3)));
  ASSERT_OK(row->Store());
  EXPECT_EQ(extent().XMax, 100.1);
  // The extent must shrink as well as grow: with this point gone, the edge is back at 9.
  ASSERT_OK(row->Delete());
  EXPECT_EQ(extent().XMax, 9);
  // One that is undone, asked for in between, and one of another program.
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  ASSERT_OK(transaction->StartTransaction());
  ASSERT_OK(table->DeleteSearchedRows(where(L"NUM > 5").get()));
  EXPECT_EQ(extent().XMax, 5);
  ASSERT_OK(transaction->AbortTransaction());
  EXPECT_EQ(extent().XMax, 9);
  // Runs while the table is open here, so an extent remembered from before must be given up when
  // another process changes the file.
  askSqlite(file(), "DELETE FROM points WHERE NUM > 7");
  EXPECT_EQ(extent().XMax, 7);
  ASSERT_OK(table->DeleteSearchedRows(nullptr));
  EXPECT_TRUE(extent().IsEmpty());
}

// Others round what they write into the list of contents, also inwards.
TEST_F(GeoPackage, ExtentIsThatOfTheShapesWhateverTheContentsSay) {
  const auto table = createPoints(L"points", 2);
  ComPtr<IRow> row;
  ASSERT_OK(table->GetRow(1, row.out()));
  // Moves the first point, at (0, 0), and leaves the other at (1, 1) as the eastern edge.
  ASSERT_OK(row->put_Value(1, pointAt(-178.997698446735, 51.4)));
  ASSERT_OK(row->Store());
  // Both numbers lie inside the true extent, so taking them over would cut off a part of each
  // point's place.
  askSqlite(file(), "UPDATE gpkg_contents SET min_x = -178.997698, max_x = 0.999999");
  ComPtr<IEnvelope> envelope;
  ASSERT_OK(query<IGeoDataset>(table)->get_Extent(envelope.out()));
  EXPECT_EQ(envelopeOf(envelope.get()).XMin, -178.997698446735);
  EXPECT_EQ(envelopeOf(envelope.get()).XMax, 1);
}

// Who may only read sees nevertheless what others write meanwhile.
TEST_F(GeoPackage, InAFolderThatCannotBeWrittenIsRead) {
  createPoints(L"points", 3);
  createTable(L"notes", makeFields({makeField(L"N", qiroFieldTypeInteger)}));
  features.reset();
  workspace.reset();
  const std::filesystem::path place = folder.path() / "city.gdb";
  // Folders keep the right to be entered and listed when writing is forbidden, or the file could
  // not even be found.
  const auto allow = [&](bool writing) {
    chmod(file().c_str(), writing ? 0666 : 0444);
    chmod(place.c_str(), writing ? 0777 : 0555);
  };
  allow(false);
  // Another user must be able to pass through the outer folder to reach the geodatabase.
  chmod(folder.path().c_str(), 0755);
  const uid_t user = geteuid();
  constexpr uid_t nobody = 65534;
  const uid_t reader = user == 0 ? nobody : user;  // root may write whatever the folder says
  ASSERT_EQ(seteuid(reader), 0);
  ASSERT_OK(factory->OpenFromFile(place.wstring().c_str(), 0, workspace.out()));
  features = query<IFeatureWorkspace>(workspace);
  ComPtr<ITable> table, notes;
  ASSERT_OK(features->OpenTable(L"points", table.out()));
  ASSERT_OK(features->OpenTable(L"notes", notes.out()));
  // Both tables are read before the other program writes, so the later answers cannot come from a
  // first look.
  EXPECT_EQ(count(notes.get()), 0);
  EXPECT_EQ(count(table.get()), 3);
  ComPtr<IRow> row;
  ASSERT_OK(table->CreateRow(row.out()));
  EXPECT_EQ(row->Store(), E_ACCESSDENIED);

  allow(true);
  ASSERT_EQ(seteuid(user), 0);
  EXPECT_EQ(askSqlite(file(), "INSERT INTO notes (N) VALUES (7), (8)"), "");
  allow(false);
  ASSERT_EQ(seteuid(reader), 0);
  EXPECT_EQ(count(notes.get()), 2);
  EXPECT_EQ(valuesOf(notes.get(), L"N"), "7 8");
  // The first user and the rights to write come back, or the folder could not be cleared away.
  ASSERT_EQ(seteuid(user), 0);
  allow(true);
}

// The file itself could be written, but nothing beside it.
TEST_F(GeoPackage, InAFolderThatCannotBeWrittenStaysAsItIs) {
  createTable(L"notes", makeFields({makeField(L"N", qiroFieldTypeInteger)}));
  const uid_t user = geteuid();
  const std::filesystem::path place = folder.path() / "city.gdb";
  const auto inFolderThatIsNotWritten = [&](const std::filesystem::path& unwritten, const auto& steps) {
    closeWorkspace();
    // The unwritten folder stands last on purpose: it may also be one of the first two, and then
    // its 0555 has to replace what was just set.
    for (const auto& [path, rights] : {std::pair(folder.path(), 0755),
                                       {place, 0777},
                                       {std::filesystem::path(file()), 0666},
                                       {unwritten, 0555}})
      chmod(path.c_str(), static_cast<mode_t>(rights));
    ASSERT_EQ(seteuid(user == 0 ? 65534 : user), 0);  // root may write whatever the folder says
    openWorkspace();
    steps();
    ASSERT_EQ(seteuid(user), 0);
    chmod(unwritten.c_str(), 0755);
  };
  inFolderThatIsNotWritten(
      place, [&] { EXPECT_EQ(query<INewTableNames>(workspace)->TestNewName(L"more"), E_ACCESSDENIED); });
  // Here the inner folder may be written, so the file could be removed before the outer one
  // refuses. The deletion must be refused before anything is gone.
  inFolderThatIsNotWritten(folder.path(), [&] {
    EXPECT_EQ(query<IDataset>(workspace)->Delete(), E_ACCESSDENIED);
    EXPECT_TRUE(std::filesystem::exists(file()));
  });
}

TEST_F(GeoPackage, ThatSomebodyReadsStaysAndIsNotKeptFromHim) {
  createTable(L"notes", makeFields({makeField(L"N", qiroFieldTypeInteger)}));
  closeWorkspace();
  const std::string reads = (folder.path() / "reads").string();
  FILE* const reader = ::popen(("sqlite3 '" + file() + "' >" + reads).c_str(), "w");
  // The SELECT makes the transaction hold its read lock, as BEGIN alone takes none. The flush
  // matters because the statements would otherwise wait in the pipe's buffer.
  std::fputs("BEGIN; SELECT 'ready' FROM sqlite_schema LIMIT 1;\n", reader), std::fflush(reader);
  while (contentOf(reads).empty()) ::usleep(1000);
  openWorkspace();
  {
    const WithoutWaiting hurry;
    EXPECT_LT(query<IDataset>(workspace)->Delete(), 0);
    pendingError();
  }
  // Closing the pipe ends the input of sqlite3 and with it the reading.
  EXPECT_EQ(::pclose(reader), 0);
  // Our workspace is still open, but the deletion that failed must have kept neither the file from
  // others nor a lock on it.
  EXPECT_EQ(answerOf("sqlite3 '" + file() + "' 'INSERT INTO notes (N) VALUES (7)'"), "");
}

// Equal Earth has no name in the older texts. Other programs add a column for the newer ones.
TEST_F(GeoPackage, KeepsSystemsThatOlderTextsCannotDescribe) {
  // The order counts. The first system is written without the extra column and must still be known
  // when the column appears with 'undefined'; the second is written with the column already there.
  for (const auto& [name, code] : {std::pair(L"world", 8857), std::pair(L"towns", 6247)}) {
    ComPtr<IFeatureClass> made;
    const auto fields =
        makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint, code)});
    ASSERT_OK(features->CreateFeatureClass(name, fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                           made.out()));
    made.reset();
    closeWorkspace();
    // Adding the column works in the first round alone. In the second it exists, and the answer is
    // an error text.
    EXPECT_EQ(askSqlite(file(),
                        "ALTER TABLE gpkg_spatial_ref_sys ADD COLUMN definition_12_063 TEXT NOT NULL "
                        "DEFAULT 'undefined'") == "",
              code == 8857);
    openWorkspace();
    ComPtr<IFeatureClass> opened;
    ASSERT_OK(features->OpenFeatureClass(name, opened.out()));
    ComPtr<ISpatialReference> reference;
    ASSERT_OK(query<IGeoDataset>(opened)->get_SpatialReference(reference.out()));
    std::int32_t known = 0;
    reference->get_FactoryCode(&known);
    EXPECT_EQ(known, code);
  }
}

// Workers of scripts begin with a copy of all that their parent has open. With its connection they would lose
// rows.
TEST_F(GeoPackage, IsOpenedAnewByChildren) {
  BString path;
  ASSERT_OK(workspace->get_PathName(path.out()));
  // The child inherits the factory and the open workspace. For the same path it must get a
  // workspace of its own and not the inherited one; it leaves by _exit, so none of the parent's
  // cleanup runs in it.
  const pid_t child = ::fork();
  if (child == 0) {
    ComPtr<IWorkspace> own;
    const bool isOpen = SUCCEEDED(factory->OpenFromFile(path, 0, own.out()));
    ::_exit(isOpen && own != workspace ? 0 : 1);
  }
  // Starts as a failure, so a wait that goes wrong does not look like success.
  int status = 1;
  ::waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace qiro::test
