// What a test reads of a list of messages.
#pragma once

#include <string>

#include "platform/gp/messages.h"

namespace qiro::test {

// The codes of the messages in their order, joined by blanks.
std::string codesOf(IGPMessages* messages);
std::string textOf(IGPMessages* messages, std::int32_t index);

}  // namespace qiro::test
