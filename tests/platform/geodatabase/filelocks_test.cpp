// What a process has locked in a database stays locked, whatever else the process does with the files.
#include <dlfcn.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <fstream>
#include <functional>
#include <utility>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace {
// While this is not 0, attempts to set a lock in this process fail with it as errno.
int lockError = 0;
}  // namespace

// The platform's calls arrive here.
extern "C" int fcntl(int file, int command, ...) {
  // RTLD_NEXT finds the definition after this one, that of the C library, which does the real
  // work. The lookup happens once, at the first call.
  static auto* const own = reinterpret_cast<int (*)(int, int, ...)>(dlsym(RTLD_NEXT, "fcntl"));
  va_list arguments;
  va_start(arguments, command);
  void* const argument = va_arg(arguments, void*);
  va_end(arguments);
  // Only the commands that set locks without waiting are refused; everything else still works, as
  // on a drive that reads and writes but cannot lock.
  const bool locks = command == F_SETLK || command == F_OFD_SETLK;
  if (lockError == 0 || !locks) return own(file, command, argument);
  errno = lockError;
  return -1;
}

namespace qiro::test {
namespace {

using store::Database;

// Opens and closes each file that may belong to the database; those that do not exist simply fail
// to open. Closing is the point: it drops all POSIX locks the process has on the file, whichever
// descriptor took them.
void readAll(const std::string& file) {
  for (const char* const ending : {"", "-wal", "-shm", "-journal"}) std::ifstream(file + ending).get();
}

// When nothing is locked this really inserts a row, so it changes the table each time it answers
// false.
bool isLocked(const std::string& file) {
  // Without waiting, unlike askSqlite().
  return answerOf("sqlite3 '" + file + "' 'INSERT INTO rows VALUES (2)'").find("locked") != std::string::npos;
}

class FileLocks : public ::testing::TestWithParam<const char*> {
 protected:
  // The journal mode WAL is stored in the file and so holds for later connections too. file is
  // initialised from folder and must stay declared after it.
  FileLocks() {
    Database(fromUtf8(file), Database::Mode::create)
        .run(std::string("PRAGMA journal_mode = ") + GetParam() + "; CREATE TABLE rows (n)");
  }
  const TemporaryFolder folder;
  const std::string file = (folder.path() / "city.gpkg").string();
};
INSTANTIATE_TEST_SUITE_P(Journals, FileLocks, ::testing::Values("WAL", "DELETE"),
                         [](const auto& journal) { return std::string(journal.param); });

TEST_P(FileLocks, StayWhenTheFilesAreReadAndClosed) {
  Database ours(fromUtf8(file), Database::Mode::open);
  ours.run("BEGIN IMMEDIATE; INSERT INTO rows VALUES (1)");
  readAll(file);
  EXPECT_TRUE(isLocked(file));
  ours.run("COMMIT");
  EXPECT_FALSE(isLocked(file));
}

// Connections of one process share its locks, and go in any order.
TEST_P(FileLocks, GoWithTheLastConnectionThatNeedsThem) {
  auto reader = std::make_unique<Database>(fromUtf8(file), Database::Mode::open);
  reader->run("BEGIN; SELECT * FROM rows");
  Database ours(fromUtf8(file), Database::Mode::open);
  ours.run("BEGIN IMMEDIATE; INSERT INTO rows VALUES (1)");
  // The reader ends and closes first, while the other connection is still writing. Neither may
  // take the writer's locks along.
  reader->run("COMMIT");
  reader.reset();
  readAll(file);
  EXPECT_TRUE(isLocked(file));
  ours.run("COMMIT; BEGIN; SELECT * FROM rows");
  readAll(file);
  // A reader keeps others from writing only where they have no log to write to.
  EXPECT_EQ(isLocked(file), std::string_view(GetParam()) == "DELETE");
  ours.run("COMMIT");
  EXPECT_FALSE(isLocked(file));
  EXPECT_EQ(askSqlite(file, "PRAGMA integrity_check"), "ok");
}

// Also when it has children that go on without a program of their own, as workers of scripts do.
TEST_P(FileLocks, EndWithTheProcessThatTookThem) {
  // The worker reports its id through the pipe, which also tells the test that the writer has its
  // lock, since the fork comes after the INSERT.
  int fromWorker[2];
  ASSERT_EQ(::pipe(fromWorker), 0);
  const pid_t writer = ::fork();
  if (writer == 0) {
    Database theirs(fromUtf8(file), Database::Mode::open);
    theirs.run("BEGIN IMMEDIATE; INSERT INTO rows VALUES (1)");
    if (::fork() == 0) {
      const pid_t worker = ::getpid();
      ::alarm(60);
      if (::write(fromWorker[1], &worker, sizeof worker) < 0) ::_exit(1);
    }
    while (true) ::pause();
  }
  pid_t worker = 0;
  ASSERT_EQ(::read(fromWorker[0], &worker, sizeof worker), static_cast<ssize_t>(sizeof worker));
  EXPECT_TRUE(isLocked(file));
  ::kill(writer, SIGKILL);
  ::waitpid(writer, nullptr, 0);
  // The worker still has the writer's descriptors open. Locks that belong to the open file instead
  // of the process would live on with it and keep the database locked.
  EXPECT_FALSE(isLocked(file));
  ::kill(worker, SIGKILL);
  for (const int end : fromWorker) ::close(end);
}

// A child does not take those for its own that its parent had.
TEST_P(FileLocks, AreTakenAnewByChildren) {
  Database ours(fromUtf8(file), Database::Mode::open);
  ours.run("BEGIN; SELECT * FROM rows");
  int fromChild[2];
  ASSERT_EQ(::pipe(fromChild), 0);
  const pid_t child = ::fork();
  if (child == 0) {
    Database theirs(fromUtf8(file), Database::Mode::open);
    // The child must take a read lock of its own. If it relied on the parent's, nothing would
    // protect its reading after the parent's COMMIT.
    theirs.run("BEGIN; SELECT * FROM rows");
    // The byte says that the child is reading now; it then keeps its transaction open until it is
    // killed.
    if (::write(fromChild[1], "!", 1) == 1) ::pause();
    ::_exit(1);
  }
  char done = 0;
  ASSERT_EQ(::read(fromChild[0], &done, 1), 1);
  ours.run("COMMIT");
  EXPECT_EQ(isLocked(file), std::string_view(GetParam()) == "DELETE");
  std::wstring refusal;
  try {
    // Without a timeout the refusal comes immediately. With WAL the child's reading is no
    // obstacle, the row goes in and refusal stays empty.
    ours.run("PRAGMA busy_timeout = 0; INSERT INTO rows VALUES (3)");
  } catch (const Failure& failure) {
    refusal = failure.words;
  }
  // The message has to contain the child's process id in brackets, so that a user can find out who
  // is in the way.
  const bool isNamed = refusal.find(L"being read by another process") != refusal.npos &&
                       refusal.find(L"(" + std::to_wstring(child) + L")") != refusal.npos;
  EXPECT_EQ(isNamed, std::string_view(GetParam()) == "DELETE") << narrow(refusal);
  ::kill(child, SIGKILL);
  ::waitpid(child, nullptr, 0);
  EXPECT_FALSE(isLocked(file));
  for (const int end : fromChild) ::close(end);
}

class DrivesWithoutLocks : public Geodatabase, public ::testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Refusals, DrivesWithoutLocks, ::testing::Values(ENOLCK, EOPNOTSUPP, ENOSYS));

TEST_P(DrivesWithoutLocks, AreRefusedAtOnceByName) {
  createPoints(L"points", 1);
  closeWorkspace();
  // The error is in force only during the call itself, so fetching the message and later steps
  // work normally. The limit of 10 seconds catches code that treats the refusal as a busy lock and
  // keeps trying.
  const auto expectRefused = [&](const auto& call) {
    const auto begin = std::chrono::steady_clock::now();
    lockError = GetParam();
    const HRESULT answer = call();
    lockError = 0;
    const std::string words = pendingError();
    EXPECT_TRUE(FAILED(answer));
    EXPECT_NE(words.find("cannot lock files"), words.npos) << words;
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(10));
  };
  expectRefused([&] { return factory->OpenFromFile(path().c_str(), 0, workspace.out()); });
  expectRefused(
      [&] { return factory->Create(folder.path().wstring().c_str(), L"new", nullptr, 0, nullptr); });
  // A creation that was refused leaves no folder behind.
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "new.gdb"));
  openWorkspace();
  ComPtr<ITable> points;
  ASSERT_OK(features->OpenTable(L"points", points.out()));
  expectRefused([&] { return points->DeleteSearchedRows(nullptr); });
  // The refused deletion has not touched the row, and the table is usable again as soon as locks
  // work.
  EXPECT_EQ(count(points.get()), 1);
}

}  // namespace
}  // namespace qiro::test
