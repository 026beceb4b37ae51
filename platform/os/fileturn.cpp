#include "platform/os/fileturn.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/os/files.h"

namespace qiro {
namespace {

int openForLock(const char* path) {
  const int file = ::open(path, O_RDWR | O_CLOEXEC | O_NONBLOCK);
  return file >= 0 ? file : ::open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
}

bool isStillThere(int file, const char* path) {
  struct stat opened {
  }, named{};
  return ::fstat(file, &opened) == 0 && ::stat(path, &named) == 0 && opened.st_ino == named.st_ino &&
         opened.st_dev == named.st_dev;
}

}  // namespace

// The one before may have put a new file in the place of the one that was waited for.
FileTurn::FileTurn(std::wstring_view path) {
  const auto place = toSystemPath(path);
  while ((file_ = openForLock(place.c_str())) >= 0) {
    while (::flock(file_, LOCK_EX) != 0 && errno == EINTR) {
    }
    if (isStillThere(file_, place.c_str())) return;
    ::close(file_);
  }
}

FileTurn::~FileTurn() {
  if (file_ >= 0) ::close(file_);
}

bool makeNewFile(std::wstring_view path) { return makeUniqueFile(toSystemPath(path)); }

bool makeUniqueFile(const std::filesystem::path& path) {
  const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  setLastError(file < 0 ? static_cast<std::uint32_t>(errno) : 0);
  if (file >= 0) ::close(file);
  return file >= 0;
}

}  // namespace qiro
