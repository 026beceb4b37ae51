// The engine behind copy, append and delete: rows of tables, layers and selections into new or existing
// outputs, or out of their table.
//
//   GPCopyDeleteFeatures(utilities, input, output, false, false, qiroCopyToFeatureClass, L"", -1, -1, -1,
//                        messages, environments, cancel);
//
// What cannot be copied is told in the messages, row by row for features. An output that the call made
// goes again when it fails or is cancelled.
#pragma once

#include "platform/gp/utilities.h"
#include "qiro/outputs/fieldmap.h"

namespace qiro {

struct IPropertySet;
struct IStepProgressor;

enum qiroCopyOutputKind : std::int32_t {
  qiroCopyToTable = 1,
  qiroCopyToFeatureClass = 2,
  qiroCopyToRasterCatalog = 3,
};

// `output`: a value with the path, or the open dataset; null deletes rows in their own table.
// `subtypeName`: a subtype of the output for all rows, while `editing` (the caller then runs the edit
// session). `selection`: of the rows that the input selects, only these. `fieldInfo`: which fields go over,
// and under which names. `options`: domains by the names of input fields; their words go into fields "d_…".
HRESULT GPCopyDeleteFeaturesEx(IGPUtilities* utilities, IGPValue* input, IUnknown* output,
                               const wchar_t* subtypeName, bool deleteRows, bool editing,
                               std::int32_t outputKind, bool checkInputOutput, ISelectionSet* selection,
                               IGPFieldInfo* fieldInfo, const wchar_t* keyword, double grid1, double grid2,
                               double grid3, IGPMessages* messages, IGPEnvironmentManager* environments,
                               ITrackCancel* cancel, IStepProgressor* progressor, IPropertySet* options);
HRESULT GPCopyDeleteFeatures(IGPUtilities* utilities, IGPValue* input, IGPValue* output, bool deleteRows,
                             bool editing, std::int32_t outputKind, const wchar_t* keyword, double grid1,
                             double grid2, double grid3, IGPMessages* messages,
                             IGPEnvironmentManager* environments, ITrackCancel* cancel);

// The rows alone, with new ids, into an open table. `records` say which output field takes which input field.
HRESULT GPPerformCopy(IGPValue* input, ITable* inputTable, ISelectionSet* selection, IQueryFilter* filter,
                      ITable* output, VARIANT_BOOL hasSubtype, std::int32_t subtypeCode,
                      const BaseArray<FieldMapObject*>& records, bool editing, IGPMessages* messages,
                      IGPEnvironmentManager* environments, ITrackCancel* cancel, IStepProgressor* progressor);
// Deletes the selected rows; with an output, writes all others there and leaves the input alone.
HRESULT GPPerformDelete(IGPValue* input, ITable* inputTable, ISelectionSet* selection, ITable* output,
                        const BaseArray<FieldMapObject*>& records, IGPMessages* messages,
                        IGPEnvironmentManager* environments, ITrackCancel* cancel,
                        IStepProgressor* progressor);

// Error 572, at the output's message, when two values of a tool name the same data. For UpdateMessages of a
// tool that copies: its output would take the place of what it has to read.
HRESULT CheckOutputIsNotInput(IArray* values, std::int32_t input, std::int32_t output, IGPMessages* messages);

// For an output that a failed call has made. The error that is pending stays the first one.
void DeleteOutputButKeepErrors(IDataset* dataset);

}  // namespace qiro
