// The file of a database as SQLite gets it from us: its locks know the threads of this process (fileusers.h), its log is
// written in large pieces (gatheredlog.h), and it changes between a file with a log and one without as nobody else can see
// (LogExchange).
//
//   sqlite3_open_v2(name, &handle, flags, filesWithGatheredLogs());
#pragma once

#include <cstdint>
#include <optional>

#include "platform/geodatabase/sqlite/database.h"

struct sqlite3;
struct sqlite3_file;

namespace qiro::store {

class FileUsers;

// What SQLite calls them.
const char* filesWithGatheredLogs();

// Another number once anybody has written to the database, also for who reads an older state: the index that all
// processes share counts transactions. Nothing for a database without a log.
std::optional<std::uint32_t> transactionsInLog(sqlite3* database);
bool hasLogOpen(sqlite3* database);  // also one without such an index

// Who of this process works in the file; null for what lies in memory.
std::shared_ptr<FileUsers> usersOf(sqlite3* database);
// From now on the connection waits where it finds the file locked (FileUsers::await).
void waitForOthers(sqlite3* database);
// See FileUsers::wordsAboutWriter.
std::wstring wordsAboutWriterHere(sqlite3* database);

// The same for any state of the database, at the price of one short read. Nothing where that may be answered from memory,
// as on drives of other machines.
std::optional<WriteMark> markOfLastWrite(sqlite3* database);
// So many bytes at the beginning of one without a log are what writers count. The rest is the time of the file.
inline constexpr int kCountInMark = 8;
// A log needs memory that all who use the file share: on drives of other machines there is none. On a full disk nobody could
// read the file any more, once its head says "log" and there is no room for the index.
bool mayHaveLog(sqlite3* database);

// As long as one stands, the connection has the file locked for reading, also between its statements: nobody else
// commits without a log meanwhile, and nobody takes one away. Who looks for writes of others first keeps the pages that SQLite has
// in memory. At the end of a connection nobody has looked, and old pages would go into the file.
class LogExchange {
 public:
  enum class To { log, none, end };
  LogExchange(sqlite3* database, To to);
  ~LogExchange();
  LogExchange(const LogExchange&) = delete;
  LogExchange& operator=(const LogExchange&) = delete;

  bool isGivenBack() const { return to_ != To::log; }
  // What a log that could not begin has left beside the file.
  void clear() const;
  // Whether the exchange is done, and nobody else has written to the log since this stands.
  bool isAsBefore() const;

 private:
  sqlite3_file* const file_;
  const To to_;
  const std::optional<std::uint32_t> begunWith_;  // so many transactions in the log
};

}  // namespace qiro::store
