// The domains of a geodatabase in its tables.
#pragma once

#include "platform/geodatabase/postgres/connection.h"
#include "platform/geodatabase/store/domaincells.h"

namespace qiro::store::postgres {

std::vector<ComPtr<IDomain>> readDomains(Connection& connection);
void writeDomain(Connection& connection, const DomainRecord& record);  // a new one

}  // namespace qiro::store::postgres
