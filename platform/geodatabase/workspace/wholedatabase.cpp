// All that a thread writes to a geodatabase until the end is one transaction.
#include "platform/geodatabase/workspace/olddata.h"

#include "platform/geodatabase/name.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/transaction.h"

namespace qiro {

// The old data is not moved at all. It is replaced within one transaction, and undoing that brings
// it back.
class Replacement::InTransaction final : public Old {
 public:
  explicit InTransaction(IWorkspace& workspace)
      : workspace_(dynamic_cast<WorkspaceObject*>(&workspace)), transaction_(&workspace) {}
  ~InTransaction() override {
    transaction_ = {};  // before others get the name
    if (!claimed_.empty()) ClaimedPlaces::all().giveBack(workspace_->store(), claimed_);
  }
  void claim(const std::wstring& name) {
    const std::wstring full = fullNameOf(workspace_->store(), name);
    ClaimedPlaces::all().take(workspace_->store(), full);
    // Set only once the place is taken, so the destructor gives back nothing that this object
    // never had.
    claimed_ = full;
    endAbandonedAt(*workspace_, full);
  }
  // Answers false instead of insisting when the place is taken. Unlike claim it uses the name as
  // given, without making it a full one.
  bool tryToClaim(const std::wstring& name) {
    if (!ClaimedPlaces::all().tryToTake(workspace_->store(), name)) return false;
    claimed_ = name;
    endAbandonedAt(*workspace_, name);
    return true;
  }
  void decide() override { transaction_.commit(); }
  WorkspaceObject* workspace() const override { return workspace_.get(); }
  // The old data never lost its name, so there is no new one to tell.
  std::wstring bringBack() override { return transaction_.undo(), std::wstring(); }

 private:
  ComPtr<WorkspaceObject> workspace_;
  Transaction transaction_;
  std::wstring claimed_;
};

// Begins the transaction but takes no name yet; claimName does that later.
HRESULT Replacement::beginAll(IWorkspace* workspace, const String& name) {
  if (!workspace) return E_POINTER;
  name_ = name;
  return answer([&] { old_ = std::make_unique<InTransaction>(*workspace); });
}

// Who has the place may need the file to leave it: nobody waits for him in a transaction.
HRESULT Replacement::beginAllAt(const Place& place) {
  BString there;  // its path may say it in another way
  if (const auto old = query<IDatasetName>(place.existing())) old->get_Name(there.out());
  name_ = there.IsEmpty() ? place.name() : String(there.c_str());
  const auto workspace = place.workspace();
  if (!workspace) return E_POINTER;
  return answer([&] {
    auto* const own = dynamic_cast<WorkspaceObject*>(workspace.get());
    ClaimedPlaces::waitFor(name_.str(), [&] {
      // Asked before a transaction is begun, and only if none is open: false means that the place
      // cannot be had yet.
      if (own && own->store().depth() == 0 && ClaimedPlaces::all().isOfOthers(own->store(), name_.str()))
        return false;
      auto all = std::make_unique<InTransaction>(*workspace);
      const bool isTaken = all->tryToClaim(name_.str());
      // Depth 1 is the transaction just begun, which ends with "all" when this attempt fails. At 2
      // or more an outer one stays open whatever is done here, so waiting is refused.
      if (!isTaken && all->workspace()->store().depth() > 1) ClaimedPlaces::refuse(name_.str());
      if (isTaken) old_ = std::move(all);
      return isTaken;
    });
  });
}

// Needs beginAll first: without it, or after another way of beginning, the cast gives null and the
// answer is E_UNEXPECTED.
HRESULT Replacement::claimName() {
  auto* const all = dynamic_cast<InTransaction*>(old_.get());
  return all ? answer([&] { all->claim(name_.str()); }) : E_UNEXPECTED;
}

}  // namespace qiro
