/*
 * Writes numbers, currency amounts and dates as text, and reads numbers and truths back. Reading
 * takes two steps: the text is trimmed and checked for characters that a number may have, then the
 * parser must use up all that is left. Truths are looked up as words first and read as numbers
 * after that.
 */
#include "platform/com/varianttext.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cwchar>
#include <span>

#include "platform/base/characters.h"

namespace qiro::variant {
namespace {

// Works in the number's own type: the float 0.1 gives "0.1", where a detour through double would
// show more digits.
template <class T>
std::wstring shortestText(T value) {
  if (std::isnan(value)) return L"nan";
  if (std::isinf(value)) return value < 0 ? L"-inf" : L"inf";
  if (value == 0) return L"0";
  char buffer[64];
  const T size = std::fabs(value);
  // From 0.00001 to just below 1e15 the digits are written out; 1e15 itself gives "1e+15".
  const auto format =
      size >= T(1e15) || size < T(1e-5) ? std::chars_format::scientific : std::chars_format::fixed;
  const auto end = std::to_chars(buffer, buffer + sizeof buffer, value, format);
  return std::wstring(buffer, end.ptr);
}

// The plain characters of a number without a leading plus; empty when there are others.
std::string plainNumber(std::wstring_view text, bool isReal) {
  text = trimmed(text);
  // std::from_chars takes no leading plus. One before a minus is kept, so that "+-5" fails there.
  if (text.size() > 1 && text[0] == L'+' && text[1] != L'-') text.remove_prefix(1);
  std::string plain;
  for (const wchar_t c : text) {
    // Other letters are refused here, since std::from_chars would read "inf" and "nan" as real
    // numbers.
    if ((isReal && c == L'.') || (c >= L'0' && c <= L'9') || c == L'-' || c == L'+' || c == L'e' ||
        c == L'E') {
      plain += static_cast<char>(c);
    } else {
      return {};
    }
  }
  return plain;
}

template <class T>
HRESULT parseNumber(const std::string& plain, T& value) {
  const char* const end = plain.data() + plain.size();
  const auto result = std::from_chars(plain.data(), end, value);
  // The end is tested before the error: "12e3" read as a whole number stops at the e and is a
  // mismatch, not 12.
  if (plain.empty() || result.ptr != end) return DISP_E_TYPEMISMATCH;
  return result.ec == std::errc::result_out_of_range ? DISP_E_OVERFLOW
         : result.ec == std::errc()                  ? S_OK
                                                     : DISP_E_TYPEMISMATCH;
}

}  // namespace

std::wstring realText(double value) { return shortestText(value); }
std::wstring realText(float value) { return shortestText(value); }

std::wstring currencyText(std::int64_t tenThousandths) {
  const bool negative = tenThousandths < 0;
  // Negated as unsigned, since the smallest 64-bit number has no positive counterpart.
  const auto size =
      negative ? 0 - static_cast<std::uint64_t>(tenThousandths) : static_cast<std::uint64_t>(tenThousandths);
  // The added 10000 keeps leading zeros: 500 gives "10500", then "0500", and "05" without the
  // trailing zeros.
  std::wstring fraction = std::to_wstring(10000 + size % 10000).substr(1);
  // In "0000" nothing is found, npos + 1 is 0, and the whole fraction goes.
  fraction.erase(fraction.find_last_not_of(L'0') + 1);
  return (negative ? L"-" : L"") + std::to_wstring(size / 10000) + (fraction.empty() ? L"" : L"." + fraction);
}

std::wstring dateText(const SYSTEMTIME& t) {
  wchar_t date[32], time[32];
  std::swprintf(date, 32, L"%04d-%02d-%02d", t.wYear, t.wMonth, t.wDay);
  std::swprintf(time, 32, L"%02d:%02d:%02d", t.wHour, t.wMinute, t.wSecond);
  // Tested first, so midnight of this day is "00:00:00", while other midnights show the date
  // alone.
  if (t.wYear == 1899 && t.wMonth == 12 && t.wDay == 30) return time;
  return t.wHour || t.wMinute || t.wSecond ? std::wstring(date) + L' ' + time : date;
}

std::wstring_view trimmed(std::wstring_view text) {
  while (!text.empty() && isSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && isSpace(text.back())) text.remove_suffix(1);
  return text;
}

HRESULT parseWhole(std::wstring_view text, std::int64_t& value) {
  return parseNumber(plainNumber(text, false), value);
}
HRESULT parseWhole(std::wstring_view text, std::uint64_t& value) {
  return parseNumber(plainNumber(text, false), value);
}

HRESULT parseReal(std::wstring_view text, double& value) {
  return parseNumber(plainNumber(text, true), value);
}

std::optional<bool> truthIn(std::wstring_view text) {
  constexpr std::wstring_view yes[] = {L"true", L"t", L"yes", L"y", L"on"};
  constexpr std::wstring_view no[] = {L"false", L"f", L"no", L"n", L"off"};
  const auto isOneOf = [word = trimmed(text)](std::span<const std::wstring_view> words) {
    return std::ranges::any_of(words, [&](std::wstring_view each) { return equalNoCase(each, word); });
  };
  double number = 0;
  if (isOneOf(yes)) return true;
  if (isOneOf(no)) return false;
  // An empty text or an overflowing number is no truth.
  return SUCCEEDED(parseReal(text, number)) ? std::optional(number != 0) : std::nullopt;
}

}  // namespace qiro::variant
