// The conversions between the types of a VARIANT: one function for each kind of target.
#include <cmath>
#include <limits>
#include <string>
#include <utility>

#include "platform/com/comptr.h"
#include "platform/com/dispatch.h"
#include "platform/com/varianttext.h"
#include "platform/com/writtendate.h"

namespace qiro {
namespace {

using namespace variant;

// A currency is a whole number of ten-thousandths: 15000 stands for 1.5.
constexpr std::int64_t kCurrencyUnit = 10000;

// Calls `use` with the source's value in its own type, when that is a whole number.
template <class Use>
bool withWhole(const VARIANT& source, Use use) {
  switch (source.vt) {
    case VT_I1:
      return use(source.cVal), true;
    case VT_UI1:
      return use(source.bVal), true;
    case VT_I2:
      return use(source.iVal), true;
    case VT_UI2:
      return use(source.uiVal), true;
    case VT_I4:
    case VT_INT:
      return use(source.lVal), true;
    case VT_UI4:
    case VT_UINT:
      return use(source.ulVal), true;
    case VT_I8:
      return use(source.llVal), true;
    case VT_UI8:
      return use(source.ullVal), true;
    default:
      return false;
  }
}

// The common path for what is not a whole number. An empty value counts as 0, VT_NULL is a
// mismatch, and whole numbers beyond 2^53 may lose their last digits in the double.
HRESULT toReal(const VARIANT& source, double& value) {
  if (withWhole(source, [&](auto whole) { value = static_cast<double>(whole); })) return S_OK;
  switch (source.vt) {
    case VT_EMPTY:
      return value = 0, S_OK;
    case VT_BOOL:
      // True is stored as -1 and stays -1 here.
      return value = source.boolVal, S_OK;
    case VT_R4:
      return value = static_cast<double>(source.fltVal), S_OK;
    case VT_R8:
    case VT_DATE:
      return value = source.dblVal, S_OK;
    case VT_CY:
      return value = static_cast<double>(source.cyVal) / kCurrencyUnit, S_OK;
    case VT_BSTR:
      return parseReal(textOf(source.bstrVal), value);
    default:
      return DISP_E_TYPEMISMATCH;
  }
}

// Compares by value across signedness: -1 does not fit an unsigned type, nor 300 one of eight
// bits. The target is written on success alone.
template <class T, class Value>
HRESULT fit(Value value, T& target) {
  if (!std::in_range<T>(value)) return DISP_E_OVERFLOW;
  target = static_cast<T>(value);
  return S_OK;
}

// The nearest whole number, halves to the even one.
template <class T>
HRESULT putWhole(const VARIANT& source, T& target) {
  HRESULT hr = S_OK;
  if (withWhole(source, [&](auto whole) { hr = fit(whole, target); })) return hr;
  // True sets all bits of an unsigned target, 255 for VT_UI1, and is no overflow.
  if (source.vt == VT_BOOL) return target = static_cast<T>(source.boolVal), S_OK;
  if (source.vt == VT_BSTR) {
    // Read as what it is: large numbers have more digits than a real number keeps.
    std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t> whole = 0;
    hr = parseWhole(textOf(source.bstrVal), whole);
    // A text that is no plain whole number goes on to the real path. "2.5" gives 2 there; "-5" for
    // an unsigned target, which the unsigned parser does not accept, ends as DISP_E_OVERFLOW.
    if (hr != DISP_E_TYPEMISMATCH) return SUCCEEDED(hr) ? fit(whole, target) : hr;
  }
  double real = 0;
  RETURN_IF_FAILED(toReal(source, real));
  // In the default rounding mode 2.5 gives 2 and 3.5 gives 4.
  const double rounded = std::nearbyint(real);
  // The first whole number above the range, 128 for VT_I1. The largest 64-bit values have no exact
  // double, so the limit is this power of two, compared with `<`.
  const double beyond = std::ldexp(1.0, std::numeric_limits<T>::digits);
  // The negated test lets NaN fail as well. It must come before the cast, which is undefined
  // outside the range.
  if (!(rounded >= static_cast<double>(std::numeric_limits<T>::min()) && rounded < beyond))
    return DISP_E_OVERFLOW;
  target = static_cast<T>(rounded);
  return S_OK;
}

HRESULT putSingle(const VARIANT& source, float& target) {
  double value = 0;
  RETURN_IF_FAILED(toReal(source, value));
  constexpr double kLargest = std::numeric_limits<float>::max();
  // Infinities and NaN pass through; a finite number beyond the float range is refused.
  if (std::isfinite(value) && std::fabs(value) > kLargest) return DISP_E_OVERFLOW;
  target = static_cast<float>(value);
  return S_OK;
}

HRESULT putCurrency(const VARIANT& source, std::int64_t& target) {
  constexpr std::int64_t kLargest = std::numeric_limits<std::int64_t>::max() / kCurrencyUnit;
  double value = 0;
  RETURN_IF_FAILED(toReal(source, value));
  // Bounded before scaling, so that the product stays within 64 bits. NaN fails the comparison and
  // counts as an overflow.
  if (!(std::fabs(value) < static_cast<double>(kLargest))) return DISP_E_OVERFLOW;
  // 2.5 becomes 25000; digits past the fourth decimal are rounded away.
  target = static_cast<std::int64_t>(std::nearbyint(value * kCurrencyUnit));
  return S_OK;
}

HRESULT putBoolean(const VARIANT& source, VARIANT_BOOL& target) {
  double value = 0;
  if (source.vt == VT_BSTR) {
    // Words such as "yes" are accepted here, which toReal would refuse.
    const auto truth = truthIn(textOf(source.bstrVal));
    if (!truth) return DISP_E_TYPEMISMATCH;
    value = *truth;
  } else {
    RETURN_IF_FAILED(toReal(source, value));
    if (std::isnan(value)) return DISP_E_TYPEMISMATCH;
  }
  target = value != 0 ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}

// In whole seconds, where a text has a fraction.
HRESULT putDate(const VARIANT& source, DATE& target) {
  if (source.vt == VT_BSTR) {
    constexpr std::int64_t second = 1000;
    const auto date = dateIn(textOf(source.bstrVal));
    if (!date) return DISP_E_TYPEMISMATCH;
    const std::int64_t clock = date->inGreenwich();
    // Rounds down before day zero too, where `%` gives a negative remainder: 1500 becomes 1000,
    // and -1500 becomes -2000.
    target = dateAt(clock - (clock % second + second) % second);
  } else {
    RETURN_IF_FAILED(toReal(source, target));
  }
  SYSTEMTIME ignored;
  // The conversion serves as the range check; its calendar parts are not used.
  return VariantTimeToSystemTime(target, &ignored) ? S_OK : DISP_E_OVERFLOW;
}

// The text is newly allocated and belongs to the result. VT_NULL, errors and objects have no text
// here and are a mismatch.
HRESULT putText(const VARIANT& source, std::uint16_t flags, BSTR& target) {
  std::wstring text;
  if (!withWhole(source, [&](auto whole) { text = std::to_wstring(whole); })) {
    SYSTEMTIME time;
    switch (source.vt) {
      case VT_EMPTY:
        break;
      case VT_BOOL:
        text = flags & VARIANT_ALPHABOOL ? (source.boolVal ? L"True" : L"False")
                                         : (source.boolVal ? L"-1" : L"0");
        break;
      case VT_R4:
        text = realText(source.fltVal);
        break;
      case VT_R8:
        text = realText(source.dblVal);
        break;
      case VT_CY:
        text = currencyText(source.cyVal);
        break;
      case VT_DATE:
        if (!VariantTimeToSystemTime(source.date, &time)) return DISP_E_OVERFLOW;
        text = dateText(time);
        break;
      default:
        return DISP_E_TYPEMISMATCH;
    }
  }
  target = SysAllocStringLen(text.data(), static_cast<std::uint32_t>(text.size()));
  return target ? S_OK : E_OUTOFMEMORY;
}

template <class I>
HRESULT putObject(const VARIANT& source, I*& target) {
  if (source.vt != VT_UNKNOWN && source.vt != VT_DISPATCH) return DISP_E_TYPEMISMATCH;
  // The reference from the query is handed over to the result. A null object stays null and
  // succeeds; an object without the interface is a mismatch.
  target = query<I>(source.punkVal).detach();
  return target || !source.punkVal ? S_OK : DISP_E_TYPEMISMATCH;
}

// Makes the value of the new type; `result` has that type already and holds nothing.
HRESULT convert(const VARIANT& source, std::uint16_t flags, VARIANT& result) {
  switch (result.vt) {
    case VT_I1:
      return putWhole(source, result.cVal);
    case VT_UI1:
      return putWhole(source, result.bVal);
    case VT_I2:
      return putWhole(source, result.iVal);
    case VT_UI2:
      return putWhole(source, result.uiVal);
    case VT_I4:
    case VT_INT:
      return putWhole(source, result.lVal);
    case VT_UI4:
    case VT_UINT:
      return putWhole(source, result.ulVal);
    case VT_I8:
      return putWhole(source, result.llVal);
    case VT_UI8:
      return putWhole(source, result.ullVal);
    case VT_R4:
      return putSingle(source, result.fltVal);
    case VT_R8:
      return toReal(source, result.dblVal);
    case VT_CY:
      return putCurrency(source, result.cyVal);
    case VT_BOOL:
      return putBoolean(source, result.boolVal);
    case VT_DATE:
      return putDate(source, result.date);
    case VT_BSTR:
      return putText(source, flags, result.bstrVal);
    case VT_UNKNOWN:
      return putObject(source, result.punkVal);
    case VT_DISPATCH:
      return putObject(source, result.pdispVal);
    default:
      // Arrays, VT_EMPTY and VT_NULL are types that nothing is converted to; what remains is
      // refused as a bad type.
      return (result.vt & VT_ARRAY) || result.vt <= VT_NULL ? DISP_E_TYPEMISMATCH : DISP_E_BADVARTYPE;
  }
}

// A scriptable object stands for its default property where a plain value is wanted.
HRESULT takeDefaultProperty(VARIANT& value) {
  // The reference moves from the value to `object`, and the value is emptied at once. So it is
  // released once, and Invoke finds an empty place for its answer.
  const auto object = ComPtr<IDispatch>::attach(value.pdispVal);
  value = VARIANT{};
  DISPPARAMS none;
  if (!object || FAILED(object->Invoke(DISPID_VALUE, IID_NULL, LOCALE_USER_DEFAULT, DISPATCH_PROPERTYGET,
                                       &none, &value, nullptr, nullptr))) {
    return DISP_E_TYPEMISMATCH;
  }
  // A default property that is an object again is not followed further, so objects that refer to
  // each other cannot cause a loop.
  return value.vt == VT_DISPATCH ? DISP_E_TYPEMISMATCH : S_OK;
}

// Turns `value` into the new type; after a failure it holds something that must be cleared.
HRESULT change(VARIANT& value, std::uint16_t flags, VARTYPE type) {
  // Runs before the types are compared, as the default property may already have the wanted one.
  if (value.vt == VT_DISPATCH && type != VT_DISPATCH && type != VT_UNKNOWN) {
    RETURN_IF_FAILED(takeDefaultProperty(value));
  }
  if (value.vt == type) return S_OK;
  VARIANT result;
  // Set first, because convert chooses its function by this type.
  result.vt = type;
  RETURN_IF_FAILED(convert(value, flags, result));
  // The old value goes after the conversion, which still reads its text or object.
  VariantClear(&value);
  value = result;
  return S_OK;
}

}  // namespace

HRESULT VariantChangeTypeEx(VARIANT* target, const VARIANT* source, LCID, std::uint16_t flags, VARTYPE type) {
  if (!target || !source) return E_POINTER;
  VARIANT value;
  // Working on a copy lets target and source be the same, and keeps the target untouched until the
  // new value is complete.
  RETURN_IF_FAILED(VariantCopyInd(&value, source));
  HRESULT hr = change(value, flags, type);
  // When the old content cannot be freed, the new value is dropped and the target stays.
  if (SUCCEEDED(hr)) hr = VariantClear(target);
  if (FAILED(hr)) {
    VariantClear(&value);
    return hr;
  }
  *target = value;
  return S_OK;
}

HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, std::uint16_t flags, VARTYPE type) {
  return VariantChangeTypeEx(target, source, LOCALE_USER_DEFAULT, flags, type);
}

}  // namespace qiro
