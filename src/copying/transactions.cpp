#include "qiro/copying/transactions.h"

#include "platform/geodatabase/workspace.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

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

}  // namespace qiro
