// A yes or no of the server that holds for a moment, or until this program changes something there.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>

namespace qiro::store::postgres {

// What others change on the server is noticed so much later at the most.
inline constexpr auto trust = std::chrono::milliseconds(200);

class MomentaryTruth {
 public:
  bool valueOr(const std::function<bool()>& ask) {
    const auto now = std::chrono::steady_clock::now();
    const std::uint64_t count = changes;
    if (value_ && changes_ == count && now - askedAt_ < trust) return *value_;
    value_ = ask();
    changes_ = count;
    askedAt_ = now;
    return *value_;
  }
  static void forgetAll() { ++changes; }

 private:
  static inline std::atomic<std::uint64_t> changes = 1;

  std::optional<bool> value_;
  std::uint64_t changes_ = 0;
  std::chrono::steady_clock::time_point askedAt_;
};

}  // namespace qiro::store::postgres
