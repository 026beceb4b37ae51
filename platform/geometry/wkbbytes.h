// The bytes of well-known binary, for readers of it: they are taken from the front, and each step is false
// when there are too few.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace qiro {

class WkbBytes {
 protected:
  explicit WkbBytes(std::string_view bytes) : bytes_(bytes) {}

  // The order of the bytes that follow, and the word of their type (wkbtype.h).
  bool head(std::uint32_t& type) {
    std::uint8_t order = 0;
    if (!take(&order, 1) || order > 1) return false;
    swap_ = order == 0;
    return word(type);
  }
  bool word(std::uint32_t& value) {
    if (!take(&value, sizeof value)) return false;
    if (swap_) value = __builtin_bswap32(value);
    return true;
  }
  bool number(double& value) {
    std::uint64_t bits = 0;
    if (!take(&bits, sizeof bits)) return false;
    value = std::bit_cast<double>(swap_ ? __builtin_bswap64(bits) : bits);
    return true;
  }
  bool take(void* to, std::size_t size) {
    if (bytes_.size() < size) return false;
    if (size) std::memcpy(to, bytes_.data(), size);
    bytes_.remove_prefix(size);
    return true;
  }

  std::string_view bytes_;
  bool swap_ = false;
};

}  // namespace qiro
