#include "platform/geodatabase/files/texttablenumber.h"

#include <algorithm>
#include <utility>

#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

using enum WrittenNumber::Trait;

constexpr std::size_t kGroup = 3;

bool isDigit(char c) { return c >= '0' && c <= '9'; }
std::size_t digitsIn(std::string_view beginning) {
  return static_cast<std::size_t>(std::ranges::find_if_not(beginning, isDigit) - beginning.begin());
}

// What programs write for numbers that are none.
bool isNanOrInf(std::string_view text) {
  const char first = static_cast<char>(text[0] | 0x20);
  return (first == 'n' || first == 'i') && text.back() != ' ' && numberIn(text);
}

// Digits alone, with a minus or without.
unsigned sizeOf(std::string_view digits) {
  constexpr std::size_t always = 9;  // so many digits have room in 32 bits
  if (digits.size() <= always) return 0;
  const auto whole = numberIn<std::int64_t>(digits);
  const auto real = whole ? static_cast<double>(*whole) : numberIn(digits);
  if (!real) return kText;
  const unsigned size = !whole ? kReal : std::in_range<std::int32_t>(*whole) ? kNone : kLarge;
  return size | (keepsDigits(digits, *real) ? kNone : kManyDigits);
}

// What stands between thousands where the text begins with it.
std::string_view markBefore(std::string_view text, char other) {
  if (text[0] == other || text[0] == ' ' || text[0] == '\'') return text.substr(0, 1);
  if (!(text[0] & 0x80)) return {};
  // Blanks at which no line ends, narrow or not, and the apostrophe of printers.
  for (const std::string_view mark : {"\xC2\xA0", "\xE2\x80\x89", "\xE2\x80\xAF", "\xE2\x80\x99"})
    if (text.starts_with(mark)) return text.substr(0, mark.size());
  return {};
}

// Of the thousands that the text begins with, each behind the mark.
std::size_t lengthOfGroups(std::string_view text, std::string_view mark) {
  std::size_t length = 0;
  while (text.substr(length).starts_with(mark) && digitsIn(text.substr(length + mark.size())) == kGroup)
    length += mark.size() + kGroup;
  return length;
}

bool isExponent(std::string_view text) {
  if ((text[0] | 0x20) != 'e') return false;
  text.remove_prefix(1);
  if (text.starts_with('+') || text.starts_with('-')) text.remove_prefix(1);
  return !text.empty() && digitsIn(text) == text.size();
}

}  // namespace

WrittenNumber numberBy(DecimalSign decimal, std::string_view text) {
  const char sign = decimal == DecimalSign::comma ? ',' : '.',
             other = decimal == DecimalSign::comma ? '.' : ',';
  std::string_view rest = text.substr(text.starts_with('-') ? 1 : 0);
  if (rest.empty()) return {};
  const std::size_t before = digitsIn(rest);
  const bool beginsWithZero = rest[0] == '0';
  if (before == 0 && rest[0] != sign) return {isNanOrInf(rest) ? kReal : kText};
  if (before > 1 && beginsWithZero) return {};
  if (before == rest.size()) return {kWhole | sizeOf(text)};
  rest.remove_prefix(before);

  WrittenNumber number{0};
  if (const std::string_view mark = markBefore(rest, other); !mark.empty()) {
    const std::size_t length = lengthOfGroups(rest, mark);
    if (length == 0 || before > kGroup || beginsWithZero) return {};
    number.traits = (mark[0] == other ? kGrouped : kMarked) | (before < kGroup ? kAmount : kNone);
    rest.remove_prefix(length);
    if (rest.empty()) return {number.traits | sizeOf(withPoint(text, decimal))};
  }
  if (rest[0] == sign) {
    rest.remove_prefix(1);
    number.decimals = digitsIn(rest);
    // Programs write "5." for 5; what people write ends otherwise.
    const bool isOfProgram = decimal == DecimalSign::point && before > 0 && number.traits == 0;
    if (number.decimals == 0 && !isOfProgram) return {};
    number.traits |= kFraction | (number.traits == 0 ? kNone : kAmount);
    rest.remove_prefix(number.decimals);
  }
  number.traits |= kReal;
  if (!rest.empty()) {
    if (!isExponent(rest) || number.is(kGrouped | kMarked) || (beginsWithZero && !number.is(kFraction)))
      return {};
    number.traits |= number.is(kFraction) ? kPower : kWhole | (isDigit(rest[1]) ? kRoom : kPower);
  }
  constexpr std::size_t always = 300;  // a double has room for so many digits
  const bool hasRoom = (rest.empty() && text.size() < always) || numberIn(withPoint(text, decimal));
  return hasRoom ? number : WrittenNumber();
}

std::string withPoint(std::string_view number, DecimalSign decimal) {
  const char sign = decimal == DecimalSign::comma ? ',' : '.';
  std::string result;
  for (const char c : number) {
    const bool isMark = c == ',' || c == '.' || c == ' ' || c == '\'' || (c & 0x80);
    if (!isMark) result += c;
    if (c == sign) result += '.';
  }
  return result;
}

}  // namespace qiro::store
