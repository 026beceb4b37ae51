// What long work asks, now and then, whether to go on.
#pragma once

#include <cstdint>

namespace qiro::Geometry_index {

class Cancel_tracker {
 public:
  virtual void check() = 0;                           // throws when the work is to stop
  virtual void addFeatures(std::uint64_t count) = 0;  // so many more have been dealt with

 protected:
  ~Cancel_tracker() = default;
};

// For callers whom nobody can stop.
struct Uncancelled final : Cancel_tracker {
  void check() override {}
  void addFeatures(std::uint64_t) override {}
};

}  // namespace qiro::Geometry_index
