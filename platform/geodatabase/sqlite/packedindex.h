// Fills the R-tree of SQLite's rtree module in one go, by writing its node tables.
//
// Method: Sort-Tile-Recursive. The boxes are cut into upright slices of equal count by their centres'
// x, each slice into nodes by y, and the same again for the boxes of the nodes, up to one root. Nodes
// come out full, so searches read fewer of them than in a tree that grew row by row.
//
// Format (the module's own): node 1 is the root; a node is 2 bytes depth (of the root only), 2 bytes
// count, then cells of an 8-byte id and four 4-byte floats, all big-endian, zeros behind. Floats are
// rounded outwards, so that no box shrinks.
//
// Memory stays small however many boxes there are: they wait and are sorted in runs (sortedruns.h). The
// module's tables are written in the order of their keys, so that they grow at their ends.
#pragma once

#include "platform/geodatabase/sqlite/database.h"
#include "platform/os/sortedruns.h"

namespace qiro::store {

struct IndexEntry {
  std::int64_t id;
  float minX, maxX, minY, maxY;
};
IndexEntry indexEntry(std::int64_t id, const Box& box);

// Entries on their way into an index, by the middles of their boxes from left to right.
struct LessByX {
  bool operator()(const IndexEntry& a, const IndexEntry& b) const {
    return middle(a.minX, a.maxX) < middle(b.minX, b.maxX);
  }
  // Twice the middle; boxes without end lie at 0.
  static float middle(float least, float most) {
    const float sum = least + most;
    return sum == sum ? sum : 0;
  }
};
using IndexEntries = SortedRuns<IndexEntry, LessByX>;

// The tables that SQLite keeps an index in, as it makes them itself; the index is empty.
void createIndexTables(Database& database, const std::string& rtree);

// Calls `visit` for the entries that are in the index now, in no order.
void readIndex(Database& database, const std::string& rtree,
               const std::function<void(const IndexEntry&)>& visit);

// Replaces the content of the index. No two entries have the same id.
void writeIndex(Database& database, const std::string& rtree, IndexEntries entries);

// The box around everything in the index, from its root; floats, so up to a rounding too large.
Box boxOfIndex(Database& database, const std::string& rtree);

}  // namespace qiro::store
