/*
 * Lets an SQL statement read a row that no table holds. The function qiro_cell asks the innermost
 * LookedAtRow of its thread, which gets the cell from the caller's function. An exception must not
 * pass through SQLite's C code, so `cell` keeps it and `step` throws it once SQLite has returned.
 */
#include "platform/geodatabase/sqlite/lookedatrow.h"

#include <sqlite3.h>

#include <utility>

namespace qiro::store {
namespace {

thread_local LookedAtRow* current = nullptr;

void answerCell(sqlite3_context* context, int, sqlite3_value** values) {
  if (!current) return sqlite3_result_error(context, "no row is looked at", -1);
  const Cell cell = current->cell(sqlite3_value_int(values[0]));
  // SQLite takes a null pointer for NULL; an empty text must stay a text.
  const char* const data = cell.data.data() ? cell.data.data() : "";
  switch (cell.kind) {
    case Cell::Kind::null:
      return sqlite3_result_null(context);
    case Cell::Kind::integer:
      return sqlite3_result_int64(context, cell.integer);
    case Cell::Kind::real:
      return sqlite3_result_double(context, cell.real);
    case Cell::Kind::text:
      return sqlite3_result_text64(context, data, cell.data.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
    case Cell::Kind::bytes:
      return sqlite3_result_blob64(context, data, cell.data.size(), SQLITE_TRANSIENT);
  }
}

}  // namespace

// Rows may nest: each remembers the one around it and gives it back at its end, so they must end
// in reverse order and on the thread that made them.
LookedAtRow::LookedAtRow(const RowFilter::CellOf& cellOf)
    : cellOf_(cellOf), around_(std::exchange(current, this)) {}
LookedAtRow::~LookedAtRow() { current = around_; }

void LookedAtRow::step(Statement& rows) {
  rows.step();
  if (!failure_) return;
  // Reset before throwing, so that the statement is not left in the middle of its rows.
  rows.reset();
  std::rethrow_exception(std::exchange(failure_, nullptr));
}

Cell LookedAtRow::cell(std::int32_t field) noexcept {
  try {
    return cellOf_(field);
  } catch (...) {
    failure_ = std::current_exception();
    return {};
  }
}

// Not marked as one that always answers the same: SQLite would ask once.
void registerRowCells(sqlite3* handle) {
  sqlite3_create_function_v2(handle, "qiro_cell", 1, SQLITE_UTF8, nullptr, answerCell, nullptr, nullptr,
                             nullptr);
}

}  // namespace qiro::store
