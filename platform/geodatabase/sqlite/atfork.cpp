// A process that is forked has the locks that other threads hold within SQLite, and nobody there gives them back: it would
// wait for ever when it next uses SQLite. So a fork waits for them, which takes a moment. It is not enough that no tool
// runs then: threads use SQLite also when they end, as PROJ closes its database.
#include <sqlite3.h>

#include <ranges>

#include "platform/os/forks.h"

namespace qiro::store {
namespace {

// Those that all connections share, in the order in which SQLite takes one while it has another.
constexpr int kShared[] = {SQLITE_MUTEX_STATIC_OPEN, SQLITE_MUTEX_STATIC_VFS1, SQLITE_MUTEX_STATIC_VFS2,
                           SQLITE_MUTEX_STATIC_VFS3, SQLITE_MUTEX_STATIC_PRNG, SQLITE_MUTEX_STATIC_MAIN,
                           SQLITE_MUTEX_STATIC_LRU,  SQLITE_MUTEX_STATIC_PMEM, SQLITE_MUTEX_STATIC_MEM};

void hold(bool /*hasTurn*/) {
  for (const int lock : kShared) sqlite3_mutex_enter(sqlite3_mutex_alloc(lock));
}
void letGo() {
  for (const int lock : kShared | std::views::reverse) sqlite3_mutex_leave(sqlite3_mutex_alloc(lock));
}

[[maybe_unused]] const bool isPrepared =
    atFork(AtFork::sqlite, {.before = hold, .inParent = letGo, .inChild = letGo});

}  // namespace
}  // namespace qiro::store
