/*
 * Converts between UTF-8 and wide strings that hold one code point per element, putting a
 * replacement character for malformed input instead of failing. Both append functions keep what
 * the target string already holds. appendWide copies ASCII itself and hands other lead bytes to
 * readLong, which moves the shared position past what it has used. beginningOf measures by the
 * same length classes as appendUtf8 but encodes nothing.
 */
#include "platform/os/utf8.h"

#include <cstdint>

namespace qiro {
namespace {

constexpr wchar_t replacement = 0xFFFD;

bool isContinuation(char c) { return (static_cast<unsigned char>(c) & 0xC0) == 0x80; }

// Reads the character that begins with the non-ASCII byte at `at` and moves on.
wchar_t readLong(std::string_view bytes, std::size_t& at) {
  const auto lead = static_cast<unsigned char>(bytes[at++]);
  // C0 and C1 could only begin overlong forms, and F5 to FF lie beyond U+10FFFF. Like a stray
  // continuation byte they use up one byte and give one replacement.
  const int more = lead >= 0xF0 && lead <= 0xF4  ? 3
                   : lead >= 0xE0 && lead < 0xF0 ? 2
                   : lead >= 0xC2 && lead < 0xE0 ? 1
                                                 : 0;
  if (more == 0) return replacement;
  // Keeps the payload bits of the lead. For E2 82 AC, `more` is 2 and the mask 0x0F: 2, then 0x82,
  // then 0x20AC.
  std::uint32_t code = lead & (0x3Fu >> more);
  for (int i = 0; i < more; ++i) {
    // The byte that breaks the sequence is not consumed, so an ASCII letter after a truncated
    // character survives.
    if (at == bytes.size() || !isContinuation(bytes[at])) return replacement;
    code = (code << 6) | (static_cast<unsigned char>(bytes[at++]) & 0x3F);
  }
  // Refuses overlong forms by length: E0 80 AF would give 0x2F, which is below 0x800.
  constexpr std::uint32_t least[] = {0, 0x80, 0x800, 0x10000};
  const bool surrogate = code >= 0xD800 && code < 0xE000;
  return code < least[more] || surrogate || code > 0x10FFFF ? replacement : static_cast<wchar_t>(code);
}

}  // namespace

void appendUtf8(std::string& bytes, std::wstring_view text) {
  const std::size_t start = bytes.size();
  bytes.resize(start + text.size());
  char* out = bytes.data() + start;
  std::size_t i = 0;
  while (i < text.size() && static_cast<std::uint32_t>(text[i]) < 0x80) *out++ = static_cast<char>(text[i++]);
  bytes.resize(start + i);  // the rest is rare: one by one
  for (; i < text.size(); ++i) {
    auto code = static_cast<std::uint32_t>(text[i]);
    if ((code >= 0xD800 && code < 0xE000) || code > 0x10FFFF) code = replacement;
    if (code < 0x80) {
      bytes += static_cast<char>(code);
    } else if (code < 0x800) {
      bytes += static_cast<char>(0xC0 | (code >> 6));
      bytes += static_cast<char>(0x80 | (code & 0x3F));
    } else if (code < 0x10000) {
      bytes += static_cast<char>(0xE0 | (code >> 12));
      bytes += static_cast<char>(0x80 | ((code >> 6) & 0x3F));
      bytes += static_cast<char>(0x80 | (code & 0x3F));
    } else {
      bytes += static_cast<char>(0xF0 | (code >> 18));
      bytes += static_cast<char>(0x80 | ((code >> 12) & 0x3F));
      bytes += static_cast<char>(0x80 | ((code >> 6) & 0x3F));
      bytes += static_cast<char>(0x80 | (code & 0x3F));
    }
  }
}

void appendWide(std::wstring& text, std::string_view bytes) {
  text.reserve(text.size() + bytes.size());
  for (std::size_t at = 0; at < bytes.size();) {
    const char c = bytes[at];
    if (static_cast<unsigned char>(c) < 0x80) {
      text += static_cast<wchar_t>(c);
      ++at;
    } else {
      text += readLong(bytes, at);
    }
  }
}

std::wstring_view beginningOf(std::wstring_view text, std::size_t bytes) {
  for (std::size_t i = 0, used = 0; i < text.size(); ++i) {
    const auto code = static_cast<std::uint32_t>(text[i]);
    // A lone surrogate counts 3, as its replacement does.
    used += code < 0x80 ? 1 : code < 0x800 ? 2 : code < 0x10000 ? 3 : 4;
    if (used > bytes) return text.substr(0, i);
  }
  return text;
}

}  // namespace qiro
