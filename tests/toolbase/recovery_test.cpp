// A run that dies or fails while others go on: nobody's data goes, neither the old nor what others have put
// in its place.
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/geodatabase.h"
#include "tests/support/killedchild.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

// Runs have replaced three rows by seven, and others write two.
class Recovery : public Geodatabase {
 protected:
  // -1 keeps a missing table apart from an empty one, which counts 0.
  std::int32_t rowsAt(const std::wstring& name) const {
    const Place place = Place::at(path(name).c_str(), L"");
    return place.existing() ? count(query<ITable>(place.open()).get()) : -1;
  }
  // The same row buffer is inserted again and again, as only the number of rows matters. A failing
  // ASSERT_OK leaves this method alone, and the calling test goes on.
  void fill(const Place& place, int rows) const {
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    const auto fields = makeFields({makeField(L"num", qiroFieldTypeInteger)});
    ASSERT_OK(query<IFeatureWorkspace>(place.workspace())
                  ->CreateTable(place.name(), fields.get(), nullptr, nullptr, L"", table.out()));
    ASSERT_OK(table->CreateRowBuffer(row.out()));
    ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
    for (int i = 0; i < rows; ++i) ASSERT_OK(cursor->InsertRow(row.get(), nullptr));
    ASSERT_OK(cursor->Flush());
  }
  Place place() const { return Place::at(path(L"roads").c_str(), L"", DataKind::table); }

  // The moments at which a run can end.
  enum Moment { begun, whole, twice };
  struct Run {
    ReplacedOutputs outputs;
  };
  // As tools do it that write from several processes.
  std::unique_ptr<Run> workUntil(Moment moment) const {
    // The run is handed back unfinished, so the caller decides how it ends: by finish, by its
    // destructor or by the death of the process.
    auto run = std::make_unique<Run>();
    EXPECT_OK(run->outputs.setAside(query<IDataset>(place().open()).get()));
    if (moment != begun) fill(place(), 7);
    if (moment == twice) {
      // This sets aside the run's own table of 7 rows. The tests still expect the first 3 rows
      // back, so a second replacement must not make the run forget the oldest table.
      EXPECT_OK(run->outputs.setAside(query<IDataset>(place().open()).get()));
      fill(place(), 9);
    }
    return run;
  }
  void killAt(Moment moment) {
    // The child must not inherit an open connection, which both processes would then use.
    closeWorkspace();
    KilledChild([&] { return workUntil(moment); });
  }

  // The word true is appended to inFile before it goes to the shell. A command therefore ends in
  // &&, so that its failure shows, and an empty one runs just true.
  struct Others {
    const char* what;
    std::string inFile, onServer;  // commands of the shell and of SQL
    int roads, replaced;           // rows in the end; -1 for none
  };
  // The old 3 rows come back to roads unless others have put a table there. Then their 2 rows keep
  // the name and the old ones go to roads_replaced.
  std::vector<Others> others() const {
    const std::string gdal = "'" + file() + "' '" + (folder.path() / "theirs.csv").string() + "' -nln roads";
    return {
        {"do nothing", "", "", 3, -1},
        {"write the table anew", "ogr2ogr -overwrite " + gdal + " &&",
         "DROP TABLE IF EXISTS roads; CREATE TABLE roads AS SELECT generate_series(1, 2) AS num", 2, 3},
        {"delete it", "ogrinfo '" + file() + "' -sql 'DROP TABLE roads' > /dev/null &&",
         "DROP TABLE IF EXISTS roads", 3, -1},
    };
  }
  void act(const Others& others) const {
    if (onServer) return void(onServer->ask(others.onServer));
    std::ofstream(folder.path() / "theirs.csv") << "num,a\n1,x\n2,y\n";
    EXPECT_EQ(std::system((others.inFile + " true").c_str()), 0);
  }
  void expectEnd(const Others& others, const std::string& when) {
    SCOPED_TRACE(when + ", others " + others.what);
    // The counts below must come from a new connection, not from one that was open while the
    // others acted.
    closeWorkspace(), openWorkspace();
    EXPECT_EQ(rowsAt(L"roads"), others.roads);
    EXPECT_EQ(rowsAt(L"roads_replaced"), others.replaced);
    EXPECT_EQ(rowsAt(L"roads_replaced2"), -1);
    {
      NewData made(place(), DataKind::table, true);
      fill(made.draft(), 4), made.keep();
    }
    EXPECT_EQ(rowsAt(L"roads"), 4) << "the next run succeeds";
    // The next round creates roads again, which would fail if a table were left under that name.
    for (const wchar_t* const name : {L"roads", L"roads_replaced"}) {
      const Place left = Place::at(path(name).c_str(), L"");
      if (left.existing()) query<IDataset>(left.open())->Delete();
    }
  }
};
class RecoveryInAPlace : public OfEveryKind<Recovery> {};
INSTANTIATE_FOR_KINDS(RecoveryInAPlace);

TEST_P(RecoveryInAPlace, LosesNothingWhenARunIsKilled) {
  for (const Moment moment : {begun, whole, twice})
    for (const Others& others : others()) {
      fill(place(), 3);
      killAt(moment);
      act(others);
      expectEnd(others, "killed at " + std::to_string(moment));
    }
}

TEST_P(RecoveryInAPlace, LosesNothingWhenARunFails) {
  for (const Moment moment : {whole, twice})
    for (const Others& others : others()) {
      fill(place(), 3);
      auto run = workUntil(moment);
      const auto messages = create<IGPMessages>(CLSID_GPMessages);
      act(others);
      EXPECT_EQ(run->outputs.finish(E_FAIL, messages.get()), E_FAIL);
      // The message has to name roads_replaced exactly where the old rows have ended up there.
      EXPECT_EQ(textOf(messages.get(), 0).find("roads_replaced") != std::string::npos, others.replaced != -1);
      run.reset();
      expectEnd(others, "failed at " + std::to_string(moment));
    }
}

// Other processes that write for a run finish what it has begun, where that still lies.
TEST_P(RecoveryInAPlace, HelpersKeepWhatTheDeadRunHasMade) {
  // The range is evaluated before the loop variable comes into scope, so others() is still the
  // method.
  for (const Others& others : others()) {
    fill(place(), 3);
    closeWorkspace();
    KilledChild starter([&] { return workUntil(whole); });
    {
      // The helper holds on to the replacement while its starter dies, and only then finishes it
      // with keepAbandoned. Undisturbed, the 7 new rows stay; if others have deleted them, the old
      // 3 return.
      const auto helped = Replacement::helpWith(place());
      const auto output = place().open();
      starter.kill();
      act(others);
      Replacement::keepAbandoned(place());
    }
    const bool isIdle = others.inFile.empty();
    expectEnd({others.what, "", "", isIdle ? 7 : others.roads, others.replaced}, "helped");
  }
}

// Its claim is gone with the connection, and so another client takes it for dead.
TEST_P(RecoveryInAPlace, TellsARunThatOthersHaveEnded) {
  if (!onServer) GTEST_SKIP() << "files have no connections";
  fill(place(), 3);
  auto run = workUntil(whole);
  closeWorkspace();
  // This ends the connections to the database except the asking one, and with them the run's,
  // though its process lives on.
  ask("SELECT count(pg_terminate_backend(pid)) FROM pg_stat_activity WHERE datname = current_database() AND "
      "pid <> pg_backend_pid()");
  const pid_t other = ::fork();
  // The child is the other client: looking at the path must bring the old 3 rows back. _exit skips
  // the destructors, so the copy of the run in the child does nothing, and the exit status carries
  // the answer.
  if (other == 0) ::_exit(rowsAt(L"roads") == 3 ? 0 : 1);
  int status = -1;
  ::waitpid(other, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_LT(run->outputs.finish(S_OK, nullptr), 0);
  EXPECT_NE(pendingError().find("took this run for dead"), std::string::npos);
  run.reset();
  expectEnd({"", "", "", 3, -1}, "ended by others");
}

// Somebody has tidied up by hand.
TEST_P(RecoveryInAPlace, GoesOnWhereTheOldTableWasDeleted) {
  fill(place(), 3);
  killAt(whole);
  const std::string find = onServer
                               ? "SELECT relname FROM pg_class WHERE relname LIKE 'aside%' AND relkind = 'r'"
                               : "SELECT name FROM sqlite_schema WHERE name LIKE 'aside%' AND type = 'table'";
  // The inner call finds the name of the table set aside. With that gone there is nothing to
  // restore, so the dead run's 7 rows become the result.
  ask("DROP TABLE " + ask(find));
  expectEnd({"", "", "", 7, -1}, "old table deleted");
}

}  // namespace
}  // namespace qiro::test
