#include "platform/geodatabase/sqlite/restingfile.h"

#include <endian.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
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

template <std::size_t kCount>
std::array<std::uint32_t, kCount> numbersIn(std::istream& log) {
  std::array<std::uint32_t, kCount> numbers{};
  log.read(reinterpret_cast<char*>(numbers.data()), sizeof numbers);
  for (std::uint32_t& each : numbers) each = be32toh(each);
  return numbers;
}

// The first page counts transactions, and each switch to a log or back is one. So a log that changes it goes on from the count
// of its own state, and from no earlier one. As long as it does not, the file has the size that the log names.
bool isLogOfThisState(sqlite3_file& file, const sqlite3_io_methods& system, const std::string& name) {
  constexpr int kCount = 24;  // its place in the page
  sqlite3_int64 size = 0;
  std::uint32_t count = 0;
  if (system.xFileSize(&file, &size) != SQLITE_OK ||
      system.xRead(&file, &count, sizeof count, kCount) != SQLITE_OK)
    return true;
  std::ifstream log(name + "-wal", std::ios::binary);
  const auto head = numbersIn<8>(log);
  const std::uint32_t pageSize = head[2], key = head[4];
  for (;; log.seekg(pageSize, std::ios::cur)) {
    const auto frame = numbersIn<6>(log);
    const std::uint32_t page = frame[0], pagesBehind = frame[1];  // at the end of a transaction
    if (!log || frame[2] != key) return true;
    if (page == 1) {
      log.seekg(kCount, std::ios::cur);
      const auto steps = static_cast<std::int32_t>(numbersIn<1>(log)[0] - be32toh(count));
      return -1 <= steps && steps <= 1;
    }
    if (pagesBehind != 0 && sqlite3_int64{pagesBehind} * pageSize != size) return false;
  }
}

enum class Log { none, empty, ofThisState, ofAnother };

// With a journal beside it the head is not yet what it will be.
Log logBeside(sqlite3_file& file, const sqlite3_io_methods& system, const std::string& name) {
  struct stat log {};
  if (::stat((name + "-wal").c_str(), &log) != 0) return Log::none;
  if (log.st_size == 0) return Log::empty;
  return hasLogInHead(file, system) || ::access((name + "-journal").c_str(), F_OK) == 0 ||
                 isLogOfThisState(file, system, name)
             ? Log::ofThisState
             : Log::ofAnother;
}
bool hasUselessLog(sqlite3_file& file, const sqlite3_io_methods& system, const std::string& name) {
  const Log log = logBeside(file, system, name);
  return log == Log::ofAnother || (log == Log::empty && !isLogUsedElsewhere(name));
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
  if (!hasLogInHead(file, system) && logBeside(file, system, name) != Log::ofThisState) return SQLITE_OK;
  system.xUnlock(&file, SQLITE_LOCK_NONE);
  if (::access(name, W_OK) != 0) return SQLITE_CANTOPEN;
  takeLogAway(name);
  return SQLITE_BUSY;
}

}  // namespace qiro::store
