// On a server a name means a draft to the run that makes it, and others go on with the old table.
#include "platform/geodatabase/workspace/olddata.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <ranges>

#include "platform/com/shownnames.h"
#include "platform/geodatabase/madetables.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/store/replacednames.h"
#include "platform/geodatabase/store/sharedtables.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/workspace/changes.h"

namespace qiro {

std::shared_ptr<void> standIn(WorkspaceObject& workspace, const std::wstring& draft,
                              const std::wstring& name) {
  auto begun = dynamic_cast<store::SharedTables&>(workspace.store()).nameDraft(draft, name);
  workspace.letGoOfTable(name);
  void* const standing = begun.get();
  return {standing, [begun, workspace = ComPtr<WorkspaceObject>(&workspace), name](void*) mutable {
            begun.reset();
            workspace->letGoOfTable(name);
          }};
}

// On a server the old table stays where others use it, and the name steps aside: it means a draft until the run
// ends. A second one of the same run takes the place of the first.
class Replacement::Draft final : public Old {
 public:
  Draft(const Place& place, bool mayReplace)
      : place_(place),
        workspace_(dynamic_cast<WorkspaceObject*>(place.workspace().get())),
        mayReplace_(mayReplace),
        isInTransaction_(workspace_->store().depth() > 0) {
    store::WorkspaceStore& store = workspace_->store();
    const auto lying = workspace_->datasetsNamed(place.name().view());
    const std::wstring name = lying.empty() ? fullNameOf(store, place.name().view()) : lying.front().name;
    row_ = {hiddenNameFor(store, name), name, qiroDTTable, false, true, true};
    ClaimedPlaces::all().take(store, name);
    try {
      endAbandonedAt(*workspace_, name);
      isNew_ = !isTaken();
      if (!isNew_) {
        dynamic_cast<store::SharedTables&>(store).testReplacing(name, row_.hidden);
        own_.emplace(workspace_, name);
        MadeTables::replacing(*workspace_, name);
      }
      meant_ = standIn(*workspace_, row_.hidden, name);
      shown_.emplace(partsOf(store, row_.hidden).name, partsOf(store, name).name);
    } catch (...) {
      ClaimedPlaces::all().giveBack(store, name);
      throw;
    }
    const std::lock_guard lock(mutex());
    all().push_back(this);
  }
  ~Draft() override {
    {
      const std::lock_guard lock(mutex());
      std::erase(all(), this);
    }
    meant_.reset();
    for (const std::wstring& name : claimed_) ClaimedPlaces::all().giveBack(workspace_->store(), name);
    ClaimedPlaces::all().giveBack(workspace_->store(), row_.name);
  }
  void note() override {
    if (isMade_) refuseEnded(workspace_->store(), row_);
    meant_.reset();
    const bool isThere = isTaken();
    if (isMade_)
      takePlace(), made(*workspace_, row_.name);
    else if (isThere && !isNew_)
      check(openIn(*workspace_, row_.name)->Delete());  // nothing comes in its place
  }
  WorkspaceObject* workspace() const override { return workspace_.get(); }
  std::wstring bringBack() override {
    meant_.reset();
    if (!before_.empty()) return comeBack(*workspace_, recordOf(before_));
    deleteOld(*workspace_, row_);
    return {};
  }
  bool isNewAt(const Place& place) const override { return isNew_ && place == place_; }

  // Whatever thread has made it. One that had another name `before` gets that again when the run fails or dies: it
  // may be the user's. The record comes with the table, as some servers have a place for it there alone.
  static void made(WorkspaceObject& workspace, const std::wstring& name, const std::wstring& before = {}) {
    Draft* const draft = latest(workspace, name);
    if (!draft) return;
    draft->isMade_ = true;
    draft->before_ = latest(workspace, before) ? L"" : before;
    if (!draft->before_.empty()) {
      ClaimedPlaces::all().take(draft->workspace_->store(), before);
      draft->claimed_.push_back(before);
    }
    keepAsideRow(workspace.store(), draft->recordOf(draft->before_));
  }
  // Deleted by the run itself, or called otherwise.
  static void gone(WorkspaceObject& workspace, const std::wstring& name) {
    Draft* const draft = latest(workspace, name);
    if (draft && draft->isMade_.exchange(false)) forgetAsideRow(workspace.store(), draft->row_);
  }
  static bool isOverOld(WorkspaceObject& workspace, const std::wstring& name) {
    const Draft* const draft = latest(workspace, name);
    return draft && !draft->isNew_;
  }

 private:
  static std::mutex& mutex() {
    static std::mutex of;
    return of;
  }
  static std::vector<Draft*>& all() {
    static std::vector<Draft*> drafts;
    return drafts;
  }
  // That the name means; null for none. It lives as long as the run whose threads ask.
  static Draft* latest(WorkspaceObject& workspace, const std::wstring& name) {
    const std::lock_guard lock(mutex());
    for (Draft* const each : all() | std::views::reverse)
      if (each->meant_ && equalNoCase(each->row_.name, name) &&
          each->workspace_->store().identity() == workspace.store().identity())
        return each;
    return nullptr;
  }
  // In a transaction of the user's own one more tells the server so: the old table gets the new rows there, and nobody has
  // to wait for its end.
  void takePlace() {
    if (!isInTransaction_) return putInPlace(*workspace_, row_);
    inTransaction(workspace_.get(), [&] { putInPlace(*workspace_, row_); });
  }
  AsideRow recordOf(const std::wstring& before) const {
    return before.empty() ? row_ : AsideRow{row_.hidden, before, row_.type};
  }
  // Throws where others have made something that this run may not replace.
  bool isTaken() const {
    const bool isThere = !workspace_->datasetsNamed(row_.name).empty();
    if (isThere && (!mayReplace_ || workspace_->store().isView(row_.name)))
      throw Failure{HRESULT_FROM_WIN32(80), L"'" + row_.name + L"' was made by another program meanwhile."};
    return isThere;
  }

  Place place_;
  ComPtr<WorkspaceObject> workspace_;
  AsideRow row_;
  const bool mayReplace_, isInTransaction_;
  bool isNew_ = false;  // nothing lay there
  std::atomic<bool> isMade_ = false;
  std::shared_ptr<void> meant_;  // the draft, by the name
  std::wstring before_;          // what the draft was called; empty when it was made for the run
  std::vector<std::wstring> claimed_;
  std::optional<ShownName> shown_;
};

void Replacement::beginDraft(const Place& place, bool mayReplace) {
  name_ = place.name();
  old_ = std::make_unique<Draft>(place, mayReplace);
}

bool Replacement::isDraftOverOld(const Place& place) {
  auto* const own = dynamic_cast<WorkspaceObject*>(place.workspace().get());
  if (!own) return false;
  return own->store().server() ? Draft::isOverOld(*own, fullNameOf(own->store(), place.name().view()))
                               : store::isReplaced(own->store(), place.name().view());
}

void Replacement::tableMade(IWorkspace* workspace, std::wstring_view name) {
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (!own) return;
  const std::wstring full = fullNameOf(own->store(), name);
  noteNewTable(*own, full);
  if (!own->store().hasTransactions()) return;
  Draft::made(*own, full);
  const bool takesPlace = std::ranges::any_of(asideRows(own->store()), [&](const AsideRow& row) {
    return !row.isDecided && equalNoCase(row.name, full) &&
           (row.type != kNothing || ClaimedPlaces::all().isOfThisThread(own->store(), full));
  });
  if (takesPlace) noteMade(*own, full);
}

void Replacement::tableRenamed(IWorkspace* workspace, std::wstring_view before, std::wstring_view name) {
  tableGone(workspace, before);
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (own && own->store().server()) Draft::made(*own, fullNameOf(own->store(), name), std::wstring(before));
}

void Replacement::tableGone(IWorkspace* workspace, std::wstring_view name) {
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (own && own->store().server()) Draft::gone(*own, fullNameOf(own->store(), name));
}

}  // namespace qiro
