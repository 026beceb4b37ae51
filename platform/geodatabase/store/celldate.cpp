/*
 * Turns dates into the text of cells and back, by way of a count of milliseconds from 30 December
 * 1899. Texts are read through `dateIn`, with one filter for cells and another for conditions, and
 * formatMoment writes them in one fixed layout. Functions that shift a text parse it, add to the
 * count and format it again; a text that is no date counts as 0 there.
 */
#include "platform/geodatabase/store/celldate.h"

#include <algorithm>
#include <chrono>

namespace qiro::store {
namespace {

using std::chrono::sys_days;
using std::chrono::year_month_day;

constexpr sys_days dayZero = std::chrono::year{1899} / 12 / 30;
constexpr std::int64_t millisecondsADay = 86'400'000;

std::int64_t daysOf(std::int64_t moment) {
  // Rounds down before day zero too: -1 gives day -1, which leaves formatMoment a rest of
  // 86,399,999 ms, or 1899-12-29T23:59:59.999. Plain division would give day 0 and a negative
  // rest.
  return moment >= 0 ? moment / millisecondsADay : -((-moment + millisecondsADay - 1) / millisecondsADay);
}

constexpr std::int64_t startOf(int year) {
  return (sys_days(std::chrono::year{year} / 1 / 1) - dayZero).count() * millisecondsADay;
}

void writeDigits(char* at, int digits, std::int64_t value) {
  for (int i = digits; i-- > 0; value /= 10) at[i] = static_cast<char>('0' + value % 10);
}

// As a cell has it: other texts are no dates there.
std::optional<WrittenDate> plainDateIn(std::string_view text) {
  const auto date = dateIn(text);
  return date && date->isPlain ? date : std::nullopt;
}

}  // namespace

std::string formatDate(DATE date) { return formatMoment(clockAt(date)); }

bool fitsInCells(std::int64_t clock) { return clock >= startOf(0) && clock < startOf(10'000); }

std::string formatMoment(std::int64_t milliseconds, std::string_view zone) {
  const std::int64_t days = daysOf(milliseconds);
  std::int64_t rest = milliseconds - days * millisecondsADay;
  const year_month_day day{dayZero + std::chrono::days(days)};
  // Each number has its fixed place, so the count must be one that fitsInCells accepts: a year of
  // five digits would lose its first.
  std::string text = "0000-00-00T00:00:00.000";
  writeDigits(&text[0], 4, static_cast<int>(day.year()));
  writeDigits(&text[5], 2, static_cast<unsigned>(day.month()));
  writeDigits(&text[8], 2, static_cast<unsigned>(day.day()));
  writeDigits(&text[20], 3, rest % 1000);
  // A rest of 37,230,005 ms has given its 005 already; the 37,230 seconds left make 30, 20 and 10,
  // for 10:20:30.
  rest /= 1000;
  writeDigits(&text[17], 2, rest % 60);
  writeDigits(&text[14], 2, rest / 60 % 60);
  writeDigits(&text[11], 2, rest / 3600);
  return text.append(zone);
}

std::optional<std::int64_t> parseMoment(std::string_view text) {
  const auto date = plainDateIn(text);
  return date ? std::optional(date->inGreenwich()) : std::nullopt;
}
std::optional<std::int64_t> parseClock(std::string_view text) {
  const auto date = plainDateIn(text);
  return date ? std::optional(date->clock) : std::nullopt;
}
std::optional<DATE> parseDate(std::string_view text) {
  const auto date = plainDateIn(text);
  return date ? std::optional(dateAt(date->clock)) : std::nullopt;
}

std::string clockIn(std::string_view text) {
  // The hour stays and only the zone goes: 10:20:30.000+02:00 becomes 10:20:30.000Z.
  return zoneIn(text).empty() ? std::string(text) : formatMoment(parseClock(text).value_or(0));
}
bool hasTimeOfDay(std::string_view text) {
  // Of `day` only the length counts. A midnight that is cut short matches as well: T00:00 has no
  // time of day, T00:00:01 has one.
  constexpr std::string_view day = "2024-07-05T", midnight = "00:00:00.000";
  return text.size() > day.size() && !midnight.starts_with(text.substr(day.size(), midnight.size()));
}
std::string laterBy(std::string_view text, std::int64_t milliseconds) {
  const std::string_view zone = zoneIn(text);
  const std::int64_t clock = parseClock(text).value_or(0) + milliseconds;
  // The last moment allowed is 9999-12-31T23:59:59.999, as a later one would not fit the layout.
  return formatMoment(std::clamp(clock, startOf(1), startOf(10'000) - 1), zone.empty() ? "Z" : zone);
}
std::string inZone(std::string_view text, std::string_view zone) {
  return formatMoment(parseMoment(text).value_or(0) + secondsOf(zone) * std::int64_t{1000}, zone);
}

std::optional<WrittenDate> dateInCondition(std::string_view text) {
  const auto date = dateIn(text);
  return date && date->isYearFirst ? date : std::nullopt;
}
std::optional<std::string> writtenMoment(std::string_view text) {
  const auto date = dateInCondition(text);
  // The range is tested in Greenwich, since that is what gets written: 9999-12-31T23:30-02:00
  // falls in the year 10000 there and gives nothing.
  if (!date || !fitsInCells(date->inGreenwich())) return {};
  return formatMoment(date->inGreenwich(), date->zone ? kGreenwich : "Z");
}

}  // namespace qiro::store
