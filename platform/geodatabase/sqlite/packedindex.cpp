/*
 * Writes an R-tree from the leaves up and reads it back, straight from its _node, _rowid and
 * _parent tables. createIndexTables comes first, because IndexWriter takes the size of a node from
 * the root that is there and throws without one. writeIndex then empties the tables and packs
 * level after level, while the links from rows and nodes to the node above are collected and
 * written last. readIndex and boxOfIndex decode nodes with the same cell layout, the one from the
 * leaves, the other from the root alone.
 */
#include "platform/geodatabase/sqlite/packedindex.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

namespace qiro::store {
namespace {

constexpr std::size_t headBytes = 4;
constexpr std::size_t cellBytes = 24;

// The cast goes to the nearest float, which may lie above the value; then the next one below is
// taken. 0.1 becomes 0.10000000149, which is too large, and so 0.09999999404. NaN fails the
// comparison and passes through.
float roundedDown(double value) {
  const auto result = static_cast<float>(value);
  return static_cast<double>(result) > value ? std::nextafterf(result, -HUGE_VALF) : result;
}
// 16777217 has no float of its own and is cast to 16777216, which is too small; the next one up is
// 16777218.
float roundedUp(double value) {
  const auto result = static_cast<float>(value);
  return static_cast<double>(result) < value ? std::nextafterf(result, HUGE_VALF) : result;
}

// Moves `at` behind what it wrote, so that calls in a row fill a node from front to back. 258 in 2
// bytes gives 1, then 2.
void putBigEndian(char*& at, std::uint64_t value, int bytes) {
  for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8) *at++ = static_cast<char>(value >> shift);
}
void putFloat(char*& at, float value) { putBigEndian(at, std::bit_cast<std::uint32_t>(value), 4); }

std::uint64_t bigEndian(const char* at, int bytes) {
  std::uint64_t value = 0;
  // Without the cast to unsigned, a byte from 0x80 up could be extended with ones and overwrite
  // the higher bytes.
  for (int i = 0; i < bytes; ++i) value = (value << 8) | static_cast<unsigned char>(at[i]);
  return value;
}
float floatAt(const char* at) { return std::bit_cast<float>(static_cast<std::uint32_t>(bigEndian(at, 4))); }

IndexEntry entryAt(const char* at) {
  return {static_cast<std::int64_t>(bigEndian(at, 8)), floatAt(at + 8), floatAt(at + 12), floatAt(at + 16),
          floatAt(at + 20)};
}

std::size_t cellCount(std::string_view node) {
  const auto count = node.size() < headBytes ? 0 : static_cast<std::size_t>(bigEndian(node.data() + 2, 2));
  // The count in the node is limited to the whole cells that its bytes hold, so that a wrong count
  // does not lead past the end. For a node shorter than its head the subtraction wraps around, but
  // count is 0 then and wins.
  return std::min(count, (node.size() - headBytes) / cellBytes);
}

// The entries must not be empty, as the box starts from the first of them.
IndexEntry boxAround(std::int64_t id, std::span<const IndexEntry> entries) {
  IndexEntry box = entries.front();
  box.id = id;
  for (const IndexEntry& entry : entries) {
    box.minX = std::min(box.minX, entry.minX);
    box.maxX = std::max(box.maxX, entry.maxX);
    box.minY = std::min(box.minY, entry.minY);
    box.maxY = std::max(box.maxY, entry.maxY);
  }
  return box;
}

// Writes pairs of numbers into a table of two columns, many with each statement.
class PairTable {
 public:
  PairTable(Database& database, std::string table) : database_(database), table_(std::move(table)) {}

  void add(std::int64_t key, std::int64_t value) {
    waiting_[count_++] = {key, value};
    if (count_ == rowsAtOnce) write(many_);
  }
  // Has to be called after the last add, since nothing else writes the up to 63 pairs that wait.
  // They need a statement of their own, because many_ has places for exactly 64.
  void finish() {
    if (count_ == 0) return;
    Statement rest;
    write(rest);
  }

 private:
  static constexpr std::size_t rowsAtOnce = 64;

  // The statement is made when it is first needed: most indexes are small.
  void write(Statement& statement) {
    if (!statement) {
      std::string text = "INSERT OR REPLACE INTO " + identifier(table_) + " VALUES (?, ?)";
      for (std::size_t row = 1; row < count_; ++row) text += ", (?, ?)";
      statement = database_.prepare(text);
    }
    int parameter = 0;
    // The count goes back to 0 here, after the text above was made for it, and the span keeps the
    // old one.
    for (const auto& [key, value] : std::span(waiting_).first(std::exchange(count_, 0))) {
      statement.bind(++parameter, key);
      statement.bind(++parameter, value);
    }
    statement.run();
  }

  Database& database_;
  const std::string table_;
  Statement many_;
  std::array<std::pair<std::int64_t, std::int64_t>, rowsAtOnce> waiting_;
  std::size_t count_ = 0;
};

// Good for one call of write, as the node numbers and links are not reset. It holds the name of
// the index by reference, so the string has to outlive it.
class IndexWriter {
 public:
  IndexWriter(Database& database, const std::string& rtree) : database_(database), rtree_(rtree) {
    Statement root =
        database.prepare("SELECT length(data) FROM " + identifier(rtree + "_node") + " WHERE nodeno = 1");
    if (!root.step()) throw Failure{E_FAIL, L"A spatial index is damaged."};
    // One buffer for all nodes, as large as the root that was found. 1228 bytes hold (1228 - 4) /
    // 24 = 51 cells.
    node_.resize(static_cast<std::size_t>(root.integer(0)));
    capacity_ = (node_.size() - headBytes) / cellBytes;
    root.reset();
    for (const char* part : {"_node", "_rowid", "_parent"}) {
      database.run("DELETE FROM " + identifier(rtree + part));
    }
    nodes_ = database.prepare("INSERT OR REPLACE INTO " + identifier(rtree + "_node") + " VALUES (?, ?)");
    // All zeros are an empty leaf. Entered now, node 1 comes before nodes 2, 3 and so on, and the
    // table grows at its end; write replaces it once the top level is known.
    nodes_.bind(1, std::int64_t{1}).bind(2, Cell::bytes(node_)).run();  // the root's place
  }

  void write(IndexEntries entries) {
    int depth = 0;
    // With 51 cells a node, 10000 rows give 197 leaves, these give 4 nodes, and the 4 boxes go
    // into a root of depth 2. Up to 51 rows go straight into the root, which is then a leaf of
    // depth 0.
    for (; entries.size() > capacity_; ++depth) entries = writeLevel(std::move(entries), depth == 0);
    // What is left fits into the root.
    std::vector<IndexEntry> top;
    entries.inOrder([&](const IndexEntry& entry) { top.push_back(entry); });
    writeNode(1, depth, top, depth == 0);
    writeLinks("_parent", parents_);
    writeLinks("_rowid", rows_);
  }

 private:
  // Where a row or a node stands: the number of the node above it.
  struct Link {
    std::int64_t id, node;
  };
  struct LessById {
    bool operator()(const Link& a, const Link& b) const { return a.id < b.id; }
  };
  using Links = SortedRuns<Link, LessById>;

  // Packs one level into nodes, slice by slice, and answers the nodes' boxes.
  IndexEntries writeLevel(IndexEntries entries, bool leaves) {
    const std::size_t nodes = (entries.size() + capacity_ - 1) / capacity_;
    const auto slices = static_cast<std::size_t>(std::ceil(std::sqrt(static_cast<double>(nodes))));
    // Whole nodes for each slice, so that only the last node of a level can be partly filled. For
    // 10000 entries: 197 nodes, 15 slices, 14 nodes or 714 entries in each, and 4 entries in the
    // last.
    const std::size_t perSlice = (nodes + slices - 1) / slices * capacity_;
    IndexEntries boxes;
    std::vector<IndexEntry> slice;
    slice.reserve(perSlice);
    entries.inOrder([&](const IndexEntry& entry) {
      slice.push_back(entry);
      if (slice.size() == perSlice) writeSlice(slice, leaves, boxes);
    });
    // The rest; when the slices came out even it is empty, and nothing is written.
    writeSlice(slice, leaves, boxes);
    return boxes;
  }

  void writeSlice(std::vector<IndexEntry>& slice, bool leaves, IndexEntries& boxes) {
    // The entries arrive ordered by x, so only y is left to sort by. The function for the middle
    // serves for y too, and its 0 in place of NaN keeps the order consistent.
    std::ranges::sort(slice, {}, [](const IndexEntry& e) { return LessByX::middle(e.minY, e.maxY); });
    for (std::span<const IndexEntry> left = slice; !left.empty();) {
      const std::span<const IndexEntry> cells = left.first(std::min(capacity_, left.size()));
      left = left.subspan(cells.size());
      const std::int64_t number = nextNode_++;
      writeNode(number, 0, cells, leaves);
      boxes.add(boxAround(number, cells));
    }
    slice.clear();
  }

  void writeNode(std::int64_t number, int depth, std::span<const IndexEntry> cells, bool isLeaf) {
    // The ids in a leaf are rows, those in other nodes are the nodes below.
    Links& links = isLeaf ? rows_ : parents_;
    char* at = node_.data();
    putBigEndian(at, static_cast<std::uint64_t>(depth), 2);
    putBigEndian(at, cells.size(), 2);
    for (const IndexEntry& cell : cells) {
      putBigEndian(at, static_cast<std::uint64_t>(cell.id), 8);
      for (const float side : {cell.minX, cell.maxX, cell.minY, cell.maxY}) putFloat(at, side);
      links.add({cell.id, number});
    }
    // The buffer still holds the cells of the node before, which a shorter one would leave behind
    // its own.
    std::fill(at, node_.data() + node_.size(), '\0');
    nodes_.bind(1, number).bind(2, Cell::bytes(node_)).run();
  }

  void writeLinks(const char* part, Links& links) {
    PairTable table(database_, rtree_ + part);
    links.inOrder([&](const Link& link) { table.add(link.id, link.node); });
    table.finish();
  }

  Database& database_;
  const std::string& rtree_;
  Statement nodes_;
  std::string node_;
  std::size_t capacity_ = 0;
  std::int64_t nextNode_ = 2;
  Links rows_, parents_;
};

}  // namespace

IndexEntry indexEntry(std::int64_t id, const Box& box) {
  return {id, roundedDown(box.XMin), roundedUp(box.XMax), roundedDown(box.YMin), roundedUp(box.YMax)};
}

void createIndexTables(Database& database, const std::string& rtree) {
  constexpr std::int64_t pageHead = 64, mostCells = 51;
  Statement page = database.prepare("PRAGMA page_size");
  page.step();
  // A page of 4096 bytes gives the smaller of 4032 and 4 + 51 * 24 = 1228. A page of 1024 bytes
  // gives 960, room for 39 cells.
  const std::int64_t node =
      std::min(page.integer(0) - pageHead, std::int64_t{headBytes} + mostCells * std::int64_t{cellBytes});
  page.reset();
  database.run("CREATE TABLE " + identifier(rtree + "_rowid") + "(rowid INTEGER PRIMARY KEY,nodeno);" +
               "CREATE TABLE " + identifier(rtree + "_node") + "(nodeno INTEGER PRIMARY KEY,data);" +
               "CREATE TABLE " + identifier(rtree + "_parent") + "(nodeno INTEGER PRIMARY KEY,parentnode);" +
               "INSERT INTO " + identifier(rtree + "_node") + " VALUES(1, zeroblob(" + std::to_string(node) +
               "))");
}

void readIndex(Database& database, const std::string& rtree,
               const std::function<void(const IndexEntry&)>& visit) {
  // Nodes that are nobody's parent hold the rows.
  Statement leaves =
      database.prepare("SELECT data FROM " + identifier(rtree + "_node") +
                       " WHERE nodeno NOT IN (SELECT parentnode FROM " + identifier(rtree + "_parent") + ")");
  // In an index of one node _parent is empty, so the root itself is read as a leaf. `visit` runs
  // while this query is open.
  while (leaves.step()) {
    const std::string_view node = leaves.cell(0).data;
    for (std::size_t i = 0; i < cellCount(node); ++i) visit(entryAt(node.data() + headBytes + i * cellBytes));
  }
}

void writeIndex(Database& database, const std::string& rtree, IndexEntries entries) {
  IndexWriter(database, rtree).write(std::move(entries));
}

// The root's cells enclose all that lies below them, so no other node is read. Without a root or
// cells the answer is an empty-initialized Box.
Box boxOfIndex(Database& database, const std::string& rtree) {
  Statement root = database.prepare("SELECT data FROM " + identifier(rtree + "_node") + " WHERE nodeno = 1");
  if (!root.step()) return {};
  const std::string_view node = root.cell(0).data;
  std::vector<IndexEntry> cells;
  for (std::size_t i = 0; i < cellCount(node); ++i)
    cells.push_back(entryAt(node.data() + headBytes + i * cellBytes));
  if (cells.empty()) return {};
  const IndexEntry box = boxAround(0, cells);
  // Box takes both minimums first, whereas an entry has them by axis.
  return {box.minX, box.minY, box.maxX, box.maxY};
}

}  // namespace qiro::store
