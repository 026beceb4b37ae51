/*
 * Turns moments into the text that the user's local clock shows, and such text back into the
 * moment. Both ways take the zone from the C library for the moment in question, so dates in
 * summer and in winter can carry different offsets.
 */
#include "platform/geodatabase/store/usersclock.h"

#include <cstdlib>
#include <ctime>

#include "platform/geodatabase/store/celldate.h"

namespace qiro::store {
namespace {

std::string zoneAt(std::time_t moment) {
  std::tm local{};
  localtime_r(&moment, &local);
  const long minutes = std::labs(local.tm_gmtoff) / 60;
  // Adding 100 and dropping the first digit keeps a leading zero: 5 becomes "105", then "05". An
  // offset of -12600 seconds is 210 minutes and gives "-03:30".
  const auto twoDigits = [](long number) { return std::to_string(100 + number).substr(1); };
  return (local.tm_gmtoff < 0 ? "-" : "+") + twoDigits(minutes / 60) + ":" + twoDigits(minutes % 60);
}

}  // namespace

std::string usersClockAt(std::chrono::system_clock::time_point moment) {
  constexpr std::int64_t daysTo1970 = 25'569, millisecondsADay = 86'400'000;
  const auto milliseconds = std::chrono::floor<std::chrono::milliseconds>(moment).time_since_epoch().count();
  const std::string inGreenwich = formatMoment(milliseconds + daysTo1970 * millisecondsADay);
  return inZone(inGreenwich, zoneAt(std::chrono::system_clock::to_time_t(moment)));
}

std::string whenUsersClockShows(std::string_view clock) {
  const std::string whole = laterBy(clock, 0);
  std::tm local{};
  strptime(whole.c_str(), "%Y-%m-%dT%H:%M:%S", &local);
  local.tm_isdst = -1;  // whichever it is then
  return formatMoment(parseClock(whole).value_or(0), zoneAt(std::mktime(&local)));
}

}  // namespace qiro::store
