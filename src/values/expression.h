// Inline variables ("%name%") in the texts and cells of values.
#pragma once

#include "platform/gp/parameter.h"

namespace qiro {

// The value's own text with its variables filled in.
HRESULT ExpandValueText(IGPValue* value, IGPVariableManager* variables, BSTR* text);
// The names of the variables in the value's own text.
HRESULT VariableNamesOfValue(IGPValue* value, IStringArray** names);
// A value of the same data type from the expanded text; null when there was nothing to expand.
HRESULT ResolveValueText(IGPValue* value, IGPVariableManager* variables, IGPValue** resolved);

}  // namespace qiro
