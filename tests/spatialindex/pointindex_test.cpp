/*
 * Checks a PointIndex against brute force and against small layouts worked out by hand. Points go
 * in through AddFeature, most tests then call AddInputExtent, and the searches follow. Most of
 * them go through closest(), which gathers the out parameters of SearchClosest in one Nearest; the
 * last test also calls SnapClosest, Search and SearchEnvelope directly.
 */
#include "qiro/spatialindex/pointindex.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <tuple>

#include "platform/geometry/geometry.h"
#include "platform/geometry/operations.h"
#include "tests/spatialindex/randomshapes.h"

namespace qiro {
namespace {

// Kinds of shape to search from; the index itself is filled with points only.
constexpr qiroGeometryType kKinds[] = {qiroGeometryPoint, qiroGeometryMultipoint, qiroGeometryPolyline,
                                       qiroGeometryPolygon};

// The location is the place on the input nearest to the point found. It stays null at distance 0,
// where the point touches or lies in the input.
struct Nearest {
  bool found = false;
  std::int32_t id = 0;
  double x = 0, y = 0, z = 0, distance = 0, zDistance = 0;
  ComPtr<IPoint> location;
};

// Negative values switch a limit off: no radius, no tolerance in z. As the tests' ids start at 0,
// excluding -1 leaves out no feature.
Nearest closest(PointIndex& index, const Shape& from, std::int32_t excluded = -1, double radius = -1,
                double zTolerance = -1) {
  Nearest result;
  result.found = index.SearchClosest(makeGeometry(from).get(), 0, excluded, radius, zTolerance, true,
                                     result.location.out(), &result.id, &result.x, &result.y, &result.z,
                                     &result.distance, &result.zDistance);
  return result;
}

ComPtr<IPoint> placeAt(double x, double y, double z = kNoValue) {
  const auto point = makePoint(x, y);
  point->put_Z(z);
  return point;
}

// Works on a copy, so the caller's shape keeps its heights. Awareness is set before the fill,
// which reaches only the elements z already has.
Shape withZ(Shape shape, double z) {
  shape.setAware(true, false, false);
  std::fill(shape.z.begin(), shape.z.end(), z);
  return shape;
}

TEST(PointIndex, FindsWhatBruteForceFinds) {
  RandomShapes shapes({0, 0, 1000, 600}, 20, 1);
  // More points than told, most of them sorted in between searches; some lie outside of the extent.
  PointIndex index(10, makeEnvelope({0, 0, 700, 600}).get());
  // A point at infinity is accepted but must never be found: it is missing from points, so a
  // search that returned 6000 would fail.
  ASSERT_TRUE(index.AddFeature(6000, makePoint(HUGE_VAL, HUGE_VAL).get()));
  std::vector<WKSPoint> points;
  for (int i = 0; i < 6000; ++i) {
    points.push_back(shapes.place());
    ASSERT_TRUE(index.AddFeature(i, makePoint(points.back().X, points.back().Y).get()));
    // Searches start at 3000 and come after every hundredth point up to 5900, so 30 rounds
    // alternate with further insertions.
    if (i < 3000 || i % 100) continue;
    if (i == 3000) index.AddInputExtent(makeEnvelope({-200, -200, 1200, 800}).get());
    for (const auto kind : kKinds) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << " after " << i);
      // All four kinds of a round share the seed, and make() draws the centre first, so they lie
      // around the same place.
      const Shape input = RandomShapes({-200, -200, 1200, 800}, 15, static_cast<unsigned>(i)).make(kind);
      // Pairs sort by distance and then by id, so the smaller id comes first among equals.
      std::vector<std::pair<double, std::int32_t>> expected;
      for (std::size_t k = 0; k < points.size(); ++k)
        expected.emplace_back(distanceBetween(input, Shape::point(points[k].X, points[k].Y)),
                              static_cast<std::int32_t>(k));
      std::sort(expected.begin(), expected.end());

      const Nearest found = closest(index, input);
      ASSERT_TRUE(found.found);
      ASSERT_NEAR(found.distance, expected[0].first, 1e-9);
      // Several points can lie inside one polygon, all at distance 0, so an id is compared only
      // when the distance is positive.
      if (found.distance > 0) {
        ASSERT_EQ(found.id, expected[0].second);
        ASSERT_EQ(closest(index, input, found.id).id, expected[1].second);
        ASSERT_NEAR(distanceBetween(*shapeOf(query<IGeometry>(found.location).get()), input), 0, 1e-9);
        // A radius one percent short of the nearest point must find nothing.
        ASSERT_FALSE(closest(index, input, -1, found.distance * 0.99).found);
      } else {
        ASSERT_FALSE(found.location);
      }
      if (kind != qiroGeometryPoint) continue;
      BaseArray<PointIndexRec*> within;
      // Declared after the array, so it is destroyed first, while the array still exists.
      const PointIndex::AutoCleanupPointIndexRec cleanup(within);
      // Halfway between the 41st and 42nd distance: exactly 41 points lie within, and neither
      // rounding nor the treatment of the edge can change that.
      const double radius = (expected[40].first + expected[41].first) / 2;
      ASSERT_EQ(index.Search(makePoint(input.xy[0].X, input.xy[0].Y).get(), -1, radius, within), 41);
      // Both lists are put in order of id, so the test asks nothing about the order in which
      // Search returns its records.
      std::sort(expected.begin(), expected.begin() + 41,
                [](const auto& a, const auto& b) { return a.second < b.second; });
      std::sort(within.begin(), within.end(), [](const auto* a, const auto* b) { return a->id < b->id; });
      for (std::int32_t k = 0; k < 41; ++k)
        ASSERT_EQ(within[k]->id, expected[static_cast<std::size_t>(k)].second);
    }
  }
}

TEST(PointIndex, AnyExtentWillDo) {
  const double kInfinite = std::numeric_limits<double>::infinity();
  // A single point, a flat strip, a tall one, a default envelope and one endless in x: the extent
  // may not change the answers.
  for (const WKSEnvelope& extent : {WKSEnvelope{10, 10, 10, 10},
                                    {0, 0, 1000, 1},
                                    {0, 0, 1, 100000},
                                    WKSEnvelope(),
                                    {-kInfinite, 0, kInfinite, 1}}) {
    PointIndex index(3, makeEnvelope(extent).get());
    for (int i = 0; i < 50; ++i) ASSERT_TRUE(index.AddFeature(i, makePoint(i, i % 7).get()));
    index.AddInputExtent(makeEnvelope({0, 0, 60, 60}).get());
    for (int i = 0; i < 50; ++i) {
      // For i = 8 the search starts at (8.1, 1), which is 0.1 from point 8 and about 1.35 from
      // point 9 at (9, 2).
      const Nearest found = closest(index, Shape::point(i + 0.1, i % 7), -1, 100);
      EXPECT_EQ(found.id, i) << extent.XMin;
    }
  }
}

TEST(PointIndex, ReachesPointsFarFromTheExtent) {
  PointIndex index(1, makeEnvelope({0, 0, 10, 10}).get());
  index.AddInputExtent(nullptr);
  index.AddFeature(1, makePoint(500, 0).get());
  EXPECT_EQ(closest(index, Shape::point(0, 0)).distance, 500);
}

TEST(PointIndex, OrdersByDistanceThenZThenId) {
  PointIndex index(10, makeEnvelope({0, 0, 10, 10}).get());
  // Seen from (5, 5), id 9 is 1 away and the other four are 2 away. From height 0 the z distances
  // are 9 for id 5, 4 for id 2, 50 for id 9, and 1 for both 3 and 4.
  for (const auto& [id, x, z] :
       {std::tuple{5, 3.0, 9.0}, {4, 7.0, 1.0}, {3, 7.0, 1.0}, {2, 3.0, 4.0}, {9, 6.0, 50.0}})
    index.AddFeature(id, placeAt(x, 5, z).get());
  index.AddInputExtent(nullptr);
  const Shape middle = withZ(Shape::point(5, 5), 0);
  EXPECT_EQ(closest(index, middle).id, 9);
  // Without a tolerance z does not break the tie at distance 2: id 2 wins by its number, though 3
  // and 4 are closer in height.
  EXPECT_EQ(closest(index, middle, 9).id, 2);
  // A tolerance of 20 drops id 9; of the four left at distance 2, ids 3 and 4 are nearest in z,
  // and the smaller id wins.
  const Nearest found = closest(index, middle, -1, -1, 20);
  EXPECT_EQ(found.id, 3);
  EXPECT_EQ(found.zDistance, 1);
  EXPECT_EQ(found.z, 1);
  EXPECT_EQ(closest(index, middle, -1, 5, 0.5).found, false);

  // The same from a line and an area of one height.
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  line.add({0, 4});
  line.add({10, 4});
  // Both shapes reach up to y = 4 below all the points, so each point is 1 away and only z and id
  // decide.
  for (const Shape& shape : {withZ(line, 0), withZ(Shape::envelope({0, 0, 10, 4}), 0)}) {
    EXPECT_EQ(closest(index, shape, -1, -1, 20).id, 3);
    EXPECT_EQ(closest(index, shape, -1, -1, 20).zDistance, 1);
    EXPECT_EQ(closest(index, shape, -1, -1, -1).id, 2);
    EXPECT_FALSE(closest(index, shape, -1, -1, 0.5).found);
  }
  // The area holds all five points at distance 0; a tolerance of 0 at height 50 leaves only id 9.
  const Nearest inside = closest(index, withZ(Shape::envelope({0, 0, 10, 10}), 50), -1, -1, 0);
  EXPECT_EQ(inside.id, 9);
  EXPECT_FALSE(inside.location);
}

// A slope from 0 to 100 metres.
TEST(PointIndex, ComparesHeightsWithTheGroundAtThePlace) {
  Shape slope(qiroGeometryPolygon);
  slope.setAware(true, false, false);
  slope.beginPart();
  // Each corner's z is its x, so the ground at (80, 30) is 80 high: id 2 is 1 above it, while id 1
  // is 80 above its ground of 10. Both heights fit the polygon's whole range from 0 to 100, which
  // must not count.
  for (const WKSPoint at : {WKSPoint{0, 0}, {0, 100}, {100, 100}, {100, 0}, {0, 0}}) slope.add(at, at.X);
  PointIndex index(3, makeEnvelope({0, 0, 100, 100}).get());
  index.AddFeature(1, placeAt(10, 50, 90).get());
  index.AddFeature(2, placeAt(80, 30, 81).get());
  const Nearest near = closest(index, slope, -1, 10, 5);
  ASSERT_TRUE(near.found);
  EXPECT_EQ(near.id, 2);
  EXPECT_NEAR(near.zDistance, 1, 1e-9);
}

TEST(PointIndex, SnapsAndSearchesAsCallersRelyOn) {
  PointIndex index(1, makeEnvelope({0, 0, 100, 100}).get());
  for (int i = 0; i < 5; ++i) index.AddFeature(i, makePoint(10 * i, 0).get());
  double x = 9, y = 9;
  // (15, 0) is exactly 5 from both id 1 and id 2: a point at the radius itself still counts, and
  // the smaller id wins.
  EXPECT_TRUE(index.SnapClosest(makePoint(15, 0).get(), 0, -1, 5, 0, &x, &y));
  EXPECT_EQ(x, 10);
  // Even a failed call writes the coordinates: x goes from 10 to 0.
  EXPECT_FALSE(index.SnapClosest(nullptr, 0, -1, 5, 0, &x, &y));
  EXPECT_EQ(x, 0);
  EXPECT_FALSE(index.AddFeature(1, nullptr));

  BaseArray<PointIndexRec*> found;
  const PointIndex::AutoCleanupPointIndexRec cleanup(found);
  EXPECT_EQ(index.Search(makePoint(20, 1).get(), -1, -1, found), 1);  // all cells, but not any distance
  // The array is added to, not cleared: the 4 records returned here join the 1 from before.
  EXPECT_EQ(index.SearchEnvelope(makeEnvelope({0, 0, 1, 1}).get(), 3, -1, found), 4);
  EXPECT_EQ(found.GetCount(), 5);
  const Nearest none = closest(index, Shape::point(500, 500), -1, -1, 0);  // without z
  EXPECT_FALSE(none.found);
  EXPECT_EQ(none.id, -1);
}

}  // namespace
}  // namespace qiro
