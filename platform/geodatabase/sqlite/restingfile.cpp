#include "platform/geodatabase/sqlite/restingfile.h"

#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <memory>
#include <string>

#include "platform/geodatabase/sqlite/filelocks.h"

namespace qiro::store {
namespace {

// The head of a database has two numbers for that, for who writes and who reads.
bool hasLogInHead(sqlite3_file& file, const sqlite3_io_methods& system) {
  constexpr int kPlace = 18;
  unsigned char versions[2] = {};
  return system.xRead(&file, versions, sizeof versions, kPlace) == SQLITE_OK &&
         (versions[0] > 1 || versions[1] > 1);
}

// With a journal beside it the head is not yet what it will be.
bool hasUselessLog(sqlite3_file& file, const sqlite3_io_methods& system, const std::string& name) {
  struct stat log {};
  return ::stat((name + "-wal").c_str(), &log) == 0 && ::access((name + "-journal").c_str(), F_OK) != 0 &&
         (!hasLogInHead(file, system) || (log.st_size == 0 && !isLogUsedElsewhere(name)));
}

// For who has the file for himself alone, a log needs no shared memory. He has it as soon as he reads. The index that others
// have left goes before the log: nobody would look for it later.
void takeLogAway(const std::string& name) {
  if (isLogUsedElsewhere(name)) return;
  sqlite3* opened = nullptr;
  sqlite3_open_v2(name.c_str(), &opened, SQLITE_OPEN_READWRITE, sqlite3_vfs_find(nullptr)->zName);
  const std::unique_ptr<sqlite3, int (*)(sqlite3*)> alone(opened, sqlite3_close);
  const auto does = [&](const char* sql) {
    return sqlite3_exec(opened, sql, nullptr, nullptr, nullptr) == SQLITE_OK;
  };
  if (!does("PRAGMA locking_mode = EXCLUSIVE; SELECT 1 FROM sqlite_schema")) return;
  ::unlink((name + "-shm").c_str());
  does("PRAGMA journal_mode = DELETE");
}

}  // namespace

bool removeUselessLog(sqlite3_file& file, const sqlite3_io_methods& system, const char* name) {
  if (!hasUselessLog(file, system, name)) return false;
  const bool isUnused =
      system.xLock(&file, SQLITE_LOCK_EXCLUSIVE) == SQLITE_OK && hasUselessLog(file, system, name);
  if (isUnused)
    for (const char* const ending : {"-shm", "-wal"}) ::unlink((std::string(name) + ending).c_str());
  system.xUnlock(&file, SQLITE_LOCK_SHARED);
  return isUnused;
}

int needNoLog(sqlite3_file& file, const sqlite3_io_methods& system, const char* name) {
  if (!hasLogInHead(file, system)) return SQLITE_OK;
  system.xUnlock(&file, SQLITE_LOCK_NONE);
  if (::access(name, W_OK) != 0) return SQLITE_CANTOPEN;
  takeLogAway(name);
  return SQLITE_BUSY;
}

}  // namespace qiro::store
