// SimpleArray<I*>: a growing list of object references that never moves its elements. It holds a
// reference of its own for each and drops them, the last first, when it goes.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <utility>
#include <vector>

namespace qiro {

template <class T>
class SimpleArray {
 public:
  SimpleArray() = default;
  SimpleArray(const SimpleArray& other) {
    try {
      for (std::int32_t i = 0; i < other.count_; ++i) Add(other[i]);
    } catch (...) {
      RemoveAll();
      throw;
    }
  }
  SimpleArray& operator=(const SimpleArray& other) {
    if (this == &other) return *this;
    RemoveAll();
    for (std::int32_t i = 0; i < other.count_; ++i) Add(other[i]);
    return *this;
  }
  ~SimpleArray() { RemoveAll(); }

  std::int32_t GetCount() const { return count_; }
  T operator[](std::int32_t index) const { return slotOf(*this, index); }

  // Elements may be null. Throws a text when there is no memory; the list is then as it was.
  void Add(T element) {
    if (count_ % kPageSize == 0) AddPage();
    slotOf(*this, count_) = element;
    ++count_;
    if (element) element->AddRef();
  }

  void RemoveAll() {
    while (count_ > 0) {
      --count_;
      if (T element = std::exchange(slotOf(*this, count_), nullptr)) element->Release();
    }
    pages_.clear();
  }

 private:
  static constexpr std::int32_t kPageSize = 32;
  static constexpr std::size_t kTableStep = 64;

  // Makes room for the element behind the last one. The first page lies in the object itself.
  void AddPage() {
    if (static_cast<std::size_t>(count_ / kPageSize) <= pages_.size()) return;
    if (pages_.size() == pages_.capacity()) {
      try {
        pages_.reserve(pages_.capacity() + kTableStep);
      } catch (const std::bad_alloc&) {
        throw pages_.empty() ? "SimpleArray: page pointers alloc error"
                             : "SimpleArray: page pointers realloc error";
      }
    }
    std::unique_ptr<T[]> page(new (std::nothrow) T[kPageSize]());
    if (!page) throw "SimpleArray: page alloc error";
    pages_.push_back(std::move(page));
  }

  template <class Self>
  static auto& slotOf(Self& self, std::int32_t index) {
    const auto page = static_cast<std::size_t>(index / kPageSize);
    const auto at = static_cast<std::size_t>(index % kPageSize);
    return page == 0 ? self.first_[at] : self.pages_[page - 1][at];
  }

  std::array<T, kPageSize> first_{};
  std::vector<std::unique_ptr<T[]>> pages_;
  std::int32_t count_ = 0;
};

}  // namespace qiro
