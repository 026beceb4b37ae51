// Conditions and orders for stores that have no database of their own: folders of files, text.
//
//   RowFilter filter(info, query);
//   while (nextRecord()) {
//     if (filter.passes(id, [&](std::int32_t field) { return cellOf(field); })) return true;
//   }
//
// SQLite evaluates the condition over the row's cells, so all kinds of workspaces speak one SQL.
#pragma once

#include <functional>
#include <memory>

#include "platform/geodatabase/store/idrange.h"
#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class RowFilter {
 public:
  using CellOf = std::function<Cell(std::int32_t field)>;

  // Throws for a condition or an order that is not valid over the table's fields.
  RowFilter(const TableInfo& table, const RowQuery& query);
  ~RowFilter();
  RowFilter(const RowFilter&) = delete;
  RowFilter& operator=(const RowFilter&) = delete;

  // Whether the row belongs to the query: its id, its envelope and its values.
  bool passes(std::int64_t id, const CellOf& cellOf);

  // What the condition says of the ids: no others pass.
  IdRange ids() const;

  // For a query with an order: note the rows that pass, then read them in the order of the answer.
  bool hasOrder() const;
  void note(std::int64_t id, const CellOf& cellOf);
  std::vector<std::int64_t> idsInOrder();

 private:
  struct Impl;
  std::unique_ptr<Impl> impl_;
};

}  // namespace qiro::store
