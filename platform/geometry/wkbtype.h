// The word in well-known binary that says what follows.
#pragma once

#include <cstdint>

namespace qiro {

struct WkbType {
  std::uint32_t kind;  // 1 point … 7 collection, then curves
  bool z, m;
};

// Z and m come as thousands, as the standard has it, or as high bits.
constexpr WkbType wkbTypeOf(std::uint32_t word) {
  const std::uint32_t plain = word & 0x0FFFFFFF, thousands = plain / 1000;
  return {plain % 1000, (word & 0x80000000) || thousands == 1 || thousands == 3,
          (word & 0x40000000) || thousands == 2 || thousands == 3};
}

}  // namespace qiro
