#include "platform/os/watch.h"

#include <signal.h>

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <system_error>
#include <thread>

#include "platform/os/forks.h"

namespace qiro {
namespace {

constexpr std::chrono::milliseconds kBetweenLooks{50};

struct All {
  std::mutex mutex = {};
  std::condition_variable hasLooked = {}, hasMore = {};
  // How often each has begun: it may need more by the time it says that it does not.
  std::map<Watched*, unsigned> watched = {};
  const Watched* inHand = nullptr;
  bool isRunning = false;
  const All* parents = nullptr;  // of the process that forked this one, whose threads may wait there
};
All*& all() {
  static All* all = new All;  // stays: the thread may be the last of the process
  return all;
}

// It sleeps where there is nothing to look after, and never ends: the sanitizers' locks that a thread has in its last moment
// would stay locked in a process that is forked then.
[[noreturn]] void lookAfterAll(All& known) {
  for (std::unique_lock lock(known.mutex);;) {
    known.hasMore.wait(lock, [&] { return !known.watched.empty(); });
    lock.unlock();
    std::this_thread::sleep_for(kBetweenLooks);
    lock.lock();
    for (auto next = known.watched.begin(); next != known.watched.end();) {
      const auto [each, begun] = *next;
      known.inHand = each;
      lock.unlock();
      const bool isNeeded = each->look();
      lock.lock();
      known.inHand = nullptr;
      known.hasLooked.notify_all();
      const auto now = known.watched.find(each);
      if (!isNeeded && now != known.watched.end() && now->second == begun) known.watched.erase(now);
      next = known.watched.upper_bound(each);
    }
  }
}

// Signals are for the threads of the program.
void startThread(All& known) {
  sigset_t none, before;
  ::sigfillset(&none);
  ::pthread_sigmask(SIG_SETMASK, &none, &before);
  try {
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
  lock.release();
}
void goOnAsParent() { all()->mutex.unlock(); }
void beginAsChild() { all() = new All{.parents = all()}; }

[[maybe_unused]] const bool isPrepared =
    atFork(AtFork::watch, {.before = waitAtFork, .inParent = goOnAsParent, .inChild = beginAsChild});

}  // namespace

bool Watch::begin(Watched& watched) {
  All& known = *all();
  const std::lock_guard lock(known.mutex);
  if (!known.isRunning) startThread(known);
  if (known.isRunning) ++known.watched[&watched], known.hasMore.notify_one();
  return known.isRunning;
}

void Watch::end(Watched& watched) {
  All& known = *all();
  std::unique_lock lock(known.mutex);
  known.watched.erase(&watched);
  known.hasLooked.wait(lock, [&] { return known.inHand != &watched; });
}

}  // namespace qiro
