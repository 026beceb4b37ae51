// Views whose cells are far larger than those of the source.
#include <gdal.h>

#include <cstring>

#include "platform/com/answer.h"
#include "platform/raster/gdal/views.h"

namespace qiro::raster {
namespace {

class CellsByParts final : public CellSource {
 public:
  explicit CellsByParts(const View& view) : view_(view) {}
  const Layout& layout() const override { return view_.layout; }

  // Who reads a raster block by block asks for the same window of each band.
  void read(std::int32_t band, const Window& window, void* cells) override {
    if (!part_ || !isSame(window)) compute(window);
    readCells(part_.get(), band, {0, 0, window.columns, window.rows}, view_.layout.type, cells);
  }

 private:
  bool isSame(const Window& window) const {
    return window.column == window_.column && window.row == window_.row &&
           window.columns == window_.columns && window.rows == window_.rows;
  }
  void compute(const Window& window) {
    View part = view_;
    CellGrid& grid = part.layout.grid;
    grid.xMin += window.column * grid.cellX, grid.yMax -= window.row * grid.cellY;
    grid.columns = window.columns, grid.rows = window.rows;
    part_.reset(GDALCreate(GDALGetDriverByName("MEM"), "", window.columns, window.rows, part.layout.bands,
                           static_cast<GDALDataType>(dataTypeOf(part.layout.type)), nullptr));
    if (!part_) throw Failure{E_OUTOFMEMORY, L"There is no memory for the cells of a raster."};
    putLayout(part_.get(), part.layout);
    warpInto(part_.get(), part, 1, {});
    window_ = window;
  }

  View view_;
  Window window_;
  Dataset part_;
};

}  // namespace

std::shared_ptr<CellSource> cellsByParts(const View& view) { return std::make_shared<CellsByParts>(view); }

}  // namespace qiro::raster
