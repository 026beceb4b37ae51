// SQLite locks the files of a database for the whole process. The system gives such locks away as soon as any
// part of the process closes one of these files, and be it a tool that read it for a checksum: others would
// write at the same time. Here they belong to an opening of the file that nobody else knows, and stay until
// SQLite gives them back or the process ends.
//
//   lockByOpening(*sqlite3_vfs_find(nullptr));   // holds for all that uses SQLite in this process
//
// What connections have locked before that is the process's until they lock it again.
#pragma once

#include <string>

#include "platform/os/filenumber.h"

struct sqlite3_vfs;

namespace qiro::store {

void lockByOpening(sqlite3_vfs& files);

// Opens a database, or a file beside it ("-wal", "-lock"). What is made there is for all who may write the database; who may
// not write it makes none, which would keep its owner from writing.
int openBeside(const std::string& name, int flags, int mode);

// A database without a log. Who has rows to commit and waits for its readers can have new ones wait as well: then those who
// stand there see that somebody waits. SQLite itself would keep them out until the transaction ends.
bool isReadElsewhere(const FileNumber& database);  // by other processes
void keepReadersOut(const FileNumber& database, bool areKeptOut);
bool isWaitedFor(const FileNumber& database);

// Whether another process has the log of a database open. One that has read the database as a file has lost its lock there, and
// only the index of the log still knows of it.
bool isLogUsedElsewhere(const std::string& database);

}  // namespace qiro::store
