// Ids of many rows, in little memory where they lie close together: a bit each, in blocks.
#pragma once

#include <algorithm>
#include <bitset>
#include <cstdint>
#include <unordered_map>
#include <vector>

namespace qiro::store {

class ChangedRows {
 public:
  static constexpr std::int64_t kBlock = 512;

  void add(std::int64_t id) {
    auto& bits = blocks_[id >> kShift];
    const auto bit = static_cast<std::size_t>(id & (kBlock - 1));
    count_ += !bits.test(bit);
    bits.set(bit);
  }
  bool contains(std::int64_t id) const {
    const auto block = blocks_.find(id >> kShift);
    return block != blocks_.end() && block->second.test(static_cast<std::size_t>(id & (kBlock - 1)));
  }
  std::uint64_t size() const { return count_; }
  bool empty() const { return count_ == 0; }

  // The first ids of the blocks that hold some, in their order.
  std::vector<std::int64_t> blocks() const {
    std::vector<std::int64_t> result;
    result.reserve(blocks_.size());
    for (const auto& [number, bits] : blocks_) result.push_back(number << kShift);
    std::ranges::sort(result);
    return result;
  }

 private:
  static constexpr int kShift = 9;
  static_assert(kBlock == 1 << kShift);

  std::unordered_map<std::int64_t, std::bitset<kBlock>> blocks_;
  std::uint64_t count_ = 0;
};

}  // namespace qiro::store
