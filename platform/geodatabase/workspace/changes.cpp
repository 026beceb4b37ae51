#include "platform/geodatabase/workspace/changes.h"

#include <mutex>
#include <set>

#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

struct ChangedTables::Run {
  std::shared_ptr<Run> outer;
  Changes::Tables changed;
  std::set<String, LessNoCase> own;  // places
};

namespace {

const OfCaller<ChangedTables::Run> runOfThread;

// Of all that is noted: threads share runs and transactions, and a table is noted once in thousands of rows.
std::mutex& noting() {
  static std::mutex mutex;
  return mutex;
}

// Who makes "roads" in a folder writes to "roads.shp".
String placeOf(WorkspaceObject& workspace, const std::wstring& name) {
  const bool isInFolder = !workspace.store().isDatabase();
  return workspace.store().identity() + L'/' + (isInFolder ? name.substr(0, name.rfind(L'.')) : name);
}

}  // namespace

ChangedTables::ChangedTables()
    : run_(std::make_shared<Run>(Run{runOfThread.shared(), {}, {}})), scope_(runOfThread, run_) {}

std::vector<std::wstring> ChangedTables::names() const {
  const std::lock_guard lock(noting());
  std::vector<std::wstring> names;
  for (const auto& [place, name] : run_->changed)
    if (!run_->own.contains(place)) names.push_back(name);
  return names;
}

Changes::Changes(std::shared_ptr<Changes> outer) : outer_(std::move(outer)), run_(runOfThread.shared()) {}

void Changes::end(bool keep) {
  const std::lock_guard lock(noting());
  end_ = keep ? End::kept : End::undone;
  if (keep) note(run_, outer_, tables_);
}

// For a run around which a transaction was begun before it, nothing but the run's own matters.
void Changes::note(const std::shared_ptr<ChangedTables::Run>& run, std::shared_ptr<Changes> around,
                   const Tables& tables) {
  while (around && around->end_ == End::kept) around = around->outer_;
  if (around && around->end_ == End::undone) return;
  for (auto each = run; each && !(around && each == around->run_); each = each->outer)
    each->changed.insert(tables.begin(), tables.end());
  if (around) around->tables_.insert(tables.begin(), tables.end());
}

void Changes::noteOwn(WorkspaceObject& workspace, const std::wstring& name) {
  if (!runOfThread.get()) return;
  const String place = placeOf(workspace, name);
  const std::lock_guard lock(noting());
  for (auto run = runOfThread.shared(); run; run = run->outer) run->own.insert(place);
}

void OpenChanges::begin(Thread thread, int depth) {
  end(thread, depth);  // that the store has lost since, as a child process does with those of its parent
  auto changes = std::make_shared<Changes>(innermost(thread));
  const std::lock_guard lock(mutex_);
  levels_[thread].push_back({depth, std::move(changes)});
}

std::vector<std::shared_ptr<Changes>> OpenChanges::end(Thread thread, int depth) {
  const std::lock_guard lock(mutex_);
  std::vector<std::shared_ptr<Changes>> ended;
  const auto own = levels_.find(thread);
  if (own == levels_.end()) return ended;
  for (; !own->second.empty() && own->second.back().depth >= depth; own->second.pop_back())
    ended.push_back(own->second.back().changes);
  if (own->second.empty()) levels_.erase(own);
  return ended;
}

std::shared_ptr<Changes> OpenChanges::innermost(Thread thread) {
  const std::lock_guard lock(mutex_);
  const auto own = levels_.find(thread);
  return own == levels_.end() ? nullptr : own->second.back().changes;
}

void UnkeptRows::add(WorkspaceObject& workspace) {
  if (!place_) place_ = {runOfThread.shared(), workspace.openChanges()};
}

// What waits aside is the run's own matter.
void UnkeptRows::kept(WorkspaceObject& workspace, const std::wstring& name) {
  const auto place = std::exchange(place_, std::nullopt);
  if (!place || !place->run || Replacement::isAside(name)) return;
  const String at = placeOf(workspace, name);
  const std::lock_guard lock(noting());
  Changes::note(place->run, place->transaction, {{at, name}});
}

void noteChange(WorkspaceObject& workspace, const std::wstring& name) {
  UnkeptRows change;
  change.add(workspace);
  change.kept(workspace, name);
}
void noteChange(TableObject& table) { noteChange(table.workspace(), table.info()->name); }

}  // namespace qiro
