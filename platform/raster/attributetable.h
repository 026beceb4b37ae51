// Value attribute tables: a row for each value of a raster, with its count and what else is known of it. They
// lie beside the raster as dBASE files, which every kind of raster can have.
#pragma once

#include <map>

#include "platform/geodatabase/table.h"
#include "platform/raster/rasterdataset.h"

namespace qiro {

using ValueCounts = std::map<double, std::int64_t>;

ComPtr<ITable> attributeTableOf(IRasterDataset* dataset);  // null for none

// Copies the rows beside the raster at a path; null removes them. Where counts are given they replace those
// of the table, and values that the raster has no more are left out.
void writeAttributeTable(const std::wstring& raster, ITable* table, const ValueCounts* counts);

}  // namespace qiro
