// What platform/geodatabase/sqlite expects of SQLite beyond its documentation, asked of SQLite alone: a sentence for each.
// With a newer SQLite that does otherwise one of them fails here, before a fork hangs or a log is misread.
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <fstream>
#include <functional>
#include <iterator>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "gtest/gtest.h"

namespace {

// A file of the test's own with its connections.
class InsideSqlite : public testing::Test {
 protected:
  using Connection = std::unique_ptr<sqlite3, int (*)(sqlite3*)>;

  InsideSqlite() { (void)::mkdtemp(folder_.data()), name_ = folder_ + "/town.db"; }
  ~InsideSqlite() override {
    for (const char* const ending : {"", "-wal", "-shm", "-journal"}) ::unlink((name_ + ending).c_str());
    ::rmdir(folder_.c_str());
  }

  Connection open(const char* files = nullptr) const {
    sqlite3* opened = nullptr;
    sqlite3_open_v2(name_.c_str(), &opened, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, files);
    return {opened, sqlite3_close};
  }
  static int run(const Connection& connection, const char* sql) {
    return sqlite3_exec(connection.get(), sql, nullptr, nullptr, nullptr);
  }
  unsigned char byteOfHead(int place) const {
    std::ifstream file(name_, std::ios::binary);
    file.seekg(place);
    return static_cast<unsigned char>(file.get());
  }

  std::string folder_ = "/tmp/insideXXXXXX", name_;
};

// The system's files, seen by the test.
struct SeenFile : sqlite3_io_methods {
  const sqlite3_io_methods* system = nullptr;
};
// What has happened to a database, in its order.
std::vector<std::string> seen;

sqlite3* committer = nullptr;

SeenFile& of(sqlite3_file* file) {
  return *static_cast<SeenFile*>(const_cast<sqlite3_io_methods*>(file->pMethods));
}

int openSeen(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* result) {
  sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
  const int opened = system->xOpen(system, name, file, flags, result);
  if (opened != SQLITE_OK || !(flags & SQLITE_OPEN_MAIN_DB)) return opened;
  auto* const own = new SeenFile;
  static_cast<sqlite3_io_methods&>(*own) = *file->pMethods;
  own->system = file->pMethods;
  own->xLock = [](sqlite3_file* its, int level) {
    if (level == SQLITE_LOCK_SHARED) seen.emplace_back("reads");
    if (level == SQLITE_LOCK_EXCLUSIVE && committer)
      seen.emplace_back(sqlite3_get_autocommit(committer) ? "commits" : "spills");
    return of(its).system->xLock(its, level);
  };
  own->xRead = [](sqlite3_file* its, void* bytes, int size, sqlite3_int64 place) {
    if (place == 24 && size == 16) seen.emplace_back("compares the count of writes");
    return of(its).system->xRead(its, bytes, size, place);
  };
  if (file->pMethods->iVersion >= 2) {
    own->xShmLock = [](sqlite3_file* its, int first, int count, int flags_) {
      if (first == 0 && flags_ == (SQLITE_SHM_UNLOCK | SQLITE_SHM_EXCLUSIVE)) seen.emplace_back("wrote");
      return of(its).system->xShmLock(its, first, count, flags_);
    };
  }
  own->xClose = [](sqlite3_file* its) {
    const std::unique_ptr<SeenFile> ended(&of(its));
    return ended->system->xClose(its);
  };
  file->pMethods = own;
  return SQLITE_OK;
}

const char* seenFiles() {
  static sqlite3_vfs files = [] {
    sqlite3_vfs own = *sqlite3_vfs_find(nullptr);
    own.zName = "seen", own.xOpen = openSeen;
    own.xAccess = [](sqlite3_vfs*, const char* name, int what, int* isThere) {
      if (std::string_view(name).ends_with("-wal")) seen.emplace_back("looks for a log");
      sqlite3_vfs* const system = sqlite3_vfs_find(nullptr);
      return system->xAccess(system, name, what, isThere);
    };
    return own;
  }();
  sqlite3_vfs_register(&files, 0);
  seen = {};
  return files.zName;
}

// Runs in a process where SQLite has not begun, so that its parts can be exchanged. What it returns is its exit code.
int inNewProcess(const std::function<int()>& work) {
  const pid_t child = ::fork();
  if (child == 0) sqlite3_shutdown(), ::_exit(work());
  int status = 0;
  ::waitpid(child, &status, 0);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

// The locks that all connections share, as atfork.cpp takes them.
constexpr std::array kShared = {SQLITE_MUTEX_STATIC_OPEN, SQLITE_MUTEX_STATIC_VFS1, SQLITE_MUTEX_STATIC_VFS2,
                                SQLITE_MUTEX_STATIC_VFS3, SQLITE_MUTEX_STATIC_PRNG, SQLITE_MUTEX_STATIC_MAIN,
                                SQLITE_MUTEX_STATIC_LRU,  SQLITE_MUTEX_STATIC_PMEM, SQLITE_MUTEX_STATIC_MEM};

struct Lock {
  int kind;
  std::recursive_mutex mutex = {};
};
std::vector<int> held;                // of one thread
std::set<std::pair<int, int>> taken;  // one while it has another
sqlite3_mutex* allocate(int kind) {
  static std::array<Lock*, 16> shared{};
  if (kind <= SQLITE_MUTEX_RECURSIVE) return reinterpret_cast<sqlite3_mutex*>(new Lock{kind});
  Lock*& known = shared[static_cast<std::size_t>(kind)];
  if (!known) known = new Lock{kind};
  return reinterpret_cast<sqlite3_mutex*>(known);
}
void enter(sqlite3_mutex* its) {
  auto& lock = *reinterpret_cast<Lock*>(its);
  lock.mutex.lock();
  if (lock.kind <= SQLITE_MUTEX_RECURSIVE) return;
  for (const int other : held)
    if (other != lock.kind) taken.emplace(other, lock.kind);
  held.push_back(lock.kind);
}
void leave(sqlite3_mutex* its) {
  auto& lock = *reinterpret_cast<Lock*>(its);
  if (lock.kind > SQLITE_MUTEX_RECURSIVE) held.erase(std::ranges::find(held, lock.kind));
  lock.mutex.unlock();
}

TEST_F(InsideSqlite, TakesTheLocksThatAllShareInOneOrder) {
  const int strangers = inNewProcess([&] {
    sqlite3_mutex_methods own{};
    own.xMutexInit = own.xMutexEnd = [] { return SQLITE_OK; };
    own.xMutexAlloc = allocate, own.xMutexEnter = enter, own.xMutexLeave = leave;
    own.xMutexFree = [](sqlite3_mutex* its) { delete reinterpret_cast<Lock*>(its); };
    own.xMutexTry = [](sqlite3_mutex* its) { return enter(its), SQLITE_OK; };
    if (sqlite3_config(SQLITE_CONFIG_MUTEX, &own) != SQLITE_OK) return 100;
    for (const char* const journal : {"PRAGMA journal_mode = WAL", "PRAGMA journal_mode = DELETE"}) {
      const Connection one = open(), other = open();
      run(one, journal);
      run(one,
          "CREATE TABLE IF NOT EXISTS t (x); INSERT INTO t VALUES (randomblob(100000)); SELECT * FROM t ORDER BY x;"
          "CREATE TEMP TABLE u AS SELECT * FROM t; PRAGMA cache_size = 5; PRAGMA wal_checkpoint; VACUUM");
      run(other, "SELECT count(*) FROM t; ATTACH ':memory:' AS m; CREATE TABLE m.t AS SELECT * FROM t");
      sqlite3_soft_heap_limit64(1 << 20), sqlite3_release_memory(1 << 20), sqlite3_vfs_find("unix");
    }
    if (taken.empty()) return 101;
    return static_cast<int>(std::ranges::count_if(taken, [](const auto& pair) {
      const auto first = std::ranges::find(kShared, pair.first),
                 second = std::ranges::find(kShared, pair.second);
      return first == kShared.end() || second == kShared.end() || first > second;
    }));
  });
  EXPECT_EQ(strangers, 0);
}

TEST_F(InsideSqlite, CountsTransactionsAndPagesInTheIndexOfTheLog) {
  const Connection one = open();
  run(one, "PRAGMA journal_mode = WAL; CREATE TABLE t (x)");
  const auto index = [&] {
    std::array<std::uint32_t, 5> words{};  // version, unused, transactions, format, pages
    std::ifstream(name_ + "-shm", std::ios::binary).read(reinterpret_cast<char*>(words.data()), sizeof words);
    return words;
  };
  const auto before = index();
  run(one, "INSERT INTO t VALUES (1)");
  run(one, "SELECT * FROM t");
  run(one, "INSERT INTO t VALUES (2)");
  EXPECT_EQ(index()[2], before[2] + 2);
  EXPECT_EQ(index()[4], before[4] + 2);
}

TEST_F(InsideSqlite, CountsWritesAndNamesTheJournalInTheHead) {
  const Connection one = open();
  run(one, "CREATE TABLE t (x)");
  const unsigned char writes = byteOfHead(27);
  run(one, "INSERT INTO t VALUES (1)");
  EXPECT_EQ(byteOfHead(27), writes + 1);
  EXPECT_EQ(std::pair(byteOfHead(18), byteOfHead(19)),
            std::pair(static_cast<unsigned char>(1), static_cast<unsigned char>(1)));
  run(one, "PRAGMA journal_mode = WAL");
  EXPECT_EQ(std::pair(byteOfHead(18), byteOfHead(19)),
            std::pair(static_cast<unsigned char>(2), static_cast<unsigned char>(2)));
}

TEST_F(InsideSqlite, LooksForWritesOfOthersAndALogWhenItHasBegunToRead) {
  const Connection one = open(seenFiles());
  run(one, "CREATE TABLE t (x)");
  seen = {};
  run(one, "SELECT * FROM t");
  EXPECT_EQ(seen, (std::vector<std::string>{"reads", "compares the count of writes", "looks for a log"}));
}

TEST_F(InsideSqlite, LeavesTheWritersLockOfALogBehindEachTransactionAlsoOneThatIsUndone) {
  const Connection one = open(seenFiles());
  run(one, "PRAGMA journal_mode = WAL; CREATE TABLE t (x)");
  for (const char* const end : {"COMMIT", "ROLLBACK"}) {
    run(one, "BEGIN IMMEDIATE; INSERT INTO t VALUES (1)");
    seen.clear();
    run(one, end);
    EXPECT_EQ(std::ranges::count(seen, "wrote"), 1) << end;
  }
}

// That tells a commit, which waits for readers, from a transaction that wants room for its changes.
TEST_F(InsideSqlite, EndsTheTransactionBeforeItAsksForTheFileToCommit) {
  const Connection one = open(seenFiles());
  committer = one.get();
  run(one, "CREATE TABLE t (x); PRAGMA cache_size = 5; PRAGMA cache_spill = 5; BEGIN");
  seen.clear();
  run(one, "INSERT INTO t VALUES (zeroblob(100000))");
  EXPECT_TRUE(std::ranges::count(seen, "spills") > 0 && std::ranges::count(seen, "commits") == 0);
  run(one, "COMMIT; CREATE TABLE u (x); BEGIN; INSERT INTO u VALUES (1)");
  seen.clear();
  run(one, "COMMIT");
  EXPECT_TRUE(std::ranges::count(seen, "spills") == 0 && std::ranges::count(seen, "commits") > 0);
  committer = nullptr;  // it ends here, and other tests see files, too
}

TEST_F(InsideSqlite, KeepsStatementsOfRTreesThatNameTheDatabaseInQuotes) {
  const Connection one = open();
  ASSERT_EQ(
      run(one, "CREATE VIRTUAL TABLE boxes USING rtree(id, x0, x1); INSERT INTO boxes VALUES (1, 2, 3)"),
      SQLITE_OK);
  int count = 0;
  for (sqlite3_stmt* each = nullptr; (each = sqlite3_next_stmt(one.get(), each)); ++count)
    EXPECT_TRUE(std::strstr(sqlite3_sql(each), "'main'.")) << sqlite3_sql(each);
  EXPECT_GT(count, 0);
}

}  // namespace
