/*
 * Lets copied rows keep the object IDs of their source, if both tables have an ID field and
 * neither counts as file-based. The constructor settles this once and switches the output to
 * keeping IDs, and the destructor ends that, so the object has to live as long as rows are
 * written. For each row, take puts the ID into the buffer given at the start. Without a transfer,
 * take does nothing and inOrder returns the filter unchanged.
 */
#include "qiro/copying/keptids.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {
namespace {

// A table whose workspace cannot be found counts as file-based, so its IDs are not kept.
qiroWorkspaceType keeperOf(ITable& table) {
  auto type = qiroFileSystemWorkspace;
  if (const auto workspace = workspaceOf(&table)) workspace->get_Type(&type);
  return type;
}

std::int32_t idFieldOf(ITable& table) {
  BString name;
  std::int32_t field = -1;
  const KeptError quiet;  // views have none
  if (SUCCEEDED(table.get_OIDFieldName(name.out())) && !name.IsEmpty()) table.FindField(name, &field);
  return field;
}

}  // namespace

KeptIds::KeptIds(ITable& source, ITable& output, const ComPtr<IRowBuffer>& buffer)
    : ids_{idFieldOf(source), idFieldOf(output)} {
  const auto from = keeperOf(source), to = keeperOf(output);
  if (ids_.source < 0 || ids_.target < 0 || hasPassingIds(source) || from == qiroFileSystemWorkspace ||
      to == qiroFileSystemWorkspace)
    return;
  output_ = query<ITableKeepIds>(&output);
  if (output_ && SUCCEEDED(output_->BeginKeepObjectIDs(L""))) transfer_ = query<IRowValueTransfer>(buffer);
  if (from == qiroRemoteDatabaseWorkspace && to == qiroLocalDatabaseWorkspace)
    source.get_OIDFieldName(order_.out());
}

// A postfix clause of the filter's own wins. Otherwise a clone gets, say, "ORDER BY OBJECTID", and
// the caller's filter stays unchanged.
ComPtr<IQueryFilter> KeptIds::inOrder(const ComPtr<IQueryFilter>& filter) const {
  BString own;
  if (filter) check(filter->get_PostfixClause(own.out()));
  if (!transfer_ || order_.IsEmpty() || !own.IsEmpty()) return filter;
  const auto ordered = filter ? cloneOf(filter) : create<IQueryFilter>(CLSID_QueryFilter);
  check(ordered->put_PostfixClause((L"ORDER BY " + std::wstring(order_.view())).c_str()));
  return ordered;
}

KeptIds::~KeptIds() {
  if (output_) output_->EndKeepObjectIDs(L"");
}

HRESULT KeptIds::take(IRow* row) const { return transfer_ ? transfer_->TakeValues(row, 1, &ids_) : S_OK; }

}  // namespace qiro
