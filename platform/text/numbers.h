// Numbers as people and files want them.
#pragma once

#include <charconv>
#include <optional>
#include <string_view>

#include "platform/text/string.h"

namespace qiro {

// The shortest text that reads back as the same number, with a point: "0.1", "1e+300".
String ToString(double value);

// The number that the whole text is, whatever blanks stand around it; none for any other text, or when T has no
// room for it.
template <class T = double>
std::optional<T> numberIn(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  T number{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

// The number that a text begins with, as std::wcstod reads it, but with a point in every locale.
double leadingNumber(const wchar_t* text, wchar_t** end = nullptr);

// The nearest number with so many significant digits: 4938.27 with 2 is 4900, 0.001234 is 0.0012.
// What is too small for decimals thus never becomes 0.
double GetRounded(double value, int digits);

// Whether the number says the same as the text that it was read from: a double has room for 15 digits, and
// for more of some.
bool keepsDigits(std::string_view text, double value);

}  // namespace qiro
