// Conditions from outside: they speak of the fields that their sender sees, and of nothing else.
#pragma once

#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// The condition, or the order, with the fields' own names in it: the table behind them may have a hidden
// field that differs in the case of its letters alone. Throws for a query inside, for texts that would be read
// as dates, and for a column that is none of the fields: databases have some that no list shows, such as "rowid"
// and "ctid".
std::wstring conditionOver(const TableInfo& shown, std::wstring_view condition);
std::wstring orderOver(const TableInfo& shown, std::wstring_view order);
// Throws for a condition with a query inside, and for one that is too much work. What is no condition passes.
void requireHarmless(std::wstring_view condition);

}  // namespace qiro::store
