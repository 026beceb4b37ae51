// Moving Window: for each cell a number about the cells around it, in a square that it is the middle of.
// Missing cells do not count; where all are missing, the result is too.
#include <algorithm>
#include <cmath>
#include <limits>

#include "operators.h"
#include "platform/com/answer.h"

namespace rastertools {
namespace {

// These are the positions in the list of parameters(), so both have to keep the same order.
enum Parameter : std::int32_t { kInput, kOutput, kSize, kStatistic };

// The records below point to these defaults and do not copy them, so they have to outlive the
// records.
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

// What is known of some cells. Sums are of their distances from an offset, which is one of the numbers around: so they
// keep their digits.
template <class Number>
struct Summary {
  double sum = 0, squares = 0;
  // The infinities let the first cell win both comparisons, and let an empty summary be added to
  // another without changing it.
  Number least = std::numeric_limits<Number>::infinity(), most = -least;
  std::int32_t count = 0;

  // The least and the most are kept as the cells are, without the offset, so the statistics made
  // from them need not add it back.
  void add(Number cell, double offset) {
    if (std::isnan(cell)) return;
    const double distance = cell - offset;
    sum += distance, squares += distance * distance, ++count;
    least = std::min(least, cell), most = std::max(most, cell);
  }
  void add(const Summary& other) {
    sum += other.sum, squares += other.squares, count += other.count;
    least = std::min(least, other.least), most = std::max(most, other.most);
  }
  // The mean of the squares less the square of the mean; the offset does not matter, as it moves
  // all cells alike. For 10, 12 and 14 with offset 10 the distances are 0, 2 and 4: 20 / 3 - 2 * 2
  // = 2.67. Rounding can bring equal cells slightly below 0, where the root would be no number.
  double variance() const { return std::max(squares / count - sum / count * (sum / count), 0.0); }
};

// Some of these functions divide by the count, so `of` is not to be called for a summary without
// cells.
template <class Number>
struct Statistic {
  const wchar_t* keyword;
  double (*of)(const Summary<Number>& cells, double offset);
};
// The offset goes back in here: distances 0, 2 and 4 from 10 give a mean of 10 + 6 / 3 = 12 and a
// sum of 10 * 3 + 6 = 36. The keywords are those that the tool's constructor allows; a new one
// belongs in both places.
template <class Number>
constexpr Statistic<Number> kStatistics[] = {
    {L"MEAN", [](const auto& cells, double offset) { return offset + cells.sum / cells.count; }},
    {L"SUM", [](const auto& cells, double offset) { return offset * cells.count + cells.sum; }},
    {L"MINIMUM", [](const auto& cells, double) { return static_cast<double>(cells.least); }},
    {L"MAXIMUM", [](const auto& cells, double) { return static_cast<double>(cells.most); }},
    {L"RANGE", [](const auto& cells, double) { return static_cast<double>(cells.most) - cells.least; }},
    {L"STD", [](const auto& cells, double) { return std::sqrt(cells.variance()); }},
};

template <class Number>
const Statistic<Number>& statisticNamed(const BString& keyword) {
  for (const auto& one : kStatistics<Number>) {
    if (keyword.CompareNoCase(one.keyword) == 0) return one;
  }
  throw Failure{E_INVALIDARG, L"'" + std::wstring(keyword.view()) + L"' is no statistic."};
}

// The cell next to 0, which is 0 where all are missing. From a huge one, others would all be as far.
template <class Number>
double nearestToZero(const typename BasicInputCells<Number>::Block& around, std::int32_t rows) {
  // Missing cells are NaN, for which the comparison is false, so they are passed over. If nothing
  // else is there, the infinity remains and becomes 0.
  Number nearest = std::numeric_limits<Number>::infinity();
  for (const Number* cell = around.cells; cell != around.row(rows); ++cell)
    if (std::abs(*cell) < std::abs(nearest)) nearest = *cell;
  return std::isinf(nearest) ? 0 : nearest;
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
    // An odd size leaves the same number of cells on both sides of the middle: size / 2, which is
    // 1 for a window of 3.
    if (size < 1 || size > 255 || size % 2 == 0)
      throw Failure{E_INVALIDARG, L"The window needs an odd number of cells on a side, from 1 to 255."};
    return needsDouble(input.get()) ? windows<double>(input.get(), size, keyword)
                                    : windows<float>(input.get(), size, keyword);
  }

 private:
  // Each column of the window is summed up once, for all the windows that it belongs to.
  template <class Number>
  std::shared_ptr<raster::CellSource> windows(IGeoDataset* input, std::int32_t size, const BString& keyword) {
    // Looked up here and not in the lambda, so that a wrong keyword fails at once and not when the
    // first block is read. The reference stays good afterwards, as the table is static.
    const Statistic<Number>& statistic = statisticNamed<Number>(keyword);
    const auto cells =
        std::make_shared<BasicInputCells<Number>>(input, m_analysisEnvironment.get(), size / 2);
    return std::make_shared<BasicComputedCells<Number>>(
        layoutOf(m_analysisEnvironment.get(), kPixelType<Number>),
        [=, &statistic](const raster::Window& block, Number* result) {
          // The block comes with its margin: for 100 columns and a window of 5 it has 104. Its row
          // 0 lies size / 2 rows above the first row of the result, so the window of a row begins
          // at that same number here.
          const auto around = cells->read(block);
          const double offset = nearestToZero<Number>(around, block.rows + size - 1);
          std::vector<Summary<Number>> columns(static_cast<std::size_t>(block.columns + size - 1));
          for (std::int32_t row = 0; row < block.rows; ++row) {
            // The columns start afresh for each row, so rounding errors are not carried down the
            // block. A window of 5 then takes 5 additions to its columns and 5 of columns, not 25
            // of cells.
            std::ranges::fill(columns, Summary<Number>{});
            for (std::int32_t i = 0; i < size; ++i) {
              const Number* cell = around.row(row + i);
              for (Summary<Number>& column : columns) column.add(*cell++, offset);
            }
            // Stops size - 1 columns before the end, which gives one window for each column of the
            // result. A window without cells becomes NaN, which BasicComputedCells stores as
            // missing.
            for (auto first = columns.begin(); first != columns.end() - (size - 1); ++first) {
              Summary<Number> window;
              for (auto column = first; column != first + size; ++column) window.add(*column);
              *result++ = window.count ? static_cast<Number>(statistic.of(window, offset))
                                       : std::numeric_limits<Number>::quiet_NaN();
            }
          }
        });
  }
};

}  // namespace

ComPtr<IGPFunction> makeMovingWindow() { return make<MovingWindow>(); }

}  // namespace rastertools
