// SQLite knows the letter case of A to Z alone. These functions know that of all letters, and conditions call
// them: qiro_lower, qiro_upper, qiro_like(pattern, text[, escape]), and the order qiro_nocase. SQLite's own
// ones stay as they are: indexes of other programs are made with them.
#pragma once

struct sqlite3;

namespace qiro::store {

void registerLetterFunctions(sqlite3* handle);

}  // namespace qiro::store
