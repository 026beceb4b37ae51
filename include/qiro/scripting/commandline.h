// The parameters of a tool call: the text with which a script would make it, and what depends on what.
#pragma once

#include "platform/gp/toolbox.h"
#include "platform/gp/utilities.h"
#include "platform/text/string.h"

namespace qiro::GeoprocessingUtil {

// In script syntax: tovask.Buffer_analysis(in_features="/data/roads", distance="5 Meters"); else the older
// Buffer_analysis /data/roads '5 Meters'. For display and history; nobody runs it.
String GenerateCommandLine(IGPUtilities* utilities, IGPTool* tool, IArray* parameters, bool scriptSyntax);

// By name, without regard to case; S_OK and null when there is none.
HRESULT GetDependentValue(IArray* parameters, const wchar_t* name, IGPValue** value);
HRESULT GetDependentParameter(IArray* parameters, const wchar_t* name, IGPParameter** parameter);
// Of all that a parameter depends on; null when there is nothing.
HRESULT GetDependentValues(IArray* parameters, IGPParameter* parameter, IArray** values);
HRESULT GetDependentParameters(IArray* parameters, IGPParameter* parameter, IArray** dependents);
// S_FALSE when no input names data.
HRESULT GetFirstDatasetInputValue(IArray* parameters, IGPValue** value);

}  // namespace qiro::GeoprocessingUtil
