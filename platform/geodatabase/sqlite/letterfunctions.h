// SQLite knows the letter case of A to Z alone. These functions know that of all letters, and conditions call
// them: qiro_lower, qiro_upper, qiro_like(pattern, text[, escape]), and the order qiro_nocase. SQLite's own
// ones stay as they are: indexes of other programs are made with them.
#pragma once

#include <string_view>

struct sqlite3;
struct sqlite3_value;

namespace qiro::store {

void registerLetterFunctions(sqlite3* handle);

// What a function is given, as long as it runs; empty for nothing.
std::string_view textOf(sqlite3_value* value);

}  // namespace qiro::store
