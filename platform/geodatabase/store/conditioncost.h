// What a condition costs for each row, found out from its text. A few letters can stop a service and fill its memory:
// each hex(…) makes a value of twice the length. Those of clients have limits; what they read of a table, such as large
// shapes, has none.
#pragma once

#include "platform/geodatabase/condition.h"

namespace qiro::store {

// Throws, with the limit that is passed.
void refuseCostly(const Expression& condition);

}  // namespace qiro::store
