#include "platform/base/characters.h"

#include <locale.h>
#include <wctype.h>
#include <algorithm>

namespace qiro {
namespace {

// The tables that the C library has for UTF-8, whatever locale the program runs in.
locale_t unicode() {
  static const locale_t locale = [] {
    const locale_t utf8 = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return utf8 ? utf8 : ::newlocale(LC_CTYPE_MASK, "C", nullptr);
  }();
  return locale;
}

bool isAscii(wchar_t c) { return c >= 0 && c < 0x80; }
wint_t wide(wchar_t c) { return static_cast<wint_t>(c); }

}  // namespace

wchar_t lowerOf(wchar_t c) {
  if (isAscii(c)) return c >= L'A' && c <= L'Z' ? c + (L'a' - L'A') : c;
  return static_cast<wchar_t>(::towlower_l(wide(c), unicode()));
}

wchar_t upperOf(wchar_t c) {
  if (isAscii(c)) return c >= L'a' && c <= L'z' ? c - (L'a' - L'A') : c;
  return static_cast<wchar_t>(::towupper_l(wide(c), unicode()));
}

bool isSpace(wchar_t c) { return ::iswspace_l(wide(c), unicode()); }
bool isLetter(wchar_t c) { return ::iswalpha_l(wide(c), unicode()); }
bool isLetterOrDigit(wchar_t c) { return ::iswalnum_l(wide(c), unicode()); }

// Names and paths often begin alike: from the end most differences show at once.
bool equalNoCase(std::wstring_view a, std::wstring_view b) {
  return std::equal(a.rbegin(), a.rend(), b.rbegin(), b.rend(), sameNoCase);
}

}  // namespace qiro
