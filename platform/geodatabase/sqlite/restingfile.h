// A geodatabase is one file between uses: its head says that it has no log, and nothing lies beside it. Who was killed, or
// copies another state over the file, leaves it otherwise, and SQLite would play in whatever log it finds.
//
// The head says "log" on the disk before the log counts. So one beside a head that says "none" mostly belongs to another state:
// it goes before the first read, once a lock on the whole file shows that nobody uses it. But who switches a file back while
// others begin their first transaction in the log does not see that, and leaves it with their rows: such a log counts.
//
// On drives that other machines use, too, nobody can read with a log. One that was left there is brought into the file. As
// long as a program uses it, which can be on the machine where the drive lies, all others wait.
#pragma once

struct sqlite3_file;
struct sqlite3_io_methods;

namespace qiro::store {

// For who has just locked a database for reading and finds a log beside it. He reads without a useless one, and takes it away
// as soon as he has the file for himself.
bool hasUselessLog(sqlite3_file& file, const sqlite3_io_methods& system, const char* name);
void removeLog(const char* name);

// For who has just locked a database on a drive of other machines. A code of SQLite; if it is not SQLITE_OK, the lock is
// given back, and who is told "busy" asks again.
int needNoLog(sqlite3_file& file, const sqlite3_io_methods& system, const char* name);

}  // namespace qiro::store
