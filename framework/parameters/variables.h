// Variables of models, wherever they stand in a value: as the value itself, as an item of a list, or in a
// cell of a table.
#pragma once

#include <functional>

#include "platform/gp/parameter.h"

namespace qiro {

// A variable that says the same.
ComPtr<IGPVariable> copyOfVariable(IGPVariable* variable);

// Puts others in the place of the variables that a value holds. Lists and tables are changed.
using VariableExchange = std::function<ComPtr<IGPVariable>(IGPVariable* variable)>;
ComPtr<IGPValue> exchangeVariables(ComPtr<IGPValue> value, const VariableExchange& exchange);

}  // namespace qiro
