/*
 * Joins seconds and nanoseconds of the system's coarse monotonic clock: 2 s and 345678901 ns give
 * 2345.
 */
#include "platform/os/clock.h"

#include <ctime>

namespace qiro {

std::uint64_t coarseMilliseconds() {
  timespec now{};
  ::clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return static_cast<std::uint64_t>(now.tv_sec) * 1000 + static_cast<std::uint64_t>(now.tv_nsec) / 1000000;
}

}  // namespace qiro
