// A tool with the values of one call, as the geoprocessor runs it here and as it goes to a host.
#pragma once

#include "platform/gp/result.h"

namespace qiro::scripting {

// Null when the tool cannot say its parameters. Values that the script did not give stay marked so: a tool
// may choose its own for them.
ComPtr<IMdProcess> processOf(IGPTool* tool, IArray* parameters);

// What a script may leave to the validation: derived outputs, and optional inputs that it has not given.
bool isLeftOpen(IGPParameter* parameter);

// After a run what was left open takes its place among the parameters, and outputs whose names held
// variables. After a validation all of the process's parameters do: it may have completed any of them.
void takeOutputs(IMdProcess* process, IArray* parameters, bool validated);

}  // namespace qiro::scripting
