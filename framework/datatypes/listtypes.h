// Data types made of other types: lists of one type, and a choice among several.
#pragma once

#include "platform/gp/datatype.h"

namespace qiro {

// "GPMultiValue", "GPMultiValue(GPString)", "GPComposite(DETable,DEFeatureClass)": the form under which
// such types are stored. Null for another name.
ComPtr<IGPDataType> listTypeByName(const wchar_t* name);

}  // namespace qiro
