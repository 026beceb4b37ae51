// Smaller forms of rasters, as PostGIS knows them: tables of tiles like the raster itself, with a constraint that
// names it. They belong to it: whoever renames or drops the raster does so with them.
#pragma once

#include "platform/geodatabase/postgres/tablename.h"

namespace qiro::store::postgres {

struct Overview {
  TableName table;
  std::string column;  // with the tiles
  std::string factor;
  std::string columnOfRaster;
};
std::vector<Overview> overviewsOf(Connection& connection, const TableName& raster);  // this user's own ones

// The statement that makes a table an overview of a raster's column, in place of another one.
std::string linkOverview(Connection& connection, const Overview& overview, const TableName& raster);
// A free name for one.
std::string nameOfOverview(Connection& connection, const TableName& raster, const std::string& factor);

// For lists of datasets: a condition for the table "c", which holds for no overview of a raster that is there.
extern const char* const isNoOverview;

}  // namespace qiro::store::postgres
