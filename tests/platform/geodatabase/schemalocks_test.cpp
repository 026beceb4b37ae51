// Locks between processes on a file beside the geodatabase, whatever else the process does with that file.
#include "platform/geodatabase/sqlite/schemalocks.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <thread>

#include "tests/support/await.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class SchemaLocks : public ::testing::Test {
 protected:
  // What another process says of the name.
  bool isFreeElsewhere(const wchar_t* name) const {
    const pid_t other = ::fork();
    if (other == 0) ::_exit(store::SchemaLocks(file).claim(name) ? 0 : 1);
    int end = -1;
    ::waitpid(other, &end, 0);
    return end == 0;
  }
  const TemporaryFolder folder;
  const std::string file = (folder.path() / "city.gpkg-lock").string();
};

// The last one removes the file, and a busy machine may let it rest in the midst of that.
TEST_F(SchemaLocks, WaitForWhoIsRemovingTheirFile) {
  const int last = ::open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  struct flock alone {
    F_WRLCK, SEEK_SET, 0, 1, 0
  };
  ASSERT_EQ(::fcntl(last, F_OFD_SETLK, &alone), 0);
  const std::jthread end([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    ::unlink(file.c_str()), ::close(last);
  });
  store::SchemaLocks ours(file);
  EXPECT_TRUE(ours.claim(L"roads"));
  EXPECT_FALSE(isFreeElsewhere(L"roads"));
}

TEST_F(SchemaLocks, StayWhenTheirFileIsReadOrAChildEnds) {
  store::SchemaLocks ours(file);
  ASSERT_TRUE(ours.claim(L"roads"));
  std::ifstream(file).get();
  EXPECT_FALSE(isFreeElsewhere(L"roads"));
  if (const pid_t child = ::fork(); child == 0) {
    ours.release(L"roads");  // what it has of its parent's is not its own
    ::_exit(0);
  } else {
    ::waitpid(child, nullptr, 0);
  }
  EXPECT_FALSE(isFreeElsewhere(L"roads"));
  ours.release(L"roads");
  EXPECT_TRUE(isFreeElsewhere(L"roads"));
}

// Two openings of one geodatabase in a process are in nobody's way, and leave nothing behind.
TEST_F(SchemaLocks, EndWithWhoTookThem) {
  auto ours = std::make_unique<store::SchemaLocks>(file);
  store::SchemaLocks others(file);
  ASSERT_TRUE(ours->claim(L"roads"));
  ASSERT_TRUE(others.claim(L"towns"));
  ours.reset();
  EXPECT_TRUE(isFreeElsewhere(L"roads"));
  EXPECT_FALSE(isFreeElsewhere(L"towns"));
  others.release(L"towns");
  others.closeUnused();
  EXPECT_FALSE(std::filesystem::exists(file));
}

// Each thread has a geodatabase open for itself, and the system knows one lock of the process on a table.
TEST_F(SchemaLocks, StayAsLongAsOneThreadHasTheTableOpen) {
  store::SchemaLocks ours(file);
  ours.opened(L"roads");
  {
    store::SchemaLocks others(file);
    others.opened(L"roads"), others.exclude(L"roads");
    others.share(L"roads"), others.release(L"roads");
  }
  EXPECT_FALSE(isFreeElsewhere(L"roads"));
  ours.release(L"roads");
  EXPECT_TRUE(isFreeElsewhere(L"roads"));
}

TEST_F(SchemaLocks, LeaveNoFileWhenSeveralEndAtOnce) {
  for (int round = 0; round < 40; ++round) {
    int start[2];
    ASSERT_EQ(::pipe(start), 0);
    for (const wchar_t* const name : {L"roads", L"towns", L"lakes"}) {
      if (::fork() != 0) continue;
      store::SchemaLocks theirs(file);
      ::close(start[1]);
      char end = 0;
      const bool isTaken = theirs.claim(name) && ::read(start[0], &end, 1) == 0;
      theirs.release(name), theirs.closeUnused();
      ::_exit(isTaken ? 0 : 1);
    }
    ASSERT_TRUE(comesTrue([&] { return std::filesystem::exists(file); }));
    ::close(start[0]), ::close(start[1]);
    for (int status = 0; ::wait(&status) > 0;) EXPECT_EQ(status, 0);
    ASSERT_FALSE(std::filesystem::exists(file)) << round;
  }
}

// One whom nobody else can open says nothing of who uses the geodatabase.
TEST_F(SchemaLocks, NameTheOwnerOfAFileThatCannotBeOpened) {
  if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several users";
  std::filesystem::permissions(folder.path(), std::filesystem::perms(0777));
  ::close(::open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  constexpr uid_t kOwner = 61201, kOther = 61202;
  ASSERT_EQ(::chown(file.c_str(), kOwner, kOwner), 0);
  ASSERT_EQ(::seteuid(kOther), 0);
  store::SchemaLocks ours(file);
  for (const auto& take : {std::function([&] { ours.claim(L"roads"); }), {[&] { ours.exclude(L"roads"); }}}) {
    try {
      take();
      ADD_FAILURE() << "others would not see it";
    } catch (const Failure& failure) {
      EXPECT_NE(failure.words.find(L"city.gpkg-lock' belongs to user 61201"), failure.words.npos)
          << narrow(failure.words);
    }
  }
  EXPECT_FALSE(ours.isHeld(L"roads"));
  EXPECT_NO_THROW(ours.share(L"roads"));
  ASSERT_EQ(::seteuid(0), 0);
}

// Who makes the file gives it the database's rights a moment later.
TEST_F(SchemaLocks, AwaitTheRightsOfAFileThatSomebodyHasJustMade) {
  if (::geteuid() != 0) GTEST_SKIP() << "passed over: only root can be several users";
  std::filesystem::permissions(folder.path(), std::filesystem::perms(0777));
  const std::string database = file.substr(0, file.size() - std::string("-lock").size());
  for (const std::string& each : {database, file})
    ::close(::open(each.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  ASSERT_EQ(::chmod(database.c_str(), 0666), 0);
  int ready[2];
  char mark = 0;
  ASSERT_EQ(::pipe(ready), 0);
  const pid_t maker = ::fork();
  if (maker == 0)
    ::_exit(::write(ready[1], "x", 1) == 1 ? ::usleep(10'000) + ::chmod(file.c_str(), 0666) : 1);
  ASSERT_EQ(::read(ready[0], &mark, 1), 1);
  constexpr uid_t kOther = 61202;
  ASSERT_EQ(::seteuid(kOther), 0);
  store::SchemaLocks ours(file);
  EXPECT_NO_THROW(ours.exclude(L"roads"));
  ASSERT_EQ(::seteuid(0), 0);
  ::waitpid(maker, nullptr, 0);
}

// The system does not say who has such a lock.
TEST_F(SchemaLocks, NameTheirHolder) {
  int ready[2], done[2];
  char mark = 0;
  ASSERT_EQ(::pipe(ready) + ::pipe(done), 0);
  const pid_t other = ::fork();
  if (other == 0) {
    store::SchemaLocks theirs(file);
    theirs.exclude(L"roads");
    ::_exit(::write(ready[1], "x", 1) == 1 && ::read(done[0], &mark, 1) == 1 ? 0 : 1);
  }
  ASSERT_EQ(::read(ready[0], &mark, 1), 1);
  store::SchemaLocks ours(file);
  const auto holders = ours.holders(L"roads");
  ASSERT_EQ(holders.size(), 1U);
  EXPECT_TRUE(holders[0].exclusive);
  EXPECT_NE(holders[0].user, L"another user");
  ASSERT_EQ(::write(done[1], "x", 1), 1);
  ::waitpid(other, nullptr, 0);
  EXPECT_TRUE(ours.holders(L"roads").empty());
}

}  // namespace
}  // namespace qiro::test
