/*
 * Compares a cell with the column that is to take it and counts, under the field's name, what will
 * be different once it is stored. The value itself stays as it is, and nothing is worked out
 * unless losses are being counted.
 */
#include "platform/geodatabase/postgres/changedvalues.h"

#include <cmath>

#include "platform/com/losses.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/cellvalue.h"

namespace qiro::store::postgres {
namespace {

// A cell of another kind gives 0, which passes the tests for truths and for decimals and so is not
// counted there.
double numberIn(const Cell& cell) {
  return cell.kind == Cell::Kind::integer ? static_cast<double>(cell.integer)
         : cell.kind == Cell::Kind::real  ? cell.real
                                          : 0;
}

// What stands behind the 15 digits that a double has room for counts as none.
bool hasMoreDecimals(double number, int decimals) {
  // Scaling is seldom exact: 1.15 * 100 gives 114.99999999999999, which is 1.4e-14 off and within
  // the bound of 1.15e-13. 1.234 with 2 decimals is 0.4 off and counts as rounded.
  constexpr double kBehindDigits = 1e-15;
  const double moved = number * std::pow(10, decimals);
  return std::abs(moved - std::nearbyint(moved)) > std::abs(moved) * kBehindDigits;
}

// Yes is 1, or -1 as scripts have it.
bool isOtherTruth(double number) { return number != 0 && std::abs(number) != 1; }

}  // namespace

void countChange(const Cell& value, const ServerColumn& column, const std::wstring& field) {
  if (!Losses::areCounted()) return;
  if (column.form == Form::boolean && isOtherTruth(numberIn(value)))
    Losses::count(field, L"neither 0 nor 1, and became 1");
  if ((column.form == Form::float4 && value.kind == Cell::Kind::real && !fitsSingle(value.real)) ||
      (column.decimals && hasMoreDecimals(numberIn(value), *column.decimals)))
    Losses::count(field, L"rounded");
  if (column.form == Form::day && hasTimeOfDay(value.data))
    Losses::count(field, L"written without the time of day");
}

}  // namespace qiro::store::postgres
