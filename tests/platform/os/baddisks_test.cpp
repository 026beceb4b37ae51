// New data for disks that know less than others, and for moments in which a call fails.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <set>

#include "platform/com/answer.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/os/asidefiles.h"
#include "platform/os/draftfiles.h"
#include "platform/os/files.h"
#include "platform/os/removedfolder.h"
#include "platform/os/successor.h"
#include "platform/os/twins.h"
#include "platform/os/unfinished.h"
#include "platform/os/unzip.h"
#include "tests/platform/os/poordrive.h"
#include "tests/support/environment.h"
#include "tests/support/killedchild.h"
#include "tests/support/otherdisk.h"

namespace {

// The tests steer the system calls below through these globals. A value stays set for the whole
// process until it is reset, but a forked child changes just its own copy.
int lockError = 0;
// With 2, two calls of lstat go through, the third fails and leaves -1 here, so those after it go
// through again.
int looksUntilOneFails = -1;  // none does
// With 2, two renames go through and the process dies at the third, before that one is done.
int renamesUntilDeath = -1;
bool goesClockBack = false;
std::string takenAway;  // by another machine, as soon as somebody here has a file open
// Kept by inode number, since a file keeps its own when it is renamed.
std::set<ino_t> saved;  // files that are on the disk
bool wasSaved = false;  // the one that got its name last

// The functions below bear the names of the system's own and are met first, so dlsym has to look
// for the next definition after this one; a plain call would run into itself. The first argument
// is there for its type alone.
template <class Function>
Function* systemsOwn(Function*, const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

// The platform's calls arrive here.
extern "C" int flock(int file, int how) noexcept {
  static auto* const own = systemsOwn(&flock, "flock");
  if (lockError == 0) return own(file, how);
  errno = lockError;
  return -1;
}

extern "C" int lstat(const char* path, struct stat* status) noexcept {
  static auto* const own = systemsOwn(&lstat, "lstat");
  if (looksUntilOneFails < 0 || looksUntilOneFails-- > 0) return own(path, status);
  errno = EIO;
  return -1;
}

extern "C" int fstat(int file, struct stat* status) noexcept {
  static auto* const own = systemsOwn(&fstat, "fstat");
  // The file goes after it was opened and before anything is known about it. Calls keep failing
  // like this while takenAway is set, also the one in fsync below.
  if (takenAway.empty()) return own(file, status);
  ::unlink(takenAway.c_str());
  errno = ENOENT;
  return -1;
}

extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
  static auto* const own = systemsOwn(&clock_gettime, "clock_gettime");
  static time_t hours = 0;
  const int result = own(clock, time);
  // Each look goes back one hour more than the last, by 1, 2, 3 hours, so later events get earlier
  // times.
  if (goesClockBack && clock == CLOCK_REALTIME) time->tv_sec -= 3600 * ++hours;
  return result;
}

extern "C" int rename(const char* from, const char* to) noexcept {
  static auto* const own = systemsOwn(&rename, "rename");
  if (renamesUntilDeath >= 0 && renamesUntilDeath-- == 0) ::_exit(1);
  qiro::test::countChange(to);
  struct stat made = {};
  // Has to be asked before the rename, as nothing is left under the old name afterwards.
  wasSaved = ::stat(from, &made) == 0 && saved.contains(made.st_ino);
  return own(from, to);
}

extern "C" int fsync(int file) {
  static auto* const own = systemsOwn(&fsync, "fsync");
  struct stat status = {};
  if (::fstat(file, &status) == 0) {
    static std::mutex mutex;  // many files are saved at once
    const std::lock_guard lock(mutex);
    saved.insert(status.st_ino);
  }
  if (S_ISDIR(status.st_mode) && !qiro::test::poorDrive.savesFolders && qiro::test::isOnPoorDrive(file)) {
    errno = EINVAL;
    return -1;
  }
  return own(file);
}

namespace qiro {
namespace {

namespace fs = std::filesystem;

void write(const fs::path& file, const std::string& text) { std::ofstream(file) << text; }

// Gives no sign of failure: a file that is not there reads as "", which tests below use for files
// that must be missing.
std::string textOf(const fs::path& file) {
  std::string text;
  readFile(fromUtf8(file.string()), text);
  return text;
}

// Times are counted in seconds on some disks, and there are no links.
TEST(BadDisks, OldFilesStayThatLookLikeADraftOfTheDead) {
  const test::TemporaryFolder folder;
  const fs::path roads = folder.path() / "roads.dbf";
  write(roads, "old");
  test::KilledChild([&] {
    auto made = std::make_unique<DraftFiles>(folder.path());
    write(made->place() / "roads.dbf", "new");
    // Same time and same length, 3 bytes each, so neither can tell the draft from the old file.
    fs::last_write_time(made->place() / "roads.dbf", fs::last_write_time(roads));
    // Handed out so that its destructor does not run at the end of the lambda, which would be an
    // orderly end and no death. Other children below do the same.
    return made;
  });
  DraftFiles::endAbandoned(folder.path(), Tidying::ofAll);
  EXPECT_EQ(textOf(roads), "old");
}

TEST(BadDisks, NothingStaysOfWhoDiesWhileHeLooksWhatTheDiskKnows) {
  const test::TemporaryFolder folder;
  fs::path hidden;
  {
    HiddenFolder made(folder.path());
    hidden = made.path().parent_path();
    // Stands for what a dead process left behind; it keeps the folder from being empty once the
    // other one is removed.
    write(hidden / ".made-1-1", "");
    made.remove();
  }
  HiddenFolder::abandoned(folder.path(), Tidying::ofAll, [](HiddenFolder&) {});
  EXPECT_FALSE(fs::exists(hidden));
}

TEST(BadDisks, FilesAreReplacedAndComeBackWhereTheDiskKnowsNoOwners) {
  const test::DiskWithoutOwners disk;
  if (disk.path().empty()) GTEST_SKIP() << "passed over: no such disk can be mounted here";
  const fs::path roads = disk.path() / "roads.dbf";
  {
    DraftFiles made(disk.path());
    write(made.place() / "roads.dbf", "old");
    made.keep("roads.dbf");
  }
  test::KilledChild([&] {
    auto old = std::make_unique<AsideFiles>(disk.path(), AsideFiles::Names{{"roads.dbf"}, {"roads.dbf"}});
    DraftFiles made(disk.path());
    write(made.place() / "roads.dbf", "half");
    made.keep("roads.dbf");
    return old;
  });
  EXPECT_EQ(textOf(roads), "half");
  AsideFiles::endAbandoned(disk.path(), Tidying::ofAll, [](const AsideFiles::Names&) { return true; });
  EXPECT_EQ(textOf(roads), "old");
  EXPECT_EQ(std::distance(fs::directory_iterator(disk.path()), {}), 1);
  {  // it goes while somebody has it open
    const std::ifstream reader(roads);
    AsideFiles::remove(disk.path(), {"roads.dbf"});
  }
  // Sweeps up whatever could not go while the reader was open.
  AsideFiles::endAbandoned(disk.path(), Tidying::ofAll, [](const AsideFiles::Names&) { return true; });
  EXPECT_TRUE(fs::is_empty(disk.path()));
}

TEST(BadDisks, NothingIsLeftWhereFilesCannotBeLocked) {
  const test::TemporaryFolder folder;
  lockError = ENOLCK;
  try {
    const DraftFiles made(folder.path());
    ADD_FAILURE() << "nobody would know whether its run lives";
  } catch (const Failure& failure) {
    EXPECT_NE(failure.words.find(L"cannot lock files"), failure.words.npos) << toUtf8(failure.words);
  }
  lockError = 0;
  EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST(BadDisks, FilesAreSavedBeforeTheyTakeThePlaceOfOlderOnes) {
  const test::TemporaryFolder folder;
  const std::wstring made = folder.file(L"made.txt"), plan = folder.file(L"plan.txt");
  write(toUtf8(made), "new");
  saved.clear();
  // There is no plan.txt yet, so a death midway costs no old data and the copy may do without the
  // save.
  copyFile(made, plan);
  EXPECT_FALSE(wasSaved) << "many new files would wait long";
  write(toUtf8(plan), "old");
  // Now old data is at stake: the new bytes must be on the disk before the rename, or a power cut
  // could leave neither.
  copyFile(made, plan);
  EXPECT_TRUE(wasSaved);
  write(toUtf8(plan), "old"), saved.clear();
  EXPECT_TRUE(CopyFileW(made, plan, false));
  EXPECT_TRUE(wasSaved);
  EXPECT_EQ(textOf(toUtf8(plan)), "new");
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);
}

TEST(BadDisks, FoldersGoInTheStepInWhichOthersTakeTheirPlace) {
  const test::TemporaryFolder folder;
  const fs::path town = folder.path() / "town.gdb", made = folder.path() / "made.gdb";
  for (const fs::path& each : {town, made}) fs::create_directory(each), write(each / "rows", each.stem());
  {
    // Nothing hands it to take(), which finds it by itself, so it has to be alive during that
    // call.
    const Successor successor(made, town);
    RemovedFolder().take(town);
  }
  EXPECT_EQ(textOf(town / "rows"), "made") << "who dies here leaves one of them";
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

TEST(BadDisks, FoldersStayWhereNothingCanTakeTheirPlace) {
  const test::TemporaryFolder folder;
  const fs::path town = folder.path() / "town.gdb";
  fs::create_directory(town), write(town / "rows", "old");
  // There is no gone.gdb, so nothing can move in, and town.gdb must not be lost by the time that
  // shows.
  const Successor successor(folder.path() / "gone.gdb", town);
  EXPECT_THROW(RemovedFolder().take(town), Failure);
  EXPECT_EQ(textOf(town / "rows"), "old");
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
}

TEST(BadDisks, NoHalfCopyStaysWhereThereAreNoLinks) {
  const test::TemporaryFolder folder;
  const fs::path other = "/dev/shm/qirocopy" + std::to_string(::getpid());  // links lead to no other disk
  write(other, std::string(100000, 'x'));
  rlimit before = {};
  getrlimit(RLIMIT_FSIZE, &before);
  // The hard limit stays as it was, since a process without root's rights could not raise it
  // again.
  const rlimit small = {.rlim_cur = 4096, .rlim_max = before.rlim_max};  // as on a full disk
  // By default SIGXFSZ kills the process that writes beyond the limit. Ignored, it lets the write
  // fail with EFBIG instead, after 4096 of the 100000 bytes at most.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  EXPECT_THROW(putTwice(other, folder.path() / "rows"), Failure);
  setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, handler);
  fs::remove(other);
  EXPECT_TRUE(fs::is_empty(folder.path()));
}

TEST(BadDisks, FoldersGoWhereNoneCanStepAside) {
  const test::TemporaryFolder folder;
  fs::create_directory(folder.path() / "town.gdb");
  write(folder.path() / "town.gdb" / "rows", "old");
  // The same failure stops DraftFiles above. Here it must not stop the deletion, which can do
  // without stepping aside.
  lockError = ENOLCK;
  RemovedFolder().take(folder.path() / "town.gdb");
  lockError = 0;
  EXPECT_TRUE(fs::is_empty(folder.path()));
}

// What lets only so many calls go well, and answers whether that was enough.
struct FewFiles {
  explicit FewFiles(int count) {
    getrlimit(RLIMIT_NOFILE, &before_);
    const int next = ::dup(0);  // the lowest that is free
    ::close(next);
    // The limit is about descriptor numbers and not about how many are open: if 5 is the lowest
    // free one, a count of 2 sets the limit to 7, which leaves 5 and 6 at most.
    const rlimit few{static_cast<rlim_t>(next + count), before_.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
  }
  ~FewFiles() { setrlimit(RLIMIT_NOFILE, &before_); }

 private:
  rlimit before_{};
};
struct FewLooks {
  explicit FewLooks(int count) { looksUntilOneFails = count; }
  ~FewLooks() { looksUntilOneFails = -1; }
};

// Whether the old data comes back whole in the end, at whichever call the next program fails before.
template <class FewCalls>
void failAtEachCall() {
  // In each round a child dies with the old data aside and new rows in place, then tidying is
  // tried with 0, 1, 2 and more calls allowed until it gets through. After a failed try, a second
  // one without limits must still find what it needs to bring the old data back.
  const test::TemporaryFolder folder;
  const fs::path &place = folder.path(), shapes = place / "roads.shp", rows = place / "roads.dbf";
  const auto endAbandoned = [&] {
    AsideFiles::endAbandoned(place, Tidying::ofAll, [](const AsideFiles::Names&) { return true; });
  };
  int failures = 0;
  for (bool isDone = false; !isDone; ++failures) {
    ASSERT_LT(failures, 1000);
    write(shapes, "old"), write(rows, "400 rows");
    test::KilledChild([&] {
      const AsideFiles::Names names{{"roads.shp", "roads.dbf"}, {"roads.shp", "roads.dbf"}};
      auto old = std::make_unique<AsideFiles>(place, names);
      DraftFiles made(place);
      write(made.place() / "roads.dbf", "44 rows");
      made.keep("roads.dbf");
      return old;
    });
    try {
      const FewCalls few(failures);
      endAbandoned();
      // The limit still holds here, so looksUntilOneFails shows what is left of it: -1 means that
      // a look failed without a throw, and the rounds must go on. With FewFiles it is enough to
      // get here.
      isDone = looksUntilOneFails != -1 || !std::is_same_v<FewCalls, FewLooks>;
    } catch (const unfinished::Unreadable& failure) {
      EXPECT_NE(failure.words.find(L"nothing was changed"), failure.words.npos);
    } catch (const Failure&) {  // it was coming back
    }
    endAbandoned();
    ASSERT_EQ(textOf(shapes) + ", " + textOf(rows), "old, 400 rows") << failures;
    ASSERT_EQ(std::distance(fs::directory_iterator(place), {}), 2) << failures;
  }
  EXPECT_GT(failures, 2);
}

TEST(BadDisks, OldDataComesBackThoughItsRecordCouldNotBeReadAtOnce) {
  failAtEachCall<FewFiles>();
  failAtEachCall<FewLooks>();
}

TEST(BadDisks, NotesThatGoWhileTheyAreReadAreNone) {
  const test::TemporaryFolder folder;
  write(folder.path() / "names", "old roads.shp");
  takenAway = (folder.path() / "names").string();
  // Not empty, so that the check at the end sees whether the call has answered.
  std::string text = "none";
  EXPECT_NO_THROW(text = unfinished::textOf(folder.path() / "names"));
  takenAway.clear();
  EXPECT_EQ(text, "");
}

TEST(BadDisks, FilesOfADatasetAreUnpackedOverOldOnesTogether) {
  const test::TemporaryFolder made;
  const std::string ofRun = "more/.replacing-1000/names";  // no data
  for (const char* name : {"new/sub", "new/more/.replacing-1000"}) fs::create_directories(made.path() / name);
  for (const std::string name :
       {"roads.shp", "roads.dbf", "roads.prj", "sub/towns.dbf", "sub/towns.cpg", "more/a", ofRun.c_str()})
    write(made.path() / "new" / name, "new");
  test::answerOf("cd '" + made.path().string() + "/new' && zip -r ../new.lpk .");
  int deaths = 0, status = -1;
  for (; status != 0; ++deaths) {
    ASSERT_LT(deaths, 100);
    const test::TemporaryFolder folder;
    const fs::path &place = folder.path(), sub = place / "sub";
    fs::create_directory(sub);
    for (const char* name : {"roads.shp", "roads.dbf", "sub/towns.dbf", "mine"}) write(place / name, "old");
    if (const pid_t child = ::fork(); child == 0) {
      // Death comes at the first rename, then at the second and so on, in the child alone; the
      // loop ends with the round whose child gets through.
      renamesUntilDeath = deaths;
      unpackZip(made.file(L"new.lpk"), place.wstring());
      ::_exit(0);
    } else {
      ::waitpid(child, &status, 0);
    }
    for (const fs::path& each : {place, sub})
      AsideFiles::endAbandoned(each, Tidying::ofAll, [](const AsideFiles::Names&) { return true; });
    const std::string roads = textOf(place / "roads.shp"), towns = textOf(sub / "towns.dbf");
    // New roads must have their .prj and old ones must not: the two texts together give "newnew"
    // or "old".
    EXPECT_EQ(textOf(place / "roads.dbf") + textOf(place / "roads.prj"),
              roads + (roads == "new" ? roads : ""));
    // The files in sub are judged by themselves, as a death may fall between the two datasets.
    EXPECT_EQ(textOf(sub / "towns.cpg"), towns == "new" ? towns : "");
    EXPECT_EQ(textOf(place / "mine"), "old");
    EXPECT_FALSE(fs::exists(place / ofRun));
    EXPECT_EQ(std::distance(fs::directory_iterator(sub), {}), towns == "new" ? 2 : 1) << deaths;
    EXPECT_TRUE(status != 0 || roads + towns + textOf(place / "more/a") == "newnewnew");
  }
  EXPECT_GT(deaths, 5);
}

TEST(BadDisks, LinksLeadWhereTheyHaveLedAndTheFirstDataComesBackThoughClocksGoBack) {
  const test::TemporaryFolder folder;
  const fs::path place = folder.path() / "maps", shapes = place / "cities.shp", rows = place / "cities.dbf";
  const AsideFiles::Names names{{"cities.shp", "cities.dbf"}, {"cities.shp", "cities.dbf"}};
  fs::create_directories(place), fs::create_directory(folder.path() / "data");
  write(folder.path() / "data/c.shp", "old"), write(rows, "old");
  fs::create_symlink("../data/c.shp", shapes);
  test::KilledChild([&] {
    goesClockBack = true;
    std::vector<std::unique_ptr<AsideFiles>> aside;
    for (const char* const text : {"first", "second"}) {
      // The second round puts aside what the first one wrote, at an earlier time by this clock.
      // Tidying must still end with the data from before the first round, so its order cannot rest
      // on times.
      aside.push_back(std::make_unique<AsideFiles>(place, names));
      // The link is a relative one, yet it must still reach the data from the place where it lies
      // aside.
      EXPECT_EQ(textOf(aside.back()->place() / "cities.shp"), *text == 'f' ? "old" : "first");
      DraftFiles made(place);
      write(made.place() / "cities.shp", text), write(made.place() / "cities.dbf", text);
      // Naming the .dbf is enough to bring the .shp along, as the check after the child's death
      // shows.
      made.keep("cities.dbf");
    }
    return aside;
  });
  EXPECT_EQ(textOf(shapes), "second");
  AsideFiles::endAbandoned(place, Tidying::ofAll, [](const AsideFiles::Names&) { return true; });
  EXPECT_EQ(textOf(shapes) + textOf(rows), "oldold");
  EXPECT_EQ(fs::read_symlink(shapes), "../data/c.shp");
  EXPECT_EQ(std::distance(fs::directory_iterator(place), {}), 2);
  // Takes the link itself and not the file that it leads to.
  AsideFiles::remove(place, names.old);
  EXPECT_TRUE(fs::is_empty(place));
  EXPECT_TRUE(fs::exists(folder.path() / "data/c.shp"));
}

}  // namespace
}  // namespace qiro
