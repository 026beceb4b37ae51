// Conditions whose values have the types of the fields that they stand beside. Every store reads them here, and
// then only translates:
//
//   ts > '2024-07-05 12:00'    a text beside a date is the date that it tells, or is refused
//   ts > current_date - 30     dates count in days; what can be worked out is one date
//   g = '6f96…'                a text beside a GUID is the GUID, in the form that cells have
//   open = 'false'             beside a truth 0 or 1
//
// Conditions that are kept stay as they were written: "current_date" is another day tomorrow.
#pragma once

#include <functional>
#include <memory>

#include "platform/geodatabase/condition.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// Calls that no caller can write. Moments are compared to the millisecond, and are what Kind::date has in these
// trees; where a date is a text it stands there as one.
// A field of dates, as its clock shows it; nothing for what is no date. Beside dates with a zone it has more parts, and
// cells that know theirs are shown by Greenwich's clock:
//   1 where a Z in the field means Greenwich, else 0
//   beside dates of the user's, how many seconds his clock is before Greenwich's: it is his that shows them then
inline constexpr const wchar_t* kMoment = L"moment of";
// A text: fails for one that is no date. Beside dates of the user's it has the last part, too.
inline constexpr const wchar_t* kMomentIn = L"moment in";
inline constexpr const wchar_t* kTextOfMoment = L"text of moment";  // as cells have it
inline constexpr const wchar_t* kClockIn = L"clock in";             // a text, as functions on dates read it
inline constexpr const wchar_t* kDaysLater = L"days later";         // a moment, and how many
inline constexpr const wchar_t* kDaysBetween = L"days between";     // the later moment, the earlier one
inline constexpr const wchar_t* kGuidIn = L"guid in";               // a text, in the form that cells have

// The tables that queries within a condition read; null for one that is not known.
using TableCalled = std::function<std::shared_ptr<const TableInfo>(const std::vector<std::wstring>& name)>;

// Throw for what is no condition, and for values that their fields cannot have. Blank: an empty one.
Expression typedCondition(std::wstring_view text, const TableInfo& table, const TableCalled& others = {});
std::vector<OrderTerm> typedOrder(std::wstring_view text, const TableInfo& table,
                                  const TableCalled& others = {});

ValueType valueTypeOf(const FieldInfo& field);
// What a value is by what its parts are: who changes these asks again. A field stays what it was found to be.
ValueType valueTypeOf(const Expression& value);
inline Expression typed(Expression value) {
  value.valueType = valueTypeOf(value);
  return value;
}

// In braces and large letters, as cells have it; empty for a text that is no GUID.
std::wstring guidIn(std::wstring_view text);

}  // namespace qiro::store
