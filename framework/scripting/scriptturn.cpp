#include "framework/scripting/scriptturn.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <new>

#include "platform/com/createinstance.h"

namespace qiro {
namespace {

// One call may lead to another on the same thread.
struct Turns {
  std::recursive_timed_mutex mutex;
  const std::thread::id first = std::this_thread::get_id();
  std::thread::id last;                          // on which the script has ended
  const wchar_t* whyNone = nullptr;              // there are turns in this process
  std::atomic<std::uint64_t> begun = 0;          // turns that are no steps of others
  std::atomic<std::uint64_t> awaitedInVain = 0;  // the one that was running when a fork gave up
};
void prepareFork();
void goOnAsParent();
void beginAsChild();
Turns& turns() {
  static auto& all = []() -> Turns& {
    ::pthread_atfork(prepareFork, goOnAsParent, beginAsChild);
    return *new Turns;
  }();
  return all;
}

thread_local GpScriptBase::OfThread own;
thread_local int depth = 0;

PipeChannel* channelToHost() {
  const auto script = GpScriptBase::GetGpScriptBase();
  return script ? script->GetOperationsChannel() : nullptr;
}

// A fork has a turn as calls have: the child inherits no lock that a tool holds, and nothing half done. It has what its
// parent has then. What a host has for the parent, it copies while the parent waits.
struct Fork {
  std::optional<Turn> turn;
  std::chrono::seconds longest{0};  // that it waits for the turn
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
constexpr wchar_t kNotServed[] = L"The host of this script serves no processes that are forked from it.";

// A second fork does not wait for the same tool.
void takeTurnForFork() {
  Turns& all = turns();
  if (fork.turn || fork.beginsProgram) return;
  const bool isVain = all.awaitedInVain == all.begun;
  if (isVain ? all.mutex.try_lock() : all.mutex.try_lock_for(fork.longest)) {
    fork.turn.emplace();
    all.mutex.unlock();
  } else if (fork.longest.count() > 0) {
    all.awaitedInVain = all.begun.load();
  }
}

void prepareFork() {
  takeTurnForFork();
  PipeChannel* const host = fork.turn && !turns().whyNone ? channelToHost() : nullptr;
  if (host && host->keepRows() && ::pipe2(fork.begun, O_CLOEXEC) != 0) fork.begun[0] = fork.begun[1] = -1;
}

void goOnAsParent() {
  char nothing = 0;
  fork.close(1);
  while (fork.begun[0] >= 0 && ::read(fork.begun[0], &nothing, 1) < 0 && errno == EINTR) {
  }
  fork.close(0);
  fork.turn.reset();
  fork.longest = {}, fork.beginsProgram = false;
}

void beginAsChild() {
  Turns& all = turns();
  new (&all.mutex) std::recursive_timed_mutex;
  for (int held = 0; held < depth; ++held) all.mutex.lock();
  PipeChannel* const host = fork.turn && !all.whyNone ? channelToHost() : nullptr;
  if (!fork.turn)
    all.whyNone = kForkedBesideTool;
  else if (host && (fork.begun[0] < 0 || !host->keepRows()))
    all.whyNone = kNotServed;
  fork.close(0), fork.close(1);
  fork.turn.reset();
}

}  // namespace

Turn::Turn() {
  turns().mutex.lock();
  if (depth++ > 0) return;
  ++turns().begun;
  if (std::this_thread::get_id() == turns().first || whyOver()) return;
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
void Turn::awaitForFork(bool beginsProgram) {
  // What was prepared first is prepared last: all else that others do before a fork is within the turn.
  static const int isFirst = ::pthread_atfork(takeTurnForFork, nullptr, nullptr);
  static_cast<void>(isFirst);
  fork.longest = std::chrono::seconds(30);  // as writers wait for each other
  fork.beginsProgram = beginsProgram;
  takeTurnForFork();
  fork.turn.reset();
}

void Turn::last() { turns().last = std::this_thread::get_id(); }
bool Turn::hasNone() { return turns().whyNone; }
const wchar_t* Turn::whyOver() {
  const bool hasEnded = turns().last != std::thread::id() && turns().last != std::this_thread::get_id();
  return hasEnded ? L"The script has ended." : turns().whyNone;
}

}  // namespace qiro
