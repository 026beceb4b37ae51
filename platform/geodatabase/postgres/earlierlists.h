// Databases that were made earlier have in lists what now stands in comments: "datasets", "fields",
// "subtypes" and "subtype_rules". They are read for tables without such comments, and left when these are
// written.
#pragma once

#include "platform/geodatabase/postgres/tableschema.h"

namespace qiro::store::postgres {

inline constexpr const char* kEarlierLists[] = {"datasets", "fields", "subtypes", "subtype_rules"};

bool hasEarlierLists(Connection& connection);
void readEarlierLists(ServerStore& store, Connection& connection, ServerSchema& schema);
void forgetEarlierLists(Connection& connection, std::uint32_t table);

}  // namespace qiro::store::postgres
