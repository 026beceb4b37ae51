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

HRESULT GPPerformDelete(IGPValue* input, ITable* inputTable, ISelectionSet* selection, ITable* output,
                        const BaseArray<FieldMapObject*>& records, IGPMessages* messages,
                        IGPEnvironmentManager* environments, ITrackCancel* cancel,
                        IStepProgressor* progressor) {
  if (!inputTable) return E_FAIL;
  ComPtr<ISelectionSet> rows, kept;
  ComPtr<ITable> decoded;
  ComPtr<IQueryFilter> filter;
  if (input)
    RETURN_IF_FAILED(GPFunctionBase::DecodeTableView(input, create<IGPUtilities>(CLSID_GPUtilities).get(),
                                                     decoded.out(), filter.out()));
  std::optional<FoundRows> found;
  RETURN_IF_FAILED(answer([&] { found.emplace(inputTable, filter.get()); }));
  const Rows wanted{input, inputTable, filter.get(), selection, environments};
  RETURN_IF_FAILED(wanted.select(rows));
  // A layer without a selection still shows only the rows of its condition or join: no others may go.
  if (!rows && filter) RETURN_IF_FAILED(MakeSelectionSet(inputTable, filter.get(), rows.out()));
  if (!rows && query<IRelQueryTable>(inputTable))
    RETURN_IF_FAILED(
        inputTable->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, rows.out()));
  if (!output || isSameObject(output, inputTable))
    return DeleteRowsInPlace(inputTable, rows.get(), *found, cancel);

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
