// Commits of rows that are stored one by one. Files that are made here keep a log, to which a commit adds a few
// pages. Those of other programs mostly have a journal, with several waits for the disk at each commit: whoever
// goes on storing gets a log there too. Others see each row at once, and it outlives the process, as before.
// When the file is closed it is as it was.
#include <sqlite3.h>
#include <sys/vfs.h>

#include <algorithm>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// Logs need memory that all processes share, which those of other machines do not.
bool isOnThisMachine(const std::string& file) {
  constexpr unsigned kNetworks[] = {0x6969, 0x517B, 0xFF534D42, 0xFE534D42, 0x65735546, 0x01021997};
  struct statfs system {};
  if (::statfs(file.c_str(), &system) != 0) return false;
  const auto type = static_cast<unsigned>(system.f_type);
  return std::find(std::begin(kNetworks), std::end(kNetworks), type) == std::end(kNetworks);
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

bool Database::mayNeedLog() {
  constexpr int kFew = 20, kMore = 1000;  // or when others had it in use
  ++commits_;
  return !hasLog_ && (commits_ == kFew || commits_ % kMore == 0) && isOnThisMachine(toUtf8(file_)) &&
         !putJournal("");
}

// Nobody takes a log away from a connection that uses it, so only those without one ask again. Nobody can commit while
// the question is open.
bool Database::keepsLog() {
  const auto lock = guard();
  if (isInLog_) return true;
  Statement kind = prepare("PRAGMA journal_mode");
  return isInLog_ = kind.step() && kind.cell(0).data == "wal";
}

void Database::takeLog() { hasLog_ = putJournal(" = WAL"); }

void Database::giveLogBack() {
  if (std::exchange(hasLog_, false) && isInPlace()) putJournal(" = DELETE");
}

}  // namespace qiro::store
