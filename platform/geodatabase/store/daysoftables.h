// Dates as people write them in text tables, otherwise than 2026-01-17:
//   17.01.2026   17. 1. 2026   17/01/2026   1/17/26   2026/01/17   2026.01.17.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace qiro::store {

struct DayForm {
  enum class Zeros : std::uint8_t { open, written, none };  // 17.11.2026, 17.01.2026, 17.1.2026

  char between;
  bool isYearFirst, isYearShort, hasBlanks;
  Zeros zeros;

  bool isOther(const DayForm& than) const;
  // Whether the later day comes behind the earlier one, letter by letter.
  bool hasOrder() const { return isYearFirst && !hasBlanks && zeros != Zeros::none; }
};

// Nothing for 2026-01-17, and for what is no date. A time may follow.
std::optional<DayForm> dayFormOf(std::string_view text);

}  // namespace qiro::store
