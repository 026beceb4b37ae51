// BitSet: marks on numbered things, one bit each.
//
//   BitSet seen(count);
//   seen.Set(3);
//   for (int i = seen.Next(0); i >= 0; i = seen.Next(i + 1)) …     // the set bits in order
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <vector>

namespace qiro {

class BitSet {
 public:
  BitSet() = default;
  explicit BitSet(int size) { SetSize(size); }

  int GetSize() const { return size_; }
  // Bits that stay keep their marks, new ones are clear.
  void SetSize(int size) {
    size_ = std::max(size, 0);
    words_.resize((static_cast<std::size_t>(size_) + 63) / 64);
    if (size_ % 64) words_.back() &= maskOf(size_) - 1;
  }

  // A bit behind the end makes the set larger.
  void Set(int bit) {
    if (bit < 0) return;
    if (bit >= size_) SetSize(bit + 1);
    words_[wordOf(bit)] |= maskOf(bit);
  }
  void Clear(int bit) {
    if (isInside(bit)) words_[wordOf(bit)] &= ~maskOf(bit);
  }
  void ClearAll() { std::fill(words_.begin(), words_.end(), 0); }
  // False outside the set.
  bool Test(int bit) const { return isInside(bit) && (words_[wordOf(bit)] & maskOf(bit)); }

  int Count() const {
    int count = 0;
    for (const std::uint64_t word : words_) count += std::popcount(word);
    return count;
  }
  // The first set bit at or behind a place; -1 when there is none.
  int Next(int from) const {
    if (from < 0) from = 0;
    if (from >= size_) return -1;
    std::size_t at = wordOf(from);
    for (std::uint64_t word = words_[at] & ~(maskOf(from) - 1);; word = words_[at]) {
      if (word) return static_cast<int>(at * 64) + std::countr_zero(word);
      if (++at == words_.size()) return -1;
    }
  }

 private:
  static std::size_t wordOf(int bit) { return static_cast<std::size_t>(bit) / 64; }
  static std::uint64_t maskOf(int bit) { return std::uint64_t{1} << (bit % 64); }
  bool isInside(int bit) const { return bit >= 0 && bit < size_; }

  std::vector<std::uint64_t> words_;
  int size_ = 0;
};

}  // namespace qiro
