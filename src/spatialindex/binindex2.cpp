#include "qiro/spatialindex/binindex2.h"

#include "platform/com/answer.h"
#include "platform/geodatabase/vfile.h"
#include "platform/geometry/geometry.h"
#include "platform/os/files.h"
#include "platform/os/scratchfile.h"
#include "src/spatialindex/bingrid.h"

namespace qiro {

using Geometry_index::BinBox;
using Geometry_index::BinEntry;
using Geometry_index::BinGrid;
using store::numberAt;
using store::VFile;

// The entries of all records, one behind the other, and which of them belong to a cell.
class BinIndex2::Cells {
 public:
  explicit Cells(VFile file) : grid_(extentOf(file)) {
    const std::vector<std::uint64_t> ends = readEntries(file);
    const std::string_view table = file.recordCount() > 0 ? file.ReadRecord(0) : std::string_view();
    for (std::size_t at = 0; at + 8 <= table.size(); at += 8) {
      cells_.push_back(entriesFrom(numberAt<std::int32_t>(table, at, file.isNative()),
                                   numberAt<std::int32_t>(table, at + 4, file.isNative()), ends));
    }
    read_ = entries_.read();
  }

  bool search(const WKSEnvelope& query, const std::function<bool(std::int32_t)>& callback) const {
    if (query.Disjoint(grid_.extent())) return true;
    return visit(1, 0, BinBox(), grid_.windowBoxOf(query), callback);
  }

 private:
  struct Range {
    std::uint64_t first = 0, count = 0;
  };

  [[noreturn]] static void fail() { throw Failure{E_FAIL, L"The bin index is damaged."}; }

  static WKSEnvelope extentOf(const VFile& file) {
    const bool isDouble = file.GetUserType() < 0;
    const std::string& header = file.userHeader();
    if (header.size() < (isDouble ? 36 : 20)) fail();
    const auto number = [&](std::size_t i) {
      return isDouble ? numberAt<double>(header, 4 + 8 * i, file.isNative())
                      : numberAt<float>(header, 4 + 4 * i, file.isNative());
    };
    return {number(0), number(1), number(2), number(3)};
  }

  // Answers how many entries there are up to the end of each record.
  std::vector<std::uint64_t> readEntries(VFile& file) {
    std::vector<std::uint64_t> ends(file.recordCount());
    for (std::size_t record = 1; record < file.recordCount(); ++record) {
      const std::string_view bytes = file.ReadRecord(record);
      for (std::size_t at = 0; at + 8 <= bytes.size(); at += 8) {
        const auto line = [&](std::size_t i) { return static_cast<std::uint8_t>(bytes[at + i]); };
        entries_.push_back(
            {{line(0), line(1), line(2), line(3)}, numberAt<std::int32_t>(bytes, at + 4, file.isNative())});
      }
      ends[record] = entries_.size();
    }
    return ends;
  }

  // Records belong to a cell as a whole, as many as it needs for its entries.
  static Range entriesFrom(std::int32_t recordAfter, std::int32_t count,
                           const std::vector<std::uint64_t>& ends) {
    if (count < 1) return {};
    const std::int64_t record = std::int64_t{recordAfter} - 1;
    if (record < 1 || record >= static_cast<std::int64_t>(ends.size())) fail();
    const std::uint64_t first = ends[static_cast<std::size_t>(record) - 1];
    const auto end =
        std::lower_bound(ends.begin() + record, ends.end(), first + static_cast<std::uint64_t>(count));
    if (end == ends.end()) fail();
    return {first, *end - first};
  }

  // A cell's own entries come first, then those of the cells within it.
  bool visit(std::uint64_t cell, int depth, const BinBox& whole, const BinBox& query,
             const std::function<bool(std::int32_t)>& callback) const {
    if (cell > cells_.size()) return true;
    const BinBox box = depth > 0 ? BinGrid::half(whole, cell, depth) : whole;
    if (!box.meets(query)) return true;
    for (const BinEntry& entry : read_.subspan(cells_[cell - 1].first, cells_[cell - 1].count)) {
      if (entry.box.meets(query) && !callback(entry.id)) return false;
    }
    return visit(2 * cell, depth + 1, box, query, callback) &&
           visit(2 * cell + 1, depth + 1, box, query, callback);
  }

  BinGrid grid_;
  std::vector<Range> cells_;
  ScratchArray<BinEntry> entries_;
  std::span<const BinEntry> read_;
};

BinIndex2::BinIndex2(std::shared_ptr<store::RandomFile> file)
    : cells_(std::make_shared<Cells>(VFile(std::move(file)))) {}

BinIndex2::BinIndex2(const FileSystemPath& path) {
  try {
    *this = BinIndex2(std::make_shared<store::RandomFile>(path.str(), store::RandomFile::Mode::read));
  } catch (const Failure&) {
    // Not open.
  }
}

bool BinIndex2::IndexExists(const FileSystemPath& path) { return path.Exists(); }
bool BinIndex2::DeleteIndex(const FileSystemPath& path) { return DeleteFileW(path.view()); }

bool BinIndex2::Search(IEnvelope* query, bool (*callback)(std::int32_t id)) const {
  return Search(envelopeOf(query), callback);
}

bool BinIndex2::Search(const WKSEnvelope& query, const std::function<bool(std::int32_t id)>& callback) const {
  return !cells_ || cells_->search(query, callback);
}

}  // namespace qiro
