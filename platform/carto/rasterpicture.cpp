/*
 * Makes a picture of a raster's first band: a function gives each value a colour, and a cell
 * source hands out the four bytes of that colour as four bands. Cells are painted when a window is
 * read, but a raster without readable cells is refused at once.
 */
#include <algorithm>
#include <cmath>

#include "platform/carto/rasterrenderer.h"

namespace qiro {
namespace {

// Red, green, blue and opacity of cells. Readers ask for one band after the other, so the last window's
// colours are kept.
class PaintedCells final : public raster::CellSource {
 public:
  // Any byte is a valid part of a colour, so no value can stand for missing cells; an opacity of 0
  // marks them instead. layout_ comes from cells_ because the parameter is already moved from.
  PaintedCells(std::shared_ptr<raster::CellSource> cells, CellColors colors)
      : cells_(std::move(cells)), colorOfValue_(std::move(colors)), layout_(cells_->layout()) {
    layout_.type = PixelU8;
    layout_.bands = 4;
    layout_.noData.reset();
  }
  const raster::Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const raster::Window& window, void* out) override {
    if (colors_.empty() || !isPainted(window)) paint(window);
    // Band 0 is the lowest byte: of 0x80332211 it gets 0x11, and band 3 gets 0x80.
    std::ranges::transform(colors_, static_cast<std::uint8_t*>(out), [band](std::uint32_t color) {
      return static_cast<std::uint8_t>(color >> 8 * band);
    });
  }

 private:
  bool isPainted(const raster::Window& window) const {
    return window.column == painted_.column && window.row == painted_.row &&
           window.columns == painted_.columns && window.rows == painted_.rows;
  }
  void paint(const raster::Window& window) {
    // Emptied first, so that if readNumbers throws, the next read paints again.
    colors_.clear();
    std::vector<double> values(window.cells());
    raster::readNumbers(*cells_, 0, window, values.data());
    const auto missing = cells_->layout().noData;
    colors_.resize(values.size());
    std::ranges::transform(values, colors_.begin(), [&](double value) {
      // NaN needs its own test because it equals nothing, not even itself.
      return std::isnan(value) || value == missing ? 0 : colorOfValue_(value);
    });
    painted_ = window;
  }

  std::shared_ptr<raster::CellSource> cells_;
  CellColors colorOfValue_;
  raster::Layout layout_;
  raster::Window painted_;
  std::vector<std::uint32_t> colors_;  // of the painted window
};

std::shared_ptr<raster::CellSource> needCells(IRaster* raster) {
  auto cells = numbersWithoutHidden(raster);
  if (!cells) throw Failure{E_INVALIDARG, L"The cells of this raster cannot be read."};
  return cells;
}

}  // namespace

CellColors colorsByBreaks(std::vector<double> breaks, std::vector<std::uint32_t> colors, bool withOutside) {
  if (breaks.size() != colors.size() + 1 || colors.empty()) return [](double) { return 0U; };
  return
      [breaks = std::move(breaks), colors = std::move(colors), withOutside](double value) -> std::uint32_t {
        if (!withOutside && (value < breaks.front() || value > breaks.back())) return 0;
        // The first class that does not end below the value.
        const auto end = std::lower_bound(breaks.begin() + 1, breaks.end() - 1, value);
        // The search leaves out both outer breaks, which keeps the index in range. With breaks 0,
        // 10 and 20, the value 10 gets colour 0 and 10.5 gets colour 1; with withOutside, -5 gets
        // colour 0 and 25 gets colour 1.
        return colors[static_cast<std::size_t>(end - breaks.begin()) - 1];
      };
}

ComPtr<IRaster> pictureOf(IRaster* raster, CellColors colors) {
  return pictureOf(std::make_shared<PaintedCells>(needCells(raster), std::move(colors)), raster);
}

raster::Distribution distributionOf(IRaster* raster) {
  auto values = raster::distributionOf(*needCells(raster), 0);
  if (values.count == 0) throw Failure{E_FAIL, L"All cells of the raster are missing."};
  return values;
}

}  // namespace qiro
