/*
 * Counts how often each value occurs in a band and derives minimum, maximum, mean and deviation in
 * the same pass. eachValue reads blocks of rows and reports runs of equal cells; distributionOf
 * adds each run to its sums and to Counts. Counts keeps exact values in a CountTable until there
 * are more than 65536, and from then on rounds them to steps, so memory stays bounded however
 * large the raster is.
 */
#include "platform/raster/distribution.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>

namespace qiro::raster {
namespace {

constexpr std::size_t kMostValues = 1 << 16;
constexpr std::int32_t kCellsInBlock = 1 << 20;

// Counts by value in one flat table: a cell costs one look, mostly in the processor's own memory.
class CountTable {
 public:
  // The top 17 bits of the product choose a slot, and a taken slot sends the search on to the
  // next. The count must be above 0, as 0 marks a free slot, and NaN must not come here: it equals
  // nothing, so each one would take a new slot.
  void add(double value, std::int64_t count) {
    constexpr std::size_t kMask = kSlots - 1;
    const auto bits = std::bit_cast<std::uint64_t>(value + 0.0);  // 0 and -0 are one value
    std::size_t at = bits * 0x9E3779B97F4A7C15 >> (64 - kSlotBits);
    while (slots_[at].count && slots_[at].value != value) at = (at + 1) & kMask;
    if (!slots_[at].count) slots_[at].value = value, ++used_;
    slots_[at].count += count;
  }
  std::size_t size() const { return used_; }
  std::vector<ValueCount> sorted() const {
    std::vector<ValueCount> all;
    std::ranges::copy_if(slots_, std::back_inserter(all),
                         [](const ValueCount& one) { return one.count > 0; });
    std::ranges::sort(all, {}, &ValueCount::value);
    return all;
  }

 private:
  static constexpr int kSlotBits = 17;
  static constexpr std::size_t kSlots = std::size_t{1} << kSlotBits;
  // Counts widens only after value 65537 is in, and even then a free slot must be left or the
  // search in add would not end.
  static_assert(kSlots > kMostValues + 1);

  std::vector<ValueCount> slots_ = std::vector<ValueCount>(kSlots);  // free where the count is 0
  std::size_t used_ = 0;
};

// When there are too many values, all of them are rounded up to whole steps, and the steps grow.
class Counts {
 public:
  void add(double value, std::int64_t count) {
    table_.add(rounded(value), count);
    if (table_.size() > kMostValues) widen();
  }
  bool isExact() const { return step_ == 0; }
  std::vector<ValueCount> sorted() const { return table_.sorted(); }

 private:
  double rounded(double value) const {
    if (step_ == 0) return value;
    const double steps = value / step_;
    return std::abs(steps) < 0x1p53 ? std::ceil(steps) * step_ : value;  // so large a number is a whole one
  }
  void widen() {
    const std::vector<ValueCount> all = sorted();
    if (step_ == 0) step_ = usualGap(all);
    // The step doubles before its first use. For the whole numbers 0 to 65536 the gap is 1; step 2
    // leaves 32769 values, one too many, so step 4 follows and leaves 16385. Going down to half
    // makes room before the next widening.
    while (table_.size() > kMostValues / 2) {
      step_ *= 2;
      table_ = {};
      for (const ValueCount& one : all) table_.add(rounded(one.value), one.count);
    }
  }
  // The median, so that a few values far away change nothing. A power of two: rounding twice is rounding
  // once.
  static double usualGap(const std::vector<ValueCount>& all) {
    std::vector<double> gaps;
    for (std::size_t i = 1; i < all.size(); ++i) gaps.push_back(all[i].value - all[i - 1].value);
    const auto middle = gaps.begin() + static_cast<std::ptrdiff_t>(gaps.size() / 2);
    std::nth_element(gaps.begin(), middle, gaps.end());
    // Rounds down to a power of two: a gap of 0.3 gives 0.25. The values are sorted and distinct,
    // so the gap is above 0 and has a logarithm.
    return std::exp2(std::floor(std::log2(*middle)));
  }

  CountTable table_;
  double step_ = 0;
};

}  // namespace

void eachValue(CellSource& source, std::int32_t band,
               const std::function<void(double value, std::int64_t count)>& take) {
  const Layout& layout = source.layout();
  const std::int32_t columns = layout.grid.columns, rows = layout.grid.rows;
  // About a million cells at a time: 3000 columns give 349 rows. The grid needs at least one
  // column and one row.
  const std::int32_t height = std::clamp(kCellsInBlock / columns, 1, rows);
  std::vector<double> cells(static_cast<std::size_t>(height) * static_cast<std::size_t>(columns));
  for (std::int32_t row = 0; row < rows; row += height) {
    const Window window{0, row, columns, std::min(height, rows - row)};
    readNumbers(source, band, window, cells.data());
    for (std::size_t at = 0; at < window.cells();) {
      // A run may pass the end of a row but not of the block, so a value can be reported many
      // times and takers must add up. NaN makes runs of one, which are left out. Without a NoData
      // value the comparison drops nothing.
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
  double first = 0, sum = 0, squares = 0;  // of the distances from the first value
  eachValue(source, band, [&](double value, std::int64_t count) {
    // One infinity would spoil the sums and the gaps between values.
    if (std::isinf(value)) return;
    if (result.count == 0) result.minimum = result.maximum = first = value;
    counts.add(value, count);
    result.minimum = std::min(result.minimum, value);
    result.maximum = std::max(result.maximum, value);
    result.count += count;
    const double distance = value - first, together = distance * static_cast<double>(count);
    sum += together;
    squares += together * distance;
  });
  // Rounded values can lie above the maximum, which was taken from the cells as they are.
  result.values = counts.sorted();
  result.isExact = counts.isExact();
  if (result.count) {
    const double cells = static_cast<double>(result.count), mean = sum / cells;
    result.mean = first + mean;
    // The mean of the squares less the square of the mean. For 10, 12 and 14 the distances are 0,
    // 2 and 4, so 20 / 3 - 2 * 2 gives 2.67 and a deviation of 1.63. Rounding can push the
    // difference just below 0, where the root would be NaN.
    result.deviation = std::sqrt(std::max(squares / cells - mean * mean, 0.0));
  }
  return result;
}

}  // namespace qiro::raster
