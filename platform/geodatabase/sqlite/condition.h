// Conditions and orders as SQLite takes them.
#pragma once

#include "platform/geodatabase/condition.h"

namespace qiro::store {

// Dates are compared in the order of time, however the dates of the table are written, and letter case is
// known of all letters (letterfunctions.h).
class SqliteDialect final : public Dialect {
 public:
  std::string date(const std::wstring& moment, bool member) const override;
  std::string now(const std::wstring& which) const override;
  std::string call(std::string_view function, const std::vector<std::string>& arguments) const override;
  std::string operation(Operator operation, const std::vector<std::string>& operands) const override;
};

// Parsed and written. What the expression does is checked once more when it is prepared for reading.
std::string sqliteCondition(std::wstring_view condition);
std::string sqliteOrder(std::wstring_view order);

}  // namespace qiro::store
