// Cells of a raster, where others of the same kind have them.
#include <gdal.h>

#include <utility>

#include "platform/raster/gdal/views.h"

namespace qiro::raster {
namespace {

// Shows the cells of one source at each of the given start columns of another grid, as where a
// raster around the earth is to be seen twice. The constructor settles layout and mask; the
// dataset is put together when first asked for, and reads go through it too, so both ways give the
// same cells.
class PlacedCells final : public RasterFile, public DatasetSource {
 public:
  PlacedCells(std::shared_ptr<CellSource> source, const CellGrid& grid, std::vector<std::int32_t> columns)
      : source_(std::move(source)),
        file_(std::dynamic_pointer_cast<RasterFile>(source_)),
        columns_(std::move(columns)),
        layout_(source_->layout()) {
    // The width is that of the source, taken in the same step that puts the new grid in its place.
    const std::int32_t width = std::exchange(layout_.grid, grid).columns;
    std::int32_t end = 0;  // of what is there from the first column on
    // With a width of 100 and columns 0, 100 and 250, the end goes to 100, then 200; 250 lies
    // beyond it and leaves a gap. A negative start counts by what reaches into the grid: -180 with
    // a width of 360 ends at 180.
    for (const std::int32_t column : columns_)
      if (column <= end) end = std::max(end, column + width);
    // Gaps need a mask only where neither a number for missing cells nor an alpha band can tell
    // them.
    const bool hasGaps = end < grid.columns && !layout_.noData && !extras().hasAlpha;
    hasMask_ = hasGaps || (file_ && file_->hasMask());
  }

  const Layout& layout() const override { return layout_; }
  GDALDatasetH dataset() const override {
    if (!shown_) {
      std::shared_ptr<void> source = datasetOf(source_);
      Dataset shown = wholeCellsAt(columns_, layout_, source.get(), hasMask_);
      // The shown dataset reads from the source, so the two are held together.
      shown_ = above(std::move(source), std::move(shown));
    }
    return shown_.get();
  }
  bool isComputed() const override { return raster::isComputed(*source_); }
  void read(std::int32_t band, const Window& window, void* cells) override {
    readCells(dataset(), band, window, layout_.type, cells);
  }

  bool hasMask() const override { return hasMask_; }
  const Extras& extras() const override {
    static const Extras none;
    return file_ ? file_->extras() : none;
  }
  StoredForm form() const override { return file_ ? file_->form() : StoredForm(); }
  const std::wstring& path() const override {
    static const std::wstring none;
    return file_ ? file_->path() : none;
  }
  // Repeated, cut or missing columns change the numbers, so those of the source are not passed on.
  std::optional<BandStatistics> statistics(std::int32_t) const override { return {}; }
  std::int32_t pyramidLevels() const override { return 0; }
  std::wstring compression() const override { return {}; }
  std::int32_t tileWidth() const override { return 0; }
  std::int32_t tileHeight() const override { return 0; }
  std::vector<std::wstring> files() const override { return {}; }

 private:
  // Stands first, since file_ and layout_ are made from it in the order of these members.
  const std::shared_ptr<CellSource> source_;
  const std::shared_ptr<RasterFile> file_;  // the same, or null
  const std::vector<std::int32_t> columns_;
  Layout layout_;
  bool hasMask_ = false;
  mutable std::shared_ptr<void> shown_;
};

}  // namespace

std::shared_ptr<RasterFile> placedCells(const std::shared_ptr<CellSource>& source, const CellGrid& grid,
                                        const std::vector<std::int32_t>& columns) {
  return std::make_shared<PlacedCells>(source, grid, columns);
}

}  // namespace qiro::raster
