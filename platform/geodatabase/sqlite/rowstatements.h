// The statements that read the rows of a query, and what their columns are to the caller: he numbers the fields as he was
// told them, and others may have changed the table since. The first column is the row's key, or 0 where rows have none.
#pragma once

#include "platform/geodatabase/sqlite/geopackagetable.h"
#include "platform/geodatabase/sqlite/rowselection.h"

namespace qiro::store {

[[noreturn]] void refuseChanged(const GeoPackageStore& store);

class RowStatements {
 public:
  // Throws when a field that the caller wants is another one by now.
  RowStatements(GeoPackageTable& table, const RowQuery& query);

  const TableSchema& table() const { return *schema_; }
  bool hasKey() const { return !schema_->key.empty(); }
  const RowSelection& selection() const { return selection_; }
  bool isOrdered() const { return !order_.empty(); }

  // All rows with what is wanted of them, the ids alone, and one row by its id. They read nothing yet, but tell that a
  // condition is wrong.
  Statement scan(const std::string& how = "") const;
  Statement choice() const;
  Statement byId() const;
  // Whether the rows are found by an index of attributes. They change their places in it when they are written on the way,
  // and would come again.
  bool useAttributes(GeoPackageTable& table) const;

  int columns() const { return static_cast<int>(read_.size()) + 1; }
  // Of a field as the caller numbers it; -1 for one that he did not ask for.
  int columnOf(std::int32_t field) const { return columns_[static_cast<std::size_t>(field)]; }
  // The cell of a column in the caller's words; good until the next one of this column.
  Cell asRead(int column, const Cell& cell) {
    const auto at = static_cast<std::size_t>(column) - 1;
    const std::int32_t field = read_[at];
    if (schema_->info.fields[static_cast<std::size_t>(field)].column < ColumnKind::moment) return cell;
    rooms_.resize(read_.size());
    return schema_->asRead(field, cell, rooms_[at]);
  }

  // What the table is by now. Answers whether it has another name, so that all statements have to be made anew; throws when
  // its rows are no longer those that the caller knows, column by column.
  bool follow(const std::shared_ptr<const TableSchema>& now);

 private:
  void want(const std::vector<std::int32_t>& fields, const TableInfo& told);
  std::int32_t find(const FieldInfo& told, const TableInfo& now) const;
  std::string from() const { return " FROM " + identifier(schema_->name); }

  GeoPackageStore& store_;
  std::shared_ptr<const TableSchema> schema_;
  const RowSelection selection_;
  std::string order_;               // "ORDER BY …", empty for none
  std::string names_;               // of the columns
  std::vector<int> columns_;        // of the caller's fields
  std::vector<std::int32_t> read_;  // the fields of `schema_` in the columns behind the key
  std::vector<std::string> rooms_;  // for cells in other words
};

}  // namespace qiro::store
