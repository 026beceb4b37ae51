// Overlays of many things in one place.
#include <cmath>

#include "benchmarks/growth/race.h"
#include "benchmarks/layers.h"

using namespace qiro;

namespace {

double erased(const std::vector<Shape>& first, const std::vector<Shape>& second) {
  Layers layers(first, second);
  return byEngine(layers, te_rest);
}

// As many points as a polygon has corners.
const GrowthRace points("overlay_points", 100'000, [](int size) {
  Shape star(qiroGeometryPolygon);
  star.beginPart();
  for (int i = 0; i < size; ++i) {
    const double angle = -2 * M_PI * i / size, reach = 400 + 50 * std::sin(40 * angle);
    star.add({500 + reach * std::cos(angle), 500 + reach * std::sin(angle)});
  }
  star.append(star, 0);
  std::vector<Shape> places;
  for (int i = 0; i < size; ++i) places.push_back(Shape::point(i % 997, i % 1009));
  return erased(places, {star});
});

}  // namespace
