// Who has which rights on a table, as statements for another one. Rights on columns come along where that has them.
#pragma once

#include "platform/geodatabase/postgres/tablename.h"

namespace qiro::store::postgres {

std::string rightsOf(Connection& connection, const TableName& old, const TableName& draft,
                     bool withPolicies = true);

}  // namespace qiro::store::postgres
