// Data types made of other types: lists of one type, tables of several, and a choice among several.
#pragma once

#include "platform/gp/datatype.h"

namespace qiro {

// "GPMultiValue", "GPMultiValue(GPString)", "GPComposite(DETable,DEFeatureClass)": the form under which
// such types are stored. "GPValueTable(GPString,GPLong)" has a column of each. Null for another name.
ComPtr<IGPDataType> listTypeByName(const wchar_t* name);

}  // namespace qiro
