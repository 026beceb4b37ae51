// The order of field values of any type.
#pragma once

#include <cmath>

#include "platform/text/variantvalue.h"

namespace qiro {

// Nothing comes before anything, numbers before texts. NaN is the greatest number, as on servers.
inline int compareValues(const Variant& a, const Variant& b, bool caseSensitive) {
  if (a.isEmpty() || b.isEmpty()) return static_cast<int>(b.isEmpty()) - static_cast<int>(a.isEmpty());
  if (a.isText() && b.isText()) {
    if (caseSensitive) return textOf(a.bstrVal).compare(textOf(b.bstrVal));
    return String(textOf(a.bstrVal)).CompareNoCase(b.bstrVal);
  }
  if (a.isText() != b.isText()) return a.isText() ? 1 : -1;
  const auto exact = [](const Variant& value) -> long double {  // has room for 64 bits
    return value.vt == VT_I8 ? static_cast<long double>(value.llVal) : value.number();
  };
  const long double left = exact(a), right = exact(b);
  if (std::isnan(left) || std::isnan(right))
    return static_cast<int>(std::isnan(left)) - static_cast<int>(std::isnan(right));
  return left < right ? -1 : left > right;
}

}  // namespace qiro
