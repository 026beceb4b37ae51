/*
 * Compares the answers of LineIndex with distances measured feature by feature or with places
 * worked out by hand. An index is created, filled and finished before it is searched, though
 * features and input extents may still come afterwards. The larger tests load theirs through fill
 * and ask through closest, which gathers the outputs of SearchClosest into one value. Others cover
 * snapping, reading entries back by key, two threads at work, and a temporary file that cannot
 * grow.
 */
#include "qiro/spatialindex/lineindex.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <thread>

#include "platform/geodatabase/idset.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/operations.h"
#include "tests/spatialindex/randomshapes.h"

namespace qiro {
namespace {

constexpr qiroGeometryType kKinds[] = {qiroGeometryPoint, qiroGeometryMultipoint, qiroGeometryPolyline,
                                       qiroGeometryPolygon};

Shape lineOf(std::initializer_list<WKSPoint> places) {
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  for (const WKSPoint at : places) line.add(at);
  return line;
}

struct Nearest {
  bool found = false;
  std::int32_t id = 0;
  double distance = 0;
  WKSPoint onFeature;
  ComPtr<IPoint> onQuery;
};

// The defaults of -1 leave no feature out and set no limit to the distance.
Nearest closest(LineIndex& index, const Shape& from, std::int32_t excluded = -1, double distance = -1) {
  Nearest nearest;
  nearest.found =
      index.SearchClosest(makeGeometry(from).get(), 0, excluded, distance, true, nearest.onQuery.out(),
                          &nearest.id, &nearest.onFeature.X, &nearest.onFeature.Y, &nearest.distance);
  return nearest;
}

// An ASSERT that fails here ends only this function; the calling test goes on with a partly filled
// index.
void fill(LineIndex& index, const std::vector<Feature>& features, bool closestOnly, bool takeApart) {
  ASSERT_TRUE(index.Create(0, true, takeApart, makeEnvelope({0, 0, 1000, 1000}).get(), closestOnly));
  // The last ones come late.
  for (std::size_t i = 0; i < features.size(); ++i) {
    // With 600 features this runs before number 595, so 595 to 599 go into a finished index. With
    // fewer than five it never runs.
    if (i + 5 == features.size()) index.FinishAdding();
    ASSERT_TRUE(index.AddFeature(features[i].id, makeGeometry(features[i].shape).get()));
  }
  index.AddInputExtent(makeEnvelope({-100, -100, 1100, 1100}).get());
}

TEST(LineIndex, FindsWhatBruteForceFinds) {
  RandomShapes shapes({0, 0, 1000, 1000}, 20, 1);
  std::vector<Feature> features = shapes.features(600);
  // The id must equal the position, because the id that is found serves as a subscript below.
  for (std::size_t i = 0; i < features.size(); ++i) features[i].id = static_cast<std::int32_t>(i);
  for (const auto& [closestOnly, takeApart] : {std::pair{false, false}, {true, false}, {true, true}}) {
    LineIndex index;
    fill(index, features, closestOnly, takeApart);
    for (int i = 0; i < 200; ++i) {
      SCOPED_TRACE(testing::Message() << "query " << i << (closestOnly ? " for the closest" : "")
                                      << (takeApart ? " of segments" : ""));
      // Eight queries in a row pair each kind with both 10 and 150: query 1 is a multipoint made
      // with 10, query 5 one made with 150. The seed is i, so the three indexes get the same
      // queries.
      RandomShapes other({-50, -50, 1050, 1050}, i % 8 < 4 ? 10 : 150, static_cast<unsigned>(i));
      const Shape query = other.make(kKinds[i % 4]);
      std::vector<std::pair<double, std::int32_t>> expected;
      for (const Feature& feature : features)
        expected.emplace_back(distanceBetween(query, feature.shape), feature.id);
      // Pairs sort by distance and then by id, so of features equally far the smaller id is
      // expected.
      std::sort(expected.begin(), expected.end());

      // Every third query leaves out its true nearest feature, so the runner-up must be found
      // instead.
      const std::int32_t excluded = i % 3 ? -1 : expected[0].second;
      const auto& best = expected[excluded < 0 ? 0 : 1];
      const Nearest found = closest(index, query, excluded);
      ASSERT_TRUE(found.found);
      ASSERT_NEAR(found.distance, best.first, 1e-9);
      ASSERT_EQ(found.id, best.second);
      // The places are those that the distance lies between.
      const Shape onFeature = Shape::point(found.onFeature.X, found.onFeature.Y);
      const Shape& onQuery = *shapeOf(::qiro::query<IGeometry>(found.onQuery).get());
      ASSERT_NEAR(distanceBetween(onFeature, features[static_cast<std::size_t>(found.id)].shape), 0, 1e-9);
      ASSERT_NEAR(distanceBetween(onQuery, query), 0, 1e-9);
      // A place can lie on its shape and still be the wrong one, so the gap between the two has to
      // match as well.
      ASSERT_NEAR(distanceBetween(onFeature, onQuery), found.distance, 1e-9);

      if (takeApart) continue;
      constexpr double kReach = 60;
      std::vector<std::int64_t> within;
      for (const auto& [distance, id] : expected) {
        if (distance <= kReach && id != excluded) within.push_back(id);
      }
      std::sort(within.begin(), within.end());
      ComPtr<IFIDSet> ids;
      ASSERT_EQ(index.Search(makeGeometry(query).get(), excluded, kReach, ids.out()), std::ssize(within));
      ASSERT_EQ(idsOf(ids.get()).list(), within);
      // A limit just short of the nearest must find nothing: 49.5 if it is 50 away. At distance 0
      // the limit would be 0 too, no shorter than the distance itself.
      if (excluded < 0 && best.first > 0) {
        ASSERT_FALSE(closest(index, query, -1, best.first * 0.99).found);
      }
    }
  }
}

TEST(LineIndex, TwoThreadsSearchTwoIndexes) {
  // Seed 0 makes an index of whole features, seed 1 one of segments for the closest only. Features
  // and queries come from one generator in a fixed order, so the same seed repeats the same run.
  const auto work = [](unsigned seed, double* sum) {
    RandomShapes shapes({0, 0, 1000, 1000}, 30, seed);
    LineIndex index;
    fill(index, shapes.features(300), seed % 2, seed % 2);
    for (int i = 0; i < 200; ++i) *sum += closest(index, shapes.make(kKinds[i % 4])).distance;
  };
  double alone[2] = {}, together[2] = {};
  for (unsigned i = 0; i < 2; ++i) work(i, &alone[i]);
  std::thread first(work, 0, &together[0]), second(work, 1, &together[1]);
  first.join(), second.join();
  // Both runs add the same distances in the same order, so even the last bit has to agree.
  EXPECT_EQ(alone[0], together[0]);
  EXPECT_EQ(alone[1], together[1]);
  EXPECT_GT(alone[0], 0);
}

TEST(LineIndex, PrefersSmallerIdsAndPlacesInsideOfWhatIsShared) {
  LineIndex index;
  ASSERT_TRUE(index.Create(0, true, false, nullptr, false));
  const Shape area = Shape::envelope({0, 0, 10, 10});
  // The smallest id is neither the first nor the last to be added.
  for (const std::int32_t id : {9, 4, 7}) index.AddFeature(id, makeGeometry(area).get());
  index.FinishAdding();
  const Nearest overlap = closest(index, Shape::envelope({8, 8, 20, 20}));
  EXPECT_EQ(overlap.id, 4);
  EXPECT_EQ(overlap.distance, 0);
  EXPECT_GT(std::min(overlap.onFeature.X, overlap.onFeature.Y), 8);
  EXPECT_LT(std::max(overlap.onFeature.X, overlap.onFeature.Y), 10);
  EXPECT_EQ(closest(index, lineOf({{-5, 5}, {5, 5}})).onFeature, (WKSPoint{2.5, 5}));  // halfway along
  EXPECT_EQ(closest(index, Shape::point(3, 4)).onFeature, (WKSPoint{3, 4}));
  // The nearest corner is (10, 10), 3 and 4 away, hence 5.
  EXPECT_EQ(closest(index, Shape::point(13, 14)).distance, 5);
}

TEST(LineIndex, ReachesWhatCameLateAndFarAway) {
  LineIndex index;
  ASSERT_TRUE(index.Create(0, true, true, nullptr, true));
  index.AddInputExtent(makeEnvelope({0, 0, 1, 1}).get());
  index.AddFeature(1, makeGeometry(lineOf({{90, 0}, {91, 0}})).get());
  index.FinishAdding();
  EXPECT_EQ(closest(index, Shape::point(0, 0)).id, 1);
  index.AddFeature(2, makeGeometry(lineOf({{500, 0}, {600, 0}})).get());
  // Feature 1 is nearer, at 90, and would hide the late one if it were not excluded.
  EXPECT_EQ(closest(index, Shape::point(0, 0), 1).distance, 500);
  // Each coordinate fits a double, but the distance, about 2.4e308, is above the largest double of
  // about 1.8e308.
  const WKSPoint nowhere{-1.7e308, -1.7e308};  // no distance to it can be told
  index.AddInputExtent(makeEnvelope({nowhere.X, nowhere.Y, 0, 0}).get());
  EXPECT_FALSE(closest(index, Shape::point(nowhere.X, nowhere.Y)).found);
}

// A line that was taken apart has the ends that it had.
class Snapping : public ::testing::TestWithParam<bool> {};
// The query lies 1 above the line and reaches 2. By the cases, digit 1 takes ends, 2 vertices and
// 3 places along the line. In 13 the end goes first though the line is nearer: from x = 1 it gives
// 0, about 1.41 away, and not 1.
TEST_P(Snapping, GoesAsTheDigitsSay) {
  LineIndex index;
  ASSERT_TRUE(index.Create(0, true, GetParam(), nullptr, true));
  index.AddFeature(1, makeGeometry(lineOf({{0, 0}, {10, 0}, {20, 0}})).get());
  index.FinishAdding();
  const struct {
    double x;
    std::int32_t type;
    double snapped;  // -1: not at all
  } cases[] = {{1, 1, 0},  {5, 1, -1}, {9, 1, -1},  {9, 2, 10}, {5, 2, -1},   {5, 3, 5},
               {5, 13, 5}, {1, 13, 0}, {9, 12, 10}, {1, 12, 0}, {9, 123, 10}, {5, 123, 5}};
  for (const auto& one : cases) {
    // The -1 must survive a search that finds nothing, as x is compared in either case.
    double x = -1, y = -1;
    const bool found = index.SnapClosest(makePoint(one.x, 1).get(), 0, -1, 2, one.type, &x, &y);
    EXPECT_EQ(found, one.snapped >= 0) << one.x << " by " << one.type;
    EXPECT_EQ(x, one.snapped) << one.x << " by " << one.type;
  }
  double x = 5, y = 6;
  EXPECT_FALSE(index.SnapClosest(nullptr, 0, -1, 2, 1, &x, &y));
  EXPECT_EQ(x, 5);
}
INSTANTIATE_TEST_SUITE_P(Lines, Snapping, ::testing::Bool(),
                         [](const auto& test) { return test.param ? "takenApart" : "whole"; });

TEST(LineIndex, TellsWhatItHolds) {
  LineIndex index;
  std::int32_t key = 0, id = 0;
  ComPtr<IGeometry> geometry;
  double ends[4] = {};
  EXPECT_FALSE(index.AddFeature(1, makeGeometry(lineOf({{0, 0}, {1, 1}})).get()));  // not created
  ASSERT_TRUE(index.Create(0, true, true, nullptr, true));
  EXPECT_FALSE(index.AddFeature(2, nullptr));
  EXPECT_TRUE(index.AddFeature(3, makeGeometry(qiroGeometryPolyline).get()));  // empty
  // Three vertices make two segments, and the key is that of the last, from (1, 2) to (3, 4).
  ASSERT_TRUE(index.AddFeatureEx(4, makeGeometry(lineOf({{0, 0}, {1, 2}, {3, 4}})).get(), &key));
  ASSERT_TRUE(index.GetGeometry(key, geometry.out(), &id, ends));
  EXPECT_EQ(id, 4);
  EXPECT_FALSE(geometry);
  EXPECT_EQ((std::vector<double>(ends, ends + 4)), (std::vector<double>{1, 2, 3, 4}));
  Shape area = Shape::envelope({0, 0, 1, 1});
  orientRings(area);
  ASSERT_TRUE(index.AddFeatureEx(5, makeGeometry(area).get(), &key));  // areas stay whole
  ASSERT_TRUE(index.GetGeometry(key, geometry.out(), &id, ends));
  EXPECT_EQ(*shapeOf(geometry.get()), area);
  EXPECT_FALSE(index.GetGeometry(key + 1, geometry.out(), &id, ends));
  EXPECT_EQ(index.GetCount(), 5);
}

// A limit on the size of files stands for a full disk: it must not look as if nothing were near.
TEST(LineIndex, FailsWhenTheTemporaryDiskIsFull) {
  LineIndex index;
  ASSERT_TRUE(index.Create(0, true, false, nullptr, false));
  for (int i = 0; i < 2000; ++i)
    index.AddFeature(i, makeGeometry(lineOf({{i + 0.0, 0}, {i + 1.0, 1}})).get());
  rlimit before{};
  ::getrlimit(RLIMIT_FSIZE, &before);
  // Only the soft limit goes down; the hard one stays, so the process may raise it again without
  // privileges.
  const rlimit small{4096, before.rlim_max};
  // SIGXFSZ ends the process by default. Ignored before the limit drops, it lets a write past 4096
  // bytes fail with an error instead.
  const auto signalBefore = std::signal(SIGXFSZ, SIG_IGN);
  ::setrlimit(RLIMIT_FSIZE, &small);
  HRESULT failure = S_OK;
  try {
    index.FinishAdding();
  } catch (const HRESULT code) {
    failure = code;
  }
  ::setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, signalBefore);
  EXPECT_TRUE(FAILED(failure));
}

}  // namespace
}  // namespace qiro
