#include "platform/geodatabase/sqlite/givenids.h"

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

void GivenIds::countOn(Database& database) {
  if (!std::exchange(mayBeMissing_, false)) return;
  const Counts now = countsIn(database);
  for (const auto& [place, count] : noted_) {
    const auto there = now.find(place);
    // A table that has given the greatest number of all would take no more rows.
    if ((there != now.end() && there->second.last >= count.last) ||
        count.last == std::numeric_limits<std::int64_t>::max())
      continue;
    // One without a place has not had any rows yet, or was new itself and is not there.
    const char* const keep =
        there != now.end()
            ? "UPDATE sqlite_sequence SET seq = ?1 WHERE name = ?2"
            : "INSERT INTO sqlite_sequence (seq, name) SELECT ?1, name FROM sqlite_schema WHERE type = 'table' AND "
              "name = ?2 AND sql LIKE '%AUTOINCREMENT%' AND name NOT IN (SELECT name FROM sqlite_sequence)";
    const std::string& table = there != now.end() ? there->second.table : count.table;
    database.prepare(keep).bind(1, count.last).bind(2, Cell::text(table)).run();
  }
}

}  // namespace qiro::store
