// How a text table writes what it has, told by all of it at once:
//   A;1.234;9,5    semicolons between values, and 9,5 is a number: so 1.234 is 1234
//   A,1.234,9.5    1.234 is less than 2
//   A;1.234        nobody can tell: a text
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// Of tab, semicolon and comma the one that divides most lines alike, by the beginning of a table. 0 where
// none does: all of a line is one value.
char separatorIn(std::string_view beginning);

// "1.234,5" as "1234.5", where the decimal sign is a comma; nothing where the other sign divides no thousands.
std::optional<std::string> withDecimalPoint(std::string_view number, char decimal);

// "13.07.2024 8:30" as "2024-07-13 8:30"; nothing for other texts. Between dots the day is first. Dates whose year
// comes first stay texts: these have the order of days.
enum class DateOrder : std::uint8_t { dayFirst, monthFirst };
std::optional<std::string> withYearFirst(std::string_view date, DateOrder order);

// What a field's values have all been so far. "007", "+7" and a quoted " 7" are no numbers: they would not come
// out as they went in, and neither would more digits than numbers have.
class TextColumn {
 public:
  struct Meaning {
    qiroFieldType type = qiroFieldTypeString;
    ColumnKind kind = ColumnKind::plain;
    bool hasDecimalCommas = false;
    DateOrder order = DateOrder::dayFirst;
  };

  void add(std::string_view text);
  bool isReadable() const { return isReadable_; }  // all of it is UTF-8
  std::size_t length() const { return length_; }

  static std::vector<Meaning> meanings(std::span<const TextColumn> columns, char separator);

 private:
  struct Numbers {
    bool integer = true;
    bool whole = true;  // of 64 bits
    bool real = true;
    bool isLong = false;  // a whole number has more digits than a double

    void add(std::string_view text);
    void refuse() { integer = whole = real = false; }
    Numbers operator&(const Numbers& other) const;
    Meaning meaning() const;
  };

  Meaning byPoint() const { return hasDigits_ ? (plain_ & byPoint_).meaning() : Meaning(); }
  Meaning byComma() const;

  bool isDate(DateOrder order) const { return length_ > 0 && isDate_[static_cast<std::size_t>(order)]; }
  void addDate(std::string_view text);

  bool isDate_[2] = {true, true};
  Numbers plain_;              // values without either sign
  Numbers byPoint_, byComma_;  // the others, with the one or the other before decimals
  bool hasPlain_ = false;
  bool hasSigns_ = false;
  bool isOfCommas_ = false;  // one of them can be read with a decimal comma alone
  bool hasDigits_ = false;   // "nan" and "inf" alone are names
  bool isReadable_ = true;
  std::size_t length_ = 0;
};

}  // namespace qiro::store
