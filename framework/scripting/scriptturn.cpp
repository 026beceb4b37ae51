#include "framework/scripting/scriptturn.h"

#include <pthread.h>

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
void keepRows();
Turns& turns() {
  static auto& all = []() -> Turns& {
    ::pthread_atfork(keepRows, nullptr, [] { new (&turns().mutex) std::recursive_mutex; });
    return *new Turns;
  }();
  return all;
}

// Those that a host has of this script, before it is forked. While another thread has the host do something nobody can
// ask for more.
void keepRows() {
  const std::unique_lock turn(turns().mutex, std::try_to_lock);
  const auto script = turn ? GpScriptBase::GetGpScriptBase() : nullptr;
  if (script && script->GetOperationsChannel()) script->GetOperationsChannel()->keepRows();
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
