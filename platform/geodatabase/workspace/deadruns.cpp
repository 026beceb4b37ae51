// Runs that have died, or that others help: what they have begun is ended, or finished.
#include "platform/geodatabase/workspace/olddata.h"

#include <algorithm>
#include <filesystem>

#include "platform/geodatabase/files/deadruns.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/store/sharedtables.h"
#include "platform/geodatabase/transaction.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"

namespace qiro {

void refuseEnded(store::WorkspaceStore& store, const AsideRow& row) {
  if (!hasAsideRow(store, row))
    throw Failure{E_FAIL, L"'" + row.name +
                              L"' cannot be kept: another program took this run for dead and "
                              L"has ended it."};
}

void endAbandoned(WorkspaceObject& workspace, const AsideRow& row) {
  for (const AsideRow& now : asideRows(workspace.store())) {
    if (now.hidden != row.hidden) continue;
    if (now.isDecided)
      deleteOld(workspace, now);
    else
      comeBack(workspace, now);
  }
}

void endAbandonedAt(WorkspaceObject& workspace, const std::wstring& place) {
  store::WorkspaceStore& store = workspace.store();
  if (!ClaimedPlaces::all().isNew(store, place)) return;
  for (const AsideRow& row : asideRows(store)) {
    if (!equalNoCase(row.name, place)) continue;
    if (!row.isDraft) {
      endAbandoned(workspace, row);
      continue;
    }
    const KeptError quiet;
    answer([&] { endAbandoned(workspace, row); });  // in nobody's way where it is its maker's to drop
  }
}

namespace {

// Calls `visit` with the rows of runs that are dead. Several processes may find them at one moment: one of them ends each,
// as they would lock each other out.
template <class Visit>
void visitAbandoned(store::WorkspaceStore& store, Visit visit) {
  ClaimedPlaces& places = ClaimedPlaces::all();
  for (const AsideRow& row : asideRows(store)) {
    if (places.isTaken(store, row.name) || !places.tryToTake(store, row.name, ClaimedPlaces::holding))
      continue;
    answer([&] { visit(row); });
    places.giveBack(store, row.name, ClaimedPlaces::holding);
  }
}

void endAbandonedInDatabase(WorkspaceObject& workspace, Tidying tidying) {
  store::WorkspaceStore& store = workspace.store();
  if (!store.canWrite() || store.depth() > 0) return;  // it must not be undone with somebody's transaction
  workspace.endAbandonedParts(tidying);
  visitAbandoned(store, [&](const AsideRow& row) {
    // Processes that helped it go on writing to what it has made.
    const std::wstring& made = row.isDraft ? row.hidden : row.name;
    const bool isThere = row.isDraft ? store.isNameTaken(made) : !workspace.datasetsNamed(made).empty();
    if (isThere && !store.locks(made).empty()) return;
    endAbandoned(workspace, row);
  });
}

}  // namespace

std::shared_ptr<void> Replacement::helpWith(const Place& place) {
  const ComPtr<WorkspaceObject> own(dynamic_cast<WorkspaceObject*>(place.workspace().get()));
  if (!own || !own->store().hasTransactions()) return nullptr;
  const std::wstring full = fullNameOf(own->store(), place.name().view());
  for (const AsideRow& row : asideRows(own->store()))
    if (row.isDraft && equalNoCase(row.name, full)) return standIn(*own, row.hidden, row.name);
  followMade(*own, full);
  return std::make_shared<ComPtr<WorkspaceObject>>(own);
}

void Replacement::keepAbandoned(const Place& place) {
  auto* const own = dynamic_cast<WorkspaceObject*>(place.workspace().get());
  if (!own || !own->store().hasTransactions()) return;
  const std::wstring full = fullNameOf(own->store(), place.name().view());
  const KeptError quiet;
  visitAbandoned(own->store(), [&](const AsideRow& row) {
    if (!equalNoCase(row.name, full)) return;
    if (row.isDraft) {
      const auto itself = standIn(*own, row.name, row.name);
      return inTransaction(own, [&] { putInPlace(*own, row); });
    }
    inTransaction(own, [&] {
      if (!isMade(*own, full)) return;  // others have deleted it, or put theirs there
      deleteOld(*own, row);
      forgetMade(own->store(), row);
    });
  });
}

void Replacement::endAbandoned(IWorkspace* workspace, Tidying tidying) {
  thread_local bool ending = false;  // what follows opens the workspace again
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (ending || !own) return;
  const KeptError quiet;
  const struct Ending {
    Ending() { ending = true; }
    ~Ending() { ending = false; }
  } guard;
  answer([&] {
    if (own->store().hasTransactions()) endAbandonedInDatabase(*own, tidying);
  });
  if (own->store().isDatabase()) return;
  store::endDeadRuns(toSystemPath(own->store().path()), tidying);
}

}  // namespace qiro
