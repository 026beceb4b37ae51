// How a text table writes what it has, told by all of it at once:
//
//   A;1.234;9,5    semicolons between values; 9,5 can be read in one way only, so 1.234 people are 1234, where others
//                  are 567
//   A,1.234,9.5    1.234 is less than 2
//   A;1.234        nobody can tell: a text
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// Of tab, semicolon and comma the one that divides most of the first lines alike. 0 where none does: a line is one
// value.
char separatorIn(std::string_view beginning);

// The sign before decimals. The other one may stand between thousands.
enum class DecimalSign : std::uint8_t { point, comma };

// "1.234,5" as "1234.5"; nothing where the other sign divides no thousands.
std::optional<std::string> withPoint(std::string_view number, DecimalSign decimal);

// What the values of a column have all been. "007", "-07", "+7" and a quoted " 7" are no numbers: they would not
// come out as they went in, and neither would more digits than numbers have.
class TextColumn {
 public:
  void add(std::string_view value);

  std::size_t length() const { return length_; }  // of the longest, in letters
  bool hasSigns() const { return hasSigns_; }
  bool hasCommas() const { return hasCommas_; }
  bool hasWholes() const { return hasWholes_; }  // numbers without either sign

  // Whether all can be read so, and whether they are more than digits in groups: 192.168.178.101 is an address.
  bool fits(DecimalSign decimal) const { return !has(decimal, kText); }
  bool isNumber(DecimalSign decimal) const { return fits(decimal) && has(decimal, kClear); }
  // What kind of number they are.
  qiroFieldType type(DecimalSign decimal) const;
  ColumnKind kind(DecimalSign decimal) const;

 private:
  // What has been found in them.
  static constexpr unsigned kText = 1, kClear = 2, kDecimals = 4;
  static constexpr unsigned kLarge = 8;  // a whole number beyond 32 bits
  static constexpr unsigned kLong = 16;  // one that has more digits than a double
  static unsigned foundIn(std::string_view number);
  static unsigned foundIn(std::string_view value, DecimalSign decimal);
  unsigned& found(DecimalSign decimal) { return found_[static_cast<std::size_t>(decimal)]; }
  bool has(DecimalSign decimal, unsigned what) const {
    return found_[static_cast<std::size_t>(decimal)] & what;
  }

  std::array<unsigned, 2> found_{};  // by the one sign and by the other
  bool hasSigns_ = false, hasCommas_ = false, hasWholes_ = false;
  std::size_t length_ = 0;
};

// Whether the columns are numbers, and by which sign; nothing for texts.
std::vector<std::optional<DecimalSign>> decimalSigns(std::span<const TextColumn> columns, char separator);

}  // namespace qiro::store
