/*
 * Keeps for a connection the run in which its latest transaction began, and answers SQLite's
 * progress handler from that. noteTransaction writes the map and endWhenCancelled reads it, both
 * under one mutex, since connections are used from several threads.
 */
#include "platform/geodatabase/sqlite/cancelledwork.h"

#include <sqlite3.h>

#include <map>
#include <memory>
#include <mutex>

#include "platform/com/runningtracker.h"

namespace qiro::store {
namespace {

// In which runs the transactions have begun.
class RunsOfTransactions {
 public:
  void begin(sqlite3* connection) {
    const std::lock_guard lock(mutex_);
    // Runs that are over have left expired pointers; dropping them at each begin keeps the map
    // small.
    std::erase_if(runs_, [](const auto& each) { return each.second.expired(); });
    runs_[connection] = RunningTracker::ofThread();
  }
  bool isOfThisRun(sqlite3* connection) {
    const auto run = RunningTracker::ofThread();
    const std::lock_guard lock(mutex_);
    const auto begun = runs_.find(connection);
    // Without the test of run, a thread outside any run would match an expired entry, as both
    // pointers are null.
    return run && begun != runs_.end() && begun->second.lock() == run;
  }

 private:
  std::mutex mutex_;
  std::map<sqlite3*, std::weak_ptr<const void>> runs_;
};
RunsOfTransactions& transactions() {
  static auto& all = *new RunsOfTransactions;  // geodatabases may be closed at the very end
  return all;
}

}  // namespace

void noteTransaction(sqlite3* connection) { transactions().begin(connection); }

int endWhenCancelled(void* connection) {
  auto* const own = static_cast<sqlite3*>(connection);
  // Outside a transaction only the statement itself is undone. mustStop comes last, so it is not
  // asked where the writes of others would be lost.
  return (sqlite3_get_autocommit(own) || transactions().isOfThisRun(own)) && RunningTracker::mustStop();
}

}  // namespace qiro::store
