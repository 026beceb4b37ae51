// Dates as people write them in tables, otherwise than 2026-01-17: their letters have no order of days.
//   17.01.2026  17. 1. 2026  17/01/2026  1/17/26  2026/01/17  2026.01.17.
#pragma once

#include <optional>
#include <string_view>

namespace qiro::store {

struct DayForm {
  char between;
  bool isYearFirst, isYearShort, hasBlanks;
  // 17.01.2026 or 17.1.2026; 17.11.2026 is both.
  enum class Zeros : char { open, written, none } zeros;

  bool isOther(const DayForm& than) const;
};

// Nothing for 2026-01-17, and for what is no date. A time may follow.
std::optional<DayForm> dayFormOf(std::string_view text);

}  // namespace qiro::store
