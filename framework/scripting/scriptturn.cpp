#include "framework/scripting/scriptturn.h"

#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <unistd.h>

#include <new>

#include "platform/com/createinstance.h"

namespace qiro {
namespace {

// One call may lead to another on the same thread. In a forked process nobody holds the lock, whoever did in its
// parent.
struct Turns {
  std::recursive_mutex mutex;
  const std::thread::id first = std::this_thread::get_id();
  std::thread::id last;  // on which the script has ended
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

PipeChannel* channelToHost() {
  const auto script = GpScriptBase::GetGpScriptBase();
  return script ? script->GetOperationsChannel() : nullptr;
}

// A child has what its parent has at the fork. What a host has for the parent, it copies when the child first speaks to
// it: that is at once, and the parent waits until then. While another thread has the host do something nobody can ask for
// more, and the child begins with its first call.
struct Fork {
  static constexpr int kLongest = 10000;  // milliseconds; a host may serve one process at a time
  bool isPrepared = false;                // and this thread holds the lock of the turns
  int begun[2] = {-1, -1};                // a pipe into which the child writes
};
thread_local Fork fork;

void prepareFork() {
  if (!turns().mutex.try_lock()) return;
  fork.isPrepared = true;
  PipeChannel* const host = channelToHost();
  if (!host) return;
  host->keepRows();
  if (::pipe2(fork.begun, O_CLOEXEC) != 0) fork.begun[0] = fork.begun[1] = -1;
}

void goOnAsParent() {
  if (!std::exchange(fork.isPrepared, false)) return;
  if (fork.begun[0] >= 0) {
    pollfd end{fork.begun[0], POLLIN, 0};
    ::close(fork.begun[1]);
    while (::poll(&end, 1, Fork::kLongest) < 0 && errno == EINTR) {
    }
    ::close(fork.begun[0]);
    fork.begun[0] = fork.begun[1] = -1;
  }
  turns().mutex.unlock();
}

void beginAsChild() {
  new (&turns().mutex) std::recursive_mutex;
  if (!std::exchange(fork.isPrepared, false) || fork.begun[0] < 0) return;
  channelToHost()->keepRows();
  static_cast<void>(!::write(fork.begun[1], "", 1));  // the parent may be gone
  ::close(fork.begun[0]), ::close(fork.begun[1]);
  fork.begun[0] = fork.begun[1] = -1;
}

thread_local GpScriptBase::OfThread own;
thread_local int depth = 0;

}  // namespace

Turn::Turn() {
  turns().mutex.lock();
  if (depth++ > 0 || std::this_thread::get_id() == turns().first || isOver()) return;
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

void Turn::last() { turns().last = std::this_thread::get_id(); }
bool Turn::isOver() {
  return turns().last != std::thread::id() && turns().last != std::this_thread::get_id();
}

}  // namespace qiro
