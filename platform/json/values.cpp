/*
 * Turns JSON values into the types of the COM interfaces and back. The read functions throw for a
 * value of another kind, and some return false for a null, which then counts as a missing member.
 * The valueOf functions make the Value that an object or array stores; numbers that JSON cannot
 * write become null. Dates are stored as milliseconds since 1970 and handed out as DATEs, which
 * count days.
 */
#include "platform/json/values.h"

#include <charconv>
#include <cmath>
#include <limits>

#include "platform/com/answer.h"
#include "platform/os/utf8.h"
#include "platform/text/variantvalue.h"

namespace qiro::json {
namespace {

// 1 January 1970 as a DATE, whose day 0 is 30 December 1899.
constexpr double kDayOf1970 = 25569;
constexpr double kMillisecondsOfDay = 86400000;

[[noreturn]] void refuse(const wchar_t* wanted) {
  throw Failure{DISP_E_TYPEMISMATCH, std::wstring(L"A member of the JSON is no ") + wanted + L"."};
}

// The number behind a value; false for a null.
bool readNumber(const Value& value, double& number, const wchar_t* wanted) {
  if (std::holds_alternative<std::nullptr_t>(value)) return false;
  if (const auto* const whole = std::get_if<std::int64_t>(&value)) {
    number = static_cast<double>(*whole);
  } else if (const auto* const real = std::get_if<double>(&value)) {
    number = *real;
  } else {
    refuse(wanted);
  }
  return true;
}

// Objects of others know nothing of the members here.
template <class Own, class I>
Value ownValue(I* object) {
  if (!object) return nullptr;
  auto* const own = dynamic_cast<Own*>(object);
  if (!own) throw Failure{E_INVALIDARG, L"JSON takes only objects and arrays of its own."};
  return ComPtr<Own>(own);
}

}  // namespace

bool readBoolean(const Value& value, VARIANT_BOOL* out) {
  if (std::holds_alternative<std::nullptr_t>(value)) return false;
  const bool* const found = std::get_if<bool>(&value);
  if (!found) refuse(L"truth value");
  *out = toVariantBool(*found);
  return true;
}

bool readLong(const Value& value, std::int32_t* out) {
  constexpr const wchar_t* kWanted = L"whole number of 32 bits";
  double number = 0;
  if (!readNumber(value, number, kWanted)) return false;
  constexpr std::numeric_limits<std::int32_t> limits;
  // Checked before the cast, which is undefined outside the range. 3.0 passes as 3; 2.5 and
  // 2147483648 are refused, and so is a NaN, which does not equal itself.
  if (number != std::floor(number) || number < limits.min() || number > limits.max()) refuse(kWanted);
  *out = static_cast<std::int32_t>(number);
  return true;
}

bool readDouble(const Value& value, double* out) {
  // Stays as it is for a null, which readNumber leaves untouched; the member still counts as
  // found.
  double number = std::numeric_limits<double>::quiet_NaN();
  readNumber(value, number, L"number");
  *out = number;
  return true;
}

// The hours of a DATE count forward also before its first day.
bool readDate(const Value& value, DATE* out) {
  double number = 0;
  if (!readNumber(value, number, L"date")) return false;
  const double days = number / kMillisecondsOfDay + kDayOf1970;
  // Before day 0 a DATE has a negative day with its hours counted forward. For days = -0.75, floor
  // gives -1 and the rest is 0.25, so the result is -1.25: 6 o'clock on 29 December 1899.
  const double day = std::floor(days);
  *out = day < 0 ? day - (days - day) : days;
  return true;
}

bool readText(const Value& value, BSTR* out) {
  std::string text;
  if (const auto* const found = std::get_if<std::string>(&value)) {
    text = *found;
  } else if (const auto* const whole = std::get_if<std::int64_t>(&value)) {
    text = std::to_string(*whole);
  } else if (const auto* const real = std::get_if<double>(&value)) {
    char digits[32];
    text.assign(digits, std::to_chars(digits, digits + sizeof digits, *real).ptr);
  } else if (!std::holds_alternative<std::nullptr_t>(value)) {
    refuse(L"text");
  }
  check(answerText(fromUtf8(text), out));
  return true;
}

// A null leaves `out` as it is and still counts as found; answerFound has made it a null pointer
// before.
bool readObject(const Value& value, IJSONObject** out) {
  const auto* const found = std::get_if<ComPtr<JsonObject>>(&value);
  if (!found && !std::holds_alternative<std::nullptr_t>(value)) refuse(L"object");
  if (found) check(found->copyTo(out));
  return true;
}

bool readArray(const Value& value, IJSONArray** out) {
  const auto* const found = std::get_if<ComPtr<JsonArray>>(&value);
  if (!found && !std::holds_alternative<std::nullptr_t>(value)) refuse(L"array");
  if (found) check(found->copyTo(out));
  return true;
}

bool readVariant(const Value& value, VARIANT* out) {
  struct ToVariant {
    Variant operator()(std::nullptr_t) const { return Variant::null(); }
    Variant operator()(bool truth) const { return Variant(truth); }
    Variant operator()(std::int64_t whole) const {
      // 3000000000 does not survive the cast to 32 bits and goes out as a double; 7 stays a whole
      // number.
      const auto number = static_cast<std::int32_t>(whole);
      return number == whole ? Variant(number) : Variant(static_cast<double>(whole));
    }
    Variant operator()(double real) const { return Variant(real); }
    Variant operator()(const std::string& text) const { return Variant(std::wstring_view(fromUtf8(text))); }
    Variant operator()(const ComPtr<JsonObject>& object) const { return Variant(object->unknown()); }
    Variant operator()(const ComPtr<JsonArray>& array) const { return Variant(array->unknown()); }
  };
  *out = std::visit(ToVariant{}, value).detach();
  return true;
}

Value valueOf(double number) { return std::isfinite(number) ? Value(number) : Value(nullptr); }

// Rounded in its decimal form, so that no digit is written that was to go.
Value valueOf(double number, int decimals) {
  if (!std::isfinite(number)) return nullptr;
  // Room for the longest case: a sign, 309 digits, the point and 100 places make 411.
  char digits[512];
  const int places = std::clamp(decimals, 0, 100);
  const auto end = std::to_chars(digits, digits + sizeof digits, number, std::chars_format::fixed, places);
  // 2.456 with 2 places has become the text 2.46, and is now the double nearest to that.
  std::from_chars(digits, end.ptr, number);
  // Whole results are kept as integers: 2.999 with 2 places gives 3, and -0.001 gives 0 without a
  // sign. Below 1e15 the cast loses nothing.
  if (number == std::floor(number) && std::fabs(number) < 1e15) return static_cast<std::int64_t>(number);
  return number;
}

Value valueOfDate(DATE date) {
  if (!std::isfinite(date)) return nullptr;
  // The reverse of readDate: -1.25 has the day -1 and 0.25 of hours, so it lies at -0.75 on an
  // even scale, 25569.75 days before 1970.
  const double day = std::trunc(date);
  return static_cast<std::int64_t>(
      std::llround((day + std::fabs(date - day) - kDayOf1970) * kMillisecondsOfDay));
}

// A null pointer becomes an empty text here, not a null as with objects and arrays.
Value valueOf(const wchar_t* text) { return toUtf8(text ? std::wstring_view(text) : std::wstring_view()); }
Value valueOf(IJSONObject* object) { return ownValue<JsonObject>(object); }
Value valueOf(IJSONArray* array) { return ownValue<JsonArray>(array); }

Value valueOf(const VARIANT& value) {
  Variant plain;
  // Follows a VT_BYREF to its value, so that the cases below meet only direct types.
  check(VariantCopyInd(&plain, &value));
  switch (plain.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return nullptr;
    case VT_BOOL:
      return plain.boolean();
    case VT_BSTR:
      return toUtf8(textOf(plain.bstrVal));
    case VT_DATE:
      return valueOfDate(plain.VARIANT::date);
    case VT_UNKNOWN:
    case VT_DISPATCH:
      // Objects and arrays are told apart by the interface they answer to; what has neither ends
      // in the failure below.
      if (const auto object = query<IJSONObject>(plain.punkVal)) return valueOf(object.get());
      if (const auto array = query<IJSONArray>(plain.punkVal)) return valueOf(array.get());
      if (!plain.punkVal) return nullptr;
      break;
    case VT_R4:
    case VT_R8:
    case VT_CY:
      return valueOf(plain.number());
    default:
      // Other integer types come here. A VT_UI8 too large for 64 signed bits does not convert and
      // is refused.
      if (SUCCEEDED(plain.ChangeType(VT_I8))) return plain.llVal;
  }
  throw Failure{DISP_E_TYPEMISMATCH,
                L"JSON has no form for a value of the type " + std::to_wstring(value.vt) + L"."};
}

}  // namespace qiro::json
