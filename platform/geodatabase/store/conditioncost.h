// What a condition costs for each row, found out from its text. A few letters can stop a service and fill its memory:
// each hex(…) makes a value of twice the length. What clients write has limits. What they read of a table, such as large
// shapes, has none, nor has what the tool itself says around their words.
#pragma once

#include "platform/geodatabase/condition.h"

namespace qiro::store {

// Throw, with the limit that is passed: for a condition that a client sends as such, and for one of a tool that runs for
// him, in which some parts are his.
void refuseCostly(const Expression& condition);
void refuseCostlyOfClient(const Expression& condition);

}  // namespace qiro::store
