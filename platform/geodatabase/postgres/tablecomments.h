// What is known of a table and its fields here, and not by the server: the last line of their comments,
//   qiro: {"alias":"Main roads"}
// It follows whoever renames them, goes with them, and comes along in any dump. Comments belong to the
// table's owner.
#pragma once

#include <map>

#include "platform/geodatabase/postgres/serverstore.h"
#include "platform/json/json.h"

namespace qiro::store::postgres {

// Matches the line, with the end of the one before it.
inline constexpr const char* kKnownLine = "(^|\\n)qiro: \\{[^\\n]*$";

ComPtr<IJSONObject> knownIn(
    std::string_view comment);  // null for none, and for one that somebody has spoiled

// Of a raster that belongs to a row of another table.
inline constexpr const wchar_t* kOfRow = L"ofRow";

// Another text each time that the table's rows were exchanged for those of a new one: their ids mean others
// since. It stays until the next time.
inline constexpr const wchar_t* kExchanged = L"exchanged";

// By the numbers of columns; 0 is the table itself.
using KnownOfTable = std::map<std::int32_t, ComPtr<IJSONObject>>;
KnownOfTable readKnown(Connection& connection, std::uint32_t table);

// By the names of columns; an empty one is the table itself. Null and empty objects take the line away. What
// else a comment says stays.
using KnownToWrite = std::map<std::wstring, ComPtr<IJSONObject>>;
void writeKnown(Connection& connection, const TableName& table, const KnownToWrite& known);

// Tables with a line that has a text like this in it, or that fields of theirs have.
struct KnownAbout {
  std::uint32_t table = 0;
  ComPtr<IJSONObject> known;
};
std::vector<KnownAbout> findKnown(Connection& connection, std::string_view member);

}  // namespace qiro::store::postgres
