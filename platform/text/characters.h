// What characters are, and their other letter case, by Unicode: the same in every locale, so that
// names match for every user alike. A letter's counterpart is always one character.
#pragma once

namespace qiro {

wchar_t lowerOf(wchar_t c);
wchar_t upperOf(wchar_t c);
bool isSpace(wchar_t c);
bool isLetter(wchar_t c);
bool isLetterOrDigit(wchar_t c);

}  // namespace qiro
