// Value attribute tables: a row for each value of a raster, with its count and what else is known of it. They
// lie beside the raster as dBASE files, which every kind of raster can have.
#pragma once

#include <map>

#include "platform/geodatabase/table.h"
#include "platform/raster/rasterdataset.h"

namespace qiro {

class RasterObject;

using ValueCounts = std::map<double, std::int64_t>;

ComPtr<ITable> attributeTableOf(IRasterDataset* dataset);  // null for none

// Gives the raster at a path the table of another, its origin: counted anew where other cells are shown.
void copyAttributeTable(ITable* table, const RasterObject* origin, const std::wstring& path);

// Copies the rows beside the raster at a path; null removes them. Where counts are given they replace those
// of the table, and values that the raster has no more are left out.
void writeAttributeTable(const std::wstring& raster, ITable* table, const ValueCounts* counts);

}  // namespace qiro
