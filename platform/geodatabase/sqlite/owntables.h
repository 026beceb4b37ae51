// The tables for what GeoPackage has no place for: domains, subtypes, aliases, relationships, groups. They
// are named qiro_…, registered as an extension, and listed in the contents as what they are, so that other
// programs do not take them for data.
#pragma once

#include "platform/geodatabase/sqlite/database.h"

namespace qiro::store {

// All of them are there, and can be read.
bool hasOwnTables(Database& database);

// Creates those that are missing, and makes those anew that a program copied without their keys and rules;
// their rows stay.
void needOwnTables(Database& database);

}  // namespace qiro::store
