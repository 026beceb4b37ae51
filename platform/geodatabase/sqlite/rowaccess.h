// Reading and appending rows of a GeoPackage's table.
#pragma once

#include "platform/geodatabase/sqlite/geopackagetable.h"

namespace qiro::store {

std::unique_ptr<RowReader> openReader(GeoPackageTable& table, const RowQuery& query);
// The greatest id by now; noId for none.
std::int64_t lastRow(Database& database, const TableSchema& table);
std::int64_t countRows(GeoPackageTable& table, const RowQuery& query);
// `told`: whose fields the rows have; null for those of the table as it is now.
std::unique_ptr<RowWriter> openWriter(std::shared_ptr<GeoPackageTable> table, const TableInfo* told);

}  // namespace qiro::store
