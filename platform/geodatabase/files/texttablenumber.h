// Numbers as people write them in text tables. What stands before decimals is told by the whole table (tablesigns.h):
//
//   1234.5   1,234.5   1 234.5   1'234.5    a point
//   1234,5   1.234,5   1 234,5   1'234,5    a comma
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace qiro::store {

enum class DecimalSign : std::uint8_t { point, comma };

// What a text is when it is read by one of the signs. "007", "-07", "+7" and a quoted " 7" are no numbers: they would not
// come out as they went in.
struct WrittenNumber {
  enum Trait : unsigned {
    kNone = 0,
    kText = 1,           // it is no number
    kWhole = 1 << 1,     // neither sign is in it
    kFraction = 1 << 2,  // decimals
    kGrouped = 1 << 3,   // the other sign between thousands
    kMarked = 1 << 4,    // a blank or an apostrophe there
    kAmount = 1 << 5,    // thousands that are no 777.123.456: one or two digits come first, or decimals last
    kPower = 1 << 6,     // 1e+05 and 1.0E10, as programs write them
    kRoom = 1 << 7,      // 1E02
    kReal = 1 << 8,      // it is no whole number of 64 bits
    kLarge = 1 << 9,     // it is one beyond 32 bits
    kManyDigits = 1 << 10,  // more than a double has
  };

  unsigned traits = kText;
  std::size_t decimals = 0;

  bool is(unsigned any) const { return traits & any; }
};
WrittenNumber numberBy(DecimalSign decimal, std::string_view text);

// "1.234,5" as "1234.5". The text is a number by this sign.
std::string withPoint(std::string_view number, DecimalSign decimal);

}  // namespace qiro::store
