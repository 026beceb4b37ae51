#include "platform/geometry/geodesicmetric.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "platform/geometry/geometry.h"

namespace qiro {
namespace {

std::shared_ptr<const CoordinateSystem> systemOf(int code) {
  return coordinateSystemOf(spatialReferenceOf(code).get());
}

// Places on every side of one, from millimetres to the other end of the world, most of them where the way that
// lengths are found changes.
TEST(GeodesicMetric, MeasuresNearPlacesAsTheWholeWorld) {
  const auto system = systemOf(4326);
  const GeodesicMetric metric(system);
  std::mt19937_64 random(3);
  std::uniform_real_distribution<double> part(0, 1);
  for (int i = 0; i < 20000; ++i) {
    constexpr double kNorths[] = {0, 1e-9, 0.5, 30, -45, 60, 89, 89.9999, 90, -90};
    const WKSPoint from{i % 3 == 0 ? 180 : 360 * part(random) - 180,
                        i % 2 == 0 ? kNorths[i / 2 % 10] : 180 * part(random) - 90};
    const double angle = 2 * std::numbers::pi * part(random),
                 far = i % 4 == 0 ? 1 + 0.4 * part(random) : std::pow(10, 11 * part(random) - 8.5);
    const double north = std::clamp(from.Y + far * std::sin(angle), -90.0, 90.0);
    const double wide = std::max(std::cos(north * std::numbers::pi / 180), 1e-4);
    double east = from.X + far * std::cos(angle) / wide;
    if (i % 5 != 0) east = std::remainder(east, 360);
    const WKSPoint to{east, north};
    const double distance = metric.distance(from, to);
    ASSERT_NEAR(distance, geodesicDistance(from, to, *system), 2e-8 + 1e-15 * distance)
        << from.X << ' ' << from.Y << ", " << to.X << ' ' << to.Y;
    ASSERT_EQ(distance, metric.distance(to, from));
  }
}

// Features that lie equally far are ordered by their numbers: not the last bit may differ.
TEST(GeodesicMetric, MeasuresTheSameOnBothSides) {
  const GeodesicMetric metric(systemOf(4326));
  for (const double north : {0.0, 10.0, 51.7, -89.5}) {
    for (const double far : {1e-6, 0.37, 0.9, 1.3, 20.0}) {
      for (const double middle : {0.0, 180.0, -180.0}) {
        // What the eastern place loses beside 180 the western one loses as well.
        const double step = (middle + far) - middle;
        const double toEast = metric.distance(WKSPoint{middle, north}, WKSPoint{middle + step, north + 0.25});
        EXPECT_EQ(toEast, metric.distance(WKSPoint{middle, north}, WKSPoint{middle - step, north + 0.25}));
        EXPECT_EQ(toEast, metric.distance(WKSPoint{-middle, north}, WKSPoint{-middle - step, north + 0.25}));
        EXPECT_EQ(toEast, metric.distance(WKSPoint{middle, -north}, WKSPoint{middle + step, -north - 0.25}));
      }
    }
  }
}

TEST(GeodesicMetric, FindsNoWayWhereThereIsNone) {
  const GeodesicMetric metric(systemOf(4326));
  EXPECT_EQ(metric.distance(WKSPoint{12.3, 45.6}, WKSPoint{12.3, 45.6}), 0);
  EXPECT_EQ(metric.distance(WKSPoint{180, 45.6}, WKSPoint{-180, 45.6}), 0);
  EXPECT_EQ(metric.distance(WKSPoint{-170, 45.6}, WKSPoint{190, 45.6}), 0);
  EXPECT_EQ(metric.distance(WKSPoint{12, 90}, WKSPoint{-100, 90}), 0);
  EXPECT_EQ(metric.distance(WKSPoint{12, -90}, WKSPoint{77, -95}), 0);  // beyond a pole is the pole
}

// Places all over the earth, at its poles and beside 180 degrees, and others as near to one as is wanted, or opposite.
class Places {
 public:
  WKSPoint any() {
    const int kind = static_cast<int>(12 * part());
    const double north = kind == 0 ? 90 : kind == 1 ? -90 : kind == 2 ? 0 : 180 * part() - 90;
    return {kind == 3 ? 180 : kind == 4 ? -180 : 360 * part() - 180, north};
  }
  WKSPoint beside(WKSPoint at) {
    if (part() < 0.1) at = {at.X + 180, -at.Y};
    const double far = std::pow(10, 10 * part() - 8), angle = 2 * std::numbers::pi * part();
    const double north = std::clamp(at.Y + far * std::sin(angle), -90.0, 90.0);
    const double wide = std::max(std::cos(north * std::numbers::pi / 180), 1e-3);
    return {std::remainder(at.X + far * std::cos(angle) / wide, 360), north};
  }
  double part() { return std::uniform_real_distribution<double>(0, 1)(random_); }

 private:
  std::mt19937_64 random_{7};
};

// What searches pass over by gaps is never nearer: on the earth, on a ball, and on the flattest planet.
TEST(GeodesicMetric, BoundsWhatItMeasuresByGaps) {
  const auto saturn = CoordinateSystem::fromText(
      "GEOGCS[\"Saturn\",DATUM[\"Saturn\",SPHEROID[\"Saturn\",60268000,10.2079945799458]],PRIMEM[\"Reference\",0],"
      "UNIT[\"degree\",0.0174532925199433]]");
  for (const auto& system : {systemOf(4326), systemOf(4047), saturn}) {
    const GeodesicMetric metric(system);
    Places places;
    for (int i = 0; i < 100000; ++i) {
      const WKSPoint from = places.any(), near = places.beside(from), far = places.beside(near);
      SCOPED_TRACE(testing::Message() << from.X << ' ' << from.Y << ", " << near.X << ' ' << near.Y << ", "
                                      << far.X << ' ' << far.Y);
      const double toNear = metric.distance(from, near), toFar = metric.distance(from, far);
      const double nearGap = gapSquared(metric.pointOf(from), metric.pointOf(near)),
                   farGap = gapSquared(metric.pointOf(from), metric.pointOf(far));
      ASSERT_LE(nearGap, metric.reachOf(toNear));
      ASSERT_TRUE(farGap <= metric.rivalGap(nearGap) || toFar >= toNear);
      ASSERT_TRUE(nearGap <= metric.rivalGap(farGap) || toNear >= toFar);

      Box<3> box;
      box.add(metric.pointOf(near)), box.add(metric.pointOf(far));
      const auto [middle, farthest] = metric.around(box);
      if (std::isinf(farthest)) continue;
      ASSERT_LE(metric.distance(middle.at, near), farthest);
      ASSERT_LE(metric.distance(middle.at, far), farthest);
    }
  }
}

// Few places are measured in vain.
TEST(GeodesicMetric, BoundsClosely) {
  const GeodesicMetric metric(systemOf(4326));
  const auto rivalsWithin = [&](double metres) {
    const double gap = metric.reachOf(metres), earth = 6378137;
    return (std::sqrt(metric.rivalGap(gap)) - std::sqrt(gap)) * earth;
  };
  EXPECT_LT(rivalsWithin(1000), 0.001);
  EXPECT_LT(rivalsWithin(500e3), 3);
  EXPECT_LT(rivalsWithin(2000e3), 200);
}

// A line that ends in a place is as far away as a point there.
TEST(GeodesicMetric, MeasuresTheEndsOfEdgesAsPoints) {
  const GeodesicMetric metric(systemOf(4326));
  std::mt19937_64 random(4);
  std::uniform_real_distribution<double> part(0, 1);
  for (int i = 0; i < 1000; ++i) {
    const double far = i % 2 == 0 ? 0.5 : 3;
    const WKSPoint from{10, 50}, end{10 + far * part(random), 50 + far * part(random)};
    const Segment edge{end, {end.X + 0.1, end.Y + 0.1}};
    const Separation found = metric.between({from, from}, edge, 1e9);
    EXPECT_EQ(found.onB, end);
    EXPECT_EQ(found.distance, metric.distance(from, end));
  }
}

}  // namespace
}  // namespace qiro
