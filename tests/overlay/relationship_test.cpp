/*
 * Tests whether one shape selects another by a given relationship, with a tolerance. A
 * SelectingShape is made from a shape and a relationship and then asked about other shapes; asking
 * from the other side with the converse relationship must give the same answer. The cases sit
 * where rounding matters: on slanted lines, at crossings, within the tolerance of an outline, and
 * on outlines with many corners.
 */
#include "src/overlay/relationship.h"

#include <gtest/gtest.h>

#include <cmath>

namespace qiro::test {
namespace {

// An outline of many corners, closed or open.
Shape large(qiroGeometryType type) {
  constexpr int corners = 1'600;
  Shape shape(type);
  shape.beginPart();
  for (int i = 0; i <= corners; ++i) {
    const double angle = -2 * M_PI * (i % corners) / corners, reach = i % 2 ? 1000 : 999;
    shape.add({reach * std::cos(angle), reach * std::sin(angle)});
  }
  return shape;
}

// Shapes that touch the outline at a corner, run along it, cross it, or lie beside, inside or outside.
std::vector<Shape> around(const Shape& outline, qiroGeometryType type) {
  std::vector<Shape> shapes;
  for (std::size_t i = 0; i < 24; ++i) {
    // The highest index used is 64 * 23 + 1 = 1473, so the outline must have more corners than
    // that.
    const WKSPoint at = outline.xy[64 * i], next = outline.xy[64 * i + 1];
    // The outline is centred on the origin, so adding a multiple of a corner moves the place
    // straight outwards or inwards. With i = 5 the segment runs from 1.01 to 0.99 times the corner
    // and crosses the outline; with i = 1 it runs from 1.01 to 1.03 and stays outside.
    const double way[] = {0, 0.01, -0.01, -0.5};
    const WKSPoint from = at + way[i % 4] * at,
                   to = i % 3 == 0 ? next : from + (i % 3 == 1 ? 0.02 : -0.02) * at;
    Shape shape(type);
    if (shape.hasParts()) shape.beginPart();
    shape.add(from);
    if (shape.hasParts()) shape.add(to);
    // A third corner turns the segment into a thin triangle. It can run either way round, hence
    // the simplifying below.
    if (shape.isRing()) shape.add({from.X + 0.3, from.Y + 0.4}), shape.add(from);
    shapes.push_back(shape.isRing() ? simplified(shape) : shape);
  }
  return shapes;
}

// Where a line crosses itself it has a place that numbers only come near to.
TEST(Relationships, SegmentsAreSharedThoughTheLineCrossesItselfThere) {
  const auto line = [](std::initializer_list<WKSPoint> places) {
    Shape shape(qiroGeometryPolyline);
    shape.beginPart();
    for (const WKSPoint& place : places) shape.add(place);
    return shape;
  };
  // The last segment of the first line crosses its first one near (2.07, 0.68), inside the stretch
  // that the plain line shares. The plain line runs the other way, which must not matter. The
  // third line meets them in the point (3, 1) alone, which is no shared segment.
  const Shape crossed = line({{0.1, 0}, {3, 1}, {3, 0}, {0, 2.2}}), plain = line({{3, 1}, {0.1, 0}}),
              other = line({{3, 1}, {0, 5}});
  for (const double tolerance : {0.0, 0.001}) {
    const Relationship sharing{LocationMethod::shareALineSegment, 0, tolerance};
    EXPECT_TRUE(SelectingShape(crossed, sharing).selects(plain)) << tolerance;
    EXPECT_TRUE(SelectingShape(plain, sharing).selects(crossed)) << tolerance;
    EXPECT_FALSE(SelectingShape(crossed, sharing).selects(other)) << tolerance;
  }
}

TEST(Relationships, HoldOnSlantedLinesToo) {
  const auto line = [](WKSPoint from, WKSPoint to) {
    Shape shape(qiroGeometryPolyline);
    shape.beginPart();
    shape.add(from), shape.add(to);
    return shape;
  };
  const Shape road = line({0.1, 0}, {3.1, 1});
  // One third along the road the exact y is 1/3, which a double only comes near to. A stop 1e-9
  // from the end counts as the end, which is not completely within, and y = 0.35 is 0.017 off the
  // road, beyond the tolerance.
  const std::pair<Shape, bool> cases[] = {{Shape::point(1.1, 1 / 3.0), true},
                                          {line({1.1, 1 / 3.0}, {2.4, 2.3 / 3}), true},
                                          {Shape::point(3.1, 1 - 1e-9), false},
                                          {line({1.1, 1 / 3.0}, {3.1, 1 - 1e-9}), false},
                                          {Shape::point(1.1, 0.35), false}};
  for (const auto& [stop, isOnIt] : cases) {
    const Relationship within{LocationMethod::completelyWithin, 0, 0.001};
    EXPECT_EQ(SelectingShape(road, within).selects(stop), isOnIt) << stop.xy.back().X;
    EXPECT_EQ(SelectingShape(stop, *converseOf(within)).selects(road), isOnIt) << stop.xy.back().X;
  }
}

// Whether numbers put it just inside or just outside.
TEST(Relationships, LeaveOutPointsOnASlantedOutline) {
  Shape lot(qiroGeometryPolygon);
  lot.beginPart();
  for (const WKSPoint corner : {WKSPoint{0.1, 0}, {0.1, 1}, {3.1, 1}, {0.1, 0}}) lot.add(corner);
  const Relationship within{LocationMethod::withinClementini, 0, 0.001};
  // Positive values lead into the lot. A billionth is far below the tolerance of 0.001 and so
  // still counts as on the outline; 0.01 is clearly inside.
  for (const double inwards : {-1e-9, 1e-9, 0.01}) {
    const Shape tree = Shape::point(1.1, 1 / 3.0 + inwards);
    EXPECT_EQ(SelectingShape(lot, within).selects(tree), inwards == 0.01) << inwards;
    EXPECT_EQ(SelectingShape(tree, *converseOf(within)).selects(lot), inwards == 0.01) << inwards;
  }
}

// What is asked once is answered by the whole shape, what is asked often by a part of it.
TEST(Relationships, OfALargeShapeAreThoseOfItsParts) {
  constexpr double tolerance = 0.002;
  // Counts the pairs that do select, since two ways of answering would also agree if both refused
  // everything.
  int held = 0;
  for (const auto first : {qiroGeometryPolygon, qiroGeometryPolyline}) {
    const Shape outline = large(first);
    for (const auto second : {qiroGeometryPolygon, qiroGeometryPolyline, qiroGeometryPoint}) {
      const std::vector<Shape> others = around(outline, second);
      for (int method = 0; method <= static_cast<int>(LocationMethod::crossedByTheOutline); ++method) {
        // In place of the relationship in space: within a distance.
        const bool isDistance = method == static_cast<int>(LocationMethod::intersect3D);
        // The distance of 5 tells the places apart: those moved by 0.01 of a corner start about 10
        // away from it.
        const Relationship relationship{
            isDistance ? LocationMethod::intersect : static_cast<LocationMethod>(method),
            isDistance ? 5.0 : 0.0, tolerance};
        // This one is kept for all the shapes in the loop, while a new one is made below for a
        // single question. Both must agree.
        const SelectingShape often(outline, relationship);
        for (std::size_t i = 0; i < others.size(); ++i) {
          SCOPED_TRACE(std::to_string(first) + " " + std::to_string(second) + " " + std::to_string(method) +
                       " " + std::to_string(i));
          const bool selects = SelectingShape(outline, relationship).selects(others[i]);
          held += selects;
          EXPECT_EQ(often.selects(others[i]), selects);
          const bool isSelected = SelectingShape(others[i], *converseOf(relationship)).selects(outline);
          EXPECT_EQ(isSelected, selects) << "from the other side";
        }
      }
    }
  }
  EXPECT_GT(held, 200);
}

// With few and with many corners of the square: they are looked for in two ways.
TEST(Relationships, OfOutlinesHoldWhereTheyMeetInVertices) {
  struct Case {
    const char* line;
    WKSPoint from, to;
    bool touches, shares;
  };
  constexpr Case cases[] = {{"ends on a side", {10, 5.01}, {15, 5.01}, true, false},
                            {"passes a corner", {5, 15}, {15, 5}, true, false},
                            {"runs along a side", {10, 2}, {10, 8}, true, true},
                            {"runs along it nearly", {10.0005, 2}, {10.0005, 8}, true, true},
                            {"runs beside it", {10.01, 2}, {10.01, 8}, false, false},
                            {"crosses a side", {5, 5.01}, {15, 5.02}, false, false}};
  // A step of 10 gives 4 corners, a step of 0.05 gives 200 on a side and 800 in all.
  for (const double step : {10.0, 0.05}) {
    Shape square(qiroGeometryPolygon);
    square.beginPart();
    // Rounded and not cut, so that a quotient just below 200 does not lose a step.
    const int steps = static_cast<int>(std::lround(10 / step));
    const WKSPoint corners[] = {{0, 0}, {0, 10}, {10, 10}, {10, 0}, {0, 0}};
    for (int side = 0; side < 4; ++side) {
      // Stops before the end of the side, because the next side begins with that corner. The
      // closing corner is added after the loops.
      for (int i = 0; i < steps; ++i)
        square.add(corners[side] + (static_cast<double>(i) / steps) * (corners[side + 1] - corners[side]));
    }
    square.add({0, 0});
    const SelectingShape touching(square, {LocationMethod::boundaryTouches, 0, 0.001}),
        sharing(square, {LocationMethod::shareALineSegment, 0, 0.001});
    for (const auto& [name, from, to, touches, shares] : cases) {
      SCOPED_TRACE(name);
      Shape line(qiroGeometryPolyline);
      line.beginPart(), line.add(from), line.add(to);
      EXPECT_EQ(touching.selects(line), touches);
      EXPECT_EQ(sharing.selects(line), shares);
    }
  }
}

}  // namespace
}  // namespace qiro::test
