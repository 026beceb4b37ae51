#include "platform/os/runlocks.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "platform/com/answer.h"
#include "platform/os/descriptor.h"
#include "platform/os/files.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;
using unfinished::Unreadable;

constexpr const char* kFile = "locks";
constexpr off_t kTurn = 0;

// By the last letters of its name, which no other has. Other machines must find the same one.
off_t byteOf(const fs::path& folder) {
  constexpr std::size_t kLetters = 6;
  const std::string name = folder.filename().string();
  off_t byte = 1;
  for (const char letter : name.substr(name.size() - std::min(name.size(), kLetters)))
    byte = byte * 256 + static_cast<unsigned char>(letter);
  return byte;
}

int openFile(const fs::path& holder, int how) {
  return ::open((holder / kFile).c_str(), how | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
}

int lockFolder(const LockedFile& folder, int how) {
  while (::flock(folder.get(), how) != 0)
    if (errno != EINTR) return errno;
  return 0;
}

// Where a drive knows no locks on bytes, the one on the folder has to do.
ByteLock onAnyDrive(ByteLock answer) {
  const bool hasNone = errno == ENOLCK || errno == ENOSYS || errno == EOPNOTSUPP || errno == EINVAL;
  return answer == ByteLock::unknown && hasNone ? ByteLock::got : answer;
}
bool isTaken(ByteLock answer, const fs::path& holder) {
  answer = onAnyDrive(answer);
  if (answer == ByteLock::unknown) throw Unreadable(holder / kFile, errno);
  return answer == ByteLock::taken;
}

// Who tidies the file up locks all bytes for a moment, and that tells nothing of a run.
bool isByteTaken(int file, off_t byte, const fs::path& holder) {
  const OthersLock other = askForBytes(file, {byte, 1});
  return isTaken(other.answer, holder) && other.bytes.count != 0;
}

[[noreturn]] void refuseUnlocked(const fs::path& place, int error) {
  throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(place.string()) +
                                    L"' cannot make room for new data: its disk cannot lock files (" +
                                    errorText(static_cast<std::uint32_t>(error)) +
                                    L"). Write to another disk, or mount this one with locks."};
}

}  // namespace

// A process has the file of a holder open once: some drives forget all its locks there as soon as it closes one.
class RunLock::File {
 public:
  explicit File(int file) : file_(file) {}
  int get() const { return file_.get(); }
  bool isParents() const { return file_.isParents(); }

  // That which is open; null for none.
  static std::shared_ptr<File> openIn(const fs::path& holder) {
    const std::lock_guard lock(all().mutex);
    const auto known = all().files.find(holder);
    const auto file = known == all().files.end() ? nullptr : known->second.lock();
    return file && !file->isParents() ? file : nullptr;
  }
  // With the reason in errno when it is null.
  static std::shared_ptr<File> in(const fs::path& holder) {
    const std::lock_guard lock(all().mutex);
    std::erase_if(all().files, [](const auto& known) { return known.second.expired(); });
    std::weak_ptr<File>& known = all().files[holder];
    if (auto file = known.lock(); file && !file->isParents() && isStillAt(file->get(), holder / kFile))
      return file;
    const int opened = openFile(holder, O_RDWR | O_CREAT);
    if (opened < 0) return nullptr;
    const auto file = std::make_shared<File>(opened);
    known = file;
    return file;
  }

 private:
  struct Files {
    std::mutex mutex;
    std::map<fs::path, std::weak_ptr<File>> files;
  };
  static Files& all() {
    static auto& only = *new Files;
    return only;
  }
  const LockedFile file_;
};

// Whoever gets the byte finds the file gone where its last user has taken it along. Nobody waits in the system: servers
// keep the locks of a machine that has gone for a while, some until it comes again.
bool RunLock::takeByte(Patience patience) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (true) {
    const auto file = File::in(holder_);
    const bool isNowhere = !file && (errno == ENOENT || errno == EROFS);
    const bool hasNoRoom = !file && (errno == ENOSPC || errno == EDQUOT);
    if (isNowhere || (hasNoRoom && patience == now)) return false;
    if (!file) throw Unreadable(holder_ / kFile, errno);
    const bool isOthers = qiro::isTaken(lockBytes(file->get(), {byte_, 1}), holder_);
    if (!isOthers && isStillAt(file->get(), holder_ / kFile)) return file_ = file, true;
    if (isOthers && patience == now && isByteTaken(file->get(), byte_, holder_)) return false;
    if (std::chrono::steady_clock::now() > end)
      throw Failure{HRESULT_FROM_WIN32(33), L"'" + fromUtf8(holder_.parent_path().string()) +
                                                L"' is just being changed by another program."};
    if (isOthers) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

RunLock RunLock::take(const fs::path& folder, const fs::path& holder, off_t byte, Patience patience) {
  RunLock taken;
  taken.folder_ = LockedFile(openFolder(folder));
  if (!taken.folder_ && errno != ENOENT) throw Unreadable(folder, errno);
  if (!taken.folder_) return {};
  if (const int error = lockFolder(taken.folder_, patience == now ? LOCK_EX | LOCK_NB : LOCK_EX)) {
    if (patience == now) return {};
    refuseUnlocked(holder.parent_path(), error);
  }
  taken.holder_ = holder, taken.byte_ = byte;
  return taken.takeByte(patience) ? std::move(taken) : RunLock();
}

RunLock RunLock::ofRun(const fs::path& folder, Patience patience) {
  return take(folder, folder.parent_path(), byteOf(folder), patience);
}
RunLock RunLock::ofTurn(const fs::path& holder) { return take(holder, holder, kTurn, waiting); }

bool RunLock::isTaken(const fs::path& folder) {
  const LockedFile opened(openFolder(folder));
  if (!opened && errno != ENOENT) throw Unreadable(folder, errno);
  if (!opened) return false;
  if (lockFolder(opened, LOCK_SH | LOCK_NB) != 0) return true;
  const fs::path holder = folder.parent_path();
  if (const auto known = File::openIn(holder)) return isByteTaken(known->get(), byteOf(folder), holder);
  const Opened file(openFile(holder, O_RDONLY));
  if (!file && errno != ENOENT) throw Unreadable(holder / kFile, errno);
  return file && isByteTaken(file.get(), byteOf(folder), holder);
}

RunLock& RunLock::operator=(RunLock&& other) noexcept {
  std::swap(folder_, other.folder_), std::swap(file_, other.file_);
  std::swap(byte_, other.byte_), std::swap(holder_, other.holder_);
  return *this;
}

void RunLock::release() noexcept {
  const bool wasHeld = file_ && !file_->isParents();
  if (wasHeld) unlockBytes(file_->get(), {byte_, 1});
  file_.reset();
  folder_.close();
  if (wasHeld) removeEmpty(holder_);
}

bool RunLock::isFile(const fs::path& entry) { return entry.filename() == kFile; }

namespace {

bool hasRuns(const fs::path& holder) noexcept {
  std::error_code error;
  for (fs::directory_iterator entry(holder, error), end; !error && entry != end; entry.increment(error))
    if (!RunLock::isFile(entry->path())) return true;
  return false;
}

}  // namespace

// The file is closed before its folder goes: some drives keep what is deleted and open under another name there.
// Whoever begins a run makes its folder first, so it is looked for again with the locks in hand.
void RunLock::removeEmpty(const fs::path& holder) noexcept {
  if (hasRuns(holder) || File::openIn(holder)) return;  // or it is for the turn of another thread
  if (const LockedFile file(openFile(holder, O_RDWR)); file) {
    if (onAnyDrive(lockBytes(file.get(), {})) != ByteLock::got || hasRuns(holder)) return;
    if (isStillAt(file.get(), holder / kFile)) ::unlink((holder / kFile).c_str());
  }
  ::rmdir(holder.c_str());
}

}  // namespace qiro
