// What the values of a column in a text table have all been, told as they are read:
//
//   TextColumn column;
//   for (std::string_view value : …) column.add(value);
//   column.by(DecimalSign::comma).areNumbers();
//
// It keeps a few of them to show, however many there are.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "platform/geodatabase/files/texttablenumber.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// All values of a column, read by one sign before decimals.
class ColumnNumbers {
 public:
  void add(const WrittenNumber& number) { traits_ |= number.traits; }

  bool has(unsigned any) const { return traits_ & any; }
  // Whether all can be read so. A blank or an apostrophe stands between thousands only where others have decimals:
  // 777 123 456 is a telephone.
  bool fit() const {
    return !has(WrittenNumber::kText) && (!has(WrittenNumber::kMarked) || has(WrittenNumber::kFraction));
  }
  // And whether they are more than digits in groups: 192.168.178.101 is an address.
  bool areNumbers() const {
    constexpr unsigned clear = WrittenNumber::kWhole | WrittenNumber::kFraction | WrittenNumber::kPower;
    return fit() && has(clear | WrittenNumber::kRoom);
  }
  // 1E02 without others that tell decimals or powers.
  bool areRooms() const {
    return has(WrittenNumber::kRoom) && !has(WrittenNumber::kFraction | WrittenNumber::kPower);
  }
  bool haveMarks() const { return has(WrittenNumber::kGrouped | WrittenNumber::kMarked); }
  qiroFieldType type() const;  // texts where numbers had fewer digits
  ColumnKind kind() const;

 private:
  unsigned traits_ = 0;
};

class TextColumn {
 public:
  void add(std::string_view value);

  std::size_t length() const { return length_; }  // of the longest, in letters
  const ColumnNumbers& by(DecimalSign decimal) const { return numbers_[static_cast<std::size_t>(decimal)]; }
  // Whether all are numbers by this sign. Columns like 777.123.456 and 102,109,117 are not: amounts begin with one digit
  // or two somewhere, or have decimals.
  bool isOfNumbers(DecimalSign decimal) const;
  bool hasCommas() const;
  bool hasSigns() const;  // points or commas
  // Positions and times have at most three decimals behind a point, most coordinates more.
  bool hasShortFractions() const { return fractions_ > 0 && 2 * shortFractions_ >= fractions_; }
  // 1.9 and 1.10: one that is longer than another ends in 0.
  bool isCounted() const { return longestWithZero_.decimals > shortest_.decimals; }
  // One of the dates that are at least half of the values, and are not written as 2026-01-17. Empty: there are none.
  std::string_view date() const;

  // Why it is no column of numbers, though nearly all values look like numbers or dates. Empty where they do not.
  std::string reason(bool isTableOfCommas) const;

 private:
  bool addNumber(std::string_view value);
  void addText(std::string_view value);
  void noteFraction(std::string_view value, const WrittenNumber& number);
  bool isOpen() const {  // some sign may still make numbers of all
    return !numbers_[0].has(WrittenNumber::kText) || !numbers_[1].has(WrittenNumber::kText);
  }

  struct Fraction {
    std::size_t decimals;
    std::string text;
  };

  std::array<ColumnNumbers, 2> numbers_;  // by the one sign and by the other
  std::size_t length_ = 0;
  // How many values look like what; "-" like nothing.
  std::size_t likeNumbers_ = 0, likeDates_ = 0, others_ = 0;
  std::size_t fractions_ = 0, shortFractions_ = 0;  // with points
  Fraction shortest_{.decimals = std::string::npos, .text = {}}, longestWithZero_{};
  std::string sign_, other_, date_;  // the first that is more than digits, no number, a date
  bool isDateClear_ = false;         // it tells whether 7 is written 07
};

}  // namespace qiro::store
