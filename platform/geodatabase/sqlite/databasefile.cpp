#include "platform/geodatabase/sqlite/databasefile.h"

#include <sqlite3.h>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string_view>
#include <utility>

#include "platform/geodatabase/sqlite/filelocks.h"
#include "platform/geodatabase/sqlite/fileusers.h"
#include "platform/geodatabase/sqlite/gatheredlog.h"
#include "platform/geodatabase/sqlite/ownmethods.h"
#include "platform/geodatabase/sqlite/restingfile.h"
#include "platform/geodatabase/sqlite/undofile.h"
#include "platform/os/localdisk.h"

namespace qiro::store {
namespace {

struct DatabaseFile : OwnMethods<sqlite3_io_methods> {
  DatabaseFile(sqlite3_file* its, const char* its_name);
  sqlite3_file* const itself;
  const char* const name;
  const bool isLocal;
  const FileNumber number;
  const std::shared_ptr<FileUsers> users;
  std::chrono::steady_clock::time_point waitsSince = {};
  GatheredLog* log = nullptr;
  int level = SQLITE_LOCK_NONE;            // of the lock that SQLite thinks to have
  const LogExchange* exchange = nullptr;   // that is going on
  bool staysAlone = false;                 // until it ends
  std::optional<std::uint32_t> endedWith;  // transactions, when the log was taken away
};

// How the index begins that all who use a log share.
struct Index {
  std::uint32_t version, unused;
  std::uint32_t transactions;  // so many have been written
  std::uint32_t format;
  std::uint32_t pages;  // in the log
};

const volatile Index* indexOf(const DatabaseFile& database) {
  constexpr int kPart = 32768;
  volatile void* index = nullptr;
  if (!database.log) return nullptr;
  const int result = database.system.xShmMap(database.itself, 0, kPart, 0, &index);
  const bool isThere = result == SQLITE_OK || result == SQLITE_READONLY;  // for who may not write it
  return isThere ? static_cast<const volatile Index*>(index) : nullptr;
}
std::optional<std::uint32_t> transactionsIn(const DatabaseFile& database) {
  const volatile Index* const index = indexOf(database);
  return index ? std::optional(index->transactions) : std::nullopt;
}
bool isUntouched(const DatabaseFile& database) {
  const volatile Index* const index = indexOf(database);
  return index && index->transactions == 0 && index->pages == 0;
}

int lockIndex(sqlite3_file* file, int first, int count, int flags) {
  const auto& database = of<DatabaseFile>(file);
  constexpr int writersLock = 0;
  const bool isOfWriter = first == writersLock && flags & SQLITE_SHM_EXCLUSIVE;
  const bool givesBack = isOfWriter && flags & SQLITE_SHM_UNLOCK;
  if (database.log && givesBack) database.log->drop();
  const int result = database.system.xShmLock(file, first, count, flags);
  if (givesBack)
    database.users->ends(file);
  else if (isOfWriter && result == SQLITE_OK)
    database.users->begins(file);
  return result;
}

// Who commits without a log needs the file for himself. SQLite would keep new readers out from its first attempt on until the
// transaction ends. Here it does not try as long as somebody reads, and who waits keeps them out for a while (awaitOthers).
int lockDatabase(sqlite3_file* file, int level) {
  auto& database = of<DatabaseFile>(file);
  FileUsers& users = *database.users;
  const int before = database.level;
  int result = SQLITE_BUSY;
  if (before == SQLITE_LOCK_NONE || level == SQLITE_LOCK_EXCLUSIVE) {
    const auto gate = users.gate();
    const bool isRead = level == SQLITE_LOCK_EXCLUSIVE && !database.exchange &&  // which waits for nobody
                        (users.isReadBy(1) || isReadElsewhere(database.number));
    const bool mayTry = level == SQLITE_LOCK_EXCLUSIVE ? !isRead : !users.isKeptOut(file);
    if (mayTry) result = database.system.xLock(file, level);
    if (result == SQLITE_OK && before == SQLITE_LOCK_NONE) users.enters();
  } else {
    result = database.system.xLock(file, level);
  }
  if (result != SQLITE_OK) return result;
  if (before == SQLITE_LOCK_NONE && !database.isLocal) {
    result = needNoLog(*file, database.system, database.name);
    if (result != SQLITE_OK) return users.leaves(), result;
  }
  if (before < SQLITE_LOCK_RESERVED && level >= SQLITE_LOCK_RESERVED) users.begins(file);
  if (level == SQLITE_LOCK_EXCLUSIVE) users.keepOut(nullptr);
  return database.level = level, result;
}
// Who takes a log away has the file for himself until its head says so, too. SQLite would let others in between, who would find
// the head of a file with a log, and leave it so.
int unlockDatabase(sqlite3_file* file, int level) {
  auto& database = of<DatabaseFile>(file);
  const int before = std::exchange(database.level, level);
  if (before == SQLITE_LOCK_EXCLUSIVE && database.exchange && database.exchange->isGivenBack())
    database.staysAlone = true;
  const int kept = database.exchange ? std::max(level, SQLITE_LOCK_SHARED) : level;
  const int result = database.staysAlone ? SQLITE_OK : database.system.xUnlock(file, kept);
  if (before >= SQLITE_LOCK_RESERVED) database.users->ends(file);
  if (before != SQLITE_LOCK_NONE && level == SQLITE_LOCK_NONE) database.users->leaves();
  return result;
}

// Those who stand at a row look at times whether somebody waits to commit. New ones come in between.
int awaitOthers(void* itself, int times) {
  constexpr auto kOut = std::chrono::milliseconds(150), kIn = std::chrono::milliseconds(100);
  auto* const file = static_cast<sqlite3_file*>(itself);
  auto& database = of<DatabaseFile>(file);
  const bool isForReaders = database.level >= SQLITE_LOCK_RESERVED && !database.log;
  const auto now = std::chrono::steady_clock::now();
  if (times == 0) database.waitsSince = now;
  const auto letIn = [&](bool mayCome) {
    if (isForReaders)
      database.users->keepOut(mayCome ? nullptr : file), keepReadersOut(database.number, !mayCome);
  };
  letIn((now - database.waitsSince) % (kOut + kIn) >= kOut);
  const bool asksAgain = database.users->await(file, times);
  if (!asksAgain) letIn(true);
  return asksAgain;
}

// Nobody else uses the log when it is taken away, and the file has all that it had. Who may only read cannot use a log without
// its index, which goes first: if this process dies in between, an empty one tells him that there is nothing in it.
int leaveIndex(sqlite3_file* file, int isTakenAway) {
  auto& database = of<DatabaseFile>(file);
  database.endedWith = transactionsIn(database);
  std::error_code ignored;
  if (isTakenAway && database.log)
    std::filesystem::resize_file(std::string(database.name) + "-wal", 0, ignored);
  return database.system.xShmUnmap(file, isTakenAway);
}

DatabaseFile::DatabaseFile(sqlite3_file* its, const char* its_name)
    : OwnMethods(*its->pMethods),
      itself(its),
      name(its_name),
      isLocal(isOnLocalDisk(its_name)),
      number(numberOfFile(its_name)),
      users(FileUsers::of(number)) {
  xLock = lockDatabase;
  xUnlock = unlockDatabase;
  xShmLock = lockIndex;
  xShmUnmap = leaveIndex;
  xSync = [](sqlite3_file* synced, int flags) {
    const auto& database = of<DatabaseFile>(synced);
    const bool mayWait = database.exchange && database.exchange->isGivenBack();
    return mayWait && !database.log ? SQLITE_OK : database.system.xSync(synced, flags);
  };
  xFileControl = [](sqlite3_file* file, int what, void* argument) {
    const auto& database = of<DatabaseFile>(file);
    if (database.log && (what == SQLITE_FCNTL_CKPT_START || what == SQLITE_FCNTL_CKPT_DONE))
      database.log->copies(what == SQLITE_FCNTL_CKPT_START);
    return database.system.xFileControl(file, what, argument);
  };
  xClose = [](sqlite3_file* file) {
    const std::unique_ptr<DatabaseFile> database(&of<DatabaseFile>(file));
    database->users->ends(file);
    if (database->level != SQLITE_LOCK_NONE) database->users->leaves();
    return database->system.xClose(file);
  };
}

std::int64_t timeOf(const char* name) {
  struct stat status {};
  return ::stat(name, &status) == 0
             ? status.st_mtim.tv_sec * std::int64_t{1'000'000'000} + status.st_mtim.tv_nsec
             : 0;
}

// Null for what lies in memory, and where no connection is.
sqlite3_file* fileOf(sqlite3* database) {
  sqlite3_file* file = nullptr;
  if (!database) return nullptr;
  sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  return file && file->pMethods && file->pMethods->xShmLock == lockIndex ? file : nullptr;
}

// Of this thread.
thread_local const DatabaseFile* exchanged = nullptr;

// SQLite drops all the pages that it has in memory when it begins to use a log, and a tool that adds a few rows to a large
// table would read hundreds of them again. They are what the file has, as long as nobody has written.
void keepPagesOfExchange() {
  static sqlite3_pcache_methods2 pages;
  constexpr auto drop = [](sqlite3_pcache* cache, unsigned first) {
    const bool areAll = first == 1;
    if (!areAll || !exchanged || !exchanged->exchange->isAsBefore()) pages.xTruncate(cache, first);
  };
  sqlite3_config(SQLITE_CONFIG_GETPCACHE2, &pages);
  sqlite3_pcache_methods2 own = pages;
  own.xTruncate = drop;
  sqlite3_config(SQLITE_CONFIG_PCACHE2, &own);
}

// Too late where others in this process use SQLite already: all works then as well, and slower.
void setUpMemory() {
  // Who counts it takes a lock for each piece, and threads would mostly wait for each other.
  if (sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0) == SQLITE_OK) keepPagesOfExchange();
}

sqlite3_vfs* systemFiles() {
  static sqlite3_vfs* const files = [] {
    setUpMemory();
    sqlite3_vfs* const found = sqlite3_vfs_find(nullptr);
    lockByOpening(*found);
    return found;
  }();
  return files;
}

int openFile(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* result) {
  if (flags & SQLITE_OPEN_SUBJOURNAL) return keepUndoInMemory(file, flags), SQLITE_OK;
  const bool isMade = flags & SQLITE_OPEN_WAL && ::access(name, F_OK) != 0;
  const int opened = systemFiles()->xOpen(systemFiles(), name, file, flags, result);
  if (opened != SQLITE_OK) return opened;
  if (flags & SQLITE_OPEN_MAIN_DB) {
    file->pMethods = new DatabaseFile(file, name);
  } else if (flags & SQLITE_OPEN_WAL) {
    auto& database = of<DatabaseFile>(sqlite3_database_file_object(name));
    GatheredLog::begin(file, isMade, database.log, [&database] { return isUntouched(database); });
  }
  return SQLITE_OK;
}

// Who begins to read asks whether there is a log.
int lookForFile(sqlite3_vfs*, const char* name, int what, int* isThere) {
  const int result = systemFiles()->xAccess(systemFiles(), name, what, isThere);
  if (result != SQLITE_OK || !*isThere || !std::string_view(name).ends_with("-wal")) return result;
  const auto& database = of<DatabaseFile>(sqlite3_database_file_object(name));
  if (database.level == SQLITE_LOCK_SHARED)
    *isThere = !removeUselessLog(*database.itself, database.system, database.name);
  return result;
}

}  // namespace

std::optional<std::uint32_t> transactionsInLog(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  return file ? transactionsIn(of<DatabaseFile>(file)) : std::nullopt;
}
bool hasLogOpen(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  return file && of<DatabaseFile>(file).log;
}
std::shared_ptr<FileUsers> usersOf(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  return file ? of<DatabaseFile>(file).users : nullptr;
}
void waitForOthers(sqlite3* database) {
  if (sqlite3_file* const file = fileOf(database)) sqlite3_busy_handler(database, awaitOthers, file);
}
std::wstring wordsAboutWriterHere(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  return file ? of<DatabaseFile>(file).users->wordsAboutWriter(file) : std::wstring();
}
std::optional<WriteMark> markOfLastWrite(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  if (!file || !of<DatabaseFile>(file).isLocal) return {};
  WriteMark mark;
  if (of<DatabaseFile>(file).log) {
    const auto transactions = transactionsIn(of<DatabaseFile>(file));
    if (!transactions) return {};
    mark.isOfLog = true;
    std::memcpy(mark.bytes.data(), &*transactions, sizeof *transactions);
    return mark;
  }
  constexpr int kPlace = 24;  // in the head: a counter, and the size
  const std::int64_t time = timeOf(of<DatabaseFile>(file).name);
  std::memcpy(mark.bytes.data() + kCountInMark, &time, sizeof time);
  const bool isRead =
      of<DatabaseFile>(file).system.xRead(file, mark.bytes.data(), kCountInMark, kPlace) == SQLITE_OK;
  return isRead ? std::optional(mark) : std::nullopt;
}

bool mayHaveLog(sqlite3* database) {
  constexpr std::uintmax_t enough = 1 << 20;
  sqlite3_file* const file = fileOf(database);
  if (!file || !of<DatabaseFile>(file).isLocal) return false;
  // It lies beside the file. Where the folder takes no new ones, the head would speak of a log that nobody can open.
  const std::filesystem::path name = of<DatabaseFile>(file).name;
  if (::faccessat(AT_FDCWD, name.parent_path().c_str(), W_OK, AT_EACCESS) != 0) return false;
  std::error_code unknown;
  const auto disk = std::filesystem::space(name, unknown);
  return unknown || disk.available >= enough;
}

LogExchange::LogExchange(sqlite3* database, To to)
    : file_(fileOf(database)), to_(to), begunWith_(transactionsInLog(database)) {
  if (!file_) return;
  if (to == To::log) of<DatabaseFile>(file_).users->awaitCalm(file_);
  exchanged = &of<DatabaseFile>(file_);
  of<DatabaseFile>(file_).exchange = this;
}
LogExchange::~LogExchange() {
  if (!file_) return;
  exchanged = nullptr;
  auto& database = of<DatabaseFile>(file_);
  database.exchange = nullptr, database.staysAlone = false;
  if (to_ == To::log) database.users->keepOut(nullptr);
  if (database.level <= SQLITE_LOCK_SHARED) database.system.xUnlock(file_, database.level);
}
void LogExchange::clear() const {
  const auto& database = of<DatabaseFile>(file_);
  if (!database.log) removeUselessLog(*file_, database.system, database.name);
}
bool LogExchange::isAsBefore() const {
  if (!file_ || to_ == To::end) return false;
  const auto& database = of<DatabaseFile>(file_);
  if (to_ == To::log) return isUntouched(database);
  return !database.log && begunWith_ && database.endedWith == begunWith_;
}

const char* filesWithGatheredLogs() {
  static sqlite3_vfs files = [] {
    sqlite3_vfs own = *systemFiles();
    own.zName = "qiro";
    own.xOpen = openFile;
    own.xAccess = lookForFile;
    return own;
  }();
  static const int registered = sqlite3_vfs_register(&files, 0);
  return registered == SQLITE_OK ? files.zName : nullptr;
}

}  // namespace qiro::store
