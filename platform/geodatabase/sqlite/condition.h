// Conditions and orders as SQLite takes them.
#pragma once

#include "platform/geodatabase/store/condition.h"

namespace qiro::store {

// Dates are compared in the order of time, however the dates of the table are written.
class SqliteDialect final : public Dialect {
 public:
  std::string date(const std::wstring& moment, bool member) const override;
  std::string now(const std::wstring& which) const override;
};

// Parsed and written. What the expression does is checked once more when it is prepared for reading.
std::string sqliteCondition(std::wstring_view condition);
std::string sqliteOrder(std::wstring_view order);

}  // namespace qiro::store
