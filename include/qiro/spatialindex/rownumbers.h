// Numbers of 32 bits for the rows of a layer, by which a search remembers them. Only RowNumbers tells whose they are: a
// number may look like the id of another row, so it has a type of its own.
//
//   const RowNumber number = numbers.of(keyOf(row));
//   … numbers.keyOf(number);
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

namespace qiro {

enum class RowNumber : std::int32_t {};

class RowNumbers {
 public:
  // Ids that have room stand for themselves: most layers need no list.
  RowNumber of(std::int64_t key) {
    if (key >= 0 && key < kFirstOwn) return RowNumber(static_cast<std::int32_t>(key));
    const auto [place, isNew] =
        numbers_.try_emplace(key, RowNumber(kFirstOwn + static_cast<std::int32_t>(keys_.size())));
    if (isNew) keys_.push_back(key);
    return place->second;
  }
  std::int64_t keyOf(RowNumber number) const {
    const auto place = static_cast<std::int32_t>(number);
    return place < kFirstOwn ? place : keys_[static_cast<std::size_t>(place - kFirstOwn)];
  }

 private:
  static constexpr std::int32_t kFirstOwn = 1 << 30;
  std::unordered_map<std::int64_t, RowNumber> numbers_;
  std::vector<std::int64_t> keys_;  // from the first number of ours on
};

}  // namespace qiro
