// Slope: how steep a surface is at each cell, from its eight neighbours. Cells at the edge, and beside
// missing ones, are missing. Heights count in the unit of the coordinate system, and where that has degrees,
// in metres.
#include <cmath>
#include <numbers>

#include "platform/com/answer.h"
#include "platform/geometry/geometry.h"
#include "platform/text/told.h"
#include "qiro/copying/mapwarnings.h"
#include "surfacecells.h"

namespace rastertools {
namespace {

enum Parameter : std::int32_t { kInput, kOutput, kMeasure, kZFactor };

const Variant kDegree(L"DEGREE"), kOne(1.0);

std::vector<ParamRecord> parameters() {
  return {
      inputRaster(),
      outputRaster(),
      {.name = L"output_measurement",
       .dataTypeName = L"GPString",
       .displayName = L"Output Measurement",
       .parameterType = qiroGPParameterTypeOptional,
       .defaultVariant = &kDegree},
      {.name = L"z_factor",
       .dataTypeName = L"GPDouble",
       .displayName = L"Z Factor",
       .parameterType = qiroGPParameterTypeOptional,
       .defaultVariant = &kOne},
  };
}

// The sides of the cells in a row, in the unit of the heights.
class CellSides {
 public:
  CellSides(const raster::Layout& layout, double zFactor) : grid_(layout.grid) {
    const CoordinateSystem* const system = layout.system.get();
    // A factor as small as this makes degrees of the heights.
    constexpr double kToDegrees = 1e-4;
    if (!system || system->kind() != CoordinateSystem::Kind::geographic || zFactor < kToDegrees) return;
    const double flat = system->semiMinorAxis() / system->semiMajorAxis();
    unit_ = system->unit(), radius_ = system->semiMajorAxis(), eccentricity_ = 1 - flat * flat;
  }
  struct Sides {
    double x, y;
  };
  Sides of(std::int32_t row) const {
    if (radius_ == 0) return {grid_.cellX, grid_.cellY};
    const double latitude = (grid_.yMax - (row + 0.5) * grid_.cellY) * unit_, sine = std::sin(latitude);
    const double bend = 1 - eccentricity_ * sine * sine, across = radius_ / std::sqrt(bend);
    return {grid_.cellX * unit_ * across * std::cos(latitude),
            grid_.cellY * unit_ * across * (1 - eccentricity_) / bend};
  }

 private:
  raster::CellGrid grid_;
  double unit_ = 0, radius_ = 0, eccentricity_ = 0;
};

class Slope final : public Object<RasterTool> {
 public:
  Slope() : Object(L"Slope", parameters(), std::vector<ToolOutput>{{kOutput}}) {
    SetRasterDomain(&record(kInput), VARIANT_FALSE, VARIANT_FALSE);
    allow(kMeasure, {L"DEGREE", L"PERCENT_RISE"});
  }

 protected:
  std::shared_ptr<raster::CellSource> compute() override {
    ComPtr<IGeoDataset> surface;
    BString measure;
    double zFactor = 1;
    check(GetGeoDataset(kInput, surface.out()));
    check(GetBSTR(kMeasure, measure.out()));
    check(GetDoubleWithDefault(kZFactor, &zFactor));

    const raster::Layout layout = layoutOf(m_analysisEnvironment.get());
    warnOfMap(layout);
    const bool inPercent = measure.CompareNoCase(L"PERCENT_RISE") == 0;
    return needsDouble(surface.get()) ? slopes<double>(surface.get(), layout, zFactor, inPercent)
                                      : slopes<float>(surface.get(), layout, zFactor, inPercent);
  }

 private:
  template <class Number>
  std::shared_ptr<raster::CellSource> slopes(IGeoDataset* surface, const raster::Layout& layout,
                                             double zFactor, bool inPercent) {
    const auto input = std::make_shared<SurfaceCells<Number>>(surface, m_analysisEnvironment.get(), 1);
    const CellSides sides(layout, zFactor);
    return std::make_shared<ComputedCells>(layout, [=](const raster::Window& block, float* slope) {
      const auto cells = input->read(block);
      for (std::int32_t row = 0; row < block.rows; ++row, slope += block.columns) {
        const auto [width, height] = sides.of(block.row + row);
        const auto x = static_cast<float>(zFactor / (8 * width)),
                   y = static_cast<float>(zFactor / (8 * height));
        const Number *const above = cells.row(row), *const here = cells.row(row + 1),
                            *const below = cells.row(row + 2);
        // How much higher it is one cell further, from the heights of three rows.
        const auto rise = [=](const Number* north, const Number* middle, const Number* south) {
          const auto east =
              static_cast<float>(north[2] + 2 * middle[2] + south[2] - north[0] - 2 * middle[0] - south[0]);
          const auto down =
              static_cast<float>(south[0] + 2 * south[1] + south[2] - north[0] - 2 * north[1] - north[2]);
          return std::sqrt(east * x * (east * x) + down * y * (down * y));
        };
        for (std::int32_t i = 0; i < block.columns; ++i) {
          const float steep = rise(above + i, here + i, below + i);
          slope[i] = std::isnan(here[i + 1]) ? static_cast<float>(here[i + 1]) : steep;
        }
        for (std::int32_t i = 0; i < block.columns && input->liesBetween(); ++i) {
          if (!std::isnan(slope[i]) || std::isnan(here[i + 1])) continue;
          if (const auto near = input->around(row, i))
            slope[i] = rise(near->data(), near->data() + 3, near->data() + 6);
        }
        for (std::int32_t i = 0; i < block.columns; ++i)
          slope[i] =
              inPercent ? 100 * slope[i] : std::atan(slope[i]) * static_cast<float>(180 / std::numbers::pi);
      }
    });
  }

  // In degrees the sides of cells are measured on the ground.
  void warnOfMap(const raster::Layout& layout) const {
    const auto reference =
        told(m_analysisEnvironment.get(), &IAnalysisEnvironmentReader::get_OutSpatialReference);
    if (query<IGeographicCoordinateSystem>(reference)) return;
    WarnOfMeasures(L"The sides of cells, from which slopes follow,", 1, reference.get(),
                   makeEnvelope(layout.grid.extent(), reference.get()).get(), nullptr);
  }
};

}  // namespace

ComPtr<IGPFunction> makeSlope() { return make<Slope>(); }

}  // namespace rastertools
