// Conditions from outside: they speak of the fields that their sender sees, and of nothing else.
#pragma once

#include "platform/geodatabase/store/condition.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// Throws for a query inside the condition, and for a column that is none of the fields: databases have some
// that no list shows, such as "rowid" and "ctid".
void refuseHidden(const Expression& condition, const std::vector<FieldInfo>& fields);

}  // namespace qiro::store
