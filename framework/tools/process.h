// What models and results ask of the processes in them (CLSID_MdProcess).
#pragma once

#include "framework/parameters/variables.h"
#include "platform/gp/result.h"

namespace qiro {

// Puts others in the place of the variables in its parameters. Its tool need not be there.
void exchangeVariables(IMdProcess* process, const VariableExchange& exchange);

// What a result keeps of its run: the parameters themselves, into which the run writes, and its settings.
ComPtr<IMdProcess> processOfRun(IGPTool* tool, IArray* parameters, IGPMessages* messages,
                                IGPEnvironmentManager* settings);

}  // namespace qiro
