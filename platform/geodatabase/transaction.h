// Changes to a geodatabase that are kept together or not at all.
//
//   inTransaction(workspace, [&] { … });      // undone when a step throws, and thrown on
//
//   Transaction changes(workspace);           // for who returns early, or ends elsewhere than he began
//   RETURN_IF_FAILED(…);                      // undone
//   changes.commit();
//
// One that begins in another is undone by itself, and kept with the outer one. Folders have no transactions: what is
// written there stands at once and stays, and `isOpen` is false from the beginning.
#pragma once

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {

class Transaction {
 public:
  Transaction() = default;  // none
  explicit Transaction(IWorkspace* workspace) : open_(query<IWorkspaceTransaction>(workspace)) {
    // What has not begun must not end somebody else's.
    if (const HRESULT begun = open_ ? open_->StartTransaction() : S_OK; FAILED(begun))
      open_.reset(), check(begun);
  }
  Transaction(Transaction&& other) noexcept : open_(std::exchange(other.open_, nullptr)) {}
  Transaction& operator=(Transaction&& other) noexcept {
    std::swap(open_, other.open_);
    return *this;
  }
  // Why the changes are undone is told, and not what that came across.
  ~Transaction() {
    const KeptError why;
    if (open_) open_->AbortTransaction();
  }

  bool isOpen() const { return open_ != nullptr; }
  // Ends it in either case: what cannot be kept has been undone.
  void commit() {
    if (const auto open = std::exchange(open_, nullptr)) check(open->CommitTransaction());
  }
  void undo() {
    if (const auto open = std::exchange(open_, nullptr)) check(open->AbortTransaction());
  }

 private:
  ComPtr<IWorkspaceTransaction> open_;
};

template <class Work>
void inTransaction(IWorkspace* workspace, Work work) {
  Transaction changes(workspace);
  work();
  changes.commit();
}

}  // namespace qiro
