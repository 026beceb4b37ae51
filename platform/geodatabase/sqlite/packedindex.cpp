#include "platform/geodatabase/sqlite/packedindex.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace qiro::store {
namespace {

constexpr std::size_t headBytes = 4;
constexpr std::size_t cellBytes = 24;

float roundedDown(double value) {
  const auto result = static_cast<float>(value);
  return static_cast<double>(result) > value ? std::nextafterf(result, -HUGE_VALF) : result;
}
float roundedUp(double value) {
  const auto result = static_cast<float>(value);
  return static_cast<double>(result) < value ? std::nextafterf(result, HUGE_VALF) : result;
}

void putBigEndian(char*& at, std::uint64_t value, int bytes) {
  for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8) *at++ = static_cast<char>(value >> shift);
}
void putFloat(char*& at, float value) { putBigEndian(at, std::bit_cast<std::uint32_t>(value), 4); }

std::uint64_t bigEndian(const char* at, int bytes) {
  std::uint64_t value = 0;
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
  return std::min(count, (node.size() - headBytes) / cellBytes);
}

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

// Puts the entries into the order in which they fill nodes of `capacity`.
void tile(std::vector<IndexEntry>& entries, std::size_t capacity) {
  const auto byX = [](const IndexEntry& a, const IndexEntry& b) { return a.minX + a.maxX < b.minX + b.maxX; };
  const auto byY = [](const IndexEntry& a, const IndexEntry& b) { return a.minY + a.maxY < b.minY + b.maxY; };
  const std::size_t nodes = (entries.size() + capacity - 1) / capacity;
  const auto slices = static_cast<std::size_t>(std::ceil(std::sqrt(static_cast<double>(nodes))));
  const std::size_t perSlice = (nodes + slices - 1) / slices * capacity;
  std::ranges::sort(entries, byX);
  for (std::size_t start = 0; start < entries.size(); start += perSlice) {
    const std::size_t end = std::min(start + perSlice, entries.size());
    std::sort(entries.begin() + static_cast<std::ptrdiff_t>(start),
              entries.begin() + static_cast<std::ptrdiff_t>(end), byY);
  }
}

class IndexWriter {
 public:
  IndexWriter(Database& database, const std::string& rtree)
      : nodes_(database.prepare("INSERT OR REPLACE INTO " + identifier(rtree + "_node") + " VALUES (?, ?)")),
        rows_(database.prepare("INSERT INTO " + identifier(rtree + "_rowid") + " VALUES (?, ?)")),
        parents_(database.prepare("INSERT INTO " + identifier(rtree + "_parent") + " VALUES (?, ?)")) {
    Statement root =
        database.prepare("SELECT length(data) FROM " + identifier(rtree + "_node") + " WHERE nodeno = 1");
    if (!root.step()) throw Failure{E_FAIL, L"A spatial index is damaged."};
    node_.resize(static_cast<std::size_t>(root.integer(0)));
    root.reset();
    for (const char* part : {"_node", "_rowid", "_parent"}) {
      database.run("DELETE FROM " + identifier(rtree + part));
    }
  }

  void write(std::vector<IndexEntry> entries) {
    const std::size_t capacity = (node_.size() - headBytes) / cellBytes;
    int depth = 0;
    for (; entries.size() > capacity; ++depth) entries = writeLevel(std::move(entries), capacity, depth == 0);
    // What is left fits into the root.
    if (depth == 0)
      enterRows(entries, [](std::size_t) { return std::int64_t{1}; });
    else
      for (const IndexEntry& child : entries) enterParent(child.id, 1);
    writeNode(1, depth, entries);
  }

 private:
  // Packs one level into nodes, and answers the nodes' boxes.
  std::vector<IndexEntry> writeLevel(std::vector<IndexEntry> entries, std::size_t capacity, bool leaves) {
    tile(entries, capacity);
    const std::int64_t first = nextNode_;
    std::vector<IndexEntry> boxes;
    boxes.reserve(entries.size() / capacity + 1);
    for (std::size_t start = 0; start < entries.size(); start += capacity) {
      const std::span<const IndexEntry> cells =
          std::span(entries).subspan(start, std::min(capacity, entries.size() - start));
      const std::int64_t number = nextNode_++;
      writeNode(number, 0, cells);
      boxes.push_back(boxAround(number, cells));
      if (!leaves)
        for (const IndexEntry& child : cells) enterParent(child.id, number);
    }
    if (leaves) {
      enterRows(entries, [&](std::size_t i) { return first + static_cast<std::int64_t>(i / capacity); });
    }
    return boxes;
  }

  void writeNode(std::int64_t number, int depth, std::span<const IndexEntry> cells) {
    char* at = node_.data();
    putBigEndian(at, static_cast<std::uint64_t>(depth), 2);
    putBigEndian(at, cells.size(), 2);
    for (const IndexEntry& cell : cells) {
      putBigEndian(at, static_cast<std::uint64_t>(cell.id), 8);
      for (const float side : {cell.minX, cell.maxX, cell.minY, cell.maxY}) putFloat(at, side);
    }
    std::fill(at, node_.data() + node_.size(), '\0');
    nodes_.bind(1, number).bind(2, Cell::bytes(node_)).run();
  }

  // Rows are entered in the order of their ids, so that the table grows at its end.
  template <class NodeOf>
  void enterRows(const std::vector<IndexEntry>& entries, NodeOf nodeOf) {
    std::vector<std::pair<std::int64_t, std::int64_t>> rows(entries.size());
    for (std::size_t i = 0; i < entries.size(); ++i) rows[i] = {entries[i].id, nodeOf(i)};
    std::ranges::sort(rows);
    for (const auto& [id, node] : rows) rows_.bind(1, id).bind(2, node).run();
  }
  void enterParent(std::int64_t node, std::int64_t parent) { parents_.bind(1, node).bind(2, parent).run(); }

  Statement nodes_, rows_, parents_;
  std::string node_;
  std::int64_t nextNode_ = 2;
};

}  // namespace

IndexEntry indexEntry(std::int64_t id, const Box& box) {
  return {id, roundedDown(box.minX), roundedUp(box.maxX), roundedDown(box.minY), roundedUp(box.maxY)};
}

std::vector<IndexEntry> readIndex(Database& database, const std::string& rtree) {
  // Nodes that are nobody's parent hold the rows.
  Statement leaves =
      database.prepare("SELECT data FROM " + identifier(rtree + "_node") +
                       " WHERE nodeno NOT IN (SELECT parentnode FROM " + identifier(rtree + "_parent") + ")");
  std::vector<IndexEntry> entries;
  while (leaves.step()) {
    const std::string_view node = leaves.cell(0).data;
    for (std::size_t i = 0; i < cellCount(node); ++i)
      entries.push_back(entryAt(node.data() + headBytes + i * cellBytes));
  }
  return entries;
}

void writeIndex(Database& database, const std::string& rtree, std::vector<IndexEntry> entries) {
  const auto sameId = [](const IndexEntry& a, const IndexEntry& b) { return a.id == b.id; };
  if (!std::ranges::is_sorted(entries, std::less_equal<>(), &IndexEntry::id)) {
    std::ranges::stable_sort(entries, {}, &IndexEntry::id);
  }
  // From behind, so that the last of equal ids stays.
  const auto kept = std::unique(entries.rbegin(), entries.rend(), sameId);
  entries.erase(entries.begin(), kept.base());
  IndexWriter(database, rtree).write(std::move(entries));
}

Box boxOfIndex(Database& database, const std::string& rtree) {
  Statement root = database.prepare("SELECT data FROM " + identifier(rtree + "_node") + " WHERE nodeno = 1");
  if (!root.step()) return {};
  const std::string_view node = root.cell(0).data;
  std::vector<IndexEntry> cells;
  for (std::size_t i = 0; i < cellCount(node); ++i)
    cells.push_back(entryAt(node.data() + headBytes + i * cellBytes));
  if (cells.empty()) return {};
  const IndexEntry box = boxAround(0, cells);
  return {box.minX, box.minY, box.maxX, box.maxY};
}

}  // namespace qiro::store
