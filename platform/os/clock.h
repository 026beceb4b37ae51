// A clock for loops that must ask, now and then, whether to go on.
//
//   PollClock clock(250);
//   for (…) if (clock.isDue()) askWhetherToStop();
#pragma once

#include <cstdint>

namespace qiro {

// Milliseconds since the machine started, at the price of a few instructions: it moves in steps of some
// milliseconds.
std::uint64_t coarseMilliseconds();

class PollClock {
 public:
  explicit PollClock(std::uint32_t milliseconds) : interval_(milliseconds), last_(coarseMilliseconds()) {}

  // Whether more than the interval has passed since it last said so.
  bool isDue() {
    const std::uint64_t now = coarseMilliseconds();
    if (now - last_ <= interval_) return false;
    last_ = now;
    return true;
  }

 private:
  std::uint64_t interval_;
  std::uint64_t last_;
};

}  // namespace qiro
