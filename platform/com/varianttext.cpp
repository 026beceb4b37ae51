#include "platform/com/varianttext.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cwchar>

#include "platform/base/characters.h"

namespace qiro::variant {
namespace {

template <class T>
std::wstring shortestText(T value) {
  if (std::isnan(value)) return L"nan";
  if (std::isinf(value)) return value < 0 ? L"-inf" : L"inf";
  if (value == 0) return L"0";
  char buffer[64];
  const T size = std::fabs(value);
  const auto format =
      size >= T(1e15) || size < T(1e-5) ? std::chars_format::scientific : std::chars_format::fixed;
  const auto end = std::to_chars(buffer, buffer + sizeof buffer, value, format);
  return std::wstring(buffer, end.ptr);
}

// The plain characters of a number without a leading plus; empty when there are others.
std::string plainNumber(std::wstring_view text, bool isReal) {
  text = trimmed(text);
  if (text.size() > 1 && text[0] == L'+' && text[1] != L'-') text.remove_prefix(1);
  std::string plain;
  for (const wchar_t c : text) {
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
  if (plain.empty() || result.ptr != end) return DISP_E_TYPEMISMATCH;
  return result.ec == std::errc::result_out_of_range ? DISP_E_OVERFLOW
         : result.ec == std::errc()                  ? S_OK
                                                     : DISP_E_TYPEMISMATCH;
}

// Takes a time from the front of the text; false, and the text as it was, when none stands there.
bool takeTime(std::wstring& text, SYSTEMTIME& time) {
  int hour = 0, minute = 0, seconds = 0, used = 0, more = 0;
  if (std::swscanf(text.c_str(), L" %2d:%2d%n", &hour, &minute, &used) != 2) return false;
  if (std::swscanf(text.c_str() + used, L":%2d%n", &seconds, &more) == 1) used += more;
  std::wstring rest = text.substr(static_cast<std::size_t>(used));
  // Dates hold whole seconds; a fraction is cut off.
  if (rest.starts_with(L'.')) rest.erase(0, std::min(rest.find_first_not_of(L"0123456789", 1), rest.size()));

  const std::wstring_view half = trimmed(rest);
  const bool afternoon = equalNoCase(half, L"PM");
  if (afternoon || equalNoCase(half, L"AM")) {
    if (hour < 1 || hour > 12) return false;
    hour = hour % 12 + (afternoon ? 12 : 0);
    rest.clear();
  }
  if (hour < 0 || hour > 23 || minute < 0 || minute > 59 || seconds < 0 || seconds > 59) return false;
  time.wHour = static_cast<std::uint16_t>(hour);
  time.wMinute = static_cast<std::uint16_t>(minute);
  time.wSecond = static_cast<std::uint16_t>(seconds);
  text = rest;
  return true;
}

// Takes a date from the front of the text. The year comes first when it has more than two digits
// there; the day comes before the month in "5.3.2013" and where no month can stand.
bool takeDate(std::wstring& text, SYSTEMTIME& time) {
  int a = 0, b = 0, c = 0, used = 0;
  wchar_t separator = 0, second = 0;
  if (std::swscanf(text.c_str(), L" %4d%lc%2d%lc%4d%n", &a, &separator, &b, &second, &c, &used) != 5 ||
      separator != second || (separator != L'-' && separator != L'/' && separator != L'.') || a < 0 ||
      b < 0 || c < 0) {
    return false;
  }
  const bool yearFirst = a > 31;
  const bool dayFirst = separator == L'.' || a > 12;
  const int year = yearFirst ? a : c;
  time.wYear = static_cast<std::uint16_t>(year < 30 ? year + 2000 : year < 100 ? year + 1900 : year);
  time.wMonth = static_cast<std::uint16_t>(yearFirst || dayFirst ? b : a);
  time.wDay = static_cast<std::uint16_t>(yearFirst ? c : dayFirst ? a : b);
  text.erase(0, static_cast<std::size_t>(used));
  return true;
}

}  // namespace

std::wstring realText(double value) { return shortestText(value); }
std::wstring realText(float value) { return shortestText(value); }

std::wstring currencyText(std::int64_t tenThousandths) {
  const bool negative = tenThousandths < 0;
  const auto size =
      negative ? 0 - static_cast<std::uint64_t>(tenThousandths) : static_cast<std::uint64_t>(tenThousandths);
  std::wstring fraction = std::to_wstring(10000 + size % 10000).substr(1);
  fraction.erase(fraction.find_last_not_of(L'0') + 1);
  return (negative ? L"-" : L"") + std::to_wstring(size / 10000) + (fraction.empty() ? L"" : L"." + fraction);
}

std::wstring dateText(const SYSTEMTIME& t) {
  wchar_t date[32], time[32];
  std::swprintf(date, 32, L"%04d-%02d-%02d", t.wYear, t.wMonth, t.wDay);
  std::swprintf(time, 32, L"%02d:%02d:%02d", t.wHour, t.wMinute, t.wSecond);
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

bool parseDate(std::wstring_view view, DATE& date) {
  std::wstring text(trimmed(view));
  SYSTEMTIME time;
  const bool dated = takeDate(text, time);
  if (!dated) time.wYear = 1899, time.wMonth = 12, time.wDay = 30;
  if (dated && text.starts_with(L"T")) text.erase(0, 1);
  const bool timed = takeTime(text, time);
  if (timed && text == L"Z") text.clear();
  return (dated || timed) && trimmed(text).empty() && SystemTimeToVariantTime(&time, &date);
}

}  // namespace qiro::variant
