// Conditions and orders as SQLite takes them.
#pragma once

#include "platform/geodatabase/store/typedcondition.h"

namespace qiro::store {

// Dates are numbers of milliseconds (datefunctions.h), and letter case is known of all letters
// (letterfunctions.h).
class SqliteDialect : public Dialect {
 public:
  std::string date(const std::wstring& moment) const override;
  std::string call(std::string_view function, const std::vector<std::string>& arguments) const override;
  std::string operation(Operator operation, const std::vector<std::string>& operands) const override;
};

// Parsed and written, for a table of the database. What the expression does is checked once more when it is
// prepared for reading.
std::string sqliteCondition(std::wstring_view condition, const TableInfo& table,
                            const TableCalled& others = {});
std::string sqliteOrder(std::wstring_view order, const TableInfo& table, const TableCalled& others = {});

}  // namespace qiro::store
