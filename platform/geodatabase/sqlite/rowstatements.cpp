/*
 * Writes the SELECT statements that read rows: one goes over the table, one finds only the ids,
 * one fetches a single row by its id. The first and the last share one list of columns, so a value
 * stands in the same column whichever way its row came. Once the table has another name, `follow`
 * has to run before statements are prepared again.
 */
#include "platform/geodatabase/sqlite/rowstatements.h"

#include "platform/geodatabase/sqlite/condition.h"
#include "platform/geodatabase/store/toldfields.h"

namespace qiro::store {

void refuseChanged(const GeoPackageStore& store) {
  throw Failure{E_FAIL, L"'" + store.path() + L"' was changed while it was read; read it again."};
}

RowStatements::RowStatements(GeoPackageTable& table, const RowQuery& query)
    : store_(table.store()), schema_(table.schema()), selection_(table, *schema_, query) {
  want(query.fields, query.table ? *query.table : schema_->info);
  if (!query.order.empty()) order_ = "\n" + sqliteOrder(query.order, schema_->info, tablesOf(store_));
}

void RowStatements::want(const std::vector<std::int32_t>& fields, const TableInfo& told) {
  // Column 0 is the key, or a plain 0 where there is none, so fields begin at column 1. Asked for
  // fields 4, 2, 4, field 4 is in column 1 and field 2 in column 2; the repeated 4 adds nothing.
  names_ = hasKey() ? schema_->key : "0";
  columns_.assign(told.fields.size(), -1);
  const bool hasNumbers = schema_->info.hasNumbersOf(told);
  const auto add = [&](std::size_t field) {
    if (columns_[field] >= 0) return;
    columns_[field] = columns();
    // `columns_` goes by the caller's field numbers, `read_` by the places in the table's own
    // schema.
    read_.push_back(hasNumbers ? static_cast<std::int32_t>(field) : find(told.fields[field], schema_->info));
    names_ += ", " + schema_->columns[static_cast<std::size_t>(read_.back())];
  };
  if (fields.empty())
    for (std::size_t i = 0; i < columns_.size(); ++i) add(i);
  for (const std::int32_t field : fields) add(static_cast<std::size_t>(field));
}

// Values of another type would not be what the caller has been told to get.
std::int32_t RowStatements::find(const FieldInfo& told, const TableInfo& now) const {
  const std::int32_t found = placeNow(told, now);
  if (found < 0) refuseChanged(store_);
  return found;
}

bool RowStatements::follow(const std::shared_ptr<const TableSchema>& now) {
  if (now == schema_) return false;
  // All fields are found before anything is replaced: if one is refused, `schema_` and `read_`
  // still belong together.
  std::vector<std::int32_t> read;
  for (const std::int32_t field : read_)
    read.push_back(find(schema_->info.fields[static_cast<std::size_t>(field)], now->info));
  if (now->name == schema_->name) return false;  // statements call the columns by their names
  schema_ = now, read_ = std::move(read);
  return true;
}

// It would meet rows that are appended while it runs, without end when a table is copied into itself. Which one is
// the last is found in the state that it reads.
Statement RowStatements::scan(const std::string& how) const {
  // Compared as text, with the line break that the constructor puts in front.
  const bool goesBack = order_ == "\nORDER BY " + schema_->key + " DESC NULLS LAST";  // and meets none
  // With 3 as the highest id at the start, an appended 4 fails `<= 3`. The plus keeps SQLite from
  // using the key for this bound, which could displace an index that serves the condition.
  const std::string last = !hasKey() || goesBack ? ""
                                                 : (selection_.hasCondition() ? "+" : "") + schema_->key +
                                                       " <= (SELECT max(" + schema_->key + ")" + from() + ")";
  return selection_.prepare(store_.database(), "SELECT " + names_ + from() + how, last, order_);
}

Statement RowStatements::choice() const {
  return selection_.prepare(store_.database(), "SELECT " + schema_->key + from(), "", order_);
}

// The condition is not part of this: ids must have been checked against it before.
Statement RowStatements::byId() const {
  return store_.database().prepare("SELECT " + names_ + from() + " WHERE " + schema_->key + " = ?");
}

bool RowStatements::useAttributes(GeoPackageTable& table) const {
  if ((!selection_.hasCondition() && !isOrdered()) || table.attributeIndexes().empty()) return false;
  Statement plan =
      selection_.prepare(store_.database(), "EXPLAIN QUERY PLAN SELECT " + schema_->key + from(), "", order_);
  constexpr int detail = 3;
  while (plan.step()) {
    // "USING INTEGER PRIMARY KEY" does not count, as that searches the table itself.
    const std::string_view step = plan.cell(detail).data;
    if (step.find(" USING INDEX ") != step.npos || step.find(" USING COVERING INDEX ") != step.npos)
      return true;
  }
  return false;
}

}  // namespace qiro::store
