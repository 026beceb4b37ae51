// Processes that replace an output and die, run out of disk, or do it at the same time: afterwards the old
// data or the new lies there, whole and under its name.
#include <sys/resource.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstring>
#include <filesystem>

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/newdata.h"
#include "platform/os/files.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// The row count tells which data lies there, so the two must differ.
constexpr int kOld = 3, kNew = 700;

// Runs in child processes, where a failed EXPECT would never reach the test. Failures go through
// check() and come out as an exit status.
void fill(const Place& place, int rows) {
  const auto workspace = query<IFeatureWorkspace>(place.workspace());
  const auto fields = makeFields({makeField(L"NUM", qiroFieldTypeInteger)});
  ComPtr<ITable> table;
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> row;
  check(workspace->CreateTable(place.name(), fields.get(), nullptr, nullptr, L"", table.out()));
  check(table->CreateRowBuffer(row.out()));
  check(table->Insert(VARIANT_TRUE, cursor.out()));
  for (int i = 0; i < rows; ++i) check(cursor->InsertRow(row.get(), nullptr));
  check(cursor->Flush());
}

// The rows go into a draft, and keep() comes after the last of them. `data` is gone when the steps
// end, so finish() is called after the NewData has been destroyed.
HRESULT replace(const std::wstring& path, int rows) {
  ReplacedOutputs run;
  const HRESULT made = answer([&] {
    NewData data(Place::at(path.c_str(), L"", DataKind::table), DataKind::table, true);
    fill(data.draft(), rows);
    data.keep();
  });
  return run.finish(made, nullptr);
}

// As tools do it that write from several processes.
HRESULT writeInPlace(const std::wstring& path, int rows) {
  ReplacedOutputs run;
  const HRESULT made = answer([&] {
    const auto output = create<IDataElement>(CLSID_DETable);
    check(output->put_CatalogPath(path.c_str()));
    check(GPFunctionBase::DeleteOutput(output.get(), VARIANT_TRUE,
                                       create<IGPUtilities>(CLSID_GPUtilities).get(), nullptr));
    // Writes under the final name itself, so a process that dies here leaves a table begun in the
    // place, unlike replace().
    fill(Place::at(path.c_str(), L"", DataKind::table), rows);
  });
  return run.finish(made, nullptr);
}

class BadDaysOfOutputs : public OfEveryKind<Geodatabase> {
 protected:
  void SetUp() override {
    // The connection must be closed before the first fork: SQLite connections must not be carried
    // into a child.
    OfEveryKind::SetUp();
    closeWorkspace();  // other processes work now
  }
  std::vector<std::wstring> places() const { return {path(L"roads"), folder.file(L"roads.dbf")}; }

  template <class Work>
  static pid_t start(Work work) {
    const pid_t child = fork();
    // _exit leaves without destructors or exit handlers, so the child does not clean up what it
    // inherited from the test. Anything but S_OK becomes 1, S_FALSE included.
    if (child == 0) _exit(work() == S_OK ? 0 : 1);
    return child;
  }
  // Gives the raw status of waitpid: 0 for a child that answered S_OK, something else for one that
  // failed or was killed. With -1 it waits for whichever child ends.
  static int endOf(pid_t child) {
    int status = 0;
    waitpid(child, &status, 0);
    return status;
  }
  static void makeOld(const std::wstring& path) {
    ASSERT_EQ(endOf(start([&] { return replace(path, kOld); })), 0);
  }
  // As other programs see it: the rows, and what lies in the workspace beside the table.
  std::string stateOf(const std::wstring& path) const {
    const bool isFile = path.ends_with(L".dbf");
    // Who opens the workspace next sees to what the dead have left.
    start([&] { return Place::at(path.c_str(), L"").existing() ? S_OK : E_FAIL; });
    // The child just started must be the only one left, or this could wait for another. Its answer
    // does not matter, only that it has opened the place and ended.
    endOf(-1);
    if (!isFile)
      return ask("SELECT count(*) FROM roads") + "|" +
             ask(onServer ? "SELECT count(*) FROM pg_class WHERE relkind = 'r' AND relnamespace = "
                            "'public'::regnamespace"
                          : "SELECT count(*) FROM gpkg_contents WHERE table_name NOT LIKE 'qiro%'");
    int others = 0;
    std::uint32_t rows = 0;
    std::string table;
    readFile(path, table);
    // A dBASE header holds its record count in bytes 4 to 7, lowest byte first: BC 02 00 00 is
    // 700.
    std::memcpy(&rows, table.data() + 4, std::min<std::size_t>(4, table.size()));
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
      others += entry.path().filename().string().starts_with("roads_") ||
                entry.path().filename().string().starts_with(".replacing");
    // The 1 stands for the table itself, to match the count that the geodatabase gives. Leftovers
    // add to it: one file whose name begins with roads_ makes it 700|2.
    return std::to_string(rows) + "|" + std::to_string(1 + others);
  }
  static std::string whole(int rows) { return std::to_string(rows) + "|1"; }

  template <class Work>
  static int killAfter(long microseconds, Work work) {
    return endOf(start([&] {
      // The timer is set in the child because fork does not hand timers on; SIGALRM then ends the
      // process. 2,500,000 becomes 2 s and 500,000 µs. At least 1 µs is kept, since a timer of
      // zero would never fire.
      const itimerval killed{{}, {microseconds / 1'000'000, std::max<long>(microseconds % 1'000'000, 1)}};
      setitimer(ITIMER_REAL, &killed, nullptr);
      return work();
    }));
  }
};
INSTANTIATE_FOR_KINDS(BadDaysOfOutputs);

TEST_P(BadDaysOfOutputs, KilledAtAnyMoment) {
  using Clock = std::chrono::steady_clock;
  constexpr int kMoments = 16;
  for (const std::wstring& path : places()) {
    const auto begin = Clock::now();
    makeOld(path);
    // Twice the time of a small write, to leave room for the larger one. If makeOld took 80 ms,
    // the kills come at 10, 20 and so on up to 160 ms.
    const auto lasts =
        std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - begin).count() * 2;
    for (int moment = 1; moment <= kMoments; ++moment) {
      const int status = killAfter(lasts * moment / kMoments, [&] { return replace(path, kNew); });
      const std::string state = stateOf(path);
      // New data is right even after a kill, which may come when the exchange is done. Old data is
      // right only if the process did not end well.
      EXPECT_TRUE(state == whole(kNew) || (status != 0 && state == whole(kOld)))
          << narrow(path) << " killed at " << moment << ": " << state;
      // The next moment needs the old data again, and it is written anew only where it was
      // replaced.
      if (state != whole(kOld)) makeOld(path);
    }
  }
}

// Where the old data has stepped aside, or none lay, what was begun in the place itself goes.
TEST_P(BadDaysOfOutputs, KilledWhileItWritesInPlace) {
  constexpr int kMoments = 8;
  constexpr long kStep = 8'000;
  for (const std::wstring& path : places()) {
    // The empty round comes first because nothing lies at the path yet; its last moment writes the
    // old data for the round after it.
    for (const bool wasEmpty : {true, false}) {
      for (int moment = 1; moment <= kMoments; ++moment) {
        const auto isThere = [&] { return Place::at(path.c_str(), L"").existing() != nullptr; };
        const int status = killAfter(moment * kStep, [&] { return writeInPlace(path, kNew); });
        // Asked in a child, so that the test itself opens no workspace. This opening also comes
        // before stateOf(), which cannot count the rows of a table that is not there.
        const bool stays = endOf(start([&] { return isThere() ? S_OK : S_FALSE; })) == 0;
        const std::string state = stays ? stateOf(path) : "";
        EXPECT_TRUE(state == whole(kNew) || (status != 0 && state == (wasEmpty ? "" : whole(kOld))))
            << narrow(path) << (wasEmpty ? " empty" : "") << " killed at " << moment << ": " << state;
        // What a finished run has left must go, or the next moment would not begin empty.
        if (wasEmpty && stays)
          endOf(start([&] { return query<IDataset>(Place::at(path.c_str(), L"").open())->Delete(); }));
        if (!wasEmpty || moment == kMoments) makeOld(path);
      }
    }
  }
}

// Each step of a run lets the data before it step aside; the oldest comes back.
TEST_P(BadDaysOfOutputs, KilledAfterItWroteAnOutputTwice) {
  constexpr int kRuns = 3;
  for (const std::wstring& path : places()) {
    makeOld(path);
    for (int i = 0; i < kRuns; ++i) {
      endOf(start([&] {
        const ReplacedOutputs run(true);
        // The counts 700, 701 and 702 differ, so a wrong state shows which step it came from.
        for (const int rows : {kNew, kNew + 1, kNew + 2})
          if (FAILED(replace(path, rows))) return E_FAIL;
        // Ends the process inside the outer run, without its destructor or finish(), after all
        // three outputs have been written.
        _exit(1);
      }));
      ASSERT_EQ(stateOf(path), whole(kOld)) << narrow(path);
    }
  }
}

TEST_P(BadDaysOfOutputs, OnAFullDisk) {
  if (onServer) GTEST_SKIP() << "its disk is another one";
  for (const std::wstring& path : places()) {
    makeOld(path);
    for (const rlim_t size : {1, 500, 5'000, 60'000, 120'000, 140'000, 160'000, 200'000}) {
      const int status = endOf(start([&] {
        // Ignoring SIGXFSZ makes a write past the limit fail with an error, as on a full disk,
        // instead of killing the process. The limit holds for each file and stays within the
        // child.
        std::signal(SIGXFSZ, SIG_IGN);
        const rlimit full{size, size};
        setrlimit(RLIMIT_FSIZE, &full);
        return replace(path, kNew);
      }));
      // Success must mean the new data and failure the old; a run that fails may not leave the
      // new, nor one that succeeds the old.
      EXPECT_EQ(stateOf(path), whole(status == 0 ? kNew : kOld)) << narrow(path) << " " << size;
      if (status == 0) makeOld(path);
    }
  }
}

// Each its own output, and all of them one.
TEST_P(BadDaysOfOutputs, FourAtATime) {
  for (const std::wstring& path : places()) {
    std::vector<pid_t> children;
    for (const wchar_t own : {L'1', L'2', L'3', L'4'}) {
      std::wstring other = path;
      // Gives own1roads or own1roads.dbf. Searching from the end leaves folders alone that have
      // roads in their names.
      other.insert(path.rfind(L"roads"), std::wstring(L"own") + own);
      children.push_back(start([&] {
        for (int time = 0; time < 5; ++time) {
          if (replace(other, kNew) != S_OK || replace(path, kNew) != S_OK)
            return std::fprintf(stderr, "%s\n", pendingError().c_str()), E_FAIL;
        }
        return S_OK;
      }));
    }
    // All four are waited for by their own ids, so none is left when stateOf() waits for any
    // child.
    for (const pid_t child : children) EXPECT_EQ(endOf(child), 0) << narrow(path);
    // Compares just "700|": in a geodatabase the four tables of their own are counted behind the
    // bar as well.
    EXPECT_EQ(stateOf(path).substr(0, 4), std::to_string(kNew) + "|");
  }
}

}  // namespace
}  // namespace qiro::test
