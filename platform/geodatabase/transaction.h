// Changes to a geodatabase that are kept together or not at all.
//
//   inTransaction(workspace, [&] { … });      // undone when a step throws, and thrown on
//
//   Transaction changes(workspace);           // for who returns early, or ends elsewhere than he began
//   RETURN_IF_FAILED(…);                      // undone
//   changes.commit();
//
// One that begins in another is undone by itself, and kept with the outer one. Nobody else can end it, and when the
// outer one is undone first, the inner one cannot be kept any more. Folders have no transactions: what is written there
// stands at once and stays, and `isOpen` is false from the beginning.
#pragma once

#include <memory>

#include "platform/com/answer.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {

class Transaction {
 public:
  Transaction();  // none
  explicit Transaction(IWorkspace* workspace);
  Transaction(Transaction&&) noexcept;
  Transaction& operator=(Transaction&& other) noexcept;
  ~Transaction();

  bool isOpen() const { return open_ != nullptr; }
  // Ends it in either case: what cannot be kept has been undone.
  void commit();
  void undo();

 private:
  class Open;
  std::unique_ptr<Open> open_;
};

template <class Work>
void inTransaction(IWorkspace* workspace, Work work) {
  Transaction changes(workspace);
  work();
  changes.commit();
}

}  // namespace qiro
