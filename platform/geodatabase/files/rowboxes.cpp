/*
 * Puts the boxes of the shapes into an R-tree of an SQLite database in memory, once in the
 * constructor. Each question then runs the same prepared statement.
 */
#include "platform/geodatabase/files/rowboxes.h"

#include <algorithm>

#include "platform/geodatabase/sqlite/packedindex.h"

namespace qiro::store {

RowBoxes::RowBoxes(std::span<const Entry> entries) {
  IndexEntries boxes;
  for (const Entry& entry : entries) boxes.add(indexEntry(entry.row, entry.box));
  // An rtree keeps its sides as 32-bit floats, rounded outwards, so a box may grow a little but
  // never misses an area.
  database_.run("CREATE VIRTUAL TABLE shapes USING rtree (id, minx, maxx, miny, maxy)");
  if (boxes.size() > 0) {
    database_.run("BEGIN");
    writeIndex(database_, "shapes", std::move(boxes));
    database_.run("COMMIT");
  }
  find_ = database_.prepare(
      "SELECT id FROM shapes WHERE minx <= ?3 AND maxx >= ?1 AND miny <= ?4 AND maxy >= ?2");
}

std::vector<std::int64_t> RowBoxes::rowsMeeting(const SearchBox& area) {
  std::vector<std::int64_t> rows;
  const auto find = [&](const Box& sides) {
    find_.bind(1, sides.XMin).bind(2, sides.YMin).bind(3, sides.XMax).bind(4, sides.YMax);
    while (find_.step()) rows.push_back(find_.integer(0));
  };
  find(area);
  if (area.around) find(*area.around);
  // A row may meet both areas, and must come once.
  std::ranges::sort(rows);
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  return rows;
}

}  // namespace qiro::store
