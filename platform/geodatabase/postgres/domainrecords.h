// The domains of a geodatabase in its tables.
#pragma once

#include "platform/geodatabase/postgres/connection.h"
#include "platform/geodatabase/store/domaincells.h"

namespace qiro::store::postgres {

// The one of a name, letter case aside, or all for "".
std::vector<ComPtr<IDomain>> readDomains(Connection& connection, std::wstring_view name);
void writeDomain(Connection& connection, const DomainRecord& record);  // a new one

}  // namespace qiro::store::postgres
