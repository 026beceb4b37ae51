// Rasters as their attribute tables show them.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IRaster;

// For each cell the number that the field holds for its value. Cells are missing where the table has no row
// for them, or only one that does not meet the condition (SQL; null for all rows). Failures are thrown.
ComPtr<IRaster> rasterByTable(IRaster* raster, const wchar_t* field, const wchar_t* condition);

}  // namespace qiro
