// What models ask of the processes in them (CLSID_MdProcess).
#pragma once

#include "framework/parameters/variables.h"
#include "platform/gp/result.h"

namespace qiro {

// Puts others in the place of the variables in its parameters. Its tool need not be there.
void exchangeVariables(IMdProcess* process, const VariableExchange& exchange);

}  // namespace qiro
