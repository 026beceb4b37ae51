#include "platform/os/hiddenfolder.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <mutex>
#include <optional>
#include <random>
#include <set>
#include <sstream>
#include <vector>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;
using unfinished::isThere;

constexpr const char* kHolder = ".replacing-";  // and the number of the user
constexpr mode_t kFileMode = 0600;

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

// Those that could not go, as this process has a file open that lay there, on a disk that keeps such files. The last
// chance is its end, when all is closed: nobody may look at the folder again.
class Leftovers {
 public:
  static void add(const fs::path& folder) {
    static Leftovers all;
    const std::lock_guard lock(all.mutex_);
    all.folders_.insert(folder);
  }

 private:
  ~Leftovers() {
    for (const fs::path& folder : folders_) {
      removeOnce(folder);
      RunLock::removeEmpty(folder.parent_path());
    }
  }
  std::mutex mutex_;
  std::set<fs::path> folders_;
};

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

// As long as that is called so: one that gets another name finds its own runs to be those of a stranger, and leaves
// more alone than it had to. Copies of one installation differ in their names, most others in both.
std::string thisMachine() {
  static const std::string installation = [] {
    std::string id;
    readFile(L"/etc/machine-id", id);  // containers may have none
    return id;
  }();
  char name[HOST_NAME_MAX + 1] = {};
  ::gethostname(name, HOST_NAME_MAX);
  std::uint32_t number = 2166136261;
  for (const char letter : installation + name)
    number = (number ^ static_cast<unsigned char>(letter)) * 16777619;
  char text[9] = {};
  std::snprintf(text, sizeof text, "%08x", number);
  return text;
}

std::string newLetters() {
  constexpr std::string_view kAll = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
  constexpr std::size_t kCount = 6;
  std::random_device chance;
  std::string letters;
  while (letters.size() < kCount) letters += kAll[chance() % kAll.size()];
  return letters;
}

// What no archive and no copy brings along; empty where a disk does not tell.
struct Origin {
  std::string time;    // when the disk has made the folder, in hundredths of a second, as sticks know no less
  std::string number;  // on the disk
  bool isNumberFixed = true;
};
Origin originOf(const fs::path& hidden) {
  struct statx about = {};
  struct statfs disk = {};
  if (::statx(AT_FDCWD, hidden.c_str(), AT_SYMLINK_NOFOLLOW, STATX_INO | STATX_BTIME, &about) != 0 ||
      ::statfs(hidden.c_str(), &disk) != 0) {
    if (errno != ENOENT) throw unfinished::Unreadable(hidden, errno);
    return {.time = "gone", .number = "gone"};
  }
  Origin origin;
  if (about.stx_mask & STATX_BTIME)
    origin.time = std::to_string(about.stx_btime.tv_sec * 100 + about.stx_btime.tv_nsec / 10'000'000);
  // Sticks, shares and drives in user space may have a new one each time.
  constexpr unsigned kWithFreeNumbers[] = {FUSE_SUPER_MAGIC, MSDOS_SUPER_MAGIC, EXFAT_SUPER_MAGIC,
                                           CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC,  OVERLAYFS_SUPER_MAGIC};
  origin.number = std::to_string(about.stx_ino);
  origin.isNumberFixed =
      std::ranges::find(kWithFreeNumbers, static_cast<unsigned>(disk.f_type)) == std::end(kWithFreeNumbers);
  return origin;
}

// "12-5e0ba3f1-179867…-5308417-Xa81bc": the twelfth, the machine that has made it, in which folder, and letters that make it
// the only one.
fs::path newNameIn(const fs::path& hidden, unsigned long long number) {
  const Origin origin = originOf(hidden);
  return hidden / (std::to_string(number) + "-" + thisMachine() + "-" + origin.time + "-" + origin.number +
                   "-" + newLetters());
}

// Data of strangers may bring folders of such names.
bool isMadeHere(const fs::path& folder) {
  const Origin origin = originOf(folder.parent_path());
  std::istringstream name(folder.filename().string());
  std::string number, machine, time, numberOnDisk;
  for (std::string* const part : {&number, &machine, &time, &numberOnDisk}) std::getline(name, *part, '-');
  // Not all machines that share a folder see when it was made.
  const bool isTimeTold = !origin.time.empty() && !time.empty();
  if (isTimeTold && time != origin.time) return false;
  return origin.isNumberFixed ? numberOnDisk == origin.number : isTimeTold || origin.time.empty();
}

// What is read there would be anybody's.
bool leadsElsewhere(const fs::path& folder) {
  return std::ranges::any_of(unfinished::entriesOf(folder), [](const fs::path& entry) {
    std::error_code ignored;
    return fs::is_symlink(entry, ignored) && fs::is_directory(entry, ignored);
  });
}

bool isOfThisMachine(const fs::path& folder) {
  return folder.filename().string().find("-" + thisMachine() + "-") != std::string::npos;
}

}  // namespace

std::vector<fs::path> HiddenFolder::all(const fs::path& holder) {
  bool isFound = false;
  const fs::path hidden = hiddenIn(holder, &isFound);
  std::vector<fs::path> found;
  if (!isFound) return found;
  for (const fs::path& entry : unfinished::entriesOf(hidden))
    if (isOwnFolder(entry) && isMadeHere(entry) && !leadsElsewhere(entry)) found.push_back(entry);
  std::ranges::sort(found, std::greater{}, numberOf);
  return found;
}

void refuseForRoom(const fs::path& path, const std::error_code& error) {
  throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(path.string()) + L"' cannot make room for new data: " +
                                    fromUtf8(error.message()) + L"."};
}

bool HiddenFolder::isHolder(const fs::path& entry) { return entry.filename().string().starts_with(kHolder); }

HiddenFolder::Turn::Turn(const fs::path& holder) : lock_(RunLock::ofTurn(hiddenIn(holder))) {}

HiddenFolder::HiddenFolder(const fs::path& holder) {
  fs::path hidden;
  constexpr int kAttempts = 100;  // others may remove the folder, or what is in it before it is locked
  for (int i = 0; i < kAttempts && !lock_; ++i) {
    hidden = hiddenIn(holder);
    // Some drives do not find the new folder where another machine has taken it away at once.
    const bool isLast = i + 1 == kAttempts;
    if (::mkdir(hidden.c_str(), 0700) != 0 && errno != EEXIST && (errno != ENOENT || isLast))
      refuseForRoom(holder, {errno, std::generic_category()});
    if (hiddenIn(holder) != hidden || !isOwnFolder(hidden)) continue;
    const std::vector<fs::path> older = all(holder);
    path_ = newNameIn(hidden, older.empty() ? 1 : numberOf(older.front()) + 1);
    if (::mkdir(path_.c_str(), 0700) == 0)
      isMadeHere(path_) ? lockNew() : remove();
    else if (errno != ENOENT && errno != EEXIST)
      refuseForRoom(holder, {errno, std::generic_category()});
  }
  if (!lock_) refuseForRoom(isOwnFolder(hidden) ? holder : hidden, {EACCES, std::generic_category()});
  const std::lock_guard guard(own().mutex);
  own().names.insert(path_.filename().string());
}

// Without a lock nobody could tell what a running program has there from what a dead one has left.
void HiddenFolder::lockNew() {
  try {
    lock_ = RunLock::ofRun(path_, RunLock::waiting);
  } catch (...) {
    remove();
    throw;
  }
  if (lock_ && !isThere(path_)) lock_.release();
}

HiddenFolder::~HiddenFolder() { letGo(); }

void HiddenFolder::letGo() {
  if (!lock_) return;
  const std::lock_guard guard(own().mutex);
  own().names.erase(path_.filename().string());
  lock_.release();
}

void HiddenFolder::remove() {
  std::error_code ignored;
  constexpr int kAttempts = 3;  // the system may have no room for an open folder at one moment
  for (int i = 0; i < kAttempts && fs::exists(path_, ignored); ++i) removeOnce(path_);
  if (fs::exists(path_, ignored)) Leftovers::add(fs::absolute(path_, ignored));
  letGo();
  RunLock::removeEmpty(path_.parent_path());
}

void HiddenFolder::abandoned(const fs::path& holder, Tidying tidying,
                             const std::function<void(HiddenFolder&)>& visit) {
  for (const fs::path& path : all(holder)) {
    if (tidying == Tidying::ofThisMachine && !isOfThisMachine(path)) continue;
    HiddenFolder folder;
    folder.path_ = path;
    folder.lock_ = RunLock::ofRun(path, RunLock::now);
    if (folder.lock_) visit(folder);  // else its process lives, and may be this one
  }
  bool isFound = false;
  std::error_code ignored;
  const fs::path hidden = hiddenIn(holder, &isFound);
  if (!isFound) return;
  // Files lie there where somebody has died in newFileIn. Who still has one open needs no name for it.
  for (const fs::path& entry : unfinished::entriesOf(hidden))
    if (!RunLock::isFile(entry) && !fs::is_directory(fs::symlink_status(entry, ignored)))
      fs::remove(entry, ignored);
  RunLock::removeEmpty(hidden);
}

void HiddenFolder::ofOthers(const fs::path& holder, const Visit& visit) {
  const std::lock_guard guard(own().mutex);
  for (const fs::path& path : all(holder))
    if (!own().have(path) && RunLock::isTaken(path)) visit(path);
}

void HiddenFolder::ofOtherMachines(const fs::path& holder, const Visit& visit) {
  const std::vector<fs::path> found = all(holder);
  const bool isOnlyRead = !found.empty() && ::faccessat(AT_FDCWD, holder.c_str(), W_OK, AT_EACCESS) != 0 &&
                          (errno == EROFS || errno == EACCES);
  const std::lock_guard guard(own().mutex);
  for (const fs::path& path : found)
    if (isOnlyRead ? !own().have(path) : !isOfThisMachine(path)) visit(path);
}

}  // namespace qiro
