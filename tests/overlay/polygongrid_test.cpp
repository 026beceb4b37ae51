/*
 * Tests a grid that quickly tells which one polygon lies around a box, or that none does, and may
 * also leave the question open. Random shapes are put into the grid, and its definite answers are
 * compared with the exact geometric relations. An undecided answer is never wrong, so a separate
 * count makes sure that enough questions are decided.
 */
#include "src/overlay/polygongrid.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/geometry/operations.h"

namespace qiro::test {
namespace {

// Stars, some with a hole or a second part, far from the origin, where coordinates are coarse.
Shape star(WKSPoint middle, double radius, int corners, bool hole) {
  Shape shape(qiroGeometryPolygon);
  const auto addRing = [&](WKSPoint at, double reach, bool inner) {
    shape.beginPart(inner);
    for (int i = 0; i <= corners; ++i) {
      // The outer ring and the hole run in opposite directions. Taking i modulo corners repeats
      // the first point exactly, so the ring closes without rounding; corners must be even for the
      // last reach to be 0.6 again.
      const double angle = (inner ? 2 : -2) * M_PI * (i % corners) / corners, part = i % 2 ? 1 : 0.6;
      shape.add({at.X + reach * part * std::cos(angle), at.Y + reach * part * std::sin(angle)});
    }
  };
  addRing(middle, radius, false);
  if (hole) {
    addRing(middle, radius / 3, true);
    addRing({middle.X + 2.5 * radius, middle.Y}, radius / 4, false);
  }
  return shape;
}

TEST(PolygonGrid, NeverClaimsWhatIsNotSo) {
  std::mt19937 random(3);
  const auto number = [&](double low, double high) {
    return std::uniform_real_distribution(low, high)(random);
  };
  // Near 5e6 neighbouring doubles are about 1e-9 apart, which is a millionth of the small area and
  // makes rounding count.
  for (const double size : {1000.0, 0.001}) {
    const WKSEnvelope area{5e6, 5e6, 5e6 + size, 5e6 + size};
    const auto place = [&] { return WKSPoint{number(area.XMin, area.XMax), number(area.YMin, area.YMax)}; };
    std::vector<Shape> polygons;
    PolygonGrid grid(area, 60);
    for (std::uint32_t i = 0; i < 60; ++i) {
      polygons.push_back(
          star(place(), number(0.01, 0.12) * size, 4 + 2 * static_cast<int>(number(0, 8)), i % 3 == 0));
      // Among 60 shapes, three are lines and three are known to the grid by their extent alone.
      if (i % 20 == 9) polygons.back().type = qiroGeometryPolyline;
      if (i % 20 == 19)
        grid.addUnknown(polygons.back().extent());
      else
        grid.add(i, polygons.back());
    }
    int inside = 0, outside = 0;
    for (int i = 0; i < 4000; ++i) {
      const WKSPoint at = place();
      // Even rounds ask about a point, odd ones about a box.
      const double width = number(0, 0.02) * size * (i % 2), height = number(0, 0.02) * size * (i % 2);
      const WKSEnvelope box{at.X, at.Y, at.X + width, at.Y + height};
      const std::uint32_t answer = grid.around(box);
      if (answer == PolygonGrid::kUndecided) continue;
      const Shape asked = width > 0 ? Shape::envelope(box) : Shape::point(at.X, at.Y);
      // With kNone no index matches, so none of the shapes may touch the box.
      for (std::uint32_t k = 0; k < polygons.size(); ++k) {
        if (k == answer)
          ASSERT_TRUE(related(polygons[k], asked, Relation::contains));
        else
          ASSERT_FALSE(related(polygons[k], asked, Relation::intersects));
      }
      ++(answer == PolygonGrid::kNone ? outside : inside);
    }
    EXPECT_GT(std::min(inside, outside), size > 1 ? 500 : 0);
  }
}

TEST(PolygonGrid, GivesUpWhereEverythingIsCovered) {
  const WKSEnvelope area{0, 0, 100, 100};
  PolygonGrid grid(area, 100);
  // A place inside a hundred polygons has no single answer, and a grid made without an area has
  // none either.
  for (std::uint32_t i = 0; i < 100; ++i) grid.add(i, Shape::envelope(area));
  EXPECT_EQ(grid.around({50, 50, 50, 50}), PolygonGrid::kUndecided);
  EXPECT_EQ(PolygonGrid().around({50, 50, 50, 50}), PolygonGrid::kUndecided);
}

}  // namespace
}  // namespace qiro::test
