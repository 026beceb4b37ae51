/*
 * Sorts boxes into the cells of a binary partition of the extent and writes them cell by cell.
 * AddFeature only collects boxes and widens the extent; Finish does the rest, because the grid and
 * the number of levels depend on everything added. It finds the cell of each box, sorts the
 * entries into visiting order and lets CellRecords pack them into records behind a table of cells.
 */
#include "src/spatialindex/binindexbuilder.h"

#include <bit>

#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "platform/os/sortedruns.h"

namespace qiro::Geometry_index {
namespace {

constexpr int kMostLevels = 16;  // cells are one line wide then
constexpr std::uint64_t kCellEntries = 16;

// The smallest cell that holds a box.
std::uint32_t cellOf(const BinBox& box, int levels) {
  // Cells are numbered like a binary heap: 1 is the whole, and cell c has the halves 2c and 2c +
  // 1.
  std::uint32_t cell = 1;
  BinBox whole;
  for (int depth = 1; depth <= levels; ++depth) {
    const std::uint32_t upper = 2 * cell, lower = upper + 1;
    const BinBox upperHalf = BinGrid::half(whole, upper, depth),
                 lowerHalf = BinGrid::half(whole, lower, depth);
    if (upperHalf.contains(box)) {
      cell = upper, whole = upperHalf;
    } else if (lowerHalf.contains(box)) {
      cell = lower, whole = lowerHalf;
    } else {
      // A box across the dividing line fits neither half and stays in the cell around both.
      break;
    }
  }
  return cell;
}

// Orders cells as searches visit them: each before those in it, neighbours side by side.
std::uint64_t visitOf(std::uint32_t cell) {
  // The highest bit of the number gives the depth, the bits below it the path from cell 1. Shifted
  // to full length, the path of cell 5 is 16384, between cell 2 with 0 and cell 3 with 32768.
  // Cells 1 and 2 share path 0, and the depth puts 1 first.
  const int depth = std::bit_width(cell) - 1;
  const std::uint64_t path = cell ^ 1U << depth;
  return (path << (kMostLevels - depth)) << 32 | static_cast<std::uint64_t>(depth) << 24;
}

// Puts the entries of one cell after the other into records.
class CellRecords {
 public:
  CellRecords(store::VFileWriter& file, std::size_t cells) : file_(file), table_(2 * cells) {}

  void add(std::uint32_t cell, const BinEntry& entry) {
    constexpr std::size_t kRecord = 1 << 13;  // bytes
    // Has to come before the table is touched, as it moves nextRecord_ on. No record holds entries
    // of two cells; a full cell goes on in the records right after.
    if (cell != cell_ || record_.size() >= kRecord) finishRecord();
    cell_ = cell;
    // The first of a cell's two numbers is its first record, counted from one, so 0 marks a cell
    // without entries; the second counts its entries.
    if (table_[2 * (cell - 1)] == 0) table_[2 * (cell - 1)] = nextRecord_ + 1;
    ++table_[2 * (cell - 1) + 1];
    store::appendNumber(record_, entry);
  }
  void finishRecord() {
    if (record_.empty()) return;
    file_.add(record_);
    record_.clear();
    ++nextRecord_;
  }
  const std::vector<std::int32_t>& table() const { return table_; }

 private:
  store::VFileWriter& file_;
  std::vector<std::int32_t> table_;
  std::string record_;
  std::uint32_t cell_ = 0;
  std::int32_t nextRecord_ = 1;
};

}  // namespace

std::shared_ptr<store::RandomFile> namelessFile() {
  const std::wstring name = GetTempFileNameW(temporaryFolder(), L"btr");
  if (name.empty()) {
    throw Failure{lastErrorCode(), L"A temporary file cannot be made in " + temporaryFolder() + L": " +
                                       errorText(lastError())};
  }
  const auto file = std::make_shared<store::RandomFile>(name, store::RandomFile::Mode::create);
  DeleteFileW(name);
  return file;
}

void BinIndexBuilder::AddFeature(std::int32_t id, const WKSEnvelope& box) {
  if (box.IsEmpty()) return;
  extent_.Union(box);
  added_.push_back({box, id});
}

void BinIndexBuilder::Finish() {
  struct Placed {
    std::uint64_t visit;
    std::uint32_t cell;
    BinEntry entry;
  };
  struct Earlier {
    bool operator()(const Placed& a, const Placed& b) const { return a.visit < b.visit; }
  };
  // 1000 entries give 1000 / 16 = 62, so 6 levels with 127 cells in all; fewer than 16 entries
  // give 0 levels and one cell.
  const int levels = std::min<int>(kMostLevels, std::bit_width(added_.size() / kCellEntries));
  const BinGrid grid(extent_);
  SortedRuns<Placed, Earlier> cells(added_.size());
  for (const Added& added : added_.read()) {
    const BinBox box = grid.entryBoxOf(added.box);
    const std::uint32_t cell = cellOf(box, levels);
    cells.add({visitOf(cell), cell, {box, added.id}});
  }
  added_ = {};

  store::VFileWriter file(file_);
  // Holds the first place, since the table is known only after all other records are written.
  file.add({});  // the table of cells
  CellRecords records(file, (std::size_t{2} << levels) - 1);
  cells.inOrder([&](const Placed& placed) { records.add(placed.cell, placed.entry); });
  // No change of cell follows the last entries, so their record is still waiting.
  records.finishRecord();
  const auto& table = records.table();
  file.replace(0, {reinterpret_cast<const char*>(table.data()), table.size() * sizeof(table[0])});

  std::string header;
  store::appendNumber(header, value_);
  store::appendNumber(header, extent_);
  file.finish(-1, header);  // coordinates in double precision
}

}  // namespace qiro::Geometry_index
