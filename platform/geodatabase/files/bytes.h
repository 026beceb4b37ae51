// Numbers in files of either byte order.
#pragma once

#include <bit>
#include <cstring>
#include <string>
#include <string_view>

namespace qiro::store {

// Values are copied just as memory holds them and only the big-endian pair swaps, so a big-endian
// host would get both orders wrong.
static_assert(std::endian::native == std::endian::little);

template <class T>
T littleAt(std::string_view bytes, std::size_t offset) {
  T value;
  // The caller keeps offset + sizeof(T) within the bytes; copying allows unaligned offsets.
  std::memcpy(&value, bytes.data() + offset, sizeof(T));
  return value;
}
inline std::int32_t bigAt(std::string_view bytes, std::size_t offset) {
  // Bytes 00 00 01 02 load as 0x02010000 and swap to 258.
  return static_cast<std::int32_t>(__builtin_bswap32(littleAt<std::uint32_t>(bytes, offset)));
}

template <class T>
void appendLittle(std::string& bytes, T value) {
  bytes.append(reinterpret_cast<const char*>(&value), sizeof(T));
}
inline void appendBig(std::string& bytes, std::int32_t value) {
  appendLittle(bytes, __builtin_bswap32(static_cast<std::uint32_t>(value)));
}

}  // namespace qiro::store
