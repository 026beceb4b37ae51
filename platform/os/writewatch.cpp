#include "platform/os/writewatch.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdint>

#include "platform/os/forks.h"

namespace qiro {
namespace {

// To close a source of news takes 10 ms: some wait for the next watch. One that a fork has copied stays the parent's.
constinit std::array<std::atomic<std::uint64_t>, 8> unused{};
std::uint64_t markOfProcess() { return (std::uint64_t{forksSoFar()} + 1) << 32; }

bool takeNews(int source) {
  alignas(inotify_event) char events[4096];
  bool areAny = false;
  while (::read(source, events, sizeof events) > 0) areAny = true;
  return areAny;
}

int takeSource() {
  for (auto& each : unused) {
    const std::uint64_t kept = each.exchange(0);
    if (kept >= markOfProcess()) return static_cast<int>(kept - markOfProcess());
  }
  return ::inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
}
void keepSource(int source) {
  for (auto& each : unused) {
    std::uint64_t none = 0;
    if (each.compare_exchange_strong(none, markOfProcess() + static_cast<std::uint64_t>(source))) return;
  }
  ::close(source);
}

}  // namespace

WriteWatch::WriteWatch(const char* file)
    : source_(takeSource()),
      file_(source_ < 0 ? -1 : ::inotify_add_watch(source_, file, IN_MODIFY)),
      forks_(forksSoFar()) {}

WriteWatch::~WriteWatch() {
  if (source_ < 0 || forks_ != forksSoFar()) return;
  ::inotify_rm_watch(source_, file_);
  takeNews(source_);
  keepSource(source_);
}

bool WriteWatch::hasSeenWrite() { return hasSeen_ = hasSeen_ || (file_ >= 0 && takeNews(source_)); }

}  // namespace qiro
