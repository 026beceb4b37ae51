#include "framework/scripting/scriptturn.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <new>

#include "platform/carto/layerwords.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/sqlite/watch.h"
#include "platform/os/forks.h"
#include "platform/os/workingthread.h"

namespace qiro {
namespace {

// One call may lead to another on the same thread.
struct Turns {
  std::recursive_timed_mutex mutex;
  const ThreadNumber first = ownThread();
  ThreadNumber last = 0;                         // on which the script has ended
  const wchar_t* whyNone = nullptr;              // there are turns in this process
  std::atomic<std::uint64_t> begun = 0;          // turns that are no steps of others
  std::atomic<std::uint64_t> awaitedInVain = 0;  // the one that was running when a fork gave up
};
std::atomic<bool> hasTurns = false;  // in processes that run scripts
Turns& turns() {
  static auto& all = *new Turns;
  hasTurns = true;
  return all;
}

thread_local GpScriptBase::OfThread own;
thread_local int depth = 0;

// Null where no host serves this process, and once the script has ended: what it used is taken apart then.
PipeChannel* channelToHost() {
  if (turns().whyNone || turns().last != 0) return nullptr;
  const auto script = GpScriptBase::GetGpScriptBase();
  return script ? script->GetOperationsChannel() : nullptr;
}

// A fork has a turn as calls have: the child inherits no lock that a tool holds, and nothing half done. It has what its
// parent has then. What a host has for the parent, it copies while the parent waits.
struct Fork {
  std::optional<Turn> turn;
  std::chrono::steady_clock::time_point until;  // when it no longer waits for its turn; none before it waits
  std::chrono::milliseconds longest{0};         // that others may hold it again when the process is forked
  bool beginsProgram = false;
  // A pipe that the child closes when the host has copied all. None where the host serves no forks.
  int begun[2] = {-1, -1};
  void close(int end) {
    if (begun[end] >= 0) ::close(std::exchange(begun[end], -1));
  }
};
thread_local Fork fork;

constexpr wchar_t kForkedBesideTool[] =
    L"This process was forked while another thread ran a tool, and has no geoprocessor. Fork it before that, or start "
    L"it by 'spawn'.";
constexpr wchar_t kBeginsProgram[] =
    L"What a process does before another program begins in its place has no geoprocessor.";
constexpr wchar_t kNotServed[] = L"The host of this script serves no processes that are forked from it.";

constexpr std::chrono::seconds kLongest{30};  // as writers wait for each other

// False when somebody else has it for longer. A second fork does not wait for the same tool.
bool takeTurnForFork(std::chrono::milliseconds longest) {
  Turns& all = turns();
  if (fork.turn || fork.beginsProgram) return true;
  const bool isVain = all.awaitedInVain == all.begun;
  if (!(isVain ? all.mutex.try_lock() : all.mutex.try_lock_for(longest))) return isVain;
  fork.turn.emplace();
  all.mutex.unlock();
  return true;
}

bool prepareFork() {
  if (!hasTurns) return true;
  if (!takeTurnForFork(fork.longest) && fork.longest.count() > 0)
    turns().awaitedInVain = turns().begun.load();
  PipeChannel* const host = fork.turn ? channelToHost() : nullptr;
  if (host && host->keepRows() && ::pipe2(fork.begun, O_CLOEXEC) != 0) fork.begun[0] = fork.begun[1] = -1;
  return fork.turn.has_value();
}

void endFork() {
  fork.turn.reset();
  fork.until = {}, fork.longest = {}, fork.beginsProgram = false;
}

void goOnAsParent() {
  char nothing = 0;
  fork.close(1);
  while (fork.begun[0] >= 0 && ::read(fork.begun[0], &nothing, 1) < 0 && errno == EINTR) {
  }
  fork.close(0);
  endFork();
}

void beginAsChild() {
  if (!hasTurns) return;
  Turns& all = turns();
  new (&all.mutex) std::recursive_timed_mutex;
  for (int held = 0; held < depth; ++held) all.mutex.lock();
  PipeChannel* const host = fork.turn ? channelToHost() : nullptr;
  if (!fork.turn)
    all.whyNone = fork.beginsProgram ? kBeginsProgram : kForkedBesideTool;
  else if (host && (fork.begun[0] < 0 || !host->keepRows()))
    all.whyNone = kNotServed;
  fork.close(0), fork.close(1);
  endFork();
}

[[maybe_unused]] const bool isPrepared =
    atFork(AtFork::turn, {.takeTurn = prepareFork, .inParent = goOnAsParent, .inChild = beginAsChild});

}  // namespace

Turn::Turn() {
  turns().mutex.lock();
  if (depth++ > 0) return;
  ++turns().begun;
  if (ownThread() == turns().first || whyOver()) return;
  first_.emplace(turns().first);
  script_ = GpScriptBase::GetGpScriptBase();
  ComPtr<IGPEnvironmentManager> shared;
  script_->get_EnvironmentManager(shared.out());
  if (!own.settings) own.settings = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  own.settings->putref_Parent(shared.get());
  script_->Exchange(own);
}

Turn::~Turn() {
  if (script_) script_->Exchange(own);
  script_.reset();
  first_.reset();
  --depth;
  turns().mutex.unlock();
}

// Python's lock is free here, as in all calls, and not at the fork itself: so the long wait is here. The turn is let go
// again, since Python waits for other locks before it forks, and who has those may wait for a turn.
bool Turn::awaitForFork(bool beginsProgram) {
  constexpr std::chrono::milliseconds kMoment{100};
  const auto now = std::chrono::steady_clock::now();
  if (fork.until == std::chrono::steady_clock::time_point()) fork.until = now + kLongest;
  fork.beginsProgram = beginsProgram;
  if (takeTurnForFork(kMoment)) {
    fork.longest = kLongest;
  } else if (now < fork.until) {
    return false;
  } else {
    turns().awaitedInVain = turns().begun.load();
  }
  fork.turn.reset();
  return true;
}

namespace {
class Idle final : public store::Watched {
 public:
  void called() {
    lastCall_ = std::chrono::steady_clock::now().time_since_epoch().count();
    if (areLayersOpen() && !isWatched_.exchange(true)) isWatched_ = store::Watch::begin(*this);
  }
  bool look() noexcept override {
    constexpr std::chrono::steady_clock::duration kIdle = std::chrono::milliseconds(200);
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    if (now.count() - lastCall_ < kIdle.count() || !turns().mutex.try_lock()) return true;
    {
      const WorkFor script(turns().first);
      const KeptError quiet;
      answer([] { letGoOfLayers(); });
    }
    isWatched_ = false;
    turns().mutex.unlock();
    return false;
  }

 private:
  std::atomic<std::chrono::steady_clock::rep> lastCall_ = 0;
  std::atomic<bool> isWatched_ = false;
};
}  // namespace

Turn::RestBehind::~RestBehind() {
  static auto& idle = *new Idle;
  idle.called();
}

void Turn::last() { turns().last = ownThread(); }
bool Turn::hasNone() { return turns().whyNone; }
const wchar_t* Turn::whyOver() {
  const bool hasEnded = turns().last != 0 && turns().last != ownThread();
  return hasEnded ? L"The script has ended." : turns().whyNone;
}

}  // namespace qiro
