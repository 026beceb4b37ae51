// SQLite locks the files of a database for the whole process. The system gives such locks away as soon as any
// part of the process closes one of these files, and be it a tool that read it for a checksum: others would
// write at the same time. Here they belong to an opening of the file that nobody else knows, and stay until
// SQLite gives them back or the process ends.
//
//   lockByOpening(*sqlite3_vfs_find(nullptr));   // holds for all that uses SQLite in this process
//
// What connections have locked before that is the process's until they lock it again.
#pragma once

struct sqlite3_vfs;

namespace qiro::store {

void lockByOpening(sqlite3_vfs& files);

}  // namespace qiro::store
