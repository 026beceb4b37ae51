/*
 * Runs one background thread that calls look() on the registered objects, after a pause of 50 ms
 * in each round, and then the tasks that are due. The thread is started by begin() or later() when
 * none runs, and ends when neither objects nor tasks are left. One mutex guards the shared state
 * but is free during look() and tasks. What runs meanwhile stands in `inHand`, so that end() and a
 * fork can wait for it.
 */
#include "platform/geodatabase/sqlite/watch.h"

#include <signal.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <system_error>
#include <thread>

#include "platform/os/forks.h"

namespace qiro::store {
namespace {

constexpr std::chrono::milliseconds kBetweenLooks{50};
constexpr std::chrono::seconds kCalm{1};

using Clock = std::chrono::steady_clock;

struct All {
  std::mutex mutex;
  std::condition_variable hasLooked;
  std::map<Watched*, unsigned>
      watched;  // how often each has begun: it may need more by the time it says that it does not
  struct Task {
    Clock::time_point due;
    std::function<void()> steps;
  };
  std::map<std::wstring, Task> later;
  const void* inHand = nullptr;
  bool isRunning = false;
};
All*& all() {
  static All* all = new All;  // stays: the thread may be the last of the process
  return all;
}

// Without the lock, which others may need to come to their end.
bool work(All& known, std::unique_lock<std::mutex>& lock, const void* what,
          const std::function<bool()>& steps) {
  known.inHand = what;
  lock.unlock();
  const bool isNeeded = steps();
  lock.lock();
  known.inHand = nullptr;
  known.hasLooked.notify_all();
  return isNeeded;
}

void doTasks(All& known, std::unique_lock<std::mutex>& lock) {
  const auto isDue = [](const auto& each) { return each.second.due < Clock::now(); };
  for (auto due = known.later.end(); (due = std::ranges::find_if(known.later, isDue)) != known.later.end();) {
    const auto steps = std::move(due->second.steps);
    // Gone from the map before it runs, so that a task can ask for another under the same key.
    known.later.erase(due);
    work(known, lock, &steps, [&] { return steps(), false; });
  }
}

void lookAfterAll(All& known) {
  std::unique_lock lock(known.mutex);
  while (!known.watched.empty() || !known.later.empty()) {
    lock.unlock();
    std::this_thread::sleep_for(kBetweenLooks);
    lock.lock();
    for (auto next = known.watched.begin(); next != known.watched.end();) {
      const auto [each, begun] = *next;
      const bool isNeeded = work(known, lock, each, [watched = each] { return watched->look(); });
      const auto now = known.watched.find(each);
      // If begin() came while look() ran, the count went from 1 to 2, say, and the object stays
      // although look() returned false.
      if (!isNeeded && now != known.watched.end() && now->second == begun) known.watched.erase(now);
      // The map may have changed while the lock was free, so the round goes on by key, not by an
      // old iterator.
      next = known.watched.upper_bound(each);
    }
    doTasks(known, lock);
  }
  // Set under the lock that covered the test for emptiness: whoever registers next sees that a new
  // thread is needed.
  known.isRunning = false;
}

// Signals are for the threads of the program.
void startThread(All& known) {
  sigset_t none, before;
  ::sigfillset(&none);
  ::pthread_sigmask(SIG_SETMASK, &none, &before);
  try {
    // The caller holds the lock until its entry is in the map. Otherwise the thread could find
    // nothing to do and end.
    std::thread(lookAfterAll, std::ref(known)).detach();
    known.isRunning = true;
  } catch (const std::system_error&) {
    // The user may start no more threads.
  }
  ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

void waitAtFork(bool /*hasTurn*/) {
  std::unique_lock lock(all()->mutex);
  all()->hasLooked.wait(lock, [] { return !all()->inHand; });
  // Keeps the mutex locked across the fork, until goOnAsParent unlocks it.
  lock.release();
}
void goOnAsParent() { all()->mutex.unlock(); }
// The thread does not exist in the child, and the copied mutex is locked there, so the child
// begins with an empty state.
void beginAsChild() { all() = new All; }

[[maybe_unused]] const bool isPrepared =
    atFork(AtFork::watch, {.before = waitAtFork, .inParent = goOnAsParent, .inChild = beginAsChild});

}  // namespace

bool Watch::begin(Watched& watched) {
  All& known = *all();
  const std::lock_guard lock(known.mutex);
  if (!known.isRunning) startThread(known);
  if (known.isRunning) ++known.watched[&watched];
  return known.isRunning;
}

bool Watch::later(const std::wstring& key, std::function<void()> task) {
  All& known = *all();
  const std::lock_guard lock(known.mutex);
  if (!known.isRunning) startThread(known);
  // The same key replaces the task and starts the second anew: after calls at 0 and 0.6 s only the
  // later task runs, past 1.6 s.
  if (known.isRunning) known.later[key] = {Clock::now() + kCalm, std::move(task)};
  return known.isRunning;
}

void Watch::end(Watched& watched) {
  All& known = *all();
  std::unique_lock lock(known.mutex);
  known.watched.erase(&watched);
  // Waits out a look() under way, so that the owner can destroy the object afterwards. Called from
  // that object's own look(), it would wait forever.
  known.hasLooked.wait(lock, [&] { return known.inHand != &watched; });
}

}  // namespace qiro::store
