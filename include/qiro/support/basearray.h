// BaseArray<T>: a growing array of plain values (pointers, numbers, small records). It copies and
// frees the elements' own bytes only: what pointers point to stays the user's.
//
//   BaseArray<IDataset*> datasets;
//   datasets.Add(dataset.detach());
//   …
//   datasets.ReleaseAll();
//
// It can also fill a buffer of the caller's, which it neither grows nor frees.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <new>
#include <type_traits>

namespace qiro {

template <class T>
class BaseArray {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  // Throws std::bad_alloc when there is no memory for the first block; so do copies.
  BaseArray() {
    if (!allocate(kFirstCapacity)) throw std::bad_alloc();
  }
  // Fills `buffer`, which has room for `capacity` elements and outlives the array.
  BaseArray(T* buffer, std::int32_t capacity)
      : data_(buffer), capacity_(buffer ? capacity : 0), owns_(false) {}
  BaseArray(const BaseArray& other) { copy(other); }
  BaseArray& operator=(const BaseArray& other) {
    if (this == &other) return *this;
    RemoveAll();
    copy(other);
    return *this;
  }
  ~BaseArray() {
    if (owns_) std::free(data_);
  }

  std::int32_t GetCount() const { return count_; }
  std::int32_t GetCapacity() const { return capacity_; }
  bool IsEmpty() const { return count_ == 0; }
  T& operator[](std::int32_t index) { return data_[index]; }
  const T& operator[](std::int32_t index) const { return data_[index]; }
  T* begin() { return data_; }
  T* end() { return data_ + count_; }
  const T* begin() const { return data_; }
  const T* end() const { return data_ + count_; }

  // False when there is no memory; the array is then as it was. A full buffer of the caller's
  // throws a text.
  bool Add(const T& element) {
    if (count_ < capacity_) {
      data_[count_++] = element;
      return true;
    }
    if (!owns_) throw count_ == 0 ? "Reserved is less than elements" : "You do not own the buffer!";
    const T added = element;  // may lie in the block that goes
    if (!grow()) return false;
    data_[count_++] = added;
    return true;
  }

  // Empties the array and makes room for `capacity` elements; false when there is no memory.
  bool Reserve(std::int32_t capacity) {
    count_ = 0;
    if (capacity <= capacity_) return true;
    RemoveAll();
    return allocate(capacity);
  }

  void RemoveAll() {
    if (owns_) std::free(data_);
    data_ = nullptr;
    count_ = capacity_ = 0;
    owns_ = true;
  }

  // For arrays that hold a reference for each element: drops them all.
  void ReleaseAll() {
    for (const T& element : *this) {
      if (element) element->Release();
    }
    RemoveAll();
  }

 private:
  static constexpr std::size_t kSmallestBlock = 64;
  static constexpr std::int32_t kFirstCapacity = std::max<std::int32_t>(1, kSmallestBlock / sizeof(T));

  bool allocate(std::int32_t capacity) {
    auto* const block = static_cast<T*>(std::malloc(static_cast<std::size_t>(capacity) * sizeof(T)));
    if (!block) return false;
    data_ = block;
    capacity_ = capacity;
    return true;
  }

  // Half as much again, so that adding n elements costs time proportional to n.
  bool grow() {
    const std::int64_t wanted = std::max<std::int64_t>((std::int64_t{capacity_} * 3 + 3) / 2, kFirstCapacity);
    if (wanted > std::numeric_limits<std::int32_t>::max()) return false;
    T* const old = data_;
    if (!allocate(static_cast<std::int32_t>(wanted))) return false;
    if (count_) std::memcpy(data_, old, static_cast<std::size_t>(count_) * sizeof(T));
    std::free(old);
    return true;
  }

  void copy(const BaseArray& other) {
    if (!other.data_ || other.capacity_ == 0) return;
    if (!allocate(other.capacity_)) throw std::bad_alloc();
    count_ = other.count_;
    if (count_) std::memcpy(data_, other.data_, static_cast<std::size_t>(count_) * sizeof(T));
  }

  T* data_ = nullptr;
  std::int32_t count_ = 0;
  std::int32_t capacity_ = 0;
  bool owns_ = true;
};

}  // namespace qiro
