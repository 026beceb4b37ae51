// How a connection finds out that others have written to its file, and what it does between uses. The journal of a file is
// never changed: ours have SQLite's rollback journal, and those that came with a log keep it.
#include <sqlite3.h>

#include <cstring>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/sqlite/databasefile.h"

namespace qiro::store {

bool Database::keepsLog() const { return !isParents() && hasLogOpen(handle_); }

std::int64_t Database::readDataVersion() {
  dataVersion_.step();
  const std::int64_t version = dataVersion_.integer(0);
  dataVersion_.reset();
  return version;
}

namespace {
// Whoever writes counts it in the head. Where the file is a newer one and the count is not, somebody has put back a backup, and
// written as often as was written before: SQLite would go on with pages and tables of the old state.
bool isCopiedOver(const WriteMark& before, const WriteMark& now) {
  return !before.isOfLog && !now.isOfLog &&
         std::memcmp(before.bytes.data(), now.bytes.data(), kCountInMark) == 0;
}
}  // namespace

// SQLite locks the file to answer that, and a tool asks many times. Who stands in an older state must ask, as he is
// answered for that one.
void Database::lookForWrites() {
  // Who reads without a log keeps writers out, and is answered from memory.
  if (sqlite3_txn_state(handle_, "main") == SQLITE_TXN_READ && !keepsLog() && readDataVersion() == knownData_)
    return;
  const auto look = OneCall::Look::now();
  const auto mark = markOfLastWrite(handle_);
  if (mark && mark == seen_) return;
  const bool isNewest = sqlite3_txn_state(handle_, "main") == SQLITE_TXN_NONE;
  if (isNewest && mark && seen_ && isCopiedOver(*seen_, *mark)) {
    sqlite3_db_release_memory(handle_);
    sqlite3_exec(handle_, "PRAGMA writable_schema = RESET", nullptr, nullptr, nullptr);
    ++writesOfOthers_, isChanged_ = true, knownSchema_ = -1;
  }
  const std::int64_t version = readDataVersion();
  if (std::exchange(knownData_, version) != version) ++writesOfOthers_, isChanged_ = true;
  seen_ = isNewest && markOfLastWrite(handle_) == mark ? mark : std::nullopt;
  if (!mark) lastLook_ = look;  // else one costs next to nothing
}

// Of others than SQLite itself, whose R-trees have some that end with the connection.
bool Database::isKept() const {
  for (sqlite3_stmt* each = nullptr; (each = sqlite3_next_stmt(handle_, each));) {
    const char* const text = sqlite3_sql(each);
    if (text && !std::strstr(text, "'main'.") && !dataVersion_.is(each) && !schemaVersion_.is(each))
      return true;
  }
  return false;
}

void Database::rest() {
  const auto lock = guard();
  if (keepsLog() && !inTransaction() && !isKept()) close();
}

}  // namespace qiro::store
