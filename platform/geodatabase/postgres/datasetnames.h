// What datasets are called: "city.public.roads" is the table "roads" of the owner "public", who is a schema of the
// server.
//
//   const TableName roads = names.table(connection, L"roads");  // or "public.roads", in any letter case
//   names.full(roads.owner, roads.table);                       // "city.public.roads"
//
// A name may mean a draft to this process (standins.h): then that is found, and no list shows the old table.
#pragma once

#include <optional>

#include "platform/geodatabase/postgres/standins.h"
#include "platform/geodatabase/postgres/tablename.h"

namespace qiro::store::postgres {

class DatasetNames {
 public:
  DatasetNames() = default;
  // `server` is its identity, `workspace` what messages call the database.
  DatasetNames(std::wstring database, std::wstring server, std::wstring workspace)
      : database_(std::move(database)), server_(std::move(server)), workspace_(std::move(workspace)) {}

  std::wstring full(std::string_view owner, std::string_view name) const;
  StandIns standIns() const { return StandIns::on(server_); }

  // By the full name or the end of it; letter case decides only between several.
  std::optional<TableName> find(Connection& connection, std::wstring_view name) const;
  TableName table(Connection& connection, std::wstring_view name) const;  // throws when missing
  // When it is gone, the one that has its name by now.
  TableName numbered(Connection& connection, std::uint32_t id, std::wstring_view name) const;

  // The owner and the name that are meant; throws where the server has no room for them.
  TableName placeFor(Connection& connection, std::wstring_view name) const;
  // What the server calls a dataset there: a draft has another name.
  TableName checked(Connection& connection, std::wstring_view name) const;
  // The name of a dataset that is about to be made; throws when it is taken.
  TableName forNew(Connection& connection, std::wstring_view name) const;

  // What is no table has a number in our own lists. Null for an empty name; throws when missing.
  Parameter featureDataset(Connection& connection, std::wstring_view name) const;
  std::wstring featureDatasetNumbered(Connection& connection, std::int32_t id) const;  // empty for none
  Parameter relationship(Connection& connection, std::wstring_view name) const;

 private:
  // The same as long as no name means a draft.
  std::wstring fullOnServer(std::string_view owner, std::string_view name) const;
  std::optional<TableName> findOnServer(Connection& connection, std::wstring_view name) const;

  std::wstring database_, server_, workspace_;
};

TableName tableNumbered(Connection& connection, std::uint32_t id);  // throws when it is gone

// A condition for the table "c" of the owner "n": those of the system are not the user's data.
extern const char* const isUserTable;
// What "city.public.roads" may call a table: all of it, "public.roads" or "roads".
std::vector<std::string> lastPartsOf(const std::string& name);
// The names of tables and of what else there is that are like some in small letters, as an array for statements.
std::string anyCaseOf(const std::string& wanted);

}  // namespace qiro::store::postgres
