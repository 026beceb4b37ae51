#include "framework/tools/runsalong.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <list>
#include <mutex>
#include <thread>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/valueparts.h"
#include "platform/os/forks.h"
#include "platform/text/told.h"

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

ComPtr<IGPTool> toolToRunAlong(const ComPtr<IGPTool>& tool) {
  auto* const copied = dynamic_cast<RunsAlong*>(tool.get());
  return copied ? copied->copyToRunAlong() : tool;
}

void takeOwnValues(IArray* parameters) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    const auto value = told(parameter, &IGPParameter::get_Value);
    // The tool may be asked to change them.
    const bool hasRows = std::ranges::any_of(
        membersOf(value.get()), [](const ValuePart& part) { return !!query<IGPRecordSet>(part.value); });
    if (value && !hasRows) check(query<IGPParameterEdit>(parameter)->putref_Value(copyOrSame(value).get()));
  }
}

}  // namespace qiro
