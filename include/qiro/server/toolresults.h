// Results as the framework shows them, made of processes that have run.
#pragma once

#include "platform/gp/result.h"
#include "platform/gp/utilities.h"

namespace qiro::GeoprocessingUtil {

// Fills a result with the tool, parameters, messages and outputs of a process. `status` is how the run ended;
// the result's own is 1 after warnings and a failure after errors. Without a process the result's own one
// counts.
HRESULT PopulateGPResult(IGPUtilities* utilities, IGeoProcessorResult* result, IMdProcess* process,
                         std::int32_t status);

// A result for each process of a stored result. Its layers and tables become known to all tools, unless there
// are some of the same names.
HRESULT UnpackGeoprocessingResult2(IGPUtilities* utilities, const wchar_t* path, IArray** results);

}  // namespace qiro::GeoprocessingUtil
