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
#include <string>
#include <utility>

#include "platform/geodatabase/store/conditionfunctions.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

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
// A value that has no parts.
inline Expression leaf(Expression::Kind kind, std::wstring text) {
  Expression result;
  result.kind = kind;
  result.text = std::move(text);
  return typed(std::move(result));
}

// In braces and large letters, as cells have it; empty for a text that is no GUID.
std::wstring guidIn(std::wstring_view text);

}  // namespace qiro::store
