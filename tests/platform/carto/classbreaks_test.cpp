// Breaks of classes against plain computations over all values.
#include "platform/carto/classbreaks.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>

#include "platform/carto/renderer.h"
#include "platform/com/answer.h"
#include "platform/math/randomgenerator.h"

namespace qiro::test {
namespace {

using Breaks = std::vector<double>;

// One row of cells.
class Row final : public raster::CellSource {
 public:
  // Without a column count all cells form one row; otherwise 600,000 cells in 1000 columns make
  // 600 rows. There must be at least one cell, because the column count divides. The count is
  // taken from cells_, since the parameter has been moved from.
  explicit Row(std::vector<double> cells, std::int32_t columns = 0) : cells_(std::move(cells)) {
    const auto count = static_cast<std::int32_t>(cells_.size());
    layout_.grid.columns = columns ? columns : count;
    layout_.grid.rows = count / layout_.grid.columns;
    layout_.type = PixelF64;
    layout_.noData = -1;
  }
  const raster::Layout& layout() const override { return layout_; }
  void read(std::int32_t, const raster::Window& window, void* out) override {
    // Copying starts at the first column of the window's row and goes straight on, so this serves
    // windows that span whole rows.
    std::copy_n(cells_.begin() + window.row * layout_.grid.columns, window.cells(),
                static_cast<double*>(out));
  }

 private:
  std::vector<double> cells_;
  raster::Layout layout_;
};
raster::Distribution distribution(const std::vector<double>& cells, std::int32_t columns = 0) {
  Row row(cells, columns);
  return raster::distributionOf(row, 0);
}

// Without the -1 cells and the NaN, 2 2 5 5 5 9 remain: six cells with the sum 28 and the sum of
// squares 164. Each different value is held once, in ascending order.
TEST(Distribution, CountsValuesAndLeavesMissingOnesOut) {
  const auto all = distribution({5, 5, -1, 2, std::nan(""), 9, 5, 2, -1});
  ASSERT_EQ(all.values.size(), 3u);
  EXPECT_EQ(all.values[1].value, 5);
  EXPECT_EQ(all.values[1].count, 3);
  EXPECT_EQ(all.count, 6);
  EXPECT_EQ(all.minimum, 2);
  EXPECT_EQ(all.maximum, 9);
  EXPECT_NEAR(all.mean, 28 / 6.0, 1e-12);
  EXPECT_NEAR(all.deviation, std::sqrt(164 / 6.0 - 28 * 28 / 36.0), 1e-12);
  EXPECT_TRUE(all.isExact);
  EXPECT_EQ(distribution({-1, -1}).count, 0);
}

// With more different values than are kept, the classes are still nearly right, whatever lies far away.
TEST(Distribution, StaysSmallAndNearlyRight) {
  RandomGenerator random(7);
  std::vector<double> cells(600'000);
  for (double& cell : cells) cell = std::exp(random.Uniform(0, 7));
  // These two stretch the range so far that steps of equal width would put all other cells
  // together.
  cells[5] = -1e300, cells[6] = 1e300;
  const auto all = distribution(cells, 1000);
  EXPECT_FALSE(all.isExact);
  EXPECT_LE(all.values.size(), 65'536u);
  const Breaks breaks = classBreaks(CLSID_Quantile, all, 8);
  ASSERT_EQ(breaks.size(), 9u);
  EXPECT_EQ(breaks.front(), -1e300);
  EXPECT_EQ(breaks.back(), 1e300);
  for (std::size_t i = 1; i < 8; ++i) {
    const auto below = std::ranges::count_if(cells, [&](double cell) { return cell <= breaks[i]; });
    // Each of the 8 classes should hold 75,000 of the 600,000 cells, so i times 75,000 lie at or
    // below break i. The tolerance of 1200 is 0.2 percent of all cells.
    EXPECT_NEAR(static_cast<double>(below), static_cast<double>(i) * 75'000, 1200) << i;
  }
}

// The sum of the squares of the distances from the classes' means.
double spread(const std::vector<double>& sorted, const Breaks& breaks) {
  double sum = 0;
  std::size_t first = 0;
  // Needs sorted values. Class i reaches up to and including breaks[i]; breaks[0] is not read. For
  // 1 2 4 and the breaks 0 2 9 the means are 1.5 and 4, and the sum is 0.5.
  for (std::size_t i = 1; i < breaks.size(); ++i) {
    std::size_t end = first;
    double mean = 0;
    while (end < sorted.size() && sorted[end] <= breaks[i]) mean += sorted[end++];
    // An empty class gives 0 / 0 here, but the next loop then has no step, so the NaN never
    // reaches the sum.
    mean /= static_cast<double>(end - first);
    for (; first < end; ++first) sum += (sorted[first] - mean) * (sorted[first] - mean);
  }
  return sum;
}
// The least spread of all ways to cut.
double leastSpread(const std::vector<double>& sorted, std::size_t from, int classes) {
  if (classes == 1)
    return spread({sorted.begin() + static_cast<std::ptrdiff_t>(from), sorted.end()}, {0, 1e9});
  // Tries each end of the first class and recurses for the rest. With fewer values than classes no
  // cut is possible, and 1e300 comes back, which loses against any real spread.
  double least = 1e300;
  for (std::size_t end = from + 1; end < sorted.size(); ++end) {
    const std::vector<double> first(sorted.begin() + static_cast<std::ptrdiff_t>(from),
                                    sorted.begin() + static_cast<std::ptrdiff_t>(end));
    least = std::min(least, spread(first, {0, 1e9}) + leastSpread(sorted, end, classes - 1));
  }
  return least;
}

TEST(NaturalBreaks, AreTheBestOfAll) {
  RandomGenerator random(3);
  for (int round = 0; round < 60; ++round) {
    std::vector<double> cells(static_cast<std::size_t>(random.Integer(5, 16)));
    // The squares of values near 1e6 are about 1e12, where doubles lie about 1e-4 apart, so a
    // method that subtracts sums of squares would miss the tolerance of 1e-6.
    for (double& cell : cells) cell = 1e6 + random.Integer(0, 30);
    const int classes = random.Integer(1, 4);
    const Breaks breaks = classBreaks(CLSID_NaturalBreaks, distribution(cells), classes);
    // Sorted only now, so that the distribution gets the cells in random order; both functions
    // above need them ascending.
    std::ranges::sort(cells);
    ASSERT_NEAR(spread(cells, breaks), leastSpread(cells, 0, classes), 1e-6) << "round " << round;
  }
}

TEST(ClassBreaks, FollowTheirMethods) {
  // 1 to 16, and ten times 40.
  std::vector<double> cells(10, 40);
  for (int i = 1; i <= 16; ++i) cells.push_back(i);
  const auto all = distribution(cells);
  // The range of 39 in three parts gives steps of 13.
  EXPECT_EQ(classBreaks(CLSID_EqualInterval, all, 3), (Breaks{1, 14, 27, 40}));
  EXPECT_EQ(classBreaks(CLSID_Quantile, all, 2), (Breaks{1, 13, 40}));
  // 26 cells in 13 classes make two per class. The ten cells of 40 would fill five of them, so
  // nine classes remain.
  EXPECT_EQ(classBreaks(CLSID_Quantile, all, 13), (Breaks{1, 2, 4, 6, 8, 10, 12, 14, 16, 40}))
      << "a value that fills several classes is one";
  const double mean = 536 / 26.0, deviation = all.deviation;
  const Breaks even = classBreaks(CLSID_StandardDeviation, all, 4);
  ASSERT_EQ(even.size(), 5u);
  EXPECT_NEAR(even[1], mean - deviation, 1e-9);
  EXPECT_NEAR(even[2], mean, 1e-9);
  // An odd number of classes has one around the mean, reaching half a deviation to each side; an
  // even number has a break at the mean itself.
  EXPECT_NEAR(classBreaks(CLSID_StandardDeviation, all, 3)[1], mean - deviation / 2, 1e-9);
  // The mean is about 20.6 and the deviation about 15.7, so two deviations away lie -10.9 and
  // 52.1, both outside 1 to 40.
  EXPECT_EQ(classBreaks(CLSID_StandardDeviation, all, 40).size(), 5u) << "no classes beyond the values";

  const Breaks widening =
      classBreaks(CLSID_GeometricalInterval, distribution({1, 2, 2, 3, 3, 4, 5, 9, 60, 500}), 4);
  ASSERT_EQ(widening.size(), 5u);
  // Each class is wider than the one before by the same factor.
  const double factor = (widening[2] - widening[1]) / (widening[1] - widening[0]);
  EXPECT_GT(factor, 2);
  EXPECT_NEAR((widening[4] - widening[3]) / (widening[3] - widening[2]), factor, 1e-9);
}

TEST(ClassBreaks, HandleFewValuesAndRefuseNonsense) {
  const auto one = distribution({7, 7, 7}), two = distribution({1, 1, 2});
  for (const CLSID& method : {CLSID_Quantile, CLSID_NaturalBreaks, CLSID_NaturalBreaksOld,
                              CLSID_GeometricalInterval, CLSID_StandardDeviation, CLSID_EqualInterval}) {
    EXPECT_EQ(classBreaks(method, one, 5), (Breaks{7, 7}));
    EXPECT_EQ(classBreaks(method, two, 1), (Breaks{1, 2}));
    EXPECT_THROW(classBreaks(method, one, 0), Failure);
    EXPECT_THROW(classBreaks(method, distribution({-1}), 3), Failure);
  }
  // Classes include their upper break, so the first one, from 1 to 1, holds the two cells of 1,
  // and the last one holds the 2.
  EXPECT_EQ(classBreaks(CLSID_NaturalBreaks, two, 5), (Breaks{1, 1, 2})) << "a class of the minimum alone";
  EXPECT_THROW(classBreaks(CLSID_NULL, two, 2), Failure);
}

}  // namespace
}  // namespace qiro::test
