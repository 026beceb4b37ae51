#include "platform/geodatabase/sqlite/filelocks.h"

#include <fcntl.h>
#include <pthread.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdarg>
#include <map>
#include <memory>
#include <mutex>

namespace qiro::store {
namespace {

// SQLite locks three parts of a database: a byte, another one, and all that follow. A bit stands for each.
constexpr off_t kPending = 0x40000000;
constexpr unsigned kShared = 4, kAll = 7;

unsigned partsOf(const struct flock& lock) {
  if (lock.l_len == 0) return kAll;
  return lock.l_start >= kPending + 2 ? kShared : ((1U << lock.l_len) - 1) << (lock.l_start - kPending);
}

// The connections of a process share its locks on a file: SQLite counts who needs them, and keeps every
// opening that took one until all are given back. So one opening has them all.
struct Held {
  int file = -1;
  unsigned parts = 0;
};
struct AllHeld {
  std::mutex mutex;
  std::map<std::pair<dev_t, ino_t>, Held> files;
};
AllHeld& allHeld() {
  static auto& held = *new AllHeld;  // connections may end after everything else
  return held;
}

// In a child that goes on without a program of its own the openings are its parent's, and so are their locks.
bool isForked = false;

// Connections were open before SQLite got the functions of this file: they may have locks of the process.
bool isInUseBefore = false;

int byOpening(int file, int command, struct flock& lock) {
  lock.l_pid = 0;
  const int own = command == F_GETLK ? F_OFD_GETLK : command == F_SETLK ? F_OFD_SETLK : F_OFD_SETLKW;
  const int result = ::fcntl(file, own, &lock);
  return result != 0 && errno == EINVAL ? ::fcntl(file, command, &lock) : result;  // not known there
}

struct flock sharedPart(short kind) {
  struct flock part {};
  part.l_type = kind, part.l_start = kPending + 2, part.l_len = 510;
  return part;
}

// The first opening could only read, and nobody writes through it: another one takes its locks over.
bool moveTo(int file, Held& held) {
  struct flock shared = sharedPart(F_RDLCK), all{};
  if ((held.parts & kShared) && byOpening(file, F_SETLK, shared) != 0) return false;
  all.l_type = F_UNLCK;
  byOpening(held.file, F_SETLK, all);
  held.file = file;
  return true;
}

void takeSharedFromProcess(int file) {
  struct flock shared = sharedPart(F_RDLCK), none = sharedPart(F_UNLCK);
  if (byOpening(file, F_SETLK, shared) == 0) ::fcntl(file, F_SETLK, &none);
}

int lockDatabase(int file, int command, struct flock& lock) {
  struct stat status {};
  if (::fstat(file, &status) != 0) return -1;
  const std::lock_guard guard(allHeld().mutex);
  auto& files = allHeld().files;
  const auto place = files.try_emplace({status.st_dev, status.st_ino}).first;
  Held& held = place->second;
  if (held.parts == 0) held.file = file;

  const unsigned parts = partsOf(lock);
  // Who takes the shared part alone has shared it before.
  if (parts == kShared && lock.l_type == F_WRLCK && !(held.parts & kShared)) takeSharedFromProcess(held.file);
  int result = byOpening(held.file, command, lock);
  if (result != 0 && errno == EBADF && held.file != file && moveTo(file, held))
    result = byOpening(file, command, lock);
  if (result == 0 && command != F_GETLK)
    held.parts = lock.l_type == F_UNLCK ? held.parts & ~parts : held.parts | parts;
  if (held.parts == 0) files.erase(place);
  return result;
}

int lockFile(int file, int command, struct flock& lock) {
  const bool givesBack = command != F_GETLK && lock.l_type == F_UNLCK;
  if (givesBack && isInUseBefore) ::fcntl(file, command, &lock);
  // The file "-shm" has one opening in a process.
  const bool isShm = lock.l_len != 0 && lock.l_start < kPending;
  return isShm ? byOpening(file, command, lock) : lockDatabase(file, command, lock);
}

// In place of the system's function of this name.
int controlFile(int file, int command, ...) {
  va_list arguments;
  va_start(arguments, command);
  const bool locks = command == F_GETLK || command == F_SETLK || command == F_SETLKW;
  struct flock* const lock = locks ? va_arg(arguments, struct flock*) : nullptr;
  const int number = locks ? 0 : va_arg(arguments, int);
  va_end(arguments);
  if (!locks) return ::fcntl(file, command, number);
  return isForked ? ::fcntl(file, command, lock) : lockFile(file, command, *lock);
}

}  // namespace

void lockByOpening(sqlite3_vfs& files) {
  if (files.iVersion < 3 || !files.xSetSystemCall) return;
  const std::unique_ptr<void, void (*)(void*)> counted(sqlite3_malloc(1), sqlite3_free);
  isInUseBefore = sqlite3_memory_used() != static_cast<sqlite3_int64>(sqlite3_msize(counted.get()));
  ::pthread_atfork(nullptr, nullptr, [] { isForked = true; });
  files.xSetSystemCall(&files, "fcntl", reinterpret_cast<sqlite3_syscall_ptr>(controlFile));
}

}  // namespace qiro::store
