// SQLite locks the files of a database for the whole process. The system gives such locks away as soon as any
// part of the process closes one of these files, and be it a tool that read it for a checksum: others would
// write at the same time. Here they belong to an opening of the file that nobody else knows, and stay until
// SQLite gives them back or the process ends.
//
//   lockByOpening(*sqlite3_vfs_find(nullptr));   // holds for all that uses SQLite in this process
//
// What connections have locked before that is the process's until they lock it again.
#pragma once

#include <cstdint>
#include <string>

struct sqlite3_vfs;

namespace qiro::store {

void lockByOpening(sqlite3_vfs& files);

// Who may not write a database makes no files beside it: they would keep its owner from writing.
bool mayMakeBeside(const std::string& name);

// A file beside a database, which this process has just made, is for all who may write the database.
void takeRightsOfDatabase(int file, const std::string& name);

// Whether somebody has rows to commit, and waits for the readers of a database without a log.
bool isWaitedFor(const std::string& database);
// Whether a thread of this process has the byte for itself.
bool isLockedHere(const std::string& name, std::int64_t byte);

}  // namespace qiro::store
