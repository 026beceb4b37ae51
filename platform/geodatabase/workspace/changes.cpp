/*
 * Notes which tables are changed while runs are under way. The runs of a thread form a chain from
 * the inner to the outer, and a change travels along it until it meets a run that owns the place
 * or an open transaction begun under that run. The transaction keeps the change in its own table
 * and passes it on in Changes::end if it is kept. One mutex guards what runs and transactions
 * note, and Changes::note expects its caller to hold it.
 */
#include "platform/geodatabase/workspace/changes.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <ctime>
#include <mutex>
#include <set>

#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"

namespace qiro {

struct ChangedTables::Run {
  std::shared_ptr<Run> outer;
  Changes::Tables known;
  // A multiset, because several OwnPlace objects may stand for the same place at once, and each
  // takes away only its own entry.
  std::multiset<String, LessNoCase> own;  // places (OwnPlace)
  std::int64_t begunAt;
};

namespace {

const OfCaller<ChangedTables::Run> runOfThread;

// Of all that is noted: threads share runs and transactions, and a table is noted once in thousands of rows.
std::mutex& noting() {
  static std::mutex mutex;
  return mutex;
}

std::int64_t nanoseconds(std::int64_t seconds, std::int64_t rest) { return seconds * 1'000'000'000 + rest; }

// By the clock that files go by, which is some milliseconds late.
std::int64_t now() {
  // A finer clock would run ahead of the file times: a folder made just after the run began could
  // seem older than the run.
  timespec time{};
  ::clock_gettime(CLOCK_REALTIME_COARSE, &time);
  return nanoseconds(time.tv_sec, time.tv_nsec);
}

// 0 where the disk does not know: then it counts as old.
std::int64_t madeAt(const std::wstring& path) {
  struct statx found {};
  // The call may succeed without a birth time, so the mask has to be asked as well.
  const bool isKnown = ::statx(AT_FDCWD, toSystemPath(path).c_str(), 0, STATX_BTIME, &found) == 0 &&
                       (found.stx_mask & STATX_BTIME) != 0;
  return isKnown ? nanoseconds(found.stx_btime.tv_sec, found.stx_btime.tv_nsec) : 0;
}

// Who makes "roads" in a folder writes to "roads.shp".
String placeOf(WorkspaceObject& workspace, std::wstring_view name) {
  // In a folder the ending is dropped, so that "roads" and "roads.shp" are one place. In a
  // database the name stays as it is.
  const store::WorkspaceStore& store = workspace.store();
  return store.identity() + L'/' + (store.isDatabase() ? std::wstring(name) : withoutTableEnding(name));
}

}  // namespace

// The run that was current becomes the outer one; it has to be read before scope_ puts the new run
// in its place.
ChangedTables::ChangedTables()
    : run_(std::make_shared<Run>(Run{runOfThread.shared(), {}, {}, now()})), scope_(runOfThread, run_) {}

bool ChangedTables::isOn() { return runOfThread.get(); }

// Says yes also of a table noted as new, which names() leaves out.
bool ChangedTables::isChanged(const Place& table) {
  const auto run = runOfThread.shared();
  auto* const workspace = run ? dynamic_cast<WorkspaceObject*>(table.workspace().get()) : nullptr;
  if (!workspace) return false;
  const String place = placeOf(*workspace, table.name().view());
  const std::lock_guard lock(noting());
  return run->known.contains(place);
}

std::vector<std::wstring> ChangedTables::names() const {
  const std::lock_guard lock(noting());
  std::vector<std::wstring> names;
  for (const auto& [place, name] : run_->known)
    if (!name.empty()) names.push_back(name);
  return names;
}

// New tables, with their empty names, are no objection wherever they lie. Without any change the
// answer is yes.
bool ChangedTables::areIn(const std::vector<Place>& places) const {
  std::set<String, LessNoCase> among;
  for (const Place& place : places)
    if (auto* const workspace = dynamic_cast<WorkspaceObject*>(place.workspace().get()))
      among.insert(placeOf(*workspace, place.name().view()));
  const std::lock_guard lock(noting());
  return std::ranges::all_of(
      run_->known, [&](const auto& table) { return table.second.empty() || among.contains(table.first); });
}

// The time is read now, since after the removal the disk can no longer tell it.
WholeRemoval::WholeRemoval(std::wstring path) : path_(std::move(path)), madeAt_(madeAt(path_)) {}

// Only runs that began when the folder was already there hear of its removal; to a run begun
// earlier it was new. An unknown time is 0 and so counts as old for every run.
void WholeRemoval::done() const {
  const std::wstring name = FileSystemPath(path_.c_str()).GetFile().str();
  const std::lock_guard lock(noting());
  for (auto run = runOfThread.shared(); run; run = run->outer)
    if (madeAt_ <= run->begunAt) run->known.try_emplace((path_ + L'/' + name).c_str(), name);
}

Changes::Changes(std::shared_ptr<Changes> outer) : outer_(std::move(outer)), run_(runOfThread.shared()) {}

void Changes::end(bool keep) {
  const std::lock_guard lock(noting());
  end_ = keep ? End::kept : End::undone;
  if (keep) note(run_, outer_, tables_);
}

// A kept transaction shares the fate of the one around it: kept inside one that is undone, it is
// undone too.
bool Changes::isUndone() const {
  const std::lock_guard lock(noting());
  const Changes* last = this;
  while (last->end_ == End::kept && last->outer_) last = last->outer_.get();
  return last->end_ == End::undone;
}

bool Changes::areBeside(WorkspaceObject& workspace, std::wstring_view name) const {
  const String own = placeOf(workspace, name);
  const std::lock_guard lock(noting());
  return std::ranges::any_of(tables_, [&](const auto& table) {
    return !table.second.empty() && table.first.CompareNoCase(own) != 0;
  });
}

// It goes outwards, up to the run whose own matter it is, or which has begun a transaction around it: that hears of it when
// the transaction is kept.
void Changes::note(const std::shared_ptr<ChangedTables::Run>& run, std::shared_ptr<Changes> around,
                   const Tables& tables) {
  while (around && around->end_ == End::kept) around = around->outer_;
  // Kept transactions have been skipped, as they have nothing more to pass on. If the next one is
  // undone, the change is gone with it and nobody is told.
  if (around && around->end_ == End::undone) return;
  for (const auto& [place, name] : tables) {
    // Say run B is inside run A, and a transaction was opened under A before B began. B hears at
    // once, the loop stops at A, and the transaction takes the change; A hears when it is kept.
    // The first note of a place wins, so a new table keeps its empty name whatever is written
    // later.
    auto each = run;
    const auto isOwn = [&] { return each && each->own.contains(place); };
    for (; each && !isOwn() && !(around && each == around->run_); each = each->outer)
      each->known.try_emplace(place, name);
    // A change that stopped at its owner must not reach the outer runs by way of the transaction
    // either.
    if (around && !isOwn()) around->tables_.try_emplace(place, name);
  }
}

OwnPlace::OwnPlace(ComPtr<WorkspaceObject> workspace, std::wstring name)
    : workspace_(std::move(workspace)), name_(std::move(name)), run_(runOfThread.shared()) {
  const std::lock_guard lock(noting());
  if (run_) run_->own.insert(placeOf(*workspace_, name_));
}

OwnPlace::~OwnPlace() { end(); }

// The place is given up first; otherwise the change would stop at this very run and not be noted.
void OwnPlace::keepNew() {
  end();
  noteChange(*workspace_, name_);
}

void OwnPlace::end() {
  const std::lock_guard lock(noting());
  // The exchange makes a second call harmless, as when the destructor follows keepNew. Erasing by
  // iterator removes one entry, where erasing by key would remove those of other holders too.
  if (const auto run = std::exchange(run_, nullptr))
    run->own.erase(run->own.find(placeOf(*workspace_, name_)));
}

// Later calls change nothing until kept() has emptied the place: the first write settles the run
// and the transaction.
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
void noteNewTable(WorkspaceObject& workspace, const std::wstring& name) {
  const auto run = runOfThread.shared();
  if (!run) return;
  const auto transaction = workspace.openChanges();
  const std::lock_guard lock(noting());
  // The empty name marks the table as new.
  Changes::note(run, transaction, {{placeOf(workspace, name), L""}});
}
void noteChange(TableObject& table) { noteChange(table.workspace(), table.info()->name); }

}  // namespace qiro
