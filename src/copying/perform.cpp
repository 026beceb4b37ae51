// The rows of a copy or a deletion: which ones, and what becomes of them.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "qiro/copying/copyfeatures.h"
#include "qiro/copying/selections.h"
#include "src/copying/deleterows.h"
#include "src/copying/rowcopy.h"

namespace qiro {
namespace {

// What the input selects, under the environments, of the rows that the caller chose. Null for all.
HRESULT rowsToProcess(IGPUtilities* utilities, IGPValue* input, ISelectionSet* chosen,
                      IGPEnvironmentManager* environments, ComPtr<ISelectionSet>& rows) {
  if (!utilities) return E_FAIL;
  ComPtr<ISelectionSet> selected;
  if (input) RETURN_IF_FAILED(utilities->GetSelectionSet(input, environments, selected.out()));
  rows = selected ? selected : ComPtr<ISelectionSet>(chosen);
  return selected && chosen ? IntersectSelectionSets(selected.get(), chosen, rows.out()) : S_OK;
}

// A layer without a selection still shows only the rows of its condition: no others may go.
HRESULT rowsOfCondition(IGPUtilities* utilities, IGPValue* input, ITable* table,
                        ComPtr<ISelectionSet>& rows) {
  ComPtr<ITable> decoded;
  ComPtr<IQueryFilter> filter;
  if (!input) return S_OK;
  RETURN_IF_FAILED(utilities->DecodeTableView(input, decoded.out(), filter.out()));
  return filter ? MakeSelectionSet(table, filter.get(), rows.out()) : S_OK;
}

// All rows but the selected ones; none of them where everything counts as selected.
HRESULT rowsToKeep(ITable* table, ISelectionSet* selected, ComPtr<ISelectionSet>& kept) {
  ComPtr<ISelectionSet> all;
  const auto option = selected ? qiroSelectionOptionNormal : qiroSelectionOptionEmpty;
  RETURN_IF_FAILED(table->Select(nullptr, qiroSelectionTypeIDSet, option, nullptr, all.out()));
  kept = all;
  return selected ? all->Combine(selected, qiroSetDifference, kept.out()) : S_OK;
}

}  // namespace

HRESULT GPPerformCopy(IGPValue* input, ITable* inputTable, ISelectionSet* selection, IQueryFilter* filter,
                      ITable* output, VARIANT_BOOL hasSubtype, std::int32_t subtypeCode,
                      const BaseArray<FieldMapObject*>& records, bool editing, IGPMessages* messages,
                      IGPEnvironmentManager* environments, ITrackCancel* cancel,
                      IStepProgressor* progressor) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<ISelectionSet> rows;
  RETURN_IF_FAILED(rowsToProcess(utilities.get(), input, selection, environments, rows));
  return PerformCopyRows({.input = inputTable,
                          .selection = rows.get(),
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

HRESULT GPPerformDelete(IGPValue* input, ITable* inputTable, ISelectionSet* selection, ITable* output,
                        const BaseArray<FieldMapObject*>& records, IGPMessages* messages,
                        IGPEnvironmentManager* environments, ITrackCancel* cancel,
                        IStepProgressor* progressor) {
  if (!inputTable) return E_FAIL;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<ISelectionSet> rows, kept;
  RETURN_IF_FAILED(rowsToProcess(utilities.get(), input, selection, environments, rows));
  if (!rows) RETURN_IF_FAILED(rowsOfCondition(utilities.get(), input, inputTable, rows));
  if (!output || isSameObject(output, inputTable)) return DeleteRowsInPlace(inputTable, rows.get(), cancel);

  // Rows keep the subtype that they have: it is a field like the others.
  RETURN_IF_FAILED(rowsToKeep(inputTable, rows.get(), kept));
  return PerformCopyRows({.input = inputTable,
                          .selection = kept.get(),
                          .filter = nullptr,
                          .output = output,
                          .records = records,
                          .messages = messages,
                          .environments = environments,
                          .cancel = cancel,
                          .progressor = progressor});
}

}  // namespace qiro
