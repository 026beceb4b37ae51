// The scratch folder and geodatabase, for what tools keep for a while.
#pragma once

#include "platform/gp/value.h"
#include "platform/text/string.h"

namespace qiro {

// The value of "scratchFolder" or "scratchGDB", made where it does not exist: in the scratch workspace
// when that is a folder, beside it when it is a database, else in the folder for temporary files. Null
// for other names and when it cannot be made.
ComPtr<IGPValue> scratchPlace(const wchar_t* name, const String& scratchWorkspace);

}  // namespace qiro
