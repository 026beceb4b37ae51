// The rows that a query means, as the part of a statement from WHERE on and the values in it.
#pragma once

#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/sqlite/tableschema.h"
#include "platform/geodatabase/store/searchbox.h"
#include "platform/geodatabase/store/typedcondition.h"

namespace qiro::store {

class GeoPackageTable;

class RowSelection {
 public:
  RowSelection(GeoPackageTable& table, const TableSchema& schema, const RowQuery& query);
  RowSelection(const RowSelection&) = delete;
  RowSelection& operator=(const RowSelection&) = delete;

  // `more`: one condition more, or none. A failure tells which condition is not valid.
  Statement prepare(Database& database, const std::string& head, const std::string& more = "",
                    const std::string& order = "") const;

  // Those of these rows that fulfil the condition and lie in the area by now, in ascending order. "Now" in a condition
  // stays the moment at which it was read.
  std::vector<std::int64_t> among(std::span<const std::int64_t> ids, Database& database,
                                  const TableSchema& schema) const;
  // Whether all of these rows are in the table by now, whatever they are.
  bool areThere(std::span<const std::int64_t> ids, Database& database, const TableSchema& schema) const;
  // Whether any row behind this one fulfils the condition and lies in the area, selected or not.
  bool hasRowsBehind(std::int64_t last, Database& database, const TableSchema& schema) const;
  bool hasCondition() const { return !condition_.empty(); }
  bool hasIds() const { return !ids_.empty(); }
  bool namesTables() const { return String(where_).FindNoCase(L"SELECT") >= 0; }  // in queries of its own

 private:
  void add(const std::string& condition) { condition_ += (condition_.empty() ? "" : " AND ") + condition; }
  void addBox(const TableSchema& schema, const SearchBox& box);

  std::wstring where_;  // as the caller wrote it
  std::string condition_;
  std::vector<Cell> values_;
  std::string isOneOfIds_, ids_;  // the last condition, with its value; empty where all rows are meant
};

// The tables that queries within a condition read.
TableCalled tablesOf(GeoPackageStore& store);

}  // namespace qiro::store
