#include "platform/geodatabase/sqlite/filelocks.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "platform/geodatabase/sqlite/fileusers.h"
#include "platform/os/bytelocks.h"
#include "platform/os/filerights.h"
#include "platform/os/forks.h"

namespace qiro::store {
namespace {

// An opening of our own, which nobody else knows and closes, with all locks of this process on a file:
// SQLite counts which of its connections need them.
struct Opening {
  Opening(int opened, const FileNumber& its) : file(opened), number(its) {}
  ~Opening() {
    if (file < 0) return;
    unlockBytes(file);
    ::close(file);
  }
  int file;  // below 0 when it is closed
  const FileNumber number;
  std::atomic<bool> keepsReadersOut = false;
};

struct Openings {
  std::mutex mutex;
  std::map<int, std::shared_ptr<Opening>> ofFile;  // by the files that SQLite has open
};
Openings* openings = nullptr;  // stays: connections may end after everything else

// Some locks may be the process's: those of connections that were open before SQLite got the functions of
// this file, and those for which no other opening could be had.
std::atomic<bool> hasProcessLocks = false;

// What SQLite knows of its files a child takes over, also of locks that are its parent's alone. So a file is
// another one there, and the child's connections begin anew.
dev_t generation = 0;

// For writing where that is allowed: SQLite's first connection may only read, the next one write.
int openAgain(int file) {
  const std::string name = "/proc/self/fd/" + std::to_string(file);
  const int opened = ::open(name.c_str(), O_RDWR | O_CLOEXEC);
  if (opened >= 0 || (::fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY) return opened;
  return ::open(name.c_str(), O_RDONLY | O_CLOEXEC);
}

// Null when there can be none.
std::shared_ptr<Opening> openingFor(int file) {
  const std::lock_guard guard(openings->mutex);
  const bool isParents = generation != 0 && !openings->ofFile.contains(file);
  if (isParents) return nullptr;
  std::shared_ptr<Opening>& opening = openings->ofFile[file];
  if (opening) return opening;
  const FileNumber number = numberOfFile(file);
  for (const auto& [other, its] : openings->ofFile)
    if (its && its->number == number) return opening = its;
  const int opened = openAgain(file);
  if (opened >= 0) opening = std::make_shared<Opening>(opened, number);
  return opening;
}

// The byte of a database that somebody holds who waits for its readers.
constexpr off_t kPending = 0x40000000;
// The part that all hold who use it. Nobody else may get it between the process and our
// opening.
constexpr off_t kShared = 0x40000002, kSharedSize = 510;

void takeFromProcess(struct flock shared, int file, int opening) {
  shared.l_type = F_RDLCK;
  ::fcntl(file, F_SETLK, &shared);  // it may have been the process's alone
  if (::fcntl(opening, F_OFD_SETLK, &shared) != 0) return;
  shared.l_type = F_UNLCK;
  ::fcntl(file, F_SETLK, &shared);
}

int takeLock(int file, int command, struct flock& lock) {
  const bool givesBack = command != F_GETLK && lock.l_type == F_UNLCK;
  if (givesBack && hasProcessLocks) ::fcntl(file, command, &lock);
  const auto opening = openingFor(file);
  if (!opening) {
    hasProcessLocks = true;
    return ::fcntl(file, command, &lock);
  }
  lock.l_pid = 0;
  if (lock.l_start == kShared && !givesBack && hasProcessLocks) takeFromProcess(lock, file, opening->file);
  // A thread that begins to read passes the byte, and would take it from the one that keeps readers of other processes out. Who
  // gets the file for himself takes it over.
  if (opening->keepsReadersOut && lock.l_start == kPending && command == F_SETLK) {
    if (lock.l_type != F_WRLCK && lock.l_len == 1) return 0;
    opening->keepsReadersOut = false;
  }
  return ::fcntl(opening->file, command == F_GETLK ? F_OFD_GETLK : F_OFD_SETLK, &lock);
}

// SQLite would wait for a drive that cannot lock files as if somebody else had the lock.
int lockFile(int file, int command, struct flock& lock) {
  const int result = takeLock(file, command, lock);
  if (result != 0 && errno == ENOLCK) errno = ENOTSUP;
  return result;
}

// In place of the system's functions of these names.
int controlFile(int file, int command, ...) {
  va_list arguments;
  va_start(arguments, command);
  const bool locks = command == F_GETLK || command == F_SETLK;
  struct flock* const lock = locks ? va_arg(arguments, struct flock*) : nullptr;
  const int number = locks ? 0 : va_arg(arguments, int);
  va_end(arguments);
  return locks ? lockFile(file, command, *lock) : ::fcntl(file, command, number);
}

// Of a file beside it; empty for others.
std::string databaseOf(const std::string& name) {
  for (const std::string_view ending : {"-wal", "-shm", "-journal", "-lock"})
    if (name.ends_with(ending)) return name.substr(0, name.size() - ending.size());
  return {};
}

bool mayWrite(const std::string& database) {
  return ::faccessat(AT_FDCWD, database.c_str(), W_OK, AT_EACCESS) == 0;
}

void takeRightsOfDatabase(int file, const std::string& database) {
  struct stat own {};
  if (::fstat(file, &own) != 0 || own.st_size != 0 || own.st_uid != ::geteuid()) return;  // made just now
  const auto rights = rightsOf(database);
  if (!rights) return;
  takeRights(file, *rights);
  // It is written to even where the database is protected.
  if (::fstat(file, &own) == 0 && !(own.st_mode & S_IWUSR)) ::fchmod(file, (own.st_mode & 0666) | 0600);
}

int openFile(const char* name, int flags, int mode) {
  const int file = openBeside(name, flags, mode);
  const std::lock_guard guard(openings->mutex);
  if (file >= 0) openings->ofFile.try_emplace(file);
  return file;
}

int statusOfFile(int file, struct stat* status) {
  const int result = ::fstat(file, status);
  status->st_dev ^= generation;
  return result;
}
int statusOfPath(const char* name, struct stat* status) {
  const int result = ::stat(name, status);
  status->st_dev ^= generation;
  return result;
}

int closeFile(int file) {
  {
    const std::lock_guard guard(openings->mutex);
    openings->ofFile.erase(file);
  }
  return ::close(file);
}

// A child that goes on without a program of its own has its parent's openings. The locks are the parent's,
// and end with it.
void leaveToParent() {
  FileUsers::leaveToParent();
  if (!openings) return;
  constexpr dev_t unusedByDevices = dev_t{1} << 48;
  generation += unusedByDevices;
  Openings* const parents = std::exchange(openings, new Openings);
  if (!parents->mutex.try_lock()) return;  // another thread was just changing the list
  for (const auto& [file, opening] : parents->ofFile)
    if (opening && opening->file >= 0) ::close(std::exchange(opening->file, -1));
  parents->mutex.unlock();
  delete parents;
}
[[maybe_unused]] const bool isPrepared = atFork(AtFork::fileLocks, {.inChild = leaveToParent});

bool canLockByOpening() {
  const int file = ::open("/proc/self/exe", O_RDONLY | O_CLOEXEC);
  struct flock any {};
  any.l_type = F_RDLCK;
  const bool can = file >= 0 && ::fcntl(file, F_OFD_GETLK, &any) == 0;
  if (file >= 0) ::close(file);
  return can;
}

}  // namespace

int openBeside(const std::string& name, int flags, int mode) {
  constexpr int kMoments = 200;
  const std::string database = databaseOf(name);
  const bool isBeside = !database.empty(), isTheirs = isBeside && mayWrite(database);
  if (isBeside && !isTheirs && errno != ENOENT) flags &= ~O_CREAT;
  int file = ::open(name.c_str(), flags, mode);
  // Whoever has just made it gives it the database's rights in a moment.
  for (int i = 0; file < 0 && errno == EACCES && isTheirs && i < kMoments; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    file = ::open(name.c_str(), flags, mode);
  }
  if (file >= 0 && isBeside && flags & O_CREAT) takeRightsOfDatabase(file, database);
  return file;
}

namespace {
std::shared_ptr<Opening> openingOf(const FileNumber& database) {
  if (!openings) return nullptr;
  const std::lock_guard guard(openings->mutex);
  for (const auto& [file, opening] : openings->ofFile)
    if (opening && opening->number == database) return opening;
  return nullptr;
}
}  // namespace

bool isReadElsewhere(const FileNumber& database) {
  const auto opening = openingOf(database);
  return opening && askForBytes(opening->file, {kShared, kSharedSize}).answer == ByteLock::taken;
}
// Asked as the process, not as its opening: a thread of its own may be the one that waits.
bool isWaitedFor(const FileNumber& database) {
  const auto opening = openingOf(database);
  struct flock pending = {
      .l_type = F_RDLCK, .l_whence = SEEK_SET, .l_start = kPending, .l_len = 1, .l_pid = 0};
  return opening && ::fcntl(opening->file, F_GETLK, &pending) == 0 && pending.l_type != F_UNLCK;
}

bool isLogUsedElsewhere(const std::string& database) {
  constexpr Bytes kInUse = {128, 1};  // all who use the log share it
  const std::string index = database + "-shm";
  const auto isTaken = [&](int file) { return askForBytes(file, kInUse).answer == ByteLock::taken; };
  if (const auto opening = openingOf(numberOfFile(index))) return isTaken(opening->file);
  const int file = ::open(index.c_str(), O_RDONLY | O_CLOEXEC);
  const bool isUsed = file >= 0 && isTaken(file);
  if (file >= 0) ::close(file);
  return isUsed;
}

void keepReadersOut(const FileNumber& database, bool areKeptOut) {
  const auto opening = openingOf(database);
  if (!opening || opening->keepsReadersOut == areKeptOut) return;
  if (!areKeptOut) unlockBytes(opening->file, {kPending, 1});
  if (!areKeptOut || lockBytes(opening->file, {kPending, 1}) == ByteLock::got)
    opening->keepsReadersOut = areKeptOut;
}

namespace {
// Whoever has a database locked has read from it, and keeps pages.
bool areDatabasesOpen() {
  int pages = 0, most = 0;
  return sqlite3_status(SQLITE_STATUS_PAGECACHE_OVERFLOW, &pages, &most, 0) != SQLITE_OK || pages > 0;
}
}  // namespace

void lockByOpening(sqlite3_vfs& files) {
  if (files.iVersion < 3 || !files.xSetSystemCall || openings || !canLockByOpening()) return;
  openings = new Openings;
  const auto replace = [&](const char* name, auto* function) {
    files.xSetSystemCall(&files, name, reinterpret_cast<sqlite3_syscall_ptr>(function));
  };
  replace("open", openFile), replace("close", closeFile), replace("fcntl", controlFile);
  replace("stat", statusOfPath), replace("fstat", statusOfFile);
  hasProcessLocks = hasProcessLocks || areDatabasesOpen();
}

}  // namespace qiro::store
