// Values over the colours of a ramp, from low to high.
#include <algorithm>

#include "platform/carto/classbreaks.h"
#include "platform/carto/rasterrenderer.h"

namespace qiro {
namespace {

// Without the values where the raster has kept its statistics; only else its cells are read.
raster::Distribution statisticsOf(IRaster* raster) {
  ComPtr<IRasterBand> band;
  ComPtr<IRasterStatistics> kept;
  // Only the band at index 0 is asked. A raster that is no collection of bands leaves `band` null,
  // and so ends at distributionOf.
  if (const auto bands = query<IRasterBandCollection>(raster)) check(bands->Item(0, band.out()));
  if (band) check(band->get_Statistics(kept.out()));
  if (!kept) return distributionOf(raster);
  // Only these four numbers are filled in. That does for equal breaks; quantiles need the values,
  // so those cases of the stretch call distributionOf themselves.
  raster::Distribution known;
  kept->get_Minimum(&known.minimum), kept->get_Maximum(&known.maximum);
  kept->get_Mean(&known.mean), kept->get_StandardDeviation(&known.deviation);
  return known;
}

class StretchedRenderer final
    : public Object<IRasterStretchedRenderer, IRasterStretch, IRasterColorCount,
                    RasterRenderer<StretchedRenderer, CLSID_RasterStretchedRenderer>> {
 public:
  static constexpr const wchar_t* kXmlName = L"RasterStretchedRenderer";
  void list(Members& members) {
    listRaster(members);
    members.emplace_back(L"StretchType", type_);
    members.emplace_back(L"Invert", invert_);
    members.emplace_back(L"NumberOfColors", colors_);
    members.emplace_back(L"ColorRampName", rampName_);
    members.emplace_back(L"ColorRamp", ramp_);
    members.emplace_back(L"Breaks", breaks_);
  }

  // Works out the breaks and keeps them, for cellColors to use and for list to name.
  void update() { breaks_ = stretched(); }
  CellColors cellColors() {
    // Without breaks, as before the first update, each cell gets 0.
    if (breaks_.empty()) return [](double) { return 0U; };
    const auto ramp = copyOrSame(ramp_);  // which gets a size
    // A colour lies between two breaks, so there is one colour fewer than breaks: 257 breaks ask
    // the ramp for 256.
    auto colors = colorsOf(fillsOf(ramp.get(), static_cast<std::int32_t>(breaks_.size()) - 1));
    // Turns round the finished colours only, not the breaks or the ramp that is kept: of three
    // colours the lowest values then get the third.
    if (invert_) std::ranges::reverse(colors);
    return colorsByBreaks(breaks_, std::move(colors), true);
  }

  // Null is refused because cellColors cannot do without a ramp.
  HRESULT put_ColorRamp(IColorRamp* ramp) override { return ramp ? putCopy(ramp_, ramp) : E_POINTER; }
  HRESULT put_ColorRampName(const wchar_t* name) override { return put(rampName_, name); }
  HRESULT put_StretchType(qiroRasterStretchTypesEnum type) override { return put(type_, type); }
  HRESULT put_Invert(VARIANT_BOOL invert) override { return put(invert_, invert); }
  HRESULT get_NumberOfColors(std::int32_t* count) override { return answerValue(colors_, count); }
  HRESULT put_NumberOfColors(std::int32_t count) override {
    if (count < 1) return reportError(E_INVALIDARG, L"A renderer needs at least one colour.");
    return put(colors_, count);
  }

 private:
  // The values between which each colour stands.
  std::vector<double> stretched() const {
    switch (type_) {
      case qiroRasterStretchNone: {
        // Here a cell value is itself the number of its colour. For 256 colours the equal breaks
        // 0, 1 … 256 move down to -1, 0 … 255, which makes each whole number from 0 to 255 the
        // upper end of one interval.
        auto numbers = equalBreaks(0, colors_, colors_);
        std::ranges::for_each(numbers, [](double& number) { --number; });
        return numbers;
      }
      case qiroRasterStretchStandardDeviations: {
        // Two deviations to either side of the mean, but not past the values that occur. With
        // minimum 0, maximum 255, mean 100 and deviation 60 the bounds -20 and 220 become 0 and
        // 220.
        const auto values = statisticsOf(raster());
        return equalBreaks(std::max(values.minimum, values.mean - 2 * values.deviation),
                           std::min(values.maximum, values.mean + 2 * values.deviation), colors_);
      }
      case qiroRasterStretchHistogramEqualize:
        return quantileBreaks(distributionOf(raster()), colors_);
      case qiroRasterStretchMinimumMaximum: {
        const auto values = statisticsOf(raster());
        return equalBreaks(values.minimum, values.maximum, colors_);
      }
      case qiroRasterStretchPercentClip: {
        // Of the breaks between a hundred equal shares, those at 1 and 99 cut off the lowest and
        // the highest hundredth, so that a few extreme values do not use up the colours.
        const auto hundredths = quantileBreaks(distributionOf(raster()), 100);
        return equalBreaks(hundredths[1], hundredths[99], colors_);
      }
    }
    // type_ is a plain number, so one without a case above can get here; it shows when the breaks
    // are computed.
    throw Failure{E_INVALIDARG, L"There is no stretch of the type " + std::to_wstring(type_) + L"."};
  }

  std::int32_t type_ = qiroRasterStretchMinimumMaximum;
  VARIANT_BOOL invert_ = VARIANT_FALSE;
  std::int32_t colors_ = 256;
  // Kept beside the ramp: the colours come from ramp_ alone, whatever the name says.
  String rampName_;
  ComPtr<IColorRamp> ramp_ = gradient({0x000000, 0xFFFFFF});
  std::vector<double> breaks_;
};

const MemberClass<StretchedRenderer> stretchedRenderer;

}  // namespace
}  // namespace qiro
