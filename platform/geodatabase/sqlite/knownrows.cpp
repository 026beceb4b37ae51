/*
 * Takes a sample of at most eight rows from a table and later tells whether the table still holds
 * them. The constructor chooses the ids and reads the values; areIn() goes to the same ids and
 * compares. Both read through Look with the same field names, so the values keep their places even
 * if columns have moved. The number of deletions is kept beside the sample, for the case that none
 * of its rows is left.
 */
#include "platform/geodatabase/sqlite/knownrows.h"

#include <algorithm>
#include <limits>

#include "platform/geodatabase/store/deletions.h"
#include "platform/geodatabase/store/knownrecords.h"

namespace qiro::store {
namespace {

constexpr std::int64_t kRows = 8;  // spread over the table: a row more or less moves the ids behind it

// Reads the fields of a row; those that are gone are empty.
class Look {
 public:
  Look(Database& database, const TableSchema& table, const std::vector<std::wstring>& fields) {
    std::string columns = table.key;
    for (const std::wstring& name : fields) {
      const std::int32_t field = table.info.find(name);
      // quote() keeps the kinds apart, as the number 1 and the text '1' give different strings.
      // substr() bounds what a long value costs.
      columns += field < 0
                     ? ", NULL"
                     : ", quote(substr(" + table.columns[static_cast<std::size_t>(field)] + ", 1, 200))";
    }
    row_ = database.prepare("SELECT " + columns + " FROM " + identifier(table.name) + " WHERE " + table.key +
                            " >= ? ORDER BY " + table.key + " LIMIT 1");
    count_ = static_cast<int>(fields.size());
  }
  // The first row from the id on; nothing behind the last one.
  std::optional<std::int64_t> go(std::int64_t id, std::vector<std::string>& values) {
    // SQLite takes new values only for a statement that has been reset.
    row_.reset();
    if (!row_.bind(1, id).step()) return {};
    values.clear();
    for (int i = 1; i <= count_; ++i) values.emplace_back(row_.cell(i).data);
    return row_.integer(0);
  }

 private:
  Statement row_;
  int count_ = 0;
};

std::uint32_t deletionsOf(const GeoPackageStore& store, const TableSchema& table) {
  return deletionsIn(store, table.info.name) + deletionsIn(store, L"");
}

}  // namespace

KnownRows::KnownRows(GeoPackageStore& store, const TableSchema& table)
    : deletions_(deletionsOf(store, table)) {
  if (table.key.empty()) return;
  Database& database = store.database();
  // With a shape just the shape is compared, otherwise all fields but the id.
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(table.info.fields.size()); ++i)
    if (table.info.shape < 0 ? i != table.info.oid : i == table.info.shape)
      fields_.push_back(table.info.fields[static_cast<std::size_t>(i)].name);
  // Two SELECTs, because SQLite jumps to an end of the key for a single min or max, but scans the
  // table for both in one.
  Statement ends = database.prepare("SELECT min(" + table.key + "), (SELECT max(" + table.key + ") FROM " +
                                    identifier(table.name) + ") FROM " + identifier(table.name));
  if (!ends.step() || ends.isNull(0)) return;
  const std::int64_t first = ends.integer(0), last = ends.integer(1);
  Look look(database, table, fields_);
  constexpr std::int64_t steps = kRows - 1;  // from the first row to the last
  // Divides before subtracting, as last - first could overflow. For the ids 1 to 100, `whole` is
  // 14 and `rest` 1: step 3 looks from 43 on, step 7 exactly at 100.
  const std::int64_t whole = last / steps - first / steps, rest = last % steps - first % steps;
  for (std::int64_t i = 0; i <= steps; ++i) {
    Row row;
    const auto id = look.go(first + whole * i + rest * i / steps, row.values);
    // In a table with gaps several steps reach the same row: with the ids 1 and 100 alone, all
    // steps after the first find 100, and it is kept once.
    if (!id || (!rows_.empty() && rows_.back().id == *id)) continue;
    row.id = *id;
    rows_.push_back(std::move(row));
  }
}

bool KnownRows::areIn(GeoPackageStore& store, const TableSchema& table) const {
  if (table.key.empty() || rows_.empty()) return true;
  Look look(store.database(), table, fields_);
  std::vector<std::string> values;
  bool isAnyLeft = false;
  for (const Row& row : rows_) {
    // go() gives the next row where the id is gone. A missing row is no proof against the table; a
    // changed one is.
    if (look.go(row.id, values) != row.id) continue;
    if (!isStillLike(row.values, values)) return false;
    isAnyLeft = true;
  }
  if (isAnyLeft || deletionsOf(store, table) != deletions_) return true;
  // None is left and this process has deleted nothing since. If the sample began at 10, a first id
  // of 1 means a new table, while 120 means that the old one went on.
  const auto first = look.go(std::numeric_limits<std::int64_t>::min(), values);
  return !first || *first > rows_.front().id;
}

}  // namespace qiro::store
