#include "platform/geodatabase/sqlite/databasefile.h"

#include <sqlite3.h>

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "platform/geodatabase/sqlite/filelocks.h"
#include "platform/geodatabase/sqlite/fileusers.h"
#include "platform/geodatabase/sqlite/restingfile.h"
#include "platform/geodatabase/sqlite/undofile.h"
#include "platform/os/localdisk.h"

namespace qiro::store {
namespace {

// How the index begins that all who use a log share.
struct Index {
  std::uint32_t version, unused;
  std::uint32_t transactions;  // so many have been written
  std::uint32_t format;
  std::uint32_t pages;  // in the log
};

// Each open file of SQLite is a set of functions and what they know. Ours is one of SQLite's, with some functions exchanged for
// others, which call them as `system`.
struct DatabaseFile : sqlite3_io_methods {
  DatabaseFile(sqlite3_file* its, const char* its_name);
  const sqlite3_io_methods& system;
  sqlite3_file* const itself;
  const char* const name;
  const bool isLocal;
  const FileNumber number;
  const std::shared_ptr<FileUsers> users;
  std::int64_t time;      // of the file when SQLite read its pages or wrote them
  bool isWriter = false;  // no reader who has the file for himself to play back a journal
  std::chrono::steady_clock::time_point waitsSince = {};
  int level = SQLITE_LOCK_NONE;  // of the lock that SQLite has
  sqlite3* connection = nullptr;
  bool hasLog = false;         // of another program
  bool passesOverLog = false;  // it belongs to another state of the file, and others read
  // Of the log. Null for who may not write it, when nobody else has made one.
  const volatile Index* index = nullptr;
};

DatabaseFile& of(sqlite3_file* file) {
  return const_cast<DatabaseFile&>(*static_cast<const DatabaseFile*>(file->pMethods));
}

std::optional<std::uint32_t> transactionsIn(const DatabaseFile& database) {
  return database.index ? std::optional(database.index->transactions) : std::nullopt;
}

int mapIndex(sqlite3_file* file, int part, int size, int isExtended, void volatile** place) {
  auto& database = of(file);
  const int result = database.system.xShmMap(file, part, size, isExtended, place);
  const bool isThere = result == SQLITE_OK || result == SQLITE_READONLY;  // for who may not write it
  if (part > 0) return result;
  database.hasLog = isThere || (result & 0xFF) == SQLITE_READONLY;
  database.index = isThere ? static_cast<const volatile Index*>(*place) : nullptr;
  return result;
}
int leaveIndex(sqlite3_file* file, int isTakenAway) {
  auto& database = of(file);
  database.hasLog = false, database.index = nullptr;
  return database.system.xShmUnmap(file, isTakenAway);
}

int lockIndex(sqlite3_file* file, int first, int count, int flags) {
  const auto& database = of(file);
  constexpr int writersLock = 0;
  const bool isOfWriter = first == writersLock && flags & SQLITE_SHM_EXCLUSIVE;
  const bool givesBack = isOfWriter && flags & SQLITE_SHM_UNLOCK;
  const int result = database.system.xShmLock(file, first, count, flags);
  if (givesBack)
    database.users->ends(file);
  else if (isOfWriter && result == SQLITE_OK)
    database.users->begins(file);
  return result;
}

std::int64_t timeOf(const char* name) {
  struct stat status {};
  return ::stat(name, &status) == 0
             ? status.st_mtim.tv_sec * std::int64_t{1'000'000'000} + status.st_mtim.tv_nsec
             : 0;
}

// Whoever writes counts it there, and the pages behind it.
constexpr int kCountInHead = 24;

// Behind each lock SQLite reads 16 bytes there, and keeps the pages that it knows where they are as before. They are in a file,
// too, that others have built by the same steps and copied over this one. So where its time is another one, SQLite gets to read
// what stands in no head, nor in an empty file, which counts as zeros.
int readFile(sqlite3_file* file, void* bytes, int size, sqlite3_int64 place) {
  auto& database = of(file);
  if (place == kCountInHead && size == 16) {
    const std::int64_t now = timeOf(database.name);
    if (std::exchange(database.time, now) != now) return std::memset(bytes, 0xFE, 16), SQLITE_OK;
  }
  return database.system.xRead(file, bytes, size, place);
}

// One question to a script looks at a file in several ways. When somebody has it for himself alone, the first look waits, and
// the others need not.
struct VainWait {
  FileNumber file;
  std::chrono::steady_clock::time_point end;
};
thread_local VainWait vainWait;

// Who commits without a log needs the file for himself. SQLite would keep new readers out from its first attempt on until the
// transaction ends. Here it does not try as long as somebody reads, and who waits keeps them out for a while (awaitOthers).
// With a log only its last user asks for the file, to end the log.
int lockDatabase(sqlite3_file* file, int level) {
  auto& database = of(file);
  FileUsers& users = *database.users;
  const int before = database.level;
  int result = SQLITE_BUSY;
  if (before == SQLITE_LOCK_NONE || level == SQLITE_LOCK_EXCLUSIVE) {
    const auto gate = users.gate();
    const bool isRead =
        level == SQLITE_LOCK_EXCLUSIVE && (users.isReadBy(1) || isReadElsewhere(database.number) ||
                                           (database.hasLog && isLogUsedElsewhere(database.name)));
    const bool mayTry = level == SQLITE_LOCK_EXCLUSIVE ? !isRead : !users.isKeptOut(file);
    if (mayTry) result = database.system.xLock(file, level);
    if (result == SQLITE_OK && before == SQLITE_LOCK_NONE) users.enters();
  } else {
    result = database.system.xLock(file, level);
  }
  if (result != SQLITE_OK) return result;
  if (level == SQLITE_LOCK_RESERVED) database.isWriter = true;
  if (before == SQLITE_LOCK_NONE) database.passesOverLog = false;
  if (before == SQLITE_LOCK_NONE && !database.isLocal) {
    result = needNoLog(*file, database.system, database.name);
    if (result != SQLITE_OK) return users.leaves(), result;
  }
  if (before == SQLITE_LOCK_NONE) vainWait = {};
  if (before < SQLITE_LOCK_RESERVED && level >= SQLITE_LOCK_RESERVED) users.begins(file);
  if (level == SQLITE_LOCK_EXCLUSIVE) users.keepOut(nullptr);
  if (level == SQLITE_LOCK_EXCLUSIVE && std::exchange(database.passesOverLog, false))
    removeLog(database.name);
  return database.level = level, result;
}
// As long as others read, it stays. The last one takes it away.
void passOverLog(DatabaseFile& database) {
  const bool isAlone = database.system.xLock(database.itself, SQLITE_LOCK_EXCLUSIVE) == SQLITE_OK;
  database.passesOverLog = !isAlone;
  if (isAlone && hasUselessLog(*database.itself, database.system, database.name)) removeLog(database.name);
  database.system.xUnlock(database.itself, SQLITE_LOCK_SHARED);
}
int unlockDatabase(sqlite3_file* file, int level) {
  auto& database = of(file);
  if (level == SQLITE_LOCK_NONE && database.level == SQLITE_LOCK_SHARED && database.passesOverLog)
    passOverLog(database);
  const int before = std::exchange(database.level, level);
  const bool hasWritten = std::exchange(database.isWriter, false) && before == SQLITE_LOCK_EXCLUSIVE;
  if (hasWritten) database.time = timeOf(database.name);
  const int result = database.system.xUnlock(file, level);
  if (before >= SQLITE_LOCK_RESERVED) database.users->ends(file);
  if (before != SQLITE_LOCK_NONE && level == SQLITE_LOCK_NONE) database.users->leaves();
  return result;
}

// Whether new readers are kept out by who has waited so long to commit. Some read for seconds, each beginning before the others
// end: so they stay out for longer each time, and come in for twice as long. Most programs wait for 5 s.
bool areKeptOut(std::chrono::steady_clock::duration waited) {
  std::chrono::milliseconds out{150};
  for (; waited >= out * 3; out = std::min(out * 2, std::chrono::milliseconds(3900))) waited -= out * 3;
  return waited < out;
}

// Those who stand at a row look at times whether somebody waits to commit. New ones come in between.
//
// SQLite asks for the file in the midst of a transaction, too, once it has much to write (`memoryShare`). Nobody has to wait
// there: while others read, it keeps the rest in memory.
int awaitOthers(void* itself, int times) {
  auto* const file = static_cast<sqlite3_file*>(itself);
  auto& database = of(file);
  const bool isForReaders = database.level >= SQLITE_LOCK_RESERVED && !database.hasLog;
  if (isForReaders && !sqlite3_get_autocommit(database.connection)) return false;  // no commit yet
  const auto now = std::chrono::steady_clock::now();
  const bool wantsToRead = database.level == SQLITE_LOCK_NONE;
  if (wantsToRead && times == 0 && vainWait.file == database.number && now < vainWait.end) return false;
  if (times == 0) database.waitsSince = now;
  const auto letIn = [&](bool mayCome) {
    if (isForReaders)
      database.users->keepOut(mayCome ? nullptr : file), keepReadersOut(database.number, !mayCome);
  };
  letIn(!areKeptOut(now - database.waitsSince));
  const bool asksAgain = database.users->await(file, times);
  if (!asksAgain) letIn(true);
  const bool isVain = !asksAgain && now - database.waitsSince > FileUsers::kPatience / 2;  // not cancelled
  if (wantsToRead && isVain) vainWait = {database.number, now + std::chrono::seconds(5)};
  return asksAgain;
}

DatabaseFile::DatabaseFile(sqlite3_file* its, const char* its_name)
    : sqlite3_io_methods(*its->pMethods),
      system(*its->pMethods),
      itself(its),
      name(its_name),
      isLocal(isOnLocalDisk(its_name)),
      number(numberOfFile(its_name)),
      users(FileUsers::of(number)),
      time(timeOf(its_name)) {
  xRead = readFile;
  xLock = lockDatabase;
  xUnlock = unlockDatabase;
  xShmLock = lockIndex;
  xShmMap = mapIndex;
  xShmUnmap = leaveIndex;
  xClose = [](sqlite3_file* file) {
    const std::unique_ptr<DatabaseFile> database(&of(file));
    database->users->ends(file);
    if (database->level != SQLITE_LOCK_NONE) database->users->leaves();
    return database->system.xClose(file);
  };
}

// Null for what lies in memory, and where no connection is.
sqlite3_file* fileOf(sqlite3* database) {
  sqlite3_file* file = nullptr;
  if (!database) return nullptr;
  sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  return file && file->pMethods && file->pMethods->xShmLock == lockIndex ? file : nullptr;
}

// Too late where others in this process use SQLite already: all works then as well, and slower.
void setUpMemory() {
  // Who counts it takes a lock for each piece, and threads would mostly wait for each other.
  sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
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
  const int opened = systemFiles()->xOpen(systemFiles(), name, file, flags, result);
  if (opened == SQLITE_OK && flags & SQLITE_OPEN_MAIN_DB) file->pMethods = new DatabaseFile(file, name);
  return opened;
}

// Who begins to read asks whether there is a log.
int lookForFile(sqlite3_vfs*, const char* name, int what, int* isThere) {
  const int result = systemFiles()->xAccess(systemFiles(), name, what, isThere);
  if (result != SQLITE_OK || !*isThere || !std::string_view(name).ends_with("-wal")) return result;
  auto& database = of(sqlite3_database_file_object(name));
  const bool isUseless =
      database.level == SQLITE_LOCK_SHARED && hasUselessLog(*database.itself, database.system, database.name);
  if (isUseless) *isThere = 0, passOverLog(database);
  return result;
}

// Who has lost his file to a new one of its name takes that one's journal with him: the transaction there is whole without it.
// Where the file itself has gone from there, its journal went along, and will undo it.
int deleteFile(sqlite3_vfs*, const char* name, int isLasting) {
  constexpr std::string_view kJournal = "-journal";
  const int result = systemFiles()->xDelete(systemFiles(), name, isLasting);
  std::string database(name);
  if (result != SQLITE_IOERR_DELETE_NOENT || !database.ends_with(kJournal)) return result;
  database.resize(database.size() - kJournal.size());
  return ::access(database.c_str(), F_OK) == 0 ? SQLITE_OK : result;
}

}  // namespace

std::optional<std::uint32_t> transactionsInLog(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  return file ? transactionsIn(of(file)) : std::nullopt;
}
bool hasLogOpen(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  return file && of(file).hasLog;
}
std::shared_ptr<FileUsers> usersOf(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  return file ? of(file).users : nullptr;
}
void waitForOthers(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  if (!file) return;
  of(file).connection = database;
  sqlite3_busy_handler(database, awaitOthers, file);
}
std::wstring wordsAboutWriterHere(sqlite3* database) {
  sqlite3_file* const file = fileOf(database);
  return file ? of(file).users->wordsAboutWriter(file) : std::wstring();
}
std::optional<WriteMark> markOfLastWrite(sqlite3* database, bool hasLock) {
  sqlite3_file* const file = fileOf(database);
  if (!file || !(of(file).isLocal || hasLock) || of(file).level == SQLITE_LOCK_EXCLUSIVE) return {};
  WriteMark mark;
  if (of(file).hasLog) {
    const auto transactions = transactionsIn(of(file));
    if (!transactions) return {};
    mark.isOfLog = true;
    std::memcpy(mark.bytes.data(), &*transactions, sizeof *transactions);
    return mark;
  }
  const std::int64_t time = timeOf(of(file).name);
  std::memcpy(mark.bytes.data() + kCountInMark, &time, sizeof time);
  // Who copies over a file has emptied it first: then the count is 0.
  const int read = of(file).system.xRead(file, mark.bytes.data(), kCountInMark, kCountInHead);
  return read == SQLITE_OK || read == SQLITE_IOERR_SHORT_READ ? std::optional(mark) : std::nullopt;
}

const char* sharedFiles() {
  static sqlite3_vfs files = [] {
    sqlite3_vfs own = *systemFiles();
    own.zName = "qiro";
    own.xOpen = openFile;
    own.xAccess = lookForFile;
    own.xDelete = deleteFile;
    return own;
  }();
  static const int registered = sqlite3_vfs_register(&files, 0);
  return registered == SQLITE_OK ? files.zName : nullptr;
}

}  // namespace qiro::store
