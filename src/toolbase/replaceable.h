// Whether an output may take the place of what lies there already. Validations ask before a run, and
// GPFunctionBase::DeleteOutput when it comes to it.
#pragma once

#include "platform/gp/utilities.h"

namespace qiro {

// An output takes the place of its like: a table or feature class that of another one, a raster that of a
// raster, anything else that of a single thing, never that of a folder or a geodatabase with all that is in
// it.
bool mayReplace(IDataElement& output, IUnknown* existing);

// Somebody edits it, or has asked that it stays.
bool isInUse(IUnknown* dataset);

// Fails when somebody else holds the dataset, where the options ask for the test.
HRESULT proveUnused(IGPUtilities& utilities, IUnknown* dataset);

}  // namespace qiro
