#include "platform/base/wildcard.h"

#include "platform/base/characters.h"

namespace qiro {

// When the rest does not fit, the last "*" takes one character more.
bool matchesWildcard(std::wstring_view text, std::wstring_view pattern) {
  std::size_t n = 0, p = 0, star = std::wstring_view::npos, taken = 0;
  while (n < text.size()) {
    if (p < pattern.size() && pattern[p] == L'*') {
      star = p++;
      taken = n;
    } else if (p < pattern.size() && (pattern[p] == L'?' || sameNoCase(pattern[p], text[n]))) {
      ++p, ++n;
    } else if (star != std::wstring_view::npos) {
      p = star + 1;
      n = ++taken;
    } else {
      return false;
    }
  }
  return pattern.find_first_not_of(L'*', p) == std::wstring_view::npos;
}

}  // namespace qiro
