// What an object finds out when somebody first asks, and keeps: several threads may ask at once. Nobody waits for who
// looks for it, and what has come first stays.
//
//   FoundOnce<ComPtr<IRaster>> raster_;
//   return raster_.get([&] { return open(source_); });   // a null pointer is not kept
#pragma once

#include <mutex>
#include <utility>

namespace qiro {

template <class Pointer>
class FoundOnce {
 public:
  FoundOnce() = default;
  explicit FoundOnce(Pointer known) : pointer_(std::move(known)) {}
  FoundOnce(const FoundOnce& other) : pointer_(other.now()) {}
  FoundOnce& operator=(const FoundOnce& other) { return put(other.now()), *this; }

  template <class Find>
  Pointer get(const Find& find) {
    if (Pointer known = now()) return known;
    Pointer found = find();
    const std::lock_guard lock(mutex_);
    if (!pointer_) pointer_ = std::move(found);
    return pointer_;
  }
  // What was there ends behind the lock.
  void put(Pointer pointer) {
    const std::lock_guard lock(mutex_);
    std::swap(pointer_, pointer);
  }
  // Null before somebody has asked.
  Pointer now() const {
    const std::lock_guard lock(mutex_);
    return pointer_;
  }

 private:
  mutable std::mutex mutex_;
  Pointer pointer_{};
};

}  // namespace qiro
