// The schema "qiro_catalog": what the server has no place for, and tables no comment (tablecomments.h).
// Tables are named there by their numbers, so that entries follow whoever renames a table; in a copy of the
// database by the names that they had here.
//
// Everybody reads it. What it says of a table is changed by whoever may change the table's rows, the rest by
// whoever may make tables. Triggers and rules there run with the rights of whoever comes by: it counts only
// where all of it belongs to the user, the owner of the database or a superuser. Without it there are plain
// tables.
#pragma once

#include "platform/geodatabase/postgres/connection.h"

namespace qiro::store::postgres {

bool hasOwnTables(Connection& connection);  // and may read them
// Domains can be read, whoever has laid them out: those of a stranger with copyPlain alone.
bool hasDomains(Connection& connection);
bool makeOwnTables(
    Connection& connection);  // false where they are missing and may not be made, or not be trusted
// For what has no other place: `what` begins the sentence that refuses it. A copy hears that and goes on
// without, for false.
void needOwnTables(Connection& connection, std::wstring_view what);
bool hasPlaceFor(Connection& connection, std::wstring_view what);

// Changes some of our lists and keeps that at once, whatever becomes of the transaction here: nobody else waits for
// its end.
void changeAtOnce(Connection& connection, const std::vector<std::string>& lists,
                  const std::function<void(Connection&)>& steps);

// Where tables of ours have no place, what is kept about a table is a line before its comment: "qiro", a
// kind, a name and bytes. This matches it.
constexpr const char* kOwnLine = "^qiro [^ \\n]* [^\\n]* [0-9a-f]+\\n?";

// More for the statement that renames a table: entries know it by name too, for copies of the database.
std::string noteNewName(Connection& connection, std::uint32_t table);

// Entries of a table that is new: somebody may have dropped another one with its number. And of all tables
// that are gone.
void forgetTable(Connection& connection, std::uint32_t table);
void forgetDroppedTables(Connection& connection);

}  // namespace qiro::store::postgres
