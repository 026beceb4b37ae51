// Families of data types, and variables of scripts: what is asked when a script tool is rewritten.
#pragma once

#include "platform/com/array.h"
#include "platform/gp/datatype.h"

namespace qiro::GeoprocessingUtil {

// A type that takes several, or lists, is one of the family when a member is.
bool IsExpressionDataType(IGPDataType* dataType);
bool IsFieldDataType(IGPDataType* dataType);
bool IsLayerOrTableViewType(IGPDataType* dataType);

// The new name of a variable among the findings of a script parser; names count with their letter case. The
// text is the caller's.
bool FindVariable(const wchar_t* name, IArray* findings, BSTR* value);

}  // namespace qiro::GeoprocessingUtil
