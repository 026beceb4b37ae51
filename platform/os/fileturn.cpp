/*
 * Locks a file for as long as a FileTurn lives, and makes empty files under names that must be
 * free. The constructor opens the file, asks for the lock again and again, and then checks that
 * the path still leads to the locked file; if not, it starts over.
 */
#include "platform/os/fileturn.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

int openForLock(const char* path) {
  // Opened for writing if possible, since NFS grants an exclusive lock only then.
  const int file = ::open(path, O_RDWR | O_CLOEXEC | O_NONBLOCK);
  return file >= 0 ? file : ::open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
}

using Clock = std::chrono::steady_clock;

void lockBefore(Clock::time_point end, const LockedFile& file, std::wstring_view path) {
  constexpr std::chrono::milliseconds pause(10);
  while (::flock(file.get(), LOCK_EX | LOCK_NB) != 0 && (errno == EWOULDBLOCK || errno == EINTR)) {
    // flock does not wait here, so that a cancelled run can end the wait between two tries.
    if (RunningTracker::isCancelled()) throw E_ABORT;
    if (Clock::now() > end)
      throw Failure{HRESULT_FROM_WIN32(33), L"'" + std::wstring(path) +
                                                L"' cannot be changed: another program keeps it locked. Try "
                                                L"again when that has ended, or change a copy."};
    std::this_thread::sleep_for(pause);
  }
}

}  // namespace

// The one before may have put a new file in the place of the one that was waited for.
FileTurn::FileTurn(std::wstring_view path, std::chrono::milliseconds patience) {
  const auto place = toSystemPath(path);
  // Set once: all rounds of the loop share the same patience.
  const auto end = Clock::now() + patience;
  do {
    file_ = LockedFile(openForLock(place.c_str()));
    if (file_) lockBefore(end, file_, path);
  } while (file_ && !isStillAt(file_.get(), place));
}

bool makeNewFile(std::wstring_view path) { return makeUniqueFile(toSystemPath(path)); }

bool makeUniqueFile(const std::filesystem::path& path) {
  // O_EXCL makes testing and making one step, so of several callers only one succeeds.
  const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  setLastError(file < 0 ? static_cast<std::uint32_t>(errno) : 0);
  if (file >= 0) ::close(file);
  return file >= 0;
}

}  // namespace qiro
