#include "platform/geodatabase/files/tablelock.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <thread>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "platform/os/lockholder.h"

namespace qiro::store {
namespace {

// Two bytes far behind any content stand for the two things that can be locked.
constexpr off_t kOpen = 0x7FFFFFFF00000000;
constexpr off_t kWriting = kOpen + 1;
constexpr auto kPatienceToWrite = std::chrono::seconds(60), kPatienceToOpen = std::chrono::seconds(10);

// At once or not at all: where a machine has died with a lock, some servers keep it. A file system without locks lets
// everybody pass, as it did before.
bool setLock(int file, off_t place, short kind) {
  struct flock lock = {};
  lock.l_type = kind;
  lock.l_whence = SEEK_SET;
  lock.l_start = place;
  lock.l_len = 1;
  int result = 0;
  while ((result = ::fcntl(file, F_OFD_SETLK, &lock)) != 0 && errno == EINTR) {
  }
  return result == 0 || (errno != EAGAIN && errno != EACCES);
}

}  // namespace

// The file is closed also when waiting for it fails.
TableLock::TableLock(const std::wstring& path) : TableLock() {
  path_ = path;
  share();
}
TableLock::~TableLock() { close(); }

void TableLock::open() {
  const auto place = toSystemPath(path_);
  file_ = ::open(place.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
  if (file_ < 0) file_ = ::open(place.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  if (file_ >= 0) return;
  setLastError(static_cast<std::uint32_t>(errno));
  throw Failure{lastErrorCode(), L"'" + path_ + L"' cannot be opened: " + errorText(lastError())};
}

void TableLock::close() {
  if (file_ >= 0) ::close(file_);  // takes its locks with it
  file_ = -1;
}

void TableLock::share() {
  for (;;) {
    if (file_ < 0) open();
    await(kOpen, staysAlone_ ? F_WRLCK : F_RDLCK, kPatienceToOpen);
    // Deleted, or moved aside while this waited: then another file has the name now.
    if (isStillAt(file_, toSystemPath(path_))) return;
    close();
  }
}

bool TableLock::takeAlone() { return file_ >= 0 && setLock(file_, kOpen, F_WRLCK); }

bool TableLock::keepAlone() { return staysAlone_ = takeAlone(); }
void TableLock::release() {
  staysAlone_ = false;
  share();
}

void TableLock::await(std::int64_t place, short kind, std::chrono::seconds patience) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!setLock(file_, place, kind)) {
    if (std::chrono::steady_clock::now() > end) {
      const std::wstring other = lockHolder(path_, place);
      throw Failure{E_ACCESSDENIED, L"'" + path_ + L"' is being changed by another program" +
                                        (other.empty() ? other : L": " + other) + L"."};
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

void TableLock::startWriting() { await(kWriting, F_WRLCK, kPatienceToWrite); }
void TableLock::endWriting() { setLock(file_, kWriting, F_UNLCK); }

}  // namespace qiro::store
