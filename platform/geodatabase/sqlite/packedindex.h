// Fills the R-tree of SQLite's rtree module in one go, by writing its node tables.
//
// Method: Sort-Tile-Recursive. The boxes are cut into upright slices of equal count by their centres'
// x, each slice into nodes by y, and the same again for the boxes of the nodes, up to one root. Nodes
// come out full, so searches read fewer of them than in a tree that grew row by row.
//
// Format (the module's own): node 1 is the root; a node is 2 bytes depth (of the root only), 2 bytes
// count, then cells of an 8-byte id and four 4-byte floats, all big-endian, zeros behind. Floats are
// rounded outwards, so that no box shrinks.
#pragma once

#include <vector>

#include "platform/geodatabase/sqlite/database.h"

namespace qiro::store {

struct IndexEntry {
  std::int64_t id;
  float minX, maxX, minY, maxY;
};
IndexEntry indexEntry(std::int64_t id, const Box& box);

// The entries that are in the index now, in no order.
std::vector<IndexEntry> readIndex(Database& database, const std::string& rtree);

// Replaces the content of the index. Of entries with the same id the last one counts.
void writeIndex(Database& database, const std::string& rtree, std::vector<IndexEntry> entries);

// The box around everything in the index, from its root; floats, so up to a rounding too large.
Box boxOfIndex(Database& database, const std::string& rtree);

}  // namespace qiro::store
