// The statements that make a GeoPackage what it is.
#pragma once

#include "platform/geodatabase/sqlite/database.h"

namespace qiro::store {

// The tables that every GeoPackage has, and the marks in the file's head.
void createGeoPackage(Database& database);

// The standard's tables for metadata documents.
void needMetadataTables(Database& database);

// A name of a table of the system, not of the user's data.
bool isSystemTable(std::wstring_view name);
// No new table gets a name that begins so.
std::vector<std::wstring> reservedBeginnings();

// Every column of the system's tables, ours and those of GeoPackage and its extensions, that knows tables
// of data by name. Not every file has them all.
struct Mention {
  const char* table;
  const char* column;
};
std::span<const Mention> mentionsOfTables();

}  // namespace qiro::store
