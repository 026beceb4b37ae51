#include "platform/os/writewatch.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/os/forks.h"

namespace qiro {
namespace {

// To close a source of news takes 10 ms: some wait for the next watch. One that a fork has copied stays the parent's.
constinit std::array<std::atomic<std::uint64_t>, 16> unused{};
std::uint64_t markOfProcess() { return (std::uint64_t{forksSoFar()} + 1) << 32; }

void keepSource(int source) {
  for (auto& each : unused) {
    std::uint64_t none = 0;
    if (each.compare_exchange_strong(none, markOfProcess() + static_cast<std::uint64_t>(source))) return;
  }
  ::close(source);
}

// Daemons close all files, also those that they do not know, and open others with their numbers.
bool isSource(int file) {
  constexpr std::string_view kKind = "anon_inode:inotify";
  char kind[kKind.size() + 1];
  const std::string name = "/proc/self/fd/" + std::to_string(file);
  const ssize_t size = ::readlink(name.c_str(), kind, sizeof kind);
  return size > 0 && std::string_view(kind, static_cast<std::size_t>(size)) == kKind;
}

bool takeNews(int source) {
  alignas(inotify_event) char events[4096];
  bool areAny = false;
  while (::read(source, events, sizeof events) > 0) areAny = true;
  return areAny;
}

int takeSource() {
  for (auto& each : unused) {
    const std::uint64_t kept = each.exchange(0);
    const int source = kept >= markOfProcess() ? static_cast<int>(kept - markOfProcess()) : -1;
    if (isSource(source)) return source;
  }
  return ::inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
}

}  // namespace

WriteWatch::WriteWatch(const char* file)
    : source_(takeSource()),
      file_(source_ < 0 ? -1 : ::inotify_add_watch(source_, file, IN_MODIFY)),
      forks_(forksSoFar()) {}

WriteWatch::~WriteWatch() {
  if (forks_ != forksSoFar() || !isSource(source_)) return;
  if (file_ >= 0) ::inotify_rm_watch(source_, file_);
  takeNews(source_);
  keepSource(source_);
}

bool WriteWatch::hasSeenWrite() {
  return hasSeen_ = hasSeen_ || (file_ >= 0 && isSource(source_) && takeNews(source_));
}

}  // namespace qiro
