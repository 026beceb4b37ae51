// What a program that died has left beside a SQLite file. Whoever opens the file next plays it back.
#pragma once

#include <string>

namespace qiro::store {

// A journal may name another file that SQLite deletes then. Throws for one that names any but its own
// database's, or that is no plain file of the folder.
void refuseForeignJournal(const std::wstring& database);

}  // namespace qiro::store
