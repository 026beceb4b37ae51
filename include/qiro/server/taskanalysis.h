// Examines the tools of a toolbox before they are packaged or published.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/gp/messages.h"
#include "platform/gp/toolbox.h"

namespace qiro::GeoprocessingUtil {

// The options of analyzers, as a set of properties.
void SetAnalyzerProps(bool package, bool toolMessages, bool outputAsMapService, bool convert, bool runtime,
                      IPropertySet** options);
// Whatever the set does not hold as a boolean is false. Pointers may be null.
void GetAnalyzerProps(IPropertySet* options, bool* package, bool* toolMessages, bool* outputAsMapService,
                      bool* convert, bool* runtime, bool* byReference);

// What is found becomes messages. `hasErrors` is also true when the analysis did not come to its end: a
// message says why. Always S_OK.
HRESULT AnalyzeTasksForExecution(IGPToolbox* tasks, bool package, bool runtime, bool convert,
                                 IGPMessages* messages, bool* hasErrors);

}  // namespace qiro::GeoprocessingUtil
