// How a text table writes what it has, told by all of it at once:
//
//   A;1.234;9,5    semicolons between values; 9,5 can be read in one way only, so 1.234 people are 1234, where others
//                  are 567
//   A,1.234,9.5    1.234 is less than 2
//   A;1.234        nobody can tell: a text
//   10.30;9,5      a table has one sign before decimals: this is a time, a position, or whatever else
//   1.9, 1.10      in one column: counted, not measured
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

// What spreadsheets write above the names when they say it themselves, "sep=;": the sign, or nothing.
std::optional<char> namedSeparator(std::string_view beginning);

// The sign before decimals. The other one may stand between thousands.
enum class DecimalSign : std::uint8_t { point, comma };

// "1.234,5" as "1234.5", and "1 234,5" and "1'234,5", too; nothing where what stands between divides no thousands.
std::optional<std::string> withPoint(std::string_view number, DecimalSign decimal);

// What the values of a column have all been. "007", "-07", "+7", "1E02" and a quoted " 7" are no numbers: they would not
// come out as they went in, and neither would more digits than numbers have.
class TextColumn {
 public:
  void add(std::string_view value);

  std::size_t length() const { return length_; }  // of the longest, in letters
  bool hasSigns() const { return hasSigns_; }     // points or commas
  bool hasCommas() const { return hasCommas_; }
  bool hasWholes() const { return hasWholes_; }  // numbers without either sign

  // Whether all can be read so, and whether they are more than digits in groups: 192.168.178.101 is an address.
  // A blank or an apostrophe stands between thousands only where others have decimals: 777 123 456 is a telephone.
  bool fits(DecimalSign decimal) const {
    return !has(decimal, kText) && (!has(decimal, kMarks) || has(decimal, kFraction));
  }
  // So are 777.123.456 and 102,109,117: amounts begin with one or two digits somewhere, or have decimals.
  bool isNumber(DecimalSign decimal) const {
    const auto other = decimal == DecimalSign::point ? DecimalSign::comma : DecimalSign::point;
    return fits(decimal) && has(decimal, kClear) &&
           (!has(decimal, kGroups) || has(decimal, kAmount) || fits(other));
  }
  bool hasFractions(DecimalSign decimal) const { return has(decimal, kFraction); }
  bool hasGroups(DecimalSign decimal) const { return has(decimal, kMarks | kGroups); }
  // Positions and times have at most three decimals behind a point, most coordinates more.
  bool hasShortFractions() const { return 2 * shortFractions_ >= fractions_ && fractions_ > 0; }
  // 1.9 and 1.10.
  bool isCounted() const { return longestWithZero_.decimals > fewest_.decimals; }
  // 1E02. Programs write a sign behind the E, or a point before it.
  bool hasRooms(DecimalSign decimal) const {
    return has(decimal, kRoom) && !has(decimal, kFraction | kPower);
  }
  // One of the dates that make up most of the column, and are not written as 2026-01-17. Empty where it has none.
  std::string_view date() const {
    return dates_ > 0 && dates_ >= others_ + numbers_ ? date_ : std::string_view();
  }
  // What kind of number they are.
  qiroFieldType type(DecimalSign decimal) const;
  ColumnKind kind(DecimalSign decimal) const;

  // Why it has texts, though nearly all of them look like numbers or dates. Empty where they do not.
  std::string reason(bool isOfCommas) const;

 private:
  // What has been found in them.
  static constexpr unsigned kText = 1, kClear = 2, kDecimals = 4;
  static constexpr unsigned kLarge = 8;    // a whole number beyond 32 bits
  static constexpr unsigned kLong = 16;    // one that has more digits than a double
  static constexpr unsigned kGroups = 32;  // the sign that is not the decimal one
  static constexpr unsigned kMarks = 64;   // a blank or an apostrophe between thousands
  static constexpr unsigned kFraction = 128;
  static constexpr unsigned kShort = 256;  // with at most three decimals
  static constexpr unsigned kRoom = 512, kPower = 1024;
  static constexpr unsigned kAmount = 2048;  // groups that are no three digits, three digits, three digits
  static unsigned foundIn(std::string_view number);
  static unsigned foundIn(std::string_view value, DecimalSign decimal);
  void addText(std::string_view value);
  void noteDecimals(std::string_view value);
  unsigned& found(DecimalSign decimal) { return found_[static_cast<std::size_t>(decimal)]; }
  bool has(DecimalSign decimal, unsigned what) const {
    return found_[static_cast<std::size_t>(decimal)] & what;
  }

  std::array<unsigned, 2> found_{};  // by the one sign and by the other
  bool hasSigns_ = false, hasCommas_ = false, hasWholes_ = false;
  bool isDateClear_ = false;
  std::size_t length_ = 0;
  struct Fraction {
    std::size_t decimals;
    std::string value;
  };
  Fraction fewest_{.decimals = static_cast<std::size_t>(-1), .value = {}}, longestWithZero_{};  // with points
  std::size_t fractions_ = 0, shortFractions_ = 0;                                              // with points
  std::size_t numbers_ = 0, dates_ = 0, others_ = 0;  // each for itself; "-" is none of them
  std::string sign_, other_, date_;                   // the first that is more than digits, no number, a date
};

// How a column is read: as numbers by this sign, or as texts.
struct ColumnReading {
  std::optional<DecimalSign> decimal = {};
  std::string reason = {};  // of texts that look like numbers or dates
};
std::vector<ColumnReading> readingsOf(std::span<const TextColumn> columns, char separator);

}  // namespace qiro::store
