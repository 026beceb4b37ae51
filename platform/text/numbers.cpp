/*
 * Rounds and compares doubles by way of their decimal text: std::to_chars prints the number in
 * scientific form, and that text is then read back or compared digit by digit.
 */
#include "platform/text/numbers.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cwchar>

#include "platform/com/varianttext.h"

namespace qiro {
namespace {

// Those that tell numbers apart, wherever the point stands.
std::string significant(std::string_view text) {
  // Sign, point, exponent and outer zeros are dropped: "-0.00120e5" gives "12", and a zero gives
  // an empty text.
  std::string digits;
  for (const char c : text.substr(0, text.find_first_of("eE"))) {
    if (c >= '0' && c <= '9' && !(c == '0' && digits.empty())) digits += c;
  }
  digits.resize(digits.find_last_not_of('0') + 1);
  return digits;
}

}  // namespace

String ToString(double value) { return variant::realText(value); }

double leadingNumber(const wchar_t* text, wchar_t** end) {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  return wcstod_l(text, end, plain);
}

double GetRounded(double value, int digits) {
  if (!std::isfinite(value)) return value;
  // Through decimal text: the answer is the double that is nearest to the rounded number, 0.3 and
  // not 0.30000000000000004.
  char text[40];
  // The precision counts digits after the first one, hence the minus one: 4938.27 with 2 becomes
  // "4.9e+03".
  const auto end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific,
                                 std::clamp(digits, 1, 17) - 1);
  // If rounding up leaves the range of a double, from_chars does not touch the value, and it is
  // returned unrounded.
  std::from_chars(text, end.ptr, value);
  return value;
}

bool keepsDigits(std::string_view text, double value) {
  constexpr std::size_t always = 15;
  if (text.size() <= always) return true;
  // "9007199254740993" fails here: its double prints the digits 9007199254740992.
  const std::string wanted = significant(text);
  if (wanted.size() <= always) return true;
  char kept[32];
  const auto end = std::to_chars(kept, std::end(kept), value, std::chars_format::scientific);
  return std::isfinite(value) && significant({kept, end.ptr}) == wanted;
}

}  // namespace qiro
