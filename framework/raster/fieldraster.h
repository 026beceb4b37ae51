// Rasters by their attribute table.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IRaster;

// Its cells are the values of a field, in the rows that meet the clause; cells without such a row are
// missing. Both texts may be null or empty: VALUE, the cells themselves, is the field that rasters have
// without a table. Failures are thrown.
ComPtr<IRaster> rasterByTable(const ComPtr<IRaster>& raster, const wchar_t* fieldName,
                              const wchar_t* whereClause);

}  // namespace qiro
