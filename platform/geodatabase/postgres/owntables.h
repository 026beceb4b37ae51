// The schema "qiro_catalog": what the server has no place for. Tables are named there by their numbers
// (regclass), so that entries follow whoever renames a table, also through a dump.
#pragma once

#include "platform/geodatabase/postgres/connection.h"

namespace qiro::store::postgres {

bool hasOwnTables(Connection& connection);  // and may read them
void makeOwnTables(Connection& connection);

// Entries of tables that somebody has dropped: their numbers may be given to new ones.
void forgetTable(Connection& connection, std::uint32_t table);

}  // namespace qiro::store::postgres
