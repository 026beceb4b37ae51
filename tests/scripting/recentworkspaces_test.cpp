// A script's geodatabases stay open between its calls, and nobody notices.
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <optional>
#include <thread>

#include "platform/gp/scriptobject.h"
#include "platform/os/utf8.h"
#include "qiro/support/latebound.h"
#include "tests/support/await.h"
#include "tests/support/busyclient.h"
#include "tests/support/geodatabase.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

// Checks that a geoprocessor which keeps geodatabases open between calls still behaves as if it
// had closed them. One geoprocessor lives through each test while files are copied, moved or
// changed behind its back through SQLite, or tables and connections through the server. Its next
// answer has to fit the new state, and after a call or a cursor others must find the data complete
// and free. The fixtures first close their own workspace where it would blur whose connection is
// being watched.
class RecentWorkspaces : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"points", 3);
    closeWorkspace();
  }
  bool exists() {
    Variant there;
    EXPECT_OK(gp.call(L"Exists", {path(L"points").c_str()}, there));
    return there.boolVal != VARIANT_FALSE;
  }

  // Built after the base class, whose folder it needs.
  fs::path city = folder.path() / "city.gdb";
  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

TEST_F(RecentWorkspaces, LeaveNothingToOthers) {
  Variant result;
  ASSERT_OK(gp.call(L"CopyFeatures_sample", {path(L"points").c_str(), path(L"copy").c_str()}, result));
  // The lock beside the file must be gone as soon as the call returns, even if the workspace is
  // still kept open.
  EXPECT_FALSE(fs::exists(file() + "-lock"));
  fs::copy_file(file(), folder.path() / "alone.gpkg");  // the file has it all
  EXPECT_EQ(askSqlite(folder.path() / "alone.gpkg", "SELECT count(*) FROM copy"), "3");
}

TEST_F(RecentWorkspaces, AreWholeWhenACursorHasEnded) {
  Variant rows, row, answer;
  ASSERT_OK(gp.call(L"InsertCursor", {path(L"points").c_str()}, rows));
  // Optional, so that the cursor can be ended in the middle of the test.
  std::optional<LateBound> cursor(rows);
  ASSERT_OK(cursor->call(L"NewRow", {}, row));
  ASSERT_OK(cursor->call(L"InsertRow", {row}, answer));
  // These variants hold references to the cursor and its row as well; resetting the cursor alone
  // would not end it.
  rows = row = Variant();
  cursor.reset();
  EXPECT_FALSE(fs::exists(file() + "-lock"));
  fs::copy_file(file(), folder.path() / "alone.gpkg");
  // Three points and the inserted one. Only the main file was copied, so a row still waiting in a
  // file beside it would be missing.
  EXPECT_EQ(askSqlite(folder.path() / "alone.gpkg", "SELECT count(*) FROM points"), "4");
}

TEST_F(RecentWorkspaces, AreLookedAtBeforeEachCall) {
  EXPECT_TRUE(exists());
  // An open file stays readable after such a move, so an answer from the kept connection alone
  // would still be yes.
  fs::rename(city, folder.path() / "moved.gdb");
  EXPECT_FALSE(exists());
  fs::rename(folder.path() / "moved.gdb", city);
  EXPECT_TRUE(exists());
  // Now the file stays and only its table goes, changed through another connection.
  EXPECT_EQ(askSqlite(file(), "DROP TABLE points"), "");
  EXPECT_FALSE(exists());
}

TEST_F(RecentWorkspaces, TellTitlesThatOthersChange) {
  const auto title = [&] {
    Variant fields, field, alias;
    EXPECT_OK(gp.call(L"ListFields", {path(L"points").c_str(), L"town"}, fields));
    EXPECT_OK(LateBound(fields).call(L"Next", {}, field));
    EXPECT_OK(LateBound(field).get(L"AliasName", alias));
    return String(alias.text());
  };
  askSqlite(file(), "ALTER TABLE points ADD town TEXT");
  askSqlite(file(),
            "CREATE TABLE IF NOT EXISTS gpkg_data_columns (table_name TEXT, column_name TEXT, name TEXT, "
            "title TEXT, description TEXT, mime_type TEXT, constraint_name TEXT)");
  askSqlite(
      file(),
      "INSERT INTO gpkg_data_columns (table_name, column_name, title) VALUES ('points', 'town', 'Town')");
  EXPECT_EQ(title(), L"Town");
  // Only a row changes and no table does, so a look at the schema alone would still give "Town".
  askSqlite(file(), "UPDATE gpkg_data_columns SET title = 'City'");
  EXPECT_EQ(title(), L"City");
}

TEST_F(RecentWorkspaces, GoWhenSomebodyMovesOrForks) {
  EXPECT_TRUE(exists());
  if (fork() == 0) {
    // SQLite keeps this file beside a database in WAL mode while it is open. The child reports
    // through its exit status whether it was still there after the fork.
    const bool isOpen = fs::exists(file() + "-shm");
    _exit(isOpen ? 1 : 0);
  }
  int status = -1;
  wait(&status);
  EXPECT_EQ(status, 0);
  // Closing for the fork must not be final: the parent's next question opens the geodatabase
  // again.
  EXPECT_TRUE(exists());
  // The move comes from another thread than the one whose geoprocessor has the geodatabase open,
  // and must succeed nonetheless.
  std::thread([&] {
    ComPtr<IWorkspaceName> name;
    VARIANT_BOOL moved = VARIANT_FALSE;
    const auto made = create<IWorkspaceName>(CLSID_WorkspaceName);
    fs::create_directory(folder.path() / "there");
    ASSERT_OK(made->put_PathName(path().c_str()));
    EXPECT_OK(factory->Move(made.get(), folder.file(L"there").c_str(), &moved));
  }).join();
  EXPECT_FALSE(exists());
}

class RecentServersOnServer : public GeodatabaseOnServer {
 protected:
  Variant askScript(const wchar_t* question, const wchar_t* name) {
    Variant answer;
    EXPECT_OK(gp.call(question, {path(name).c_str()}, answer)) << gp.thrown().c_str();
    return answer;
  }
  bool exists(const wchar_t* name) { return askScript(L"Exists", name).boolVal != VARIANT_FALSE; }

  // Statements that a call sends to the server.
  template <class Call>
  std::ptrdiff_t sentBy(const Call& call) {
    Variant host;
    onServer->connection()->GetProperty(L"SERVER", host.out());
    std::ifstream log(fs::path(host.text().str()) / "log");
    // Starts at the end of the log, so only the lines that the call adds are counted. They say
    // "statement" or "execute" depending on how the client sends its query.
    log.seekg(0, std::ios::end);
    call();
    std::ptrdiff_t sent = 0;
    for (std::string line; std::getline(log, line);)
      sent += line.find("LOG:  statement") != line.npos || line.find("LOG:  execute") != line.npos;
    return sent;
  }

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
};

TEST_F(RecentServersOnServer, AnswerSmallQuestionsWithFewStatements) {
  closeWorkspace();
  ASSERT_EQ(ask("CREATE TABLE t1 (id int PRIMARY KEY); CREATE TABLE t2 (id int PRIMARY KEY)"), "");
  // PostgreSQL applies this to new sessions only, so it has to come before the geoprocessor's
  // first question.
  ASSERT_EQ(ask("ALTER DATABASE " + onServer->name() + " SET log_statement = 'all'"), "");
  // The first question bears the cost of connecting; the second one, counted below, shows what a
  // kept connection needs.
  EXPECT_TRUE(exists(L"t1"));
  const std::ptrdiff_t sent = sentBy([&] { EXPECT_TRUE(exists(L"t2")); });
  // Zero would mean that nothing was logged, and the upper limit would then prove nothing.
  EXPECT_GT(sent, 0);
  EXPECT_LT(sent, 8);
}

// Who drops a database waits for five seconds until its users have left. A test cannot drop it itself: each database
// that others create or drop on the server meanwhile, as tests do, cuts that wait shorter.
TEST_F(RecentServersOnServer, LetOthersDropTheirDatabase) {
  createPoints(L"points", 3);
  closeWorkspace();
  EXPECT_EQ(askScript(L"Describe", L"points").vt, VT_DISPATCH);
  // Counts the client sessions on this database except the one that asks.
  const auto users = [&] {
    return ask(
        "SELECT count(*) FROM pg_stat_activity WHERE datname = current_database() AND pid <> pg_backend_pid() "
        "AND backend_type = 'client backend'");
  };
  const auto start = std::chrono::steady_clock::now();
  // Shows that the session really outlives the call; without it, the wait below could succeed for
  // nothing.
  EXPECT_NE(users(), "0");
  EXPECT_TRUE(comesTrue([&] { return users() == "0"; }));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

// Whether somebody is changing a table is answered at once.
TEST_F(RecentServersOnServer, TellOfTablesThatOthersChange) {
  createPoints(L"points", 1);
  closeWorkspace();
  EXPECT_EQ(askScript(L"TestSchemaLock", L"points").text().str(), L"TRUE");
  // The transaction stays open and holds its exclusive lock on the table, so a query that waited
  // for the lock would hang.
  BusyClient other(*onServer, "BEGIN; ALTER TABLE points ADD COLUMN more int");
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(askScript(L"TestSchemaLock", L"points").text().str(), L"FALSE");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
}

TEST_F(RecentServersOnServer, FollowTheirConnectionFile) {
  createPoints(L"points", 3);
  closeWorkspace();
  EXPECT_TRUE(exists(L"points"));
  const ServerDatabase other;
  // The file now leads to another database, which has no such table. The kept connection to the
  // first one must not answer.
  std::ofstream(fs::path(path()), std::ios::app) << "DATABASE=" << other.name() << "\n";
  EXPECT_FALSE(exists(L"points"));
}

TEST_F(RecentServersOnServer, KnowTablesByAllTheirNames) {
  ASSERT_EQ(
      ask("CREATE TABLE \"a/b\" (id int); CREATE TABLE \"dot.ted\" (id int); CREATE SCHEMA dot; CREATE TABLE "
          "dot.plain (id int); CREATE TABLE \"Roads\" (id int); CREATE TABLE roads (id int); CREATE TABLE "
          "\"Öfen\" (id int)"),
      "");
  // A dot may belong to the name or follow a schema: dot.ted is a table in public, as the schema
  // dot has no ted, while dot.plain is found in that schema. Exact spelling wins, so Roads and
  // roads stay apart; ROADS matches neither and gets the lower-case one. öFEN finds Öfen, so case
  // is ignored beyond ASCII too.
  const struct {
    const wchar_t *written, *meant;
  } cases[] = {{L"a/b", L".public.a/b"},      {L"dot.ted", L".public.dot.ted"},
               {L"dot.plain", L".dot.plain"}, {L"public.dot.ted", L".public.dot.ted"},
               {L"Roads", L".public.Roads"},  {L"roads", L".public.roads"},
               {L"ROADS", L".public.roads"},  {L"öFEN", L".public.Öfen"}};
  for (const auto& each : cases) {
    Variant name;
    LateBound(askScript(L"Describe", each.written)).get(L"Name", name);
    EXPECT_EQ(name.text().str(), fromUtf8(onServer->name()) + each.meant);
  }
  EXPECT_FALSE(exists(L"plain"));  // of an owner that nobody has named
}

}  // namespace
}  // namespace qiro::test
