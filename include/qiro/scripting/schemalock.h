// Whether the schema of a dataset or workspace can be changed now.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

// "TRUE", "FALSE" while somebody else has the data open, "ERROR" for what has no schema to lock.
const wchar_t* testSchemaLock(IUnknown* data);

// A script's host is asked for it as for a property of the data.
inline constexpr wchar_t kSchemaLockProperty[] = L"SchemaLock";

}  // namespace qiro
