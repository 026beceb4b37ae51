// Moving Window: for each cell a number about the cells around it, in a square that it is the middle of.
// Missing cells do not count; where all are missing, the result is too.
#include <algorithm>
#include <cmath>
#include <limits>

#include "operators.h"
#include "platform/com/answer.h"

namespace rastertools {
namespace {

enum Parameter : std::int32_t { kInput, kOutput, kSize, kStatistic };

const Variant kThree(3), kMean(L"MEAN");

std::vector<ParamRecord> parameters() {
  return {
      inputRaster(),
      outputRaster(),
      {.name = L"window_size",
       .dataTypeName = L"GPLong",
       .displayName = L"Window Size",
       .parameterType = qiroGPParameterTypeOptional,
       .defaultVariant = &kThree},
      {.name = L"statistic",
       .dataTypeName = L"GPString",
       .displayName = L"Statistic",
       .parameterType = qiroGPParameterTypeOptional,
       .defaultVariant = &kMean},
  };
}

// What is known of some cells.
struct Summary {
  double sum = 0, squares = 0;
  float least = std::numeric_limits<float>::infinity(), most = -least;
  std::int32_t count = 0;

  void add(float cell) {
    if (std::isnan(cell)) return;
    const double value = cell;
    sum += value, squares += value * value, ++count;
    least = std::min(least, cell), most = std::max(most, cell);
  }
  void add(const Summary& other) {
    sum += other.sum, squares += other.squares, count += other.count;
    least = std::min(least, other.least), most = std::max(most, other.most);
  }
  double mean() const { return sum / count; }
  double variance() const { return std::max(squares / count - mean() * mean(), 0.0); }
};

struct Statistic {
  const wchar_t* keyword;
  double (*of)(const Summary& cells);
};
constexpr Statistic kStatistics[] = {
    {L"MEAN", [](const Summary& cells) { return cells.mean(); }},
    {L"SUM", [](const Summary& cells) { return cells.sum; }},
    {L"MINIMUM", [](const Summary& cells) { return static_cast<double>(cells.least); }},
    {L"MAXIMUM", [](const Summary& cells) { return static_cast<double>(cells.most); }},
    {L"RANGE", [](const Summary& cells) { return static_cast<double>(cells.most) - cells.least; }},
    {L"STD", [](const Summary& cells) { return std::sqrt(cells.variance()); }},
};

const Statistic& statisticNamed(const BString& keyword) {
  for (const Statistic& one : kStatistics) {
    if (keyword.CompareNoCase(one.keyword) == 0) return one;
  }
  throw Failure{E_INVALIDARG, L"'" + std::wstring(keyword.view()) + L"' is no statistic."};
}

class MovingWindow final : public Object<RasterTool> {
 public:
  MovingWindow() : Object(L"MovingWindow", parameters(), std::vector<ToolOutput>{{kOutput}}) {
    SetRasterDomain(&record(kInput), VARIANT_FALSE, VARIANT_FALSE);
    allow(kStatistic, {L"MEAN", L"SUM", L"MINIMUM", L"MAXIMUM", L"RANGE", L"STD"});
  }

 protected:
  std::shared_ptr<raster::CellSource> compute() override {
    ComPtr<IGeoDataset> input;
    BString keyword;
    std::int32_t size = 3;
    check(GetGeoDataset(kInput, input.out()));
    check(GetLongWithDefault(kSize, &size));
    check(GetBSTR(kStatistic, keyword.out()));
    const Statistic& statistic = statisticNamed(keyword);
    if (size < 1 || size > 255 || size % 2 == 0)
      throw Failure{E_INVALIDARG, L"The window needs an odd number of cells on a side, from 1 to 255."};

    const auto cells = std::make_shared<InputCells>(input.get(), m_analysisEnvironment.get(), size / 2);
    // Each column of the window is summed up once, for all the windows that it belongs to.
    return std::make_shared<ComputedCells>(
        layoutOf(m_analysisEnvironment.get()), [=, &statistic](const raster::Window& block, float* result) {
          const InputCells::Block around = cells->read(block);
          std::vector<Summary> columns(static_cast<std::size_t>(block.columns + size - 1));
          for (std::int32_t row = 0; row < block.rows; ++row) {
            std::ranges::fill(columns, Summary{});
            for (std::int32_t i = 0; i < size; ++i) {
              const float* cell = around.row(row + i);
              for (Summary& column : columns) column.add(*cell++);
            }
            for (auto first = columns.begin(); first != columns.end() - (size - 1); ++first) {
              Summary window;
              for (auto column = first; column != first + size; ++column) window.add(*column);
              *result++ = window.count ? static_cast<float>(statistic.of(window))
                                       : std::numeric_limits<float>::quiet_NaN();
            }
          }
        });
  }
};

}  // namespace

ComPtr<IGPFunction> makeMovingWindow() { return make<MovingWindow>(); }

}  // namespace rastertools
