// Rows that go from table to table, all or none where the target's workspace has transactions.
#pragma once

#include "platform/com/answer.h"
#include "platform/com/comptr.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {

// Keeps what `work` writes to a workspace, or undoes it when it throws.
template <class Work>
void inTransaction(IWorkspace* workspace, Work work) {
  const auto transaction = query<IWorkspaceTransaction>(workspace);
  if (transaction) check(transaction->StartTransaction());
  try {
    work();
    if (transaction) check(transaction->CommitTransaction());
  } catch (...) {
    if (transaction) transaction->AbortTransaction();
    throw;
  }
}

ComPtr<IWorkspace> workspaceOf(ITable& table);  // null outside of one

// Copies rows with their ids into a table that was made like theirs. `fields` are the source's as the target
// was made from them: fields are paired by their places, for their names may have been corrected. Null when
// both tables have the same.
void copyRows(ITable& source, IQueryFilter* filter, ITable& target, IFields* fields);

}  // namespace qiro
