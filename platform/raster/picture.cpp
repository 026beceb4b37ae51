// Pictures of rasters: red, green, blue and opacity, computed when they are read.
#include <algorithm>

#include "platform/raster/rasterobject.h"

namespace qiro {
namespace {

using raster::CellSource;
using raster::Window;

// A picture that hides no more than its raster does, which says so in a band of its own.
class AsOpaqueAsRaster final : public CellSource {
 public:
  AsOpaqueAsRaster(std::shared_ptr<CellSource> picture, std::shared_ptr<CellSource> cells,
                   std::int32_t opacity)
      : picture_(std::move(picture)), cells_(std::move(cells)), opacity_(opacity) {
    // Larger numbers have no common measure: all but 0 hide everything.
    const auto range = rangeOf(cells_->layout().type);
    opaque_ = range && range->largest <= 65535 ? range->largest : 1;
  }
  const raster::Layout& layout() const override { return picture_->layout(); }
  void read(std::int32_t band, const Window& window, void* out) override {
    picture_->read(band, window, out);
    if (band < 3) return;
    auto* const shades = static_cast<std::uint8_t*>(out);
    std::vector<double> own(window.cells());
    raster::readNumbers(*cells_, opacity_, window, own.data());
    std::transform(own.begin(), own.end(), shades, shades, [this](double value, std::uint8_t shade) {
      const double part = value > 0 ? std::min(value / opaque_, 1.0) : 0;
      return std::min(shade, static_cast<std::uint8_t>(part * 255 + 0.5));
    });
  }

 private:
  std::shared_ptr<CellSource> picture_, cells_;
  const std::int32_t opacity_;  // its band
  double opaque_ = 1;
};

// The band that says it, beside others; -1 for none.
std::int32_t opacityOf(IRaster* raster) {
  const auto* const own = dynamic_cast<RasterObject*>(raster);
  if (!own) return -1;
  const auto& bands = own->extras().bands;
  const auto found = std::ranges::find(bands, raster::kOpacity, &raster::BandMeaning::color);
  return found == bands.end() ? -1 : static_cast<std::int32_t>(found - bands.begin());
}

}  // namespace

ComPtr<IRaster> pictureOf(std::shared_ptr<CellSource> picture, IRaster* shown) {
  const std::int32_t opacity = opacityOf(shown);
  const auto cells = opacity < 0 ? nullptr : cellsOf(shown);
  if (cells && cells->layout().bands > std::max(opacity, 1))
    picture = std::make_shared<AsOpaqueAsRaster>(std::move(picture), cells, opacity);
  raster::Extras extras;
  for (const std::int32_t color : {raster::kRed, raster::kGreen, raster::kBlue, raster::kOpacity})
    extras.bands.push_back({.name = "", .color = color});
  extras.hasAlpha = true;
  return make<RasterObject>(std::move(picture), nullptr, std::move(extras));
}

}  // namespace qiro
