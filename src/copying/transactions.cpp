#include "qiro/copying/transactions.h"

#include <map>
#include <mutex>
#include <thread>

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/workingthread.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// The cursors of a thread that share a transaction of a workspace.
using SharedBy = std::pair<IWorkspaceTransaction*, std::thread::id>;
std::map<SharedBy, int>& openCursors() {
  static std::map<SharedBy, int> cursors;
  return cursors;
}
std::mutex openCursorsMutex;

class CursorTransaction final : public Implements<Unknown, ITransactionsObject> {
 public:
  explicit CursorTransaction(ComPtr<IWorkspaceTransaction> workspace) : waiting_(std::move(workspace)) {}

  const wchar_t* GetClassNameW() override { return L"CursorTransaction"; }
  // What cannot be written at all may still be read: only those who must wait for others are refused the row,
  // which would not be theirs.
  HRESULT begin() {
    constexpr HRESULT isInUse = HRESULT_FROM_WIN32(33);
    if (!waiting_) return S_OK;
    const ComPtr<IWorkspaceTransaction> workspace = std::exchange(waiting_, nullptr);
    workspace_ = workspace;
    shared_ = {workspace.get(), workingThread()};
    const HRESULT hr = count(1) == 1 ? workspace->StartTransaction() : S_OK;
    if (SUCCEEDED(hr)) return S_OK;
    leave();
    if (hr != isInUse) return S_OK;
    waiting_ = workspace;
    return hr;
  }
  HRESULT Commit() override {
    waiting_.reset();
    if (!workspace_) return S_OK;
    const HRESULT kept = workspace_->CommitTransaction();
    const ComPtr<IWorkspaceTransaction> workspace = workspace_;
    const bool others = leave() > 0;
    const HRESULT begun = others ? workspace->StartTransaction() : S_OK;
    return FAILED(kept) ? kept : begun;
  }

 private:
  ~CursorTransaction() override {
    const KeptError why;
    if (const ComPtr<IWorkspaceTransaction> workspace = workspace_; workspace && leave() == 0)
      workspace->AbortTransaction();
  }
  int count(int change) {
    const std::lock_guard lock(openCursorsMutex);
    const int open = openCursors()[shared_] += change;
    if (open == 0) openCursors().erase(shared_);
    return open;
  }
  int leave() {
    workspace_.reset();
    return count(-1);
  }

  ComPtr<IWorkspaceTransaction> waiting_;  // for the first row
  ComPtr<IWorkspaceTransaction> workspace_;
  SharedBy shared_;
};

// A server locks the rows that a cursor chooses. Others may write all else.
bool locksRows(IWorkspace* workspace) {
  qiroWorkspaceType type = qiroLocalDatabaseWorkspace;
  return SUCCEEDED(workspace->get_Type(&type)) && type == qiroRemoteDatabaseWorkspace;
}

}  // namespace

TransactionsObject::TransactionsObject(IDataset* dataset, std::int32_t interval) {
  ComPtr<IWorkspace> workspace;
  if (!dataset || FAILED(dataset->get_Workspace(workspace.out()))) return;
  transactions_ = query<IWorkspaceTransaction>(workspace);
  autoCommitOptions_ = query<IWorkspaceTransactionOptions>(workspace);
  // One that did not start must not end somebody else's.
  if (transactions_ && FAILED(transactions_->StartTransaction())) transactions_.reset();
  if (autoCommitOptions_) autoCommitOptions_->put_AutoCommitInterval(interval);
}

TransactionsObject::TransactionsObject(IDataset* dataset, IGPEnvironmentManager* environments)
    : TransactionsObject(dataset, GPFunctionBase::GetLongEnv(environments, GPEnvConstants::c_autoCommit)) {}

TransactionsObject::~TransactionsObject() {
  const KeptError why;
  if (autoCommitOptions_) autoCommitOptions_->put_AutoCommitInterval(0);
  if (transactions_) transactions_->AbortTransaction();
}

HRESULT TransactionsObject::Commit() {
  if (const auto options = std::exchange(autoCommitOptions_, nullptr)) options->put_AutoCommitInterval(0);
  const auto transactions = std::exchange(transactions_, nullptr);
  return transactions ? transactions->CommitTransaction() : S_OK;
}

ComPtr<ITransactionsObject> startTransaction(IDataset* dataset, IGPEnvironmentManager* environments) {
  return ComPtr<ITransactionsObject>::attach(new TransactionsObject(dataset, environments));
}

ComPtr<ITransactionsObject> startCursorTransaction(IDataset* dataset) {
  ComPtr<IWorkspace> workspace;
  if (!dataset || FAILED(dataset->get_Workspace(workspace.out()))) return nullptr;
  auto transaction = query<IWorkspaceTransaction>(workspace);
  if (!transaction) return nullptr;
  const auto made = ComPtr<CursorTransaction>::attach(new CursorTransaction(std::move(transaction)));
  if (locksRows(workspace.get())) made->begin();
  return made;
}

HRESULT beginWithFirstRow(ITransactionsObject* transaction) {
  auto* const own = dynamic_cast<CursorTransaction*>(transaction);
  return own ? own->begin() : S_OK;
}

}  // namespace qiro
