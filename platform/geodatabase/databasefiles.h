// Which files belong to a database. Whoever copies, moves, deletes or reads files as they are asks here
// first: a database is handled by SQLite, and what lies beside it goes with it.
#pragma once

#include <string_view>

namespace qiro {

// While a database is in use, or since a program died: what waits to be written, the way back, and locks.
inline constexpr const char* kBesideDatabase[] = {"-wal", "-shm", "-journal", "-lock"};

// By their names alone; a database may turn out to be another kind of file.
bool isDatabaseFile(std::wstring_view name);
bool isBesideDatabase(std::wstring_view name);

}  // namespace qiro
