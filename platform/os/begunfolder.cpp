#include "platform/os/begunfolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace qiro {
namespace {

namespace fs = std::filesystem;

constexpr const char* kMark = ".begun";

// Empty for what is no folder of this user.
std::string numberOf(const fs::path& folder) {
  struct stat status = {};
  const bool isOwn =
      ::lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
  return isOwn ? std::to_string(status.st_ino) : std::string();
}

int openAndLock(const fs::path& mark, int how) {
  const int file = ::open(mark.c_str(), how | O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
  struct stat status = {};
  if (file < 0 || (::fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
                   ::flock(file, LOCK_EX | LOCK_NB) == 0))
    return file;
  ::close(file);
  return -1;
}

bool says(int mark, const std::string& number) {
  std::string text(number.size() + 1, 0);
  const ssize_t size = ::pread(mark, text.data(), text.size(), 0);
  return !number.empty() && size == std::ssize(number) && text.starts_with(number);
}

// The marks that this process holds.
struct Held {
  std::mutex mutex;
  std::set<std::pair<dev_t, ino_t>> files;

  static Held& all() {
    static Held held;
    return held;
  }
  static std::pair<dev_t, ino_t> idOf(const struct stat& status) { return {status.st_dev, status.st_ino}; }
  void change(int file, bool isHeld) {
    struct stat status = {};
    const std::lock_guard lock(mutex);
    if (::fstat(file, &status) != 0) return;
    if (isHeld)
      files.insert(idOf(status));
    else
      files.erase(idOf(status));
  }
};

}  // namespace

BegunFolder::BegunFolder(const fs::path& folder) : mark_(folder / kMark) {
  const std::string number = numberOf(folder);
  if (!number.empty()) lock_ = openAndLock(mark_, O_CREAT | O_EXCL);
  if (lock_ < 0) return;
  Held::all().change(lock_, true);
  if (::pwrite(lock_, number.data(), number.size(), 0) != std::ssize(number)) end();
}

BegunFolder::~BegunFolder() { release(); }

bool BegunFolder::end() noexcept {
  const bool isGone = lock_ < 0 || ::unlink(mark_.c_str()) == 0 || errno == ENOENT;
  release();
  return isGone;
}

void BegunFolder::release() noexcept {
  if (lock_ < 0) return;
  Held::all().change(lock_, false);
  ::close(std::exchange(lock_, -1));
}

bool BegunFolder::isHalf(const fs::path& folder) {
  struct stat status = {};
  if (::lstat((folder / kMark).c_str(), &status) != 0) return false;
  const std::lock_guard lock(Held::all().mutex);
  return !Held::all().files.contains(Held::idOf(status));
}

// The mark goes last: who dies meanwhile leaves the rest for the next one.
bool BegunFolder::emptyAbandoned(const fs::path& folder) {
  const fs::path mark = folder / kMark;
  const int lock = openAndLock(mark, 0);
  if (lock < 0) return false;
  if (!says(lock, numberOf(folder))) return ::close(lock), false;
  std::error_code error;
  std::vector<fs::path> entries;
  for (const auto& entry : fs::directory_iterator(folder, error))
    if (entry.path() != mark) entries.push_back(entry.path());
  for (const fs::path& entry : entries)
    if (!error) fs::remove_all(entry, error);
  if (!error) fs::remove(mark, error);
  ::close(lock);
  return !error;
}

bool BegunFolder::removeAbandoned(const fs::path& folder) {
  std::error_code error;
  return emptyAbandoned(folder) && fs::remove(folder, error);
}

}  // namespace qiro
