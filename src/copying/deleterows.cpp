/*
 * Deletes the rows of a table, or the selected ones, as sets of ids where the table can do that
 * and row by row where it cannot. DeleteRowsInPlace first goes from a join to its first table and
 * tries deleteInBatches, which collects the ids, opens a transaction unless an edit session is
 * running, and deletes slice after slice. DISP_E_OVERFLOW from there, or a table without set
 * deletion, leads to deleteOneByOne. Both ways end in finish, which decides between commit, cancel
 * and a report of what is already gone.
 */
#include "src/copying/deleterows.h"

#include <algorithm>
#include <span>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/transaction.h"
#include "platform/text/errortext.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

constexpr std::int32_t kBatch = 500'000;
constexpr std::int32_t kSmallBatch = 1000;  // for a database that holds no more in one statement

// Both searches take the same filter; only the source of the rows differs.
HRESULT openRows(ITable* table, ISelectionSet* selection, IQueryFilter* filter, ICursor** rows) {
  return selection ? selection->Search(filter, VARIANT_FALSE, rows)
                   : table->Search(filter, VARIANT_FALSE, rows);
}

// All ids are collected before the first row goes, so that a cancel deletes nothing.
HRESULT collect(ITable* table, ISelectionSet* selection, ITrackCancel* cancel,
                std::vector<std::int32_t>& ids) {
  const ReadsOn readsOn;
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  BString idField;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  if (!filter) return E_FAIL;
  RETURN_IF_FAILED(table->get_OIDFieldName(idField.out()));
  // Only the id is read, so wide rows and shapes are not fetched just to be deleted.
  RETURN_IF_FAILED(filter->put_SubFields(idField));
  RETURN_IF_FAILED(openRows(table, selection, filter.get(), rows.out()));
  if (!rows) return E_FAIL;
  HRESULT next = S_OK;
  // The loop ends on any code but S_OK. The end of the rows is a success code and a real error is
  // not, which the return below tells apart.
  while ((next = rows->NextRow(row.out())) == S_OK) {
    RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(cancel, nullptr));
    std::int32_t id = -1;
    RETURN_IF_FAILED(row->get_OID(&id));
    ids.push_back(id);
  }
  return FAILED(next) ? next : S_OK;
}

// A selection made outside of the edit session counts as not edited even if the workspace is, and
// then the rows go by DeleteRows in a transaction.
bool isBeingEdited(IWorkspace* workspace, ISelectionSet* selection) {
  const auto edit = query<IWorkspaceEdit>(workspace);
  VARIANT_BOOL editing = VARIANT_FALSE;
  return edit && !query<ISelectionOutsideEdit>(selection) && SUCCEEDED(edit->IsBeingEdited(&editing)) &&
         editing;
}

HRESULT deleteBatch(ITableSetDelete& deletion, bool editing, const FoundRows& found,
                    std::span<const std::int32_t> ids) {
  return answer([&] {
    // The set is built anew for every batch, and through found, which knows what the rows were
    // when they were found.
    const auto set = found.setOf(ids);
    return editing ? deletion.DeleteRowsInEditSession(set.get()) : deletion.DeleteRows(set.get());
  });
}

// Behind this question the rows are gone: in a folder they are already. What was deleted before a failure stays so, and
// is counted: nobody would know it otherwise.
HRESULT finish(Transaction& all, HRESULT result, std::size_t count, ITrackCancel* cancel) {
  // Asked only while a transaction is open, since only then can a cancel still bring the rows
  // back.
  if (SUCCEEDED(result) && all.isOpen()) result = GPFunctionBase::CheckTrackCancel(cancel, nullptr);
  if (result == E_ABORT) return result;  // the transaction goes with its owner
  if (SUCCEEDED(result)) return answer([&] { all.commit(); });
  const String why = takeErrorText();
  // After a failure the earlier batches are committed too. If that fails, or nothing had been
  // deleted, the added sentence would be untrue and is left off.
  const bool areGone = SUCCEEDED(answer([&] { all.commit(); })) && count > 0;
  const String words =
      String::formatted(L" %s rows were deleted before that, and stay so.", std::to_wstring(count));
  return reportError(result, (areGone ? why + words : why).view());
}

// One transaction for all batches: what follows from the rows, as the spatial index, is written once, and nobody else
// changes them.
HRESULT deleteInBatches(ITable* table, ITableSetDelete& deletion, ISelectionSet* selection,
                        const FoundRows& found, ITrackCancel* cancel) {
  std::vector<std::int32_t> ids;
  RETURN_IF_FAILED(collect(table, selection, cancel, ids));
  const auto workspace = workspaceOf(table);
  const bool editing = isBeingEdited(workspace.get(), selection);
  // Access databases get the small batches.
  const bool small = outputs::factoryClassOf(workspace.get()) == CLSID_AccessWorkspaceFactory;
  const auto batch = static_cast<std::size_t>(small ? kSmallBatch : kBatch);
  Transaction all;
  std::shared_ptr<void> held;
  // An edit session keeps its own record of changes, so no transaction is opened in it. The hold
  // is declared after the transaction and therefore released before it, but not until finish has
  // run.
  if (!editing && !ids.empty())
    RETURN_IF_FAILED(answer([&] { all = Transaction(workspace.get()), held = found.hold(ids); }));
  HRESULT deleted = S_OK;
  std::size_t count = 0;
  while (SUCCEEDED(deleted) && count < ids.size()) {
    // For 1,200,000 ids the slices are 500,000, 500,000 and 200,000. If the third fails, count is
    // 1,000,000, and that is what finish reports.
    const auto next = std::span(ids).subspan(count, std::min(batch, ids.size() - count));
    deleted = deleteBatch(deletion, editing, found, next);
    // Raised only after success, as it is both the start of the next slice and the number told to
    // the user.
    if (SUCCEEDED(deleted)) count += next.size();
  }
  return finish(all, deleted, count, cancel);
}

HRESULT deleteOneByOne(ITable* table, ISelectionSet* selection, IQueryFilter* condition,
                       ITrackCancel* cancel) {
  const auto updatable = query<ISelectionSetUpdate>(selection);
  Transaction all;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  RETURN_IF_FAILED(answer([&] { all = Transaction(workspaceOf(table).get()); }));
  // Update cursors can delete at their position. A selection that offers none is searched instead,
  // and each row then deletes itself.
  if (updatable)
    RETURN_IF_FAILED(updatable->Update(condition, VARIANT_FALSE, rows.out()));
  else if (selection)
    RETURN_IF_FAILED(selection->Search(condition, VARIANT_FALSE, rows.out()));
  else
    RETURN_IF_FAILED(table->Update(condition, VARIANT_FALSE, rows.out()));
  if (!rows) return E_FAIL;
  const bool byRow = selection && !updatable;
  HRESULT next = S_OK;
  std::size_t count = 0;
  for (; (next = rows->NextRow(row.out())) == S_OK; ++count) {
    // A cancel lands in the same variable as a failed deletion, so both leave the loop before the
    // row is counted.
    next = GPFunctionBase::CheckTrackCancel(cancel, nullptr);
    if (SUCCEEDED(next)) next = byRow ? row->Delete() : rows->DeleteRow();
    if (FAILED(next)) break;
  }
  // A loop that ran to its end leaves a success code here. Deletions through the cursor may still
  // be buffered and are written before finish commits.
  if (SUCCEEDED(next) && !byRow) next = rows->Flush();
  return finish(all, next, count, cancel);
}

}  // namespace

HRESULT DeleteRowsInPlace(ITable* table, ISelectionSet* selection, const FoundRows& found,
                          ITrackCancel* cancel) {
  const auto base = firstTableOf(table);
  if (!base) return E_FAIL;
  const auto deletion = query<ITableSetDelete>(base);
  const HRESULT deleted =
      deletion ? deleteInBatches(base.get(), *deletion, selection, found, cancel) : DISP_E_OVERFLOW;
  if (deleted != DISP_E_OVERFLOW) return deleted;
  // Ids that have no room in a set: nothing is deleted yet. Those of a join are its first table's, which alone is written.
  ComPtr<ISelectionSet> rows(selection);
  // The selection belongs to the join, whereas the rows are deleted from the base table, so its
  // ids are selected there anew.
  if (rows && !isSameObject(base.get(), table))
    RETURN_IF_FAILED(answer([&] { rows = selectionIn(*base, idSetOf(selection).get()); }));
  return deleteOneByOne(base.get(), rows.get(), found.condition(), cancel);
}

}  // namespace qiro
