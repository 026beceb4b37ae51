/*
 * Searches /proc for another process that has a lock on one byte of a file. It goes through the
 * numbered folders, reads the locks that `fdinfo` lists for each open file, and checks through
 * `fd` that a match is the same file. `lockHolder` turns the number found into a name, unless an
 * UnnamedPrograms lives in the thread.
 */
#include "platform/os/lockholder.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// "lock: 1: OFDLCK ADVISORY WRITE -1 fe:00:1234 120 120", as the system tells of each open file.
bool isLockOn(const std::string& line, std::uint64_t inode, std::int64_t byte, bool isAlone) {
  std::istringstream words(line);
  std::string name, number, kind, mode, access, process, place, end;
  std::int64_t first = 0;
  if (!(words >> name >> number >> kind >> mode >> access >> process >> place >> first >> end)) return false;
  // The line in the example matches byte 120 of inode 1234 when `isAlone` is true. The colon
  // before the number keeps 1234 from matching 51234, and "EOF" stands for a lock without an end.
  return name == "lock:" && access == (isAlone ? "WRITE" : "READ") &&
         place.ends_with(":" + std::to_string(inode)) && first <= byte &&
         (end == "EOF" || std::stoll(end) >= byte);
}

// Files on other disks have the same numbers.
bool isSameFile(const fs::path& opened, const struct stat& file) {
  struct stat status {};
  return ::stat(opened.c_str(), &status) == 0 && status.st_dev == file.st_dev && status.st_ino == file.st_ino;
}

bool hasLock(const fs::path& process, const struct stat& wanted, std::int64_t byte, bool isAlone) {
  std::error_code ended;
  // A process that has ended meanwhile, or whose folder may not be read, ends the loop and counts
  // as having no lock.
  for (fs::directory_iterator file(process / "fdinfo", ended), last; !ended && file != last;
       file.increment(ended)) {
    std::ifstream lines(file->path());
    for (std::string line; std::getline(lines, line);)
      if (isLockOn(line, wanted.st_ino, byte, isAlone) &&
          isSameFile(process / "fd" / file->path().filename(), wanted))
        return true;
  }
  return false;
}

const OfCaller<const bool> areUnnamed;

}  // namespace

UnnamedPrograms::UnnamedPrograms() : scope_(areUnnamed, std::make_shared<const bool>(true)) {}

std::int32_t lockingProcess(std::wstring_view file, std::int64_t byte, bool isAlone) {
  struct stat status {};
  if (::stat(toUtf8(file).c_str(), &status) != 0) return 0;
  std::error_code ended;
  for (fs::directory_iterator process("/proc", ended), last; !ended && process != last;
       process.increment(ended)) {
    const std::string id = process->path().filename();
    // Entries such as "self" are no processes' numbers. This process is left out, so its own locks
    // are not reported.
    if (std::ranges::all_of(id, [](char c) { return c >= '0' && c <= '9'; }) &&
        id != std::to_string(::getpid()) && hasLock(process->path(), status, byte, isAlone))
      return std::stoi(id);
  }
  return 0;
}

std::wstring lockHolder(std::wstring_view file, std::int64_t byte, bool isAlone) {
  // The 0 also saves the whole search.
  const std::int32_t process = areUnnamed.get() ? 0 : lockingProcess(file, byte, isAlone);
  if (process == 0) return {};
  const std::string id = std::to_string(process);
  std::string name;
  std::getline(std::ifstream("/proc/" + id + "/comm"), name);
  return fromUtf8(name + " (" + id + ")");
}

}  // namespace qiro
