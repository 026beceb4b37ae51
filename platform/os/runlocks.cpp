#include "platform/os/runlocks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <thread>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

constexpr const char* kFile = "locks";

int openFile(const fs::path& hidden, int how) {
  return ::open((hidden / kFile).c_str(), how | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
}
// None where the folder has gone, or nothing can be changed in it. Who took any other error for that would take a
// run for dead that lives.
int openKnown(const fs::path& hidden, int how) {
  const int file = openFile(hidden, how);
  if (file < 0 && errno != ENOENT && errno != EROFS) throw unfinished::Unreadable(hidden / kFile, errno);
  return file;
}

// False only when another one has it.
bool lock(int file, off_t byte, off_t length) {
  struct flock range {};
  range.l_type = F_WRLCK;
  range.l_whence = SEEK_SET;
  range.l_start = byte;
  range.l_len = length;
  int result = 0;
  while ((result = ::fcntl(file, F_OFD_SETLK, &range)) != 0 && errno == EINTR) {
  }
  return result == 0 || (errno != EAGAIN && errno != EACCES);
}

bool isStillThere(int file, const fs::path& hidden) {
  struct stat opened = {}, named = {};
  return ::fstat(file, &opened) == 0 && ::lstat((hidden / kFile).c_str(), &named) == 0 &&
         opened.st_ino == named.st_ino;
}

}  // namespace

off_t RunLock::byteOf(std::string_view folder) {
  constexpr std::size_t kLetters = 6;
  off_t byte = 1;
  for (const char letter : folder.substr(folder.size() - std::min(folder.size(), kLetters)))
    byte = byte * 256 + static_cast<unsigned char>(letter);
  return byte;
}

// Servers keep the locks of a machine that has gone for a while, or until it comes again.
std::optional<RunLock> RunLock::take(const fs::path& hidden, off_t byte, Patience patience) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (true) {
    RunLock taken(openKnown(hidden, O_RDWR | O_CREAT));
    if (taken.file_ < 0) return taken;
    while (!lock(taken.file_, byte, 1)) {
      if (patience == now) return {};
      if (std::chrono::steady_clock::now() > end)
        throw Failure{HRESULT_FROM_WIN32(33), L"'" + fromUtf8(hidden.parent_path().string()) +
                                                  L"' is just being changed by another program."};
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    if (!isStillThere(taken.file_, hidden)) continue;
    taken.hidden_ = hidden;
    return taken;
  }
}

bool RunLock::isTaken(const fs::path& hidden, off_t byte) {
  const Opened file(openKnown(hidden, O_RDONLY));
  struct flock found {};
  found.l_type = F_WRLCK;
  found.l_start = byte;
  found.l_len = 1;
  return file && ::fcntl(file.get(), F_OFD_GETLK, &found) == 0 && found.l_type != F_UNLCK;
}

void RunLock::removeFile(const fs::path& hidden) {
  {
    const Opened file(openFile(hidden, O_RDWR));
    if (file && !lock(file.get(), 0, 0)) return;
    if (file && isStillThere(file.get(), hidden)) ::unlink((hidden / kFile).c_str());
  }
  ::rmdir(hidden.c_str());
}

bool RunLock::isFile(const fs::path& entry) { return entry.filename() == kFile; }

RunLock::~RunLock() {
  if (file_ < 0) return;
  ::close(file_);
  if (!hidden_.empty()) removeFile(hidden_);
}

}  // namespace qiro
