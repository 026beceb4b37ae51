// Numbers of 32 bits for the rows of a layer, by which a search remembers them: their ids, where these have room.
//
//   const std::int32_t number = numbers.of(keyOf(row));
//   … numbers.keyOf(number);
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

namespace qiro {

class RowNumbers {
 public:
  std::int32_t of(std::int64_t key) {
    if (key >= 0 && key < kFirstOwn) return static_cast<std::int32_t>(key);
    const auto [place, isNew] =
        numbers_.try_emplace(key, kFirstOwn + static_cast<std::int32_t>(keys_.size()));
    if (isNew) keys_.push_back(key);
    return place->second;
  }
  std::int64_t keyOf(std::int32_t number) const {
    return number < kFirstOwn ? number : keys_[static_cast<std::size_t>(number - kFirstOwn)];
  }

 private:
  static constexpr std::int32_t kFirstOwn = 1 << 30;
  std::unordered_map<std::int64_t, std::int32_t> numbers_;
  std::vector<std::int64_t> keys_;  // from the first number of ours on
};

}  // namespace qiro
