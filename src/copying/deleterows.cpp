#include "src/copying/deleterows.h"

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/transaction.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

constexpr std::int32_t kBatch = 500'000;
constexpr std::int32_t kSmallBatch = 1000;  // for a database that holds no more in one statement

HRESULT openRows(ITable* table, ISelectionSet* selection, IQueryFilter* filter, ICursor** rows) {
  return selection ? selection->Search(filter, VARIANT_FALSE, rows)
                   : table->Search(filter, VARIANT_FALSE, rows);
}

// All ids are collected before the first row goes, so that a cancel deletes nothing.
HRESULT collect(ITable* table, ISelectionSet* selection, ITrackCancel* cancel,
                std::vector<std::int32_t>& ids) {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  BString idField;
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  if (!filter) return E_FAIL;
  RETURN_IF_FAILED(table->get_OIDFieldName(idField.out()));
  RETURN_IF_FAILED(filter->put_SubFields(idField));
  RETURN_IF_FAILED(openRows(table, selection, filter.get(), rows.out()));
  if (!rows) return E_FAIL;
  HRESULT next = S_OK;
  while ((next = rows->NextRow(row.out())) == S_OK) {
    RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(cancel, nullptr));
    std::int32_t id = -1;
    RETURN_IF_FAILED(row->get_OID(&id));
    ids.push_back(id);
  }
  return FAILED(next) ? next : S_OK;
}

bool isBeingEdited(IWorkspace* workspace, ISelectionSet* selection) {
  const auto edit = query<IWorkspaceEdit>(workspace);
  VARIANT_BOOL editing = VARIANT_FALSE;
  return edit && !query<ISelectionOutsideEdit>(selection) && SUCCEEDED(edit->IsBeingEdited(&editing)) &&
         editing;
}

// One transaction for all batches: what follows from the rows, as the spatial index, is written once, and nobody else
// changes them. When a batch fails, those before it are kept all the same.
class AllBatches {
 public:
  AllBatches() = default;
  ~AllBatches() {
    const KeptError why;  // of the batch that failed
    keep();
  }
  AllBatches(const AllBatches&) = delete;
  AllBatches& operator=(const AllBatches&) = delete;

  HRESULT begin(IWorkspace* workspace) {
    return answer([&] { transaction_ = Transaction(workspace); });
  }
  HRESULT keep() {
    return answer([&] { transaction_.commit(); });
  }

 private:
  Transaction transaction_;
};

HRESULT deleteInBatches(ITable* table, ITableSetDelete& deletion, ISelectionSet* selection,
                        const FoundRows& found, ITrackCancel* cancel) {
  std::vector<std::int32_t> ids;
  RETURN_IF_FAILED(collect(table, selection, cancel, ids));
  const auto workspace = workspaceOf(table);
  const bool editing = isBeingEdited(workspace.get(), selection);
  const bool small = outputs::factoryClassOf(workspace.get()) == CLSID_AccessWorkspaceFactory;
  const auto batch = static_cast<std::size_t>(small ? kSmallBatch : kBatch);
  AllBatches all;
  std::shared_ptr<void> held;
  if (!editing && !ids.empty()) {
    RETURN_IF_FAILED(all.begin(workspace.get()));
    RETURN_IF_FAILED(answer([&] { held = found.hold(ids); }));
  }
  for (std::size_t start = 0; start < ids.size(); start += batch) {
    const auto set = create<IFIDSet>(CLSID_FIDSet);
    if (!set) return E_OUTOFMEMORY;
    for (std::size_t i = start; i < std::min(start + batch, ids.size()); ++i)
      RETURN_IF_FAILED(set->Add(ids[i]));
    RETURN_IF_FAILED(editing ? deletion.DeleteRowsInEditSession(set.get()) : deletion.DeleteRows(set.get()));
  }
  return all.keep();
}

HRESULT deleteOneByOne(ITable* table, ISelectionSet* selection, IQueryFilter* condition,
                       ITrackCancel* cancel) {
  const auto updatable = query<ISelectionSetUpdate>(selection);
  ComPtr<ICursor> rows;
  ComPtr<IRow> row;
  if (updatable)
    RETURN_IF_FAILED(updatable->Update(condition, VARIANT_FALSE, rows.out()));
  else if (selection)
    RETURN_IF_FAILED(selection->Search(condition, VARIANT_FALSE, rows.out()));
  else
    RETURN_IF_FAILED(table->Update(condition, VARIANT_FALSE, rows.out()));
  if (!rows) return E_FAIL;
  const bool byRow = selection && !updatable;
  HRESULT next = S_OK;
  while ((next = rows->NextRow(row.out())) == S_OK) {
    RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(cancel, nullptr));
    RETURN_IF_FAILED(byRow ? row->Delete() : rows->DeleteRow());
  }
  RETURN_IF_FAILED(next);
  return byRow ? S_OK : rows->Flush();
}

}  // namespace

HRESULT DeleteRowsInPlace(ITable* table, ISelectionSet* selection, const FoundRows& found,
                          ITrackCancel* cancel) {
  const auto base = firstTableOf(table);
  if (!base) return E_FAIL;
  const auto deletion = query<ITableSetDelete>(base);
  const HRESULT deleted =
      deletion ? deleteInBatches(base.get(), *deletion, selection, found, cancel) : DISP_E_OVERFLOW;
  // Ids that have no room in a set: nothing is deleted yet.
  return deleted == DISP_E_OVERFLOW ? deleteOneByOne(base.get(), selection, found.condition(), cancel)
                                    : deleted;
}

}  // namespace qiro
