// Whether tools that administer databases on servers can work in a package: they need their databases, and
// those must be registered with the server that will run them.
#pragma once

#include "platform/com/array.h"
#include "platform/gp/toolbox.h"

namespace qiro::GeoprocessingUtil {

// True for all other tools. Without `parameterValues` the texts in the tool's script count, as its parser
// found them (IScriptFinding); both may be null. `skipServerCheck`: no server is asked, and the answer is the
// opposite of `refuseWhenSkipped`. `registeredDataFound`: a text names data that the server has registered.
bool CanPackagePLDBasedTool(IGPTool* tool, short skipServerCheck, short refuseWhenSkipped,
                            IArray* parameterValues, IArray* scriptFindings, bool& registeredDataFound);

}  // namespace qiro::GeoprocessingUtil
