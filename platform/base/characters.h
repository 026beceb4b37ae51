// What characters are, and their other letter case, by Unicode: the same in every locale, so that
// names match for every user alike. A letter's counterpart is always one character.
#pragma once

#include <string_view>

namespace qiro {

wchar_t lowerOf(wchar_t c);
wchar_t upperOf(wchar_t c);
bool isSpace(wchar_t c);
bool isLetter(wchar_t c);
bool isLetterOrDigit(wchar_t c);

inline bool sameNoCase(wchar_t a, wchar_t b) { return a == b || lowerOf(a) == lowerOf(b); }
// Whether two texts are the same apart from letter case.
bool equalNoCase(std::wstring_view a, std::wstring_view b);

}  // namespace qiro
