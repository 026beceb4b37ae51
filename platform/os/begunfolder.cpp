/*
 * Marks a folder as half filled with a file that lists what lay there before, and tells readers
 * which entries are half. The constructor lists the folder, then writes and locks the mark; end
 * saves what has changed, deletes the mark and saves the folder, in that order. isHalf climbs from
 * a path through its parents and looks each name up in the mark of its folder. The marks that this
 * process holds stand in one table by file number, so that it may read what it fills itself.
 */
#include "platform/os/begunfolder.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/com/answer.h"
#include "platform/os/filecopying.h"
#include "platform/os/filenumber.h"
#include "platform/os/files.h"
#include "platform/os/hiddenfolder.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

constexpr const char* kMark = ".begun";

// The marks that this process holds.
struct Held {
  std::mutex mutex;
  std::set<FileNumber> files;

  static Held& all() {
    static Held held;
    return held;
  }
  void change(int file, bool isHeld) {
    const std::lock_guard lock(mutex);
    if (isHeld)
      files.insert(numberOfFile(file));
    else
      files.erase(numberOfFile(file));
  }
  bool contain(const struct stat& status) {
    const std::lock_guard lock(mutex);
    return files.contains({status.st_dev, status.st_ino});
  }
};

// Each name ends with a zero. The mark's own is the first: any other file of its name is none.
const std::string kBeginning = std::string(kMark) + '\0';
// Answers "/" alone when the folder cannot be read. No list can look like that, as no file name
// holds a slash; errno then says why.
std::string namesIn(const fs::path& folder) {
  std::string names = kBeginning;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    names += entry->path().filename().string() + '\0';
  if (error) errno = error.value();
  return error ? std::string(1, '/') : names;
}

bool fill(int file, const std::string& text) {
  return ::flock(file, LOCK_EX | LOCK_NB) == 0 &&
         ::write(file, text.data(), text.size()) == std::ssize(text) && ::fsync(file) == 0;
}

// It appears whole and locked. Not all systems know files without names: there it is locked a moment later.
LockedFile makeMark(const fs::path& folder, const std::string& text) {
  const fs::path mark = folder / kMark;
  LockedFile file(::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0644));
  const bool isNamed = !file;
  if (isNamed) file = LockedFile(::open(mark.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0644));
  if (!file) return {};
  // Through this link linkat gives the open file its name. Like O_EXCL above, it fails with EEXIST
  // where a mark lies already, so two programs cannot both begin.
  const std::string made = "/proc/self/fd/" + std::to_string(file.get());
  if (fill(file.get(), text) &&
      (isNamed || ::linkat(AT_FDCWD, made.c_str(), AT_FDCWD, mark.c_str(), AT_SYMLINK_FOLLOW) == 0))
    return file;
  // Deleting and closing may change errno, by which the constructor tells a mark that is there
  // already from all other failures.
  const int error = errno;
  if (isNamed) ::unlink(mark.c_str());
  file.close();
  errno = error;
  return {};
}

bool isLocked(const fs::path& mark) {
  // O_NONBLOCK keeps the open from waiting for a writer where the name belongs to a pipe. Whoever
  // fills the folder has an exclusive lock, so the shared one is refused; if it is granted, it
  // goes with the file at the return.
  const LockedFile file(::open(mark.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  return file && ::flock(file.get(), LOCK_SH | LOCK_NB) != 0;
}

// Where everybody may write, a stranger's mark would keep all others from what lies below.
bool isBelieved(const struct stat& mark, const fs::path& folder) {
  struct stat status = {};
  if (::stat(folder.c_str(), &status) != 0) throw unfinished::Unreadable(folder, errno);
  return (status.st_mode & S_IWOTH) == 0 || mark.st_uid == status.st_uid || mark.st_uid == ::geteuid();
}

// `before` is what the mark says.
bool wasThere(const std::string& before, const std::string& name) {
  // With a zero on both sides only whole names match: among ".begun", "a.tif" the name "a.tif" is
  // found, but "tif" is not. The zero put in front lets the first name match, too.
  return ('\0' + before).find('\0' + name + '\0') != std::string::npos;
}

// Files of the folder's user may be among what has come since: he alone knows them.
std::wstring whatIsHalfIn(const fs::path& folder) {
  const std::string before = unfinished::textOf(folder / kMark);
  if (!before.starts_with(kBeginning))
    return L" has a file '.begun' that says nothing of what is half. Use another folder, or delete the file.";
  std::vector<std::wstring> come;
  for (const fs::path& entry : unfinished::entriesOf(folder))
    if (const std::string name = entry.filename().string();
        !wasThere(before, name) && !HiddenFolder::isHolder(entry))
      come.push_back(L"'" + fromUtf8(name) + L"'");
  std::ranges::sort(come);
  constexpr std::size_t kMost = 10;
  std::wstring names;
  for (std::size_t i = 0; i < std::min(come.size(), kMost); ++i) names += (i == 0 ? L"" : L", ") + come[i];
  if (come.size() > kMost) names += L" and " + std::to_wstring(come.size() - kMost) + L" more";
  return L" holds half of what a program that was ended has begun there. " +
         (come.empty()
              ? L"Nothing has come since: delete the file '.begun'."
              : L"Since then have come: " + names +
                    L". Delete what of this is not yours, and the file '.begun'. All else was there before.");
}

// An empty name stands for the folder itself.
bool isHalfIn(const fs::path& folder, const std::string& name) {
  const fs::path mark = folder / kMark;
  const auto status = unfinished::statusOf(mark);
  if (!status || !S_ISREG(status->st_mode) || Held::all().contain(*status) || !isBelieved(*status, folder))
    return false;
  const std::string before = unfinished::textOf(mark);
  if (!before.starts_with(kBeginning)) return false;
  // The folder itself is half as long as such a mark lies in it, even if nothing has come since.
  return name.empty() || !wasThere(before, name);
}

// What has changed since the mark was written, and the folders in which it lies.
std::vector<std::wstring> changedSince(const fs::path& folder, const struct stat& mark) {
  // The time of the last status change is compared, not that of the content: a file copied with
  // its old date would else count as old. Equal times count as changed, since a file may come in
  // the same tick as the mark.
  const auto isOlder = [&](const timespec& time) {
    return std::pair(time.tv_sec, time.tv_nsec) < std::pair(mark.st_mtim.tv_sec, mark.st_mtim.tv_nsec);
  };
  std::vector<std::wstring> changed{fromUtf8(folder.string())};
  for (const auto& entry : fs::recursive_directory_iterator(folder)) {
    const auto status = unfinished::statusOf(entry.path());
    if (status && (S_ISREG(status->st_mode) || S_ISDIR(status->st_mode)) && !isOlder(status->st_ctim))
      changed.push_back(fromUtf8(entry.path().string()));
  }
  return changed;
}

}  // namespace

BegunFolder::BegunFolder(const fs::path& folder) : folder_(folder) {
  const std::wstring place = L"'" + fromUtf8(folder.string()) + L"'";
  const std::string before = namesIn(folder);
  if (before != "/") lock_ = makeMark(folder, before);
  // Either namesIn or makeMark has left its reason here. It means something only when there is no
  // lock, and is read before another call can replace it.
  const int error = errno;
  if (lock_) {
    Held::all().change(lock_.get(), true);
    return;
  }
  if (error != EEXIST)
    throw Failure{E_ACCESSDENIED, L"Nothing can be written into the folder " + place + L": " +
                                      errorText(static_cast<std::uint32_t>(error))};
  throw Failure{E_FAIL, place + (isLocked(folder / kMark) ? L" is just being filled by another program."
                                                          : whatIsHalfIn(folder))};
}

BegunFolder::~BegunFolder() { release(); }

void BegunFolder::end() {
  struct stat mark = {};
  if (!lock_ || ::fstat(lock_.get(), &mark) != 0) return;
  // The content must be on the disk before the mark goes. The other way round, a power cut could
  // leave half a file in a folder that counts as whole.
  requireSaved(changedSince(folder_, mark));
  if (::unlink((folder_ / kMark).c_str()) != 0 && errno != ENOENT)
    throw Failure{E_FAIL, L"'" + fromUtf8(folder_.string()) +
                              L"' cannot be finished: the file '.begun' in it cannot be deleted. Use a "
                              L"folder in which you may delete files."};
  saveTogether({fromUtf8(folder_.string())});
  release();
}

void BegunFolder::giveUp() noexcept {
  if (lock_) ::unlink((folder_ / kMark).c_str());
  release();
}

void BegunFolder::release() noexcept {
  if (!lock_) return;
  // The table finds the file number through the open file, so this comes before the close.
  Held::all().change(lock_.get(), false);
  lock_.close();
}

bool BegunFolder::isHalf(const fs::path& path) {
  std::error_code error;
  fs::path entry = fs::weakly_canonical(path, error);
  if (error) entry = fs::absolute(path, error).lexically_normal();
  if (isHalfIn(entry, "")) return true;
  // For "/a/b/c.tif" this asks "/a/b" for "c.tif", "/a" for "b" and "/" for "a". So all that lies
  // in a new subfolder is half through the subfolder's name. It ends at the root, which is its own
  // parent.
  for (fs::path folder = entry.parent_path(); folder != entry; entry = folder, folder = folder.parent_path())
    if (isHalfIn(folder, entry.filename().string())) return true;
  return false;
}

}  // namespace qiro
