// Kills runs at any moment, lets others do something to what lies there then, now and then kills who tidies up
// too, and asks whether somebody's data is gone. What lies there is read by other programs, not by ours.
//
//   deaths_tests [SECONDS [SEED]]     5 seconds for each kind of geodatabase, when nothing is said
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <random>
#include <sstream>
#include <thread>

#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/replacement.h"
#include "platform/os/files.h"
#include "platform/raster/rasterworkspace.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/arguments.h"
#include "tests/support/await.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// Forks a process that replaces tables and a raster, kills it after a random time and compares
// what is left with what the records of replacements promise. Each table carries its owner in the
// column whose, so one SQL query tells old, new and foreign data apart. A round of the first test
// goes through fill, killed, look, act, then opening and listing the workspace, which tidies up,
// and a second look; the state seen before tidying decides what is expected after it. The second
// test kills a chain of ten steps and expects the finished ones to stay. Both delete their tables
// after a round, since the next one creates them again.
enum class Others { idle, writeAnew, edit, remove };
// Indexed by the value of Others, so both lists must keep the same order.
constexpr const char* kWords[] = {"do nothing", "write it anew", "edit it", "delete it"};

class Deaths : public OfEveryKind<Geodatabase> {
 protected:
  using Clock = std::chrono::steady_clock;
  using Seconds = std::chrono::duration<double>;

  Place place(const std::wstring& name) const { return Place::at(path(name).c_str(), L"", DataKind::table); }

  // Each row says whose it is: "old", "new" or "theirs".
  static void fill(const Place& place, const wchar_t* whose) {
    ComPtr<ITable> table;
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    const auto fields = makeFields({makeField(L"whose", qiroFieldTypeString, 10)});
    ASSERT_OK(query<IFeatureWorkspace>(place.workspace())
                  ->CreateTable(place.name(), fields.get(), nullptr, nullptr, L"", table.out()));
    ASSERT_OK(table->CreateRowBuffer(row.out()));
    ASSERT_OK(setValue(row.get(), L"whose", Variant(whose)));
    ASSERT_OK(table->Insert(VARIANT_TRUE, cursor.out()));
    // All rows get the same owner, which lets look() take min(whose) for the whole table.
    for (int i = 0; i < 100; ++i) ASSERT_OK(cursor->InsertRow(row.get(), nullptr));
    ASSERT_OK(cursor->Flush());
  }
  static void replace(const Place& place) {
    NewData made(place, DataKind::table, true);
    // The rows go into the draft, and keep() comes after them. A process killed while it fills has
    // not yet touched the table under the real name.
    fill(made.draft(), L"new"), made.keep();
  }
  // The old one has one band, the new one two.
  void makeRaster(int bands) const {
    const Place heights = place(L"heights");
    const auto rasters = query<IRasterWorkspaceEx>(heights.workspace());
    ComPtr<IRasterDataset> made;
    if (!rasters) return;
    EXPECT_OK(
        rasters->CreateRasterDataset(L"heights", bands, PixelU8, nullptr, L"", nullptr, nullptr, made.out()));
  }
  // Zero means that there is no raster at all, which differs from both the old one and the new
  // one.
  int bandsOfRaster() const {
    const Place heights = Place::at(path(L"heights").c_str(), L"");
    std::int32_t bands = 0;
    if (heights.existing()) query<IRasterBandCollection>(heights.open())->get_Count(&bands);
    return bands;
  }

  // As tools do that write from several processes. On a server the old table stays where it is.
  void makeRoom(const Place& place, ReplacedOutputs& run) const {
    Replacement old;
    if (onServer && !place.isInFolder())
      EXPECT_OK(answer([&] { old.beginDraft(place, true); }));
    else
      EXPECT_OK(old.begin(query<IDataset>(place.open()).get()));
    // The replacement moves into the caller's list and so outlives this method. What becomes of
    // the old table is settled by finish() there.
    run.add(std::move(old));
  }

  void run() const {
    ReplacedOutputs outputs;
    replace(place(L"roads"));
    makeRoom(place(L"lots"), outputs);
    fill(place(L"lots"), L"new");
    makeRaster(2);
    replace(place(L"fresh"));
    // A second replacement of roads in the same run: what it replaces is already new. A kill after
    // it, but before the outputs are decided, must still bring back the old rows.
    replace(place(L"roads"));
    // The point where all turns at once. once() accepts roads, lots, fresh and the raster either
    // all new or all as before, and no mixture.
    EXPECT_OK(outputs.finish(S_OK, nullptr));
  }

  // In a process of its own; answers whether it came to its end.
  bool killed(const std::function<void()>& work, Seconds after) {
    // An open SQLite connection must not be carried across a fork, so the workspace is closed
    // first. Callers have to open it again afterwards.
    closeWorkspace();
    // The sessions that exist before the fork are noted, so that those of the child can be told
    // from them later. The asking session is among them, which keeps the list from being empty.
    const std::string sessions = "FROM pg_stat_activity WHERE datname = current_database()",
                      others = onServer ? ask("SELECT string_agg(pid::text, ',') " + sessions) : "";
    const pid_t child = ::fork();
    // The child is told to die with its parent, so an aborted test leaves no writer behind. It
    // leaves by _exit, which runs no exit handlers and flushes no buffers copied from the parent.
    if (child == 0) {
      ::prctl(PR_SET_PDEATHSIG, SIGKILL);
      work();
      ::_exit(0);
    }
    // If the work ends sooner, the child waits as a zombie until waitpid. Its pid cannot be given
    // to another process meanwhile, and the kill does no harm.
    std::this_thread::sleep_for(after);
    ::kill(child, SIGKILL);
    int status = 0;
    ::waitpid(child, &status, 0);
    // A server ends the last statement of the dead, and then his sessions with their locks.
    const std::string left =
        "SELECT count(*) " + sessions +
        " AND backend_type = 'client backend' AND pid <> pg_backend_pid() AND pid NOT IN (" + others + ")";
    // A session may outlast its client and still hold locks. Without this wait the next look could
    // block or see a state that is still changing.
    EXPECT_TRUE(comesTrue([&] { return !onServer || ask(left) == "0"; })) << ask(left);
    // True where the signal ended the child, false where the work reached _exit before it.
    return WIFSIGNALED(status);
  }

  // What another program finds: the tables with their owners, and the records of replacements, "5 roads" for a
  // table that waits.
  struct Found {
    std::map<std::string, std::string> owners;
    std::vector<std::string> records;

    std::string whose(const std::string& table) const {
      const auto found = owners.find(table);
      return found == owners.end() ? "nobody's" : found->second;
    }
    bool waits(const std::string& table) const {
      // A record counts for a waiting table if it begins with a digit, has no plus sign and ends
      // with the name. "5 roads" makes roads wait, "-5 roads" does not.
      return std::ranges::any_of(records, [&](const std::string& record) {
        return std::isdigit(record.front()) && record.find('+') == std::string::npos &&
               record.ends_with(table);
      });
    }
    // Tells whether the new data has won. Drafts aside, each record left must begin with a minus.
    // No records at all can mean not yet begun or wholly finished, and then the owner of roads
    // decides: "old" is the former, "new" the latter.
    bool isDecided() const {
      std::vector<std::string> old = records;
      std::erase_if(old,
                    [](const std::string& record) { return record.find('*') != record.npos; });  // drafts
      return std::ranges::all_of(old, [](const std::string& record) { return record.front() == '-'; }) &&
             (!old.empty() || whose("roads") == "new");
    }
  };
  Found look() const {
    Found found;
    std::string owners;
    std::istringstream lines(ask(
        onServer
            ? "SELECT relname FROM pg_class WHERE relkind = 'r' AND relname ~ '^(roads|lots|fresh|aside)' "
              "UNION ALL SELECT convert_from(value, 'UTF8') FROM qiro_catalog.objects WHERE kind = 'aside'"
            : "SELECT name FROM sqlite_schema WHERE type = 'table' AND (name GLOB 'roads*' OR name GLOB "
              "'lots*' OR name GLOB 'fresh*' OR name GLOB 'aside*') UNION ALL "
              "SELECT CAST(value AS TEXT) FROM qiro_objects WHERE kind = 'aside'"));
    for (std::string line; std::getline(lines, line);) {
      // Names of tables have no space and records do, which tells the two halves of the answer
      // apart. From the names a second query grows: SELECT 'roads ' || min(whose) FROM roads UNION
      // ALL and so on.
      if (line.find(' ') != std::string::npos)
        found.records.push_back(line);
      else
        owners +=
            (owners.empty() ? "SELECT '" : " UNION ALL SELECT '") + line + " ' || min(whose) FROM " + line;
    }
    // With no tables there is no second query to ask, but the records found so far still count.
    if (owners.empty()) return found;
    std::istringstream tables(ask(owners));
    for (std::string table, owner; tables >> table >> owner;) found.owners[table] = owner;
    return found;
  }

  // Some lie in a folder, and some are written as by several processes.
  static constexpr int kSteps = 10;
  // The remainder by three chooses the way: 0 is replaced through a draft, 1 makes room first, 2
  // is a .dbf file in the folder. So steps 2, 5 and 8 lie outside the geodatabase.
  Place placeOfStep(int step) const {
    const std::wstring name = L"roads" + std::to_wstring(step);
    return step % 3 == 2 ? Place::at(folder.file(name + L".dbf").c_str(), L"", DataKind::table) : place(name);
  }
  std::string whoseIsStep(int step, const Found& found) const {
    std::string file;
    if (step % 3 != 2) return found.whose("roads" + std::to_string(step));
    if (!placeOfStep(step).existing() || !readFile(placeOfStep(step).path().view(), file)) return "nobody's";
    // The bytes of the file are searched for the owners' words. Both or neither gives "mixed",
    // which no expectation accepts.
    const bool isOld = file.find("old") != file.npos, isNew = file.find("new") != file.npos;
    return isOld == isNew ? "mixed" : isOld ? "old" : "new";
  }
  // What a script does as a tool. Each step that has succeeded leaves a letter.
  void runSteps(const std::filesystem::path& succeeded) const {
    // The script's outputs span all steps and each tool has its own within them. A step must count
    // as soon as its tool has finished, even if the script dies later.
    const ReplacedOutputs script(true);
    for (int step = 0; step < kSteps; ++step) {
      ReplacedOutputs tool(true);
      if (step % 3 == 1) {
        makeRoom(placeOfStep(step), tool);
        fill(placeOfStep(step), L"new");
      } else {
        replace(placeOfStep(step));
      }
      EXPECT_OK(tool.finish(S_OK, nullptr));
      // Written after finish(), so the size of the file is the number of steps that surely
      // succeeded. A kill between the two lines leaves a finished step without its mark.
      std::ofstream(succeeded, std::ios::app) << '.';
    }
  }

  void act(Others others, const std::string& table, bool isThere) const {
    if (others == Others::idle) return;
    const std::string remove = "DROP TABLE IF EXISTS " + table,
                      edit = "UPDATE " + table + " SET whose = 'theirs'";
    // On a server an edit would come out as a removal here, so the caller must not ask for one.
    if (onServer) {
      onServer->ask(others == Others::writeAnew
                        ? remove + "; CREATE TABLE " + table + " AS SELECT text 'theirs' AS whose"
                        : remove);
    } else if (others == Others::writeAnew) {
      // ogr2ogr needs a source to write from, and this file of one row becomes the foreign table.
      std::ofstream(folder.path() / "theirs.csv") << "whose,a\ntheirs,1\n";
      EXPECT_EQ(std::system(("ogr2ogr -overwrite '" + file() + "' '" +
                             (folder.path() / "theirs.csv").string() + "' -nln " + table)
                                .c_str()),
                0);
    } else if (isThere) {
      EXPECT_EQ(std::system(("ogrinfo '" + file() + "' -sql \"" + (others == Others::edit ? edit : remove) +
                             "\" > /dev/null")
                                .c_str()),
                0);
    }
  }

  // A run dies, others do something to a table, and all is as it has to be.
  void once(Seconds after, Others others, const std::string& table, Seconds tidying) {
    fill(place(L"roads"), L"old"), fill(place(L"lots"), L"old"), makeRaster(1);
    killed([&] { run(); }, after);
    hasDied_ = true;  // the old file of a raster may stay: it takes room, and nothing else
    // Has to be read before anyone opens the workspace, as that already tidies up and takes the
    // records away.
    const Found before = look();
    const bool isThere = before.owners.contains(table), waits = before.waits(table);
    act(others, table, isThere);
    // Opening and listing do the tidying. Killing them halfway checks that the next one can take
    // over from an unfinished repair.
    if (tidying.count() > 0) killed([&] { openWorkspace(), list(); }, tidying);
    openWorkspace(), list();

    // Writing anew makes the table theirs in any case, an edit only if there was one to edit.
    const bool isTheirs = others == Others::writeAnew || (others == Others::edit && isThere);
    const std::string mine = before.isDecided() ? "new" : "old";
    const Found now = look();
    // If others delete a table that waits, the old one comes back, as the deleted one was just the
    // unfinished result. If it does not wait, the deletion stands and the table is nobody's.
    EXPECT_EQ(now.whose(table), isTheirs ? "theirs" : others == Others::remove && !waits ? "nobody's" : mine);
    // Their table keeps its name. If an old one still waited for that name, it must survive beside
    // theirs as roads_replaced or lots_replaced.
    EXPECT_EQ(now.whose(table + "_replaced"), isTheirs && waits ? "old" : "nobody's");
    EXPECT_EQ(now.whose(table == "roads" ? "lots" : "roads"), mine);
    // fresh had no forerunner, so an undecided run must leave no table of that name.
    EXPECT_EQ(now.whose("fresh"), before.isDecided() ? "new" : "nobody's");
    EXPECT_EQ(bandsOfRaster(), before.isDecided() ? 2 : 1);
    expectNothingElse(now);
  }
  void list() const {
    ComPtr<IEnumDatasetName> names;
    ComPtr<IDatasetName> name;
    if (FAILED(workspace->get_DatasetNames(qiroDTAny, names.out()))) return;
    while (names->Next(name.out()) == S_OK) continue;
  }
  bool hasDied_ = false;
  // Checks and clears in one: it deletes the known datasets, so the next round starts empty, and
  // then looks for files that belong to nothing.
  void expectNothingElse(const Found& found) {
    // front() is evaluated only when the expectation fails, and then there is a record.
    EXPECT_TRUE(found.records.empty()) << found.records.front();
    for (const auto& [table, owner] : found.owners) EXPECT_FALSE(table.starts_with("aside")) << owner;
    for (const wchar_t* const name :
         {L"roads", L"lots", L"fresh", L"roads_replaced", L"lots_replaced", L"heights"}) {
      const Place left = Place::at(path(name).c_str(), L"");
      const auto old = left.existing() ? query<IDataset>(left.open()) : nullptr;
      EXPECT_TRUE(!old || old->Delete() == S_OK) << pendingError();
    }
    if (onServer) return;
    // With all datasets deleted, the database file and those whose names begin with its name may
    // remain. Others are let pass once a run has died.
    for (const auto& entry : std::filesystem::directory_iterator(folder.path() / "city.gdb"))
      EXPECT_TRUE(entry.path().filename().string().starts_with("geodatabase.gpkg") || hasDied_)
          << entry.path();
  }
};
INSTANTIATE_FOR_KINDS(Deaths);

TEST_P(Deaths, TakeNobodysData) {
  const auto seed = static_cast<unsigned>(argument(1, 1));
  std::mt19937 chance(seed);
  const auto upTo = [&](double most) { return std::uniform_real_distribution(0.0, most)(chance); };

  fill(place(L"roads"), L"old"), fill(place(L"lots"), L"old"), makeRaster(1);
  const auto start = Clock::now();
  // One undisturbed run gives the length by which the kills are spread, and shows that a run that
  // lives leaves nothing behind.
  run();
  const Seconds whole = Clock::now() - start;
  expectNothingElse(look());

  int deaths = 0;
  for (const auto end = Clock::now() + Seconds(argument(0, 5)); Clock::now() < end; ++deaths) {
    // A third of the delays fall beyond the measured length, so some runs are finished when the
    // kill comes. In about three rounds of ten the tidying is killed too, within 0.05 seconds.
    const Seconds after(upTo(1.5 * whole.count())), tidying(upTo(1) < 0.3 ? upTo(0.05) : 0);
    auto others = static_cast<Others>(chance() % 4);
    if (onServer && others == Others::edit) others = Others::idle;  // the table stays the run's there
    const std::string table = chance() % 2 ? "roads" : "lots";
    // The seed repeats the choices but not the exact moment of a death, so the delays are reported
    // as well.
    SCOPED_TRACE("seed " + std::to_string(seed) + ", death " + std::to_string(deaths) + " after " +
                 std::to_string(after.count()) + " of " + std::to_string(whole.count()) +
                 " s, who tidies up " + std::to_string(tidying.count()) + ", others " +
                 kWords[static_cast<int>(others)] + ": " + table);
    once(after, others, table, tidying);
    // What a failed round leaves would spoil the next ones, so the first failure ends the loop.
    if (HasFailure()) break;
  }
  std::printf("%d deaths\n", deaths);
}

TEST_P(Deaths, LeaveTheStepsThatHaveSucceeded) {
  std::mt19937 chance(static_cast<unsigned>(argument(1, 1)));
  const std::filesystem::path succeeded = folder.path() / "succeeded";
  const auto makeOld = [&] {
    for (int step = 0; step < kSteps; ++step) fill(placeOfStep(step), L"old");
    // Empties the list of marks, so that its size counts the steps of this round alone.
    std::ofstream(succeeded, std::ios::trunc).close();
  };
  makeOld();
  const auto start = Clock::now();
  runSteps(succeeded);
  const Seconds whole = Clock::now() - start;
  // makeOld creates its tables under the same names, so the results of the measured run must go
  // first.
  for (int step = 0; step < kSteps; ++step) query<IDataset>(placeOfStep(step).open())->Delete();

  int deaths = 0;
  for (const auto end = Clock::now() + Seconds(argument(0, 5)); Clock::now() < end; ++deaths) {
    makeOld();
    killed([&] { runSteps(succeeded); }, Seconds(std::uniform_real_distribution(0.0, whole.count())(chance)));
    openWorkspace(), list();

    const auto done = static_cast<int>(std::filesystem::file_size(succeeded));
    SCOPED_TRACE("death " + std::to_string(deaths) + " behind step " + std::to_string(done));
    const Found found = look();
    EXPECT_TRUE(found.records.empty());
    for (int step = 0; step < kSteps; ++step) {
      const std::string whose = whoseIsStep(step, found);
      // With four marks, steps 0 to 3 must be new and 5 to 9 old. Step 4 may be either, since the
      // kill can fall between its finish and its mark.
      EXPECT_TRUE(whose == (step < done ? "new" : "old") || (step == done && whose == "new"))
          << step << whose;
      EXPECT_OK(query<IDataset>(placeOfStep(step).open())->Delete());
    }
    if (HasFailure()) break;
  }
  std::printf("%d deaths\n", deaths);
}

}  // namespace
}  // namespace qiro::test
