// A table, and the number that the server knows it by.
#pragma once

#include <cstdint>
#include <string>

#include "platform/geodatabase/postgres/connection.h"

namespace qiro::store::postgres {

struct TableName {
  std::uint32_t id = 0;
  std::string owner;
  std::string table;
  std::string kind = "TABLE";  // as statements call it: a view is a table too

  std::string quoted() const { return identifier(owner) + "." + identifier(table); }
};

}  // namespace qiro::store::postgres
