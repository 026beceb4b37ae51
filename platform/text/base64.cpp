/*
 * Turns bytes into base64 text and back, three bytes to four letters by way of a 24-bit group. The
 * reading table is made from the writing alphabet at compile time, so both directions share one
 * list of letters.
 */
#include "platform/text/base64.h"

#include <array>

namespace qiro {
namespace {

constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::uint8_t none = 0xFF;

constexpr std::array<std::uint8_t, 256> values = [] {
  std::array<std::uint8_t, 256> result{};
  result.fill(none);
  for (std::size_t i = 0; i < letters.size(); ++i)
    result[static_cast<std::uint8_t>(letters[i])] = static_cast<std::uint8_t>(i);
  return result;
}();

}  // namespace

std::string toBase64(const std::uint8_t* bytes, std::size_t count) {
  std::string text;
  text.reserve((count + 2) / 3 * 4);
  for (std::size_t at = 0; at < count; at += 3) {
    const std::size_t taken = std::min<std::size_t>(3, count - at);
    std::uint32_t group = 0;
    for (std::size_t i = 0; i < 3; ++i) group = group << 8 | (i < taken ? bytes[at + i] : 0);
    // With n bytes taken, n + 1 letters carry bits and "=" fills the rest: the single byte 0x4D
    // gives "TQ==".
    for (std::size_t i = 0; i < 4; ++i) text += i <= taken ? letters[group >> (18 - 6 * i) & 63] : '=';
  }
  return text;
}

// On false, `bytes` keeps the groups that were decoded before the fault.
bool fromBase64(std::string_view text, std::vector<std::uint8_t>& bytes) {
  bytes.clear();
  bytes.reserve(text.size() / 4 * 3);
  std::uint32_t group = 0;
  int letterCount = 0, padding = 0;
  for (const char letter : text) {
    if (letter == ' ' || letter == '\n' || letter == '\r' || letter == '\t') continue;
    const std::uint8_t value = values[static_cast<std::uint8_t>(letter)];
    // A third "=" fails, and so does a letter behind the first one: padding can only end the text.
    if (letter == '=' ? ++padding > 2 : value == none || padding > 0) return false;
    group = group << 6 | (letter == '=' ? 0U : value);
    if (++letterCount % 4 != 0) continue;
    for (int i = 0; i < 3 - padding; ++i) bytes.push_back(static_cast<std::uint8_t>(group >> (16 - 8 * i)));
    group = 0;
  }
  return letterCount % 4 == 0;
}

}  // namespace qiro
