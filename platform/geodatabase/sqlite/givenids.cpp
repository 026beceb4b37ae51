#include "platform/geodatabase/sqlite/givenids.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace qiro::store {

GivenIds::Counts GivenIds::countsIn(Database& database) {
  Counts counts;
  if (!database.hasTable("sqlite_sequence")) return counts;
  Statement each = database.prepare("SELECT rowid, name, seq FROM sqlite_sequence");
  while (each.step()) counts[each.integer(0)] = {std::string(each.cell(1).data), each.integer(2)};
  return counts;
}

void GivenIds::note(Database& database) {
  for (const auto& [place, count] : countsIn(database))
    if (Count& noted = noted_[place]; noted.last < count.last) noted = count;
}

void GivenIds::keepUndone(Database& database) {
  const Counts now = countsIn(database);
  for (const auto& [place, count] : noted_) {
    const auto there = now.find(place);
    const std::int64_t before = std::max(there == now.end() ? 0 : there->second.last, undone_[place].last);
    // A table that has given the greatest number of all would take no more rows.
    if (count.last > before && count.last < std::numeric_limits<std::int64_t>::max()) undone_[place] = count;
  }
}

void GivenIds::countOn(Database& database) {
  for (const auto& [place, count] : std::exchange(undone_, {})) {
    if (count.last == 0) continue;
    database.prepare("UPDATE sqlite_sequence SET seq = max(seq, ?2) WHERE rowid = ?1")
        .bind(1, place)
        .bind(2, count.last)
        .run();
    if (database.changes() > 0) continue;
    // One that has not had any rows yet, or was new itself and is not there.
    database
        .prepare(
            "INSERT INTO sqlite_sequence (name, seq) SELECT name, ?2 FROM sqlite_schema WHERE type = 'table' AND "
            "name = ?1 AND sql LIKE '%AUTOINCREMENT%' AND name NOT IN (SELECT name FROM sqlite_sequence)")
        .bind(1, Cell::text(count.table))
        .bind(2, count.last)
        .run();
  }
}

}  // namespace qiro::store
