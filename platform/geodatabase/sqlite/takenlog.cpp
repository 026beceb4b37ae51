// Only who writes has a log, and he takes it away again. With one, readers go on while somebody writes, a commit adds a few
// pages and does not wait for the disk, and a process that dies leaves what was committed. Without one the file is
// alone between uses: it can be copied, put back and moved, lies on any drive, and whoever reads leaves nothing beside it.
//
// Where others read just then, a transaction goes on without a log; and at its end it waits for them.
//
// SQLite takes the exchange for a change by others, and all would be read again. So the file stays locked meanwhile
// (LogExchange): nobody else writes without a log then, and the log's index counts who writes with one.
#include <sqlite3.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <memory>
#include <thread>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/sqlite/databasefile.h"
#include "platform/geodatabase/sqlite/fileusers.h"
#include "platform/os/files.h"
#include "platform/os/fileturn.h"
#include "platform/os/utf8.h"

namespace qiro::store {

// Who may not write reads what a killed writer has left without the index that all share.
bool Database::keepsLog() const {
  return !isParents() && (transactionsInLog(handle_) || (isReadOnly_ && hasLogOpen(handle_)));
}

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
  if (std::exchange(knownData_, version) != version) {
    ++writesOfOthers_, isChanged_ = true;
    mayJournalComeBack_ = mayJournalComeBack_ || !mark || !mark->isOfLog;
  }
  seen_ = isNewest && markOfLastWrite(handle_) == mark ? mark : std::nullopt;
  if (!mark) lastLook_ = look;  // else one costs next to nothing
}

// Others who use the file are no reason to wait. The page in which a few bytes change needs no journal: it is whole at each
// moment.
void Database::putJournal(const char* kind) {
  sqlite3_busy_timeout(handle_, 0);
  sqlite3_exec(handle_, (std::string("PRAGMA journal_mode = ") + kind).c_str(), nullptr, nullptr, nullptr);
  waitAgain();
}

// The file is still locked.
void Database::noteExchange(bool isAsBefore) {
  const std::int64_t version = readDataVersion();
  if (!isAsBefore) return;
  knownData_ = version;
  seen_ = markOfLastWrite(handle_);
}

namespace {
// The disk may have room that its user may not take. Without the index that all who use a log share, the head must not go on
// to say "log": nobody could read the file. Who has it for himself needs no such index.
void endLogWithoutRoom(sqlite3* handle) {
  sqlite3_busy_timeout(handle, 0);
  for (const char* const step : {"PRAGMA locking_mode = EXCLUSIVE",
                                 "PRAGMA journal_mode = OFF",  // ends the one that failed
                                 "PRAGMA journal_mode = OFF",  // writes the head
                                 "PRAGMA locking_mode = NORMAL", "PRAGMA data_version"})
    sqlite3_exec(handle, step, nullptr, nullptr, nullptr);
}
}  // namespace

// The last commit without a log counts once its journal is gone on the disk, too. Until then a power failure takes it back, and
// the head with it, beside which no log counts: so that one would be lost as well.
bool Database::saveFolder() {
  mayJournalComeBack_ =
      !saveTogether({fromUtf8((std::filesystem::path(toUtf8(file_)).parent_path() / ".").string())}).empty();
  return !mayJournalComeBack_;
}

bool Database::mayTakeLog() const { return !keepsLog() && !readOnly() && mayHaveLog(handle_); }

// Where the log is ours, the last commits in it may be lost, and nothing else.
void Database::takeLog() {
  const auto lock = guard();
  needOwnConnection();
  const bool isInUse = sqlite3_txn_state(handle_, "main") != SQLITE_TXN_NONE;  // by this connection
  if (isInUse) return;
  if (mayTakeLog()) {
    beginLog();
    if (keepsLog())
      users_->hasTakenLog = true;  // by this connection, or by another writer since it has last looked
  }
  if (!hasTakenLog_ && keepsLog() && (isOwn_ || users_->hasTakenLog)) {
    hasTakenLog_ = true;
    sqlite3_exec(handle_, "PRAGMA synchronous = NORMAL", nullptr, nullptr, nullptr);
  }
}

// A log beside a head that says "none" belongs to another state of the file. So the head is on the disk before the log
// counts: SQLite waits for that.
void Database::beginLog() {
  if (seen_) lookForWrites();
  if (keepsLog()) return;
  const auto turn = users_->turnAtLog();
  if (users_->hasTakenLog) {  // another thread, whose turn it was
    seen_.reset();
    lookForWrites();
    if (keepsLog()) return;
  }
  if (mayJournalComeBack_ && !saveFolder()) return;
  const LogExchange exchange(handle_, LogExchange::To::log);
  seen_.reset();  // this look locks the file
  lookForWrites();
  if (!keepsLog()) {
    // Whatever fails: nobody writes with neither a log nor a journal.
    const std::unique_ptr<Database, void (*)(Database*)> end(this, [](Database* exchanged) {
      if (!exchanged->keepsLog()) exchanged->putJournal("DELETE");
    });
    // Who was killed while he wrote without a log has left a journal, perhaps with nothing to bring back: that is nobody's then.
    // SQLite takes it away when this kind of journal ends, unless somebody is writing it.
    if (::access((toUtf8(file_) + "-journal").c_str(), F_OK) == 0) putJournal("TRUNCATE");
    putJournal("OFF"), putJournal("WAL");
    try {
      readDataVersion();  // begins to use it
    } catch (const Failure&) {
      endLogWithoutRoom(handle_);
      exchange.clear();
    }
    if (keepsLog()) noteExchange(exchange.isAsBefore());
  }
}

// A log that came with a file stays there, but for geodatabases that nobody else writes.
bool Database::mayEndLog() const { return keepsLog() && (isOwn_ || users_->hasTakenLog) && isInPlace(); }

namespace {
// Whoever reads an older state keeps what is newer out of the file. False when somebody still does.
bool bringAllIntoFile(sqlite3* handle, int attempts) {
  int wanted = -1, all = 0, done = 0;
  for (int i = 0; i < attempts; ++i) {
    if (i > 0) std::this_thread::sleep_for(std::chrono::milliseconds(2));
    const int result = sqlite3_wal_checkpoint_v2(handle, "main", SQLITE_CHECKPOINT_PASSIVE, &all, &done);
    if (result != SQLITE_OK) continue;  // somebody else is at it, and may have begun before this one wrote
    if (wanted < 0) wanted = all;       // what others write meanwhile is their matter
    if (done >= wanted || all < wanted) return true;
  }
  return false;
}
}  // namespace

// A log that others keep open stays, for as long as they run: whoever copies the file meanwhile finds in it what this
// connection has written. Most who read there are done in a moment; nobody waits again and again for one who stands.
void Database::bringIntoFile() {
  constexpr int kMoments = 20;
  if (!std::exchange(hasWrittenToLog_, false) || !isInPlace()) return;
  const auto now = std::chrono::steady_clock::now();
  const bool waits = now > othersStandUntil_;
  hasWrittenToLog_ = !bringAllIntoFile(handle_, waits ? kMoments : 1);
  if (hasWrittenToLog_ && waits) othersStandUntil_ = now + std::chrono::seconds(1);
}

bool Database::isLogOfOtherThreads() const { return users_ && users_->isReadBy(1); }

// False when others use it, this connection reads in it, or may not write.
bool Database::giveLogBack() {
  if (!mayEndLog()) return bringIntoFile(), true;
  if (readOnly()) return false;
  if (isLogOfOtherThreads()) return false;
  const LogExchange exchange(handle_, LogExchange::To::none);
  lookForWrites();
  putJournal("OFF");
  if (keepsLog()) return false;
  // SQLite goes on with its pages, also where others have written since the look: the next rows here would undo theirs.
  const bool isAsBefore = exchange.isAsBefore();
  if (!isAsBefore) sqlite3_db_release_memory(handle_);
  putJournal("DELETE");
  noteExchange(isAsBefore);
  hasTakenLog_ = users_->hasTakenLog = false;
  sqlite3_exec(handle_, "PRAGMA synchronous = FULL", nullptr, nullptr, nullptr);
  return true;
}

namespace {
// Of others than SQLite itself, whose R-trees have some that end with the connection.
bool anyStatement(sqlite3* handle, const auto& isIt) {
  for (sqlite3_stmt* each = nullptr; (each = sqlite3_next_stmt(handle, each));) {
    const char* const text = sqlite3_sql(each);
    if (text && !std::strstr(text, "'main'.") && isIt(each)) return true;
  }
  return false;
}
}  // namespace

bool Database::isKept() const {
  return anyStatement(handle_,
                      [&](auto* each) { return !dataVersion_.is(each) && !schemaVersion_.is(each); });
}

void Database::rest() {
  const auto lock = guard();
  if (!handle_ || isParents() || inTransaction()) return;
  // A cursor that inserts has its statement ready.
  if (anyStatement(handle_, [](auto* each) { return !sqlite3_stmt_readonly(each); })) return;
  try {
    if (!giveLogBack()) isKept() ? bringIntoFile() : close();
  } catch (...) {
    // Whoever uses the file next is told.
  }
}

// Those who leave a log at the same moment would each find the others, and none be the last who takes it away. So they leave
// one after the other, each until his connection has ended, and one brings into the file what the threads behind him have
// written, too.
void Database::leaveLog() {
  const auto users = keepsLog() ? users_ : nullptr;
  std::unique_lock<std::mutex> turnOfThread;
  std::optional<FileTurn> turn;  // among processes
  if (users) {
    if (hasWrittenToLog_) users->hasLeftRows = true;
    turnOfThread = users->turnAtLog();
    hasWrittenToLog_ = users->hasLeftRows.exchange(false);
    if (!isLogOfOtherThreads() && mayEndLog() && !readOnly()) {
      try {
        turn.emplace(file_, std::chrono::seconds(1));
      } catch (...) {
        // Somebody stands still, or the user does not want to wait.
      }
      takeLogAway();
    }
  }
  bringIntoFile();
  sqlite3_close_v2(std::exchange(handle_, nullptr));
}

void Database::takeLogAway() {
  const LogExchange exchange(handle_, LogExchange::To::end);
  putJournal("OFF");
  if (!keepsLog()) users_->hasTakenLog = false;
}

}  // namespace qiro::store
