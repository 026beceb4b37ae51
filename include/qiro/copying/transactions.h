// The transaction around many writes to one dataset: it starts with the object, and is undone when the
// object goes before Commit.
//
//   const auto transaction = startTransaction(dataset, environments);
//   … write rows …
//   return transaction->Commit();      // a failure: nothing of it was kept
//
// What is committed is final. So a tool that was cancelled ends there with E_ABORT, and not behind it any more.
#pragma once

#include "platform/geodatabase/transaction.h"
#include "qiro/support/unknown.h"

namespace qiro {

struct ICursor;
struct IDataset;
struct IGPEnvironmentManager;
struct IWorkspaceTransactionOptions;

struct ITransactionsObject : IUnknown {
  static constexpr GUID iid = "{C89FF362-5ED6-4DA1-8522-3B542FFCA15B}"_guid;
  virtual HRESULT Commit() = 0;  // once; later calls do nothing
};

class TransactionsObject final : public Implements<Unknown, ITransactionsObject> {
 public:
  // A null dataset, or one whose workspace knows no transactions, is written without one.
  explicit TransactionsObject(IDataset* dataset, std::int32_t interval = 1000);
  // The interval is the setting "autoCommit".
  TransactionsObject(IDataset* dataset, IGPEnvironmentManager* environments);

  const wchar_t* GetClassNameW() override { return L"TransactionsObject"; }
  HRESULT Commit() override;

 private:
  ~TransactionsObject() override;

  Transaction transaction_;
  ComPtr<IWorkspaceTransactionOptions> autoCommitOptions_;
};

ComPtr<ITransactionsObject> startTransaction(IDataset* dataset, IGPEnvironmentManager* environments);

// The same for cursors that are open side by side and end in any order, as those of scripts do: when one
// commits, what the others have written so far is kept too.
//
// It keeps all others from writing to a geodatabase that is a file. So it begins when the script takes, brings,
// changes or deletes a row, and `beginWithRow` is called before each. That fails as long as another one writes there.
ComPtr<ITransactionsObject> startCursorTransaction(IDataset* dataset);
HRESULT beginWithRow(ITransactionsObject* transaction, ICursor* rows);
// Called before a tool runs: others see what the cursors of this thread have written, and need not wait for them.
// Each that has lost something says so again when it commits.
HRESULT keepRowsOfCursors();
// How often this thread has called it. Where that has not changed, no tool has replaced what a cursor reads, nor
// kept what it wrote.
std::uint32_t toolsBegun();

}  // namespace qiro
