// The statements that make a GeoPackage what it is.
#pragma once

#include "platform/geodatabase/sqlite/database.h"

namespace qiro::store {

// The tables that every GeoPackage has, and the marks in the file's head.
void createGeoPackage(Database& database);
// The lists that a GeoPackage of others may lack: who writes into one makes sure of it first.
void needExtensions(Database& database);
void needGeometryColumns(Database& database);

// The standard's tables for what columns are called and which values they take, and for metadata documents.
void needDescribedColumns(Database& database);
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

// The name of a table as one of GeoPackage's lists has it, as an expression of SQL: what wrote the list may have
// used other letters. Where it has not, the list's own index finds it.
std::string nameInList(std::string_view list, std::string_view table);

}  // namespace qiro::store
