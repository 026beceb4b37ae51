#include "framework/scripting/scriptturn.h"

#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <new>

#include "platform/carto/layerwords.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/os/forks.h"
#include "platform/os/watch.h"
#include "platform/os/withoutwaiting.h"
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
  std::mutex resting;                            // who has it has a turn for a moment only
};
std::atomic<bool> hasTurns = false;  // in processes that run scripts
Turns& turns() {
  static auto& all = *new Turns;
  hasTurns = true;
  return all;
}

thread_local GpScriptBase::OfThread own;
thread_local int depth = 0;

// Closes what layers have open when no call has come for a while. Behind each call it would cost: most scripts open the same
// data again at once.
class Rest final : public Watched {
 public:
  static Rest& ofScript() {
    static auto& rest = *new Rest;  // threads go on until the process is gone
    return rest;
  }

  void beginSoon() {
    lastCall_ = Clock::now();
    if (areLayersOpen()) Watch::begin(*this);
  }

 private:
  using Clock = std::chrono::steady_clock;

  bool look() noexcept override {
    constexpr Clock::duration kSoon = std::chrono::milliseconds(200);
    if (Clock::now() - lastCall_.load() < kSoon) return true;
    Turns& all = turns();
    const std::unique_lock resting(all.resting, std::try_to_lock);
    const std::unique_lock turn(all.mutex, std::try_to_lock);
    if (!resting || !turn) return true;              // a call has come
    if (all.last != 0 || all.whyNone) return false;  // what the script used is taken apart, or its parent's
    const WorkFor script(all.first);
    const WithoutWaiting hurry;
    const KeptError quiet;
    bool areClosed = false;
    answer([&] { areClosed = letGoOfLayers(), KeptWorkspaces::rest(); });
    lastCall_ = Clock::now();
    return !areClosed;
  }

  std::atomic<Clock::time_point> lastCall_ = Clock::time_point();
};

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

// A fork waits for who closes what is idle, as that takes no time.
bool takeMutex(Turns& all, std::chrono::milliseconds longest) {
  {
    const std::lock_guard noRest(all.resting);
    if (all.mutex.try_lock()) return true;
  }
  return all.mutex.try_lock_for(longest);
}

// False when somebody else has it for longer. A second fork does not wait for the same tool.
bool takeTurnForFork(std::chrono::milliseconds longest) {
  Turns& all = turns();
  if (fork.turn || fork.beginsProgram) return true;
  const bool isVain = all.awaitedInVain == all.begun;
  if (!takeMutex(all, isVain ? std::chrono::milliseconds(0) : longest)) return isVain;
  fork.turn.emplace(Turn::Of::fork);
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
  new (&all.resting) std::mutex;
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

Turn::Turn(Of what) : what_(what) {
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
  if (depth == 1 && what_ == Of::call) Rest::ofScript().beginSoon();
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

void Turn::last() { turns().last = ownThread(); }
bool Turn::hasNone() { return turns().whyNone; }
const wchar_t* Turn::whyOver() {
  const bool hasEnded = turns().last != 0 && turns().last != ownThread();
  return hasEnded ? L"The script has ended." : turns().whyNone;
}

}  // namespace qiro
