#include "platform/os/hiddenfolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/os/runlocks.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;
using unfinished::isThere;

constexpr const char* kHolder = ".replacing-";  // and the number of the user
constexpr mode_t kFileMode = 0600;

int openFolder(const fs::path& path) {
  return ::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
}

// What the disk makes of the owner and mode of a file that this process has just made in the folder and holds
// open: that cannot be exchanged. None when the folder lies on another disk than what is around it.
std::optional<struct stat> newFileIn(const fs::path& folder) {
  const Opened inside(openFolder(folder));
  struct stat own = {}, around = {}, made = {};
  if (!inside || ::fstat(inside.get(), &own) != 0 || ::stat(folder.parent_path().c_str(), &around) != 0 ||
      own.st_dev != around.st_dev)
    return {};
  int file = ::openat(inside.get(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, kFileMode);
  std::string name;
  if (file < 0) {  // not all systems know files without names
    static std::atomic<unsigned> count = 0;
    name = ".made-" + std::to_string(::getpid()) + "-" + std::to_string(++count);
    file =
        ::openat(inside.get(), name.c_str(), O_CREAT | O_EXCL | O_NOFOLLOW | O_RDWR | O_CLOEXEC, kFileMode);
  }
  if (file < 0) return {};
  const bool isKnown = ::fstat(file, &made) == 0;
  ::close(file);
  if (!name.empty()) ::unlinkat(inside.get(), name.c_str(), 0);
  return isKnown ? std::optional(made) : std::nullopt;
}

// Somebody else may have put a folder or a link of that name there. Disks of Windows, sticks and shares know no
// owners or modes, and all that lies there looks alike: who reaches them may write everything anyway.
bool isOwn(const fs::path& path, const struct stat& status) {
  if (!S_ISDIR(status.st_mode)) return false;
  const bool isClosed = (status.st_mode & (S_IWGRP | S_IWOTH)) == 0;
  if (status.st_uid == geteuid() && isClosed) return true;
  const auto made = newFileIn(path);
  return made && made->st_uid == status.st_uid && (isClosed || (made->st_mode & ALLPERMS) != kFileMode);
}
bool isOwnFolder(const fs::path& path) {
  const auto status = unfinished::statusOf(path);
  return status && isOwn(path, *status);
}

// Where others may write too, one of them may have taken the name: then the next one serves. What is there
// already goes first, so that all processes of the user meet in one. `isFound` tells of that.
fs::path hiddenIn(const fs::path& holder, bool* isFound = nullptr) {
  const std::string first = (holder / (kHolder + std::to_string(geteuid()))).string();
  std::string free;
  if (isFound) *isFound = true;
  for (const char* const ending : {"", "-2", "-3", "-4"}) {
    const std::string name = first + ending;
    const auto taken = unfinished::statusOf(name);
    if (taken && isOwn(name, *taken)) return name;
    if (!taken && free.empty()) free = name;
  }
  if (isFound) *isFound = false;
  return free.empty() ? first : free;
}

bool lock(int file, int how) {
  int result = 0;
  while ((result = ::flock(file, how)) != 0 && errno == EINTR) {
  }
  return result == 0;
}

// Each lock on a folder has one beside it that other machines see, by the number of the opened folder. Those on
// the folders are for disks that know no others, and for programs that know only them.
class AmongMachines {
 public:
  static bool take(int folder, const fs::path& hidden, off_t byte, RunLock::Patience patience) {
    auto lock = RunLock::take(hidden, byte, patience);
    const std::lock_guard guard(all().mutex_);
    if (lock) all().locks_.emplace(folder, std::move(*lock));
    return lock.has_value();
  }
  static void close(int folder) {
    const std::lock_guard guard(all().mutex_);
    all().locks_.erase(folder);
    ::close(folder);
  }

 private:
  static AmongMachines& all() {
    static auto& only = *new AmongMachines;
    return only;
  }
  std::mutex mutex_;
  std::map<int, RunLock> locks_;
};
bool lockAmongMachines(int opened, const fs::path& folder, RunLock::Patience patience) {
  return AmongMachines::take(opened, folder.parent_path(), RunLock::byteOf(folder.filename().string()),
                             patience);
}

// None where it has gone meanwhile.
Opened openForLock(const fs::path& folder) {
  Opened opened(openFolder(folder));
  if (!opened && errno != ENOENT) throw unfinished::Unreadable(folder, errno);
  return opened;
}

// Some disks keep files that are still open under another name in the same folder. Who removes until it is empty
// does so for ever; the next one finds it without them.
void removeOnce(const fs::path& folder) {
  std::vector<fs::path> entries;
  std::error_code ignored;
  for (fs::directory_iterator entry(folder, ignored), end; !ignored && entry != end; entry.increment(ignored))
    entries.push_back(entry->path());
  for (const fs::path& entry : entries) {
    if (fs::is_directory(fs::symlink_status(entry, ignored)))
      removeOnce(entry);
    else
      fs::remove(entry, ignored);
  }
  fs::remove(folder, ignored);
}

// Those of this process, by their own names: paths may call a folder by several ones.
struct OwnFolders {
  std::mutex mutex;
  std::set<std::string> names;
  bool have(const fs::path& folder) const { return names.contains(folder.filename().string()); }
};
OwnFolders& own() {
  static OwnFolders folders;
  return folders;
}

// Each has a higher number than all before it. Clocks go back.
unsigned long long numberOf(const fs::path& folder) {
  return std::strtoull(folder.filename().c_str(), nullptr, 10);
}
std::string newNameIn(const fs::path& hidden) {
  unsigned long long last = 0;
  for (const fs::path& folder : unfinished::entriesOf(hidden)) last = std::max(last, numberOf(folder));
  return (hidden / (std::to_string(last + 1) + "-XXXXXX")).string();
}

// The youngest first: what stepped aside last is what lay there in the middle.
std::vector<fs::path> foldersIn(const fs::path& holder) {
  bool isFound = false;
  const fs::path hidden = hiddenIn(holder, &isFound);
  std::vector<fs::path> found;
  if (!isFound) return found;
  for (const fs::path& entry : unfinished::entriesOf(hidden))
    if (isOwnFolder(entry)) found.push_back(entry);
  std::ranges::sort(found, std::greater{}, numberOf);
  return found;
}

}  // namespace

void refuseForRoom(const fs::path& path, const std::error_code& error) {
  throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(path.string()) + L"' cannot make room for new data: " +
                                    fromUtf8(error.message()) + L"."};
}

namespace {

bool isLink(const fs::path& file) {
  const auto status = unfinished::statusOf(file);
  return status && S_ISLNK(status->st_mode);
}
fs::path folderOf(const fs::path& file) { return fs::absolute(file).lexically_normal().parent_path(); }
fs::path goalOf(const fs::path& link) { return (folderOf(link) / fs::read_symlink(link)).lexically_normal(); }

// A relative link says the way from its own folder.
bool putLinkTwice(const fs::path& from, const fs::path& to) {
  if (folderOf(from) == folderOf(to) || !isLink(from) || fs::read_symlink(from).is_absolute()) return false;
  const fs::path way = goalOf(from).lexically_relative(folderOf(to));
  if (::symlink(way.c_str(), to.c_str()) != 0) refuseForRoom(to, {errno, std::generic_category()});
  return true;
}

}  // namespace

void putTwice(const fs::path& from, const fs::path& to) {
  std::error_code error;
  if (putLinkTwice(from, to)) return;
  if (::linkat(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), 0) == 0) return;
  if (errno == EEXIST) refuseForRoom(to, std::error_code(EEXIST, std::generic_category()));
  const fs::path part = to.string() + ".part";
  fs::remove(part, error);
  if (isLink(from))
    fs::copy_symlink(from, part, error);
  else if (!(error = copyPlainFile(from, part)))
    keepTime(from, part);
  if (!error) fs::rename(part, to, error);
  if (!error) return;
  const std::error_code why = error;
  fs::remove(part, error);
  refuseForRoom(from, why);
}

namespace {

bool haveSameBytes(const fs::path& one, const fs::path& other) {
  std::ifstream a(one, std::ios::binary), b(other, std::ios::binary);
  std::vector<char> left(1 << 16), right(left.size());
  while (a && b) {
    a.read(left.data(), std::ssize(left)), b.read(right.data(), std::ssize(right));
    if (a.gcount() != b.gcount() || !std::equal(left.begin(), left.begin() + a.gcount(), right.begin()))
      return false;
  }
  return a.eof() && b.eof();
}

// Who may not set times there finds the copy younger.
bool isCopy(const fs::path& one, const struct stat& a, const fs::path& other, const struct stat& b) {
  if (!S_ISREG(a.st_mode) || !S_ISREG(b.st_mode) || a.st_size != b.st_size) return false;
  if (a.st_mtim.tv_sec == b.st_mtim.tv_sec && a.st_mtim.tv_nsec == b.st_mtim.tv_nsec) return true;
  return a.st_nlink == 1 && b.st_nlink == 1 && haveSameBytes(one, other);
}

}  // namespace

bool areTwins(const fs::path& one, const fs::path& other) {
  const auto a = unfinished::statusOf(one), b = unfinished::statusOf(other);
  if (!a || !b) return false;
  if (a->st_dev == b->st_dev && a->st_ino == b->st_ino) return true;
  if (S_ISLNK(a->st_mode) && S_ISLNK(b->st_mode)) return goalOf(one) == goalOf(other);
  return isCopy(one, *a, other, *b);
}

bool HiddenFolder::isHolder(const fs::path& entry) { return entry.filename().string().starts_with(kHolder); }

HiddenFolder::Turn::Turn(const fs::path& holder) : file_(openForLock(hiddenIn(holder)).release()) {
  if (file_ < 0) return;
  lock(file_, LOCK_EX);
  try {
    AmongMachines::take(file_, hiddenIn(holder), RunLock::kTurn, RunLock::waiting);
  } catch (...) {
    ::close(file_);
    throw;
  }
}
HiddenFolder::Turn::~Turn() {
  if (file_ >= 0) AmongMachines::close(file_);
}

HiddenFolder::HiddenFolder(const fs::path& holder) {
  fs::path hidden;
  constexpr int kAttempts = 100;  // others may remove the folder, or what is in it before it is locked
  const std::error_code denied(EACCES, std::generic_category());
  for (int i = 0; i < kAttempts && lock_ < 0; ++i) {
    hidden = hiddenIn(holder);
    if (::mkdir(hidden.c_str(), 0700) != 0 && errno != EEXIST)
      refuseForRoom(holder, {errno, std::generic_category()});
    if (hiddenIn(holder) != hidden || !isOwnFolder(hidden)) continue;
    std::string name = newNameIn(hidden);
    if (!::mkdtemp(name.data())) {
      if (errno != ENOENT) refuseForRoom(holder, {errno, std::generic_category()});
      continue;
    }
    path_ = name;
    lock_ = openFolder(path_);
    if (lock_ < 0 ? errno != ENOENT : !lock(lock_, LOCK_EX)) refuseUnlocked(holder);
    if (lock_ < 0) continue;
    try {
      lockAmongMachines(lock_, path_, RunLock::waiting);
    } catch (...) {
      remove();
      throw;
    }
    if (!isThere(path_)) AmongMachines::close(std::exchange(lock_, -1));
  }
  if (lock_ < 0) refuseForRoom(isOwnFolder(hidden) ? holder : hidden, denied);
  const std::lock_guard guard(own().mutex);
  own().names.insert(path_.filename().string());
}

// Nobody could tell what a running program has there from what a dead one has left.
void HiddenFolder::refuseUnlocked(const fs::path& holder) {
  const std::error_code error(errno, std::generic_category());
  const std::wstring why = fromUtf8(error.message());
  const bool isOpen = lock_ >= 0;
  remove();
  if (!isOpen) refuseForRoom(holder, error);
  throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(holder.string()) +
                                    L"' cannot make room for new data: its disk cannot lock files (" + why +
                                    L"). Write to another disk, or mount this one with locks."};
}

HiddenFolder::HiddenFolder(HiddenFolder&& other) noexcept
    : path_(std::move(other.path_)), lock_(std::exchange(other.lock_, -1)) {}
HiddenFolder::~HiddenFolder() { letGo(); }

void HiddenFolder::letGo() {
  if (lock_ < 0) return;
  const std::lock_guard guard(own().mutex);
  own().names.erase(path_.filename().string());
  AmongMachines::close(std::exchange(lock_, -1));
}

void HiddenFolder::remove() {
  std::error_code ignored;
  constexpr int kAttempts = 3;  // the system may have no room for an open folder at one moment
  for (int i = 0; i < kAttempts && fs::exists(path_, ignored); ++i) removeOnce(path_);
  letGo();
  RunLock::removeFile(path_.parent_path());
}

void HiddenFolder::abandoned(const fs::path& holder, const std::function<void(HiddenFolder&)>& visit) {
  for (const fs::path& path : foldersIn(holder)) {
    HiddenFolder folder;
    folder.path_ = path;
    if ((folder.lock_ = openForLock(path).release()) < 0) continue;
    if (lock(folder.lock_, LOCK_EX | LOCK_NB) && lockAmongMachines(folder.lock_, path, RunLock::now))
      visit(folder);
    else  // its process lives, and may be this one
      AmongMachines::close(std::exchange(folder.lock_, -1));
  }
  bool isFound = false;
  std::error_code ignored;
  const fs::path hidden = hiddenIn(holder, &isFound);
  if (!isFound) return;
  // Files lie there where somebody has died in newFileIn. Who still has one open needs no name for it.
  for (const fs::path& entry : unfinished::entriesOf(hidden))
    if (!RunLock::isFile(entry) && !fs::is_directory(fs::symlink_status(entry, ignored)))
      fs::remove(entry, ignored);
  RunLock::removeFile(hidden);
}

void HiddenFolder::ofOthers(const fs::path& holder, const std::function<void(const fs::path&)>& visit) {
  const std::lock_guard guard(own().mutex);
  for (const fs::path& path : foldersIn(holder)) {
    if (own().have(path)) continue;
    const Opened folder = openForLock(path);
    if (folder && (!lock(folder.get(), LOCK_SH | LOCK_NB) ||
                   RunLock::isTaken(path.parent_path(), RunLock::byteOf(path.filename().string()))))
      visit(path);
  }
}

}  // namespace qiro
