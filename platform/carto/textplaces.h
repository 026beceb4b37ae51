// Where texts stand in a long list that grows at its end: one of them is found in a single look, however many there
// are.
//
//   TextPlaces places;
//   places.add(L"oak"), places.add(L"elm");
//   places.find(L"elm");  // 1; -1 for what is not in the list
//
// The texts lie one behind the other, and the table of their hashes is small: both are built faster than a map.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace qiro {

class TextPlaces {
 public:
  std::int32_t size() const { return static_cast<std::int32_t>(ends_.size()); }

  std::int32_t find(std::wstring_view text) const {
    return slots_.empty() ? -1 : slots_[slotOf(text, hashOf(text))].place;
  }

  // The first of equal texts is the one that is found.
  void add(std::wstring_view text) {
    if (slots_.size() < 2 * (ends_.size() + 1)) grow();
    const std::uint32_t hash = hashOf(text);
    Slot& slot = slots_[slotOf(text, hash)];
    if (slot.place < 0) slot = {hash, size()};
    texts_ += text;
    ends_.push_back(texts_.size());
  }

 private:
  struct Slot {
    std::uint32_t hash = 0;
    std::int32_t place = -1;  // none
  };

  static std::uint32_t hashOf(std::wstring_view text) {
    return static_cast<std::uint32_t>(std::hash<std::wstring_view>()(text));
  }
  std::wstring_view textAt(std::int32_t place) const {
    const auto at = static_cast<std::size_t>(place);
    const std::size_t start = at == 0 ? 0 : ends_[at - 1];
    return std::wstring_view(texts_).substr(start, ends_[at] - start);
  }
  // That of the text, or the free one where it belongs.
  std::size_t slotOf(std::wstring_view text, std::uint32_t hash) const {
    std::size_t at = hash & (slots_.size() - 1);
    while (slots_[at].place >= 0 && (slots_[at].hash != hash || textAt(slots_[at].place) != text))
      at = (at + 1) & (slots_.size() - 1);
    return at;
  }
  void grow() {
    std::vector<Slot> larger(slots_.empty() ? 16 : 2 * slots_.size());
    for (const Slot& slot : slots_) {
      if (slot.place < 0) continue;
      std::size_t at = slot.hash & (larger.size() - 1);
      while (larger[at].place >= 0) at = (at + 1) & (larger.size() - 1);
      larger[at] = slot;
    }
    slots_ = std::move(larger);
  }

  std::wstring texts_;
  std::vector<std::size_t> ends_;
  std::vector<Slot> slots_;  // so many that half of them are free, a power of two
};

}  // namespace qiro
