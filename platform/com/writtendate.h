// The date that a text is: one answer for cells, cursors, conditions, parameters and files.
//   2024-07-05  2024/7/5  20240705  2024-07-05T08:30:15.5+02:00    the year first
//   3/5/2013 1:30 PM                                               5 March: the day comes first with dots alone
//   13.07.2024 8:30                                                13 July
//   8:30                                                           a time, on day zero
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "platform/com/variant.h"

namespace qiro {

// Clocks are milliseconds since day zero, 30 December 1899. They can be compared: before that day the numbers of a
// DATE run backwards within each day.
struct WrittenDate {
  std::int64_t clock = 0;  // what it shows, whatever its zone
  std::int64_t day = 0;    // its beginning; behind 23:59:60 the clock shows the next one
  std::optional<std::int32_t>
      zone;                  // how many seconds that clock is before Greenwich's; none where it is not said
  bool isYearFirst = false;  // with four digits: nobody can take it for another day
  bool isPlain = true;       // as cells have dates, with every digit and no more than one blank

  std::int64_t inGreenwich() const { return clock - zone.value_or(0) * std::int64_t{1000}; }
};
std::optional<WrittenDate> dateIn(std::string_view text);
std::optional<WrittenDate> dateIn(std::wstring_view text);

// "+02:00" behind a date and a time; empty where there is none, also for a Z.
std::string_view zoneIn(std::string_view text);
// How many seconds a clock with this zone is before Greenwich's.
std::int32_t secondsOf(std::string_view zone);

DATE dateAt(std::int64_t clock);
std::int64_t clockAt(DATE date);

}  // namespace qiro
