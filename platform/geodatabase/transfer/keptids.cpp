/*
 * Lets copied rows keep the ids they have in the source, where the ids of both tables last. A
 * KeptIds puts the output in the mode for this when it is made and ends the mode when it goes, so
 * it has to live as long as rows are written; in between, take moves the id of each row into the
 * buffer. Before that, areFree asks the output whether it can take the ids, and inOrderOfIds may
 * sort the source by them.
 */
#include "platform/geodatabase/keptids.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/store/growingtable.h"
#include "platform/geodatabase/store/sqltext.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/os/utf8.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// A table without a workspace counts as one of files, so lastingIdsOf finds no lasting ids in it.
qiroWorkspaceType keeperOf(ITable& table) {
  auto type = qiroFileSystemWorkspace;
  if (const auto workspace = workspaceOf(&table)) check(workspace->get_Type(&type));
  return type;
}

// The field with ids that mean the same rows whenever somebody looks; -1 for none.
std::int32_t lastingIdsOf(ITable& table) {
  auto* const own = dynamic_cast<TableObject*>(&table);
  const bool has = own && keeperOf(table) != qiroFileSystemWorkspace && !hasPassingIds(table);
  return has ? own->info()->oid : -1;
}

store::GrowingTable* growing(ITable& table) {
  auto* const own = dynamic_cast<TableObject*>(&table);
  return own ? dynamic_cast<store::GrowingTable*>(&own->store()) : nullptr;
}

ComPtr<IQueryFilter> sortedById(const ComPtr<IQueryFilter>& filter, ITable& source,
                                const wchar_t* direction) {
  BString id;
  // The clause is set on a clone, so that the caller's filter keeps the one it has.
  const auto sorted = filter ? cloneOf(filter) : create<IQueryFilter>(CLSID_QueryFilter);
  check(source.get_OIDFieldName(id.out()));
  check(
      sorted->put_PostfixClause((L"ORDER BY " + fromUtf8(store::identifier(id.view())) + direction).c_str()));
  return sorted;
}

// Of the rows that come: others of the table may have greater ones.
std::int64_t lastIdOf(ITable& source, ISelectionSet* selection, const ComPtr<IQueryFilter>& filter) {
  const ReadsOn readsOn;
  ComPtr<ICursor> rows;
  ComPtr<IRow> last;
  const auto backwards = sortedById(filter, source, L" DESC");
  // Sorted downwards, the first row has the greatest id, so one row is enough; without rows the
  // answer is noId.
  check(selection ? selection->Search(backwards.get(), VARIANT_TRUE, rows.out())
                  : source.Search(backwards.get(), VARIANT_TRUE, rows.out()));
  const HRESULT found = rows->NextRow(last.out());
  check(found);
  return found == S_OK ? keyOf(*last) : store::noId;
}

}  // namespace

KeptIds::KeptIds(ITable& copy) : keeper_(query<ITableKeepIds>(&copy)), areGlobalKept_(true) {
  if (!keeper_) return;
  keeper_->BeginKeepObjectIDs(L"");
  keeper_->BeginKeepGlobalIDs(L"");
}

KeptIds::KeptIds(ITable& source, ITable& output, const ComPtr<IRowBuffer>& buffer)
    : fields_{lastingIdsOf(source), lastingIdsOf(output)} {
  // Where either side has no lasting ids, keeper_ and transfer_ stay empty, and take and the
  // destructor do nothing.
  if (fields_.source < 0 || fields_.target < 0) return;
  keeper_ = query<ITableKeepIds>(&output);
  transfer_ = query<IRowValueTransfer>(buffer);
  keeper_->BeginKeepObjectIDs(L"");
}

bool KeptIds::areFree(ITable& source, ISelectionSet* selection, const ComPtr<IQueryFilter>& filter,
                      ITable& output) {
  if (lastingIdsOf(source) < 0 || lastingIdsOf(output) < 0) return false;
  store::GrowingTable* const table = growing(output);
  // Finding the last id takes a query, so it is passed as a function that takesIds can call if it
  // needs the number.
  return table && table->takesIds([&] { return lastIdOf(source, selection, filter); });
}

KeptIds::~KeptIds() {
  if (!keeper_) return;
  keeper_->EndKeepObjectIDs(L"");
  if (areGlobalKept_) keeper_->EndKeepGlobalIDs(L"");
}

HRESULT KeptIds::take(IRow* row) const { return transfer_ ? transfer_->TakeValues(row, 1, &fields_) : S_OK; }

ComPtr<IQueryFilter> inOrderOfIds(const ComPtr<IQueryFilter>& filter, ITable& source, ITable& output) {
  BString own;
  if (filter) check(filter->get_PostfixClause(own.out()));
  // A filter with a clause of its own keeps its order; sorting is added just for rows that go from
  // a remote database to a local one.
  if (!own.IsEmpty() || lastingIdsOf(source) < 0 || keeperOf(source) != qiroRemoteDatabaseWorkspace ||
      keeperOf(output) != qiroLocalDatabaseWorkspace)
    return filter;
  return sortedById(filter, source, L"");
}

}  // namespace qiro
