#include "framework/tools/runsalong.h"

#include <unistd.h>

#include <atomic>
#include <list>
#include <mutex>
#include <thread>

#include "platform/os/forks.h"

namespace qiro {
namespace {

struct Run {
  ComPtr<ITrackCancel> cancel;
  std::thread thread;
  std::atomic<bool> hasEnded = false;
  unsigned forks = forksSoFar();
};

std::mutex mutex;
std::list<Run>& runs = *new std::list<Run>;  // never destroyed: a forked process has not got their threads

// A run may start others as it ends.
void endAll() {
  for (std::thread left;; left.join()) {
    const std::lock_guard lock(mutex);
    for (Run& run : runs) {
      if (run.forks != forksSoFar()) continue;
      run.cancel->Cancel();
      if (!left.joinable()) left.swap(run.thread);
    }
    if (!left.joinable()) return;
  }
}

// What belongs to the main thread ends before all that is shared, which the runs go on using and making.
struct EndOfProgram {
  bool isMainThread = ::getpid() == ::gettid();
  ~EndOfProgram() {
    if (isMainThread) endAll();
  }
};
thread_local EndOfProgram endOfProgram;
const bool isAwaited = endOfProgram.isMainThread;  // makes the one of the thread that loads the library

}  // namespace

void runAlong(const ComPtr<ITrackCancel>& cancel, std::function<void()> work) {
  const std::lock_guard lock(mutex);
  std::erase_if(runs, [](Run& run) {
    if (!run.hasEnded || run.forks != forksSoFar() || !run.thread.joinable()) return false;
    return run.thread.join(), true;
  });
  Run& run = runs.emplace_back();
  run.cancel = cancel;
  run.thread = std::thread([&run, work = std::move(work)]() mutable {
    work();
    work = nullptr;  // lets go of what it had
    run.hasEnded = true;
  });
}

}  // namespace qiro
