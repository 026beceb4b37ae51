// What a statement of SQLite needs to undo itself: changes of thousands of rows write some MB of it, and
// nobody reads it unless the statement fails. It stays in memory here, and becomes a file of the system only
// when it grows large.
//
//   if (flags & SQLITE_OPEN_SUBJOURNAL) keepUndoInMemory(file, flags);  // instead of opening it
//
// SQLite has a setting for that, which holds for the whole process: files of its own take no pieces as large,
// so that programs which use SQLite beside us would be told that the disk is full.
#pragma once

struct sqlite3_file;

namespace qiro::store {

void keepUndoInMemory(sqlite3_file* file, int flags);

}  // namespace qiro::store
