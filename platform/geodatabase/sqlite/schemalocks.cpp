#include "platform/geodatabase/sqlite/schemalocks.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/geodatabase/sqlite/filelocks.h"
#include "platform/os/forks.h"
#include "platform/os/lockholder.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// The byte of a table. An empty name stands for the whole workspace: all bytes.
Bytes bytesOf(std::wstring_view table) {
  if (table.empty()) return {};
  std::uint64_t hash = 14695981039346656037ULL;  // FNV-1a: the same in every process
  String lower(table);
  lower.MakeLower();
  for (const char c : toUtf8(lower.view())) hash = (hash ^ static_cast<unsigned char>(c)) * 1099511628211ULL;
  return {static_cast<std::int64_t>(hash >> 2), 1};
}

std::wstring nameOf(uid_t id) {
  const passwd* user = getpwuid(id);
  return user ? fromUtf8(user->pw_name) : L"user " + std::to_wstring(id);
}

// Of other users' processes the system does not tell what they have open.
std::wstring userOf(pid_t process) {
  struct stat status {};
  if (process <= 0) return L"another user";
  if (stat(("/proc/" + std::to_string(process)).c_str(), &status) != 0)
    return L"process " + std::to_wstring(process);
  return nameOf(status.st_uid);
}

}  // namespace

// With all locks of this process on a file.
class SchemaLocks::Opening {
 public:
  explicit Opening(int file) : number_(numberOfFile(file)), file_(file) {}
  ~Opening() {
    if (file_ < 0) return;
    unlockBytes(file_);
    ::close(file_);
  }
  Opening(const Opening&) = delete;
  Opening& operator=(const Opening&) = delete;

  bool isOurs() const { return file_ >= 0; }  // and not that of the process that forked this one
  const FileNumber& number() const { return number_; }
  bool isCalled(const std::string& name) const {
    return number_ != FileNumber() && numberOfFile(name) == number_;
  }
  // For nobody: gives them back.
  bool lock(Bytes bytes, std::optional<LockedFor> whom) const {
    if (!whom) return unlockBytes(file_, bytes), true;
    return lockBytes(file_, bytes, *whom) == ByteLock::got;
  }
  OthersLock ask(Bytes bytes, LockedFor whom) const { return askForBytes(file_, bytes, whom); }

  // The system knows one lock of a process on each byte. Threads have geodatabases open for themselves, so the strongest
  // that one of them has counts, and goes with the last of them.
  struct Held {
    std::mutex mutex = {};
    std::map<String, std::map<const SchemaLocks*, LockedFor>, LessNoCase> by = {};
  };
  Held held;
  std::optional<LockedFor> strongest(const String& table) const {
    const auto found = held.by.find(table);
    if (found == held.by.end() || found->second.empty()) return {};
    const auto isAlone = [](const auto& each) { return each.second == LockedFor::oneAlone; };
    return std::ranges::any_of(found->second, isAlone) ? LockedFor::oneAlone : LockedFor::several;
  }

  struct All {
    std::mutex mutex = {};
    std::vector<std::weak_ptr<Opening>> openings = {};
    const All* parents = nullptr;  // of the process that forked this one; a thread of that may hold its mutex
  };
  static All& all() { return *known(); }

 private:
  static All*& known() {
    static All* known = new All;  // stays: geodatabases may close after everything else
    return known;
  }
  static void leaveToParent() {
    All* const parents = known();
    known() = new All{.parents = parents};
    if (!parents->mutex.try_lock()) return;  // another thread was just changing the list
    for (const auto& each : parents->openings)
      if (const auto opening = each.lock()) ::close(std::exchange(opening->file_, -1));
    parents->mutex.unlock();
    delete parents;
  }

  static inline const bool isPrepared = atFork(AtFork::schemaLocks, {.inChild = leaveToParent});

  const FileNumber number_;
  int file_;
};

namespace {

// Held as long as the file is open: it keeps others from removing it. Whoever removes it has this byte alone.
constexpr Bytes kPresence{0, 1};

// Who has the whole workspace alone keeps it for longer, and has all bytes.
bool isBeingRemoved(const OthersLock& other) {
  return other.answer == ByteLock::taken && other.whom == LockedFor::oneAlone && other.bytes.count == 1;
}

}  // namespace

SchemaLocks::~SchemaLocks() {
  while (!own_.empty()) release(std::wstring(own_.begin()->first.view()));
  closeUnused();
}

void SchemaLocks::closeUnused() {
  if (!file_ || !own_.empty()) return;
  const std::lock_guard guard(Opening::all().mutex);
  if (file_.use_count() == 1 && file_->isOurs()) {
    file_->lock(kPresence, {});  // of two that end at once the second one finds nobody
    if (file_->lock(kPresence, LockedFor::oneAlone) && file_->isCalled(name_)) unlink(name_.c_str());
  }
  file_.reset();
}

// Whoever only reads goes on without locks; who needs one is told why there is none.
void SchemaLocks::needOpen() {
  if (name_.empty() || open()) return;
  const std::wstring geodatabase = L"The geodatabase cannot be locked: ";
  struct stat file {};
  if (::lstat(name_.c_str(), &file) != 0)
    throw Failure{E_ACCESSDENIED, geodatabase + L"its folder cannot be written."};
  throw Failure{E_ACCESSDENIED,
                geodatabase + L"'" + fromUtf8(name_) + L"' belongs to " + nameOf(file.st_uid) +
                    L" and cannot be opened. It can be deleted when nobody uses the geodatabase."};
}

bool SchemaLocks::open() {
  if (file_ && file_->isOurs()) return true;
  if (file_) own_.clear(), file_.reset();  // they were the parent's
  if (name_.empty()) return false;
  Opening::All& all = Opening::all();
  const std::lock_guard guard(all.mutex);
  std::erase_if(all.openings, [](const auto& each) { return each.expired(); });
  constexpr int attempts = 100;
  constexpr std::chrono::seconds patience{30};
  const auto end = std::chrono::steady_clock::now() + patience;
  for (int tried = 0; tried < attempts && std::chrono::steady_clock::now() < end;) {
    const int file = openBeside(name_, O_RDWR | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0666);
    if (file < 0) return false;
    const auto opening = std::make_shared<Opening>(file);
    for (const auto& each : all.openings)
      if (const auto its = each.lock(); its && its->number() == opening->number()) return file_ = its, true;
    // A process that was the last one may have removed the file since: locks on it would be seen by nobody.
    if (!opening->lock(kPresence, LockedFor::several) || !opening->isCalled(name_)) {
      // It takes a while on a busy machine until it is gone.
      if (isBeingRemoved(opening->ask(kPresence, LockedFor::several)))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      else
        ++tried;
      continue;
    }
    all.openings.push_back(file_ = opening);
    return true;
  }
  return false;
}

// False, and nothing has changed, when another process stands in the way.
bool SchemaLocks::set(std::wstring_view table, std::optional<LockedFor> whom) {
  const std::lock_guard guard(file_->held.mutex);
  const String name(table);
  auto& by = file_->held.by[name];
  const auto before = by;
  if (whom)
    by[this] = *whom;
  else
    by.erase(this);
  const bool isDone = file_->lock(bytesOf(table), file_->strongest(name));
  if (!isDone) by = before;
  if (by.empty()) file_->held.by.erase(name);
  return isDone;
}

std::optional<LockInfo> SchemaLocks::otherHolder(std::wstring_view table, LockedFor whom) {
  if (!open()) return {};
  const OthersLock other = file_->ask(bytesOf(table), whom);
  if (other.answer != ByteLock::taken) return {};
  const bool isAlone = other.whom == LockedFor::oneAlone;
  return LockInfo{userOf(lockingProcess(fromUtf8(name_), other.bytes.first, isAlone)), std::wstring(table),
                  isAlone};
}

void SchemaLocks::refuse(const LockInfo& holder) {
  const std::wstring what =
      holder.table.empty() ? L"The geodatabase" : L"The schema of '" + holder.table + L"'";
  throw Failure{HRESULT_FROM_WIN32(33), what + L" is locked by " + holder.user + L"."};
}

void SchemaLocks::opened(std::wstring_view table) {
  if (open() && set(table, LockedFor::several)) own_[String(table)] = LockedFor::several;
}

void SchemaLocks::share(std::wstring_view table) {
  if (!open()) return;
  if (!set(table, LockedFor::several)) {
    if (const auto holder = otherHolder(table, LockedFor::several)) refuse(*holder);
  }
  own_[String(table)] = LockedFor::several;
  if (!table.empty()) return;
  // Back from the whole workspace to what is open.
  set(L"", {});
  file_->lock(kPresence, LockedFor::several);
  own_.erase(String());
  const std::lock_guard guard(file_->held.mutex);
  for (const auto& [name, by] : file_->held.by) file_->lock(bytesOf(name.view()), file_->strongest(name));
}

void SchemaLocks::release(std::wstring_view table) {
  if (own_.erase(String(table)) > 0 && file_ && file_->isOurs()) set(table, {});
}

void SchemaLocks::exclude(std::wstring_view table) {
  if (name_.empty()) return;
  needOpen();
  if (!set(table, LockedFor::oneAlone)) {
    if (const auto holder = otherHolder(table, LockedFor::oneAlone)) refuse(*holder);
    throw Failure{HRESULT_FROM_WIN32(33), L"The schema of '" + std::wstring(table) + L"' cannot be locked."};
  }
  own_[String(table)] = LockedFor::oneAlone;
}

bool SchemaLocks::claim(std::wstring_view name) {
  needOpen();
  if (isHeldHere(name) || (!name_.empty() && !set(name, LockedFor::oneAlone))) return false;
  own_[String(name)] = LockedFor::oneAlone;
  return true;
}

void SchemaLocks::refuseExcluded(std::wstring_view table) {
  if (const auto holder = otherHolder(table, LockedFor::several)) refuse(*holder);
}

// By this process.
bool SchemaLocks::isHeldHere(std::wstring_view table) {
  if (own_.contains(String(table))) return true;
  if (!file_) return false;
  const std::lock_guard guard(file_->held.mutex);
  return file_->held.by.contains(String(table));
}

bool SchemaLocks::isHeld(std::wstring_view table) {
  const bool isOpen = open();
  return isHeldHere(table) ||
         (isOpen && file_->ask(bytesOf(table), LockedFor::oneAlone).answer == ByteLock::taken);
}

std::vector<LockInfo> SchemaLocks::holders(std::wstring_view table) {
  std::vector<LockInfo> result;
  if (const auto other = otherHolder(table, LockedFor::oneAlone)) result.push_back(*other);
  if (const auto own = own_.find(String(table)); own != own_.end()) {
    result.push_back({userOf(getpid()), std::wstring(table), own->second == LockedFor::oneAlone});
  }
  return result;
}

}  // namespace qiro::store
