/*
 * Finds out whether a text is a day as people write it, perhaps with a time behind, and in which
 * form. dayFormOf() takes three groups of digits off the front of the text, decides which is the
 * year, and turns down forms that sort as text or may be chapter numbers. isOther() then tells
 * whether two such forms contradict each other.
 */
#include "platform/geodatabase/store/daysoftables.h"

#include <algorithm>
#include <array>

namespace qiro::store {
namespace {

constexpr std::size_t kYear = 4, kDay = 2;  // as many digits have a whole year, and a day at most

bool isDigit(char c) { return c >= '0' && c <= '9'; }

// The digits that the text begins with, which it loses.
std::string_view takeDigits(std::string_view& text) {
  const auto end = std::ranges::find_if_not(text, isDigit);
  const std::string_view digits(text.begin(), end);
  text.remove_prefix(digits.size());
  return digits;
}

// A day or a month: 0 for neither.
int dayIn(std::string_view digits) {
  constexpr int most = 31;
  if (digits.empty() || digits.size() > kDay) return 0;
  const int number = digits.size() == 1 ? digits[0] - '0' : 10 * (digits[0] - '0') + digits[1] - '0';
  return number <= most ? number : 0;
}

// Both need a digit, which dayIn() has made sure of. One leading zero settles it, then one single
// digit; 17.11. shows neither and stays open.
DayForm::Zeros zerosIn(std::string_view day, std::string_view month) {
  if (day[0] == '0' || month[0] == '0') return DayForm::Zeros::written;
  return day.size() < kDay || month.size() < kDay ? DayForm::Zeros::none : DayForm::Zeros::open;
}

}  // namespace

bool DayForm::isOther(const DayForm& than) const {
  // Open fits both others: 17.11.2026 agrees with 17.01.2026 and with 17.1.2026, though these two
  // differ.
  const bool areZerosOpen = zeros == Zeros::open || than.zeros == Zeros::open;
  return between != than.between || isYearFirst != than.isYearFirst || isYearShort != than.isYearShort ||
         hasBlanks != than.hasBlanks || (!areZerosOpen && zeros != than.zeros);
}

std::optional<DayForm> dayFormOf(std::string_view text) {
  constexpr int months = 12;
  constexpr std::string_view signs = "./-";
  // This shortens the text, so the next line sees the sign behind the first digits.
  std::array<std::string_view, 3> parts{takeDigits(text)};
  const char between = text.empty() ? '\0' : text[0];
  if (parts[0].empty() || signs.find(between) == signs.npos) return {};
  bool hasBlanks = false;
  for (std::size_t i = 1; i < parts.size(); ++i) {
    if (!text.starts_with(between)) return {};
    text.remove_prefix(1);
    if (text.starts_with(' ')) hasBlanks = true, text.remove_prefix(1);
    parts[i] = takeDigits(text);
  }

  const bool isYearFirst = parts[0].size() == kYear;
  const auto [first, month, last] = parts;
  const std::string_view year = isYearFirst ? first : last, day = isYearFirst ? last : first;
  const bool isYearShort = year.size() == kDay;
  if (!isYearShort && year.size() != kYear) return {};
  // Which of them is the month differs between countries.
  const int one = dayIn(day), other = dayIn(month);
  // Both must be within 1 to 31 and one within 1 to 12: 17/1 and 1/17 pass, 17/13 does not.
  if (one == 0 || other == 0 || std::min(one, other) > months) return {};
  const DayForm form{.between = between,
                     .isYearFirst = isYearFirst,
                     .isYearShort = isYearShort,
                     .hasBlanks = hasBlanks,
                     .zeros = zerosIn(day, month)};
  const bool isOrdered = between == '-' && form.hasOrder();                                    // 2026-01-17
  const bool isChapter = isYearShort && between != '/' && form.zeros == DayForm::Zeros::none;  // 1.2.10
  if (isOrdered || isChapter) return {};

  if (isYearFirst && text.starts_with('.')) text.remove_prefix(1);
  // A digit has to follow, so words behind a day make the text no date.
  const bool isTime = text.size() > 1 && (text[0] == ' ' || text[0] == 'T') && isDigit(text[1]);
  return text.empty() || isTime ? std::optional(form) : std::nullopt;
}

}  // namespace qiro::store
