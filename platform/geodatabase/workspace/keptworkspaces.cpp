#include "platform/geodatabase/keptworkspaces.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/forks.h"

namespace qiro {
namespace {

thread_local KeptWorkspaces* innermost = nullptr;

// Those of all scripts, and what guards their lists. Workspaces are released outside of it.
struct Scripts {
  std::mutex mutex;
  std::vector<RecentWorkspaces*> all;
};
Scripts& scripts() {
  static auto& scripts = *new Scripts;  // outlives objects that are released at the very end
  return scripts;
}

// A child must not go on with its parent's connections.
[[maybe_unused]] const bool isPrepared =
    atFork(AtFork::keptWorkspaces, {.before = [](bool) { RecentWorkspaces::release(); }});

store::WorkspaceStore* storeOf(IWorkspace* workspace) {
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  return own ? &own->store() : nullptr;
}
bool isOfOtherThread(const ComPtr<IWorkspace>& workspace) {
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace.get());
  return own && own->isOfOtherThread();
}

}  // namespace

KeptWorkspaces::KeptWorkspaces(RecentWorkspaces* recent)
    : state_(std::in_place, recent != nullptr),
      outer_(innermost),
      isCall_(recent),
      recent_(recent || !outer_ ? recent : outer_->recent_) {
  if (recent) recent->dropMoved();
  innermost = this;
}
KeptWorkspaces::~KeptWorkspaces() {
  innermost = outer_;
  state_.reset();
  if (recent_) recent_->keep(workspaces_);
  // A program that is no script may have them open for as long as it runs.
  if (!recent_ && !outer_)
    for (const auto& workspace : workspaces_)
      if (store::WorkspaceStore* const store = storeOf(workspace.get())) store->rest();
}

void KeptWorkspaces::keep(const ComPtr<IWorkspace>& workspace) {
  if (!innermost) return;
  auto& kept = innermost->workspaces_;
  if (std::ranges::find(kept, workspace) == kept.end()) kept.push_back(workspace);
}

ComPtr<IWorkspace> KeptWorkspaces::find(std::wstring_view path, REFCLSID factory) {
  if (!innermost || path.empty()) return nullptr;
  const auto isIt = [&](const ComPtr<IWorkspace>& workspace) {
    store::WorkspaceStore* const store = storeOf(workspace.get());
    return store && store->factory() == factory && store->path() == path;
  };
  const auto findIn = [&](const KeptWorkspaces& scope) -> ComPtr<IWorkspace> {
    const auto found = std::ranges::find_if(scope.workspaces_, isIt);
    return found != scope.workspaces_.end() && storeOf(found->get())->isInPlace() ? *found : nullptr;
  };
  if (auto known = findIn(*innermost)) return known;
  // The tool that a script calls finds what the call has opened to read its arguments.
  const KeptWorkspaces* const outer = innermost->outer_;
  return outer && outer->isCall_ ? findIn(*outer) : nullptr;
}

void KeptWorkspaces::release() {
  for (KeptWorkspaces* each = innermost; each; each = each->outer_) std::exchange(each->workspaces_, {});
  RecentWorkspaces::release();
}

void KeptWorkspaces::rest() { RecentWorkspaces::rest(); }

RecentWorkspaces::RecentWorkspaces() {
  const std::lock_guard lock(scripts().mutex);
  scripts().all.push_back(this);
}
RecentWorkspaces::~RecentWorkspaces() {
  const std::lock_guard lock(scripts().mutex);
  std::erase(scripts().all, this);
}

void RecentWorkspaces::release() {
  std::vector<std::vector<ComPtr<IWorkspace>>> released;  // once the lock is gone
  const std::lock_guard lock(scripts().mutex);
  for (RecentWorkspaces* const script : scripts().all)
    released.push_back(std::exchange(script->workspaces_, {}));
}

// One that is still in use rests when that ends. Other threads see to theirs: one of them may wait for this thread there.
void RecentWorkspaces::rest() {
  std::vector<ComPtr<IWorkspace>> kept;
  {
    const std::lock_guard lock(scripts().mutex);
    for (const RecentWorkspaces* const script : scripts().all)
      kept.insert(kept.end(), script->workspaces_.begin(), script->workspaces_.end());
  }
  std::erase_if(kept, isOfOtherThread);
  for (const auto& workspace : kept) storeOf(workspace.get())->rest();
}

void RecentWorkspaces::dropMoved() {
  std::vector<ComPtr<IWorkspace>> moved;
  const std::lock_guard lock(scripts().mutex);
  const auto isMoved = [](const auto& workspace) { return !storeOf(workspace.get())->isInPlace(); };
  std::ranges::copy_if(workspaces_, std::back_inserter(moved), isMoved);
  std::erase_if(workspaces_, isMoved);
}

void RecentWorkspaces::keep(const std::vector<ComPtr<IWorkspace>>& opened) {
  constexpr std::size_t kMost = 3;
  std::vector<ComPtr<IWorkspace>> resting, old;
  for (const auto& workspace : opened) {
    store::WorkspaceStore* const store = storeOf(workspace.get());
    if (store && store->rest()) resting.push_back(workspace);
  }
  const std::lock_guard lock(scripts().mutex);
  for (const auto& workspace : resting) {
    std::erase(workspaces_, workspace);
    workspaces_.insert(workspaces_.begin(), workspace);
  }
  while (workspaces_.size() > kMost) {
    old.push_back(std::move(workspaces_.back()));
    workspaces_.pop_back();
  }
}

}  // namespace qiro
