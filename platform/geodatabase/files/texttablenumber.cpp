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

// Takes from the beginning of a text what a number has there, part by part.
class NumberText {
 public:
  NumberText(DecimalSign decimal, std::string_view text)
      : decimal_(decimal),
        sign_(decimal == DecimalSign::comma ? ',' : '.'),
        text_(text),
        rest_(text.substr(text.starts_with('-') ? 1 : 0)),
        whole_(rest_.substr(0, digitsIn(rest_))),
        beginsWithZero_(rest_.starts_with('0')) {}

  WrittenNumber number() {
    if (rest_.empty() || (beginsWithZero_ && whole_.size() > 1)) return {};
    if (whole_.size() == rest_.size()) return {kWhole | sizeOf(text_)};
    if (whole_.empty() && rest_[0] != sign_) return {isNanOrInf(rest_) ? kReal : kText};
    rest_.remove_prefix(whole_.size());
    if (!takeThousands()) return {};
    if (rest_.empty()) return {number_.traits | sizeOf(withPoint(text_, decimal_))};
    if (!takeDecimals() || !takePower() || !hasRoom()) return {};
    number_.traits |= kReal;
    return number_;
  }

 private:
  // Each step is false where it finds what no number has.
  bool takeThousands() {
    const char other = decimal_ == DecimalSign::comma ? '.' : ',';
    const std::string_view mark = markBefore(rest_, other);
    if (mark.empty()) return true;
    const std::size_t length = lengthOfGroups(rest_, mark);
    if (length == 0 || whole_.size() > kGroup || beginsWithZero_) return false;
    number_.traits = (mark[0] == other ? kGrouped : kMarked) | (whole_.size() < kGroup ? kAmount : kNone);
    rest_.remove_prefix(length);
    return true;
  }
  bool takeDecimals() {
    if (rest_[0] != sign_) return true;
    rest_.remove_prefix(1);
    number_.decimals = digitsIn(rest_);
    const bool isInGroups = number_.traits != kNone;
    // Programs write "5." for 5; what people write ends otherwise.
    const bool isOfProgram = decimal_ == DecimalSign::point && !whole_.empty() && !isInGroups;
    if (number_.decimals == 0 && !isOfProgram) return false;
    number_.traits |= kFraction | (isInGroups ? kAmount : kNone);
    rest_.remove_prefix(number_.decimals);
    return true;
  }
  bool takePower() {
    if (rest_.empty()) return true;
    const bool hasDecimals = number_.is(kFraction);
    if (!isExponent(rest_) || number_.is(kGrouped | kMarked) || (beginsWithZero_ && !hasDecimals))
      return false;
    number_.traits |= hasDecimals ? kPower : kWhole | (isDigit(rest_[1]) ? kRoom : kPower);
    return true;
  }
  // A double has.
  bool hasRoom() const {
    constexpr std::size_t always = 300;  // for so many digits
    const bool isPlain = !number_.is(kPower | kRoom) && text_.size() < always;
    return isPlain || numberIn(withPoint(text_, decimal_));
  }

  const DecimalSign decimal_;
  const char sign_;
  const std::string_view text_;
  std::string_view rest_;
  const std::string_view whole_;  // the digits at its beginning
  const bool beginsWithZero_;
  WrittenNumber number_{kNone};
};

}  // namespace

WrittenNumber numberBy(DecimalSign decimal, std::string_view text) {
  return NumberText(decimal, text).number();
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
