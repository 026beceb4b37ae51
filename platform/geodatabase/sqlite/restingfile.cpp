#include "platform/geodatabase/sqlite/restingfile.h"

#include <endian.h>
#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cstdint>
#include <fstream>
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

struct statx timesOf(const std::string& file) {
  struct statx times {};
  ::statx(AT_FDCWD, file.c_str(), 0, STATX_MTIME | STATX_CTIME | STATX_BTIME | STATX_SIZE, &times);
  return times;
}
std::int64_t in(const struct statx_timestamp& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; }

template <std::size_t kCount>
std::array<std::uint32_t, kCount> numbersIn(std::istream& file) {
  std::array<std::uint32_t, kCount> numbers{};
  file.read(reinterpret_cast<char*>(numbers.data()), sizeof numbers);
  for (std::uint32_t& each : numbers) each = be32toh(each);
  return numbers;
}

// The first page counts transactions, and each switch to a log or back is one: both have counted the same from one state, or who
// came later has counted one more. As long as the log does not change that page, the file keeps its size.
bool mayGoOnFrom(sqlite3_file& file, const sqlite3_io_methods& system, const std::string& name,
                 bool isLater) {
  constexpr int kCount = 24;  // its place in the page; the size follows
  sqlite3_int64 size = 0;
  std::uint32_t count = 0;
  if (system.xFileSize(&file, &size) != SQLITE_OK ||
      system.xRead(&file, &count, sizeof count, kCount) != SQLITE_OK)
    return false;
  std::ifstream log(name + "-wal", std::ios::binary);
  const auto head = numbersIn<8>(log);
  const std::int64_t pageSize = head[2];
  while (pageSize > 0) {
    const auto frame = numbersIn<6>(log);
    const std::int64_t page = frame[0], pagesBehind = frame[1];  // at the end of a transaction
    if (!log || frame[2] != head[4]) return true;
    if (page == 1) {
      log.seekg(kCount, std::ios::cur);
      const auto [itsCount, pages] = numbersIn<2>(log);
      return itsCount - be32toh(count) <= (isLater ? 1 : 0) && pages * pageSize >= size;
    }
    if (pagesBehind != 0 && pagesBehind * pageSize != size) return false;
    log.seekg(pageSize, std::ios::cur);
  }
  return false;
}

// Of a log beside a head that says "none". Who goes on in it writes it later than the file. And who has switched the file back
// has written its head right behind the log, and taken his journal out of the folder. Another state is copied there later, in
// place of all bytes and without a change of the folder, or moved there as a file of its own.
bool isLogOfThisState(sqlite3_file& file, const sqlite3_io_methods& system, const std::string& name) {
  constexpr std::int64_t kRightBehind = 60'000'000'000;  // so long who switches waits for the others
  const struct statx itself = timesOf(name), log = timesOf(name + "-wal");
  const std::int64_t changed = in(itself.stx_ctime), logged = in(log.stx_mtime);
  const std::string folder = name.substr(0, name.rfind('/') + 1) + ".";
  const bool isRightBehind = changed - logged < kRightBehind && in(itself.stx_mtime) == changed &&
                             in(itself.stx_btime) <= logged && in(timesOf(folder).stx_mtime) >= changed &&
                             ::access((name + "-journal").c_str(), F_OK) != 0;
  const bool isLater = logged >= changed;
  return (isLater || isRightBehind) && mayGoOnFrom(file, system, name, isLater);
}

// One that has transactions which the file may lack.
bool hasLog(sqlite3_file& file, const sqlite3_io_methods& system, const std::string& name) {
  return timesOf(name + "-wal").stx_size > 0 &&
         (hasLogInHead(file, system) || isLogOfThisState(file, system, name));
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

bool hasUselessLog(sqlite3_file& file, const sqlite3_io_methods& system, const char* name) {
  return !hasLog(file, system, name) && !isLogUsedElsewhere(name);
}
void removeLog(const char* name) {
  for (const char* const ending : {"-shm", "-wal"}) ::unlink((std::string(name) + ending).c_str());
}

int needNoLog(sqlite3_file& file, const sqlite3_io_methods& system, const char* name) {
  if (!hasLogInHead(file, system) && !hasLog(file, system, name)) return SQLITE_OK;
  system.xUnlock(&file, SQLITE_LOCK_NONE);
  if (::access(name, W_OK) != 0) return SQLITE_CANTOPEN;
  takeLogAway(name);
  return SQLITE_BUSY;
}

}  // namespace qiro::store
