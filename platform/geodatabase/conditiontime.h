// "Now" in a condition is the moment at which it was read first. Whoever reads it again, since others may have changed
// rows meanwhile, has it mean the same:
//
//   const ConditionTime time;                // until its end the thread reads conditions as of one moment
//   const ConditionTime same(firstReadAt);   // or of an earlier one
#pragma once

#include <chrono>
#include <optional>
#include <utility>

namespace qiro {

class ConditionTime {
 public:
  using Moment = std::chrono::system_clock::time_point;

  // Within another scope that one's moment holds on.
  ConditionTime() : ConditionTime(now()) {}
  explicit ConditionTime(Moment moment) : outer_(std::exchange(ofThread(), moment)) {}
  ~ConditionTime() { ofThread() = outer_; }
  ConditionTime(const ConditionTime&) = delete;
  ConditionTime& operator=(const ConditionTime&) = delete;

  // What "now" is in a condition that is read here.
  static Moment now() { return ofThread().value_or(std::chrono::system_clock::now()); }

 private:
  static std::optional<Moment>& ofThread();

  std::optional<Moment> outer_;
};

}  // namespace qiro
