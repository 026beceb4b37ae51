#include "platform/raster/distribution.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

namespace qiro::raster {
namespace {

constexpr std::size_t kMostValues = 1 << 16;
constexpr std::int32_t kCellsInBlock = 1 << 20;

// Counts of values. When there are too many, all of them are rounded up to whole steps, and the steps grow.
class Counts {
 public:
  void add(double value, std::int64_t count) {
    counts_[rounded(value)] += count;
    if (counts_.size() > kMostValues) widen();
  }
  bool isExact() const { return step_ == 0; }
  std::vector<ValueCount> sorted() const {
    std::vector<ValueCount> all;
    all.reserve(counts_.size());
    for (const auto& [value, count] : counts_) all.push_back({value, count});
    std::ranges::sort(all, {}, &ValueCount::value);
    return all;
  }

 private:
  double rounded(double value) const {
    const double steps = step_ > 0 ? value / step_ : 0x1p53;  // so large a number is a whole one
    return std::abs(steps) < 0x1p53 ? std::ceil(steps) * step_ : value;
  }
  void widen() {
    const std::vector<ValueCount> all = sorted();
    if (step_ == 0) step_ = usualGap(all);
    while (counts_.size() > kMostValues / 2) {
      step_ *= 2;
      counts_.clear();
      for (const ValueCount& one : all) counts_[rounded(one.value)] += one.count;
    }
  }
  // The median, so that a few values far away change nothing. A power of two: rounding twice is rounding
  // once.
  static double usualGap(const std::vector<ValueCount>& all) {
    std::vector<double> gaps;
    for (std::size_t i = 1; i < all.size(); ++i) gaps.push_back(all[i].value - all[i - 1].value);
    const auto middle = gaps.begin() + static_cast<std::ptrdiff_t>(gaps.size() / 2);
    std::nth_element(gaps.begin(), middle, gaps.end());
    return std::exp2(std::floor(std::log2(*middle)));
  }

  std::unordered_map<double, std::int64_t> counts_;
  double step_ = 0;
};

}  // namespace

void eachValue(CellSource& source, std::int32_t band,
               const std::function<void(double value, std::int64_t count)>& take) {
  const Layout& layout = source.layout();
  const std::int32_t columns = layout.grid.columns, rows = layout.grid.rows;
  const std::int32_t height = std::clamp(kCellsInBlock / columns, 1, rows);
  std::vector<double> cells(static_cast<std::size_t>(height) * static_cast<std::size_t>(columns));
  for (std::int32_t row = 0; row < rows; row += height) {
    const Window window{0, row, columns, std::min(height, rows - row)};
    readNumbers(source, band, window, cells.data());
    for (std::size_t at = 0; at < window.cells();) {
      std::size_t end = at + 1;
      while (end < window.cells() && cells[end] == cells[at]) ++end;
      if (!std::isnan(cells[at]) && cells[at] != layout.noData)
        take(cells[at], static_cast<std::int64_t>(end - at));
      at = end;
    }
  }
}

Distribution distributionOf(CellSource& source, std::int32_t band) {
  Distribution result;
  Counts counts;
  double squares = 0;  // of the distances from the mean
  eachValue(source, band, [&](double value, std::int64_t count) {
    if (std::isinf(value)) return;
    counts.add(value, count);
    result.minimum = result.count ? std::min(result.minimum, value) : value;
    result.maximum = result.count ? std::max(result.maximum, value) : value;
    const double distance = value - result.mean;
    result.count += count;
    const double part = static_cast<double>(count) / static_cast<double>(result.count);
    result.mean += distance * part;
    squares += static_cast<double>(count) * distance * (value - result.mean);
  });
  result.values = counts.sorted();
  result.isExact = counts.isExact();
  if (result.count) result.deviation = std::sqrt(squares / static_cast<double>(result.count));
  return result;
}

}  // namespace qiro::raster
