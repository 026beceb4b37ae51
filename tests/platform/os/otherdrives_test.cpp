// Folders that are not this machine's own disk: drives that know less, and folders that two machines use at once.
#include <grp.h>
#include <sys/stat.h>

#include <functional>
#include <thread>

#include "platform/com/answer.h"
#include "platform/geodatabase/replacement.h"
#include "platform/os/asidefiles.h"
#include "platform/os/filerights.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/raster/rasterstore.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/platform/os/poordrive.h"
#include "tests/support/askedtracker.h"
#include "tests/support/killedchild.h"
#include "tests/support/otherdisk.h"
#include "tests/support/rasters.h"
#include "tests/support/sizeddata.h"

namespace qiro::test {
namespace {

namespace fs = std::filesystem;

struct Output {
  const wchar_t* name;
  DataKind kind;
};
// The order counts: tests pick the features as 0, the table as 1 and the raster as 2, and sizes()
// lists them in this order.
constexpr Output kOutputs[] = {
    {L"roads.shp", DataKind::features}, {L"lots.dbf", DataKind::table}, {L"heights.tif", DataKind::raster}};

Place placeOf(const fs::path& folder, const Output& output) {
  return Place::at((folder.wstring() + L"/" + output.name).c_str(), L"", output.kind);
}
int sizeIn(const fs::path& folder, const Output& output) {
  return sizeOf(Place::at((folder.wstring() + L"/" + output.name).c_str(), L""));
}
// Hidden names are listed too, as -A leaves out just "." and "..". The output of ls is sorted, so
// two listings can be compared as plain strings.
std::string namesIn(const fs::path& folder) { return run("ls -A '" + folder.string() + "'"); }

// In a process of its own, which may die.
template <class Steps>
bool comesToItsEnd(Steps steps) {
  // True means that the steps ended without a failed expectation. Status 2 stands for a failed one
  // and fails the parent's test as well, as does death by a signal; any other status, such as 1,
  // just gives false. A failure that the parent had before the fork is inherited and makes the
  // child end with 2, too.
  const pid_t child = ::fork();
  if (child == 0) {
    steps();
    ::_exit(::testing::Test::HasFailure() ? 2 : 0);
  }
  int status = -1;
  ::waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) != 2);
  return status == 0;
}

struct Drive {
  const char* name;
  PoorDrive knows;
};
void PrintTo(const Drive& drive, std::ostream* stream) { *stream << drive.name; }
// Each entry takes abilities away from a drive that otherwise has them all, and the last takes
// away several at once. The names become parts of test names, for which gtest takes only letters,
// digits and underscores.
const Drive kDrives[] = {
    {"OwnDisk", {}},
    {"NoLinksAndModes", {.hasLinks = false, .hasModes = false}},
    {"NoTimesEither", {.hasLinks = false, .hasModes = false, .hasTimes = false}},
    {"NoSymbolicLinks", {.hasSymbolicLinks = false}},
    {"NoSyncOfFolders", {.savesFolders = false}},
    {"NoLocksOnBytes", {.lockError = ENOLCK}},
    {"OthersTidyUp", {.foldersTakenAway = 1}},
    {"Stick",
     {.hasLinks = false,
      .hasSymbolicLinks = false,
      .hasModes = false,
      .hasTimes = false,
      .savesFolders = false,
      .sendsFiles = false,
      .lockError = EOPNOTSUPP}},
};

class OtherDrives : public ::testing::TestWithParam<Drive> {
 protected:
  // The drive is one global value, so it is set for each test and bound to the folder of this
  // fixture.
  void SetUp() override {
    poorDrive = GetParam().knows;
    poorDrive.folder = folder.path().string();
  }
  // Runs after a failed ASSERT as well, so that no later test inherits the poor drive.
  void TearDown() override { poorDrive = {}; }

  void makeOld() const {
    for (const Output& output : kOutputs) writeSized(placeOf(folder.path(), output), output.kind, 3);
  }
  // The first as tools do that write to the place itself.
  void replaceAll(ReplacedOutputs& run) const {
    // The features are set aside by hand and handed to the run, then written in place. The table
    // and the raster go through replaceSized without being handed over here, yet finish() must
    // bring back or keep all three together.
    Replacement old;
    const Place roads = placeOf(folder.path(), kOutputs[0]);
    EXPECT_OK(old.begin(query<IDataset>(roads.open()).get()));
    run.add(std::move(old));
    writeSized(roads, kOutputs[0].kind, 7);
    for (const Output& output : {kOutputs[1], kOutputs[2]})
      replaceSized(placeOf(folder.path(), output), output.kind, 7);
  }
  // Gives for example "3 3 3 " with a space at the end. Reading is more than looking: it also
  // tidies up what a dead run has left, which the tests below count on.
  std::string sizes() const {
    std::string all;
    for (const Output& output : kOutputs) all += std::to_string(sizeIn(folder.path(), output)) + " ";
    return all;
  }
  const TemporaryFolder folder;
};
INSTANTIATE_TEST_SUITE_P(Drives, OtherDrives, ::testing::ValuesIn(kDrives),
                         [](const auto& drive) { return drive.param.name; });

TEST_P(OtherDrives, GetOutputsThatAreReplacedOrComeBack) {
  makeOld();
  const std::string names = namesIn(folder.path());
  // The failure comes first because it brings the old sizes back, so the second round starts from
  // the same data without another makeOld().
  for (const HRESULT result : {E_FAIL, S_OK}) {
    ReplacedOutputs run(true);
    replaceAll(run);
    EXPECT_EQ(run.finish(result, nullptr), result);
    EXPECT_EQ(sizes(), result == S_OK ? "7 7 7 " : "3 3 3 ");
    EXPECT_EQ(namesIn(folder.path()), names) << "nothing is left beside them";
  }
}

// Lets a run die before a later and later change until one comes to its end. After each death the
// three outputs must be all old or all new, with no other names in the folder.
TEST_P(OtherDrives, LoseNothingWhereARunDiesBeforeAnyChange) {
  makeOld();
  const std::string names = namesIn(folder.path());
  // Normally every 29th change is tried; with the variable set it is each one, which takes far
  // more rounds.
  const int step = std::getenv("QIRO_EVERY_DEATH") ? 1 : 29;
  int deaths = 0;
  for (bool isDone = false; !isDone; deaths += step) {
    SCOPED_TRACE("before change " + std::to_string(deaths));
    ASSERT_LT(deaths, 2000);
    isDone = comesToItsEnd([&] {
      // Set within the child, so the parent's drive never dies and can look at the result.
      poorDrive.changesUntilDeath = deaths;
      ReplacedOutputs run(true);
      replaceAll(run);
      EXPECT_OK(run.finish(S_OK, nullptr));
    });
    // Who tidies up may die as well.
    comesToItsEnd([&] {
      // In steps of 29 the remainder is 0 each time, so who tidies up may make no change at all.
      // In steps of 1 it goes through 0 to 28: at 30 deaths it is 1.
      poorDrive.changesUntilDeath = deaths % 29;
      sizes();
    });
    const std::string found = sizes();
    // A mixture such as "7 3 3 " would mean that the run was neither undone nor finished.
    ASSERT_TRUE(found == "3 3 3 " || found == "7 7 7 ") << found << namesIn(folder.path());
    ASSERT_EQ(namesIn(folder.path()), names);
    // The run had got far enough to count as finished, so the old sizes are put back for the next
    // round.
    if (found != "3 3 3 ")
      for (const Output& output : kOutputs) replaceSized(placeOf(folder.path(), output), output.kind, 3);
  }
  // The count grows after the last round, too. In steps of 29 a run that ends in the second round
  // gives 58, while one that ends in the first gives 29 and fails: then no death would have been
  // tried.
  EXPECT_GT(deaths, 50);
}

TEST_P(OtherDrives, GiveRastersPyramidsAndStatistics) {
  const bool holdsGeodatabases = GetParam().knows.lockError == 0;  // these need locks on bytes
  const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  if (holdsGeodatabases) {
    ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"city.gdb", nullptr, 0, nullptr));
  }
  for (const wchar_t* const name : {L"heights.tif", L"city.gdb/heights"}) {
    const Place place = Place::at(folder.file(name).c_str(), L"", DataKind::raster);
    // Without locks on bytes city.gdb was not made above, so there is no workspace and just the
    // plain file is tried.
    if (!place.workspace()) continue;
    writeSized(place, DataKind::raster, 600);
    const auto raster = place.open();
    VARIANT_BOOL isThere = VARIANT_FALSE;
    EXPECT_OK(query<IRasterPyramid>(raster)->Build(-1, RSP_NearestNeighbor, 0, 0, VARIANT_FALSE, nullptr));
    EXPECT_OK(query<IRasterPyramid>(raster)->get_IsPresent(&isThere));
    EXPECT_EQ(isThere, VARIANT_TRUE) << narrow(name);
    EXPECT_OK(query<IRasterDatasetEdit>(raster)->ComputeStatistics(VARIANT_FALSE));
    ComPtr<IRasterBand> band;
    ComPtr<IRasterStatistics> statistics;
    ASSERT_OK(query<IRasterBandCollection>(raster)->Item(0, band.out()));
    EXPECT_OK(band->get_Statistics(statistics.out()));
    EXPECT_TRUE(statistics) << narrow(name);
  }
  // Neither the building nor the statistics may leave a file behind that was meant to take
  // another's place.
  EXPECT_EQ(namesIn(folder.path()).find(".replacing"), std::string::npos);
  if (holdsGeodatabases) {
    EXPECT_EQ(namesIn(folder.path() / "city.gdb").find(".replacing"), std::string::npos);
  }
}

// Nobody knows then whether the run lives, and the network may be back in a moment.
TEST(TwoMachines, TidyNothingUpWhileLocksFail) {
  const TemporaryFolder folder;
  const Output& lots = kOutputs[1];
  writeSized(placeOf(folder.path(), lots), lots.kind, 3);
  // The child is a temporary object, so it is dead when this statement ends. Returning the run
  // keeps it alive until then: it neither finishes nor undoes anything, and the old table still
  // lies aside.
  KilledChild([&] {
    auto run = std::make_unique<ReplacedOutputs>(true);
    replaceSized(placeOf(folder.path(), lots), lots.kind, 7);
    return run;
  });
  const std::string left = namesIn(folder.path());
  poorDrive = {.folder = folder.path().string(), .lockError = EIO};
  // Failing is the right answer here: taking the lock for free could undo a run that is still at
  // work.
  EXPECT_THROW(AsideFiles::endAbandoned(folder.path(), Tidying::ofAll, [](const auto&) { return true; }),
               Failure);
  poorDrive = {};
  EXPECT_EQ(namesIn(folder.path()), left);
  // Now that locks work again, reading finds the run dead and shows the old table.
  EXPECT_EQ(sizeIn(folder.path(), lots), 3);
}

TEST(TwoMachines, ReadAndOverwriteInOneFolder) {
  const SharedFolder shared;
  if (!shared) GTEST_SKIP() << "passed over: no such disk can be mounted here";
  const Output mine{L"a.shp", DataKind::features}, theirs{L"b.shp", DataKind::features};
  writeSized(placeOf(shared.here(), mine), mine.kind, 3);
  writeSized(placeOf(shared.here(), theirs), theirs.kind, 3);
  const std::string names = namesIn(shared.here());
  // In the first round this side only reads while the other writes; in the second both write, each
  // its own output in the same folder.
  for (const bool bothWrite : {false, true}) {
    const auto overwrite = [&](const fs::path& folder, const Output& output, int size) {
      ReplacedOutputs run(true);
      EXPECT_OK(answer([&] { replaceSized(placeOf(folder, output), output.kind, size); }));
      EXPECT_OK(run.finish(S_OK, nullptr));
    };
    const pid_t other = ::fork();
    if (other == 0) {
      // Lets this process pass for one on another machine; the parent keeps its own value.
      machine = "other";
      for (int i = 0; i < 4; ++i) overwrite(shared.there(), theirs, 5);
      ::_exit(HasFailure());
    }
    int status = -1;
    // WNOHANG gives 0 as long as the child runs, so this side goes on working for just as long as
    // the other does.
    while (::waitpid(other, &status, WNOHANG) == 0) {
      if (bothWrite)
        overwrite(shared.here(), mine, 3);
      else
        EXPECT_EQ(sizeIn(shared.here(), mine), 3) << pendingError();
    }
    EXPECT_EQ(status, 0);
  }
  EXPECT_EQ(sizeIn(shared.here(), theirs), 5);
  shared.hearWhatIsClosed();
  EXPECT_EQ(namesIn(shared.here()), names);
}

// Who only reads cannot know whether the other machine has died, or its network.
TEST(TwoMachines, ReadOldDataWhereTheOtherHasDiedAndBringItBackBeforeTheyWrite) {
  const SharedFolder shared;
  if (!shared) GTEST_SKIP() << "passed over: no such disk can be mounted here";
  const fs::path here = shared.here(), there = shared.there();
  for (const Output& output : kOutputs)
    for (const bool isWritten : {false, true}) {
      SCOPED_TRACE(narrow(output.name) + (isWritten ? " with half an output" : " without one"));
      writeSized(placeOf(here, output), output.kind, 3);
      const std::string names = namesIn(here);
      // The other machine sets the old data aside, writes new data in half of the rounds, and dies
      // without finishing.
      KilledChild([&] {
        machine = "other";
        auto run = std::make_unique<ReplacedOutputs>(true);
        Replacement old;
        EXPECT_OK(old.begin(query<IDataset>(placeOf(there, output).open()).get()));
        run->add(std::move(old));
        if (isWritten) writeSized(placeOf(there, output), output.kind, 7);
        return run;
      });
      shared.hearWhatIsClosed();
      const std::string left = namesIn(here);
      // The old size is found although its files lie aside and, in the second round, new ones with
      // size 7 are in their place.
      EXPECT_EQ(sizeIn(here, output), 3);
      EXPECT_EQ(namesIn(here), left) << "it was only read";
      const Output next{L"next.dbf", DataKind::table};
      // Writing another output in the same folder is what may bring the old data back; the reading
      // before had to leave all names as they were.
      replaceSized(placeOf(here, next), next.kind, 1);
      EXPECT_EQ(sizeIn(here, output), 3);
      // Takes the extra table away again, so that the listing can be compared with the one from
      // before.
      run("rm '" + here.string() + "'/next.*");
      shared.hearWhatIsClosed();
      EXPECT_EQ(namesIn(here), names) << run("find '" + here.string() + "'");
      run("rm '" + here.string() + "'/*");
    }
}

// Also where both work on one machine.
TEST(Rasters, AreThereWhileAnotherProcessReplacesThem) {
  const TemporaryFolder folder;
  const Output& heights = kOutputs[2];
  writeSized(placeOf(folder.path(), heights), heights.kind, 3);
  // Unlike the temporary children elsewhere, this one has a name and lives to the end of the test,
  // so the raster is aside with a living owner while it is read.
  const KilledChild other([&] {
    Replacement old;
    EXPECT_OK(old.begin(query<IDataset>(placeOf(folder.path(), heights).open()).get()));
    return std::make_shared<Replacement>(std::move(old));
  });
  EXPECT_EQ(sizeIn(folder.path(), heights), 3) << pendingError();
}

// What was written beside the raster that lies aside went with it, and was told as made.
TEST(TwoMachines, WriteBesideARasterWhenItIsBack) {
  const SharedFolder shared;
  if (!shared) GTEST_SKIP() << "passed over: no such disk can be mounted here";
  const Output& heights = kOutputs[2];
  // Each change makes the file with the same index in the list below.
  const std::function<HRESULT(IRasterDataset*)> changes[] = {
      [](IRasterDataset* raster) {
        return query<IRasterPyramid>(raster)->Build(-1, RSP_NearestNeighbor, 0, 0, VARIANT_FALSE, nullptr);
      },
      [](IRasterDataset* raster) {
        return query<IRasterDatasetEdit>(raster)->ComputeStatistics(VARIANT_FALSE);
      },
      [](IRasterDataset* raster) { return query<IMetadataAccess>(raster)->put_Metadata(L"<metadata/>"); }};
  const char* const made[] = {"heights.tif.ovr", "heights.tif.aux.xml", "heights.tif.xml"};
  for (std::size_t i = 0; i < std::size(changes); ++i) {
    writeSized(placeOf(shared.here(), heights), heights.kind, 600);
    KilledChild other([&] {
      machine = "other";
      auto run = std::make_unique<ReplacedOutputs>(true);
      replaceSized(placeOf(shared.there(), heights), heights.kind, 7);
      return run;
    });
    const auto raster = query<IRasterDataset>(placeOf(shared.here(), heights).open());
    // The change begins while the other process still has the raster aside, and that process dies
    // 200 milliseconds later. An answer of S_OK is then right only if the made file lies beside
    // the old raster that has come back.
    std::thread death([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
      other.kill();
    });
    EXPECT_OK(changes[i](raster.get()));
    // The thread refers to the child of this round, so it must have ended before the round does.
    death.join();
    EXPECT_TRUE(fs::exists(shared.here() / made[i])) << made[i];
    EXPECT_EQ(sizeIn(shared.here(), heights), 600);
    run("rm '" + shared.here().string() + "'/*");
  }
}

// The file would stay in the geodatabase, and nobody would know of it.
TEST(Geodatabases, KeepNoHalfRasterWhereWhoTidiesUpDiesToo) {
  const TemporaryFolder folder;
  const fs::path city = folder.path() / "city.gdb";
  const auto open = [&] { return Place::at(city.wstring().c_str(), L"").workspace(); };
  EXPECT_TRUE(comesToItsEnd([&] {
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    EXPECT_OK(factory->Create(folder.path().wstring().c_str(), L"city.gdb", nullptr, 0, nullptr));
  }));
  bool isDone = false;
  // Who tidies up is given one more change each time, until it gets through alive; 50 rounds are
  // the limit.
  for (int deaths = 0; !isDone && deaths < 50; ++deaths) {
    KilledChild([&] {
      const auto workspace = open();
      // Begins a raster whose files are written but never registered as finished, then dies with
      // the workspace still open.
      const std::wstring half = rastersOf(workspace.get()).begin(L"heights", *rasterFormat(L"TIFF"));
      EXPECT_TRUE(writeFileWhole(half, "half") && writeFileWhole(half + L".ovr", "half"));
      return workspace;
    });
    isDone = comesToItsEnd([&] {
      // The poor drive is set in the child alone, so the next process that opens the geodatabase
      // can tidy up to the end.
      poorDrive = {.folder = city.string(), .changesUntilDeath = deaths};
      open();
    });
    EXPECT_TRUE(comesToItsEnd([&] { open(); }));
    EXPECT_EQ(namesIn(city).find(".tif"), std::string::npos) << deaths << ": " << namesIn(city);
  }
  EXPECT_TRUE(isDone);
}

TEST(Geodatabases, HaveTheOldRasterOrTheNewAtEachMoment) {
  const TemporaryFolder folder;
  const Output heights{L"city.gdb/heights", DataKind::raster};
  const auto replace = [&](int size) {
    ReplacedOutputs run(true);
    replaceSized(placeOf(folder.path(), heights), heights.kind, size);
    EXPECT_OK(run.finish(S_OK, nullptr));
  };
  EXPECT_TRUE(comesToItsEnd([&] {
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    EXPECT_OK(factory->Create(folder.path().wstring().c_str(), L"city.gdb", nullptr, 0, nullptr));
    replace(3);
  }));
  const pid_t writer = ::fork();
  if (writer == 0) {
    // Even rounds write 7 and odd ones 3, so the last of the 20, number 19, leaves 3 again.
    for (int i = 0; i < 20; ++i) replace(i % 2 == 0 ? 7 : 3);
    ::_exit(HasFailure());
  }
  int status = -1;
  EXPECT_TRUE(comesToItsEnd([&] {
    for (int i = 0; i < 200; ++i) {
      const int size = sizeIn(folder.path(), heights);
      // Any other value would be a moment at which the raster was missing or half replaced.
      EXPECT_TRUE(size == 3 || size == 7) << size;
    }
  }));
  EXPECT_EQ(::waitpid(writer, &status, 0), writer);
  EXPECT_EQ(status, 0);
}

// Such drives keep a file under another name as long as it is open.
TEST(TwoMachines, LeaveNothingOfDataThatWasOpenWhenItWasDeleted) {
  const SharedFolder shared;
  if (!shared) GTEST_SKIP() << "passed over: no such disk can be mounted here";
  const Place lots = placeOf(shared.here(), kOutputs[1]);
  writeSized(lots, kOutputs[1].kind, 3);
  const pid_t child = ::fork();
  if (child == 0) {
    const HRESULT deleted = query<IDataset>(lots.open())->Delete();
    // Unlike _exit in the other children, exit runs the exit handlers and destroys static objects,
    // so what waits for the end of the process still gets its turn.
    std::exit(deleted == S_OK ? 0 : 1);
  }
  int status = -1;
  ::waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(namesIn(shared.here()), "");
}

// Pyramids of old cells would be shown for the new ones.
TEST(TwoMachines, PutNoPyramidsBesideARasterThatIsAnotherOneByNow) {
  const TemporaryFolder folder;
  const Output& heights = kOutputs[2];
  const Place place = placeOf(folder.path(), heights);
  writeSized(place, heights.kind, 600);
  // At the first questions another process replaces the raster by one of size 700, in the middle
  // of the building; from time 2 on the answer is simply true. The raster opened below is then no
  // longer the one at that place.
  const auto tracker = make<AskedTracker>(
      [&](int time) { return time > 1 || comesToItsEnd([&] { replaceSized(place, heights.kind, 700); }); });
  const auto pyramids = query<IRasterPyramid>(placeOf(folder.path(), heights).open());
  EXPECT_NE(pyramids->Build(-1, RSP_NearestNeighbor, 0, 0, VARIANT_FALSE, tracker.get()), S_OK);
  EXPECT_EQ(sizeIn(folder.path(), heights), 700);
  // No file with pyramids stands beside the new raster, and no temporary one is left.
  EXPECT_EQ(namesIn(folder.path()), "heights.tif\n");
}

// As from a backup of the folder, or a drive that has become write-protected: nobody can tidy up there.
// What their drive cannot do is done beside the temporary files, where a tool may have died as well.
TEST(Rasters, ThatAreWorkedOnElsewhereLeaveTheOldDataThereAlone) {
  const TemporaryFolder folder;
  const Output &lots = kOutputs[1], &heights = kOutputs[2];
  const fs::path temporary = toSystemPath(privateTemporaryFolder());
  writeSized(placeOf(temporary, lots), lots.kind, 3);
  // Leaves a dead run's table aside in the temporary folder, where the work on the raster will
  // take place.
  KilledChild([&] {
    auto run = std::make_unique<ReplacedOutputs>(true);
    replaceSized(placeOf(temporary, lots), lots.kind, 7);
    return run;
  });
  writeSized(placeOf(folder.path(), heights), heights.kind, 600);
  poorDrive = {.folder = folder.path().string(), .hasSymbolicLinks = false};
  const auto raster = placeOf(folder.path(), heights).open();
  EXPECT_OK(query<IRasterPyramid>(raster)->Build(-1, RSP_NearestNeighbor, 0, 0, VARIANT_FALSE, nullptr));
  poorDrive = {};
  // The work there did not harm the old table, which still comes back when it is read.
  EXPECT_EQ(sizeIn(temporary, lots), 3);
  // The private temporary folder does not belong to this test's own folder, so the table has to be
  // deleted by hand.
  EXPECT_OK(query<IDataset>(placeOf(temporary, lots).open())->Delete());
}

TEST(ReadOnlyDrives, ShowTheOldDataOfARunThatDied) {
  const TemporaryFolder folder;
  const fs::path data = folder.path() / "data", drive = folder.path() / "drive";
  fs::create_directory(data);
  // The same files are seen twice: data can be written, while drive shows them read-only.
  const MountedFolder mounted(data, drive, "-r");
  if (!mounted.isMounted()) GTEST_SKIP() << "passed over: no such disk can be mounted here";
  for (const Output& output : kOutputs) {
    writeSized(placeOf(data, output), output.kind, 3);
    KilledChild([&] {
      auto run = std::make_unique<ReplacedOutputs>(true);
      Replacement old;
      EXPECT_OK(old.begin(query<IDataset>(placeOf(data, output).open()).get()));
      run->add(std::move(old));
      writeSized(placeOf(data, output), output.kind, 7);
      return run;
    });
    // The new size 7 lies in place and nothing can be moved back on this drive, so the reader has
    // to find the old data where it lies aside.
    EXPECT_EQ(sizeIn(drive, output), 3) << narrow(output.name);
  }
}

TEST(Copies, FailWhereADriveTellsAtTheEndThatItIsFull) {
  const TemporaryFolder folder;
  ASSERT_TRUE(writeFileWhole(folder.file(L"from"), "bytes"));
  // The error comes from closing alone, after all writing has seemed to succeed, so a copy that
  // ignores the result of close would report a file that may not be whole.
  poorDrive = {.folder = folder.path().string(), .closeError = EDQUOT};
  EXPECT_FALSE(CopyFileW(folder.file(L"from"), folder.file(L"to"), true));
  poorDrive = {};
}

// As somebody else: 0664 is what a group shares, and 022 what most people have.
TEST(FileRights, AreThoseOfTheOldDataAsFarAsTheUserMayGiveThem) {
  if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several people";
  constexpr gid_t office = 4711, own = 4712;
  constexpr uid_t colleague = 4713;
  // A user outside the group cannot give it the new file, so his own group gets no more than
  // everybody had: 0664 becomes 0644, 0660 becomes 0600, and 0666 stays. mayWrite tells whether
  // the colleague may overwrite the old file, which belongs to root.
  const struct {
    bool isMember;
    mode_t before, after;
    bool mayWrite;
  } cases[] = {{true, 0664, 0664, true},   {true, 0600, 0600, false},  {true, 0444, 0444, false},
               {false, 0664, 0644, false}, {false, 0660, 0600, false}, {false, 0666, 0666, true}};
  for (const auto& [isMember, before, after, mayWrite] : cases) {
    const TemporaryFolder folder;
    const fs::path old = folder.path() / "old", made = folder.path() / "made";
    fs::permissions(folder.path(), fs::perms::all);
    // The steps give up root for good, which only a process of its own can afford.
    EXPECT_TRUE(comesToItsEnd([&] {
      ASSERT_TRUE(writeFileWhole(old.wstring(), "old"));
      // Each call gives 0 or -1, so the sum is 0 only if all of them have worked.
      ASSERT_EQ(::chown(old.c_str(), 0, office) + ::chmod(old.c_str(), before), 0);
      ASSERT_EQ(::setgroups(isMember ? 1 : 0, &office) + ::setgid(own) + ::setuid(colleague), 0);
      ::umask(022);
      ASSERT_TRUE(writeFileWhole(made.wstring(), "new"));
      takeRights(made, rightsOf(old).value());
      EXPECT_EQ(writeFileWhole(old.wstring(), "newer"), mayWrite);  // another file takes its place
    }));
    for (const fs::path& file : {made, old}) {
      struct stat status = {};
      // The old file counts as new where the colleague could write it, since another file has then
      // taken its place. Elsewhere it must still have its group and mode from before.
      const bool isNew = file == made || mayWrite;
      ASSERT_EQ(::stat(file.c_str(), &status), 0);
      EXPECT_EQ(status.st_gid, isMember || !isNew ? office : own) << file;
      EXPECT_EQ(status.st_mode & 0777, isNew ? after : before)
          << file << isMember << " " << std::oct << before;
    }
  }
}

// Else these files would be the colleague's alone, and keep the owner of the data from replacing it.
TEST(FileRights, OfWhatIsWrittenBesideDataLeaveItToTheGroup) {
  if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several people";
  constexpr gid_t office = 4711;
  const TemporaryFolder folder;
  const Output &roads = kOutputs[0], &heights = kOutputs[2];
  // The leading 2 is the set-group-ID bit: what is made in this folder gets the group office
  // instead of its maker's own, and 775 lets the members write there.
  ASSERT_EQ(::chown(folder.path().c_str(), 0, office) + ::chmod(folder.path().c_str(), 02775), 0);
  const auto as = [&](uid_t person, mode_t mask, const std::function<void()>& steps) {
    EXPECT_TRUE(comesToItsEnd([&] {
      ASSERT_EQ(::setgroups(1, &office) + ::setgid(person) + ::setuid(person), 0);
      ::umask(mask);
      steps();
    }));
  };
  const auto writeBoth = [&] {
    for (const Output& output : {roads, heights})
      EXPECT_OK(answer([&] { replaceSized(placeOf(folder.path(), output), output.kind, 300); }));
  };
  as(4712, 002, writeBoth);
  // With the mask 022 a new file would normally lose the group's right to write, for example 0666
  // to 0644, so the files beside the data need their rights set on purpose.
  as(4713, 022, [&] {
    const auto raster = query<IRasterDataset>(placeOf(folder.path(), heights).open());
    EXPECT_OK(query<IRasterPyramid>(raster)->Build(-1, RSP_NearestNeighbor, 0, 0, VARIANT_FALSE, nullptr));
    EXPECT_OK(query<IRasterDatasetEdit>(raster)->ComputeStatistics(VARIANT_FALSE));
    EXPECT_OK(query<IMetadataAccess>(raster)->put_Metadata(L"<metadata/>"));
    const auto shapes = placeOf(folder.path(), roads).open();
    EXPECT_OK(query<IMetadataAccess>(shapes)->put_Metadata(L"<metadata/>"));
  });
  // The first person replaces everything again, including what the colleague has written beside
  // it, which has to move with the data.
  as(4712, 002, [&] {
    ReplacedOutputs run(true);
    writeBoth();
    EXPECT_OK(run.finish(S_OK, nullptr));
  });
}

}  // namespace
}  // namespace qiro::test
