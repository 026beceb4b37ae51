// Tells a thread from all others of the process, also from those that have ended: a std::thread::id comes again.
#pragma once

#include <atomic>
#include <cstdint>

namespace qiro {

inline std::uint64_t threadNumber() {
  static std::atomic<std::uint64_t> last = 0;
  thread_local const std::uint64_t own = ++last;
  return own;
}

}  // namespace qiro
