// Whether a date in a cell (celldate.h) says more than its day.
#pragma once

#include <string_view>

namespace qiro::store {

inline bool hasTimeOfDay(std::string_view text) {
  constexpr std::string_view day = "2024-07-05T", time = "00:00:00.000";
  return text.size() > day.size() && !time.starts_with(text.substr(day.size(), time.size()));
}

}  // namespace qiro::store
