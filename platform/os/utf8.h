// Wide text to and from the UTF-8 of files. What is no valid UTF-8 comes out as U+FFFD.
#pragma once

#include <string>
#include <string_view>

namespace qiro {

void appendUtf8(std::string& bytes, std::wstring_view text);
void appendWide(std::wstring& text, std::string_view bytes);

inline std::string toUtf8(std::wstring_view text) {
  std::string bytes;
  appendUtf8(bytes, text);
  return bytes;
}
inline std::wstring fromUtf8(std::string_view bytes) {
  std::wstring text;
  appendWide(text, bytes);
  return text;
}

// As much of a text as has room in so many bytes of UTF-8: whole letters.
std::wstring_view beginningOf(std::wstring_view text, std::size_t bytes);

}  // namespace qiro
