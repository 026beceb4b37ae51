// Intersects layers of polygons through the topology engine, and compares with what GEOS needs for the same
// pairs by itself: an STR tree over one layer, an intersection for every pair of boxes that meet, nothing
// checked, read or written. Then the whole tool, rows read and written.
#include <geos_c.h>

#include <cmath>
#include <random>

#include "benchmarks/layers.h"
#include "platform/geometry/geosshapes.h"
#include "platform/geometry/operations.h"

using namespace qiro;

namespace {

// Polygons around the points of a grid, so wide that neighbours overlap, with bays within bays.
std::vector<Shape> polygons(int side, int corners, double reach, unsigned seed) {
  std::mt19937 random(seed);
  std::uniform_real_distribution<double> part(0, 1);
  std::vector<Shape> result;
  const double step = 1000.0 / side;
  for (int cell = 0; cell < side * side; ++cell) {
    const double x = (cell % side + part(random)) * step, y = (cell / side + part(random)) * step;
    const double turn = 2 * M_PI * part(random);
    Shape shape(qiroGeometryPolygon);
    shape.beginPart();
    for (int i = 0; i < corners; ++i) {
      const double angle = -2 * M_PI * i / corners;
      double distance = 1;
      for (int bays = 3; bays < corners / 4; bays *= 5)
        distance += 0.6 / bays * std::sin(bays * angle + turn);
      shape.add(
          {x + reach * step * distance * std::cos(angle), y + reach * step * distance * std::sin(angle)});
    }
    shape.append(shape, 0);
    result.push_back(std::move(shape));
  }
  return result;
}

double pairByPair(const std::vector<Shape>& first, const std::vector<Shape>& second, double& area) {
  using namespace geos;
  std::vector<Geometry> a, b;
  for (const Shape& shape : first) a.push_back(toGeos(shape));
  for (const Shape& shape : second) b.push_back(toGeos(shape));
  return seconds([&] {
    GEOSSTRtree* const tree = GEOSSTRtree_create_r(engine(), 10);
    for (Geometry& each : b) GEOSSTRtree_insert_r(engine(), tree, each.get(), each.get());
    for (const Geometry& each : a) {
      std::vector<GEOSGeometry*> met;
      const auto take = [](void* item, void* list) {
        static_cast<std::vector<GEOSGeometry*>*>(list)->push_back(static_cast<GEOSGeometry*>(item));
      };
      GEOSSTRtree_query_r(engine(), tree, each.get(), take, &met);
      for (const GEOSGeometry* other : met) {
        const Geometry shared(GEOSIntersection_r(engine(), each.get(), other));
        double size = 0;
        GEOSArea_r(engine(), shared.get(), &size);
        area += size;
      }
    }
    GEOSSTRtree_destroy_r(engine(), tree);
  });
}

void compare(const char* name, const std::vector<Shape>& first, const std::vector<Shape>& second) {
  double theirArea = 0;
  Layers layers(first, second);
  const double ours = byEngine(layers, te_pieces), theirs = pairByPair(first, second, theirArea);
  std::printf("%s: %.2f s, GEOS pair by pair %.2f s (areas %.1f and %.1f)\n", name, ours, theirs, layers.area,
              theirArea);
  std::printf("race overlay_%s ratio %.2f goal 1.00\n", name, ours / theirs);
}

// A row of small squares over the lower edge of a large polygon, whose corners lie on `width` of its 1000:
// those that crowd somewhere must cost nothing elsewhere.
double rowOverLarge(double width) {
  const int corners = sized(20'000, 200), squares = sized(4'000, 40);
  Shape large(qiroGeometryPolygon);
  large.beginPart();
  for (const WKSPoint& at : {WKSPoint{0, 0}, WKSPoint{0, 500}, WKSPoint{1000, 500}, WKSPoint{1000, 0}})
    large.add(at);
  for (int i = 1; i < corners; ++i)
    large.add({width * (1 - static_cast<double>(i) / corners), i % 2 ? 0.01 : 0});
  large.add({0, 0});
  std::vector<Shape> row;
  for (int i = 0; i < squares; ++i) {
    const double x = i * 1000.0 / squares;
    Shape& square = row.emplace_back(qiroGeometryPolygon);
    square.beginPart();
    for (const WKSPoint& at : {WKSPoint{x, -0.1}, WKSPoint{x, 0.1}, WKSPoint{x + 0.2, 0.1},
                               WKSPoint{x + 0.2, -0.1}, WKSPoint{x, -0.1}})
      square.add(at);
  }
  const std::vector<Shape> one{large};
  Layers layers(row, one);
  return byEngine(layers, te_pieces);
}

}  // namespace

int main(int count, char** arguments) {
  const int side = count > 1 ? std::atoi(arguments[1]) : sized(200, 20);
  compare("neighbours", polygons(side, 50, 0.7, 1), polygons(side, 50, 0.7, 2));
  if (count > 2) return 0;
  compare("manyinfew", polygons(side, 20, 0.5, 1), polygons(side / 20, 5000, 0.7, 2));
  compare("fewovermany", polygons(side / 20, 5000, 0.7, 1), polygons(side, 20, 0.5, 2));
  std::printf("race overlay_crowdedcorners ratio %.2f goal 4.00\n", rowOverLarge(100) / rowOverLarge(1000));
}
