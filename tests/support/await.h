// Waits for what another process or thread does: as long as the busiest machine needs, and not for ever.
//
//   ASSERT_TRUE(comesTrue([&] { return FileExists(begun); })) << "the other process never began";
#pragma once

#include <chrono>
#include <thread>

namespace qiro::test {

// False when the condition does not hold after minutes: something is wrong then, and not only slow.
template <class Condition>
bool comesTrue(Condition condition) {
  constexpr std::chrono::minutes kLongest{2};
  constexpr std::chrono::milliseconds kPause{5};
  const auto end = std::chrono::steady_clock::now() + kLongest;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return false;
    std::this_thread::sleep_for(kPause);
  }
  return true;
}

}  // namespace qiro::test
