// Integers as few bytes: one for small magnitudes, one more for every further 7 bits.
//
//   std::string bytes;
//   vlq_encode(std::int32_t{-5}, bytes);
//   std::string_view left = bytes;
//   const auto value = vlq_decode<std::int32_t>(left);        // takes its bytes off the front
//
// A signed number becomes twice its magnitude, plus 1 when it is negative; the smallest one of its type,
// whose magnitude has no room, becomes the "minus 0" that is left over. Seven bits go into each byte, the
// lowest first; the top bit says that more follow. Both sides have to use the same type.
#pragma once

#include <concepts>
#include <limits>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/com/answer.h"

namespace qiro::Geometry_index {

template <std::integral T>
void vlq_encode(T value, std::string& bytes) {
  using Bits = std::make_unsigned_t<T>;
  auto bits = static_cast<Bits>(value);
  if (value < 0) {
    bits = static_cast<Bits>((0U - bits) << 1 | 1U);
  } else if (std::is_signed_v<T>) {
    bits = static_cast<Bits>(bits << 1);
  }
  for (; bits >= 0x80; bits = static_cast<Bits>(bits >> 7)) bytes.push_back(static_cast<char>(bits | 0x80U));
  bytes.push_back(static_cast<char>(bits));
}

template <std::integral T>
T vlq_decode(std::string_view& bytes) {
  using Bits = std::make_unsigned_t<T>;
  Bits bits = 0;
  for (int shift = 0;; shift += 7) {
    if (bytes.empty() || shift >= std::numeric_limits<Bits>::digits)
      throw Failure{E_FAIL, L"A number in a temporary file is damaged."};
    const auto byte = static_cast<unsigned char>(bytes.front());
    bytes.remove_prefix(1);
    bits = static_cast<Bits>(bits | static_cast<Bits>(byte & 0x7FU) << shift);
    if (byte < 0x80) break;
  }
  if (std::is_unsigned_v<T>) return static_cast<T>(bits);
  if (bits == 1) return std::numeric_limits<T>::min();
  const auto magnitude = static_cast<T>(bits >> 1);
  return static_cast<T>(bits & 1U ? -magnitude : magnitude);
}

}  // namespace qiro::Geometry_index
