// Whether a new table or feature class can be made where a tool is to make one. No tool should find out after
// its work that there is no place for its output.
#pragma once

#include "platform/gp/utilities.h"
#include "platform/text/string.h"

namespace qiro {

// Writes the first fault into the message; `label` is what the user calls the parameter.
void testOutputPlace(IGPUtilities& utilities, IGPValue& output, const String& label, IGPMessage& message);

}  // namespace qiro
