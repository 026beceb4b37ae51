// How a connection finds out that others have written to its file, and what it does between uses. The journal of a file is
// never changed: ours have SQLite's rollback journal, and those that came with a log keep it.
#include <sqlite3.h>

#include <cstdlib>
#include <cstring>
#include <functional>
#include <string_view>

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
// Whoever writes counts it in the head.
bool countTheSame(const WriteMark& before, const WriteMark& now) {
  return before.isOfLog || now.isOfLog ||
         std::memcmp(before.bytes.data(), now.bytes.data(), kCountInMark) == 0;
}
}  // namespace

// A transaction keeps all others out who ask for locks. With a log these go on writing.
bool Database::isWrittenOver() {
  const auto lock = guard();
  const auto now = markOfLastWrite(handle_, true);
  if (!begun_ || !now || now->isOfLog) return false;
  return !countTheSame(*begun_, *now) || (watch_ && watch_->hasSeenWrite());
}

// SQLite locks the file to answer that, and a tool asks many times. Who stands in an older state must ask, as he is
// answered for that one.
void Database::lookForWrites() {
  // Who reads without a log keeps writers out, and is answered from memory.
  if (sqlite3_txn_state(handle_, "main") == SQLITE_TXN_READ && !keepsLog() && readDataVersion() == knownData_)
    return;
  const auto look = OneCall::Look::now();
  const auto near = markOfLastWrite(handle_);
  if (near && near == seen_) return;
  const bool isNewest = sqlite3_txn_state(handle_, "main") == SQLITE_TXN_NONE;
  dataVersion_.step();  // until the end others commit nothing, but in a log
  const std::unique_ptr<Statement, void (*)(Statement*)> end(&dataVersion_,
                                                             [](Statement* its) { its->reset(); });
  const std::int64_t version = dataVersion_.integer(0);
  if (version != knownData_) {
    news_ = {learnTables() || news_.tables, true};
    ++writesOfOthers_, knownData_ = version;
  }
  seen_ = isNewest ? near : std::nullopt;  // what came after that is looked for again
  if (!near) lastLook_ = look;             // else one costs next to nothing
}

// SQLite reads its schema anew where the file counts another change of tables. A file that was built by the same steps and copied
// over this one counts the same, and has its tables on other pages.
bool Database::learnTables() {
  const auto forget = [this] { run("PRAGMA writable_schema = RESET"); };
  const Schema before = known_;
  const bool isCounted = schemaVersion() != before.version;
  if (isCounted) forget();  // here, as readSchema has SQLite read it
  if (const int result = readSchema(handle_, known_)) throwSqliteFailure(handle_, result, file_);
  const bool areOthers = known_.tables != before.tables;
  if (areOthers && !isCounted) forget();
  return areOthers || isCounted;
}

// Reads the whole schema, when a file is opened and once after each write of others that is noticed: 0.05 ms, and 7 ms with
// 2,000 layers. The version is asked in `temp`, where no table or view of the file can stand in its place.
int Database::readSchema(sqlite3* handle, Schema& schema) {
  schema = {};
  const auto add = [](void* to, int, char** values, char**) {
    auto& [version, tables] = *static_cast<Schema*>(to);
    version = std::atoll(values[0]);
    for (const char* each : {values[1], values[2]})
      tables = tables * 31 + std::hash<std::string_view>()(each ? each : "");
    return 0;
  };
  return sqlite3_exec(
      handle, "SELECT schema_version, rootpage, sql FROM temp.pragma_schema_version LEFT JOIN sqlite_schema",
      add, &schema, nullptr);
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
