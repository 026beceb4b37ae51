// What models and results ask of the processes in them (CLSID_MdProcess).
#pragma once

#include <functional>

#include "framework/parameters/variables.h"
#include "platform/gp/result.h"

namespace qiro {

// Puts others in the place of the variables in its parameters. Its tool need not be there.
void exchangeVariables(IMdProcess* process, const VariableExchange& exchange);

// Visits what its parameters hold, in the order in which it is stored. Its tool need not be there.
void forEachValue(IMdProcess* process, const std::function<void(const ComPtr<IGPValue>&)>& visit);

// Parameters for one run of a call, which tell afterwards what the run has understood of the values, and so which data was
// read. The call keeps its inputs as they were given: it may run again, with other settings, and change meanwhile.
ComPtr<IArray> parametersOfRun(IMdProcess& call);
// The outputs of the call lead to what that run has made. The next one begins with what was given again.
void takeOutputs(IMdProcess& call, IArray* ofRun);

// What a result keeps of its run: the parameters themselves, into which the run writes, and its settings.
ComPtr<IMdProcess> processOfRun(IGPTool* tool, IArray* parameters, IGPMessages* messages,
                                IGPEnvironmentManager* settings);

}  // namespace qiro
