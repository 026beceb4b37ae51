// The conversions between the types of a VARIANT. Every source becomes one of a few plain forms
// (whole number, real number, text …), from which the target type is made and checked for range.
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdio>
#include <cwchar>
#include <cwctype>
#include <limits>
#include <string>

#include "platform/com/dispatch.h"
#include "platform/com/variant.h"

namespace qiro {
namespace {

struct Converter {
  bool invariant;  // "." as decimal point whatever the user's locale says
  std::uint16_t flags;
};

bool isWhole(VARTYPE type) {
  switch (type) {
    case VT_I1:
    case VT_UI1:
    case VT_I2:
    case VT_UI2:
    case VT_I4:
    case VT_UI4:
    case VT_I8:
    case VT_UI8:
    case VT_INT:
    case VT_UINT:
      return true;
    default:
      return false;
  }
}

std::int64_t wholeOf(const VARIANT& value) {
  switch (value.vt) {
    case VT_I1:
      return value.cVal;
    case VT_UI1:
      return value.bVal;
    case VT_I2:
    case VT_BOOL:
      return value.iVal;
    case VT_UI2:
      return value.uiVal;
    case VT_I4:
    case VT_INT:
    case VT_ERROR:
      return value.lVal;
    case VT_UI4:
    case VT_UINT:
      return value.ulVal;
    default:
      return value.llVal;
  }
}

char decimalPoint(const Converter& converter) {
  return converter.invariant ? '.' : std::localeconv()->decimal_point[0];
}

// The shortest text that reads back as the same number.
std::wstring realText(double value, bool single, const Converter& converter) {
  if (std::isnan(value)) return L"nan";
  if (std::isinf(value)) return value < 0 ? L"-inf" : L"inf";
  char buffer[64];
  const double size = std::fabs(value);
  const auto format =
      size != 0 && (size >= 1e15 || size < 1e-5) ? std::chars_format::scientific : std::chars_format::fixed;
  const auto end = single ? std::to_chars(buffer, buffer + sizeof buffer, static_cast<float>(value), format)
                          : std::to_chars(buffer, buffer + sizeof buffer, value, format);
  std::wstring text(buffer, end.ptr);
  if (const auto point = text.find(L'.'); point != std::wstring::npos) {
    text[point] = static_cast<wchar_t>(decimalPoint(converter));
  }
  return text;
}

// The whole text as a number, blanks around it aside.
bool numberOf(std::wstring_view text, const Converter& converter, double& value) {
  while (!text.empty() && std::iswspace(static_cast<wint_t>(text.front()))) text.remove_prefix(1);
  while (!text.empty() && std::iswspace(static_cast<wint_t>(text.back()))) text.remove_suffix(1);
  if (!text.empty() && text.front() == L'+') text.remove_prefix(1);
  std::string narrow;
  for (const wchar_t c : text) {
    if (c > 127 || (std::iswalpha(static_cast<wint_t>(c)) && c != L'e' && c != L'E')) return false;
    const char point = decimalPoint(converter);
    narrow +=
        c == static_cast<wchar_t>(point) ? '.' : (c == L'.' && point != '.' ? '?' : static_cast<char>(c));
  }
  if (narrow.empty()) return false;
  const auto result = std::from_chars(narrow.data(), narrow.data() + narrow.size(), value);
  return result.ec == std::errc() && result.ptr == narrow.data() + narrow.size();
}

std::wstring dateText(DATE date) {
  SYSTEMTIME t;
  if (!VariantTimeToSystemTime(date, &t)) return {};
  wchar_t text[64];
  const bool hasTime = t.wHour || t.wMinute || t.wSecond;
  if (hasTime) {
    std::swprintf(text, 64, L"%04d-%02d-%02d %02d:%02d:%02d", t.wYear, t.wMonth, t.wDay, t.wHour, t.wMinute,
                  t.wSecond);
  } else {
    std::swprintf(text, 64, L"%04d-%02d-%02d", t.wYear, t.wMonth, t.wDay);
  }
  return text;
}

// Dates as "2013-03-05", "2013/3/5 10:11:12", "5.3.2013", "3/5/2013" and times "10:11".
bool dateOf(std::wstring_view view, DATE& date) {
  const std::wstring text(view);
  int a = 0, b = 0, c = 0, used = 0;
  wchar_t separator = 0, second = 0;
  SYSTEMTIME t;
  std::size_t at = 0;
  if (std::swscanf(text.c_str(), L" %d%lc%d%lc%d%n", &a, &separator, &b, &second, &c, &used) == 5 &&
      separator == second && (separator == L'-' || separator == L'/' || separator == L'.')) {
    const bool yearFirst = a > 31;
    const bool dayFirst = separator == L'.' || (!yearFirst && a > 12);
    t.wYear = static_cast<std::uint16_t>(yearFirst ? a : c);
    t.wMonth = static_cast<std::uint16_t>(yearFirst ? b : (dayFirst ? b : a));
    t.wDay = static_cast<std::uint16_t>(yearFirst ? c : (dayFirst ? a : b));
    at = static_cast<std::size_t>(used);
    if (at < text.size() && text[at] == L'T') ++at;
  } else {
    t.wYear = 1899, t.wMonth = 12, t.wDay = 30;
  }
  int hour = 0, minute = 0, consumed = 0;
  double seconds = 0;
  const std::wstring rest = text.substr(at);
  if (std::swscanf(rest.c_str(), L" %d:%d%n", &hour, &minute, &consumed) == 2) {
    int more = 0;
    if (std::swscanf(rest.c_str() + consumed, L":%lf%n", &seconds, &more) == 1) consumed += more;
    at += static_cast<std::size_t>(consumed);
  } else if (t.wYear == 1899) {
    return false;
  }
  while (at < text.size() && (std::iswspace(static_cast<wint_t>(text[at])) || text[at] == L'Z')) ++at;
  if (at != text.size() || hour < 0 || minute < 0 || seconds < 0 || seconds >= 60) return false;
  t.wHour = static_cast<std::uint16_t>(hour);
  t.wMinute = static_cast<std::uint16_t>(minute);
  t.wSecond = static_cast<std::uint16_t>(seconds);
  return SystemTimeToVariantTime(&t, &date);
}

bool equalsNoCase(std::wstring_view text, const wchar_t* word) {
  return text.size() == std::wcslen(word) && wcsncasecmp(text.data(), word, text.size()) == 0;
}

// The source as a real number.
HRESULT toReal(const VARIANT& source, const Converter& converter, double& value) {
  if (isWhole(source.vt) || source.vt == VT_BOOL) {
    value = source.vt == VT_UI8 ? static_cast<double>(source.ullVal) : static_cast<double>(wholeOf(source));
    return S_OK;
  }
  switch (source.vt) {
    case VT_EMPTY:
      value = 0;
      return S_OK;
    case VT_R4:
      value = static_cast<double>(source.fltVal);
      return S_OK;
    case VT_R8:
    case VT_DATE:
      value = source.dblVal;
      return S_OK;
    case VT_CY:
      value = static_cast<double>(source.cyVal) / 10000;
      return S_OK;
    case VT_BSTR: {
      const std::wstring_view text = textOf(source.bstrVal);
      if (equalsNoCase(text, L"True")) return value = -1, S_OK;
      if (equalsNoCase(text, L"False")) return value = 0, S_OK;
      return numberOf(text, converter, value) ? S_OK : DISP_E_TYPEMISMATCH;
    }
    default:
      return DISP_E_TYPEMISMATCH;
  }
}

// The nearest whole number, halves to the even one, within the limits.
HRESULT toWhole(const VARIANT& source, const Converter& converter, double low, double high,
                std::int64_t& value) {
  if (isWhole(source.vt) || source.vt == VT_BOOL) {
    value = wholeOf(source);
    if (source.vt == VT_UI8 && value < 0) return DISP_E_OVERFLOW;
    return static_cast<double>(value) < low || static_cast<double>(value) > high ? DISP_E_OVERFLOW : S_OK;
  }
  double real = 0;
  RETURN_IF_FAILED(toReal(source, converter, real));
  const double rounded = std::nearbyint(real);
  if (!(rounded >= low && rounded <= high)) return DISP_E_OVERFLOW;
  value = static_cast<std::int64_t>(rounded);
  return S_OK;
}

template <class T>
HRESULT putWhole(const VARIANT& source, const Converter& converter, T& target) {
  // The largest double below 2^63: a value beyond it has no 64-bit form.
  const double high =
      sizeof(T) == 8 ? 9223372036854774784.0 : static_cast<double>(std::numeric_limits<T>::max());
  std::int64_t value = 0;
  RETURN_IF_FAILED(
      toWhole(source, converter, static_cast<double>(std::numeric_limits<T>::min()), high, value));
  target = static_cast<T>(value);
  return S_OK;
}

HRESULT putText(const VARIANT& source, const Converter& converter, BSTR& target) {
  std::wstring text;
  if (isWhole(source.vt)) {
    text = source.vt == VT_UI8 ? std::to_wstring(source.ullVal) : std::to_wstring(wholeOf(source));
  } else if (source.vt == VT_BOOL) {
    text = converter.flags & VARIANT_ALPHABOOL ? (source.boolVal ? L"True" : L"False")
                                               : (source.boolVal ? L"-1" : L"0");
  } else if (source.vt == VT_R4 || source.vt == VT_R8) {
    double value = 0;
    toReal(source, converter, value);
    text = realText(value, source.vt == VT_R4, converter);
  } else if (source.vt == VT_CY) {
    text = realText(static_cast<double>(source.cyVal) / 10000, false, converter);
  } else if (source.vt == VT_DATE) {
    text = dateText(source.date);
  } else if (source.vt != VT_EMPTY) {
    return DISP_E_TYPEMISMATCH;
  }
  target = SysAllocStringLen(text.data(), static_cast<std::uint32_t>(text.size()));
  return target ? S_OK : E_OUTOFMEMORY;
}

HRESULT putDate(const VARIANT& source, const Converter& converter, DATE& target) {
  if (source.vt == VT_BSTR && dateOf(textOf(source.bstrVal), target)) return S_OK;
  return toReal(source, converter, target);
}

HRESULT putObject(const VARIANT& source, REFIID id, IUnknown*& target) {
  if (source.vt != VT_UNKNOWN && source.vt != VT_DISPATCH) return DISP_E_TYPEMISMATCH;
  if (!source.punkVal) return S_OK;
  void* object = nullptr;
  if (FAILED(source.punkVal->QueryInterface(id, &object))) return DISP_E_TYPEMISMATCH;
  target = static_cast<IUnknown*>(object);
  return S_OK;
}

// Makes the value of the new type; `result` has that type already and holds nothing.
HRESULT convert(const VARIANT& source, const Converter& converter, VARIANT& result) {
  switch (result.vt) {
    case VT_I1:
      return putWhole(source, converter, result.cVal);
    case VT_UI1:
      return putWhole(source, converter, result.bVal);
    case VT_I2:
      return putWhole(source, converter, result.iVal);
    case VT_UI2:
      return putWhole(source, converter, result.uiVal);
    case VT_I4:
    case VT_INT:
      return putWhole(source, converter, result.lVal);
    case VT_UI4:
    case VT_UINT:
      return putWhole(source, converter, result.ulVal);
    case VT_I8:
      return putWhole(source, converter, result.llVal);
    case VT_UI8:
      return putWhole(source, converter, result.ullVal);
    case VT_R8:
      return toReal(source, converter, result.dblVal);
    case VT_R4: {
      double value = 0;
      RETURN_IF_FAILED(toReal(source, converter, value));
      if (std::isfinite(value) && std::fabs(value) > static_cast<double>(std::numeric_limits<float>::max())) {
        return DISP_E_OVERFLOW;
      }
      result.fltVal = static_cast<float>(value);
      return S_OK;
    }
    case VT_CY: {
      double value = 0;
      RETURN_IF_FAILED(toReal(source, converter, value));
      if (!(std::fabs(value) < 922337203685477.0)) return DISP_E_OVERFLOW;
      result.cyVal = static_cast<std::int64_t>(std::nearbyint(value * 10000));
      return S_OK;
    }
    case VT_BOOL: {
      double value = 0;
      RETURN_IF_FAILED(toReal(source, converter, value));
      result.boolVal = value != 0 ? VARIANT_TRUE : VARIANT_FALSE;
      return S_OK;
    }
    case VT_DATE:
      return putDate(source, converter, result.date);
    case VT_BSTR:
      return putText(source, converter, result.bstrVal);
    case VT_UNKNOWN:
      return putObject(source, IUnknown::iid, result.punkVal);
    case VT_DISPATCH: {
      IUnknown* object = nullptr;
      RETURN_IF_FAILED(putObject(source, IDispatch::iid, object));
      result.punkVal = object;
      return S_OK;
    }
    case VT_EMPTY:
    case VT_NULL:
      return DISP_E_TYPEMISMATCH;
    default:
      return DISP_E_BADVARTYPE;
  }
}

}  // namespace

HRESULT VariantChangeTypeEx(VARIANT* target, const VARIANT* source, LCID locale, std::uint16_t flags,
                            VARTYPE type) {
  if (!target || !source) return E_POINTER;
  VARIANT plain;
  RETURN_IF_FAILED(VariantCopyInd(&plain, source));
  if (plain.vt == type) {
    VariantClear(target);
    *target = plain;
    return S_OK;
  }
  VARIANT result;
  result.vt = type;
  const bool array = (plain.vt | type) & VT_ARRAY;
  const HRESULT hr =
      array ? DISP_E_TYPEMISMATCH : convert(plain, Converter{locale == LOCALE_INVARIANT, flags}, result);
  VariantClear(&plain);
  RETURN_IF_FAILED(hr);
  VariantClear(target);
  *target = result;
  return S_OK;
}

HRESULT VariantChangeType(VARIANT* target, const VARIANT* source, std::uint16_t flags, VARTYPE type) {
  return VariantChangeTypeEx(target, source, LOCALE_USER_DEFAULT, flags, type);
}

}  // namespace qiro
