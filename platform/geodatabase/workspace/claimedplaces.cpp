/*
 * Sees to it that a name in a workspace is used by one thread at a time, for replacing or for
 * holding. The first taking makes an entry with its thread, backed where needed by a claim in the
 * store or a held name; further takings by that thread only count up. When both counts are down to
 * zero the entry goes, and the claim with it. holdPlace wraps a taking and its return in a shared
 * pointer.
 */
#include "platform/geodatabase/workspace/claimedplaces.h"

#include "platform/com/answer.h"
#include "platform/geodatabase/heldplace.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/chosennames.h"
#include "platform/os/workingthread.h"
#include "platform/text/bstring.h"

namespace qiro {

namespace {
std::wstring claimOf(const std::wstring& name) { return L"output " + name; }
}  // namespace

ClaimedPlaces& ClaimedPlaces::all() {
  static ClaimedPlaces places;
  return places;
}

void ClaimedPlaces::refuse(const std::wstring& name) {
  throw Failure{HRESULT_FROM_WIN32(33), L"'" + name + L"' is just being replaced by another program."};
}

// Each thread may have opened a folder or a file for itself.
ClaimedPlaces::Key ClaimedPlaces::keyOf(store::WorkspaceStore& store, const std::wstring& name) {
  // Here the store object itself tells places apart. Elsewhere the path does, so that two stores
  // opened on one folder share an entry.
  if (store.server() || store.type() == qiroInMemoryWorkspace) return {&store, String(name)};
  return {nullptr, String(store.identity() + L"/" + name)};
}

bool ClaimedPlaces::tryToTake(store::WorkspaceStore& store, const std::wstring& name, Use use) {
  const std::lock_guard lock(mutex_);
  auto own = own_.find(keyOf(store, name));
  if (own == own_.end()) {
    Owner owner{workingThread()};
    // A store with transactions is asked for a claim whatever the use. In others only holding
    // needs a held name, and replacing is noted in this process alone.
    if (store.hasTransactions() ? !store.claim(claimOf(name))
                                : use == holding && !(owner.name = holdName(name)))
      return false;
    own = own_.emplace(keyOf(store, name), std::move(owner)).first;
  }
  // Another thread's entry gives false and its count stays as it was.
  return own->second.thread == workingThread() && ++own->second.times[use];
}

void ClaimedPlaces::giveBack(store::WorkspaceStore& store, const std::wstring& name, Use use) {
  const std::lock_guard lock(mutex_);
  const auto own = own_.find(keyOf(store, name));
  // The two uses are numbered 0 and 1, so 1 - use is the other one. With one of each, giving back
  // the holding leaves the entry, and giving back the replacing then removes it.
  if (own == own_.end() || --own->second.times[use] > 0 || own->second.times[1 - use] > 0) return;
  own_.erase(own);
  if (store.hasTransactions()) store.releaseClaim(claimOf(name));
}

bool ClaimedPlaces::isOfThisThread(store::WorkspaceStore& store, const std::wstring& name) {
  const std::lock_guard lock(mutex_);
  const auto own = own_.find(keyOf(store, name));
  return own != own_.end() && own->second.times[replacing] > 0 && own->second.thread == workingThread();
}

// An entry of this process decides by its thread; only without one is the store asked for a claim.
bool ClaimedPlaces::isOfOthers(store::WorkspaceStore& store, const std::wstring& name) {
  const std::lock_guard lock(mutex_);
  const auto own = own_.find(keyOf(store, name));
  return own != own_.end() ? own->second.thread != workingThread() : store.isClaimed(claimOf(name));
}

// True for the first replacing only: a nested one makes the count 2.
bool ClaimedPlaces::isNew(store::WorkspaceStore& store, const std::wstring& name) {
  const std::lock_guard lock(mutex_);
  const auto own = own_.find(keyOf(store, name));
  return own != own_.end() && own->second.times[replacing] == 1;
}

// Unlike isOfOthers this counts the caller's own replacing too, while an entry that is merely held
// does not count.
bool ClaimedPlaces::isTaken(store::WorkspaceStore& store, const std::wstring& name) {
  const std::lock_guard lock(mutex_);
  const auto own = own_.find(keyOf(store, name));
  return own != own_.end() ? own->second.times[replacing] > 0 : store.isClaimed(claimOf(name));
}

// By the name that what lies there has: it may have been said in another way. In a folder by the whole path, so that no
// file is taken for one that is being replaced there.
std::shared_ptr<const void> holdPlace(const Place& place) {
  const ComPtr<WorkspaceObject> own(dynamic_cast<WorkspaceObject*>(place.workspace().get()));
  if (!own || place.name().IsEmpty() || !own->store().canWrite())
    return nullptr;  // who writes there will say why
  store::WorkspaceStore& store = own->store();
  BString lying;
  if (const auto there = query<IDatasetName>(place.existing())) there->get_Name(lying.out());
  const std::wstring name = !store.hasTransactions() ? L"held " + place.identity()
                            : lying.IsEmpty()        ? fullNameOf(store, place.name().view())
                                                     : std::wstring(lying.view());
  ClaimedPlaces::waitFor(place.name().str(),
                         [&] { return ClaimedPlaces::all().tryToTake(store, name, ClaimedPlaces::holding); });
  // The copy of own keeps the workspace alive until the place is given back, as its store is
  // needed for that.
  const auto letGo = [own, name](const void*) {
    ClaimedPlaces::all().giveBack(own->store(), name, ClaimedPlaces::holding);
  };
  // The pointer only serves to be non-null. When its last copy goes, letGo runs in place of a
  // delete.
  return {own.get(), letGo};
}

}  // namespace qiro
