/*
 * Checks running statistics and random draws against values worked out by hand and against bounds
 * wide enough for chance. The generators get fixed seeds, and two with the same seed must stay in
 * step as long as both make the same calls in the same order.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "platform/math/randomgenerator.h"
#include "platform/math/statistics.h"

namespace qiro {
namespace {

TEST(Statistics, DescribeARowOfNumbers) {
  Statistics all(true);
  // The squares of such numbers are near 1e18, where doubles lie 128 apart, so summing plain
  // squares would lose the deviation. Without the 1e9 the mean is 8.5 and the squared distances
  // add up to 121.5; divided by 5, the root is 4.9295.
  for (const double value : {1e9 + 4, 1e9 + 7, 1e9 + 13, 1e9 + 7, 1e9 + 16, 1e9 + 4}) all.AddValue(value);
  EXPECT_EQ(all.Count(), 6U);
  EXPECT_EQ(all.Minimum(), 1e9 + 4);
  EXPECT_EQ(all.Maximum(), 1e9 + 16);
  EXPECT_EQ(all.Median(), 1e9 + 7);
  // 4 and 7 both occur twice; the smaller one is expected.
  EXPECT_EQ(all.Mode(), 1e9 + 4);
  EXPECT_NEAR(all.StandardDeviation(), 4.9295, 1e-4);
  const Statistics none(true);
  for (const double value :
       {none.Minimum(), none.Median(), none.Mode(), none.Mean(), none.StandardDeviation()})
    EXPECT_TRUE(std::isnan(value));
}

TEST(RandomGenerator, RisingValuesKeepTheirRangeAndGap) {
  RandomGenerator random(1, 1);
  std::vector<double> values(1000);
  const double total = random.AscendingUniform(1000, values.data());
  EXPECT_TRUE(std::is_sorted(values.begin(), values.end()));
  EXPECT_GT(values.front(), 0);
  EXPECT_LE(values.back(), total);
  EXPECT_NEAR(values[499] / total, 0.5, 0.1);

  // The gap limits how many fit: from 0 to 100 in steps of 10 there are at most 11, however many
  // are wanted. A negative largest value leaves room for none.
  const struct {
    double largest, gap;
    std::int32_t wanted, found;
  } cases[] = {{100, 1, 50, 50},     {100, 10, 1000, 11}, {5, 10, 3, 1},
               {100, 0, 1000, 1000}, {-1, 1, 5, 0},       {1, 1, 0, 0}};
  for (const auto& c : cases) {
    ASSERT_EQ(random.AscendingUniform(c.largest, false, c.gap, c.wanted, values.data()), c.found);
    for (std::int32_t i = 0; i < c.found; ++i) {
      const double value = values[static_cast<std::size_t>(i)];
      EXPECT_TRUE(value >= 0 && value <= c.largest);
      EXPECT_TRUE(i == 0 || value - values[static_cast<std::size_t>(i - 1)] >= c.gap - 1e-9);
    }
  }
}

TEST(RandomGenerator, DrawsEverythingThatCanBeDrawnAndAgainWithTheSameSeed) {
  RandomGenerator random(7), same(7);
  // Seven slots let a throw of 1 to 6 be its own index; slot 0 must stay empty.
  std::vector<int> dice(7);
  // These are running totals, so index 0 has a share of one half, about 2000 of 4000 draws.
  const double thirds[] = {0.5, 0.75, 1.0};
  std::vector<int> places(3);
  const WKSPoint triangle[] = {{0, 0}, {4, 0}, {0, 4}};
  for (int i = 0; i < 4000; ++i) {
    ++dice[static_cast<std::size_t>(random.Integer(1, 6))];
    ++places[static_cast<std::size_t>(random.RandomIndex(thirds))];
    const WKSPoint point = random.RandomPoint(triangle);
    EXPECT_TRUE(point.X >= 0 && point.Y >= 0 && point.X + point.Y <= 4 + 1e-9);
    // Repeats each draw in the same order, or the two generators would differ below.
    same.Integer(1, 6), same.RandomIndex(thirds), same.RandomPoint(triangle);
  }
  EXPECT_EQ(random.Uniform(-1, 1), same.Uniform(-1, 1));
  EXPECT_EQ(dice[0], 0);
  for (std::size_t i = 1; i < dice.size(); ++i) EXPECT_NEAR(dice[i], 667, 130);
  EXPECT_NEAR(places[0], 2000, 200);

  std::vector<int> order(100);
  std::iota(order.begin(), order.end(), 0);
  random.RandomizeSet(order.data(), 100, sizeof(int));
  EXPECT_FALSE(std::is_sorted(order.begin(), order.end()));
  // Sorted again, the numbers must be back in their places, so the shuffle has neither lost nor
  // doubled the one checked.
  std::sort(order.begin(), order.end());
  EXPECT_EQ(order[57], 57);
}

}  // namespace
}  // namespace qiro
