// What other programs say of a table in the places that GeoPackage has for it.
#pragma once

#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/store/domaincells.h"

namespace qiro::store {

// The domains that the table's fields have there, and titles where ours say nothing.
void readNotes(GeoPackageStore& store, TableInfo& info);
// Before ours are written for a table that was `before`. A field that keeps such a domain gets none of ours: others may change
// it there. One that gets another domain, or none, is named there no longer.
void leaveDomainsThere(GeoPackageStore& store, const TableInfo& before, TableInfo& info);
// A domain of ours that has changed changes there, too, where one is called so.
void changeDomainThere(GeoPackageStore& store, const DomainRecord& domain);

// Removes the documents that are about this table alone, as long as the file tells which these are.
void eraseDocuments(Database& database, std::string_view table);

// In words: the rules in the statement that made a table which copies do not have; empty for none.
std::wstring ruleOfTable(std::string_view statement);

}  // namespace qiro::store
