#include "platform/geodatabase/sqlite/database.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <thread>
#include <utility>

#include "platform/com/runningtracker.h"
#include "platform/geodatabase/sqlite/cancelledwork.h"
#include "platform/geodatabase/sqlite/databasefile.h"
#include "platform/geodatabase/sqlite/datefunctions.h"
#include "platform/geodatabase/sqlite/filelocks.h"
#include "platform/geodatabase/sqlite/fileusers.h"
#include "platform/geodatabase/sqlite/journal.h"
#include "platform/geodatabase/sqlite/letterfunctions.h"
#include "platform/geodatabase/sqlite/lookedatrow.h"
#include "platform/geodatabase/sqlite/spatialfunctions.h"
#include "platform/geodatabase/store/sqltext.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/forks.h"
#include "platform/os/localdisk.h"
#include "platform/os/lockholder.h"
#include "platform/os/memoryshare.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

struct Explanation {
  int result;
  HRESULT code;
  const wchar_t* words;  // %1 is the file, %2 what others do
};
constexpr Explanation explanations[] = {
    {SQLITE_BUSY, E_LOCKED_BY_OTHERS, L"The geodatabase '%1' is being %2."},
    {SQLITE_LOCKED, E_LOCKED_BY_OTHERS, L"The table is in use in '%1'; close its cursors first."},
    {SQLITE_READONLY, E_ACCESSDENIED, L"The geodatabase '%1' cannot be written."},
    {SQLITE_PERM, E_ACCESSDENIED, L"The geodatabase '%1' may not be opened."},
    {SQLITE_FULL, STG_E_MEDIUMFULL, L"The disk is full; what was not saved yet is not in '%1'."},
    {SQLITE_NOTADB, STG_E_INVALIDHEADER, L"The file '%1' is no geodatabase."},
    {SQLITE_CORRUPT, STG_E_INVALIDHEADER, L"The geodatabase '%1' is damaged."},
    {SQLITE_CANTOPEN, STG_E_FILENOTFOUND, L"The geodatabase '%1' does not exist or cannot be opened."},
    {SQLITE_IOERR, STG_E_READFAULT, L"The geodatabase '%1' cannot be read or written."},
    {SQLITE_INTERRUPT, E_ABORT, L"The work on '%1' was cancelled."},
    {SQLITE_NOMEM, E_OUTOFMEMORY, L"There is not enough memory for '%1'."},
};

// Who has kept the file from somebody. SQLite marks there that somebody writes, with a log and without, or reads.
std::wstring wordsAboutOthers(sqlite3* handle, const std::wstring& file) {
  constexpr std::int64_t withLog = 120, withoutLog = 0x40000001, reads = 0x40000002;
  if (std::wstring here = wordsAboutWriterHere(handle); !here.empty()) return here;
  std::wstring writer = lockHolder(file + L"-shm", withLog);
  if (writer.empty()) writer = lockHolder(file, withoutLog);
  if (!writer.empty()) return L"written by another process: " + writer;
  const std::wstring reader = lockHolder(file, reads, false);
  if (!reader.empty()) return L"read by another process, which does not come to its next row: " + reader;
  return isOnLocalDisk(toUtf8(file).c_str()) ? L"written by another process" : L"written on another machine";
}

// The address of a file that nobody changes, for folders where SQLite cannot keep its side files.
std::string immutableAddress(const std::wstring& file) {
  std::string address = "file:";
  for (const char c : toUtf8(file)) {
    if (c == '%' || c == '?' || c == '#') {
      constexpr char digits[] = "0123456789ABCDEF";
      address += {'%', digits[(c >> 4) & 15], digits[c & 15]};
    } else {
      address += c;
    }
  }
  return address + "?immutable=1";
}

// SQLite's side files have longer names.
std::size_t longestPath() {
  return static_cast<std::size_t>(sqlite3_vfs_find(nullptr)->mxPathname) -
         std::string_view("-journal").size();
}

}  // namespace

void throwSqliteFailure(sqlite3* handle, int result, const std::wstring& file) {
  const int extended = handle ? sqlite3_extended_errcode(handle) : result;
  const std::wstring reason = fromUtf8(handle ? sqlite3_errmsg(handle) : sqlite3_errstr(result));
  if (extended == SQLITE_CONSTRAINT_NOTNULL) {
    throw Failure{GDB_E_FIELD_NOT_NULLABLE, L"A field without a value does not allow that: " + reason};
  }
  constexpr std::wstring_view kUnknownField = L"no such column: ";
  if (reason.starts_with(kUnknownField))
    throw Failure{E_INVALIDARG, L"there is no field '" + reason.substr(kUnknownField.size()) + L"'."};
  if (reason.starts_with(L"too many columns")) {
    throw Failure{E_INVALIDARG, L"A table in '" + file + L"' can have " +
                                    std::to_wstring(sqlite3_limit(handle, SQLITE_LIMIT_COLUMN, -1)) +
                                    L" fields at most."};
  }
  const std::size_t longest = longestPath();
  if ((result & 0xFF) == SQLITE_CANTOPEN && toUtf8(file).size() > longest) {
    throw Failure{HRESULT_FROM_WIN32(206), L"The path of the geodatabase '" + file +
                                               L"' is too long: it can have " + std::to_wstring(longest) +
                                               L" bytes at most."};
  }
  if (extended == SQLITE_IOERR_LOCK || extended == SQLITE_IOERR_RDLOCK)
    throw Failure{STG_E_ACCESSDENIED,
                  L"The geodatabase '" + file +
                      L"' cannot be used where it lies: that drive cannot lock files. Copy it "
                      L"to another one. (" +
                      reason + L")"};
  if ((result & 0xFF) == SQLITE_BUSY && RunningTracker::isCancelled())
    throw Failure{E_ABORT, L"Waiting for '" + file + L"' was cancelled."};
  for (const Explanation& explanation : explanations) {
    if (explanation.result == (result & 0xFF)) {
      const std::wstring writer =
          explanation.result == SQLITE_BUSY ? wordsAboutOthers(handle, file) : std::wstring();
      throw Failure{explanation.code, formatMessage(explanation.words, file, writer) + L" (" + reason + L")"};
    }
  }
  const bool isInMemory = file.empty();
  throw Failure{E_FAIL, isInMemory ? reason : reason + L" (" + file + L")"};
}

Statement::Statement(Statement&& other) noexcept
    : statement_(std::exchange(other.statement_, nullptr)), file_(other.file_) {}
Statement& Statement::operator=(Statement&& other) noexcept {
  std::swap(statement_, other.statement_);
  std::swap(file_, other.file_);
  return *this;
}
Statement::~Statement() { sqlite3_finalize(statement_); }

Statement& Statement::bind(int parameter, const Cell& value) {
  int result = SQLITE_OK;
  switch (value.kind) {
    case Cell::Kind::null:
      result = sqlite3_bind_null(statement_, parameter);
      break;
    case Cell::Kind::integer:
      result = sqlite3_bind_int64(statement_, parameter, value.integer);
      break;
    case Cell::Kind::real:
      result = sqlite3_bind_double(statement_, parameter, value.real);
      break;
    case Cell::Kind::text:
      result = sqlite3_bind_text64(statement_, parameter, value.data.data() ? value.data.data() : "",
                                   value.data.size(), SQLITE_STATIC, SQLITE_UTF8);
      break;
    case Cell::Kind::bytes:
      result = sqlite3_bind_blob64(statement_, parameter, value.data.data() ? value.data.data() : "",
                                   value.data.size(), SQLITE_STATIC);
      break;
  }
  if (result != SQLITE_OK) throwSqliteFailure(sqlite3_db_handle(statement_), result, *file_);
  return *this;
}
Statement& Statement::bind(int parameter, std::int64_t value) { return bind(parameter, Cell::of(value)); }
Statement& Statement::bind(int parameter, double value) { return bind(parameter, Cell::of(value)); }
Statement& Statement::bind(int parameter, std::wstring_view text) {
  const std::string bytes = toUtf8(text);
  const int result =
      sqlite3_bind_text64(statement_, parameter, bytes.data(), bytes.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
  if (result != SQLITE_OK) throwSqliteFailure(sqlite3_db_handle(statement_), result, *file_);
  return *this;
}

bool Statement::step() {
  const int result = sqlite3_step(statement_);
  if (result == SQLITE_ROW) return true;
  if (result == SQLITE_DONE) {
    sqlite3_reset(statement_);
    return false;
  }
  sqlite3* handle = sqlite3_db_handle(statement_);
  try {
    throwSqliteFailure(handle, result, *file_);
  } catch (...) {
    sqlite3_reset(statement_);
    throw;
  }
}
void Statement::run() {
  while (step()) {
  }
}
void Statement::reset() { sqlite3_reset(statement_); }

std::unique_ptr<sqlite3_mutex, void (*)(sqlite3_mutex*)> Statement::lock() const {
  sqlite3_mutex* const its = statement_ ? sqlite3_db_mutex(sqlite3_db_handle(statement_)) : nullptr;
  sqlite3_mutex_enter(its);
  return {its, sqlite3_mutex_leave};
}

// The value is asked for once: what needs no conversion can be read without SQLite's lock.
Cell Statement::cell(int column) const {
  sqlite3_value* const value = sqlite3_column_value(statement_, column);
  const auto size = [&] { return static_cast<std::size_t>(sqlite3_value_bytes(value)); };
  switch (sqlite3_value_type(value)) {
    case SQLITE_INTEGER:
      return Cell::of(std::int64_t{sqlite3_value_int64(value)});
    case SQLITE_FLOAT:
      return Cell::of(sqlite3_value_double(value));
    case SQLITE_TEXT: {
      const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
      return Cell::text({text, size()});
    }
    case SQLITE_BLOB: {
      const auto* bytes = static_cast<const char*>(sqlite3_value_blob(value));
      return Cell::bytes({bytes, size()});
    }
    default:
      return {};
  }
}
std::int64_t Statement::integer(int column) const { return sqlite3_column_int64(statement_, column); }
double Statement::real(int column) const { return sqlite3_column_double(statement_, column); }
std::wstring Statement::text(int column) const {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
  return text ? fromUtf8({text, static_cast<std::size_t>(sqlite3_column_bytes(statement_, column))})
              : std::wstring();
}
bool Statement::isNull(int column) const { return sqlite3_column_type(statement_, column) == SQLITE_NULL; }

void ConnectionLock::stepAside(std::chrono::milliseconds longest) {
  const int levels = levels_;
  for (int i = 1; i < levels; ++i) unlock();
  passedOn_.wait_for(*this, longest);
  for (int i = 1; i < levels; ++i) lock();
}

Database::Database(std::wstring file, Mode mode) : file_(std::move(file)) { open(mode); }
Database::~Database() {
  if (isParents())
    leaveToParent();
  else
    close();
}

bool Database::isParents() const { return forks_ && *forks_ != forksSoFar(); }

// To close it would take the log away from under the parent. One of its threads may have had it in use just then, so
// not even a statement ends.
void Database::leaveToParent() {
  for (Statement* const each : {&dataVersion_, &schemaVersion_, &look_}) new Statement(std::move(*each));
  held_ = nullptr;
  handle_ = nullptr;
}

void Database::needOwnConnection() {
  if (handle_ && !isParents()) return;
  leaveToParent();
  open(Mode::open);
  news_ = {true, true}, ++writesOfOthers_;  // what was read before may be old
}

namespace {
// For all statements.
void setUp(sqlite3* handle) {
  sqlite3_extended_result_codes(handle, 1);
  sqlite3_db_config(handle, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);  // "x" is a name, never a text
  sqlite3_db_config(handle, SQLITE_DBCONFIG_DEFENSIVE, 0, nullptr);
  sqlite3_db_config(handle, SQLITE_DBCONFIG_ENABLE_FKEY, 0, nullptr);
  registerSpatialFunctions(handle);
  registerDateFunctions(handle);
  registerLetterFunctions(handle);
  registerRowCells(handle);
}
}  // namespace

void Database::open(Mode mode) {
  openFile(mode);
  try {
    begin(mode);
  } catch (...) {  // a connection that nobody has would keep the log for good
    close();
    throw;
  }
}

sqlite3* Database::openHandle(const std::string& name, int flags, int& result, Schema& schema) {
  sqlite3* handle = nullptr;
  result = sqlite3_open_v2(name.c_str(), &handle, flags | SQLITE_OPEN_FULLMUTEX, sharedFiles());
  if (result == SQLITE_OK) {
    constexpr int steps = 1'000'000;  // some hundredths of a second
    waitForOthers(handle);
    sqlite3_progress_handler(handle, steps, endWhenCancelled, handle);
    result = readSchema(handle, schema);  // finds out whether this is a database at all
  }
  return handle;
}

void Database::openFile(Mode mode) {
  constexpr int kMoments = 20;
  const std::string name = mode == Mode::memory ? ":memory:" : toUtf8(file_);
  int result = SQLITE_OK;
  if (mode != Mode::memory) refuseForeignJournal(file_);
  if (mode == Mode::create)  // with the rights that its folder gives, which SQLite cuts
    if (const int made = ::open(name.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666); made >= 0) ::close(made);
  const int flags = SQLITE_OPEN_READWRITE | (mode == Mode::open ? 0 : SQLITE_OPEN_CREATE);
  const auto needsSideFiles = [&] {
    handle_ = openHandle(name, flags, result, known_);
    return mode == Mode::open && (result == SQLITE_CANTOPEN || result == SQLITE_READONLY);
  };
  for (int i = 0; needsSideFiles(); ++i) {
    const Look now = look();
    // What a log holds would be missing, or half a transaction be there: then SQLite's refusal stands.
    if (now.hasLog && i >= kMoments) break;
    sqlite3_close(handle_);
    if (!now.hasLog) {
      handle_ = openHandle(immutableAddress(file_), SQLITE_OPEN_READONLY | SQLITE_OPEN_URI, result, known_);
      if (result == SQLITE_OK) lookWhenOpened_ = now;
      if (result == SQLITE_OK || !look().hasLog || i >= kMoments) break;
      sqlite3_close(handle_);
    }
    // Who may only read cannot use one as long as others begin or end it, which takes them a moment.
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  if (result != SQLITE_OK) {
    try {
      throwSqliteFailure(handle_, result, file_);
    } catch (...) {
      sqlite3_close(std::exchange(handle_, nullptr));
      throw;
    }
  }
}

// What a transaction changes stays in memory, and has room there beside what it reads. Where SQLite has no more room, it writes
// into the file before the commit, and nobody can read there until the transaction ends.
void Database::fitPages() {
  const std::size_t most = inTransaction() ? memoryShare() : pages_;
  const std::string pages = "PRAGMA cache_size = -" + std::to_string(most >> 10);
  sqlite3_exec(handle_, pages.c_str(), nullptr, nullptr, nullptr);
}

// What a new connection knows and can do.
void Database::begin(Mode mode) {
  number_ = numberOfFile(toUtf8(file_));
  users_ = usersOf(handle_);
  isReadOnly_ = sqlite3_db_readonly(handle_, "main") == 1;
  seen_.reset();
  if (mode != Mode::memory) forks_ = forksSoFar();
  setUp(handle_);
  sqlite3_set_authorizer(handle_, &Database::authorize, nullptr);
  dataVersion_ = prepare("PRAGMA data_version");
  schemaVersion_ = prepare("PRAGMA schema_version");
  knownData_ = readDataVersion();
  fitPages();
}

// Statements that are still in use keep the connection until they are done.
void Database::close() {
  if (!handle_) return;
  dataVersion_ = {}, schemaVersion_ = {}, look_ = {};
  lookWhenOpened_.reset();
  // SQLite removes the log by its name. That may be another file's by now, which would be read with what the log
  // holds: so it stays, and is empty unless others have written to it since.
  int keepLog = 1;
  if (!isInPlace()) {
    if (state_ && !isBehind())
      sqlite3_wal_checkpoint_v2(handle_, "main", SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
    sqlite3_file_control(handle_, "main", SQLITE_FCNTL_PERSIST_WAL, &keepLog);
  }
  ownChanges_ += sqlite3_total_changes64(handle_);
  sqlite3_close_v2(std::exchange(handle_, nullptr));
}

Database::Look Database::look() const {
  Look result;
  const std::string name = toUtf8(file_);
  struct stat file {
  }, beside{};
  if (stat(name.c_str(), &file) != 0) return result;
  result.size = file.st_size;
  result.time = file.st_mtim.tv_sec * std::int64_t{1'000'000'000} + file.st_mtim.tv_nsec;
  for (const char* ending : {"-wal", "-journal"})
    result.hasLog |= stat((name + ending).c_str(), &beside) == 0 && beside.st_size > 0;
  return result;
}

bool Database::isInPlace() const { return number_ == numberOfFile(toUtf8(file_)); }

bool Database::isAwaited() const { return isWaitedFor(number_); }

void Database::goOn() {
  if (users_) users_->goOn();
}
void Database::comeToEnd(bool does) {
  if (users_) users_->comesToItsEnd(does);
}

bool Database::isAsOpened() const { return !lookWhenOpened_ || *lookWhenOpened_ == look(); }

Database::Changes Database::changesOfOthers() {
  const auto lock = guard();
  needOwnConnection();
  const auto openAnew = [this]() -> Changes {
    close();
    open(Mode::open);
    return {true, true};
  };
  if (!isAsOpened()) return openAnew();
  try {
    lookForWrites();
  } catch (const Failure&) {
    if (!isReadOnly_) throw;
    return openAnew();  // others have just begun a log, or ended theirs
  }
  return std::exchange(news_, {});
}

std::int64_t Database::schemaVersion() {
  schemaVersion_.step();
  const std::int64_t version = schemaVersion_.integer(0);
  schemaVersion_.reset();
  return version;
}

bool Database::readOnly() const { return isReadOnly_; }

namespace {
// While a thread prepares a statement that may only read. Others go on meanwhile, and SQLite prepares their
// statements anew when a schema has changed.
thread_local bool mayOnlyRead = false;
}  // namespace

int Database::authorize(void*, int action, const char*, const char* name, const char*, const char*) {
  if (!mayOnlyRead) return SQLITE_OK;
  switch (action) {
    case SQLITE_SELECT:
    case SQLITE_READ:
    case SQLITE_RECURSIVE:
      return SQLITE_OK;
    case SQLITE_FUNCTION:
      return sqlite3_stricmp(name, "load_extension") == 0 ? SQLITE_DENY : SQLITE_OK;
    default:
      return SQLITE_DENY;
  }
}

void Database::hold(HeldRows& rows) {
  writeHeldRows();
  held_ = &rows;
}
void Database::writeHeldRows() {
  const auto lock = guard();
  if (HeldRows* const rows = std::exchange(held_, nullptr)) rows->write();
}
void Database::dropHeldRows() {
  const auto lock = guard();
  if (HeldRows* const rows = std::exchange(held_, nullptr)) rows->drop();
}

Statement Database::prepare(std::string_view sql) {
  const auto lock = guard();
  needOwnConnection();
  writeHeldRows();
  sqlite3_stmt* statement = nullptr;
  const char* rest = nullptr;
  const int result =
      sqlite3_prepare_v3(handle_, sql.data(), static_cast<int>(sql.size()), 0, &statement, &rest);
  if (result != SQLITE_OK) throwSqliteFailure(handle_, result, file_);
  return {statement, &file_};
}

// Virtual tables, such as the R-tree, declare themselves where a connection first names them, and that
// creates tables: when a statement is refused, one that is never run has them do it.
Statement Database::prepareReading(std::string_view sql) {
  const auto lock = guard();
  needOwnConnection();
  writeHeldRows();
  if (Statement statement = tryPrepareReading(sql)) return statement;
  prepare(sql);
  if (Statement statement = tryPrepareReading(sql)) return statement;
  refuse();
}

Statement Database::tryPrepareReading(std::string_view sql) {
  sqlite3_stmt* statement = nullptr;
  mayOnlyRead = true;
  sqlite3_prepare_v3(handle_, sql.data(), static_cast<int>(sql.size()), 0, &statement, nullptr);
  mayOnlyRead = false;
  return {statement, &file_};
}

void Database::run(std::string_view sql) {
  needOwnConnection();
  writeHeldRows();
  const bool wasOpen = inTransaction();
  const int result = sqlite3_exec(handle_, std::string(sql).c_str(), nullptr, nullptr, nullptr);
  if (result != SQLITE_OK) throwSqliteFailure(handle_, result, file_);
  if (wasOpen != inTransaction()) fitPages();
}

void Database::limitWork() {
  constexpr int longestValue = 1 << 20, piece = 10'000;
  const auto lock = guard();
  sqlite3_limit(handle_, SQLITE_LIMIT_LENGTH, longestValue);
  sqlite3_progress_handler(
      handle_, piece,
      [](void* left) {
        return static_cast<int>(--*static_cast<int*>(left) < 0 || RunningTracker::isCancelled());
      },
      &workLeft_);
}

void Database::keepPages(std::size_t most) {
  const auto lock = guard();
  const bool isNews = std::exchange(pages_, most) != most;
  if (isNews && handle_ && !isParents()) fitPages();
}
void Database::keepManyPages() { keepPages(std::max(pages_, kManyPages)); }

std::shared_ptr<void> Database::keepAllPages() {
  keepPages(kAllPages);
  return {this, [](Database* database) { database->keepPages(kManyPages); }};
}

void Database::refuse() const { throwSqliteFailure(handle_, sqlite3_errcode(handle_), file_); }

bool Database::tryRun(std::string_view sql) {
  needOwnConnection();
  writeHeldRows();
  const bool wasOpen = inTransaction();
  const int result = sqlite3_exec(handle_, std::string(sql).c_str(), nullptr, nullptr, nullptr);
  if (result != SQLITE_OK && (result & 0xFF) != SQLITE_BUSY) throwSqliteFailure(handle_, result, file_);
  if (!wasOpen && inTransaction()) {
    noteTransaction(handle_);
    watch_.emplace(toUtf8(file_).c_str());
    begun_ = markOfLastWrite(handle_, true);
    fitPages();
  }
  return result == SQLITE_OK;
}

bool Database::hasTable(std::string_view name) {
  Statement find = prepare("SELECT 1 FROM pragma_table_info(?)");  // SQLite finds one table by itself
  return find.bind(1, Cell::text(name)).step();
}

void Database::renameTable(const std::string& name, const std::string& newName) {
  const auto rename = [&](const std::string& from, const std::string& to) {
    run("ALTER TABLE " + identifier(from) + " RENAME TO " + identifier(to));
  };
  if (!equalNoCase(fromUtf8(name), fromUtf8(newName))) return rename(name, newName);
  const std::string between = newName + "~renamed";  // for SQLite "Roads" is taken while there is "roads"
  rename(name, between);
  rename(between, newName);
}

void Database::writeSchema(const std::function<void()>& steps) {
  {
    run("PRAGMA writable_schema = ON");
    const std::unique_ptr<Database, void (*)(Database*)> end(
        this, [](Database* written) { written->tryRun("PRAGMA writable_schema = OFF"); });
    steps();
    run("PRAGMA schema_version = " + std::to_string(schemaVersion() + 1));
  }
  // SQLite reads it anew, and refuses here what nobody could open later.
  prepare("SELECT 1 FROM sqlite_schema").step();
}

std::int64_t Database::lastId() const { return sqlite3_last_insert_rowid(handle_); }
int Database::changes() const { return sqlite3_changes(handle_); }
Database::RowState Database::rowState() const {
  const auto lock = guard();
  return {writesOfOthers_, ownChanges_ + (handle_ ? sqlite3_total_changes64(handle_) : 0)};
}

// Others may move a file, put a new one in its place or copy one over it, while it is written to. What is committed then nobody
// finds, or it destroys the new one.
void Database::refuseMoved() {
  const bool isLost = forks_ && (!isInPlace() || isWrittenOver());
  watch_.reset();
  if (!isLost) return;
  run("ROLLBACK");
  throw Failure{
      E_REPLACED_BY_OTHERS,
      L"'" + file_ + L"' was moved or replaced while it was written to. Do again what was not kept before."};
}

// Nobody else writes before the end of it, and what this one writes its own readers see.
void Database::commit() {
  refuseMoved();
  const auto before = transactionsInLog(handle_);
  run("COMMIT");
  OneCall::hasStored();
  if (before && transactionsInLog(handle_) != before) state_ = *before + 1;
}
void Database::noteState() {
  if (isParents()) return;
  needOwnConnection();  // which may have ended since the reader let go of it
  state_ = transactionsInLog(handle_);
}
void Database::beginLook() {
  look_ = prepare("PRAGMA data_version");
  look_.step();
}
void Database::endLook() {
  if (!isParents()) look_ = {};
}
bool Database::isBehind() const { return !isParents() && state_ && transactionsInLog(handle_) != state_; }

bool Database::inTransaction() const {
  const auto lock = guard();
  return handle_ && !isParents() && sqlite3_get_autocommit(handle_) == 0;
}

}  // namespace qiro::store
