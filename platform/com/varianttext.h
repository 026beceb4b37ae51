// Numbers, dates and truths as texts, for the conversions of a VARIANT. They have a point in every locale: texts go into
// files and to other programs.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/com/variant.h"

namespace qiro::variant {

// The shortest text that reads back as the same number, of a double or of a float.
std::wstring realText(double value);
std::wstring realText(float value);
std::wstring currencyText(std::int64_t tenThousandths);
// The date, the time when there is one; the time alone for the first day.
std::wstring dateText(const SYSTEMTIME& time);

std::wstring_view trimmed(std::wstring_view text);
// The whole text as a number: DISP_E_TYPEMISMATCH for anything else, DISP_E_OVERFLOW for a number
// that the type cannot hold.
HRESULT parseWhole(std::wstring_view text, std::int64_t& value);
HRESULT parseWhole(std::wstring_view text, std::uint64_t& value);
HRESULT parseReal(std::wstring_view text, double& value);
// "true", "yes", "on", the first letters of the first two, and any number but 0; likewise for false. No other text
// is a truth.
std::optional<bool> truthIn(std::wstring_view text);

}  // namespace qiro::variant
