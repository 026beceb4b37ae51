#include "platform/os/filestate.h"

#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <time.h>

#include <atomic>

namespace qiro {
namespace {

constexpr std::int64_t kSecond = 1'000'000'000, kHundredth = kSecond / 100;

// By the clock that stamps those on disks.
std::int64_t since(std::int64_t time) {
  timespec now{};
  ::clock_gettime(CLOCK_REALTIME_COARSE, &now);
  return now.tv_sec * kSecond + now.tv_nsec - time;
}

// Others, of a network say, may have another clock.
bool isOnDisk(dev_t device) { return major(device) != 0; }

std::int64_t tickOf(std::int64_t time, dev_t device) {
  if (time % kSecond == 0) return 2 * kSecond;
  return isOnDisk(device) && time % kHundredth != 0 ? 0 : 2 * kHundredth;
}

// Newer systems take a finer clock when somebody has looked at the file since its last change, as has been
// done here: then the next change has a time of its own too. Whoever does so is known by the first time that
// the other clock has yet to reach.
bool hasFineTimes(const FileState& state) {
  static std::atomic<dev_t> known = 0;
  const std::int64_t ahead = -since(state.changed);
  if (isOnDisk(state.device) && ahead > 0 && ahead < kHundredth) known = state.device;
  return known == state.device;
}

}  // namespace

std::optional<FileState> FileState::of(const std::filesystem::path& path) {
  struct stat found;
  if (::stat(path.c_str(), &found) != 0) return {};
  const auto nanoseconds = [](const timespec& time) { return time.tv_sec * kSecond + time.tv_nsec; };
  return FileState{found.st_dev, found.st_ino, nanoseconds(found.st_mtim), nanoseconds(found.st_ctim)};
}

bool FileState::isSettled() const {
  const auto isOver = [&](std::int64_t time) { return since(time) > tickOf(time, device); };
  return hasFineTimes(*this) || (isOver(modified) && isOver(changed));
}

}  // namespace qiro
