// A tool with the values of one call, as the geoprocessor runs it here and as it goes to a host.
#pragma once

#include "platform/gp/result.h"

namespace qiro::scripting {

// Null when the tool cannot say its parameters. Values that the script did not give stay marked so: a tool
// may choose its own for them.
ComPtr<IMdProcess> processOf(IGPTool* tool, IArray* parameters);

// After a run its derived outputs take their places among the parameters, and those whose names held
// variables. After a validation all of the process's parameters do: it may have completed any of them.
void takeOutputs(IMdProcess* process, IArray* parameters, bool validated);

}  // namespace qiro::scripting
