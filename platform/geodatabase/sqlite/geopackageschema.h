// The statements that make a GeoPackage what it is.
#pragma once

#include <string>
#include <vector>

#include "platform/geodatabase/sqlite/database.h"

namespace qiro::store {

// The tables that every GeoPackage has, and the marks in the file's head.
void createGeoPackage(Database& database);

// The tables of ours, registered as an extension.
void createOwnTables(Database& database);

// The standard's tables for metadata documents.
void needMetadataTables(Database& database);

// A name of a table of the system, not of the user's data.
bool isSystemTable(std::string_view name);

struct SpatialIndexNames {
  std::string table;
  std::string shape;
  std::string oid;
  std::string rtree() const { return "rtree_" + table + "_" + shape; }
};
// The R-tree with its triggers, empty, and its registration.
void createSpatialIndex(Database& database, const SpatialIndexNames& names);
void createSpatialTriggers(Database& database, const SpatialIndexNames& names);
// Drops the triggers and answers their statements, which make them again: other programs have their own.
std::vector<std::string> takeSpatialTriggers(Database& database, const SpatialIndexNames& names);
void dropSpatialIndex(Database& database, const SpatialIndexNames& names);

}  // namespace qiro::store
