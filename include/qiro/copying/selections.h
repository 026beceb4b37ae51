// Selections, the rows that a tool will read, and the progress bar for them.
#pragma once

#include <cstdint>

#include "platform/com/unknown.h"

namespace qiro {

struct IDataset;
struct IEnvelope;
struct IFeatureClass;
struct IGeometry;
struct IGPEnvironmentManager;
struct IGPUtilities;
struct IGPValue;
struct IQueryFilter;
struct ISelectionSet;
struct ISpatialFilter;
struct IStepProgressor;
struct ITable;
struct ITrackCancel;

// A filter's own set of ids decides alone, whatever its condition says. S_FALSE and null for no filter.
HRESULT MakeSelectionSet(ITable* table, IQueryFilter* filter, ISelectionSet** selection);
HRESULT IntersectSelectionSets(ISelectionSet* first, ISelectionSet* second, ISelectionSet** result);
void ClearSelection(IGPUtilities* utilities, IGPValue* value);
// Whether a read has to go through the selection: also where the table is being edited.
bool HasSelection(ITable* table, IQueryFilter* filter);

// `areaOfInterest`: an envelope, the environments, or null. -1 when nobody can tell.
std::int32_t GetTableRowCount(ITable* table, IQueryFilter* filter, IUnknown* areaOfInterest,
                              ITrackCancel* cancel);
std::int32_t GetTableRowCount(IGPValue* value, IUnknown* areaOfInterest, ITrackCancel* cancel);
std::int32_t GetMaximumOID(ITable* table);  // 0 for no rows, and where it has more than 32 bits
bool HasLargeIds(ITable* table);            // some have more than 32 bits

// The cancel tracker's progress bar, shown from 0 to the number of steps. S_FALSE and null without one.
HRESULT GetStepProgressor(ITrackCancel* cancel, std::int32_t steps, IStepProgressor** progressor);
HRESULT GetTableProgressor(ITrackCancel* cancel, ITable* table, IQueryFilter* filter,
                           IUnknown* areaOfInterest, IStepProgressor** progressor);
HRESULT GetTableProgressor(ITrackCancel* cancel, IGPValue* value, IUnknown* areaOfInterest,
                           IStepProgressor** progressor);

}  // namespace qiro
