/*
 * Compares searches for the nearest features, in the plane and on the ellipsoid, with distances
 * measured one by one. A test adds features to an index, finishes it once and then reads the
 * iterator that a search fills; a search before finishing, or an addition after it, fails.
 * compareWithBruteForce tries many counts and ranges at a time with a measure that is passed in,
 * and SlowGeodesic is such a measure for the ellipsoid. Other tests look at ties, projected input,
 * progress, a full disk, memory and threads. The random input has fixed seeds, so a failure can be
 * repeated.
 */
#include "qiro/spatialindex/knnindex.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <fstream>
#include <functional>
#include <numbers>
#include <random>
#include <set>
#include <thread>

#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geodesicmetric.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/measuredoutline.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/planarmetric.h"
#include "platform/geometry/separation.h"
#include "tests/spatialindex/randomshapes.h"

namespace qiro {
namespace {

// As a range it shuts nothing out, and as a first "best" it gives way to the first distance that
// is measured.
constexpr double kAny = std::numeric_limits<double>::max();

// Without a reference the place is of use to a planar index only; a geodesic one refuses it with
// E_FAIL.
ComPtr<IGeometry> makePlace(double x, double y, ISpatialReference* reference = nullptr) {
  return makeGeometry(Shape::point(x, y), reference);
}

// Also finishes the index, so nothing can be added to it afterwards.
template <class Index>
void fill(Index& index, const std::vector<Feature>& features, ISpatialReference* reference) {
  for (const Feature& feature : features) {
    index.add_feature(feature.id, feature.part, makeGeometry(feature.shape, reference).get());
  }
  index.finish_adding_features();
}

using Result = KNN_index_base::KNN_result_short;
using LongResult = KNN_index_base::KNN_result_long;

// Uses the iterator up: next() moves on, so the results of a search can be taken only once.
template <class R>
std::vector<R> resultsOf(KNN_index_base::Iterator<R>& found) {
  std::vector<R> results;
  while (found.has_next()) results.push_back(found.next());
  return results;
}

// Of two features at the same distance, part 0 with id 9 comes before part 1 with id 2.
bool comesBefore(const Result& a, const Result& b) {
  return std::tie(a.distance, a.part, a.id) < std::tie(b.distance, b.part, b.id);
}

// All features by their distance, measured one by one.
template <class Measure>
std::vector<Result> bruteForce(const std::vector<Feature>& features, const Shape& query, Measure measure) {
  std::vector<Result> all;
  for (const Feature& feature : features)
    all.push_back({measure(query, feature.shape), feature.id, feature.part});
  std::sort(all.begin(), all.end(), comesBefore);
  return all;
}

// Compares searches of many kinds with brute force. `tolerance` is what the two ways to measure may differ
// by.
template <class Measure>
void compareWithBruteForce(KNN_index_base& index, const std::vector<Feature>& features, const Shape& query,
                           ISpatialReference* reference, double range, double tolerance, Measure measure) {
  const std::vector<Result> all = bruteForce(features, query, measure);
  const auto geometry = makeGeometry(query, reference);
  // Uses what it finds without a check, so the result must be one of `features`, and a pair of id
  // and part should occur there once.
  const auto distanceOf = [&](const auto& result) {
    return std::find_if(all.begin(), all.end(),
                        [&](const Result& one) { return one.id == result.id && one.part == result.part; })
        ->distance;
  };
  // A k of -1 asks for everything within the range. A range of 0 leaves only what touches the
  // query.
  for (const int k : {1, 3, 10, 50, 100, -1}) {
    for (const double maximum : {kAny, range, 0.0}) {
      SCOPED_TRACE(testing::Message()
                   << "query kind " << query.type << ", k " << k << ", within " << maximum);
      // The feature that would come first is left out, with its twin of the other part where that is it too.
      const Result& excluded = all[0];
      std::vector<Result> expected;
      // `all` is sorted, so the first k that pass are the nearest. With k = 3 and the first entry
      // left out, those at the indexes 1 to 3 are expected.
      for (const Result& one : all) {
        const bool isExcluded = one.id == excluded.id && one.part == excluded.part;
        const bool isFull = k > 0 && expected.size() == static_cast<std::size_t>(k);
        if (!isExcluded && !isFull && one.distance <= maximum) expected.push_back(one);
      }
      KNN_index_base::Iterator_long found;
      index.search_neighbourhood(geometry.get(), excluded.id, static_cast<std::int16_t>(excluded.part), k,
                                 maximum, found);
      const std::vector<LongResult> results = resultsOf(found);
      ASSERT_EQ(results.size(), expected.size());
      std::set<std::pair<int, int>> seen;
      for (std::size_t i = 0; i < results.size(); ++i) {
        // Ids are not compared, since two features whose distances differ by less than the
        // tolerance may change places. The second check measures the very feature that was
        // reported, so a right distance under a wrong id is noticed.
        ASSERT_NEAR(results[i].distance, expected[i].distance, tolerance);
        ASSERT_NEAR(results[i].distance, distanceOf(results[i]), tolerance);
        ASSERT_TRUE(seen.insert({results[i].id, results[i].part}).second);
        // The nearest places are as far apart as it says, and lie on the query. Once for each feature is
        // enough.
        if (k > 0 || maximum < kAny) continue;
        const Shape from = Shape::point(results[i].query_x, results[i].query_y);
        const Shape to = Shape::point(results[i].feature_x, results[i].feature_y);
        ASSERT_NEAR(measure(from, to), results[i].distance, tolerance);
        ASSERT_NEAR(measure(query, from), 0, tolerance);
      }

      // Without distances any k within the range will do.
      KNN_index_base::Iterator_short any;
      // The null pointers leave nothing out, so here the excluded feature counts again.
      index.search_neighbourhood_no_distance(geometry.get(), nullptr, nullptr, k, maximum, any);
      const auto within = static_cast<std::size_t>(
          std::count_if(all.begin(), all.end(), [&](const Result& one) { return one.distance <= maximum; }));
      const std::vector<Result> members = resultsOf(any);
      // With 4 features in range, k = 10 has to give 4 and k = 3 has to give 3.
      ASSERT_EQ(members.size(), k < 0 ? within : std::min(within, static_cast<std::size_t>(k)));
      for (const Result& one : members) ASSERT_LE(distanceOf(one), maximum);
    }
  }
}

constexpr qiroGeometryType kKinds[] = {qiroGeometryPoint, qiroGeometryMultipoint, qiroGeometryPolyline,
                                       qiroGeometryPolygon};

TEST(KnnIndex, FindsWhatBruteForceFindsInThePlane) {
  RandomShapes shapes({0, 0, 1000, 1000}, 20, 1);
  const std::vector<Feature> features = shapes.features(600);
  const auto reference = spatialReferenceOf(3035);
  KNN_index_planar index(nullptr, false);
  fill(index, features, reference.get());
  const auto measure = [](const Shape& a, const Shape& b) { return distanceBetween(a, b); };
  for (int i = 0; i < 40; ++i) {
    compareWithBruteForce(index, features, shapes.make(kKinds[i % 4]), reference.get(), 60, 1e-9, measure);
    // A fatal failure in the helper ends only the helper, so the test has to ask and stop by
    // itself.
    if (HasFatalFailure()) return;
  }
  // A query larger than the features, with many inside it.
  RandomShapes large({400, 400, 600, 600}, 300, 2);
  for (const auto kind : kKinds) {
    compareWithBruteForce(index, features, large.make(kind), reference.get(), 60, 1e-9, measure);
  }
}

// Measures on the ellipsoid by looking at many places of every edge and halving the steps around the best.
class SlowGeodesic {
 public:
  explicit SlowGeodesic(std::shared_ptr<const CoordinateSystem> system) : system_(std::move(system)) {}

  // Shapes that touch are 0 apart. This is tried with `b` in its place and a full turn to either
  // side, because 179 and -181 degrees are the same meridian. The distances between vertices then
  // give a first upper bound, with which `between` can skip pairs of edges that cannot do better.
  double operator()(const Shape& a, const Shape& b) const {
    for (const double turn : {0.0, 360.0, -360.0}) {
      Shape moved = b;
      for (WKSPoint& at : moved.xy) at.X += turn;
      if (related(a, moved, Relation::intersects)) return 0;
    }
    double best = kAny;
    for (const WKSPoint one : a.xy) {
      for (const WKSPoint other : b.xy) best = std::min(best, geodesicDistance(one, other, *system_));
    }
    for (const Segment& one : edgesOf(a)) {
      for (const Segment& other : edgesOf(b)) best = std::min(best, between(one, other, best));
    }
    return best;
  }

 private:
  // Points become edges from a place to itself, so points and lines go through the same code in
  // `between`. A part of 4 points gives 3 edges; a ring is closed only by its repeated first
  // point.
  static std::vector<Segment> edgesOf(const Shape& shape) {
    std::vector<Segment> edges;
    for (std::size_t i = 0; !shape.hasParts() && i < shape.size(); ++i)
      edges.push_back({shape.xy[i], shape.xy[i]});
    for (std::size_t part = 0; part < shape.parts.size(); ++part) {
      for (std::size_t i = shape.parts[part].start; i + 1 < shape.partEnd(part); ++i) {
        edges.push_back({shape.xy[i], shape.xy[i + 1]});
      }
    }
    return edges;
  }
  double between(const Segment& a, const Segment& b, double limit) const {
    const auto length = [&](const Segment& edge) { return geodesicDistance(edge.from, edge.to, *system_); };
    // A lower bound: with starts 100 apart and edges 10 and 20 long, no two places are nearer than
    // 70, so with a limit of 60 the search is skipped. Returning the limit leaves the caller's
    // best as it was.
    if (geodesicDistance(a.from, b.from, *system_) - length(a) - length(b) > limit) return limit;
    double atA = 0.5, atB = 0.5, best = kAny;
    // Starts in the middle of both edges and tries one step back, none and one step on, which
    // makes nine pairs for two edges and three for a point and an edge. The steps 0.25, 0.125 and
    // so on add up to almost 0.5, so the ends can be reached.
    for (double step = 0.25; step > 1e-8; step /= 2) {
      // Held for the whole round, because atA and atB move as soon as a better pair turns up.
      const double middleA = atA, middleB = atB;
      for (int i = a.isPoint() ? 0 : -1; i <= (a.isPoint() ? 0 : 1); ++i) {
        for (int k = b.isPoint() ? 0 : -1; k <= (b.isPoint() ? 0 : 1); ++k) {
          // Steps may lead past an end, so the fraction is kept between 0 and 1. The place is
          // interpolated in longitude and latitude: an edge is straight in degrees and is not the
          // shortest way between its ends.
          const double onA = std::clamp(middleA + i * step, 0.0, 1.0),
                       onB = std::clamp(middleB + k * step, 0.0, 1.0);
          const double distance =
              geodesicDistance(a.from + onA * (a.to - a.from), b.from + onB * (b.to - b.from), *system_);
          if (distance < best) best = distance, atA = onA, atB = onB;
        }
      }
    }
    return best;
  }
  std::shared_ptr<const CoordinateSystem> system_;
};

TEST(KnnIndex, FindsWhatBruteForceFindsOnTheEllipsoid) {
  const auto reference = spatialReferenceOf(4326);
  const SlowGeodesic measure(CoordinateSystem::fromCode(4326));
  const struct {
    WKSEnvelope area;
    // The size of the shapes is in degrees like the area, the range in metres like the distances.
    double size, range;
  } places[] = {{{-180, -85, 180, 85}, 0.2, 3e6},    // the whole world
                {{177, -20, 183, -15}, 0.2, 5e4},    // across the 180th meridian
                {{-180, 88, 180, 89.8}, 0.1, 2e4}};  // around a pole
  for (const auto& place : places) {
    SCOPED_TRACE(testing::Message() << "from " << place.area.XMin << ", " << place.area.YMin);
    RandomShapes shapes(place.area, place.size, 3);
    const std::vector<Feature> features = shapes.features(40);
    KNN_index_geodesic index(nullptr, false);
    fill(index, features, reference.get());
    for (int i = 0; i < 8; ++i) {
      compareWithBruteForce(index, features, shapes.make(kKinds[i % 4]), reference.get(), place.range, 1e-3,
                            measure);
      if (HasFatalFailure()) return;
    }
  }
}

// Edges as long as they get, from a place on them and from far away, where some look hollow.
TEST(KnnIndex, MeasuresLongEdgesOnTheEllipsoid) {
  const auto system = CoordinateSystem::fromCode(4326);
  const GeodesicMetric metric(system);
  const SlowGeodesic measure(system);
  // Latitudes stop at 89, so an edge that adds up to 0.44 degrees does not run past a pole.
  RandomShapes places({-180, -89, 180, 89}, 1, 4);
  for (int i = 0; i < 500; ++i) {
    const WKSPoint from = places.place(), size{places.between(-0.44, 0.44), places.between(-0.44, 0.44)};
    const Segment edge{from, from + size};
    // `on` is interpolated in degrees, just as the metric takes the edge to run, so only rounding
    // may part the two.
    const WKSPoint on = from + places.between(0, 1) * size, far = places.place();
    // An edge from a place to itself stands for a point.
    EXPECT_NEAR(metric.between({on, on}, edge, kAny).distance, 0, 1e-4)
        << "from " << from.X << ", " << from.Y;
    Shape line(qiroGeometryPolyline);
    line.beginPart();
    line.add(edge.from);
    line.add(edge.to);
    EXPECT_NEAR(metric.between({far, far}, edge, kAny).distance, measure(Shape::point(far.X, far.Y), line),
                0.01)
        << "to " << far.X << ", " << far.Y;
  }
}

// Many points share a place or a distance, and k cuts through them.
TEST(KnnIndex, OrdersTiesByPartThenId) {
  std::vector<Feature> features;
  for (std::int32_t i = 0; i < 400; ++i) {
    // The 400 points share 100 places, four to each, because i and i + 100 have the same last two
    // digits. Ids fall from 400 to 1 while the parts go round through -1, 0 and 1, so the order of
    // adding is not the order that is expected.
    features.push_back({400 - i, static_cast<std::int16_t>(i % 3 - 1), Shape::point(i % 10, i / 10 % 10)});
  }
  const auto reference = spatialReferenceOf(4326);
  const auto system = CoordinateSystem::fromCode(4326);
  KNN_index_planar planar(nullptr, false);
  KNN_index_geodesic geodesic(nullptr, false);
  fill(planar, features, reference.get());
  fill(geodesic, features, reference.get());
  const auto check = [&](KNN_index_base& index, auto measure) {
    // The first two lie on features. The last is halfway between (4, 0) and (5, 0), so in the
    // plane eight features tie at 0.5.
    for (const WKSPoint at : {WKSPoint{4, 4}, WKSPoint{0, 0}, WKSPoint{4.5, 0}}) {
      const Shape query = Shape::point(at.X, at.Y);
      const std::vector<Result> expected = bruteForce(features, query, measure);
      for (const int k : {1, 2, 6, 30, 70, 399}) {
        KNN_index_base::Iterator_short found;
        // An id of -1 belongs to no feature here, so nothing is left out.
        index.search_neighbourhood(makeGeometry(query, reference.get()).get(), -1, -1, k, kAny, found);
        const std::vector<Result> results = resultsOf(found);
        ASSERT_EQ(results.size(), static_cast<std::size_t>(k));
        for (std::size_t i = 0; i < results.size(); ++i) {
          // Zero has to be exact. With k = 2 at (4, 4), where four features lie, the ids are not
          // compared; with k = 6 the list reaches beyond the place, and then they count from the
          // first entry on.
          EXPECT_EQ(results[i].distance == 0, expected[i].distance == 0);
          // When so many are in the place itself, any of them will do.
          if (expected[results.size() - 1].distance == 0) continue;
          EXPECT_EQ(results[i].id, expected[i].id) << "number " << i << " of " << k;
          EXPECT_EQ(results[i].part, expected[i].part);
        }
      }
    }
  };
  check(planar, [](const Shape& a, const Shape& b) { return a.xy[0].Distance(b.xy[0]); });
  check(geodesic,
        [&](const Shape& a, const Shape& b) { return geodesicDistance(a.xy[0], b.xy[0], *system); });
}

// A line on a map around the pole, and an area that includes it.
// From far away the points of a pile lie at nearly one distance, which the sphere alone does not tell apart.
TEST(KnnIndex, FindsTheNearestOfAPileThatIsFarAway) {
  const auto reference = spatialReferenceOf(4326);
  const auto system = coordinateSystemOf(reference.get());
  std::mt19937 random(5);
  std::uniform_real_distribution<double> place(0, 1);
  // Compares distances and not ids, so points that lie almost equally far may come in either
  // order.
  const auto isNearest = [&](const std::vector<WKSPoint>& pile, WKSPoint from, int wanted,
                             KNN_index_base& index) {
    std::vector<double> distances;
    for (const WKSPoint at : pile) distances.push_back(geodesicDistance(from, at, *system));
    std::ranges::sort(distances);
    KNN_index_base::Iterator_short nearest;
    const auto query = makeGeometry(Shape::point(from.X, from.Y), reference.get());
    // No two places on Earth are 1e9 metres apart, so the range shuts nothing out and exactly
    // `wanted` results are due.
    EXPECT_EQ(index.search_neighbourhood(query.get(), -1, -1, wanted, 1e9, nearest), wanted);
    for (int i = 0; nearest.has_next(); ++i)
      EXPECT_NEAR(nearest.next().distance, distances[static_cast<std::size_t>(i)], 1e-6);
  };
  // A pile spans one degree by half a degree from its corner. The second therefore crosses the
  // 180th meridian, up to 180.5, and the last reaches from 89.5 up to the pole.
  for (const WKSPoint corner : {WKSPoint{100, 40}, {179.5, -60}, {-175, 1}, {20, 89.5}}) {
    KNN_index_geodesic index(nullptr, false);
    std::vector<WKSPoint> pile;
    for (std::int32_t id = 0; id < 3000; ++id) {
      pile.push_back({corner.X + place(random), corner.Y + place(random) / 2});
      index.add_feature(id, 0,
                        makeGeometry(Shape::point(pile.back().X, pile.back().Y), reference.get()).get());
    }
    index.finish_adding_features();
    // Asks from between 5 and 6 degrees east, at most one degree from the equator, and so far from
    // all four piles.
    for (int i = 0; i < 20; ++i)
      isNearest(pile, {5 + place(random), 1 - 2 * place(random)}, i % 2 == 0 ? 1 : 5, index);
  }
}

// The same of lines and areas, from shapes of every kind that lie far away, opposite, or at a pole.
TEST(KnnIndex, FindsTheNearestOfCrowdsOfAnyKind) {
  const auto reference = spatialReferenceOf(4326);
  const GeodesicMetric metric(coordinateSystemOf(reference.get()));
  // GeodesicMetric is itself held against SlowGeodesic in another test. Here the question is
  // whether the search picks the right features out of a crowd.
  const auto measure = [&](const Shape& a, const Shape& b) { return nearestBetween(metric, a, b).distance; };
  // Raised before each set of shapes is made, so no two sets share a seed and a run can still be
  // repeated.
  unsigned seed = 0;
  for (const WKSPoint corner : {WKSPoint{100, 40}, {179.8, -60}, {-175, 1}, {20, 89.5}}) {
    // The place opposite (100, 40) is (-80, -40). From there the whole crowd lies almost half way
    // round the globe, where its distances differ least.
    const WKSPoint opposite{corner.X - 180, -corner.Y}, beside{corner.X - 6, corner.Y - 3}, pole{0, -89.9};
    for (const auto kind : kKinds) {
      RandomShapes crowd({corner.X, corner.Y, corner.X + 0.4, corner.Y + 0.3}, 0.002, ++seed);
      std::vector<Feature> features;
      for (std::int32_t id = 0; id < 300; ++id) features.push_back({id, 0, crowd.make(kind)});
      KNN_index_geodesic index(nullptr, false);
      fill(index, features, reference.get());
      for (const WKSPoint at : {opposite, beside, pole}) {
        RandomShapes queries({at.X, at.Y, at.X + 0.01, at.Y + 0.01}, 0.05, ++seed);
        const Shape query = queries.make(kKinds[seed % 4]);
        const std::vector<Result> expected = bruteForce(features, query, measure);
        for (const int k : {1, 5}) {
          KNN_index_base::Iterator_short found;
          index.search_neighbourhood(makeGeometry(query, reference.get()).get(), -1, -1, k, kAny, found);
          const std::vector<Result> results = resultsOf(found);
          ASSERT_EQ(results.size(), static_cast<std::size_t>(k));
          for (std::size_t i = 0; i < results.size(); ++i)
            ASSERT_NEAR(results[i].distance, expected[i].distance, 1e-6)
                << "kind " << kind << " at " << corner.X << " from " << at.X << ", kind " << query.type;
        }
      }
    }
  }
}

TEST(KnnIndex, ProjectsFeaturesAcrossThe180thMeridianAndThePole) {
  const auto polar = spatialReferenceOf(3413), world = spatialReferenceOf(4326);
  Shape ring(qiroGeometryPolygon);  // some 10 degrees around the pole
  ring.beginPart();
  for (const WKSPoint at : {WKSPoint{-1e6, -1e6}, {-1e6, 1e6}, {1e6, 1e6}, {1e6, -1e6}, {-1e6, -1e6}})
    ring.add(at);
  // Crosses the 180th meridian, which runs to the upper left.
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  line.add({-2.2e6, 1.8e6});
  line.add({-1.8e6, 2.2e6});

  KNN_index_geodesic index(nullptr, false);
  index.add_feature(1, 0, makeGeometry(ring, polar.get()).get());
  index.add_feature(2, 0, makeGeometry(line, polar.get()).get());
  index.finish_adding_features();
  KNN_index_base::Iterator_short found;
  const auto distanceAt = [&](double x, double y, std::int32_t id) {
    // Leaves the other feature out: 3 - id is 2 for the ring and 1 for the line. With only two
    // features, the result is the one that was asked for.
    index.search_neighbourhood(makePlace(x, y, world.get()).get(), 3 - id, 0, 1, kAny, found);
    return found.next().distance;
  };
  for (const double longitude : {-179.0, -90.0, 0.0, 45.0, 179.0}) {
    // At 85 degrees a place is some 560 km from the pole, inside the square, whose sides are 1000
    // km away on the map.
    EXPECT_EQ(distanceAt(longitude, 85, 1), 0) << longitude;
    // At 70 degrees it is some 2200 km from the pole. The corners of the square are 1414 km away,
    // which leaves about 800 km even in their direction.
    EXPECT_GT(distanceAt(longitude, 70, 1), 7e5) << longitude;
    EXPECT_EQ(distanceAt(longitude, 90, 1), 0) << longitude;
  }
  // The middle of the line on the polar map. Taken into degrees it must still lie on the line,
  // within 20 metres.
  Shape middle = Shape::point(-2e6, 2e6);
  transformed(middle, *coordinateSystemOf(polar.get()), *coordinateSystemOf(world.get()));
  EXPECT_NEAR(distanceAt(middle.xy[0].X, middle.xy[0].Y, 2), 0, 20);
  // The same latitude on the far side of the pole. An edge joined the wrong way round, through
  // longitude 0 instead of 180, would pass close by.
  EXPECT_GT(distanceAt(0, middle.xy[0].Y, 2), 2e6);
}

TEST(KnnIndex, ProjectsQueriesAndLeavesThemAsTheyWere) {
  const auto metric = spatialReferenceOf(3857), world = spatialReferenceOf(4326);
  KNN_index_planar planar(nullptr, false);
  KNN_index_geodesic geodesic(nullptr, false);
  // The casts give both pointers one type, without which the list in braces has none to loop over.
  for (KNN_index_base* const index :
       {static_cast<KNN_index_base*>(&planar), static_cast<KNN_index_base*>(&geodesic)}) {
    for (int i = 0; i < 10; ++i) index->add_feature(i, 0, makePlace(i, 50, world.get()).get());
    index->finish_adding_features();
    Shape line(qiroGeometryPolyline);
    line.beginPart();
    line.add({779000, 6600000});  // 7 degrees east, 51 north
    line.add({779000, 6900000});
    const auto query = makeGeometry(line, metric.get());
    KNN_index_base::Iterator_short found;
    ASSERT_EQ(index->search_neighbourhood(query.get(), -1, -1, 1, kAny, found), 1U);
    EXPECT_EQ(found.next().id, 7);
    // Fails if the query is projected in place, since its 779000 would then have turned into about
    // 7.
    EXPECT_EQ(*shapeOf(query.get()), line);
  }
}

Shape lineOf(WKSPoint from, WKSPoint to) {
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  line.add(from), line.add(to);
  return line;
}

// By rounding the ends of one piece seem to lie on both sides of the other.
TEST(KnnIndex, TellsPiecesOfOneStraightLineApart) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> any(-40, 40);
  for (int i = 0; i < 2000; ++i) {
    const WKSPoint from{any(random), any(random)}, way{any(random) / 100, any(random) / 100};
    // The second piece starts three lengths on and the first ends after one, so the gap is two
    // lengths: a way of (0.3, 0.4) leaves a gap of 1.
    const Segment one{from, from + way}, other{from + 3 * way, from + 4 * way};
    EXPECT_NEAR(PlanarMetric().between(one, other, kAny).distance, 2 * way.Norm(), 1e-9);
    static const GeodesicMetric metric(CoordinateSystem::fromCode(4326));
    // The pieces stay within 42 degrees of the equator, where a degree of longitude still measures
    // over 80 km. As the gap is two lengths, the bound asks for about half of it.
    EXPECT_GT(metric.between(one, other, kAny).distance, way.Norm() * 80000);
  }
}

// Places on lines are computed, and so a little beside them.
TEST(KnnIndex, CountsTheToleranceWhenNothingElseDoes) {
  const auto reference = spatialReferenceOf(32633);
  std::mt19937 random(3);
  std::uniform_real_distribution<double> any(0, 1);
  KNN_index_planar index(nullptr, false);
  std::vector<Segment> lines;
  for (int i = 0; i < 300; ++i) {
    const WKSPoint from{4e5 + 1e5 * any(random), 5e6 + 1e5 * any(random)};
    lines.push_back({from, from + WKSPoint{1e3 * any(random), 1e3 * any(random)}});
    index.add_feature(i, 0, makeGeometry(lineOf(lines[i].from, lines[i].to), reference.get()).get());
  }
  index.finish_adding_features();
  KNN_index_base::Iterator_short found;
  for (const Segment& line : lines) {
    // Near 5e6 neighbouring doubles are about 1e-9 apart, so the computed place can lie off the
    // line by such an amount.
    const WKSPoint at = line.from + any(random) * (line.to - line.from);
    // With a range of 0 a bare comparison would lose the places that rounding has moved. They have
    // to be found, and at exactly 0.
    ASSERT_GE(index.search_neighbourhood(makePlace(at.X, at.Y, reference.get()).get(), -1, -1, 1, 0, found),
              1u);
    EXPECT_EQ(found.next().distance, 0);
  }
}

// Stars on maps of many kinds, on 180° and around the poles. What is measured are places along their edges.
TEST(KnnIndex, MeasuresTheSameWhateverMapFeaturesComeFrom) {
  struct Map {
    std::int32_t code;
    WKSEnvelope area;
  };
  // The areas are in the units of each map. The strip on 3857 ends just short of the 180th
  // meridian, which lies there at some 20037508 metres.
  const Map maps[] = {{3995, {-3e6, -3e6, 3e6, 3e6}},   {3031, {-3e6, -3e6, 3e6, 3e6}},
                      {32760, {2e5, 7e6, 9e5, 8.5e6}},  {3857, {1.9e7, -6e6, 2.003e7, 6e6}},
                      {3035, {2.5e6, 1.5e6, 6e6, 5e6}}, {8857, {-1.2e7, -5e6, 1.2e7, 5e6}}};
  const auto world = CoordinateSystem::fromCode(4326);
  for (const Map& map : maps) {
    const auto reference = spatialReferenceOf(map.code);
    const auto system = coordinateSystemOf(reference.get());
    RandomShapes shapes(map.area, 40000, static_cast<unsigned>(map.code));
    KNN_index_geodesic index(nullptr, false);
    std::vector<Shape> all;
    std::vector<std::vector<WKSPoint>> places;
    for (int i = 0; i < 30; ++i) {
      all.push_back(shapes.make(i % 2 ? qiroGeometryPolygon : qiroGeometryPolyline));
      index.add_feature(i, 0, makeGeometry(all.back(), reference.get()).get());
      // The places are put on the edges while these are still on their own map, and only then
      // taken into degrees. So they follow the line that is straight on that map; between ends
      // that were transformed first they would follow another.
      places.push_back(densified(all.back(), 4000).xy);
      transformPlaces(places.back(), *system, *world);
    }
    index.finish_adding_features();
    for (int i = 0; i < 60; ++i) {
      const WKSPoint from = shapes.place();
      WKSPoint at = from;
      transformPlaces({&at, 1}, *system, *world);
      KNN_index_base::Iterator_short found;
      index.search_neighbourhood(makePlace(at.X, at.Y, spatialReferenceOf(4326).get()).get(), -1, -1, 1, kAny,
                                 found);
      const Result nearest = found.next();
      double expected = kAny;
      for (int k = 0; k < 30; ++k) {
        // Asked on the map of the shape, with `from` and not with `at`, since the ring has its
        // true form only there.
        if (all[k].isRing() && related(all[k], Shape::point(from.X, from.Y), Relation::contains))
          expected = 0;
        for (const WKSPoint& place : places[k])
          expected = std::min(expected, geodesicDistance(at, place, *world));
      }
      // Distances above 0 and up to 50000 are not checked, since there the gaps between places
      // matter too much. With places 4000 apart the nearest can be 2000 to the side, which at
      // 50000 adds about 2000 * 2000 / 100000 = 40 metres and stays within the 100.
      if (expected == 0) {
        EXPECT_EQ(nearest.distance, 0) << map.code;
      } else if (expected > 50000) {
        EXPECT_NEAR(nearest.distance, expected, 100) << map.code << " " << at.X << " " << at.Y;
      }
    }
  }
}

// Many features share a place, and one lies so far away that the others seem to share one, too.
TEST(KnnIndex, FindsAmongManyInOnePlaceAndBesideAStrayOne) {
  for (const bool inOnePlace : {true, false}) {
    KNN_index_planar index(nullptr, false);
    // Either a pile at (7, 7) or a grid of 100 by 50, where each id has a place of its own.
    const auto pointFor = [&](int i) { return inOnePlace ? makePlace(7, 7) : makePlace(i % 100, i / 100); };
    for (int i = 0; i < 5000; ++i) index.add_feature(i, 0, pointFor(i).get());
    // Doubles near 1e30 are some 1e14 apart, so measured from there the whole grid falls on one
    // value. Features still have to be told apart.
    index.add_feature(-7, 0, makePlace(1e30, -1e30).get());
    index.finish_adding_features();
    KNN_index_base::Iterator_short found;
    for (int i = 0; i < 5000; i += 13) {
      ASSERT_EQ(index.search_neighbourhood(pointFor(i).get(), -1, -1, 1, kAny, found), 1u);
      const Result nearest = found.next();
      EXPECT_EQ(nearest.distance, 0);
      // In a pile any of the 5000 is right; on the grid it has to be the one that was asked for.
      EXPECT_TRUE(inOnePlace || nearest.id == i);
    }
    // A range of 10 reaches nothing but the stray feature itself.
    ASSERT_EQ(index.search_neighbourhood(makePlace(1e30, -1e30).get(), -1, -1, 1, 10, found), 1u);
    EXPECT_EQ(found.next().id, -7);
  }
}

// Turns the index's own exception into its code and lets others through, which then fail the test.
// S_OK means that nothing was thrown.
HRESULT failureOf(const std::function<void()>& call) {
  try {
    call();
  } catch (const KNN_index_base::Exception& exception) {
    return exception.code;
  }
  return S_OK;
}

TEST(KnnIndex, RefusesCallsInTheWrongOrderAndSkipsWhatHasNoPlace) {
  KNN_index_planar index(nullptr, false);
  KNN_index_base::Iterator_short found;
  const auto place = makePlace(1, 2);
  const auto search = [&](IGeometry* query, int k, double maximum) {
    return index.search_neighbourhood(query, -1, -1, k, maximum, found);
  };
  EXPECT_EQ(failureOf([&] { search(place.get(), 1, kAny); }), E_FAIL);
  // Only the first of these three has a place. The null and the empty polygon are taken without an
  // error, but no search finds them.
  index.add_feature(1, -3, place.get());
  index.add_feature(2, 0, nullptr);
  index.add_feature(3, 0, makeGeometry(qiroGeometryPolygon).get());
  index.finish_adding_features();
  EXPECT_EQ(failureOf([&] { index.finish_adding_features(); }), E_FAIL);
  EXPECT_EQ(failureOf([&] { index.add_feature(4, 0, place.get()); }), E_FAIL);

  EXPECT_EQ(search(place.get(), -1, kAny), 1U);
  EXPECT_EQ(found.next().part, -3);
  EXPECT_FALSE(found.has_next());
  // A count of 0, a negative range and an empty query give no results, and are not errors.
  EXPECT_EQ(search(place.get(), 0, kAny), 0U);
  EXPECT_EQ(search(place.get(), 1, -1), 0U);
  EXPECT_EQ(search(makeGeometry(qiroGeometryPoint).get(), 1, kAny), 0U);

  // The part of an excluded feature counts without its sign.
  EXPECT_EQ(index.search_neighbourhood(place.get(), 1, 3, 1, kAny, found), 0U);
  // The feature has part -3, which 2 does not match even without the sign, so it is found again.
  // Leaving out needs both id and part.
  EXPECT_EQ(index.search_neighbourhood(place.get(), 1, 2, 1, kAny, found), 1U);

  KNN_index_geodesic geodesic(nullptr, false);
  EXPECT_EQ(failureOf([&] { geodesic.add_feature(1, 0, place.get()); }), E_FAIL);  // no coordinate system
  KNN_index_planar empty(nullptr, false);
  empty.finish_adding_features();
  EXPECT_EQ(empty.search_neighbourhood(place.get(), -1, -1, 5, kAny, found), 0U);
}

TEST(KnnIndex, AsksAndTellsItsHook) {
  // Lives longer than both indexes, so `destroyed` adds up over the rounds, while `asked` is set
  // back in each.
  struct Hook : KNN_index_base::Progress {
    bool is_cancelled() override { return ++asked, cancel; }
    void index_destroyed() override { ++destroyed; }
    void report_progress(int count) override { reported = count; }
    bool cancel = false;
    int asked = 0, destroyed = 0, reported = 0;
  } hook;
  const auto place = makePlace(0, 0);
  for (const bool cancel : {false, true}) {
    const auto start = std::chrono::steady_clock::now();
    KNN_index_planar index(&hook, false);
    hook.asked = 0;
    hook.cancel = cancel;
    // The time since the start in quarters of a second, rounded down: after 600 ms two questions
    // are allowed. It is a lambda so that each check uses the time at which it is made.
    const auto most = [&] {
      return (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(250);
    };
    for (int i = 0; i < 1000; ++i) index.add_feature(i, 0, place.get());
    EXPECT_LE(hook.asked, most());  // a few times a second, however many features
    // Longer than one interval, so that finishing has to ask at least once, however fast the
    // features were added.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_EQ(failureOf([&] { index.finish_adding_features(); }), cancel ? E_ABORT : S_OK);
    EXPECT_GE(hook.asked, 1);
    EXPECT_LE(hook.asked, most());
    if (cancel) {
      KNN_index_base::Iterator_short found;
      // A cancelled index stays unusable: it can be neither finished again nor searched.
      EXPECT_EQ(failureOf([&] { index.finish_adding_features(); }), E_FAIL);
      EXPECT_EQ(failureOf([&] { index.search_neighbourhood(place.get(), -1, -1, 1, kAny, found); }), E_FAIL);
    }
    EXPECT_GT(hook.reported, 0);
    // The index of this round still exists here, so only those of earlier rounds count: none at
    // first, then one.
    EXPECT_EQ(hook.destroyed, cancel ? 1 : 0);
  }
  EXPECT_EQ(hook.destroyed, 2);
}

// A limit on the size of files stands for a full disk.
TEST(KnnIndex, FailsWhenTheTemporaryDiskIsFull) {
  rlimit before{};
  ::getrlimit(RLIMIT_FSIZE, &before);
  // 5 MB for a file. The hard limit stays as it was, because a process without privileges could
  // not raise it again.
  const rlimit small{5 << 20, before.rlim_max};
  // By default this signal ends the process. When it is ignored, the write fails with an error
  // that the index can pass on.
  const auto signalBefore = std::signal(SIGXFSZ, SIG_IGN);
  ::setrlimit(RLIMIT_FSIZE, &small);
  // Declared outside the block, so the result is checked only after the index is gone and both the
  // limit and the signal are as before.
  HRESULT adding = S_OK;
  {
    KNN_index_planar index(nullptr, false);
    adding = failureOf([&] {
      for (int i = 0; i < 300000; ++i) index.add_feature(i, 0, makePlace(i, i).get());
    });
  }
  ::setrlimit(RLIMIT_FSIZE, &before);
  std::signal(SIGXFSZ, signalBefore);
  EXPECT_TRUE(FAILED(adding));
}

// RssAnon leaves out pages that belong to files, so mapped files do not count. The value follows
// the 8 characters of the label in kB. Without such a line the answer is 0.
long privateMegabytes() {
  std::ifstream status("/proc/self/status");
  std::string line;
  while (std::getline(status, line)) {
    if (line.starts_with("RssAnon:")) return std::stol(line.substr(8)) / 1024;
  }
  return 0;
}

// More features than the budgets hold in memory: runs are merged, and what is found spills too.
TEST(KnnIndex, WorksBeyondItsBudgets) {
  struct Watch : KNN_index_base::Progress {
    // The index asks this again and again while it works, which makes it a probe for the highest
    // use of memory. The comma lets it answer false.
    bool is_cancelled() override { return most = std::max(most, privateMegabytes()), false; }
    void index_destroyed() override {}
    void report_progress(int) override {}
    long most = 0;
  } watch;
  constexpr int kCount = 1400000;
  // Not used when a sanitizer is on, as the only check that needs it is then left out.
  [[maybe_unused]] const long before = privateMegabytes();
  KNN_index_planar index(&watch, false);
  // One point is moved for each feature, so the index must take the coordinates when it is called
  // and cannot rely on the object later.
  const auto place = makePoint(0, 0);
  const auto geometry = query<IGeometry>(place);
  // Neighbours come in far apart.
  const auto numberAt = [](int i) { return static_cast<int>(i * 7919LL % kCount); };
  for (int i = 0; i < kCount; ++i) {
    // The id tells the place: 350505 lies at (505, 350). The check at the end computes distances
    // from this.
    place->PutCoords(numberAt(i) % 1000, numberAt(i) / 1000);
    index.add_feature(numberAt(i), 0, geometry.get());
  }
  index.finish_adding_features();
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  EXPECT_LT(std::max(watch.most, privateMegabytes()) - before, 60);  // of some 150 that were written
#endif
  place->PutCoords(500, 350);
  KNN_index_base::Iterator_short found;
  for (const int k : {5, 70000, -1}) {
    const auto count = static_cast<unsigned int>(k < 0 ? kCount : k);
    ASSERT_EQ(index.search_neighbourhood(geometry.get(), -1, -1, k, kAny, found), count);
    // Sorts before any result: the nearest feature, 350500, is at distance 0 with part 0, and -1
    // is below its id.
    Result last{0, -1, 0};
    for (unsigned int i = 0; i < count; ++i) {
      const Result next = found.next();
      // The order is strict, so a feature given twice in a row would fail as well.
      ASSERT_TRUE(comesBefore(last, next)) << i;
      ASSERT_DOUBLE_EQ(next.distance, std::hypot(next.id % 1000 - 500, next.id / 1000 - 350));
      last = next;
    }
  }
}

TEST(KnnIndex, TwoThreadsSearchTwoIndexes) {
  // Makes everything it uses by itself, so two threads have in common only what the library shares
  // behind the scenes.
  const auto work = [](unsigned seed, double* sum) {
    RandomShapes shapes({0, 0, 80, 80}, 5, seed);
    const auto reference = spatialReferenceOf(4326);
    KNN_index_geodesic index(nullptr, false);
    fill(index, shapes.features(200), reference.get());
    KNN_index_base::Iterator_short found;
    for (int i = 0; i < 50; ++i) {
      index.search_neighbourhood(makeGeometry(shapes.make(kKinds[i % 4]), reference.get()).get(), -1, -1, 5,
                                 kAny, found);
      while (found.has_next()) *sum += found.next().distance;
    }
  };
  double alone[2] = {}, together[2] = {};
  // One after the other first, as the result to compare with.
  for (unsigned i = 0; i < 2; ++i) work(i, &alone[i]);
  std::thread first(work, 0, &together[0]), second(work, 1, &together[1]);
  first.join(), second.join();
  // Exact equality of doubles is right here: the same seed gives the same additions in the same
  // order, so a difference can only come from the other thread.
  EXPECT_EQ(alone[0], together[0]);
  EXPECT_EQ(alone[1], together[1]);
}

}  // namespace
}  // namespace qiro
