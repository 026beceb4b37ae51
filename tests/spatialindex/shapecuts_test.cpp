/*
 * Checks that the part ShapeCuts takes from a large polygon around a box intersects a small shape
 * there just as the whole does, with far fewer vertices.
 */
#include "src/spatialindex/shapecuts.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/geometry/operations.h"

namespace qiro::Geometry_index {
namespace {

Shape star(WKSPoint center, double radius, int corners) {
  Shape shape(qiroGeometryPolygon);
  shape.beginPart();
  for (int i = 0; i <= corners; ++i) {
    // The corner count must be even: the last vertex repeats the angle of the first, but its reach
    // depends on i, so an odd count would leave the ring open.
    const double angle = -2 * M_PI * (i % corners) / corners, reach = i % 2 ? radius : 0.999 * radius;
    shape.add({center.X + reach * std::cos(angle), center.Y + reach * std::sin(angle)});
  }
  return shape;
}

TEST(ShapeCuts, LackNothingOfWhatLiesInABox) {
  const Shape whole = star({0, 0}, 10, 2500);
  ShapeCuts cuts;
  std::size_t most = 0;
  for (int i = 0; i < 400; i += 17) {
    const Shape small = star({i % 20 - 10.0, i / 20 - 10.0}, i % 3 ? 0.3 : 4, 10);
    const Shape& part = cuts.around(whole, small.extent());
    // Only the small stars count towards the limit; the wide ones may need more of the outline.
    if (i % 3) most = std::max(most, part.size());
    EXPECT_NEAR(areaOf(intersectionOf(small, part, 2)), areaOf(intersectionOf(small, whole, 2)), 1e-9) << i;
  }
  EXPECT_LE(most, 1000U);
}

}  // namespace
}  // namespace qiro::Geometry_index
