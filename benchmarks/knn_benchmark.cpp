// Finds the 10 nearest of many points for 100,000 places, building the index included, and compares with the
// bulk-loaded R-tree of Boost.Geometry doing the same; then on the ellipsoid. Shows how the time grows from
// 10,000 to 10,000,000 points, which go one by one through the index's public calls. At last the nearest house of a
// town for places that lie far away from it, on the ellipsoid as Boost.Geometry has it, too.
#include <boost/geometry.hpp>
#include <boost/geometry/geometries/point.hpp>
#include <boost/geometry/index/rtree.hpp>
#include <random>

#include "benchmarks/measure.h"
#include "platform/geometry/geometry.h"
#include "qiro/spatialindex/knnindex.h"

using namespace qiro;

namespace {

// Races the nearest-neighbour indexes against Boost's R-tree on the same random data. Each
// contender returns the sum of the distances it found, which lets the planar results and those for
// far houses be checked against Boost's. main first runs the far houses, then the growing point
// sets, and ends with 1 at the first disagreement. Times are the best of three rounds, and a ratio
// above 1 means slower than Boost.
constexpr int kNearest = 10;
const int kQueries = sized(100000, 100);

// Random places in longitude and latitude; the planar index takes them as plain coordinates.
std::vector<WKSPoint> places(int count, unsigned seed) {
  // A fixed seed gives the same places on each run. Callers use different seeds for points and
  // queries, or the queries would begin with the points themselves.
  std::mt19937_64 random(seed);
  std::uniform_real_distribution<double> longitude(-180, 180), latitude(-80, 80);
  std::vector<WKSPoint> result(static_cast<std::size_t>(count));
  for (WKSPoint& at : result) at = {longitude(random), latitude(random)};
  return result;
}

// Building and searching are both inside the caller's timer. Index may be the planar or the
// geodesic one, as both have the same calls.
template <class Index>
double sumOfDistances(const std::vector<WKSPoint>& points, const std::vector<WKSPoint>& queries) {
  Index index(nullptr, false);
  // One point object is moved from place to place, and `geometry` is another interface of it. The
  // index therefore has to take the coordinates during add_feature; if it kept only the pointer,
  // all features would end up at the last place.
  const auto place = makePoint(0, 0, spatialReferenceOf(4326).get());
  const auto geometry = query<IGeometry>(place);
  std::int32_t id = 0;
  for (const WKSPoint at : points) {
    place->PutCoords(at.X, at.Y);
    index.add_feature(id++, 0, geometry.get());
  }
  // Has to come after the last feature and before the first search.
  index.finish_adding_features();
  double sum = 0;
  KNN_index_base::Iterator_short nearest;
  for (const WKSPoint at : queries) {
    place->PutCoords(at.X, at.Y);
    index.search_neighbourhood(geometry.get(), -1, -1, kNearest, 1e30, nearest);
    while (nearest.has_next()) sum += nearest.next().distance;
  }
  return sum;
}

double sumWithBoost(const std::vector<WKSPoint>& points, const std::vector<WKSPoint>& queries) {
  namespace bg = boost::geometry;
  using Point = bg::model::point<double, 2, bg::cs::cartesian>;
  using Value = std::pair<Point, int>;
  std::vector<Value> values;
  values.reserve(points.size());
  // The size is read before the element is added, so the numbers run from 0, like the ids in
  // sumOfDistances.
  for (const WKSPoint at : points) values.emplace_back(Point(at.X, at.Y), static_cast<int>(values.size()));
  // Building from a whole range lets Boost pack the tree at once, which is its fast way, instead
  // of inserting value by value.
  const bg::index::rtree<Value, bg::index::quadratic<16>> tree(values.begin(), values.end());
  double sum = 0;
  std::vector<Value> nearest;
  for (const WKSPoint at : queries) {
    nearest.clear();
    tree.query(bg::index::nearest(Point(at.X, at.Y), kNearest), std::back_inserter(nearest));
    // distance gives the real distance and not its square, so this sum can be compared with that
    // of the index.
    for (const Value& value : nearest) sum += bg::distance(value.first, Point(at.X, at.Y));
  }
  return sum;
}

// Houses of some ten metres, between 48.1 and 48.2 degrees north.
std::vector<WKSEnvelope> houses(int count) {
  std::mt19937_64 random(3);
  // In degrees: 5e-5 to 2e-4 are about 5.6 to 22 metres from south to north, and the town's 0.1 is
  // about 11 km.
  std::uniform_real_distribution<double> place(0, 0.1), size(5e-5, 2e-4);
  std::vector<WKSEnvelope> result(static_cast<std::size_t>(count));
  for (WKSEnvelope& house : result) {
    const double x = 16.3 + place(random), y = 48.1 + place(random);
    house = {x, y, x + size(random), y + size(random)};
  }
  return result;
}

// Once the houses are indexed: they are searched far more often than that.
struct Searched {
  double sum = 0, time = 0;
};

Searched searchHouses(const std::vector<WKSEnvelope>& houses, const std::vector<WKSPoint>& towns) {
  KNN_index_geodesic index(nullptr, false);
  const auto reference = spatialReferenceOf(4326);
  std::int32_t id = 0;
  for (const WKSEnvelope& house : houses)
    index.add_feature(id++, 0, makeGeometry(Shape::envelope(house), reference.get()).get());
  index.finish_adding_features();
  Searched searched;
  // The timer starts after the index is finished, but includes making a geometry for each town,
  // since the public call needs one.
  searched.time = seconds([&] {
    KNN_index_base::Iterator_short nearest;
    for (const WKSPoint at : towns) {
      const auto town = makeGeometry(Shape::point(at.X, at.Y), reference.get());
      index.search_neighbourhood(town.get(), -1, -1, 1, 1e30, nearest);
      // Taken without asking has_next, so there must be at least one house. The same holds for
      // nearest[0] in the Boost version.
      searched.sum += nearest.next().distance;
    }
  });
  return searched;
}

Searched searchHousesWithBoost(const std::vector<WKSEnvelope>& houses, const std::vector<WKSPoint>& towns) {
  namespace bg = boost::geometry;
  using Point = bg::model::point<double, 2, bg::cs::geographic<bg::degree>>;
  using Box = bg::model::box<Point>;
  std::vector<Box> values;
  for (const WKSEnvelope& house : houses)
    values.emplace_back(Point(house.XMin, house.YMin), Point(house.XMax, house.YMax));
  const bg::index::rtree<Box, bg::index::quadratic<16>> tree(values.begin(), values.end());
  Searched searched;
  searched.time = seconds([&] {
    std::vector<Box> nearest;
    for (const WKSPoint at : towns) {
      nearest.clear();
      tree.query(bg::index::nearest(Point(at.X, at.Y), 1), std::back_inserter(nearest));
      searched.sum += bg::distance(Point(at.X, at.Y), nearest[0]);
    }
  });
  return searched;
}

// False when the two disagree.
bool raceToFarHouses() {
  const auto town = houses(sized(10000, 500));
  auto towns = places(sized(780, 20), 4);
  // Squeezes the world's range into longitudes -10 to 30 and latitudes 37 to about 59.9: 0, 0
  // becomes 10, 48.43, some six degrees west of the houses.
  for (WKSPoint& at : towns) at = {-10 + (at.X + 180) / 9, 37 + (at.Y + 80) / 7};  // of Europe
  Searched ours, theirs;
  double time = 1e9, boost = 1e9;
  for (int round = 0; round < 3; ++round) {
    // The assignment inside keeps the sum for the check below, while min keeps the best time. The
    // sum is the same in each round, as the data are.
    time = std::min(time, (ours = searchHouses(town, towns)).time);
    boost = std::min(boost, (theirs = searchHousesWithBoost(town, towns)).time);
  }
  std::printf("%zu towns to %zu houses far away: %.3f s, Boost.Geometry %.3f s\n", towns.size(), town.size(),
              time, boost);
  std::printf("race knn_far_crowd ratio %.2f goal 2.00\n", time / boost);
  // Allows one part in 10,000, far more than the planar check in main, because distances on an
  // ellipsoid depend on the method of calculation.
  if (std::fabs(ours.sum - theirs.sum) <= 1e-4 * theirs.sum) return true;
  std::printf("The distances differ: %.9g, %.9g\n", ours.sum, theirs.sum);
  return false;
}

}  // namespace

int main() {
  if (!raceToFarHouses()) return 1;
  const auto queries = places(kQueries, 2);
  for (const int count : {10000, 100000, 1000000, 10000000}) {
    // Ends the growth early when sized gives its smaller value: 10,000 points still run, 100,000
    // exceed the limit. At full size the two are equal and all four counts run.
    if (count > sized(count, 10000)) break;
    const auto points = places(count, 1);
    double ours = 0, theirs = 0;
    // The best of three: other programs disturb.
    double planar = 1e9, geodesic = 1e9, boost = 1e9;
    for (int round = 0; round < 3; ++round) {
      planar = std::min(planar, seconds([&] { ours = sumOfDistances<KNN_index_planar>(points, queries); }));
      boost = std::min(boost, seconds([&] { theirs = sumWithBoost(points, queries); }));
      geodesic = std::min(geodesic, seconds([&] { sumOfDistances<KNN_index_geodesic>(points, queries); }));
    }
    // Both sides use the plain planar formula, so only rounding and the order of adding may
    // differ: one part in 1e9.
    if (std::fabs(ours - theirs) > 1e-9 * theirs) {
      std::printf("The distances differ: %.9g, %.9g\n", ours, theirs);
      return 1;
    }
    std::printf("%8d points: planar %.2f s, geodesic %.2f s, Boost.Geometry %.2f s\n", count, planar,
                geodesic, boost);
    // Only the million points are held to a goal; the other counts just show the growth.
    if (count == 1000000) {
      std::printf("race knn_planar ratio %.2f goal 1.00\n", planar / boost);
      std::printf("race knn_geodesic ratio %.2f goal 2.00\n", geodesic / boost);
    }
  }
}
