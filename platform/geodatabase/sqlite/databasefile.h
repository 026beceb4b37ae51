// The file of a database as SQLite gets it from us: its locks know the threads of this process (fileusers.h), and those who
// stand at a row of it hear of others who want to commit.
//
//   sqlite3_open_v2(name, &handle, flags, sharedFiles());
#pragma once

#include <cstdint>
#include <optional>

#include "platform/geodatabase/sqlite/database.h"

struct sqlite3;

namespace qiro::store {

class FileUsers;

// What SQLite calls them.
const char* sharedFiles();

// Another number once anybody has written to the database, also for who reads an older state: the index that all
// processes share counts transactions. Nothing for a database without a log.
std::optional<std::uint32_t> transactionsInLog(sqlite3* database);
bool hasLogOpen(sqlite3* database);  // also for who may only read, and has no such index

// Who of this process works in the file; null for what lies in memory.
std::shared_ptr<FileUsers> usersOf(sqlite3* database);
// From now on the connection waits where it finds the file locked (FileUsers::await).
void waitForOthers(sqlite3* database);
// See FileUsers::wordsAboutWriter.
std::wstring wordsAboutWriterHere(sqlite3* database);

// The same for any state of the database, at the price of one short read. Nothing where that may be answered from memory,
// as on drives of other machines for who has no lock there, and where a transaction has no room in memory and has begun to write.
std::optional<WriteMark> markOfLastWrite(sqlite3* database, bool hasLock = false);
// So many bytes at the beginning of one without a log are what writers count. The rest is the time of the file.
inline constexpr int kCountInMark = 8;
}  // namespace qiro::store
