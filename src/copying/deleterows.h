// Takes rows out of their table, many at a time.
#pragma once

#include "platform/geodatabase/foundrows.h"
#include "platform/geodatabase/selection.h"
#include "platform/geodatabase/table.h"

namespace qiro {

// The selected rows, or all for null, as far as they still are what was found. Of a join, those of its left-most table.
HRESULT DeleteRowsInPlace(ITable* table, ISelectionSet* selection, const FoundRows& found,
                          ITrackCancel* cancel);

}  // namespace qiro
