// SQLite writes and reads its log, the file "-wal", in pieces of 24 bytes and of a page. The files that it
// gets here hand many pieces on at once, which saves a large copy a tenth of its time and more.
//
//   sqlite3_open_v2(name, &handle, flags, filesWithGatheredLogs());
#pragma once

#include <cstdint>
#include <optional>

struct sqlite3;

namespace qiro::store {

// What SQLite calls them.
const char* filesWithGatheredLogs();

// Another number once anybody has written to the database, also for who reads an older state: the index that all
// processes share counts transactions. Nothing for a database without a log.
std::optional<std::uint32_t> transactionsInLog(sqlite3* database);

}  // namespace qiro::store
