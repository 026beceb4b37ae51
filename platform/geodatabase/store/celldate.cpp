#include "platform/geodatabase/store/celldate.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>

namespace qiro::store {
namespace {

using std::chrono::sys_days;
using std::chrono::year_month_day;

constexpr sys_days dayZero = std::chrono::year{1899} / 12 / 30;
constexpr std::int64_t millisecondsADay = 86'400'000;

// Behind the comma a DATE counts forwards also before day zero: -1.25 is six o'clock of day -1.
std::int64_t millisecondsOf(DATE date) {
  const double day = std::trunc(date);
  return static_cast<std::int64_t>(day) * millisecondsADay +
         std::llround(std::fabs(date - day) * millisecondsADay);
}
std::int64_t daysOf(std::int64_t moment) {
  return moment >= 0 ? moment / millisecondsADay : -((-moment + millisecondsADay - 1) / millisecondsADay);
}
DATE dateOf(std::int64_t days, std::int64_t milliseconds) {
  const double part = static_cast<double>(milliseconds) / millisecondsADay;
  return days < 0 ? static_cast<double>(days) - part : static_cast<double>(days) + part;
}

void writeDigits(char* at, int digits, std::int64_t value) {
  for (int i = digits; i-- > 0; value /= 10) at[i] = static_cast<char>('0' + value % 10);
}

// Takes `digits` digits off the front of the text; -1 when it does not begin with them.
int takeDigits(std::string_view& text, int digits) {
  if (text.size() < static_cast<std::size_t>(digits)) return -1;
  int value = 0;
  for (int i = 0; i < digits; ++i) {
    const char c = text[static_cast<std::size_t>(i)];
    if (c < '0' || c > '9') return -1;
    value = value * 10 + (c - '0');
  }
  text.remove_prefix(static_cast<std::size_t>(digits));
  return value;
}
bool take(std::string_view& text, char c) {
  if (text.empty() || text.front() != c) return false;
  text.remove_prefix(1);
  return true;
}

// "Z", "+02:00", "+0200", "+02" or nothing: seconds before UTC. Long ago zones had seconds, too.
int takeZone(std::string_view& text) {
  const bool east = take(text, '+');
  if (!east && !take(text, '-')) return take(text, 'Z'), 0;
  const int hours = takeDigits(text, 2);
  const int minutes = take(text, ':') || !text.empty() ? takeDigits(text, 2) : 0;
  const int seconds = take(text, ':') ? takeDigits(text, 2) : 0;
  if (hours < 0 || minutes < 0 || seconds < 0) text = "?";  // no zone, and no date
  return (east ? 1 : -1) * ((hours * 60 + minutes) * 60 + seconds);
}

void dropBlanks(std::string_view& text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
}

// "7" and "07" as "07".
std::string takeTwoDigits(std::string_view& text) {
  const std::size_t digits =
      std::min<std::size_t>(std::min(text.find_first_not_of("0123456789"), text.size()), 2);
  std::string taken(2 - digits, '0');
  taken += text.substr(0, digits);
  text.remove_prefix(digits);
  return digits == 0 ? "?" : taken;
}

}  // namespace

std::string formatDate(DATE date) { return formatMoment(millisecondsOf(date)); }

std::string formatMoment(std::int64_t milliseconds, std::string_view zone) {
  const std::int64_t days = daysOf(milliseconds);
  std::int64_t rest = milliseconds - days * millisecondsADay;
  const year_month_day day{dayZero + std::chrono::days(days)};
  std::string text = "0000-00-00T00:00:00.000";
  writeDigits(&text[0], 4, static_cast<int>(day.year()));
  writeDigits(&text[5], 2, static_cast<unsigned>(day.month()));
  writeDigits(&text[8], 2, static_cast<unsigned>(day.day()));
  writeDigits(&text[20], 3, rest % 1000);
  rest /= 1000;
  writeDigits(&text[17], 2, rest % 60);
  writeDigits(&text[14], 2, rest / 60 % 60);
  writeDigits(&text[11], 2, rest / 3600);
  return text.append(zone);
}

std::optional<std::int64_t> parseMoment(std::string_view text) {
  const int year = takeDigits(text, 4);
  if (!take(text, '-')) return {};
  const int month = takeDigits(text, 2);
  if (!take(text, '-')) return {};
  const int day = takeDigits(text, 2);
  if (year < 0 || month < 0 || day < 0) return {};
  const year_month_day date = std::chrono::year{year} / month / day;
  if (!date.ok()) return {};
  const std::int64_t start = (sys_days(date) - dayZero).count() * millisecondsADay;
  if (text.empty()) return start;

  if (!take(text, 'T') && !take(text, ' ')) return {};
  const int hour = takeDigits(text, 2);
  if (!take(text, ':')) return {};
  const int minute = takeDigits(text, 2);
  const int second = take(text, ':') ? takeDigits(text, 2) : 0;
  if (hour < 0 || hour > 23 || minute < 0 || minute > 59 || second < 0 || second > 60) return {};
  int milliseconds = 0;
  if (take(text, '.')) {
    int weight = 100;
    for (int digit; (digit = takeDigits(text, 1)) >= 0; weight /= 10) milliseconds += digit * weight;
  }
  const int zone = takeZone(text);
  if (!text.empty()) return {};
  return start + ((hour * 60 + minute) * 60 + second - zone) * std::int64_t{1000} + milliseconds;
}

std::string_view zoneIn(std::string_view text) {
  const std::size_t time = text.find(':');
  const std::size_t sign = time == text.npos ? time : text.find_first_of("+-", time);
  return sign == text.npos ? std::string_view() : text.substr(sign);
}
std::string clockIn(std::string_view text) {
  return zoneIn(text).empty() ? std::string(text) : formatMoment(parseClock(text).value_or(0));
}
std::int64_t secondsOf(std::string_view zone) { return takeZone(zone); }

std::optional<std::int64_t> parseClock(std::string_view text) {
  return parseMoment(text.substr(0, text.size() - zoneIn(text).size()));
}

std::string laterBy(std::string_view text, std::int64_t milliseconds) {
  const std::string_view zone = zoneIn(text);
  return formatMoment(parseClock(text).value_or(0) + milliseconds, zone.empty() ? "Z" : zone);
}
std::string inZone(std::string_view text, std::string_view zone) {
  return formatMoment(parseMoment(text).value_or(0) + secondsOf(zone) * 1000, zone);
}

std::optional<std::int64_t> parseWrittenMoment(std::string_view text) {
  if (const auto moment = parseMoment(text)) return moment;
  dropBlanks(text);
  constexpr std::size_t year = 4, wholeDay = 8;
  const std::size_t digits = text.find_first_not_of("0123456789");
  const bool isWhole = std::min(digits, text.size()) == wholeDay;
  if (!isWhole && digits != year) return {};
  std::string strict(text.substr(0, year));
  text.remove_prefix(year);
  const char between = isWhole ? '\0' : text.front();
  if (!isWhole && between != '-' && between != '/') return {};
  for (int part = 0; part < 2; ++part) {
    if (!isWhole && !take(text, between)) return {};
    strict += "-" + takeTwoDigits(text);
  }
  if (text.empty()) return parseMoment(strict);
  if (!take(text, 'T') && !take(text, ' ')) return {};
  dropBlanks(text);
  strict += "T" + takeTwoDigits(text);
  strict += text;
  std::erase(strict, ' ');  // before a zone
  return parseMoment(strict);
}

std::optional<std::int64_t> parseWrittenClock(std::string_view text) {
  return parseWrittenMoment(text.substr(0, text.size() - zoneIn(text).size()));
}

bool tellsZone(std::string_view written) {
  dropBlanks(written);
  return written.ends_with('Z') || !zoneIn(written).empty();
}

std::optional<std::string> writtenMoment(std::string_view text) {
  const auto moment = parseWrittenMoment(text);
  if (!moment) return {};
  return formatMoment(*moment, tellsZone(text) ? kGreenwich : "Z");
}

std::optional<DATE> parseDate(std::string_view text) {
  const auto moment = parseClock(text);
  if (!moment) return {};
  const std::int64_t day = daysOf(*moment);
  return dateOf(day, *moment - day * millisecondsADay);
}

}  // namespace qiro::store
