#include "platform/geodatabase/files/tablesigns.h"

#include <algorithm>

namespace qiro::store {
namespace {

using enum DecimalSign;

class TableSigns {
 public:
  TableSigns(std::span<const TextColumn> columns, char separator)
      : separator_(separator),
        hasPoints_(std::ranges::any_of(columns, [](const TextColumn& each) { return tells(each, point); })),
        hasCommas_(std::ranges::any_of(columns, [](const TextColumn& each) { return tells(each, comma); })),
        isOfCommas_(separator != ',' && std::ranges::any_of(columns, [](const TextColumn& each) {
                      return tells(each, comma) && each.by(comma).has(WrittenNumber::kFraction);
                    })) {}

  ColumnReading readingOf(const TextColumn& column) const {
    const std::optional<DecimalSign> sign = signOf(column);
    if (sign && isOfNumbers(column, *sign)) return {.decimal = sign};
    return {.reason = column.reason(isOfCommas_)};
  }

 private:
  // Whether its numbers can be read by this sign alone.
  static bool tells(const TextColumn& column, DecimalSign decimal) {
    return column.hasSigns() && column.isOfNumbers(decimal) &&
           !column.by(decimal == point ? comma : point).fit();
  }

  std::optional<DecimalSign> signOf(const TextColumn& column) const {
    if (!column.hasSigns()) return point;
    if (!column.by(comma).fit())
      return isOfCommas_ && column.hasShortFractions() ? std::nullopt : std::optional(point);
    if (!column.by(point).fit()) return comma;
    // Both fit. Between commas 1.234 is a number as it stands, unless there are clear ones with commas alone.
    if (separator_ == ',') return hasCommas_ && !hasPoints_ ? std::nullopt : std::optional(point);
    if (hasPoints_ == hasCommas_) return {};
    if (hasCommas_) return comma;
    // 567 beside 1.234: decimals would be 567.000, or others would have fewer.
    const bool areThousands = column.by(point).has(WrittenNumber::kWhole) && !column.hasCommas();
    return areThousands ? std::nullopt : std::optional(point);
  }

  bool isOfNumbers(const TextColumn& column, DecimalSign decimal) const {
    const ColumnNumbers& numbers = column.by(decimal);
    return column.isOfNumbers(decimal) && numbers.type() != qiroFieldTypeString && !numbers.areRooms() &&
           !(decimal == point && column.isCounted()) && !mayBeList(column, decimal);
  }
  // Where commas separate, 3,5 is a list or a pair as often as a number, and 1,234 only beside 56.7 one.
  bool mayBeList(const TextColumn& column, DecimalSign decimal) const {
    if (separator_ != ',') return false;
    const bool areThousands = !column.by(comma).fit() && column.by(point).has(WrittenNumber::kFraction);
    return decimal == comma || (column.hasCommas() && !areThousands);
  }

  const char separator_;
  const bool hasPoints_, hasCommas_;  // in columns that can be read in one way only
  const bool isOfCommas_;             // before decimals, in the whole table
};

}  // namespace

std::vector<ColumnReading> readingsOf(std::span<const TextColumn> columns, char separator) {
  const TableSigns signs(columns, separator);
  std::vector<ColumnReading> readings;
  for (const TextColumn& column : columns) readings.push_back(signs.readingOf(column));
  return readings;
}

}  // namespace qiro::store
