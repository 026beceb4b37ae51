/*
 * Ties a transaction of a workspace to the life of an object: the constructor begins it, commit or
 * undo ends it, and the destructor undoes what is still open. For a workspace that is no
 * WorkspaceObject nothing is begun, and commit and undo do nothing.
 */
#include "platform/geodatabase/transaction.h"

#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

class Transaction::Open {
 public:
  explicit Open(WorkspaceObject& workspace) : workspace_(&workspace), transaction_(workspace.beginOwned()) {}
  void end(bool keep) { workspace_->endOwned(*transaction_, keep); }

 private:
  ComPtr<WorkspaceObject> workspace_;
  std::shared_ptr<OpenTransaction> transaction_;
};

Transaction::Transaction() = default;
Transaction::Transaction(Transaction&&) noexcept = default;
// Swaps, so what was open here is undone when the other object ends.
Transaction& Transaction::operator=(Transaction&& other) noexcept {
  std::swap(open_, other.open_);
  return *this;
}

Transaction::Transaction(IWorkspace* workspace) {
  const auto transactions = query<IWorkspaceTransaction>(workspace);
  if (auto* const own = dynamic_cast<WorkspaceObject*>(transactions.get()))
    open_ = std::make_unique<Open>(*own);
}

// Why the changes are undone is told, and not what that came across.
Transaction::~Transaction() {
  const KeptError why;
  answer([&] { undo(); });
}

void Transaction::commit() {
  // Taken out first: if the commit throws, the destructor finds nothing left to undo.
  if (const auto open = std::move(open_)) open->end(true);
}
void Transaction::undo() {
  if (const auto open = std::move(open_)) open->end(false);
}

}  // namespace qiro
