// BSTR: the text of interface methods. Wide characters with their count in front and a zero
// behind; null stands for the empty text. Whoever is given one frees it. Use BString
// (platform/text/bstring.h) to own one.
#pragma once

#include <string_view>

#include "platform/base/hresult.h"

namespace qiro {

using BSTR = wchar_t*;

// Null for a null text, and when there is no memory.
BSTR SysAllocString(const wchar_t* text);
// `text` may be null: then the characters are left for the caller to fill.
BSTR SysAllocStringLen(const wchar_t* text, std::uint32_t length);
void SysFreeString(BSTR text);
std::uint32_t SysStringLen(const wchar_t* text);

inline std::wstring_view textOf(const wchar_t* bstr) {
  return bstr ? std::wstring_view(bstr, SysStringLen(bstr)) : std::wstring_view();
}

}  // namespace qiro
