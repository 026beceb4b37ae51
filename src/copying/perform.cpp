// The rows of a copy or a deletion: which ones, and what becomes of them.
#include <optional>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geometry/geometry.h"
#include "qiro/copying/copyfeatures.h"
#include "qiro/copying/selections.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/copying/copyrows.h"
#include "src/copying/deleterows.h"

namespace qiro {
namespace {

// An input, what its layer shows of it, and what the caller chose.
struct Rows {
  IGPValue* value;  // may be null
  ITable* table;
  IQueryFilter* filter;   // of the value; may be null
  ISelectionSet* chosen;  // may be null
  IGPEnvironmentManager* environments;

  // The rows that the input selects, under the environments, and of them the chosen ones; null for all that
  // pass the filter.
  HRESULT select(ComPtr<ISelectionSet>& rows) const;
  // The same for a deletion: null only where all rows of the table are meant.
  HRESULT meant(ComPtr<ISelectionSet>& rows) const;
};

HRESULT Rows::select(ComPtr<ISelectionSet>& rows) const {
  ComPtr<ISelectionSet> own;
  if (value) {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    if (!utilities) return E_FAIL;
    RETURN_IF_FAILED(utilities->GetSelectionSet(value, environments, own.out()));
  }
  // A choice may go beyond what the layer shows.
  if (!own && chosen && filter) RETURN_IF_FAILED(MakeSelectionSet(table, filter, own.out()));
  rows = own ? own : ComPtr<ISelectionSet>(chosen);
  return own && chosen ? IntersectSelectionSets(own.get(), chosen, rows.out()) : S_OK;
}

// A layer without a selection still shows only the rows of its condition or join: no others may go.
HRESULT Rows::meant(ComPtr<ISelectionSet>& rows) const {
  RETURN_IF_FAILED(select(rows));
  if (!rows && filter) return MakeSelectionSet(table, filter, rows.out());
  if (!rows && query<IRelQueryTable>(table))
    return table->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, rows.out());
  return S_OK;
}

// What the value's layer shows; null for all.
HRESULT shownBy(IGPValue* value, ComPtr<IQueryFilter>& filter) {
  ComPtr<ITable> table;
  if (!value) return S_OK;
  return GPFunctionBase::DecodeTableView(value, create<IGPUtilities>(CLSID_GPUtilities).get(), table.out(),
                                         filter.out());
}

// None, where everything counts as selected.
HRESULT allBut(ISelectionSet* selected, ITable* table, ComPtr<ISelectionSet>& others) {
  ComPtr<ISelectionSet> all;
  const auto option = selected ? qiroSelectionOptionNormal : qiroSelectionOptionEmpty;
  RETURN_IF_FAILED(table->Select(nullptr, qiroSelectionTypeIDSet, option, nullptr, all.out()));
  others = all;
  return selected ? all->Combine(selected, qiroSetDifference, others.out()) : S_OK;
}

}  // namespace

HRESULT GPPerformCopy(IGPValue* input, ITable* inputTable, ISelectionSet* selection, IQueryFilter* filter,
                      ITable* output, VARIANT_BOOL hasSubtype, std::int32_t subtypeCode,
                      const BaseArray<FieldMapObject*>& records, bool editing, IGPMessages* messages,
                      IGPEnvironmentManager* environments, ITrackCancel* cancel,
                      IStepProgressor* progressor) {
  return CopyChosenRows(input, {.input = inputTable,
                                .selection = selection,
                                .filter = filter,
                                .output = output,
                                .hasSubtype = hasSubtype != VARIANT_FALSE,
                                .subtypeCode = subtypeCode,
                                .records = records,
                                .editing = editing,
                                .messages = messages,
                                .environments = environments,
                                .cancel = cancel,
                                .progressor = progressor});
}

HRESULT CopyChosenRows(IGPValue* input, CopyTask task) {
  ComPtr<ISelectionSet> rows;
  const Rows wanted{input, task.input, task.filter, task.selection, task.environments};
  RETURN_IF_FAILED(wanted.select(rows));
  task.selection = rows.get();
  return PerformCopyRows(task);
}

HRESULT CopyOtherRows(IGPValue* input, CopyTask task) {
  ComPtr<IQueryFilter> filter;
  ComPtr<ISelectionSet> deleted, rows;
  RETURN_IF_FAILED(shownBy(input, filter));
  const Rows chosen{input, task.input, filter.get(), task.selection, task.environments};
  RETURN_IF_FAILED(chosen.meant(deleted));
  RETURN_IF_FAILED(allBut(deleted.get(), task.input, rows));
  task.selection = rows.get();
  task.filter = nullptr;
  return PerformCopyRows(task);
}

HRESULT GPPerformDelete(IGPValue* input, ITable* inputTable, ISelectionSet* selection, ITable* output,
                        const BaseArray<FieldMapObject*>& records, IGPMessages* messages,
                        IGPEnvironmentManager* environments, ITrackCancel* cancel,
                        IStepProgressor* progressor) {
  if (!inputTable) return E_FAIL;
  if (output && !isSameObject(output, inputTable)) {
    // Rows keep the subtype that they have: it is a field like the others.
    return CopyOtherRows(input, {.input = inputTable,
                                 .selection = selection,
                                 .filter = nullptr,
                                 .output = output,
                                 .records = records,
                                 .messages = messages,
                                 .environments = environments,
                                 .cancel = cancel,
                                 .progressor = progressor});
  }
  ComPtr<IQueryFilter> filter;
  ComPtr<ISelectionSet> rows;
  std::optional<FoundRows> found;
  RETURN_IF_FAILED(shownBy(input, filter));
  RETURN_IF_FAILED(answer([&] { found.emplace(inputTable, filter.get()); }));
  const Rows chosen{input, inputTable, filter.get(), selection, environments};
  RETURN_IF_FAILED(chosen.meant(rows));
  return DeleteRowsInPlace(inputTable, rows.get(), *found, cancel);
}

}  // namespace qiro
