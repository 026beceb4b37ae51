#include "platform/geodatabase/files/tablelock.h"

#include <fcntl.h>

#include <chrono>
#include <thread>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "platform/os/lockholder.h"

namespace qiro::store {
namespace {

// Two bytes far behind any content stand for the two things that can be locked.
constexpr std::int64_t kOpen = 0x7FFFFFFF00000000;
constexpr std::int64_t kWriting = kOpen + 1;
constexpr auto kPatienceToWrite = std::chrono::seconds(60), kPatienceToOpen = std::chrono::seconds(10);

// At once or not at all: where a machine has died with a lock, some servers keep it. A file system without locks lets
// everybody pass.
bool mayPass(int file, std::int64_t place, LockedFor whom) {
  return lockBytes(file, {place, 1}, whom) != ByteLock::taken;
}

}  // namespace

// The file is closed also when waiting for it fails.
TableLock::TableLock(const std::wstring& path) : TableLock() {
  path_ = path;
  share();
}

void TableLock::open() {
  const auto place = toSystemPath(path_);
  file_ = LockedFile(::open(place.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
  if (!file_) file_ = LockedFile(::open(place.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  if (file_) return;
  setLastError(static_cast<std::uint32_t>(errno));
  throw Failure{lastErrorCode(), L"'" + path_ + L"' cannot be opened: " + errorText(lastError())};
}

void TableLock::needOwn() {
  if (file_.isParents()) share();
}

void TableLock::share() {
  if (file_.isParents()) file_.close(), staysAlone_ = false;
  for (;;) {
    if (!file_) open();
    await(kOpen, staysAlone_ ? LockedFor::oneAlone : LockedFor::several, kPatienceToOpen);
    // Deleted, or moved aside while this waited: then another file has the name now.
    if (isStillAt(file_.get(), toSystemPath(path_))) return;
    file_.close();
  }
}

bool TableLock::takeAlone() {
  needOwn();
  return file_ && mayPass(file_.get(), kOpen, LockedFor::oneAlone);
}

bool TableLock::keepAlone() { return staysAlone_ = takeAlone(); }
void TableLock::release() {
  staysAlone_ = false;
  share();
}

void TableLock::await(std::int64_t place, LockedFor whom, std::chrono::seconds patience) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (!mayPass(file_.get(), place, whom)) {
    if (RunningTracker::mustStop()) throw E_ABORT;
    if (std::chrono::steady_clock::now() > end) {
      const std::wstring other = lockHolder(path_, place);
      throw Failure{E_ACCESSDENIED, L"'" + path_ + L"' is being changed by another program" +
                                        (other.empty() ? other : L": " + other) + L"."};
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

void TableLock::startWriting() {
  needOwn();
  await(kWriting, LockedFor::oneAlone, kPatienceToWrite);
}
void TableLock::endWriting() { unlockBytes(file_.get(), {kWriting, 1}); }

}  // namespace qiro::store
