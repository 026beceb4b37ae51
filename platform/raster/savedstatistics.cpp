/*
 * Computes minimum, maximum, mean and standard deviation per band, block by block, and merges the
 * blocks in Sums. There are two ways in: gatherStatistics hangs a watcher into a view before it is
 * saved, which sums up the blocks as they pass, and its keep must be called after the save.
 * statisticsOf reads the cells itself and can skip rows, columns and values.
 */
#include "platform/raster/savedstatistics.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/raster/datasetobject.h"
#include "platform/raster/rasterstatus.h"

namespace qiro::raster {
namespace {

// Running result of a set of values. The squares are summed distances from the mean, not squares
// of the values. The infinite limits give way to the first value that comes.
struct Sums {
  double minimum = INFINITY, maximum = -INFINITY, mean = 0, squares = 0, count = 0;

  // Two sums of one block each; their means may be far apart.
  void add(const Sums& other) {
    // An empty block has nothing to add, and two empty ones would divide zero by zero below.
    if (other.count == 0) return;
    const double distance = other.mean - mean, all = count + other.count;
    minimum = std::min(minimum, other.minimum), maximum = std::max(maximum, other.maximum);
    // The distance was taken from the old mean, and the count must stay old until the squares are
    // done. Example: 1, 3 and 5, 7 have means 2 and 6 and squares 2 each; the mean becomes 2 + 4 *
    // 2 / 4 = 4, the squares 2 + 2 + 16 * 2 * 2 / 4 = 20.
    mean += distance * other.count / all;
    squares += other.squares + distance * distance * count * other.count / all;
    count = all;
  }
  std::optional<BandStatistics> result() const {
    if (count == 0) return {};
    // Divides by the count, not by one less: the deviation of the whole population, not an
    // estimate from a sample.
    return BandStatistics{minimum, maximum, mean, std::sqrt(squares / count)};
  }
};

// Goes over the cells twice, first for the mean, then for the distances from it. Both passes must
// leave out the same cells.
template <class Cell>
Sums sumsOf(const Cell* cells, std::size_t size, std::optional<double> noData) {
  // NaN needs its own test, as it equals nothing, not even a NoData value that is NaN.
  const auto counts = [&](double value) { return !std::isnan(value) && !(noData && value == *noData); };
  Sums sums;
  double sum = 0;
  for (std::size_t i = 0; i < size; ++i) {
    const auto value = static_cast<double>(cells[i]);
    if (!counts(value)) continue;
    sums.minimum = std::min(sums.minimum, value), sums.maximum = std::max(sums.maximum, value);
    sum += value, ++sums.count;
  }
  if (sums.count == 0) return sums;
  sums.mean = sum / sums.count;
  for (std::size_t i = 0; i < size; ++i) {
    const double value = static_cast<double>(cells[i]), distance = value - sums.mean;
    if (counts(value)) sums.squares += distance * distance;
  }
  return sums;
}

Sums sumsOf(rstPixelType type, const void* cells, std::size_t size, std::optional<double> noData) {
  switch (type) {
    case PixelS8:
      return sumsOf(static_cast<const std::int8_t*>(cells), size, noData);
    case PixelU16:
      return sumsOf(static_cast<const std::uint16_t*>(cells), size, noData);
    case PixelS16:
      return sumsOf(static_cast<const std::int16_t*>(cells), size, noData);
    case PixelU32:
      return sumsOf(static_cast<const std::uint32_t*>(cells), size, noData);
    case PixelS32:
      return sumsOf(static_cast<const std::int32_t*>(cells), size, noData);
    case PixelF32:
      return sumsOf(static_cast<const float*>(cells), size, noData);
    case PixelF64:
      return sumsOf(static_cast<const double*>(cells), size, noData);
    default:
      // Types not listed above are read as one unsigned byte for each cell.
      return sumsOf(static_cast<const std::uint8_t*>(cells), size, noData);
  }
}

// Stands between a view and its source: passes reads on unchanged and sums up what they deliver.
// It is both the view's cell source and the caller's SavedStatistics.
class WatchedCells final : public CellSource, public SavedStatistics {
 public:
  explicit WatchedCells(std::shared_ptr<CellSource> source)
      : source_(std::move(source)), bands_(static_cast<std::size_t>(layout().bands)) {}

  const Layout& layout() const override { return source_->layout(); }
  // Whoever saves reads whole rows. A block that is read once more does not count twice.
  void read(std::int32_t band, const Window& window, void* cells) override {
    source_->read(band, window, cells);
    Band& seen = bands_[static_cast<std::size_t>(band)];
    // The first row stands for the whole block, so blocks of a band have to begin at the same rows
    // when they are read again.
    if (!seen.rows.insert(window.row).second) return;
    seen.sums.add(sumsOf(layout().type, cells, window.cells(), layout().noData));
    // Missing cells count here, unlike in the sums, so that keep can compare with the size of the
    // grid.
    seen.cells += window.cells();
  }

  void keep(IRasterDataset* saved) override {
    auto* const dataset = dynamic_cast<RasterDatasetObject*>(saved);
    const CellGrid& grid = layout().grid;
    // Widened before multiplying: 50,000 by 50,000 cells are more than 32 bits with a sign can
    // hold.
    const auto all = static_cast<std::size_t>(grid.columns) * static_cast<std::size_t>(grid.rows);
    std::vector<std::optional<BandStatistics>> statistics;
    for (const Band& band : bands_) {
      // One band that is incomplete or has no value is enough for nothing to be kept, for the
      // other bands either.
      if (band.cells != all || band.sums.count == 0) return;
      statistics.push_back(band.sums.result());
    }
    if (dataset) check(dataset->putStatistics(statistics));
  }

 private:
  struct Band {
    Sums sums;
    std::set<std::int32_t> rows;
    std::size_t cells = 0;
  };
  // Must be declared before bands_, whose size is taken from this source's layout during
  // construction.
  std::shared_ptr<CellSource> source_;
  std::vector<Band> bands_;
};

// The cells of some rows that count, one behind the other.
std::vector<double> wantedCells(CellSource& source, std::int32_t band, const Window& rows,
                                const StatisticsRequest& request) {
  std::vector<double> cells(rows.cells());
  readNumbers(source, band, rows, cells.data());
  std::size_t wanted = 0;
  for (std::int32_t row = 0; row < rows.rows; ++row) {
    // Counts from the top of the raster, not of the block, so the pattern goes on across blocks:
    // with skipY 3, a block that begins at row 4 gives rows 6 and 9. Both skips must be at least
    // 1.
    if ((rows.row + row) % request.skipY != 0) continue;
    for (std::int32_t column = 0; column < rows.columns; column += request.skipX) {
      const double value = cells[static_cast<std::size_t>(row) * static_cast<std::size_t>(rows.columns) +
                                 static_cast<std::size_t>(column)];
      // Packs the values at the front of the same buffer. The writing position cannot overtake the
      // reading one, so no unread cell is lost.
      if (std::ranges::find(request.ignored, value) == request.ignored.end()) cells[wanted++] = value;
    }
  }
  cells.resize(wanted);
  return cells;
}

}  // namespace

std::vector<std::optional<BandStatistics>> statisticsOf(CellSource& source, const StatisticsRequest& request,
                                                        const Progress& progress) {
  constexpr std::int32_t kCells = 1 << 22;
  const auto& [grid, system, type, bands, noData] = source.layout();
  // About four million cells at a time: 10,000 columns give blocks of 419 rows, and a wider raster
  // than the limit still gets one row.
  const std::int32_t height = std::max(kCells / grid.columns, 1);
  std::vector<std::optional<BandStatistics>> statistics;
  for (std::int32_t band = 0; band < bands; ++band) {
    Sums sums;
    for (std::int32_t row = 0; row < grid.rows; row += height) {
      // Asked before each block, with the share over all bands: half way through the second of
      // four bands it is (1 + 0.5) / 4 = 0.375.
      if (progress && !progress((band + static_cast<double>(row) / grid.rows) / bands))
        throw Failure{E_ABORT, L"The statistics were stopped."};
      const std::vector<double> cells =
          wantedCells(source, band, {0, row, grid.columns, std::min(height, grid.rows - row)}, request);
      sums.add(sumsOf(cells.data(), cells.size(), noData));
    }
    statistics.push_back(sums.result());
  }
  return statistics;
}

std::shared_ptr<SavedStatistics> gatherStatistics(View& view) {
  std::int32_t wanted = 0;
  const auto settings = create<IRasterSettings>(CLSID_RasterSettings);
  // Settings that are missing or cannot be read count as switched off; the save itself goes on
  // without statistics.
  if (!settings || FAILED(settings->get_AutomaticStatistics(&wanted)) || !wanted) return nullptr;
  const Layout& source = view.source->layout();
  // Chosen bands, another grid or another type would make the saved cells differ from those the
  // watcher sees.
  if (!view.bands.empty() || !(source.grid == view.layout.grid) || source.type != view.layout.type)
    return nullptr;
  // Whoever watches the cells sees no mask, so it would be lost.
  if (isMasked(*view.source)) return nullptr;
  const auto watched = std::make_shared<WatchedCells>(view.source);
  view.watched = watched;
  return watched;
}

}  // namespace qiro::raster
