/*
 * Checks random placement inside polygons, boxes and along lines for evenness, minimum distance
 * and count. Shapes are turned into shape buffers, a setup call fixes the area or the distance,
 * and the create calls then write into an array of the caller and return how many points they
 * placed. The generators have fixed seeds, so the statistical limits are met or missed in the same
 * way on every run.
 */
#include "qiro/utilities/randompoints.h"

#include <gtest/gtest.h>

#include "platform/geometry/operations.h"
#include "platform/geometry/shapebuffer.h"

namespace qiro {
namespace {

// Rings are taken as given and not closed, so callers repeat the first point at the end. The flag
// for beginPart is false for the first ring and true for the later ones.
Shape polygonOf(std::initializer_list<std::vector<WKSPoint>> rings) {
  Shape shape(qiroGeometryPolygon);
  for (const auto& ring : rings) {
    shape.beginPart(shape.size() > 0);
    for (const WKSPoint& at : ring) shape.add(at);
  }
  return shape;
}

// The result points into the string. The record has to outlive every use of it, which is why the
// tests keep it in a variable instead of passing a temporary.
const unsigned char* bytesOf(const std::string& record) {
  return reinterpret_cast<const unsigned char*>(record.data());
}

// A square of 100 with a hole of 40 in the middle.
const Shape kFrame = polygonOf(
    {{{0, 0}, {0, 100}, {100, 100}, {100, 0}, {0, 0}}, {{30, 30}, {70, 30}, {70, 70}, {30, 70}, {30, 30}}});

// The statistic over equally likely cells; for even points it lies near cells - 1.
double chiSquare(const std::vector<int>& cells, double total) {
  const double expected = total / static_cast<double>(cells.size());
  double sum = 0;
  for (const int count : cells) sum += (count - expected) * (count - expected) / expected;
  return sum;
}

TEST(RandomPoints, SpreadEvenlyOverAPolygonWithAHole) {
  RandomGenerator random(7);
  RandomPoints places(&random);
  const std::string record = toShapeBuffer(kFrame);
  places.PolygonSetup(bytesOf(record), 0);
  std::vector<WKSPoint> points(84000);
  ASSERT_EQ(places.CreateRandomPolygonPoints(84000, points.data()), 84000);
  std::map<std::pair<int, int>, int> cells;
  for (const WKSPoint& at : points) {
    // Cells are 10 wide, so the hole from 30 to 70 covers cells 3 to 6 in both directions. That
    // leaves 100 - 16 = 84 cells with 1000 points expected in each.
    const std::pair cell(static_cast<int>(at.X / 10), static_cast<int>(at.Y / 10));
    ASSERT_FALSE(cell.first >= 3 && cell.first < 7 && cell.second >= 3 && cell.second < 7);
    ++cells[cell];
  }
  std::vector<int> counts;
  for (const auto& [cell, count] : cells) counts.push_back(count);
  // A cell without points never enters the map and would be missing from the statistic, so the
  // number of cells is checked first.
  ASSERT_EQ(counts.size(), 84U);
  EXPECT_LT(chiSquare(counts, 84000), 130);  // 99.9 % of even samples of 84 cells lie below
  // The first tenth is as even as all: the order does not follow the triangles.
  int left = 0;
  // The frame is symmetric about X = 50, so half of the 8400 points belong to the left. The
  // standard deviation is about 46, which makes 200 more than four of them.
  for (std::size_t i = 0; i < 8400; ++i) left += points[i].X < 50;
  EXPECT_NEAR(left, 4200, 200);
}

TEST(RandomPoints, KeepTheirDistanceAlsoFromEarlierOnes) {
  RandomGenerator random(1);
  RandomPoints places(&random);
  const std::string record = toShapeBuffer(kFrame);
  std::vector<WKSPoint> points(600);
  places.PolygonSetup(bytesOf(record), 8);
  int kept = places.CreateRandomPolygonPoints(300, points.data());
  // The second call goes on behind the points already kept, without a new setup. The distance must
  // therefore hold between the two batches as well as within each.
  kept += places.CreateRandomPolygonPoints(300, points.data() + kept);
  ASSERT_GT(kept, 20);
  for (int i = 0; i < kept; ++i) {
    for (int k = 0; k < i; ++k) ASSERT_GE(points[i].Distance(points[k]), 8);
  }
}

TEST(RandomPoints, EndWhereNoMoreFindRoom) {
  RandomGenerator random(1);
  RandomPoints places(&random);
  std::vector<WKSPoint> points(1000);
  // The diagonal of the box is about 14.1, so no second point can be 20 away from the first. The
  // call has to give up and return instead of searching on for the other 999.
  places.EnvelopeSetup({0, 0, 10, 10}, 20);
  EXPECT_EQ(places.CreateRandomEnvelopePoints(1000, points.data()), 1);
  places.EnvelopeSetup({0, 0, 10, 10}, 0);
  EXPECT_EQ(places.CreateRandomEnvelopePoints(1000, points.data()), 1000);
}

TEST(RandomPoints, RunAlongAllPartsOfALine) {
  Shape line(qiroGeometryPolyline);
  for (const double x : {0.0, 100.0}) {
    line.beginPart();
    line.add({x, 0});
    line.add({x, 0});  // a segment without length
    line.add({x, 50});
  }
  const std::string record = toShapeBuffer(line);
  RandomGenerator random(3);
  RandomPoints places(&random);
  std::vector<WKSPoint> points(10000);
  places.PolylineSetup(0);
  ASSERT_EQ(places.CreateRandomPolylinePoints(bytesOf(record), 10000, points.data()), 10000);
  std::vector<int> cells(20);
  double last = 0;
  for (const WKSPoint& at : points) {
    ASSERT_TRUE(at.X == 0 || at.X == 100);
    // Places both parts on one scale from 0 to 100, the second starting at 50. The points must
    // come in the order of the line, so this position never falls.
    const double position = at.Y + (at.X == 0 ? 0 : 50);
    ASSERT_GE(position, last);
    last = position;
    // Twenty cells of 5 each; a point at the very end would get index 100 / 5 = 20 and is put into
    // the last cell.
    ++cells[std::min<std::size_t>(static_cast<std::size_t>(position / 5), 19)];
  }
  EXPECT_LT(chiSquare(cells, 10000), 44);
  places.PolylineSetup(10);
  // A length of 100 with gaps of 10 has room for at most 100 / 10 + 1 = 11 points, and that many
  // must be reached.
  const int placed = places.CreateRandomPolylinePoints(bytesOf(record), 100, points.data());
  EXPECT_EQ(placed, 11);
}

TEST(RandomPoints, TakeTheirNumberFromADensity) {
  RandomGenerator random(3);
  RandomPoints places(&random);
  std::vector<WKSPoint> points(20);
  places.EnvelopeSetup({0, 0, 5, 5}, 0);
  struct Case {
    double density;
    std::int32_t most, asked, placed;
  };
  // The box has an area of 25. A density of 0.5 gives 12.5, rounded up to 13, while 0.4996 gives
  // 12.49 and thus 12. The number asked for is reported before the limit cuts it, so 13 is
  // answered even when only 5 are placed, and 1e30 is held at the largest 32-bit value.
  for (const Case& each : {Case{0.5, 20, 13, 13}, Case{0.4996, 20, 12, 12}, Case{0.5, 5, 13, 5},
                           Case{1e30, 3, std::numeric_limits<std::int32_t>::max(), 3}, Case{0, 20, 0, 0}}) {
    std::int32_t asked = -1;
    EXPECT_EQ(places.CreateRandomEnvelopePoints(each.density, each.most, points.data(), &asked), each.placed);
    EXPECT_EQ(asked, each.asked);
  }
  std::int32_t untouched = -1;
  // Only an envelope was set up, so the polygon call places nothing and leaves the number asked
  // for as it was.
  EXPECT_EQ(places.CreateRandomPolygonPoints(1.0, 20, points.data(), &untouched), 0);
  EXPECT_EQ(untouched, -1);
}

// Both halves of an 8 are filled, and nothing is written beyond the points that were asked for.
TEST(RandomPoints, FillARingThatCrossesItself) {
  // The halves meet at (5, 5) and run in opposite directions, so their signed areas of 25 cancel
  // to zero. An area taken from the whole ring would leave nothing to fill.
  const Shape eight = polygonOf({{{0, 0}, {10, 10}, {10, 0}, {0, 10}, {0, 0}}});
  const std::string record = toShapeBuffer(eight);
  RandomGenerator random(5);
  RandomPoints places(&random);
  places.PolygonSetup(bytesOf(record), 0);
  // One element more than is asked for, with a value outside the shape, shows whether the call
  // writes past its end.
  std::vector<WKSPoint> points(1001, WKSPoint{-1, -1});
  ASSERT_EQ(places.CreateRandomPolygonPoints(1000, points.data()), 1000);
  EXPECT_EQ(points[1000], (WKSPoint{-1, -1}));
  int left = 0;
  for (int i = 0; i < 1000; ++i) left += points[static_cast<std::size_t>(i)].X < 5;
  EXPECT_NEAR(left, 500, 80);
}

}  // namespace
}  // namespace qiro
