#include "platform/os/begunfolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>
#include <utility>
#include <vector>

namespace qiro {
namespace {

namespace fs = std::filesystem;

// Empty for what is no folder of this user.
fs::path markOf(const fs::path& folder) {
  struct stat status = {};
  if (::lstat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode) || status.st_uid != geteuid())
    return {};
  return folder / (".begun-" + std::to_string(status.st_ino));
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

}  // namespace

BegunFolder::BegunFolder(const fs::path& folder) : mark_(markOf(folder)) {
  if (!mark_.empty()) lock_ = openAndLock(mark_, O_CREAT | O_EXCL);
}

BegunFolder::~BegunFolder() {
  if (lock_ >= 0) ::close(lock_);
}

void BegunFolder::end() noexcept {
  if (lock_ < 0) return;
  ::unlink(mark_.c_str());
  ::close(std::exchange(lock_, -1));
}

// The mark goes last: who dies meanwhile leaves the rest for the next one.
bool BegunFolder::removeAbandoned(const fs::path& folder) {
  const fs::path mark = markOf(folder);
  const int lock = mark.empty() ? -1 : openAndLock(mark, 0);
  if (lock < 0) return false;
  std::error_code error;
  std::vector<fs::path> entries;
  for (const auto& entry : fs::directory_iterator(folder, error))
    if (entry.path() != mark) entries.push_back(entry.path());
  for (const fs::path& entry : entries)
    if (!error) fs::remove_all(entry, error);
  if (!error) fs::remove(mark, error);
  if (!error) fs::remove(folder, error);
  ::close(lock);
  return !error;
}

}  // namespace qiro
