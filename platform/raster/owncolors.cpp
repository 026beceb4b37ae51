/*
 * Gives a raster a picture of four 8-bit bands, computed from its cells at each read. A colour
 * table comes first; without one, three bands serve as red, green and blue, and those of types
 * other than PixelU8 are stretched between their minimum and maximum. Both ways share a base that
 * fixes the layout and fetches cells as doubles.
 */
#include "platform/raster/owncolors.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/raster/distribution.h"
#include "platform/raster/rasterobject.h"

namespace qiro {
namespace {

using raster::CellSource;
using raster::Window;

class Colors : public CellSource {
 public:
  // The layout is read through cells_, because the parameter is already moved from; so cells_ has
  // to stay declared before layout_. NoData is dropped, as the fourth band tells what is missing.
  explicit Colors(std::shared_ptr<CellSource> cells) : cells_(std::move(cells)), layout_(cells_->layout()) {
    layout_.type = PixelU8;
    layout_.bands = 4;
    layout_.noData.reset();
  }
  const raster::Layout& layout() const override { return layout_; }

 protected:
  std::vector<double> numbers(std::int32_t band, const Window& window) const {
    std::vector<double> values(window.cells());
    raster::readNumbers(*cells_, band, window, values.data());
    return values;
  }
  // Without a NoData value the comparison is false, and NaN alone counts as missing.
  bool isMissing(double value) const { return std::isnan(value) || value == cells_->layout().noData; }

 private:
  std::shared_ptr<CellSource> cells_;
  raster::Layout layout_;
};

class ColorsOfTable final : public Colors {
 public:
  ColorsOfTable(std::shared_ptr<CellSource> cells, std::vector<std::uint32_t> table)
      : Colors(std::move(cells)), table_(std::move(table)) {}
  void read(std::int32_t band, const Window& window, void* out) override {
    std::ranges::transform(numbers(0, window), static_cast<std::uint8_t*>(out), [&](double value) {
      // The range is tested before the cast to an index, which is undefined for NaN and negative
      // numbers. Cells without an entry get 0 in all four bands, and so are transparent.
      const bool isNamed = !isMissing(value) && value >= 0 && value < static_cast<double>(table_.size());
      // Band 0 takes the lowest byte, which is red: of 0xFF3366CC band 1 gives 0x66 and band 3 the
      // opacity 0xFF.
      return static_cast<std::uint8_t>(isNamed ? table_[static_cast<std::size_t>(value)] >> 8 * band : 0);
    });
  }

 private:
  std::vector<std::uint32_t> table_;
};

struct ColorBand {
  std::int32_t band = -1;
  double darkest = 0, brightest = 255;

  // Needs brightest above darkest. From 100 to 300, the value 150 gives 63.75 and is rounded to
  // 64; values outside end at 0 or 255.
  std::uint8_t shade(double value) const {
    return static_cast<std::uint8_t>(std::clamp((value - darkest) / (brightest - darkest) * 255, 0.0, 255.0) +
                                     0.5);
  }
};
using ColorBands = std::array<ColorBand, 3>;  // red, green, blue

class ColorsOfPhoto final : public Colors {
 public:
  ColorsOfPhoto(std::shared_ptr<CellSource> cells, const ColorBands& bands)
      : Colors(std::move(cells)), bands_(bands) {}
  void read(std::int32_t band, const Window& window, void* out) override {
    auto* const shades = static_cast<std::uint8_t*>(out);
    if (band == 3) return readOpacity(window, shades);
    const ColorBand& color = bands_[static_cast<std::size_t>(band)];
    // NaN would pass through the clamp, and its cast to a whole number is undefined. A NoData
    // number is shaded like others; the opacity band decides about it.
    std::ranges::transform(numbers(color.band, window), shades,
                           [&](double value) { return std::isnan(value) ? 0 : color.shade(value); });
  }

 private:
  // What the file calls missing may be a part of other colours: a cell is missing when all of its numbers are.
  void readOpacity(const Window& window, std::uint8_t* shades) const {
    std::fill_n(shades, window.cells(), 0);
    // With NoData 0, a cell of 0, 0 and 90 is opaque because of its third number.
    for (const ColorBand& color : bands_) {
      const std::vector<double> values = numbers(color.band, window);
      for (std::size_t i = 0; i < values.size(); ++i)
        if (!isMissing(values[i])) shades[i] = 255;
    }
  }

  ColorBands bands_;
};

// As the file says it; else the first three of several bands that are no opacity.
bool findColors(const raster::Extras& extras, std::int32_t count, ColorBands& colors) {
  std::vector<std::int32_t> others;
  for (std::int32_t band = 0; band < count; ++band) {
    const std::int32_t color = meaningOf(extras, band).color;
    // The index relies on red, green and blue being consecutive numbers. Of two bands with the
    // same colour the later one counts.
    if (color >= raster::kRed && color <= raster::kBlue)
      colors[static_cast<std::size_t>(color - raster::kRed)].band = band;
    if (color != raster::kOpacity) others.push_back(band);
  }
  // If just one or two colours are named, the fallback below replaces them as well.
  if (std::ranges::all_of(colors, [](const ColorBand& color) { return color.band >= 0; })) return true;
  if (others.size() < colors.size()) return false;
  for (std::size_t i = 0; i < colors.size(); ++i) colors[i].band = others[i];
  return true;
}

}  // namespace

ComPtr<IRaster> pictureInOwnColors(IRaster* raster) {
  const auto* const own = dynamic_cast<RasterObject*>(raster);
  const auto cells = own ? numbersWithoutHidden(raster) : nullptr;
  if (!cells) return nullptr;
  if (!own->extras().colors.empty())
    return pictureOf(std::make_shared<ColorsOfTable>(cells, own->extras().colors), raster);
  ColorBands colors;
  rstPixelType type = PixelU8;
  if (!findColors(own->extras(), cells->layout().bands, colors)) return nullptr;
  check(query<IRasterProps>(raster)->get_PixelType(&type));
  for (ColorBand& color : colors) {
    if (type == PixelU8) break;
    const raster::Distribution values = raster::distributionOf(*cells, color.band);
    // An empty or constant band keeps 0 to 255, since equal ends would make shade() divide by
    // zero.
    if (values.count > 0 && values.minimum < values.maximum)
      color.darkest = values.minimum, color.brightest = values.maximum;
  }
  return pictureOf(std::make_shared<ColorsOfPhoto>(cells, colors), raster);
}

}  // namespace qiro
