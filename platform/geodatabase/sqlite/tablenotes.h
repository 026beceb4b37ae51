// What other programs say of a table in the places that GeoPackage has for it.
#pragma once

#include "platform/geodatabase/sqlite/geopackagestore.h"

namespace qiro::store {

// The domains that the table's fields have there, and titles where ours say nothing.
void readNotes(GeoPackageStore& store, TableInfo& info);
// Removes the documents that are about this table alone, as long as the file tells which these are.
void eraseDocuments(Database& database, std::string_view table);

// In words: the rules in the statement that made a table which copies do not have; empty for none.
std::wstring ruleOfTable(std::string_view statement);

}  // namespace qiro::store
