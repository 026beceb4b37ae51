// Conditions from callers, made safe to stand in a statement.
#pragma once

#include <string>
#include <string_view>

namespace qiro::store {

// The condition as SQLite takes it. Throws unless it is one expression: no second statement, no
// comment, no parameter, balanced parentheses. Date literals (date '2024-05-31') are compared in the order
// of time, however the dates of the table are written. What the expression does is checked when it is
// prepared for reading. `ownRowsOnly` refuses queries inside the condition.
std::string checkedCondition(std::wstring_view clause, bool ownRowsOnly = false);

// "ORDER BY …", checked the same way; empty stays empty.
std::string checkedOrder(std::wstring_view clause);

}  // namespace qiro::store
