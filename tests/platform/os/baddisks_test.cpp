// New data for disks that know less than others, and for moments in which a call fails.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/file.h>

#include <cerrno>
#include <filesystem>
#include <fstream>

#include "platform/com/answer.h"
#include "platform/os/asidefiles.h"
#include "platform/os/draftfiles.h"
#include "platform/os/files.h"
#include "tests/support/environment.h"
#include "tests/support/killedchild.h"
#include "tests/support/otherdisk.h"

namespace {

int lockError = 0;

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

namespace qiro {
namespace {

namespace fs = std::filesystem;

void write(const fs::path& file, const std::string& text) { std::ofstream(file) << text; }

std::string textOf(const fs::path& file) {
  std::string text;
  readFile(fromUtf8(file.string()), text);
  return text;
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
  AsideFiles::endAbandoned(disk.path(), [](const AsideFiles::Names&) { return true; });
  EXPECT_EQ(textOf(roads), "old");
  EXPECT_EQ(std::distance(fs::directory_iterator(disk.path()), {}), 1);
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

}  // namespace
}  // namespace qiro
