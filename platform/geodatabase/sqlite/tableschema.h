// What a table of a GeoPackage is, read from and written to the file.
#pragma once

#include <optional>

#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/sqlite/spatialindex.h"

namespace qiro::store {

// The extent of a table's shapes, good until rows change.
struct KnownExtent {
  Database::RowState state;
  Box box;
};

// Everything about a table, and what its rows are read with.
struct TableSchema {
  TableInfo info;
  std::string name;  // as SQL has it
  bool isView = false;
  std::int64_t entry = 0;              // its number in the list of contents: a new table gets a new one
  bool lacksExtent = false;            // that list does not say how far the rows reach that are there
  std::vector<std::string> columns;    // quoted, one a field
  std::vector<std::wstring> defaults;  // as the table declares them
  // What tells the rows apart: the id field, else the number that SQLite itself gives to rows. Empty for
  // views and for tables that have none.
  std::string key;
  ShapeColumn shape;
  std::string declaredShapes;  // "MULTIPOLYGON"
  std::int32_t referenceId = 0;
  std::shared_ptr<SpatialIndex> index;     // null for none
  std::shared_ptr<SpatialIndex> oldIndex;  // may lack rows; who writes drops it
  std::shared_ptr<KnownExtent> extent = std::make_shared<KnownExtent>();
  // Those of attributes, once somebody has asked for them.
  std::shared_ptr<std::optional<std::vector<IndexInfo>>> attributeIndexes =
      std::make_shared<std::optional<std::vector<IndexInfo>>>();
  // Whether a trigger says RAISE(FAIL), once somebody has asked for that.
  std::shared_ptr<std::optional<bool>> keepsRefused = std::make_shared<std::optional<bool>>();
  // Whether SQLite gives the greatest id again once its row is gone, as without AUTOINCREMENT.
  std::shared_ptr<std::optional<bool>> givesIdsAgain = std::make_shared<std::optional<bool>>();

  // A table keeps its entry and what numbers its rows as long as it lives, whatever is done to it.
  bool isSameTable(const TableSchema& other) const { return entry == other.entry && key == other.key; }

  // Ours have entries that never come again; another program may give one to several tables in turn.
  bool hasOwnEntry() const { return entry >= kFirstOwnEntry && entry % kBetweenOwnEntries == 0; }
  static constexpr std::int64_t kFirstOwnEntry = 1'000'000'000'000'000, kBetweenOwnEntries = 1000;

  // The cell as the column of a field takes it. `room` is for other bytes than the cell's.
  Cell asStored(std::int32_t field, const Cell& cell, std::string& room) const;
  // The way back: GeoPackage's Z is Greenwich, but in tables of ours it stands behind each clock.
  Cell asRead(std::int32_t field, const Cell& cell, std::string& room) const;
};

// The spatial index that a table with shapes and ids has or could have.
std::shared_ptr<SpatialIndex> spatialIndexOf(Database& database, const TableInfo& info);

// Names of indexes are one space in SQLite; ours carry their table's name in front.
inline std::string indexPrefix(const std::string& table) { return table + "~"; }

// Throws when there is no such table.
TableSchema readTableSchema(GeoPackageStore& store, std::wstring_view name);

// Creates the table, its entries in the system tables and its spatial index.
void writeTableSchema(GeoPackageStore& store, const TableInfo& info);
// Adds what stands in tables of ours only.
void readOwnSchema(GeoPackageStore& store, TableSchema& schema);
// Writes what stands in tables of ours only: aliases, defaults, domains, subtypes, class ids.
void writeOwnSchema(GeoPackageStore& store, const TableInfo& info);
void writeOwnFields(GeoPackageStore& store, std::wstring_view table, std::span<const FieldInfo> fields);

// The declaration of a column: `"POP" MEDIUMINT NOT NULL`.
std::string columnDeclaration(const FieldInfo& field, const ShapeColumn& shape);
// A condition or a rule for values that stays in the file, for all programs; empty when it has words that we
// do not know.
std::string ruleInSql(std::wstring_view rule);
// The field's default value as SQL writes it; empty for none.
std::string defaultInSql(const FieldInfo& field);

// Gives the table itself another name, its spatial index with it; the system tables are the caller's.
void renameTable(GeoPackageStore& store, std::wstring_view name, std::wstring_view newName);

// Removes every trace of a table; its rows go with it.
void eraseTable(GeoPackageStore& store, std::wstring_view name);

}  // namespace qiro::store
