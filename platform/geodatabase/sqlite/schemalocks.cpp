#include "platform/geodatabase/sqlite/schemalocks.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// The byte of a table. An empty name stands for the whole workspace: all bytes.
struct flock rangeOf(std::wstring_view table, short kind) {
  struct flock range {};
  range.l_type = kind;
  range.l_whence = SEEK_SET;
  if (table.empty()) return range;
  std::uint64_t hash = 14695981039346656037ULL;  // FNV-1a: the same in every process
  String lower(table);
  lower.MakeLower();
  for (const char c : toUtf8(lower.view())) hash = (hash ^ static_cast<unsigned char>(c)) * 1099511628211ULL;
  range.l_start = static_cast<off_t>(hash >> 2);
  range.l_len = 1;
  return range;
}

std::wstring userOf(pid_t process) {
  struct stat status {};
  if (stat(("/proc/" + std::to_string(process)).c_str(), &status) != 0)
    return L"process " + std::to_wstring(process);
  const passwd* user = getpwuid(status.st_uid);
  return user ? fromUtf8(user->pw_name) : L"user " + std::to_wstring(status.st_uid);
}

}  // namespace

SchemaLocks::~SchemaLocks() {
  own_.clear();
  closeUnused();
}

void SchemaLocks::closeUnused() {
  if (file_ < 0 || !own_.empty()) return;
  struct flock all = rangeOf(L"", F_WRLCK);
  if (fcntl(file_, F_SETLK, &all) == 0) unlink(name_.c_str());  // nobody else has it open
  close(std::exchange(file_, -1));
}

bool SchemaLocks::open() {
  if (file_ >= 0) return true;
  if (name_.empty()) return false;
  constexpr int attempts = 100;
  for (int i = 0; i < attempts; ++i) {
    const int file = ::open(name_.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0666);
    if (file < 0) return false;
    // A process that was the last one may have removed the file since: locks on it would be seen by
    // nobody. The first byte keeps it from being removed from here on.
    struct flock presence {};
    presence.l_type = F_RDLCK;
    presence.l_len = 1;
    struct stat opened {
    }, named{};
    if (fcntl(file, F_SETLK, &presence) == 0 && fstat(file, &opened) == 0 &&
        stat(name_.c_str(), &named) == 0 && opened.st_ino == named.st_ino) {
      file_ = file;
      return true;
    }
    close(file);
  }
  return false;
}

bool SchemaLocks::set(std::wstring_view table, short kind) {
  struct flock range = rangeOf(table, kind);
  return fcntl(file_, F_SETLK, &range) == 0;
}

std::optional<LockInfo> SchemaLocks::otherHolder(std::wstring_view table, short kind) {
  struct flock range = rangeOf(table, kind);
  if (!open() || fcntl(file_, F_GETLK, &range) != 0 || range.l_type == F_UNLCK) return {};
  return LockInfo{userOf(range.l_pid), std::wstring(table), range.l_type == F_WRLCK};
}

void SchemaLocks::refuse(const LockInfo& holder) {
  const std::wstring what =
      holder.table.empty() ? L"The geodatabase" : L"The schema of '" + holder.table + L"'";
  throw Failure{HRESULT_FROM_WIN32(33), what + L" is locked by " + holder.user + L"."};
}

void SchemaLocks::opened(std::wstring_view table) {
  if (open() && set(table, F_RDLCK)) own_[String(table)] = F_RDLCK;
}

void SchemaLocks::share(std::wstring_view table) {
  if (!open()) return;
  if (!set(table, F_RDLCK)) {
    if (const auto holder = otherHolder(table, F_RDLCK)) refuse(*holder);
  }
  own_[String(table)] = F_RDLCK;
  if (!table.empty()) return;
  // Back from the whole workspace to what is open.
  set(L"", F_UNLCK);
  struct flock presence {};
  presence.l_type = F_RDLCK;
  presence.l_len = 1;
  fcntl(file_, F_SETLK, &presence);
  own_.erase(String());
  for (const auto& [name, kind] : own_) set(name.view(), kind);
}

void SchemaLocks::release(std::wstring_view table) {
  if (own_.erase(String(table)) > 0) set(table, F_UNLCK);
}

void SchemaLocks::exclude(std::wstring_view table) {
  if (name_.empty()) return;
  if (!open())
    throw Failure{E_ACCESSDENIED, L"The geodatabase cannot be locked: its folder cannot be written."};
  if (!set(table, F_WRLCK)) {
    if (const auto holder = otherHolder(table, F_WRLCK)) refuse(*holder);
    throw Failure{HRESULT_FROM_WIN32(33), L"The schema of '" + std::wstring(table) + L"' cannot be locked."};
  }
  own_[String(table)] = F_WRLCK;
}

bool SchemaLocks::claim(std::wstring_view name) {
  if (own_.contains(String(name))) return false;
  if (!name_.empty() && (!open() || !set(name, F_WRLCK))) return false;
  own_[String(name)] = F_WRLCK;
  return true;
}

void SchemaLocks::refuseExcluded(std::wstring_view table) {
  if (const auto holder = otherHolder(table, F_RDLCK)) refuse(*holder);
}

std::vector<LockInfo> SchemaLocks::holders(std::wstring_view table) {
  std::vector<LockInfo> result;
  if (const auto other = otherHolder(table, F_WRLCK)) result.push_back(*other);
  if (const auto own = own_.find(String(table)); own != own_.end()) {
    result.push_back({userOf(getpid()), std::wstring(table), own->second == F_WRLCK});
  }
  return result;
}

}  // namespace qiro::store
