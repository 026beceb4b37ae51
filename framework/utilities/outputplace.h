// Whether a new table or feature class can be made where a tool is to make one. No tool should find out after
// its work that there is no place for its output.
#pragma once

#include "platform/gp/utilities.h"
#include "platform/text/string.h"

namespace qiro {

// Writes the first fault into the message. `type` is that of the parameter, since the value may describe what
// is there now; `label` is what the user calls it.
void testOutputPlace(IGPUtilities& utilities, IGPDataType* type, IGPValue& output, const String& label,
                     IGPMessage& message);

}  // namespace qiro
