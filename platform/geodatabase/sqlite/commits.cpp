// Commits of rows that are stored one by one. Files that are made here keep a log, to which a commit adds a few
// pages. Those of other programs mostly have a journal, with several waits for the disk at each commit: whoever
// goes on storing gets a log there too. Others see each row at once, and it outlives the process, as before.
// When the file is closed it is as it was.
#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// Logs need memory that all processes share, which those of other machines do not. What is not known may be a network.
bool isOnThisMachine(const std::string& file) {
  constexpr unsigned kLocal[] = {0xEF53,     0x58465342, 0x9123683E, 0x01021994, 0x794C7630,
                                 0x2FC12FC1, 0xF2F52010, 0x858458F6, 0x4D44,     0x2011BAB0,
                                 0x7366746E, 0x3153464A, 0xCA451A4E};
  struct statfs system {};
  if (::statfs(file.c_str(), &system) != 0) return false;
  const auto type = static_cast<unsigned>(system.f_type);
  return std::find(std::begin(kLocal), std::end(kLocal), type) != std::end(kLocal);
}

// QIRO_LOG: for measuring
int policy() {
  static const int known = std::getenv("QIRO_LOG") ? std::atoi(std::getenv("QIRO_LOG")) : 2;
  return known;
}

}  // namespace

bool Database::putJournal(const char* kind) {
  std::string now;
  isInLog_ = false;
  const auto read = [](void* text, int, char** values, char**) {
    *static_cast<std::string*>(text) = values[0] ? values[0] : "";
    return 0;
  };
  sqlite3_busy_timeout(handle_, 0);  // others who use the file are no reason to wait
  sqlite3_exec(handle_, (std::string("PRAGMA journal_mode") + kind).c_str(), read, &now, nullptr);
  waitAgain();
  return now == "wal";
}

// Nobody takes a log away from a connection that uses it, so only those without one ask again. Nobody can commit while
// the question is open.
bool Database::keepsLog() {
  const auto lock = guard();
  if (isInLog_) return true;
  Statement kind = prepare("PRAGMA journal_mode");
  return isInLog_ = kind.step() && kind.cell(0).data == "wal";
}

// The head of the file says that there is a log, and that is on the disk before the log counts: a log beside a file
// without one belongs to another state of it.
void Database::takeLog() {
  constexpr int kFew = 20, kMore = 1000;
  if (hasLog_ || !forks_ || readOnly() || policy() == 0) return;
  const int begun = commits_++;
  if (policy() == 1 && begun != kFew && (begun == 0 || begun % kMore != 0)) return;
  if (!isLocal_) isLocal_ = isOnThisMachine(toUtf8(file_));
  if (!*isLocal_) return;
  if (putJournal("")) {
    hasLog_ = isOwn_;
    return;
  }
  sqlite3_exec(handle_, "PRAGMA synchronous = OFF", nullptr, nullptr, nullptr);
  hasLog_ = putJournal(" = WAL");
  sqlite3_exec(handle_, "PRAGMA synchronous = NORMAL", nullptr, nullptr, nullptr);
  sqlite3_file* file = nullptr;
  sqlite3_file_control(handle_, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  if (hasLog_ && file && file->pMethods) file->pMethods->xSync(file, SQLITE_SYNC_NORMAL);
}

// Whether the file has none now: others may use it.
bool Database::giveLogBack() {
  if (!forks_ || !handle_ || !isInPlace() || readOnly()) return true;
  if (!hasLog_ && !(isOwn_ && putJournal(""))) return true;
  sqlite3_busy_handler(handle_, nullptr, nullptr);  // nobody waits for that
  sqlite3_wal_checkpoint_v2(handle_, "main", SQLITE_CHECKPOINT_TRUNCATE, nullptr, nullptr);
  sqlite3_exec(handle_, "PRAGMA synchronous = OFF", nullptr, nullptr, nullptr);  // one byte more or less
  hasLog_ = putJournal(" = DELETE");
  sqlite3_exec(handle_, "PRAGMA synchronous = NORMAL", nullptr, nullptr, nullptr);
  return !hasLog_;
}

// Logs of other states and of other machines go before the file is read.
void Database::clearLog(sqlite3* handle, const std::string& name) {
  char versions[2] = {};
  const auto read = [&] {
    const int file = ::open(name.c_str(), O_RDONLY | O_CLOEXEC);
    const bool isRead = file >= 0 && ::pread(file, versions, 2, 18) == 2;
    if (file >= 0) ::close(file);
    return isRead;
  };
  // An empty one may have the rights of somebody who only has read.
  const auto isUseless = [&] {
    struct stat log {};
    return ::stat((name + "-wal").c_str(), &log) == 0 && read() &&
           (log.st_size == 0 || (versions[0] == 1 && versions[1] == 1));
  };
  if (!read()) return;
  if (isUseless()) {
    const int locked = ::open(name.c_str(), O_RDWR | O_CLOEXEC);
    struct flock all {};
    all.l_type = F_WRLCK, all.l_start = 0x40000000, all.l_len = 512;
    if (locked >= 0 && ::fcntl(locked, F_OFD_SETLK, &all) == 0 && isUseless())  // nobody uses the file
      for (const char* const ending : {"-wal", "-shm"}) ::unlink((name + ending).c_str());
    if (locked >= 0) ::close(locked);
  }
  if (versions[0] != 2 || isOnThisMachine(name)) return;
  sqlite3_exec(handle,
               "PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = DELETE; PRAGMA locking_mode = NORMAL",
               nullptr, nullptr, nullptr);
}

}  // namespace qiro::store
