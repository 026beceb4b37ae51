// Which ids the rows of an output have, in every kind of store: those that other tables know them by.
#include "platform/gp/scriptobject.h"
#include "platform/gp/utilities.h"
#include "platform/os/utf8.h"
#include "qiro/support/latebound.h"
#include "tests/support/busyclient.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Lines one after the other, each as far to the east as its id says, after the second has been deleted.
constexpr const char* kLines = R"sql(
CREATE TABLE lines (gid serial PRIMARY KEY, name text, geom geometry(LineString, 25833));
INSERT INTO lines (name, geom) SELECT 'line ' || i, ST_SetSRID(ST_MakeLine(ST_MakePoint(i, 0), ST_MakePoint(i + 1, 0)), 25833)
FROM generate_series(1, 4) i;
DELETE FROM lines WHERE gid = 2;
CREATE TABLE area (gid serial PRIMARY KEY, geom geometry(Polygon, 25833));
INSERT INTO area (geom) VALUES (ST_MakeEnvelope(2.5, -1, 9, 1, 25833));
CREATE TABLE start (gid serial PRIMARY KEY, geom geometry(Polygon, 25833));
INSERT INTO start (geom) VALUES (ST_MakeEnvelope(0, -1, 2.5, 1, 25833));
CREATE TABLE below (gid int PRIMARY KEY, name text); INSERT INTO below VALUES (4, 'c'), (-7, 'a'), (0, 'b');
CREATE TABLE quoted ("order id" int PRIMARY KEY, name text); INSERT INTO quoted VALUES (9, 'c'), (2, 'a'), (5, 'b');
CREATE TABLE parents (gid int PRIMARY KEY, name text); INSERT INTO parents VALUES (7, 'a');
CREATE TABLE children () INHERITS (parents); INSERT INTO children VALUES (7, 'b');
CREATE VIEW doubled AS SELECT gid, name FROM lines UNION ALL SELECT gid, name FROM lines;
CREATE TABLE named (code text PRIMARY KEY); INSERT INTO named VALUES ('x'), ('y');
CREATE TABLE paired (a int, b int, PRIMARY KEY (a, b)); INSERT INTO paired VALUES (5, 5), (5, 6);
CREATE TABLE plain (name text); INSERT INTO plain VALUES ('x'), ('y'))sql";

// In the folder: the same lines in a GeoPackage, two rows with ids that need more than 32 bits, and plain files.
constexpr const char* kFiles = R"sh(
printf 'n,name\n1,a\n2,b\n' > rows.csv
ogr2ogr new.gpkg rows.csv
ogr2ogr files.gpkg rows.csv -nln large -lco FID=fid
sqlite3 files.gpkg 'UPDATE large SET fid = CASE fid WHEN 1 THEN 3 ELSE 5000000000 END'
for i in lines area start; do ogr2ogr -update files.gpkg "$SERVER" $i -preserve_fid -lco FID=gid; done
ogr2ogr lines.shp files.gpkg lines
)sh";

// Stands for the output in the calls below. expect() puts the path of the store and a new table in
// its place, so one case serves for several stores.
constexpr const wchar_t* kOutput = L"(output)";
// The ids are written in ascending order with single spaces between them, as idsIn() returns them.
// The field is the one that holds the ids in the output, which isn't always called as in the
// source.
struct Case {
  std::vector<std::wstring> call;  // a tool and its values
  const char* ids;                 // that the output has then
  const char* field = "gid";
};

class IdsOfRowsOnServer : public GeodatabaseOnServer {
 protected:
  // The order matters: the tables are first made on the server, then the script copies some of
  // them from there into files, which needs them to exist. Both steps must be silent, since an
  // answer would be an error or a warning. The empty geodatabase "new.gdb" comes last, and outputs
  // may be overwritten, as several tests write to one name twice.
  void SetUp() override {
    GeodatabaseOnServer::SetUp();
    ASSERT_EQ(ask(kLines), "");
    // The script ends with a line break, which the shell needs before the closing brace.
    const std::string told = answerOf("{ cd '" + folder.path().string() + "'; SERVER='" +
                                      onServer->forGdal() + "'" + kFiles + "}");
    ASSERT_EQ(told, "");
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
                  ->Create(folder.path().wstring().c_str(), L"new", nullptr, 0, nullptr));
    gp.put(L"workspace", folder.path().wstring().c_str());
    gp.put(L"overwriteOutput", true);
  }
  // The first text is the tool, so the list must not be empty; the others are its values in order.
  // The result code goes back to the caller, who decides what a failure means.
  HRESULT run(const std::vector<std::wstring>& call) {
    std::vector<Variant> values;
    for (auto value = call.begin() + 1; value != call.end(); ++value) values.emplace_back(value->c_str());
    Variant result;
    return gp.call(call[0].c_str(), std::move(values), result);
  }
  std::string told() {
    Variant messages;
    EXPECT_OK(gp.call(L"GetMessages", {}, messages));
    return narrow(messages.text().view());
  }
  // As other programs read them; what lies in memory nobody else does.
  std::string idsIn(const std::wstring& store, const std::wstring& table, const std::string& field) const {
    // Reads the ids past the tools where that is possible, so an error in their own reading can't
    // hide one in their writing. The server is asked by its SQL, files by SQLite, and memory
    // through a cursor of the library. All three sort by the number, so -7 comes before 0 and 4.
    const std::string name = toUtf8(table);
    if (store == L"city.pld")
      return ask("SELECT string_agg(\"" + field + "\"::text, ' ' ORDER BY \"" + field + "\") FROM " + name);
    if (store != L"in_memory") {
      // The geodatabase is a folder with a GeoPackage inside; other stores here are files
      // themselves.
      const std::string file = store == L"new.gdb" ? "new.gdb/geodatabase.gpkg" : toUtf8(store);
      // group_concat takes the rows as they come, so the inner query sorts them first.
      return askSqlite((folder.path() / file).string(), "SELECT group_concat([" + field +
                                                            "], ' ') FROM (SELECT * FROM " + name +
                                                            " ORDER BY [" + field + "])");
    }
    ComPtr<IUnknown> opened;
    const auto inOrder = create<IQueryFilter>(CLSID_QueryFilter);
    EXPECT_OK(inOrder->put_PostfixClause((L"ORDER BY " + fromUtf8(field)).c_str()));
    EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)
                  ->OpenDatasetFromPath((store + L"/" + table).c_str(), opened.out()));
    // If the table could not be opened, the empty text makes the comparison fail instead of
    // following a null pointer.
    return opened ? valuesOf(query<ITable>(opened).get(), fromUtf8(field).c_str(), inOrder.get()) : "";
  }
  // Runs every case in every store. Outputs are numbered from 1 again in each store, so the third
  // case writes to "copy3" everywhere, which helps in finding what a failed run left behind.
  void expect(const std::vector<Case>& cases, const std::vector<std::wstring>& stores) {
    for (const std::wstring& store : stores) {
      int made = 0;
      for (const Case& each : cases) {
        const std::wstring table = L"copy" + std::to_wstring(++made);
        // The case is used again for the next store, so the placeholder is replaced in a copy of
        // its call.
        std::vector<std::wstring> call = each.call;
        std::ranges::replace(call, std::wstring(kOutput), store + L"/" + table);
        EXPECT_EQ(run(call), S_OK) << told();
        EXPECT_EQ(idsIn(store, table, each.field), each.ids)
            << narrow(call[0]) << " of " << narrow(call[1]) << " to " << narrow(store);
      }
    }
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

TEST_F(IdsOfRowsOnServer, AreThoseOfTheirSource) {
  expect({{{L"CopyFeatures_sample", L"city.pld/lines", kOutput}, "1 3 4"},
          {{L"CopyRows_sample", L"files.gpkg/lines", kOutput}, "1 3 4"},
          {{L"CopyFeatures_sample", L"city.pld/lines", kOutput, L"name <> 'line 1'"}, "3 4"},
          {{L"Clip_sample", L"city.pld/lines", L"city.pld/area", kOutput}, "3 4"},
          {{L"Erase_sample", L"files.gpkg/lines", L"files.gpkg/start", kOutput}, "3 4"},
          {{L"CopyRows_sample", L"city.pld/below", kOutput}, "-7 0 4"},
          {{L"CopyRows_sample", L"city.pld/quoted", kOutput}, "2 5 9", "order_id"},
          {{L"CopyRows_sample", L"files.gpkg/large", kOutput}, "3 5000000000", "fid"}},
         {L"new.gdb", L"new.gpkg", L"city.pld", L"in_memory"});
}

// Identity makes rows that may be parts of a source row, so they are counted anew and the old ids
// move to FID_lines. The other sources have nothing that could serve as an id: the inherited table
// has 7 twice, the view has each line twice, one key is text, one has two columns with 5 in both
// rows, one table has no key. Ids of shapefiles and text files are mere positions.
TEST_F(IdsOfRowsOnServer, AreNewWhereThoseOfTheSourceMeanNoRowOrSeveral) {
  expect({{{L"Identity_sample", L"city.pld/lines", L"city.pld/area", kOutput}, "1 2 3"},
          {{L"Identity_sample", L"city.pld/lines", L"city.pld/area", kOutput}, "1 3 4", "FID_lines"},
          {{L"CopyRows_sample", L"city.pld/parents", kOutput}, "1 2", "OBJECTID"},
          {{L"CopyRows_sample", L"city.pld/doubled", kOutput}, "1 2 3 4 5 6", "OBJECTID"},
          {{L"CopyRows_sample", L"city.pld/named", kOutput}, "1 2", "OBJECTID"},
          {{L"CopyRows_sample", L"city.pld/paired", kOutput}, "1 2", "OBJECTID"},
          {{L"CopyRows_sample", L"city.pld/plain", kOutput}, "1 2", "OBJECTID"},
          {{L"CopyFeatures_sample", L"lines.shp", kOutput}, "1 2 3", "FID"},
          {{L"CopyRows_sample", L"rows.csv", kOutput}, "1 2", "OID"}},
         {L"new.gdb", L"city.pld"});
}

// Customers refer to the lines of the server, which are worked on in a geodatabase.
TEST_F(IdsOfRowsOnServer, AreTheSameWhenRowsComeBack) {
  // The sequence is moved far beyond the ids in use. That shows at the end whether the table that
  // is written again goes on from there.
  ask("CREATE TABLE customers (line_gid int); INSERT INTO customers VALUES (1), (3), (4); "
      "SELECT setval('lines_gid_seq', 70000)");
  ASSERT_EQ(run({L"CopyFeatures_sample", L"city.pld/lines", L"new.gdb/lines"}), S_OK) << told();
  // The names are changed by another program, so that the rows that come back can be told from the
  // old ones.
  answerOf("ogrinfo '" + (folder.path() / "new.gdb/geodatabase.gpkg").string() +
           "' -sql \"UPDATE lines SET name = name || ' seen'\"");
  ASSERT_EQ(run({L"CopyFeatures_sample", L"new.gdb/lines", L"city.pld/lines"}), S_OK) << told();
  EXPECT_EQ(ask("SELECT string_agg(name, ',' ORDER BY gid) FROM lines JOIN customers ON gid = line_gid"),
            "line 1 seen,line 3 seen,line 4 seen");
  // New rows must continue after 70000. Starting again after the highest id would give 5, a number
  // that may have belonged to a row that is gone.
  EXPECT_EQ(ask("INSERT INTO lines (name) VALUES ('new') RETURNING gid"), "70001");
}

// A copy that is brought up to date has no rows for a moment. Into other tables two sources may bring the same ids.
TEST_F(IdsOfRowsOnServer, AreThoseOfTheSourceInATableWithoutRows) {
  // Neither key has a default, so the numbers must come from whoever writes the rows. The first is
  // a smallint, with room up to 32767.
  ASSERT_EQ(ask("CREATE TABLE small (gid smallint PRIMARY KEY, name text, geom geometry(LineString, 25833)); "
                "CREATE TABLE shown (gid int PRIMARY KEY, name text, geom geometry(LineString, 25833))"),
            "");
  for (const std::wstring store : {L"new.gdb", L"new.gpkg", L"city.pld", L"in_memory"}) {
    SCOPED_TRACE(narrow(store));
    const std::wstring copy = store + L"/copy";
    // The copy comes from the GeoPackage and is filled again from the server, so the ids have to
    // be taken from the source of the append.
    ASSERT_EQ(run({L"CopyFeatures_sample", L"files.gpkg/lines", copy}), S_OK) << told();
    ASSERT_EQ(run({L"DeleteFeatures_sample", copy}), S_OK) << told();
    ASSERT_EQ(run({L"Append_sample", L"city.pld/lines", copy}), S_OK) << told();
    EXPECT_EQ(idsIn(store, L"copy", "gid"), "1 3 4");
    // Now the table has rows and the ids 1, 3 and 4 are taken. The rows of the second append go on
    // after the highest, with 5, 6 and 7.
    ASSERT_EQ(run({L"Append_sample", L"city.pld/lines", copy}), S_OK) << told();
    EXPECT_EQ(idsIn(store, L"copy", "gid"), "1 3 4 5 6 7");
    ASSERT_EQ(run({L"DeleteFeatures_sample", copy}), S_OK) << told();
    ASSERT_EQ(run({L"Append_sample", L"lines.shp", copy}), S_OK) << told();  // its ids are places
    EXPECT_NE(idsIn(store, L"copy", "gid"), "0 1 2");
  }
  ASSERT_EQ(run({L"Append_sample", L"files.gpkg/lines", L"city.pld/shown"}), S_OK) << told();
  EXPECT_EQ(idsIn(L"city.pld", L"shown", "gid"), "1 3 4");
  // What the key has no room for.
  answerOf("ogrinfo '" + (folder.path() / "files.gpkg").string() +
           "' -q -sql 'UPDATE lines SET gid = 40000 WHERE gid = 4'");
  // One id of the source, 40000, doesn't fit into a smallint. Then all rows are numbered anew, not
  // just that one, so the result is "1 2 3" and not a mixture.
  ASSERT_EQ(run({L"Append_sample", L"files.gpkg/lines", L"city.pld/small"}), S_OK) << told();
  EXPECT_EQ(idsIn(L"city.pld", L"small", "gid"), "1 2 3");
}

// Nobody sees the rows of another transaction yet, and nobody waits for it. A table that has been emptied is tidied up by the
// server: that writes no rows.
TEST_F(IdsOfRowsOnServer, AreNewForWhoAppendsSecond) {
  // LIKE copies the default of the key too, which would draw from the sequence of "lines". With a
  // sequence of its own the table starts at 1.
  ask("CREATE TABLE copy (LIKE lines INCLUDING ALL); CREATE SEQUENCE numbers; "
      "ALTER TABLE copy ALTER gid SET DEFAULT nextval('numbers')");
  {
    // The open transaction has taken number 1 for a row that nobody else can see. The table looks
    // empty, but writing the source's id 1 would have to wait for the end of that transaction. So
    // the rows take the next numbers, 2 to 4.
    BusyClient other(*onServer, "BEGIN; INSERT INTO copy (name) VALUES ('theirs')");
    ASSERT_EQ(run({L"Append_sample", L"city.pld/lines", L"city.pld/copy"}), S_OK) << told();
    EXPECT_EQ(idsIn(L"city.pld", L"copy", "gid"), "2 3 4");
  }
  ask("DELETE FROM copy; ALTER SEQUENCE numbers RESTART");
  // This is the lock that VACUUM holds in PostgreSQL. It announces no new rows, so the ids of the
  // source are kept although somebody is at the table.
  BusyClient tidying(*onServer, "BEGIN; LOCK TABLE copy IN SHARE UPDATE EXCLUSIVE MODE");
  ASSERT_EQ(run({L"Append_sample", L"city.pld/lines", L"city.pld/copy"}), S_OK) << told();
  EXPECT_EQ(idsIn(L"city.pld", L"copy", "gid"), "1 3 4");
  // Ids that were written explicitly don't move a sequence by themselves. It must have been
  // brought past 4, or a later insert would meet a number in use.
  EXPECT_EQ(ask("INSERT INTO copy (name) VALUES ('theirs') RETURNING gid"), "5");
}

// The table is a colleague's. Who may take numbers from its sequence takes all up to the last of his ids.
TEST_F(IdsOfRowsOnServer, ComeAlongAsFarAsRightsOnTheSequenceReach) {
  // Roles belong to the whole server and not to one database, so the name is built from that of
  // the test's own.
  const std::string editor = onServer->name() + "_editor";
  // USAGE on a sequence allows taking its next numbers but not setting it. The editor has that for
  // "copy" alone. Rows can go into "other" without it, since an identity column needs no right of
  // its own for inserting.
  ASSERT_EQ(ask("CREATE TABLE copy (gid serial PRIMARY KEY, name text, geom geometry(LineString, 25833)); "
                "CREATE TABLE other (gid int GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY, name text, geom "
                "geometry(LineString, 25833)); CREATE ROLE " +
                editor + " LOGIN PASSWORD 'secret'; GRANT ALL ON copy, other TO " + editor +
                "; GRANT USAGE ON SEQUENCE copy_gid_seq TO " + editor),
            "");
  const auto connection = onServer->connection();
  connection->SetProperty(L"USER", Variant(fromUtf8(editor).c_str()));
  connection->SetProperty(L"PASSWORD", Variant(L"secret"));
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"editor", connection.get(), 0, nullptr));
  // Nobody could be told there that old ids mean new rows, before the owner's first table has brought a place for that.
  ASSERT_EQ(run({L"Append_sample", L"files.gpkg/lines", L"editor.pld/public.copy"}), S_OK) << told();
  EXPECT_NE(told().find("its rows get new ids"), std::string::npos) << told();
  EXPECT_EQ(idsIn(L"city.pld", L"copy", "gid"), "5 6 7");
  // A first table made by the owner with a tool, after which the appends below may keep ids.
  ASSERT_EQ(run({L"CopyFeatures_sample", L"files.gpkg/lines", L"city.pld/ours"}), S_OK) << told();
  // Empties the table and lets its sequence begin at 1 again, so the next append finds it as new.
  ask("TRUNCATE copy RESTART IDENTITY");
  // Where the sequence may be used, the ids stay and the next number is 5. Where it may not, the
  // rows are counted 1 to 3, the next number is 4, and a message has to say so.
  const std::tuple<const wchar_t*, const char*, const char*, bool> cases[] = {{L"copy", "1 3 4", "5", false},
                                                                              {L"other", "1 2 3", "4", true}};
  for (const auto& [table, ids, next, isTold] : cases) {
    const std::wstring place = std::wstring(L"editor.pld/public.") + table;
    ASSERT_EQ(run({L"Append_sample", L"files.gpkg/lines", place}), S_OK) << told();
    EXPECT_EQ(told().find("its rows get new ids") != std::string::npos, isTold) << told();
    EXPECT_EQ(idsIn(L"city.pld", table, "gid"), ids);
    EXPECT_EQ(ask("INSERT INTO " + toUtf8(table) + " (name) VALUES ('theirs') RETURNING gid"), next);
  }
  closeWorkspace();
  // PostgreSQL refuses to drop a role that still has rights on something, so those go first.
  ask("DROP OWNED BY " + editor + "; DROP ROLE " + editor);
}

// A table may have others with greater ones.
TEST_F(IdsOfRowsOnServer, OfChosenRowsTakeNoMoreNumbersThanTheyNeed) {
  ask("CREATE TABLE copy (gid serial PRIMARY KEY, name text, geom geometry(LineString, 25833))");
  // With the file as workspace, "lines" and "start" mean its tables, and the selection stays on
  // "lines" for the append. The target is given by its full path.
  gp.put(L"workspace", folder.file(L"files.gpkg").c_str());
  ASSERT_EQ(run({L"SelectByLocation_sample", L"lines", L"INTERSECT", L"start"}), S_OK) << told();
  ASSERT_EQ(run({L"Append_sample", L"lines", path(L"copy")}), S_OK) << told();
  // The subquery doesn't see the row that is being inserted, so it gives 1 for what was appended.
  // The new row gets 2. If the highest id of the whole source had been counted, 4, it would get 5.
  EXPECT_EQ(ask("INSERT INTO copy (name) VALUES ('theirs') RETURNING (SELECT max(gid) FROM copy), gid"),
            "1|2");
}

// A shapefile has no place for them. Who brings it back would find other rows under the old name.
TEST_F(IdsOfRowsOnServer, AreMissedInFilesWhereTheirFieldHasANameOfItsOwn) {
  // The same lines with a key that is called objectid.
  ask("CREATE TABLE ours (objectid serial PRIMARY KEY, name text, geom geometry(LineString, 25833)); "
      "INSERT INTO ours (name, geom) SELECT name, geom FROM lines");
  // The message is expected for the server's lines alone. The GeoPackage has a key called gid as
  // well, but copying from there must not bring it.
  const std::pair<const wchar_t*, bool> cases[] = {
      {L"city.pld/lines", true}, {L"city.pld/ours", false}, {L"files.gpkg/lines", false}};
  for (const auto& [source, isTold] : cases) {
    ASSERT_EQ(run({L"CopyFeatures_sample", source, L"out.shp"}), S_OK) << told();
    EXPECT_EQ(told().find("the key 'gid'") != std::string::npos, isTold) << narrow(source) << told();
  }
}

}  // namespace
}  // namespace qiro::test
