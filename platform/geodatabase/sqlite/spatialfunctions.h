// The functions that the triggers of a GeoPackage call.
#pragma once

struct sqlite3;

namespace qiro::store {

// ST_IsEmpty, ST_MinX, ST_MaxX, ST_MinY, ST_MaxY over geometry blobs, and
// qiro_meets(blob, minX, minY, maxX, maxY) for tables without a spatial index.
void registerSpatialFunctions(sqlite3* handle);

}  // namespace qiro::store
