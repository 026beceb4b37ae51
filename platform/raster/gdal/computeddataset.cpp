// Cells that are computed when somebody reads them, as a dataset like any other: so they are projected,
// resampled and saved by the same code as files.
#include <gdal_priv.h>

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/os/files.h"
#include "platform/raster/gdal/datasets.h"

namespace qiro::raster {
namespace {

// Counted in cells, not bytes: a block of doubles takes eight times as many bytes.
constexpr std::int32_t kCellsInBlock = 1 << 20;

class ComputedDataset;

class ComputedBand final : public GDALRasterBand {
 public:
  ComputedBand(ComputedDataset& owner, int number, CellSource& source);
  double GetNoDataValue(int* has) override {
    if (has) *has = source_.layout().noData.has_value();
    return source_.layout().noData.value_or(0);
  }

 protected:
  // Blocks are as wide as the raster: only the last one is lower than the others.
  CPLErr IReadBlock(int, int row, void* cells) override {
    // The number of a block becomes a range of rows. With 600 rows in blocks of 256, block 2
    // starts at row 512 and asks for the 88 that are left.
    const Window window{0, row * nBlockYSize, nBlockXSize,
                        std::min(nBlockYSize, nRasterYSize - row * nBlockYSize)};
    try {
      source_.read(nBand - 1, window, cells);
      return CE_None;
    } catch (const Failure& failure) {
      // No exception may pass through GDAL, whose callers wait for an error code. An aborted read
      // gets a number of its own, so that they can tell it from a failure.
      const bool stopped = failure.code == E_ABORT;
      CPLError(CE_Failure, stopped ? CPLE_UserInterrupt : CPLE_AppDefined, "%s",
               toUtf8(failure.words).c_str());
    } catch (const std::exception& error) {
      CPLError(CE_Failure, CPLE_AppDefined, "%s", error.what());
    } catch (...) {
      CPLError(CE_Failure, CPLE_AppDefined, "The cells cannot be computed.");
    }
    return CE_Failure;
  }

 private:
  CellSource& source_;
};

class ComputedDataset final : public GDALDataset {
 public:
  explicit ComputedDataset(std::shared_ptr<CellSource> source) : source_(std::move(source)) {
    const Layout& layout = source_->layout();
    nRasterXSize = layout.grid.columns;
    nRasterYSize = layout.grid.rows;
    if (layout.system) system_.SetFromUserInput(layout.system->wkt2().c_str());
    // Coordinates go east first, as in GetGeoTransform(), also where the definition of the system
    // puts north first.
    system_.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    for (int band = 1; band <= layout.bands; ++band) SetBand(band, new ComputedBand(*this, band, *source_));
  }
  CPLErr GetGeoTransform(double* place) override {
    const CellGrid& grid = source_->layout().grid;
    // GDAL's order: left edge, the steps in x for a column and a row, top edge, the steps in y.
    // The last is negative because rows run south from yMax.
    const double values[] = {grid.xMin, grid.cellX, 0, grid.yMax, 0, -grid.cellY};
    std::copy(std::begin(values), std::end(values), place);
    return CE_None;
  }
  const OGRSpatialReference* GetSpatialRef() const override { return system_.IsEmpty() ? nullptr : &system_; }

 private:
  std::shared_ptr<CellSource> source_;
  OGRSpatialReference system_;
};

ComputedBand::ComputedBand(ComputedDataset& owner, int number, CellSource& source) : source_(source) {
  poDS = &owner;
  nBand = number;
  eDataType = static_cast<GDALDataType>(dataTypeOf(source.layout().type));
  nRasterXSize = nBlockXSize = source.layout().grid.columns;
  nRasterYSize = source.layout().grid.rows;
  // Whole rows, as many as fit into 1,048,576 cells, but at most 256 or the raster's height:
  // 100,000 columns give 10 rows, 1,000 would give 1,048 and get 256. Both sides of the raster
  // must be at least 1.
  nBlockYSize = std::clamp(kCellsInBlock / nBlockXSize, 1, std::min(nRasterYSize, 256));
}

}  // namespace

bool isComputed(const CellSource& source) {
  const auto* const own = dynamic_cast<const DatasetSource*>(&source);
  return !own || own->isComputed();
}

Dataset computed(std::shared_ptr<CellSource> source) {
  return Dataset(GDALDataset::ToHandle(new ComputedDataset(std::move(source))));
}

std::shared_ptr<void> datasetOf(const std::shared_ptr<CellSource>& source) {
  // Points to the dataset but counts as an owner of the source, so neither goes while somebody
  // holds the answer.
  if (const auto own = std::dynamic_pointer_cast<DatasetSource>(source)) return {own, own->dataset()};
  return computed(source);
}

}  // namespace qiro::raster
