// Days since 30 December 1899 and the calendar. Before that day the fraction still counts
// forward within its day: -1.25 is 29 December, six o'clock.
#include <chrono>
#include <cmath>

#include "platform/com/variant.h"

namespace qiro {
namespace {

using std::chrono::sys_days;

// Day 0 of a DATE; both directions count from it.
constexpr sys_days kFirstDay = std::chrono::year{1899} / 12 / 30;
constexpr double kMillisecondsADay = 86400000.0;
constexpr double kEarliest = -657434.0;  // 1 January 100
constexpr double kLatest = 2958466.0;    // the day after 31 December 9999

}  // namespace

bool VariantTimeToSystemTime(DATE date, SYSTEMTIME* time) {
  // -657434.75 is still 1 January 100, at 18:00, hence the extra day below the earliest. NaN fails
  // the comparison and is refused.
  if (!time || !(date > kEarliest - 1 && date < kLatest)) return false;
  double day = std::trunc(date);
  // The sign of the fraction does not matter: 2.75 is 1 January 1900, 18:00, and -2.75 is 28
  // December 1899 at the same hour.
  double milliseconds = std::round(std::fabs(date - day) * kMillisecondsADay);
  // Rounding can fill the day, as for 0.9999999999; the time is then midnight of the next one.
  if (milliseconds >= kMillisecondsADay) {
    milliseconds = 0;
    day += 1;
  }
  const sys_days on = kFirstDay + std::chrono::days(static_cast<int>(day));
  const std::chrono::year_month_day calendar(on);
  const auto ms = static_cast<std::uint32_t>(milliseconds);
  time->wYear = static_cast<std::uint16_t>(static_cast<int>(calendar.year()));
  time->wMonth = static_cast<std::uint16_t>(static_cast<unsigned>(calendar.month()));
  time->wDay = static_cast<std::uint16_t>(static_cast<unsigned>(calendar.day()));
  // Sunday is 0.
  time->wDayOfWeek = static_cast<std::uint16_t>(std::chrono::weekday(on).c_encoding());
  time->wHour = static_cast<std::uint16_t>(ms / 3600000);
  time->wMinute = static_cast<std::uint16_t>(ms / 60000 % 60);
  time->wSecond = static_cast<std::uint16_t>(ms / 1000 % 60);
  time->wMilliseconds = static_cast<std::uint16_t>(ms % 1000);
  return true;
}

bool SystemTimeToVariantTime(const SYSTEMTIME* time, DATE* date) {
  // Checked ahead of the chrono types, whose month and day need not keep a value above 255.
  if (!time || !date || time->wMonth > 12 || time->wDay > 31) return false;
  const std::chrono::year_month_day calendar{std::chrono::year{time->wYear}, std::chrono::month{time->wMonth},
                                             std::chrono::day{time->wDay}};
  // ok() refuses days such as 30 February; wDayOfWeek is not consulted.
  if (!calendar.ok() || time->wYear < 100 || time->wYear > 9999 || time->wHour > 23 || time->wMinute > 59 ||
      time->wSecond > 59) {
    return false;
  }
  const auto day = static_cast<double>((sys_days(calendar) - kFirstDay).count());
  // 18:00 gives 0.75. Before day zero it is subtracted, so day -2 becomes -2.75 and reads back as
  // the same hour.
  const double fraction =
      (((time->wHour * 60.0 + time->wMinute) * 60.0 + time->wSecond) * 1000.0 + time->wMilliseconds) /
      kMillisecondsADay;
  *date = day < 0 ? day - fraction : day + fraction;
  return true;
}

}  // namespace qiro
