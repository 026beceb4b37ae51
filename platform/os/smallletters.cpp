/*
 * ASCII text is lowered byte by byte in place; a text with any other byte is widened, lowered by
 * lowerOf and turned back into UTF-8.
 */
#include "platform/os/smallletters.h"

#include <algorithm>

#include "platform/base/characters.h"
#include "platform/os/utf8.h"

namespace qiro {

// Texts are converted only where that can make a difference.
std::string inSmallLetters(std::string text) {
  const auto isPlain = [](char c) { return static_cast<unsigned char>(c) < 0x80; };
  if (std::ranges::all_of(text, isPlain)) {
    // 'A' is 65 and becomes 97, 'a'. An empty text takes this way too.
    std::ranges::transform(text, text.begin(),
                           [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
    return text;
  }
  std::wstring wide = fromUtf8(text);
  std::ranges::transform(wide, wide.begin(), lowerOf);
  return toUtf8(wide);
}

}  // namespace qiro
