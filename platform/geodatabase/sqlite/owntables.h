// The tables for what GeoPackage has no place for: domains, subtypes, aliases, relationships, groups. They
// are named qiro_…, registered as an extension, and listed in the contents as what they are, so that other
// programs do not take them for data.
#pragma once

#include <map>

#include "platform/geodatabase/sqlite/database.h"

namespace qiro::store {

enum class OwnTables {
  incomplete,  // some are missing
  readable,    // another program has copied them without their keys and rules, or does not list them as ours
  good,
};
// By the statements that made tables of the names qiro_…
OwnTables stateOfOwnTables(const std::map<std::string, std::string>& statements);
OwnTables lookForOwnTables(Database& database);

// Creates those that are missing, and makes those anew that a program copied without their keys and rules;
// their rows stay.
void needOwnTables(Database& database);

}  // namespace qiro::store
