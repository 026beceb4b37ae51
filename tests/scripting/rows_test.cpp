// Data as scripts read and write it: everything by name, as an engine calls it.
#include <sys/wait.h>
#include <unistd.h>

#include <limits>
#include <thread>

#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/relationship.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/scripting.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/utilities.h"
#include "qiro/scripting/gpscriptbase.h"
#include "src/scripting/rows/gpenumobject.h"
#include "tests/scripting/script.h"
#include "tests/support/busyclient.h"
#include "tests/support/geodatabase.h"

namespace qiro {
namespace {

using test::Script;

// Checks what scripts get and store through search, update and insert cursors, which they call by
// name on the geoprocessor. A test begins with a class of four points: p0 to p3, with NUM 0 to 3,
// each at the place (NUM, NUM). Typically it writes through cursors of gp, lets them end, and
// reads the rows back by a new cursor or by SQL through ask. That order matters, since changes may
// wait while a cursor lives, and gp itself keeps its last answer alive. Tests of ScriptRows run
// for each kind of geodatabase, the others for one.
class ScriptRowsOfAFile : public test::Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    table = createPoints(L"points", 4);
  }
  String path(const wchar_t* name = L"points") const { return Geodatabase::path(name); }
  // Servers hand out changed rows in an order of their own.
  Script inOrder() { return gp.call(L"SearchCursor", {path(), L"", L"", L"", L"OBJECTID"}); }
  // Asks for rows until Next gives none, and puts a space behind each value: two rows make "p0 p1
  // ", and no rows an empty string.
  std::string names(Script rows, const wchar_t* field = L"name") {
    std::string all;
    while (Script row = rows.call(L"Next")) all += test::narrow(row.get(field).text().view()) + " ";
    return all;
  }

  ComPtr<ITable> table;
  Script gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

class ScriptRows : public test::OfEveryKind<ScriptRowsOfAFile> {};
INSTANTIATE_FOR_KINDS(ScriptRows);

TEST_P(ScriptRows, AreFoundSortedAndLimited) {
  // The area from 0.5 to 2.5 holds the points at 1 and 2, but not those at 0 and 3: hence "p1 p2
  // ", whether it is given as an object or as text.
  const auto area = create<IEnvelope>(CLSID_Envelope);
  area->PutCoords(0.5, 0.5, 2.5, 2.5);
  const struct {
    std::vector<Variant> arguments;
    const char* names;
  } cases[] = {
      {{path()}, "p0 p1 p2 p3 "},
      {{path(), L"NUM > 1"}, "p2 p3 "},
      {{path(), L"", L"", L"name;NUM"}, "p0 p1 p2 p3 "},
      {{path(), L"NUM <> 2", L"", L"", L"NUM D"}, "p3 p1 p0 "},
      {{path(), L"", L"", L"name", L"NUM d"}, "p3 p2 p1 p0 "},  // by what the script does not read
      {{path(), L"", L"", L"name;NUM", L"NUM d;name"}, "p3 p2 p1 p0 "},
      {{path(), L"", L"", L"", L"", Variant(query<IUnknown>(area).get())}, "p1 p2 "},
      {{path(), L"", L"", L"", L"", L"0.5 0.5 2.5 2.5"}, "p1 p2 "},
  };
  for (const auto& c : cases) EXPECT_EQ(names(gp.call(L"SearchCursor", c.arguments)), c.names);
  // points2 does not exist, nor does the field "nothing". The third refusal is about form: fields
  // are parted by semicolons and a falling order is a D, so the message shows how "name, NUM DESC"
  // has to be written.
  EXPECT_TRUE(FAILED(gp.tryCall(L"SearchCursor", {path() + L"2"})));
  EXPECT_TRUE(FAILED(gp.tryCall(L"SearchCursor", {path(), L"", L"", L"", L"nothing"})));
  EXPECT_TRUE(FAILED(gp.tryCall(L"SearchCursor", {path(), L"", L"", L"", L"name, NUM DESC"})));
  EXPECT_GE(gp.thrown().Find(L"'name; NUM D'"), 0) << gp.thrown().c_str();
}

TEST_P(ScriptRows, AreChangedDeletedAndAdded) {
  for (const wchar_t* const order : {L"", L"NUM D"}) {  // through the cursor, and each by itself
    // Both passes change the same two rows and each adds a mark, so p0 becomes "p0!" and then
    // "p0!!". If one way of writing lost its changes, a mark would be missing.
    Script rows = gp.call(L"UpdateCursor", {path(), L"NUM < 2", L"", L"", order});
    while (Script row = rows.call(L"Next")) {
      row.put(L"name", Variant(row.get(L"NAME").text() + L"!"));
      rows.call(L"UpdateRow", {row.variant()});
    }
  }
  EXPECT_EQ(names(inOrder()), "p0!! p1!! p2 p3 ");
  {
    // The only row is deleted, so Next has nothing more to give. A cursor for updates makes no new
    // rows. The block lets it go before rows are inserted.
    Script rows = gp.call(L"UpdateCursor", {path(), L"NUM = 2"});
    rows.call(L"DeleteRow", {Script(rows.call(L"Next")).variant()});
    EXPECT_FALSE(rows.call(L"Next").isObject());
    EXPECT_EQ(rows.tryCall(L"NewRow"), DISP_E_EXCEPTION);
  }
  {
    Script rows = gp.call(L"InsertCursor", {path()});
    for (const int number : {7, 8}) {
      Script row = rows.call(L"NewRow");
      const auto point = create<IGpPointObject>(CLSID_GpPointObject);
      point->put_X(number), point->put_Y(-number);
      row.put(L"NUM", Variant(number));
      row.call(L"SetValue", {L"name", L"new"});
      row.put(L"shape", Script(query<IDispatch>(point)).variant());
      rows.call(L"InsertRow", {row.variant()});
      EXPECT_EQ(row.tryGet(L"name"), E_FAIL);  // a new row is only written
    }
    // A row of another cursor, with its shape.
    Script others = gp.call(L"SearchCursor", {path(), L"NUM = 3"});
    rows.call(L"InsertRow", {Script(others.call(L"Next")).variant()});
  }
  // By OBJECTID, new rows come last. p2 is gone, and the copy of p3 stands behind the two new
  // rows, as a row of its own with the same shape.
  Script rows = inOrder();
  std::string shapes;
  while (Script row = rows.call(L"Next"))
    shapes += test::narrow(
        (row.get(L"name").text() + L" " + Script(row.get(L"Shape")).get(L"FirstPoint").text() + L"; ")
            .view());
  EXPECT_EQ(shapes, "p0!! 0 0; p1!! 1 1; p3 3 3; new 7 -7; new 8 -8; p3 3 3; ");
}

// As copies tell it; what the data have not taken is none of theirs.
TEST_P(ScriptRows, NumbersThatAFieldRoundsAreTold) {
  // 3.75 becomes 4 and 0.4 becomes 0, while 7.0 fits: two roundings. The 1.5 further down is
  // replaced by 1 before its row is inserted, so it does not count, and the total stays 2.
  testing::internal::CaptureStdout();
  {
    Script rows = gp.call(L"UpdateCursor", {path(), L"NUM < 3"});
    for (const Variant& number : {Variant(3.75), Variant(0.4), Variant(7.0)}) {
      Script row = rows.call(L"Next");
      row.put(L"NUM", number);
      rows.call(L"UpdateRow", {row.variant()});
    }
    // A child leaves that to its parent, with the rows.
    std::fflush(stdout);
    // The child has copies of the cursor and the geoprocessor and lets them go. It writes into the
    // same captured output, so a warning from it would stand there beside the parent's. stdout is
    // flushed before the fork for a like reason: text left in the buffer would be written by both.
    // _exit keeps the child out of the rest of the test.
    const pid_t child = fork();
    if (child == 0) {
      rows = Script(Variant()), gp = Script(Variant());
      std::fflush(stdout);
      _exit(0);
    }
    waitpid(child, nullptr, 0);
    Script added = gp.call(L"InsertCursor", {path()});
    Script row = added.call(L"NewRow");
    row.put(L"NUM", Variant(1.5));
    row.put(L"NUM", Variant(1));
    added.call(L"InsertRow", {row.variant()});
  }
  // The warning is complete only when the cursors have ended, and gp still has the insert cursor
  // as its last answer. Another answer has to take its place before the output is fetched.
  gp.tryGet(L"workspace");  // it holds its last answer
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "WARNING: " + test::narrow(datasetNameOf(table.get())) + ": 2 values of 'NUM' were rounded.\n");
  EXPECT_EQ(names(inOrder(), L"NUM"), "4 0 7 3 1 ");
}

// Other programs make a table anew to change a column, and may put the others elsewhere.
TEST_F(ScriptRowsOfAFile, GoIntoTheFieldsThatTheirCursorHasTold) {
  const struct {
    const char *change, *row;  // nothing where it is refused
  } cases[] = {
      {"CREATE TABLE n (OBJECTID INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, city TEXT(10), note TEXT, W MEDIUMINT, "
       "street TEXT(10)); DROP TABLE t; ALTER TABLE n RENAME TO t",
       "Weg Bonn 9 "},
      {"ALTER TABLE t RENAME city TO x; ALTER TABLE t RENAME street TO city; ALTER TABLE t RENAME x TO street",
       "Weg Bonn 9 "},
      {"ALTER TABLE t DROP W; ALTER TABLE t ADD W REAL", ""},
      {"ALTER TABLE t DROP W; ALTER TABLE t ADD W MEDIUMINT AS (OBJECTID)", ""},
      {"ALTER TABLE t DROP W", ""},
  };
  // The cursor knows street, city and W when another program changes the table. In the second case
  // the two texts exchange their names: by position "Weg" would land in city, and the answer would
  // be "Bonn Weg 9". A W of another type, a computed one or none at all has the row refused, and
  // the message names the field.
  for (const auto& [change, stored] : cases) {
    const auto made = createTable(L"t", test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID),
                                                          test::makeField(L"street", qiroFieldTypeString, 10),
                                                          test::makeField(L"city", qiroFieldTypeString, 10),
                                                          test::makeField(L"W", qiroFieldTypeInteger)}));
    {
      Script rows = gp.call(L"InsertCursor", {path(L"t")});
      EXPECT_EQ(ask(change), "");
      Script row = rows.call(L"NewRow");
      row.put(L"street", L"Weg"), row.put(L"city", L"Bonn"), row.put(L"W", Variant(9));
      EXPECT_EQ(SUCCEEDED(rows.tryCall(L"InsertRow", {row.variant()})), *stored != 0) << change;
      EXPECT_TRUE(*stored || rows.thrown().Find(L"'W'") >= 0) << rows.thrown().c_str();
    }
    // Reads one column after the other. Where W was dropped the table has no rows, so no row is
    // asked for it.
    std::string all;
    for (const wchar_t* field : {L"street", L"city", L"W"})
      all += names(gp.call(L"SearchCursor", {path(L"t")}), field);
    EXPECT_EQ(all, stored) << change;
    ASSERT_OK(query<IDataset>(made)->Delete());
  }
}

// Cursors end in any order; what one has written counts from then on, whoever else still writes.
TEST_P(ScriptRows, OfAClosedCursorAreKeptWhileAnotherIsOpen) {
  createPoints(L"others", 0);
  Script first = gp.call(L"InsertCursor", {path()});
  Script second = gp.call(L"InsertCursor", {path(L"others")});
  for (Script* rows : {&first, &second}) {
    Script row = rows->call(L"NewRow");
    row.put(L"NUM", Variant(9));
    rows->call(L"InsertRow", {row.variant()});
  }
  // By now gp keeps the second cursor as its last answer, so this assignment really ends the
  // first. Its row has to count at once, 4 + 1, though the second cursor goes on writing.
  first = Script(Variant());
  EXPECT_EQ(ask("SELECT count(*) FROM points"), "5");
  second.call(L"InsertRow", {Script(second.call(L"NewRow")).variant()});
  second = Script(Variant());
  gp.tryGet(L"workspace");  // it holds its last answer
  EXPECT_EQ(ask("SELECT count(*) FROM others"), "2");
}

TEST_P(ScriptRows, ThatAScriptKeepsHaveTheirValues) {
  for (const wchar_t* const cursor : {L"SearchCursor", L"UpdateCursor"}) {
    Script rows = gp.call(cursor, {path(), L"", L"", L"", L"NUM"});
    // All rows are taken before a value is read. If the cursor used one row again and again, the
    // kept ones would all show the same name.
    std::vector<Script> kept;
    while (Script row = rows.call(L"Next")) kept.push_back(row);
    std::string all;
    for (Script& row : kept) all += test::narrow(row.get(L"name").text().view()) + " ";
    EXPECT_EQ(all, "p0 p1 p2 p3 ");
  }
}

// Runs its tests on the server alone, whose own SQL they use, such as lock_timeout, string_agg and
// pg_stat_activity.
class ScriptRowsOnServer : public ScriptRowsOfAFile {
  test::Kind kind() const override { return test::Kind::server; }
};

// Each moves 1 from one row to another, again and again: what one has read nobody else changes before it is
// written back.
TEST_P(ScriptRows, ThatSeveralProcessesChangeAddUp) {
  const std::string before = ask("SELECT sum(\"NUM\") FROM points");
  // Takes 1 from the row whose name ends in the number from and gives it to the one that ends in
  // to, so the sum stays 0 + 1 + 2 + 3 = 6 as long as no change is lost. If two processes read 5
  // and both wrote 6, one step would be missing. The other rows are read too, but not written.
  const auto move = [&](int from, int to, const wchar_t* order) {
    Script rows = gp.call(L"UpdateCursor", {path(), L"NUM IS NOT NULL", L"", L"", order});
    while (Script row = rows.call(L"Next")) {
      const int place = row.get(L"name").text().Right(1).c_str()[0] - L'0';
      if (place != from && place != to) continue;
      row.put(L"NUM", Variant(std::stoi(row.get(L"NUM").text().str()) + (place == to ? 1 : -1)));
      rows.call(L"UpdateRow", {row.variant()});
    }
  };
  // Children must not share a connection of the parent, so it is closed before the fork; each
  // child opens its own with its first cursor.
  table.reset(), closeWorkspace();
  std::vector<pid_t> children;
  for (int child = 0; child < 4; ++child) {
    children.push_back(fork());
    if (children.back() != 0) continue;
    // 1 + i % 3 is 1 to 3, so from and to differ. Child 0 moves from 0 to 1, then from 1 to 3,
    // then from 2 to 1, while child 1 begins with 1 to 2. The processes thus meet at the same
    // rows, and every second move goes through a sorted cursor.
    for (int i = 0; i < 8; ++i) move((child + i) % 4, (child + i + 1 + i % 3) % 4, i % 2 ? L"" : L"name");
    // Leaves without the cleanup of the test, which is the parent's to do once all children have
    // ended.
    _exit(0);
  }
  for (const pid_t child : children) {
    int status = 1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
  }
  EXPECT_EQ(ask("SELECT sum(\"NUM\") FROM points"), before);
}

// The end of one cursor keeps what all have written, and frees the rows of the others on the server.
TEST_F(ScriptRowsOnServer, AreReadAgainWhenOthersCouldChangeThem) {
  createPoints(L"notes", 0);
  Script rows = gp.call(L"UpdateCursor", {path()});
  // p0 goes from 0 to 1. Then p3 gets 100 and p1 is deleted from outside, so the loop comes to p2
  // next and makes it 3. p3 gets another 100 and is 203 when its turn comes; read again, it
  // becomes 204. With the value known at the start it would become 4, and both additions would be
  // lost.
  for (int number = 0; Script row = rows.call(L"Next"); ++number) {
    row.put(L"NUM", Variant(std::stoi(row.get(L"NUM").text().str()) + 1));
    rows.call(L"UpdateRow", {row.variant()});
    {
      Script notes = gp.call(L"InsertCursor", {path(L"notes")});
      notes.call(L"InsertRow", {Script(notes.call(L"NewRow")).variant()});
    }
    gp.tryGet(L"workspace");  // it holds its last answer
    // Were the rows still locked, the statement would give up after 2000 milliseconds instead of
    // waiting for this very loop, and the values at the end would tell.
    if (number < 2)
      ask("SET lock_timeout = 2000; UPDATE points SET \"NUM\" = \"NUM\" + 100 WHERE \"NAME\" = 'p3'");
    if (number == 0) ask("SET lock_timeout = 2000; DELETE FROM points WHERE \"NAME\" = 'p1'");
  }
  rows = Script(Variant());
  EXPECT_EQ(ask("SELECT string_agg(\"NAME\" || \"NUM\", ' ' ORDER BY \"NAME\") FROM points"),
            "p01 p23 p3204");
}

// The wait ends without words of its own. That it is no feature class was found before, and is no reason.
TEST_F(ScriptRowsOnServer, TellNothingElseWhenTheirWaitIsCancelled) {
  ask("CREATE TABLE plain (id int PRIMARY KEY); INSERT INTO plain VALUES (1)");
  const test::BusyClient other(*onServer, "LOCK TABLE plain IN EXCLUSIVE MODE");
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  const RunningTracker running(cancel.get());
  // Cancels when somebody is seen to wait for the table; an earlier cancel would not test a wait.
  // Declared last, the thread is joined before the things that it uses are gone.
  const std::jthread user([&] {
    EXPECT_TRUE(test::comesTrue([&] { return other.isAwaited(); }));
    cancel->Cancel();
  });
  EXPECT_TRUE(FAILED(gp.tryCall(L"UpdateCursor", {path(L"plain")})));
  const std::string told = test::narrow(gp.thrown().view());
  // Nothing may follow this sentence, neither a word about the cancelling nor that the table has
  // no shapes.
  EXPECT_TRUE(told.ends_with("cannot be opened.")) << told;
}

// Somebody may open a cursor and forget it.
TEST_P(ScriptRows, ThatNobodyHasTakenYetKeepNobodyFromWriting) {
  // Both cursors are open, but neither has been asked for a row. If opening alone locked
  // something, the thread's insert would wait for these cursors, while they wait in join for the
  // thread.
  const Script updates = gp.call(L"UpdateCursor", {path()});
  const Script inserts = gp.call(L"InsertCursor", {path()});
  std::thread([&] {
    Script other{create<IDispatch>(CLSID_GeoprocessorObject)};
    Script rows = other.call(L"InsertCursor", {path()});
    Script row = rows.call(L"NewRow");
    row.put(L"name", L"new");
    rows.call(L"InsertRow", {row.variant()});
  }).join();
  EXPECT_EQ(ask("SELECT count(*) FROM points"), "5");
}

// Changed rows are sent together: the loop over them is the last place where a script hears of a refusal.
TEST_F(ScriptRowsOnServer, ThatTheDataRefusesAreToldInTheLoop) {
  ask("ALTER TABLE points ADD CHECK (\"NUM\" >= 0)");
  Script rows = gp.call(L"UpdateCursor", {path(), L"NUM < 2"});
  // p0 gets -1, which the check refuses, and p1 gets 0. Both calls of UpdateRow succeed, because
  // the refusal is not known yet. The next call of Next reports it, and the row with 0 is stored
  // all the same: one row is called "new".
  for (int number = -1; number < 1; ++number) {  // the first one is refused
    Script row = rows.call(L"Next");
    row.put(L"NUM", number), row.put(L"name", L"new");
    rows.call(L"UpdateRow", {row.variant()});
  }
  EXPECT_TRUE(FAILED(rows.tryCall(L"Next")));
  EXPECT_EQ(ask("SELECT count(*) FROM points WHERE \"NAME\" = 'new'"), "1");
}

// While a server starts again, nobody knows what lies there.
TEST_F(ScriptRowsOnServer, OfAServerThatCannotBeReachedAreNotCalledMissing) {
  const std::string name = onServer->name();
  table.reset();
  gp.call(L"ListFields", {path()});  // its workspace is open by then
  // The orders are given from another database, as the connections to the first are about to be
  // cut.
  const test::ServerDatabase beside;
  // New connections are barred before the old ones are cut; the other way round, gp could connect
  // again in between.
  ASSERT_EQ(beside.ask("ALTER DATABASE " + name + " ALLOW_CONNECTIONS false"), "");
  beside.ask("SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = '" + name + "'");
  for (const wchar_t* const call :
       {L"SearchCursor", L"UpdateCursor", L"InsertCursor", L"Describe", L"ListFields"}) {
    EXPECT_TRUE(FAILED(gp.tryCall(call, {path()}))) << test::narrow(call);
    EXPECT_NE(gp.thrown().view().find(L"cannot be reached"), std::wstring_view::npos)
        << test::narrow(call) << ": " << test::narrow(gp.thrown().view());
  }
}

TEST_P(ScriptRows, SortedOnesAreWritten) {
  createPoints(L"many", 2000);
  const String many = path(L"many");
  Script rows = gp.call(L"UpdateCursor", {many, L"", L"", L"", L"NUM D"});
  while (Script row = rows.call(L"Next")) {
    row.put(L"name", L"new");
    rows.call(L"UpdateRow", {row.variant()});
  }
  // The last changes may still wait in the cursor. They have to be stored before the table is
  // searched for rows that kept their old name.
  rows = Script(Variant());
  EXPECT_EQ(names(gp.call(L"SearchCursor", {many, L"name <> 'new'"})), "");
}

// What the target refuses is told, and nothing is inserted without it.
TEST_P(ScriptRows, OfOtherTablesFitOrAreRefused) {
  createTable(L"short", test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID),
                                          test::makeField(L"NAME", qiroFieldTypeString, 3),
                                          test::makeField(L"EXTRA", qiroFieldTypeString, 3)}));
  const String target = path(L"short");
  {
    Script update = gp.call(L"UpdateCursor", {path(), L"NUM = 1"});
    Script row = update.call(L"Next");
    row.put(L"NAME", L"much too long");
    update.call(L"UpdateRow", {row.variant()});
  }
  {
    Script source = gp.call(L"SearchCursor", {path(), L"NUM < 2"}),
           inserts = gp.call(L"InsertCursor", {target});
    // p0 fits, as its name has two letters, and EXTRA, which points does not have, is no obstacle.
    // p1 now has a name of 13 characters for a field of 3: it is refused, not cut, and the message
    // names the field.
    inserts.call(L"InsertRow", {Script(source.call(L"Next")).variant()});
    EXPECT_EQ(inserts.tryCall(L"InsertRow", {Script(source.call(L"Next")).variant()}), DISP_E_EXCEPTION);
    EXPECT_NE(test::narrow(inserts.thrown().view()).find("'NAME'"), std::string::npos);
  }
  EXPECT_EQ(names(gp.call(L"SearchCursor", {target})), "p0 ");
}

// Joins partners to the layer by equal NUM. partners is given as the origin and the layer's table
// as the destination, and the outer join keeps rows of the layer that have no partner. A failed
// assertion leaves only this function; the caller goes on.
void joinByNumber(IFeatureLayer& layer, ITable& partners, ITable& table) {
  ComPtr<IRelationshipClass> related;
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(&partners).get(), L"NUM",
                                        query<IObjectClass>(&table).get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
  ASSERT_OK(query<IJoinHost>(&layer)->AddJoin(related.get(), qiroLeftOuterJoin));
}

// Who reads them finds all fields under such names.
TEST_P(ScriptRows, OfAJoinTakeTheNamesThatFieldsHaveThere) {
  const auto partners = createPoints(L"partners", 4);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(table).get()));
  joinByNumber(*layer, *partners, *table);
  // Both tables have the numbers 0 to 3, so the condition on the partner's NUM picks the row p2 of
  // points, the one that is called "changed" at the end.
  Script rows = gp.call(L"UpdateCursor", {Variant(query<IUnknown>(layer).get()), L"partners.NUM = 2"});
  Script row = rows.call(L"Next");
  row.call(L"SetValue", {L"points.NAME", L"changed"});
  EXPECT_EQ(row.call(L"GetValue", {L"NAME"}).text(), L"changed");
  rows.call(L"UpdateRow", {row.variant()});
  EXPECT_TRUE(FAILED(row.tryCall(L"SetValue", {L"partners.NAME", L"changed"})));
  EXPECT_GE(row.thrown().Find(L"first table can be changed"), 0) << test::narrow(row.thrown().view());
  LateBound plain(row.variant());  // as Python sets row.KIND
  EXPECT_EQ(plain.put(L"partners.NAME", Variant(L"changed")), DISP_E_UNKNOWNNAME);
  EXPECT_GE(plain.thrown().Find(L"first table can be changed"), 0) << test::narrow(plain.thrown().view());
  rows = Script(Variant());
  EXPECT_EQ(names(inOrder()), "p0 p1 changed p3 ");
}

// "points.NAME" is a field of the other table there, which lies in a file.
TEST_F(ScriptRowsOnServer, OfAJoinAreNotTakenForThoseOfANamesake) {
  ComPtr<IWorkspace> memory;
  ComPtr<ITable> partners;
  ASSERT_OK(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
                ->CreateNewScratchWorkspace(memory.out()));
  // This table stays empty. So the condition "points.NAME = 'p1'" further down finds nothing,
  // whereas the layer's own p1 would be found if the two names were mixed up.
  ASSERT_OK(query<IFeatureWorkspace>(memory)->CreateTable(
      L"points",
      test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID),
                        test::makeField(L"NUM", qiroFieldTypeInteger),
                        test::makeField(L"NAME", qiroFieldTypeString, 9)})
          .get(),
      nullptr, nullptr, L"", partners.out()));
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(table).get()));
  joinByNumber(*layer, *partners, *table);
  Script rows = gp.call(L"UpdateCursor", {Variant(query<IUnknown>(layer).get())});
  Script row = rows.call(L"Next");
  EXPECT_TRUE(FAILED(row.tryCall(L"SetValue", {L"points.NAME", L"changed"})));
  row.call(L"SetValue", {L"NAME", L"changed"});
  rows = gp.call(L"UpdateCursor", {Variant(query<IUnknown>(layer).get()), L"points.NAME = 'p1'"});
  EXPECT_FALSE(Script(rows.call(L"Next")));
}

// A condition must not close a parenthesis that nobody sees, nor leave out what stands behind it.
TEST_P(ScriptRows, StayAmongThoseThatTheirLayerShows) {
  const String copy(folder.file(L"copy.shp")), file(folder.file(L"last.lyr"));
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  gp.call(L"CopyFeatures_sample", {path(), copy});
  ComPtr<IUnknown> plain;
  ASSERT_OK(utilities->OpenDatasetFromPath(copy, plain.out()));
  const auto partners = createPoints(L"partners", 4);
  const auto layerOf = [](const auto& data, const wchar_t* definition) {
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(data).get()));
    EXPECT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(definition));
    return layer;
  };
  // In the end each of these layers shows the row with NUM 3 alone: three by a definition of their
  // own, one by its selection, and one by a definition over the joined table.
  const auto limited = layerOf(table, L"NUM > 2"), inFiles = layerOf(plain, L"NUM > 2"),
             selected = layerOf(table, L""), joined = layerOf(table, L"");
  ASSERT_OK(saveLayerFile(query<ILayer>(limited).get(), file));
  ASSERT_OK(query<ILayerSelection>(selected)->SelectFeatures(test::where(L"NUM > 2").get(),
                                                             qiroSelectionResultNew, false));
  joinByNumber(*joined, *partners, *table);
  // Names a field of partners, so the join has to be there first.
  ASSERT_OK(query<ILayerDefinition>(joined)->put_DefinitionExpression(L"partners.NUM > 2"));
  // Counts the rows, or gives -1 if the cursor is refused, be it when it is opened or at a later
  // row.
  const auto found = [&](const wchar_t* cursor, const Variant& layer, const wchar_t* condition,
                         const wchar_t* order = L"") {
    if (FAILED(gp.tryCall(cursor, {layer, condition, L"", L"", order}))) return -1;
    Script rows(gp.answer());
    for (int count = 0;; ++count) {
      if (FAILED(rows.tryCall(L"Next"))) return -1;
      if (!Script(rows.answer())) return count;
    }
  };
  const std::pair<const char*, Variant> layers[] = {
      {"a layer file", Variant(file)},
      {"a layer", Variant(query<IUnknown>(limited).get())},
      {"files", Variant(query<IUnknown>(inFiles).get())},
      {"selected rows", Variant(query<IUnknown>(selected).get())},
      {"a join", Variant(query<IUnknown>(joined).get())},
  };
  for (const auto& [name, layer] : layers) {
    // Simply strung together, "NUM > 2 AND 1=1 OR 1=1" would give all four rows, as AND binds more
    // tightly than OR. One row means that the script's condition was taken as a whole.
    for (const wchar_t* const cursor : {L"SearchCursor", L"UpdateCursor"})
      for (const wchar_t* const order : {L"", L"name"})
        EXPECT_EQ(found(cursor, layer, L"1=1 OR 1=1", order), 1) << name << test::narrow(order);
    // With parentheses set around it, "1=1) OR (1=1" would become "(NUM > 2) AND (1=1) OR (1=1)",
    // which is correct SQL and finds four rows. Others do the like with comments, open quotes, a
    // second statement or a sort order. They have to be refused; a count, even the right one, does
    // not pass.
    for (const wchar_t* const condition :
         {L"1=1) OR (1=1", L"1=1)) OR ((1=1", L"1=1) OR 1=1 --", L"1=1) OR 1=1 /*", L"1=1) OR (1=1 /* ) */",
          L"1=1; DELETE FROM points", L"1=1)", L"(1=1", L"'a' = 'a", L"1=1) OR ('' = '",
          L"1=1) OR (\"NUM = 1", L"1=1) ORDER BY (1"}) {
      for (const wchar_t* const cursor : {L"SearchCursor", L"UpdateCursor"})
        EXPECT_EQ(found(cursor, layer, condition), -1) << name << test::narrow(condition);
      EXPECT_TRUE(FAILED(gp.tryCall(L"DeleteFeatures_sample", {layer, condition})))
          << name << test::narrow(condition);
    }
  }
  EXPECT_EQ(names(inOrder()), "p0 p1 p2 p3 ");
  EXPECT_EQ(names(gp.call(L"SearchCursor", {copy})), "p0 p1 p2 p3 ");
}

// A curve of another program must not become a row without a shape.
TEST_F(ScriptRowsOfAFile, WithShapesThatCannotBeReadAreNotMissing) {
  ASSERT_OK(workspace->ExecuteSQL(
      L"UPDATE points SET Shape = x'47500001E610000001080000000300000000000000000000000000000000000000000000"
      L"000000F03F000000000000F03F00000000000000400000000000000000' WHERE NUM = 1"));
  ASSERT_OK(workspace->ExecuteSQL(
      L"UPDATE points SET Shape = x'47500001E61000000101000000000000000000F07F000000000000F07F' WHERE NUM = 2"));
  Script source = gp.call(L"SearchCursor", {path(), L"NUM IN (1, 2)"}),
         inserts = gp.call(L"InsertCursor", {path()});
  for (const wchar_t* const reason : {L"is a curve", L"has a vertex that is no number"}) {
    // Next still gives the row. The refusal comes at the insert, where the shape is needed, and
    // says what is wrong with it. The source has to give NUM 1 before NUM 2, as the reasons are
    // compared in turn.
    EXPECT_EQ(inserts.tryCall(L"InsertRow", {Script(source.call(L"Next")).variant()}), DISP_E_EXCEPTION);
    EXPECT_GE(inserts.thrown().Find(reason), 0) << test::narrow(inserts.thrown().view());
  }
}

// Other programs often leave open what kind of geometry a class has.
TEST_P(ScriptRows, TakeShapesOfAnyKind) {
  const auto fields =
      test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID), test::shapeField(qiroGeometryAny)});
  ComPtr<IFeatureClass> created;
  ASSERT_OK(features->CreateFeatureClass(L"things", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", created.out()));
  const String things = path(L"things");
  Script point(create<IDispatch>(CLSID_GpPointObject)), list(create<IDispatch>(CLSID_GpObjectArray));
  point.put(L"X", Variant(5)), point.put(L"Y", Variant(6));
  // A refused value leaves the point as it was: X is still 5 when the stored row is read at the
  // end.
  for (const Variant& wrong : {Variant::null(), Variant(L"380000,5")}) {
    EXPECT_TRUE(FAILED(point.tryPut(L"X", wrong)));
    EXPECT_GE(point.thrown().Find(L"'X' takes a number"), 0) << test::narrow(point.thrown().view());
  }
  list.call(L"Add", {point.variant()});
  {
    Script source = gp.call(L"SearchCursor", {path(), L"NUM = 3"}), rows = gp.call(L"InsertCursor", {things});
    rows.call(L"InsertRow", {Script(source.call(L"Next")).variant()});
    Script row = rows.call(L"NewRow");
    // A bare array is refused where the class leaves open which kind of shape it holds; a class of
    // polygons takes one, as PolygonsKeepTheirHoles shows. The row can still be used after the
    // refusal.
    EXPECT_TRUE(FAILED(row.tryPut(L"Shape", list.variant())));
    row.put(L"Shape", point.variant());
    rows.call(L"InsertRow", {row.variant()});
  }
  Script rows = gp.call(L"SearchCursor", {things});
  for (const wchar_t* const expected : {L"3 3", L"5 6"})
    EXPECT_EQ(Script(Script(rows.call(L"Next")).get(L"Shape")).get(L"FirstPoint").text(), expected);
}

// A shape of another row comes to its place, also where it becomes one of another type.
TEST_P(ScriptRows, TakeShapesFromOtherSystems) {
  // The points lie in degrees, these classes in metres. p2 is two degrees east, which makes 2 x
  // 111319.49 = 222638.98 metres. For the second class the point has to become a multipoint too.
  for (const qiroGeometryType type : {qiroGeometryPoint, qiroGeometryMultipoint}) {
    const std::wstring name = L"metres" + std::to_wstring(type);
    ComPtr<IFeatureClass> created;
    ASSERT_OK(features->CreateFeatureClass(
        name.c_str(),
        test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID), test::shapeField(type, 3857)})
            .get(),
        nullptr, nullptr, qiroFTSimple, L"Shape", L"", created.out()));
    {
      Script source = gp.call(L"SearchCursor", {path(), L"NUM = 2"}),
             rows = gp.call(L"InsertCursor", {path(name.c_str())});
      rows.call(L"InsertRow", {Script(source.call(L"Next")).variant()});
    }
    Script rows = gp.call(L"SearchCursor", {path(name.c_str())});
    const String first = Script(Script(rows.call(L"Next")).get(L"Shape")).get(L"FirstPoint").text();
    EXPECT_TRUE(first.StartsWith(L"222638.98")) << test::narrow(first.view());
  }
}

// Servers have a "not a number" of their own, which is greater than all others.
TEST_P(ScriptRows, LeaveRealNumbersEmptyThatAreMissing) {
  const Variant missing(std::numeric_limits<double>::quiet_NaN());
  createTable(L"heights", test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID),
                                            test::makeField(L"H", qiroFieldTypeDouble)}));
  Script added = gp.call(L"InsertCursor", {path(L"heights")});
  // A missing number comes in both ways: the first row is inserted with it, the second holds 1.5
  // until the update cursor finds it and puts it there. Both have to be NULL in the data, which a
  // stored "not a number" of the server would not be.
  for (const Variant& height : {missing, Variant(1.5)}) {
    Script row = added.call(L"NewRow");
    row.put(L"H", height);
    added.call(L"InsertRow", {row.variant()});
  }
  Script rows = gp.call(L"UpdateCursor", {path(L"heights"), L"H = 1.5"});
  while (Script row = rows.call(L"Next")) {
    row.put(L"H", missing);
    rows.call(L"UpdateRow", {row.variant()});
  }
  EXPECT_EQ(ask("SELECT count(*) FROM heights WHERE \"H\" IS NULL"), "2");
}

// Tables with gaps have no number in their place. Heights may be missing.
TEST_P(ScriptRows, TakeNoPointsWithHalfAPlace) {
  const double missing = std::numeric_limits<double>::quiet_NaN();
  const struct {
    double x, y, z;
    const char* refusal;
  } cases[] = {{missing, 1, 0, "no X"}, {1, missing, 0, "no Y"}, {1, 1, missing, ""}};
  Script rows = gp.call(L"InsertCursor", {path()});
  // The point itself takes the missing number; the row refuses the point if X or Y is missing, and
  // lets a missing Z pass. In that last case refusal is empty, and find finds an empty string in
  // whatever text, so the check of the words holds by itself.
  for (const auto& [x, y, z, refusal] : cases) {
    Script row = rows.call(L"NewRow"), point(create<IDispatch>(CLSID_GpPointObject));
    point.put(L"X", Variant(x)), point.put(L"Y", Variant(y)), point.put(L"Z", Variant(z));
    EXPECT_EQ(FAILED(row.tryPut(L"Shape", point.variant())), *refusal != 0);
    EXPECT_NE(test::narrow(row.thrown().view()).find(refusal), std::string::npos);
  }
}

TEST_P(ScriptRows, ComeInTheSystemThatIsAskedFor) {
  Script system{create<IDispatch>(CLSID_ScriptSpatialReference)};
  system.put(L"FactoryCode", Variant(3857));
  // The system is given as an object, as a text and as a bare number. p1 lies one degree east,
  // which is 111319.49 metres.
  for (const Variant& asked : {system.variant(), Variant(L"EPSG:3857"), Variant(3857)}) {
    for (const wchar_t* const order : {L"", L"NUM"}) {
      Script rows = gp.call(L"SearchCursor", {path(), L"NUM = 1", asked, L"", order});
      Script shape(Script(rows.call(L"Next")).get(L"Shape"));
      EXPECT_TRUE(shape.get(L"FirstPoint").text().StartsWith(L"111319.49"));
    }
  }
  // An unknown name has to be refused by name. Rows in the system of the data would look like a
  // good answer and be in the wrong place.
  EXPECT_TRUE(FAILED(gp.tryCall(L"SearchCursor", {path(), L"", L"nowhere"})));
  EXPECT_NE(test::narrow(gp.thrown().view()).find("'nowhere' is no coordinate system"), std::string::npos);
}

// Shapes come and go in the system that the script asked for; the data keep theirs.
TEST_P(ScriptRows, GoBackInTheSystemOfTheData) {
  Script system{create<IDispatch>(CLSID_ScriptSpatialReference)};
  system.put(L"FactoryCode", Variant(3857));
  Script point{create<IDispatch>(CLSID_GpPointObject)};
  point.put(L"X", Variant(222638.98158654713)), point.put(L"Y", Variant(0));  // 2 degrees east
  for (const wchar_t* const order : {L"", L"NUM"}) {
    // Metres go in and degrees have to be stored, so p0 comes to lie at (2, 0), by a plain cursor
    // as by a sorted one.
    Script rows = gp.call(L"UpdateCursor", {path(), L"NUM < 2", system.variant(), L"", order});
    Script first = rows.call(L"Next");
    first.put(L"Shape", point.variant());
    rows.call(L"UpdateRow", {first.variant()});
    Script second = rows.call(L"Next");
    // The shape is only looked at, which gives it in metres. When the row is then written for its
    // new name, the stored shape must still be (1, 1).
    second.get(L"Shape");
    second.put(L"NAME", L"seen");
    rows.call(L"UpdateRow", {second.variant()});
  }
  {
    Script rows = gp.call(L"InsertCursor", {path(), system.variant()});
    Script row = rows.call(L"NewRow");
    row.put(L"Shape", point.variant());
    rows.call(L"InsertRow", {row.variant()});
  }
  // By OBJECTID: p0 moved to (2, 0), the next three where they were, and the inserted row last.
  const double expected[][2] = {{2, 0}, {1, 1}, {2, 2}, {3, 3}, {2, 0}};
  Script rows = inOrder();
  for (const auto& [x, y] : expected) {
    Script row = rows.call(L"Next");
    const Variant shape = row.get(L"Shape");
    ComPtr<IGeometry> geometry;
    ASSERT_OK(query<IGpDescribeGeometry>(shape.object())->GetGeometry(geometry.out()));
    double foundX = 0, foundY = 0;
    ASSERT_OK(query<IPoint>(geometry)->QueryCoords(&foundX, &foundY));
    EXPECT_NEAR(foundX, x, 1e-6);
    EXPECT_NEAR(foundY, y, 1e-6);
  }
}

// Gives one row, then fails; counts what is asked of it.
class BrokenCursor final : public Object<ICursor> {
 public:
  explicit BrokenCursor(ComPtr<ICursor> rows) : rows_(std::move(rows)) {}
  HRESULT get_Fields(IFields** fields) override { return rows_->get_Fields(fields); }
  HRESULT FindField(const wchar_t* name, std::int32_t* index) override {
    return rows_->FindField(name, index);
  }
  // read is compared before it grows, so only the first call is passed on. Later ones give an
  // error, which whoever reads must not take for the end of the rows.
  HRESULT NextRow(IRow** row) override { return read++ == 0 ? rows_->NextRow(row) : E_ACCESSDENIED; }
  HRESULT UpdateRow(IRow*) override { return S_OK; }
  HRESULT DeleteRow() override { return S_OK; }
  HRESULT InsertRow(IRowBuffer*, VARIANT*) override { return ++inserted, S_OK; }
  HRESULT Flush() override { return ++flushed, E_ACCESSDENIED; }
  int read = 0, inserted = 0, flushed = 0;

 private:
  ComPtr<ICursor> rows_;
};

TEST_P(ScriptRows, FailuresOfACursorAreTold) {
  ComPtr<ICursor> cursor;
  ComPtr<IFields> fields;
  ASSERT_OK(table->Search(nullptr, VARIANT_FALSE, cursor.out()));
  ASSERT_OK(table->get_Fields(fields.out()));
  const auto broken = make<BrokenCursor>(cursor);
  const auto open = [&](IRowBuffer* buffer) {
    auto rows = make<GpEnumObject>();
    EXPECT_OK(rows->SetPipeAndTable(nullptr, table.get(), nullptr));
    EXPECT_OK(rows->SetCursor(broken.get(), 0, fields.get(), nullptr, buffer, nullptr, VARIANT_TRUE, 1,
                              qiroGeometryPoint, nullptr, VARIANT_FALSE, VARIANT_FALSE, 0));
    return rows;
  };
  ComPtr<IDispatch> row;
  const auto updates = open(nullptr);
  EXPECT_OK(updates->Next(row.out()));
  EXPECT_EQ(updates->Next(row.out()), E_ACCESSDENIED);  // not the end
  // The failed call has emptied row, so nobody goes on with the first row in the belief that it is
  // the second.
  EXPECT_FALSE(row);
  EXPECT_EQ(updates->SetFields(fields.get(), L"", L""), E_ACCESSDENIED);  // the cursor ends here
  EXPECT_EQ(broken->flushed, 1);

  ComPtr<IRowBuffer> buffer;
  ASSERT_OK(table->CreateRowBuffer(buffer.out()));
  const auto inserts = open(buffer.get());
  ASSERT_OK(inserts->NewRow(row.out()));
  // 999 rows go through. The thousandth call comes back with the error of Flush and has not
  // inserted its row, so the cursor is flushed before it, and the count stays at 999. A long load
  // thus hears of a failure on its way and not only at its end.
  for (int i = 1; i < 1000; ++i) ASSERT_OK(inserts->InsertRow(row.get()));
  EXPECT_EQ(inserts->InsertRow(row.get()), E_ACCESSDENIED);
  EXPECT_EQ(broken->inserted, 999);
}

TEST_P(ScriptRows, OfLayersHaveTheNamesOfTheLayer) {
  ComPtr<ICursor> cursor;
  ComPtr<IFields> fields;
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  // NAME is shown as Title and two fields are hidden. Shape is not named in the info and stays
  // visible under its own name.
  ASSERT_OK(info->AddField(L"NAME", L"Title", VARIANT_TRUE, 0));
  for (const wchar_t* const hidden : {L"OBJECTID", L"NUM"})
    ASSERT_OK(info->AddField(hidden, hidden, VARIANT_FALSE, 0));
  ASSERT_OK(table->Search(nullptr, VARIANT_TRUE, cursor.out()));
  ASSERT_OK(table->get_Fields(fields.out()));
  const auto list = make<GpEnumObject>();
  ASSERT_OK(list->SetCursor(cursor.get(), 0, fields.get(), info.get(), nullptr, nullptr, VARIANT_FALSE, 1,
                            qiroGeometryPoint, nullptr, VARIANT_FALSE, VARIANT_FALSE, 0));
  Script rows(query<IDispatch>(list));
  Script row = rows.call(L"Next");
  EXPECT_EQ(row.get(L"title").text(), L"p0");
  EXPECT_TRUE(row.get(L"Shape").isObject());
  // A renamed field cannot be reached by its old name, no more than a hidden one by its only name.
  for (const wchar_t* const gone : {L"NAME", L"NUM", L"OBJECTID"})
    EXPECT_EQ(row.tryGet(gone), DISP_E_UNKNOWNNAME);
}

TEST_P(ScriptRows, ValuesMayBeNull) {
  Script rows = gp.call(L"UpdateCursor", {path(), L"NUM = 0"});
  Script row = rows.call(L"Next");
  EXPECT_FALSE(row.call(L"IsNull", {L"name"}).boolean());
  row.call(L"SetNull", {L"name"});
  rows.call(L"UpdateRow", {row.variant()});
  EXPECT_TRUE(row.call(L"IsNull", {L"name"}).boolean());
  EXPECT_TRUE(FAILED(row.tryCall(L"SetNull", {L"Shape"})));
  EXPECT_EQ(row.tryPut(L"Shape", Variant(5)), E_FAIL);
  EXPECT_EQ(row.tryGet(L"nothing"), DISP_E_UNKNOWNNAME);

  // A field that takes no null, with 2 as its default. 7 is put there before each try, so a call
  // without effect would show as 7. SetNull, a null and a "not a number" all end at the default:
  // "2 2 2 ".
  const auto lanes = test::makeField(L"LANES", qiroFieldTypeInteger, 0, false);
  query<IFieldEdit>(lanes)->put_DefaultValue(Variant(2));
  createTable(L"roads", test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID), lanes}));
  Script inserts = gp.call(L"InsertCursor", {path(L"roads")});
  Script added = inserts.call(L"NewRow");
  added.put(L"LANES", Variant(7));
  added.call(L"SetNull", {L"LANES"});
  inserts.call(L"InsertRow", {added.variant()});
  for (const Variant& missing : {Variant::null(), Variant(std::numeric_limits<double>::quiet_NaN())}) {
    added.put(L"LANES", Variant(7));
    added.call(L"SetValue", {L"LANES", missing});
    inserts.call(L"InsertRow", {added.variant()});
  }
  // Ends the cursor though inserts still holds it, so that the three rows are stored before they
  // are read.
  endRows(inserts.variant().object());
  EXPECT_EQ(names(gp.call(L"SearchCursor", {path(L"roads")}), L"LANES"), "2 2 2 ");
}

TEST_P(ScriptRows, PolygonsKeepTheirHoles) {
  const auto fields = test::makeFields(
      {test::makeField(L"OBJECTID", qiroFieldTypeOID), test::shapeField(qiroGeometryPolygon)});
  ComPtr<IFeatureClass> created;
  ASSERT_OK(features->CreateFeatureClass(L"areas", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape",
                                         L"", created.out()));
  const String areas = path(L"areas");
  const auto list = [] { return Script(create<IDispatch>(CLSID_GpObjectArray)); };
  const auto addRing = [](Script& ring, double from, double to) {
    // Four corners and then the first again: five points, as a ring has to close.
    for (const auto& [x, y] : {std::pair{from, from}, {from, to}, {to, to}, {to, from}}) {
      Script point(create<IDispatch>(CLSID_GpPointObject));
      point.put(L"X", Variant(x)), point.put(L"Y", Variant(y));
      ring.call(L"Add", {point.variant()});
    }
  };
  Script ring = list(), parts = list();
  addRing(ring, 0, 10);
  // Add without an argument puts a null between two rings of one part, so the ring behind it
  // becomes a hole. A further part is an array of its own in parts.
  ring.call(L"Add");
  addRing(ring, 4, 6);
  parts.call(L"Add", {ring.variant()});
  Script other = list();
  addRing(other, 20, 21);
  parts.call(L"Add", {other.variant()});
  {
    Script rows = gp.call(L"InsertCursor", {areas});
    Script row = rows.call(L"NewRow");
    row.put(L"Shape", parts.variant());
    rows.call(L"InsertRow", {row.variant()});
  }
  {
    Script rows = gp.call(L"InsertCursor", {areas}), flat = list();
    Script row = rows.call(L"NewRow");
    // All five points lie at one place, so this ring has no area. The single point and the shape
    // from a class of points are no polygons either.
    addRing(flat, 3, 3);
    Script point(create<IDispatch>(CLSID_GpPointObject)), source = gp.call(L"SearchCursor", {path()});
    const Variant label = Script(source.call(L"Next")).get(L"Shape");
    for (const Variant& shape : {flat.variant(), point.variant(), label})
      EXPECT_EQ(row.tryPut(L"Shape", shape), E_INVALIDARG) << "no row without a shape in its place";
  }
  Script rows = gp.call(L"SearchCursor", {areas});
  Script shape(Script(rows.call(L"Next")).get(L"Shape"));
  // The first part has 10 x 10 less the hole of 2 x 2, which is 96, and the second adds 1.
  EXPECT_EQ(shape.get(L"Area"), Variant(97.0));
  EXPECT_EQ(shape.get(L"PartCount"), Variant(2));
  EXPECT_EQ(shape.get(L"IsMultipart").text(), L"TRUE");
  EXPECT_EQ(shape.get(L"Extent").text(), L"0 0 21 21");
  Script first(shape.call(L"GetPart", {Variant(0)}));
  EXPECT_EQ(first.get(L"Count"), Variant(11));  // 5, a null, 5
  EXPECT_TRUE(FAILED(shape.tryCall(L"GetPart", {Variant(2)})));

  // Another row takes the part as it is. Points lie somewhere.
  {
    Script inserted = gp.call(L"InsertCursor", {areas});
    Script row = inserted.call(L"NewRow"), nowhere = inserted.call(L"NewRow");
    // The part still has its null between the rings, so it is stored as a polygon with its hole,
    // and the area read at the end is 96.
    row.put(L"Shape", first.variant());
    inserted.call(L"InsertRow", {row.variant()});
    Script point(create<IDispatch>(CLSID_GpPointObject));
    point.put(L"X", Variant(std::numeric_limits<double>::infinity()));
    other.call(L"Add", {point.variant()});
    EXPECT_TRUE(FAILED(nowhere.tryPut(L"Shape", other.variant())));
  }
  Script copied = gp.call(L"SearchCursor", {areas, L"OBJECTID = 2"});
  EXPECT_EQ(Script(Script(copied.call(L"Next")).get(L"Shape")).get(L"Area"), Variant(96.0));
}

TEST_P(ScriptRows, DescriptionsAnswerByName) {
  Script data(gp.call(L"Describe", {path()}));
  EXPECT_EQ(data.get(L"shapetype").text(), L"Point");
  EXPECT_EQ(data.get(L"Extent").text(), L"0 0 3 3");
  EXPECT_EQ(Script(data.get(L"SpatialReference")).get(L"FactoryCode"), Variant(4326));
  // The two lists are compared with each other and not with fixed names, so a kind of geodatabase
  // may have fields of its own.
  EXPECT_EQ(names(data.get(L"Fields"), L"Name"), names(gp.call(L"ListFields", {path()}), L"Name"));
  EXPECT_EQ(names(gp.call(L"ListFields", {path(), L"n*", L"string"}), L"Name"), "NAME ");
  const std::string indexes = names(data.get(L"Indexes"), L"Name");
  const String file(folder.file(L"points.lyr"));
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(table).get()));
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), file));
  EXPECT_NE(indexes, "");
  EXPECT_EQ(names(gp.call(L"ListIndexes", {file}), L"Name"), indexes);
  EXPECT_EQ(Script(gp.call(L"Describe", {file})).get(L"ShapeType").text(), L"Point");
  // An unknown property reads as empty, so a script can ask for it without an error. Data that do
  // not exist are an error, and a description cannot be written to.
  EXPECT_TRUE(data.get(L"NoSuchThing").isEmpty());
  EXPECT_TRUE(FAILED(gp.tryCall(L"Describe", {path() + L"2"})));
  EXPECT_EQ(data.tryPut(L"Extent", Variant(1)), DISP_E_MEMBERNOTFOUND);
}

TEST_P(ScriptRows, DescriptionsTellWhatPeopleWrote) {
  EXPECT_TRUE(Script(gp.call(L"Describe", {path()})).get(L"Title").isEmpty());
  ASSERT_OK(query<IMetadataAccess>(table)->put_Metadata(
      L"<metadata><dataIdInfo><idCitation><resTitle>Wells</resTitle></idCitation>"
      L"<idAbs>All wells &amp; springs</idAbs>"
      L"<descKeys><keyword>water</keyword><keyword>city</keyword></descKeys></dataIdInfo></metadata>"));
  Script data(gp.call(L"Describe", {path()}));
  EXPECT_EQ(data.get(L"title").text(), L"Wells");
  // Both names give the abstract, with its entity read as a plain sign. The keywords are joined by
  // a comma and a space. The metadata say nothing of credits, which gives an empty text, whereas
  // the class without metadata had no value at all for its title.
  EXPECT_EQ(data.get(L"Description"), data.get(L"Comments"));
  EXPECT_EQ(data.get(L"Comments").text(), L"All wells & springs");
  EXPECT_EQ(data.get(L"Tags").text(), L"water, city");
  EXPECT_EQ(data.get(L"Credits"), Variant(L""));
}

}  // namespace
}  // namespace qiro
