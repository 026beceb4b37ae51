// The domains of a geodatabase in its tables.
#pragma once

#include "platform/geodatabase/postgres/connection.h"
#include "platform/geodatabase/store/domaincells.h"

namespace qiro::store::postgres {

// The one of a name, letter case aside, or all for "".
std::vector<ComPtr<IDomain>> readDomains(Connection& connection, std::wstring_view name);
std::int64_t writeDomain(Connection& connection, const DomainRecord& record);  // a new one; answers its id

}  // namespace qiro::store::postgres
