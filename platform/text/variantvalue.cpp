/*
 * Builds array values, converts values to texts, numbers and truth values, and compares them. The
 * converting getters share one helper that converts into a temporary, reads the answer from it and
 * clears it. Comparison uses the same getters to set numbers of different types side by side, and
 * calls itself for the elements of arrays.
 */
#include "platform/text/variantvalue.h"

#include <cmath>
#include <cstring>
#include <new>

namespace qiro {
namespace {

template <class Use>
auto converted(const VARIANT& value, VARTYPE type, Use use) {
  VARIANT result;
  const bool made = SUCCEEDED(VariantChangeType(&result, &value, VARIANT_ALPHABOOL, type));
  // A failed conversion is not reported: `use` then reads an empty VARIANT. The answer must be
  // taken before VariantClear, which frees a text held in `result`.
  const auto answer = use(made ? result : VARIANT{});
  VariantClear(&result);
  return answer;
}

// A value is the same as its copy, also where it is not a number.
bool isSameNumber(double a, double b) { return a == b || (std::isnan(a) && std::isnan(b)); }

bool sameArray(SAFEARRAY* a, SAFEARRAY* b) {
  // Two null arrays are equal; a null one differs from an empty one.
  if (!a || !b) return a == b;
  VARTYPE type = VT_EMPTY, other = VT_EMPTY;
  SafeArrayGetVartype(a, &type);
  SafeArrayGetVartype(b, &other);
  // Only arrays of one dimension are compared; with more, the answer is false even for an array
  // and itself.
  if (type != other || SafeArrayGetDim(a) != 1 || SafeArrayGetDim(b) != 1) return false;
  std::int32_t low = 0, high = -1, otherLow = 0, otherHigh = -1;
  SafeArrayGetLBound(a, 1, &low), SafeArrayGetUBound(a, 1, &high);
  SafeArrayGetLBound(b, 1, &otherLow), SafeArrayGetUBound(b, 1, &otherHigh);
  // The bounds must agree, not just the lengths: 0 to 2 differs from 1 to 3 with the same
  // elements.
  if (low != otherLow || high != otherHigh) return false;
  for (std::int32_t i = low; i <= high; ++i) {
    Variant first, second;
    // SafeArrayGetElement writes the bare element without its type, so the type is set here for
    // the comparison below to go by.
    first.vt = second.vt = type;
    // An element that is a VARIANT is the value itself.
    const bool whole = type == VT_VARIANT;
    // An element that is a VARIANT brings its own type along.
    if (whole) first.vt = second.vt = VT_EMPTY;
    SafeArrayGetElement(a, &i, whole ? static_cast<void*>(first.out()) : &first.llVal);
    SafeArrayGetElement(b, &i, whole ? static_cast<void*>(second.out()) : &second.llVal);
    if (!(first == second)) return false;
  }
  return true;
}

}  // namespace

Variant Variant::array(const std::int32_t* values, std::int32_t count) {
  Variant result;
  result.parray = SafeArrayCreateVector(VT_I4, 0, static_cast<std::uint32_t>(count));
  result.vt = VT_ARRAY | VT_I4;
  void* data = nullptr;
  // With a count of 0 the array is empty and `values` is not read.
  if (count > 0 && SUCCEEDED(SafeArrayAccessData(result.parray, &data))) {
    std::memcpy(data, values, static_cast<std::size_t>(count) * sizeof(*values));
    SafeArrayUnaccessData(result.parray);
  }
  return result;
}

Variant Variant::bytes(std::string_view data) {
  Variant result;
  void* copy = nullptr;
  result.parray = SafeArrayCreateVector(VT_UI1, 0, static_cast<std::uint32_t>(data.size()));
  if (!result.parray || FAILED(SafeArrayAccessData(result.parray, &copy))) throw std::bad_alloc();
  result.vt = VT_ARRAY | VT_UI1;
  // An empty view may have a null pointer, which memcpy must not be given.
  if (!data.empty()) std::memcpy(copy, data.data(), data.size());
  SafeArrayUnaccessData(result.parray);
  return result;
}

bool Variant::isNumber() const {
  // The ranges go by the numbers of the types: 2 to 5 and 16 to 23, with VT_CY as 6 between them.
  // Dates (7), texts (8) and truth values (11) stay outside, though they can be converted to
  // numbers.
  return (vt >= VT_I2 && vt <= VT_R8) || vt == VT_CY || (vt >= VT_I1 && vt <= VT_UINT);
}

IUnknown* Variant::object() const { return isObject() ? punkVal : nullptr; }

String Variant::text() const {
  if (vt == VT_BSTR) return textOf(bstrVal);
  return converted(*this, VT_BSTR, [](const VARIANT& value) { return String(textOf(value.bstrVal)); });
}
double Variant::number() const {
  return converted(*this, VT_R8, [](const VARIANT& value) { return value.dblVal; });
}
std::int32_t Variant::integer() const {
  return converted(*this, VT_I4, [](const VARIANT& value) { return value.lVal; });
}
bool Variant::boolean() const {
  return converted(*this, VT_BOOL, [](const VARIANT& value) { return value.boolVal != VARIANT_FALSE; });
}

bool operator==(const Variant& a, const Variant& b) {
  // 64-bit numbers do not all have a double of their own.
  if (a.vt == b.vt && (a.vt == VT_I8 || a.vt == VT_UI8)) return a.llVal == b.llVal;
  // Numbers are compared by value across types, so a VT_I4 of 3 equals a VT_R8 of 3.0. The text
  // "3" equals neither, since from here on the types must be the same.
  if (a.isNumber() && b.isNumber()) return isSameNumber(a.number(), b.number());
  if (a.vt != b.vt) return false;
  // VT_ARRAY is a flag beside the element type, so it is tested as a bit before the switch, whose
  // cases are plain types.
  if (a.vt & VT_ARRAY) return sameArray(a.parray, b.parray);
  switch (a.vt) {
    case VT_EMPTY:
    case VT_NULL:
      return true;
    case VT_BSTR:
      return textOf(a.bstrVal) == textOf(b.bstrVal);
    case VT_BOOL:
      return a.boolVal == b.boolVal;
    case VT_DATE:
      return isSameNumber(a.VARIANT::date, b.VARIANT::date);
    case VT_UNKNOWN:
    case VT_DISPATCH:
      return isSameObject(a.punkVal, b.punkVal);
    default:
      return a.lVal == b.lVal;
  }
}

}  // namespace qiro
