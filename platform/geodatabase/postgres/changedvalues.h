// What a column makes of values that it takes: numeric(8,2) rounds 1.234. Whoever copies, or writes by a cursor, is told.
#pragma once

#include "platform/geodatabase/postgres/tableschema.h"

namespace qiro::store::postgres {

void countChange(const Cell& value, const ServerColumn& column, const std::wstring& field);

}  // namespace qiro::store::postgres
