// The result of a run as scripts see it.
#pragma once

#include "platform/com/dispatch.h"
#include "platform/gp/result.h"

namespace qiro {

// It stays an IGeoProcessorResult, and can be an argument of another run: its first output is meant then.
//
//   result = gp.Buffer_analysis("roads", "zones", 10)
//   print(result.ReturnValue, result.GetMessages())
ComPtr<IDispatch> scriptResultOf(ComPtr<IGeoProcessorResult> result);

}  // namespace qiro
