// A process that is forked has the locks that other threads hold within SQLite, and nobody there gives them back: it would
// wait for ever when it next uses SQLite. So a fork waits for them, which takes a moment. It is not enough that no tool
// runs then: threads use SQLite also when they end, as PROJ closes its database.
#include <pthread.h>
#include <sqlite3.h>

#include <ranges>

namespace qiro::store {
namespace {

// Those that all connections share, in the order in which SQLite takes one while it has another.
constexpr int kShared[] = {SQLITE_MUTEX_STATIC_OPEN, SQLITE_MUTEX_STATIC_VFS1, SQLITE_MUTEX_STATIC_VFS2,
                           SQLITE_MUTEX_STATIC_VFS3, SQLITE_MUTEX_STATIC_PRNG, SQLITE_MUTEX_STATIC_MAIN,
                           SQLITE_MUTEX_STATIC_LRU,  SQLITE_MUTEX_STATIC_PMEM, SQLITE_MUTEX_STATIC_MEM};

void hold() {
  for (const int lock : kShared) sqlite3_mutex_enter(sqlite3_mutex_alloc(lock));
}
void letGo() {
  for (const int lock : kShared | std::views::reverse) sqlite3_mutex_leave(sqlite3_mutex_alloc(lock));
}

// What is prepared first, as here when the library is loaded, comes last before a fork and first behind it: what others
// do then may use SQLite.
[[maybe_unused]] const int isPrepared = ::pthread_atfork(hold, letGo, letGo);

}  // namespace
}  // namespace qiro::store
