/*
 * Reads dates written in several styles, and converts between a DATE and a clock in milliseconds
 * since 30 December 1899. The reader goes from left to right and cuts what it has understood off
 * the front: a day, a time or both, then AM, PM or a zone. Nothing may be left over at the end. On
 * the way it notes whether the year came first, which decides if a numeric zone is accepted, and
 * whether the writing was plain.
 */
#include "platform/com/writtendate.h"

#include <chrono>
#include <cmath>
#include <string>

#include "platform/base/characters.h"

namespace qiro {
namespace {

using std::chrono::sys_days;

constexpr sys_days dayZero = std::chrono::year{1899} / 12 / 30;
constexpr std::int64_t millisecondsADay = 86'400'000;

bool isDigit(char c) { return c >= '0' && c <= '9'; }
bool isBlank(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool take(std::string_view& text, char c) {
  if (text.empty() || text.front() != c) return false;
  text.remove_prefix(1);
  return true;
}

// Two digits; -1 where others stand.
int takePair(std::string_view& text) {
  if (text.size() < 2 || !isDigit(text[0]) || !isDigit(text[1])) return -1;
  const int number = (text[0] - '0') * 10 + (text[1] - '0');
  text.remove_prefix(2);
  return number;
}

// "+02:00", "+0200" or "+02" as seconds before Greenwich. Long ago zones had seconds, too. Nobody's clock is sixteen
// hours off: "8:00-17:00" is no time of a zone.
std::optional<std::int32_t> takeZone(std::string_view& text) {
  // The sign is kept apart from the hours, so "-00:30" gives -1800.
  const bool isEast = take(text, '+');
  if (!isEast && !take(text, '-')) return {};
  const int hours = takePair(text);
  // "+02" has no minutes and counts 0; a colon without two digits behind it gives -1 and is
  // refused below.
  const int minutes = take(text, ':') || (!text.empty() && isDigit(text.front())) ? takePair(text) : 0;
  const int seconds = take(text, ':') ? takePair(text) : 0;
  if (hours < 0 || hours > 15 || minutes < 0 || minutes > 59 || seconds < 0 || seconds > 59) return {};
  return (isEast ? 1 : -1) * ((hours * 60 + minutes) * 60 + seconds);
}

// Reads one text once, as the rest and the result change on the way. It holds a view, so the text
// must outlive it.
class DateReader {
 public:
  explicit DateReader(std::string_view text) : rest_(text) {}

  std::optional<WrittenDate> read() {
    skipBlanks();
    const std::string_view whole = rest_;
    // A text that does not begin with a day starts over as a time alone, and what the attempt
    // noted is thrown away.
    if (!takeDay()) {
      rest_ = whole;
      date_ = {};
      date_.isPlain = false;
      if (!takeTime()) return {};
    } else if (!rest_.empty()) {
      // One T or one space leaves the plain mark alone; other or further blanks go through
      // skipBlanks, which clears it.
      if (!take(rest_, 'T') && !take(rest_, ' ') && !skipBlanks()) return {};
      skipBlanks();
      if (rest_.empty())
        date_.isPlain = false;
      else if (!takeTime())
        return {};
    }
    skipBlanks();
    return rest_.empty() ? std::optional(date_) : std::nullopt;
  }

 private:
  bool skipBlanks() {
    if (rest_.empty() || !isBlank(rest_.front())) return false;
    while (!rest_.empty() && isBlank(rest_.front())) rest_.remove_prefix(1);
    date_.isPlain = false;
    return true;
  }
  // So many digits at most; -1 for none.
  int takeNumber(std::size_t most) {
    skipBlanks();
    std::size_t digits = 0;
    int number = 0;
    for (; digits < most && digits < rest_.size() && isDigit(rest_[digits]); ++digits)
      number = number * 10 + (rest_[digits] - '0');
    rest_.remove_prefix(digits);
    // "7/5/2024" is accepted but is not plain.
    if (digits != most) date_.isPlain = false;
    return digits == 0 ? -1 : number;
  }

  bool takeDay() {
    constexpr std::size_t yearLength = 4, dayLength = 8;  // of "2024" and "20240705"
    // Counts ahead without consuming: the length of the first run of digits tells whether the year
    // leads.
    std::size_t digits = 0;
    while (digits < rest_.size() && isDigit(rest_[digits])) ++digits;
    date_.isYearFirst = digits == yearLength || digits == dayLength;
    const int first = takeNumber(yearLength);
    if (digits == dayLength) {
      date_.isPlain = false;
      // Taken in a statement of its own, because the order in which arguments are evaluated is not
      // fixed and both numbers are cut from the same rest.
      const int month = takeNumber(2);
      return setDay(first, month, takeNumber(2));
    }
    const char between = rest_.empty() ? '\0' : rest_.front();
    if (between != '-' && between != '/' && between != '.') return false;
    take(rest_, between);
    const int second = takeNumber(2);
    if (!take(rest_, between)) return false;
    if (between != '-') date_.isPlain = false;
    if (date_.isYearFirst) return setDay(first, second, takeNumber(2));
    // Too large for a day or a month, so it is a year: "99-12-31" is 31 December 1999.
    if (first > 31) return setDay(wholeYear(first), second, takeNumber(2));
    const int year = wholeYear(takeNumber(yearLength));
    // "05.07.2024" has the day first, "07/05/2024" and "07-05-2024" the month; all are 5 July.
    return between == '.' ? setDay(year, second, first) : setDay(year, first, second);
  }
  // 24 becomes 2024 and 85 becomes 1985; -1 passes through for setDay to refuse.
  static int wholeYear(int year) { return year < 0 || year > 99 ? year : year + (year < 30 ? 2000 : 1900); }
  bool setDay(int year, int month, int day) {
    if (year < 0 || month < 0 || day < 0) return false;
    const std::chrono::year_month_day date = std::chrono::year{year} / month / day;
    // Midnight of the day. takeTime adds to the clock later, while `day` stays.
    if (date.ok()) date_.clock = date_.day = (sys_days(date) - dayZero).count() * millisecondsADay;
    return date.ok();
  }

  bool takeTime() {
    int hour = takeNumber(2);
    if (!takeColon()) return false;
    const int minute = takeNumber(2);
    const int second = takeColon() ? takeNumber(2) : 0;
    int milliseconds = 0;
    // The weight is 0 after three digits, so further ones are consumed but add nothing: ".1239" is
    // 123.
    if (take(rest_, '.'))
      for (int weight = 100; !rest_.empty() && isDigit(rest_.front()); weight /= 10, rest_.remove_prefix(1))
        milliseconds += (rest_.front() - '0') * weight;
    // After AM or PM no zone is read; one that follows is left over, and the text is refused.
    if (!takeHalf(hour) && !takeZoneOfDate()) return false;
    // A second of 60 is allowed and runs into the next minute. The -1 of a missing number is
    // caught here.
    if (hour < 0 || hour > 23 || minute < 0 || minute > 59 || second < 0 || second > 60) return false;
    date_.clock += ((hour * 60 + minute) * 60 + second) * std::int64_t{1000} + milliseconds;
    return true;
  }
  bool takeColon() {
    skipBlanks();
    return take(rest_, ':');
  }
  // AM or PM.
  bool takeHalf(int& hour) {
    skipBlanks();
    const auto letter = [&](std::size_t at) { return at < rest_.size() ? rest_[at] | 0x20 : 0; };
    const bool isAfternoon = letter(0) == 'p';
    if ((letter(0) != 'a' && !isAfternoon) || letter(1) != 'm') return false;
    rest_.remove_prefix(2);
    date_.isPlain = false;
    // 12 AM is 0, 12 PM is 12 and 5 PM is 17; 13 PM becomes -1 for takeTime to refuse.
    hour = hour < 1 || hour > 12 ? -1 : hour % 12 + (isAfternoon ? 12 : 0);
    return true;
  }
  // Those who write hours from Greenwich write the year first.
  bool takeZoneOfDate() {
    if (take(rest_, 'Z')) return date_.zone = 0, true;
    // Without a zone the field is not set, unlike the 0 of Z.
    if (rest_.empty()) return true;
    if (date_.isYearFirst) date_.zone = takeZone(rest_);
    return date_.zone.has_value();
  }

  std::string_view rest_;
  WrittenDate date_;
};

}  // namespace

std::optional<WrittenDate> dateIn(std::string_view text) { return DateReader(text).read(); }

std::optional<WrittenDate> dateIn(std::wstring_view text) {
  std::string letters;
  // Characters outside ASCII become '?', which no step of the reader takes, so the text is
  // refused.
  for (const wchar_t c : text) letters += isSpace(c) ? ' ' : c > 0 && c < 0x80 ? static_cast<char>(c) : '?';
  return dateIn(std::string_view(letters));
}

std::string_view zoneIn(std::string_view text) {
  // Searches from the first colon on, so that the hyphens of "2024-07-05" are not taken for a
  // sign.
  const std::size_t time = text.find(':');
  const std::size_t sign = time == text.npos ? time : text.find_first_of("+-", time);
  return sign == text.npos ? std::string_view() : text.substr(sign);
}

// An empty or unreadable zone gives 0 as well.
std::int32_t secondsOf(std::string_view zone) { return takeZone(zone).value_or(0); }

DATE dateAt(std::int64_t clock) {
  // Division rounds towards zero, so a negative remainder steps one day back: -64800000 is day -1
  // with 0.25 left, which makes -1.25.
  const std::int64_t day = clock / millisecondsADay - (clock % millisecondsADay < 0 ? 1 : 0);
  const double part = static_cast<double>(clock - day * millisecondsADay) / millisecondsADay;
  return day < 0 ? static_cast<double>(day) - part : static_cast<double>(day) + part;
}

std::int64_t clockAt(DATE date) {
  const double day = std::trunc(date);
  // The reverse of dateAt: -1.25 gives -86400000 + 21600000 = -64800000.
  return static_cast<std::int64_t>(day) * millisecondsADay +
         std::llround(std::fabs(date - day) * millisecondsADay);
}

}  // namespace qiro
