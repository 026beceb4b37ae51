// New data takes the place of old data when all has gone well, and else nothing has happened.
#include "platform/geodatabase/newdata.h"

#include <chrono>
#include <future>

#include "platform/geodatabase/changedtables.h"
#include "platform/geodatabase/replacement.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Counts of rows tell old data from new, usually 3 against 7. fill writes straight to a place,
// while make goes through NewData, whose draft takes the place of the old table once it is kept
// and, inside a ReplacedOutputs, once the run has ended well.
class NewDataInAFile : public Geodatabase {
 protected:
  // Rows that lie there, seen from elsewhere; -1 for nothing.
  static std::int32_t rowsAt(const std::wstring& path) {
    const Place place = Place::at(path.c_str(), L"");
    return place.existing() ? count(query<ITable>(place.open()).get()) : -1;
  }
  static void fill(const Place& place, int rows) {
    ComPtr<ITable> table;
    const auto fields = makeFields({makeField(L"NUM", qiroFieldTypeInteger)});
    const auto workspace = query<IFeatureWorkspace>(place.workspace());
    ASSERT_OK(workspace->CreateTable(place.name(), fields.get(), nullptr, nullptr, L"", table.out()));
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    ASSERT_OK(table->CreateRowBuffer(row.out()));
    ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
    // No value is ever set in the row buffer, so NUM is null in these rows; the test with edited
    // rows relies on that.
    for (int i = 0; i < rows; ++i) ASSERT_OK(cursor->InsertRow(row.get(), nullptr));
    // The cursor buffers its inserts, so the rows need not be in the table before the flush.
    ASSERT_OK(cursor->Flush());
  }
  static void make(const Place& place, int rows, bool keeps = true) {
    NewData made(place, DataKind::table, true);
    fill(made.draft(), rows);
    // Without keep the draft is dropped when made goes out of scope at the end of the function.
    if (keeps) made.keep();
  }
  std::vector<std::wstring> places() const { return {path(L"roads"), folder.file(L"roads.dbf")}; }
};
// TEST_P bodies run for each kind of geodatabase, with onServer telling a server from files; the
// two TEST_F tests use SQLite statements and stay on the plain fixture.
class NewDataInAPlace : public OfEveryKind<NewDataInAFile> {};
INSTANTIATE_FOR_KINDS(NewDataInAPlace);

TEST_P(NewDataInAPlace, ComesWithItsRunOrNotAtAll) {
  struct Case {
    // inRun puts the work in a ReplacedOutputs, asStep puts a second one inside that, keeps calls
    // keep, result is what the outer run is told, and comes is whether 7 rows are to be there
    // afterwards.
    bool inRun, asStep, keeps;
    HRESULT result;
    bool comes;
  };
  constexpr Case kCases[] = {{false, false, true, S_OK, true},    {false, false, false, S_OK, false},
                             {true, false, true, S_OK, true},     {true, false, true, E_FAIL, false},
                             {true, false, false, E_FAIL, false}, {true, true, true, S_OK, true},
                             {true, true, true, E_FAIL, false}};
  for (const std::wstring& path : places()) {
    const Place place = Place::at(path.c_str(), L"", DataKind::table);
    // -1 stands for no old table and is also what rowsAt gives then, so old can be compared
    // directly at the end.
    for (const int old : {-1, 3}) {
      for (const Case& one : kCases) {
        // The case before may have left a table here, and fill is to create one in an empty place.
        if (const auto last = Place::at(path.c_str(), L""); last.existing()) {
          ASSERT_OK(query<IDataset>(last.open())->Delete());
        }
        if (old > 0) fill(place, old);
        if (one.inRun) {
          ReplacedOutputs run;
          if (one.asStep) {
            ReplacedOutputs step;
            make(place, 7, one.keeps);
            // The step ends well and its table can be read, but the outer run still decides: told
            // E_FAIL, it takes the 7 rows away again.
            ASSERT_OK(step.finish(S_OK, nullptr));
            EXPECT_EQ(rowsAt(path), 7) << "the next step reads it";
          } else {
            make(place, 7, one.keeps);
          }
          EXPECT_EQ(run.finish(one.result, nullptr), one.result);
        } else {
          make(place, 7, one.keeps);
        }
        EXPECT_EQ(rowsAt(path), one.comes ? 7 : old)
            << narrow(path) << " " << old << " case " << &one - kCases;
      }
    }
  }
}

// The second step of a model may write to the place of the first one.
TEST_P(NewDataInAPlace, MayBeReplacedInTheSameRun) {
  for (const std::wstring& path : places()) {
    const Place place = Place::at(path.c_str(), L"", DataKind::table);
    fill(place, 3);
    // The failing run comes first, as it must find and leave the 3 rows that the test began with.
    // The 5 rows of the first step must not be what comes back.
    for (const HRESULT result : {E_FAIL, S_OK}) {
      ReplacedOutputs run;
      for (const int rows : {5, 7}) {
        ReplacedOutputs step;
        make(place, rows);
        ASSERT_OK(step.finish(S_OK, nullptr));
      }
      EXPECT_EQ(run.finish(result, nullptr), result);
      EXPECT_EQ(rowsAt(path), result == S_OK ? 7 : 3) << narrow(path);
      EXPECT_EQ(rowsAt(path + L"_replaced"), -1);
    }
  }
}

// A tool that goes through its input once fills two outputs on the way.
TEST_P(NewDataInAPlace, ThatIsBegunTogetherComesTogether) {
  const Place roads = Place::at(path(L"roads").c_str(), L"", DataKind::table),
              lanes = Place::at(path(L"lanes").c_str(), L"", DataKind::table);
  fill(roads, 3), fill(lanes, 3);
  // lanesFirst is the order of the calls to keep. Both drafts are open at the same time, so
  // neither is decided alone: with just one kept, both tables stay at 3 rows.
  const struct {
    bool keepsRoads, keepsLanes, lanesFirst;
    int left;
  } cases[] = {{true, false, false, 3}, {false, true, false, 3}, {false, true, true, 3},
               {true, false, true, 3},  {true, true, false, 7},  {true, true, true, 7}};
  for (const auto& one : cases) {
    SCOPED_TRACE(&one - cases);
    ReplacedOutputs run;
    {
      NewData first(roads, DataKind::table, true), second(lanes, DataKind::table, true);
      fill(second.draft(), 7), fill(first.draft(), 7);
      if (one.lanesFirst && one.keepsLanes) second.keep();
      if (one.keepsRoads) first.keep();
      if (!one.lanesFirst && one.keepsLanes) second.keep();
    }
    const bool comes = one.left == 7;
    // The run is told S_OK and still answers E_FAIL when one of the two was dropped, so a tool
    // cannot report success without its output.
    EXPECT_EQ(run.finish(S_OK, nullptr), comes ? S_OK : E_FAIL);
    const std::string told = pendingError();
    EXPECT_TRUE(comes || told.find("was not finished") != std::string::npos) << told;
    EXPECT_EQ(rowsAt(path(L"roads")), one.left);
    EXPECT_EQ(rowsAt(path(L"lanes")), one.left);
  }
}

// A tool may go on without what a piece of its work could not make, but not without rows that went along with it.
TEST_P(NewDataInAPlace, ThatLosesRowsWithAPieceOfTheWorkDoesNotCome) {
  const Place roads = Place::at(path(L"roads").c_str(), L"", DataKind::table),
              lanes = Place::at(path(L"lanes").c_str(), L"", DataKind::table);
  fill(roads, 3);
  ReplacedOutputs run;
  {
    NewData first(roads, DataKind::table, true);
    ReplacedOutputs piece;
    {
      // Begun after first and never kept. The rows put in the draft of first during its life are
      // lost with it, which piece reports, and from then on the run cannot succeed either.
      NewData second(lanes, DataKind::table, true);
      fill(first.draft(), 7);
    }
    EXPECT_EQ(piece.finish(S_OK, nullptr), E_FAIL);
    // Whether keep itself fails is not asked here; the result of the run is what counts.
    answer([&] { first.keep(); });
  }
  EXPECT_EQ(run.finish(S_OK, nullptr), E_FAIL);
  EXPECT_EQ(rowsAt(path(L"roads")), 3);
}

// Rows that a tool edits meanwhile are in one transaction with the new data, and go with it.
TEST_P(NewDataInAPlace, ThatIsDroppedWithEditedRowsFailsItsRun) {
  const Place roads = Place::at(path(L"roads").c_str(), L"", DataKind::table),
              lanes = Place::at(path(L"lanes").c_str(), L"", DataKind::table);
  fill(roads, 3), fill(lanes, 3);
  // The 3 rows have a null NUM, so the first condition deletes nothing and the run may end well,
  // while the second deletes them and their loss must fail the run.
  for (const auto& [rows, result] : {std::pair(L"NUM = 1", S_OK), std::pair(L"NUM IS NULL", E_FAIL)}) {
    const ChangedTables changed;
    ReplacedOutputs run;
    {
      NewData made(roads, DataKind::table, true);
      const auto session = query<IWorkspaceEdit>(lanes.workspace());
      ASSERT_OK(session->StartEditing(VARIANT_TRUE));
      ASSERT_OK(query<ITable>(lanes.open())->DeleteSearchedRows(where(rows).get()));
      // The session is told to save, yet its edits lie inside what made has open and are undone
      // when made goes without keep.
      ASSERT_OK(session->StopEditing(VARIANT_TRUE));
    }
    EXPECT_EQ(run.finish(S_OK, nullptr), result);
    pendingError();
    EXPECT_EQ(rowsAt(lanes.path().str()), 3);
  }
}

// What a run has put in a place is not decided yet, and would go along with what another one makes there.
TEST_P(NewDataInAPlace, WaitsForTheRunThatHasThePlace) {
  for (const std::wstring& path : places()) {
    const Place place = Place::at(path.c_str(), L"", DataKind::table);
    fill(place, 3);
    ReplacedOutputs run;
    {
      ReplacedOutputs step;
      make(place, 5);
      ASSERT_OK(step.finish(S_OK, nullptr));
    }
    // It needs a thread of its own: a deferred call would start only when waited for, and would
    // then block the very thread that has to finish the run.
    const auto other = std::async(std::launch::async, [&] { make(place, 7); });
    EXPECT_EQ(other.wait_for(std::chrono::seconds(1)), std::future_status::timeout) << narrow(path);
    // Ending the run frees the place, so this has to come before other.wait(), which would
    // otherwise never return.
    EXPECT_EQ(run.finish(E_FAIL, nullptr), E_FAIL);
    other.wait();
    EXPECT_EQ(rowsAt(path), 7) << narrow(path);
  }
}

// It would come back when the geodatabase is opened next, in place of the new data.
TEST_P(NewDataInAPlace, LeavesNothingOfARunThatHasDiedThere) {
  const Place place = Place::at(path(L"roads").c_str(), L"", DataKind::table);
  fill(place, 3);
  // Held by pointer so that the test chooses when it dies. It is never told how its work ended, as
  // with a run that breaks off, and while it lives the other thread has to wait.
  auto dead = std::make_unique<Replacement>();
  ASSERT_OK(dead->begin(query<IDataset>(place.open()).get()));
  fill(place, 5);
  const auto other = std::async(std::launch::async, [&] { make(place, 7); });
  EXPECT_EQ(other.wait_for(std::chrono::seconds(1)), std::future_status::timeout);
  dead.reset();
  other.wait();
  // Without reopening, the count could be 7 although the old rows were still waiting to return.
  closeWorkspace(), openWorkspace();
  EXPECT_EQ(rowsAt(path(L"roads")), 7);
}

// What was put off to the end of a transaction may be refused there.
TEST_F(NewDataInAFile, OfARunThatCannotBeKeptLeavesTheOldData) {
  const Place place = Place::at(path(L"roads").c_str(), L"", DataKind::table);
  fill(place, 3);
  ASSERT_OK(workspace->ExecuteSQL(L"CREATE TABLE parents (id INTEGER PRIMARY KEY)"));
  // INITIALLY DEFERRED lets SQLite check the reference at the commit and not at the insert, so a
  // child of parent 1, which does not exist, is accepted inside the run and makes finish fail.
  ASSERT_OK(workspace->ExecuteSQL(
      L"CREATE TABLE children (parent REFERENCES parents DEFERRABLE INITIALLY DEFERRED)"));
  // SQLite ignores this setting inside a transaction, so it has to come before the run begins its
  // work.
  ASSERT_OK(workspace->ExecuteSQL(L"PRAGMA foreign_keys = 1"));
  ReplacedOutputs run;
  make(place, 7);
  ASSERT_OK(workspace->ExecuteSQL(L"INSERT INTO children VALUES (1)"));
  EXPECT_TRUE(FAILED(run.finish(S_OK, nullptr)));
  EXPECT_EQ(rowsAt(path(L"roads")), 3);
}

// The geodatabase refuses to note that the first output of the run counts.
TEST_F(NewDataInAFile, OfARunComesTogetherOrNotAtAll) {
  const Place roads = Place::at(path(L"roads").c_str(), L"", DataKind::table),
              lanes = Place::at(path(L"lanes").c_str(), L"", DataKind::table);
  fill(roads, 3), fill(lanes, 3);
  ReplacedOutputs run;
  // roads goes through setAside and a plain fill, lanes through NewData, so both ways into a run
  // are undone together.
  ASSERT_OK(run.setAside(query<IDataset>(roads.open()).get()));
  fill(roads, 7), make(lanes, 7);
  // The pattern matches a value that begins with a minus sign and ends in roads, so what is noted
  // for lanes is not held up.
  ASSERT_OK(
      workspace->ExecuteSQL(L"CREATE TRIGGER refused BEFORE INSERT ON qiro_objects WHEN CAST(new.value AS "
                            L"TEXT) LIKE '-% roads' BEGIN "
                            L"SELECT RAISE(ABORT, 'not now'); END"));
  EXPECT_TRUE(FAILED(run.finish(S_OK, nullptr)));
  EXPECT_EQ(rowsAt(path(L"roads")), 3);
  EXPECT_EQ(rowsAt(path(L"lanes")), 3);
}

// What others have made of the old table is the new one's as long as that lies there.
TEST_P(NewDataInAPlace, LeavesViewsAndTriggersToTheTableThatStays) {
  if (!onServer) GTEST_SKIP() << "what belongs to tables in files is another matter";
  const Place place = Place::at(path(L"roads").c_str(), L"", DataKind::table);
  fill(place, 3);
  // A PostgreSQL view is bound to the table itself and not to its name, so a new table under the
  // old name would leave shown with the old rows. Triggers and policies belong to their table in
  // the same way. ENABLE ALWAYS gives the trigger a state other than the default, the A that is
  // looked for below.
  ASSERT_EQ(ask("CREATE VIEW shown AS SELECT * FROM roads; CREATE TABLE log (n int); CREATE FUNCTION noted() "
                "RETURNS trigger LANGUAGE plpgsql AS 'BEGIN INSERT INTO log VALUES (1); RETURN new; END'; "
                "CREATE TRIGGER noted AFTER INSERT ON roads FOR EACH ROW EXECUTE FUNCTION noted(); "
                "ALTER TABLE roads ENABLE ALWAYS TRIGGER noted; CREATE POLICY own ON roads USING (true)"),
            "");
  for (const HRESULT result : {E_FAIL, S_OK}) {
    ReplacedOutputs run;
    ReplacedOutputs step;
    make(place, 7);
    ASSERT_OK(step.finish(S_OK, nullptr));
    EXPECT_EQ(run.finish(result, nullptr), result);
    // Counted through the view and in the table: equal numbers show that the view follows the
    // table that stays.
    EXPECT_EQ(ask("SELECT count(*), (SELECT count(*) FROM roads) FROM shown"),
              result == S_OK ? "7|7" : "3|3");
    EXPECT_EQ(ask("SELECT tgenabled, (SELECT count(*) FROM pg_policy WHERE polrelid = tgrelid) FROM "
                  "pg_trigger WHERE tgrelid = "
                  "'roads'::regclass AND NOT tgisinternal"),
              "A|1");
    EXPECT_EQ(ask("SELECT count(*) FROM pg_class WHERE relname LIKE 'aside%'"), "0");
  }
  // Rows of a table that inherits from roads are seen in roads as well, so the exchange is refused
  // and the message names the other table.
  ASSERT_EQ(ask("CREATE TABLE lanes () INHERITS (roads)"), "");
  EXPECT_TRUE(FAILED(answer([&] { make(place, 9); })));
  EXPECT_NE(pendingError().find("lanes' refers to its rows"), std::string::npos) << pendingError();
}

TEST_P(NewDataInAPlace, WhoseServerIsGoneInTheEndLeavesTheOldData) {
  if (!onServer) GTEST_SKIP() << "files have no connections";
  const Place place = Place::at(path(L"roads").c_str(), L"", DataKind::table);
  fill(place, 3);
  {
    NewData made(place, DataKind::table, true);
    fill(made.draft(), 7);
    // Ends the other connections to this database and spares the one that asks, so the draft is
    // lost before keep is called.
    ask("SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE datname = current_database() "
        "AND pid <> pg_backend_pid()");
    EXPECT_TRUE(FAILED(answer([&] { made.keep(); })));
    const std::string told = pendingError();
    EXPECT_NE(told.find("has ended the connection"), std::string::npos) << told;
  }
  EXPECT_EQ(rowsAt(path(L"roads")), 3);
}

// Users know nothing of where it is made.
TEST_P(NewDataInAPlace, IsCalledByItsPlaceInMessages) {
  for (const std::wstring& path : places()) {
    const Place place = Place::at(path.c_str(), L"", DataKind::table);
    const NewData made(place, DataKind::table, true);
    // The error is reported with the path of the draft, and the description that comes out must
    // have the path of the place.
    reportError(E_FAIL, made.draft().path().view());
    ComPtr<IErrorInfo> error;
    BString told;
    ASSERT_OK(GetErrorInfo(0, error.out()));
    ASSERT_OK(error->GetDescription(told.out()));
    EXPECT_EQ(narrow(told.view()), narrow(place.path().view()));
  }
}

TEST_P(NewDataInAPlace, IsRefusedWhereItMayNotLie) {
  ComPtr<IFeatureDataset> water;
  ASSERT_OK(features->CreateFeatureDataset(L"water", nullptr, water.out()));
  createPoints(L"lots", 1);
  ASSERT_OK(workspace->ExecuteSQL(L"CREATE VIEW shown AS SELECT * FROM lots"));
  ASSERT_OK(workspace->ExecuteSQL(L"CREATE TABLE plain (a integer)"));
  ASSERT_OK(workspace->ExecuteSQL(L"CREATE INDEX quick ON plain (a)"));
  const auto reason = [&](const std::wstring& path, DataKind kind, bool overwrite) {
    const auto fault = Place::at(path.c_str(), L"", kind).refusal(kind, overwrite);
    return fault ? static_cast<int>(fault->reason) : -1;
  };
  EXPECT_EQ(reason(path(L"lots"), DataKind::features, true), -1);
  // Letter case does not matter, and without leave to overwrite the existing table is the reason.
  // With that leave the kind still counts, as the next check shows.
  EXPECT_EQ(reason(path(L"LOTS"), DataKind::table, false), Fault::exists);
  EXPECT_EQ(reason(path(L"lots"), DataKind::raster, true), Fault::otherKind);
  EXPECT_EQ(reason(path(L"water"), DataKind::table, true), Fault::otherKind);
  // Names are unique in the whole geodatabase: lots lies outside water and still blocks the same
  // name inside it.
  EXPECT_EQ(reason(path(L"water/lots"), DataKind::features, true), Fault::nameTaken);
  EXPECT_EQ(reason(path(L"fire/lots"), DataKind::features, true), Fault::noContainer);
  EXPECT_EQ(reason(path(L"shown"), DataKind::features, true), Fault::otherKind)
      << "a view has no rows to lose";
  EXPECT_EQ(reason(path(L"SHOWN"), DataKind::table, true), Fault::otherKind);
  // Indexes share their names with tables, so quick cannot be used though no data is called that.
  EXPECT_EQ(reason(path(L"quick"), DataKind::table, true), Fault::nameTaken) << "an index";
  EXPECT_EQ(reason(path(L"dem"), DataKind::raster, true), -1);
  EXPECT_EQ(reason(folder.file(L"none/lots.shp"), DataKind::features, true), Fault::noContainer);
  EXPECT_EQ(reason(folder.file(std::wstring(250, L'a') + L".dbf"), DataKind::table, true), Fault::badName);
}

}  // namespace
}  // namespace qiro::test
