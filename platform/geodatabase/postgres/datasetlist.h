// The datasets that a database shows: tables, feature classes, rasters, and what stands in our own lists.
#pragma once

#include "platform/geodatabase/postgres/datasetnames.h"

namespace qiro::store::postgres {

std::vector<DatasetInfo> allDatasets(Connection& connection, const DatasetNames& names);
// Without a database or an owner the login's are meant.
std::vector<DatasetInfo> datasetsNamed(Connection& connection, const DatasetNames& names,
                                       const ServerInfo& login, std::wstring_view name);

}  // namespace qiro::store::postgres
