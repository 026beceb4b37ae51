// Statements that go on from row to row of a store without a database. What such a statement works out once,
// like a long list behind IN, it keeps for all rows.
//
//   WITH RECURSIVE rows AS (SELECT qiro_cell(2) AS NAME UNION ALL SELECT qiro_cell(2) FROM rows)
//   SELECT NAME > 'B' FROM rows
//
//   LookedAtRow row(cellOf);
//   row.step(rows);          // the answer for this row
#pragma once

#include <exception>

#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/store/rowfilter.h"

namespace qiro::store {

// While it lives, "qiro_cell(FIELD)" means this row for its thread.
class LookedAtRow {
 public:
  explicit LookedAtRow(const RowFilter::CellOf& cellOf);
  ~LookedAtRow();
  LookedAtRow(const LookedAtRow&) = delete;
  LookedAtRow& operator=(const LookedAtRow&) = delete;

  // What reading a cell throws comes out of here.
  void step(Statement& rows);

  // Throws nothing: the failure waits for `step`.
  Cell cell(std::int32_t field) noexcept;

 private:
  const RowFilter::CellOf& cellOf_;
  LookedAtRow* const around_;
  std::exception_ptr failure_;
};

void registerRowCells(sqlite3* handle);

}  // namespace qiro::store
