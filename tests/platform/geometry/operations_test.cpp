// Relations and set operations as tables of cases.
#include "platform/geometry/operations.h"

#include <gtest/gtest.h>

#include "platform/geometry/boxindex.h"
#include "platform/geometry/pointset.h"
#include "platform/geometry/wkb.h"

namespace qiro {
namespace {

Shape wkt(const char* text) {
  Shape shape;
  EXPECT_TRUE(readWkt(text, shape)) << text;
  return shape;
}

constexpr const char* kSquare = "POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))";

TEST(Relations, HoldForTheseAndNoOthers) {
  // One pair of shapes with the letters of the relations that hold from a to b. A letter left out
  // is checked too and must be false, so each row gives seven answers, asked once of related() and
  // once of the prepared shape.
  struct Case {
    const char *a, *b;
    const char* holds;  // contains, within, touches, crosses, overlaps, equals, disjoint
  };
  const Case cases[] = {
      {kSquare, "POLYGON ((2 2, 3 2, 3 3, 2 2))", "c"},
      {"POINT (5 5)", kSquare, "w"},
      {"POINT (10 5)", kSquare, "t"},  // a point on the outline is not within
      {"LINESTRING (-5 5, 15 5)", kSquare, "x"},
      {"LINESTRING (0 0, 10 0)", kSquare, "t"},
      {kSquare, "POLYGON ((5 5, 15 5, 15 15, 5 15, 5 5))", "o"},
      {kSquare, "POLYGON ((10 10, 10 0, 0 0, 0 10, 10 10))", "cwe"},
      {kSquare, "POLYGON ((20 0, 30 0, 30 10, 20 0))", "d"},
      {kSquare, "POLYGON EMPTY", "d"},
      {"MULTIPOINT (1 1, 20 20)", kSquare, "x"},
      {"POINT Z (5 5 100)", kSquare, "w"},  // heights play no part
      {"LINESTRING (0 0, 2 2)", "LINESTRING (0 2, 2 0)", "x"},
      {"LINESTRING (0 0, 2 0)", "LINESTRING (1 0, 3 0)", "o"},
  };
  const std::pair<char, Relation> relations[] = {
      {'c', Relation::contains}, {'w', Relation::within}, {'t', Relation::touches}, {'x', Relation::crosses},
      {'o', Relation::overlaps}, {'e', Relation::equals}, {'d', Relation::disjoint}};
  for (const Case& each : cases) {
    const Shape a = wkt(each.a), b = wkt(each.b);
    const PreparedShape prepared(a);
    for (const auto& [letter, relation] : relations) {
      const bool expected = std::string_view(each.holds).find(letter) != std::string_view::npos;
      EXPECT_EQ(related(a, b, relation), expected) << each.a << " " << letter << " " << each.b;
      EXPECT_EQ(prepared.related(b, relation), expected)
          << "prepared " << each.a << " " << letter << " " << each.b;
    }
  }
}

// Shapes of many points are compared in another way than those of few.
TEST(PreparedShapes, TellWhatIsNear) {
  // The distance is that between the nearest places, and 0 for shapes that touch or lie inside one
  // another. Corner (13, 14) is 3 and 4 away from corner (10, 10), which makes 5.
  const struct {
    const char* other;
    double distance;
  } cases[] = {{"POLYGON ((13 14, 20 14, 20 20, 13 14))", 5},
               {"LINESTRING (12 -5, 12 15)", 2},
               {"POLYGON ((10 0, 20 0, 20 10, 10 10, 10 0))", 0},
               {"POLYGON ((4 4, 5 4, 5 5, 4 4))", 0},
               {"POLYGON ((-9 -9, 20 -9, 20 20, -9 20, -9 -9))", 0}};
  for (const auto& [other, distance] : cases) {
    // A length of 1000 exceeds all sides and leaves the outlines with few points, while 0.1 cuts a
    // side of 10 into about 100 pieces.
    for (const double length : {1000., 0.1}) {
      const PreparedShape square(densified(wkt(kSquare), length));
      const Shape shape = densified(wkt(other), length);
      EXPECT_TRUE(square.isWithin(shape, distance)) << other << length;
      // The limit itself counts as within, and a hundredth less does not. The first condition
      // keeps touching shapes from being asked about a negative distance.
      EXPECT_FALSE(distance > 0 && square.isWithin(shape, distance - 0.01)) << other << length;
    }
  }
}

TEST(SetOperations, KeepHeightsAndTakeNothing) {
  const Shape nothing = wkt("POLYGON EMPTY"), square = wkt(kSquare);
  EXPECT_TRUE(intersectionOf(square, nothing).isEmpty());
  EXPECT_EQ(areaOf(unionOf(square, nothing)), 100);
  EXPECT_EQ(areaOf(differenceOf(square, nothing)), 100);
  EXPECT_EQ(areaOf(symmetricDifferenceOf(nothing, square)), 100);
  // Height rises from 0 to 20 while x runs from -10 to 10, so the clipped line needs an
  // interpolated height of 10 where it enters at x = 0.
  const Shape slope = intersectionOf(wkt("LINESTRING Z (-10 5 0, 10 5 20)"), square);
  ASSERT_TRUE(slope.hasZ);
  double low = 0, high = 0;
  Shape::range(slope.z, low, high);
  EXPECT_EQ(low, 10);  // where the line enters
  EXPECT_EQ(high, 20);
}

TEST(SetOperations, RefuseInvalidPolygonsByPlace) {
  const Shape bowtie = wkt("POLYGON ((0 0, 10 10, 10 0, 0 10, 0 0))"), square = wkt(kSquare);
  const Shape flat = wkt("MULTIPOLYGON (((0 0, 9 0, 9 9, 0 0)), ((30 40, 31 41, 30 40)))");
  // Gives back the words of the Failure that the operation throws. Without a throw the result
  // holds no coordinates, so the searches for a place below fail.
  const auto words = [](auto operation) -> std::wstring {
    try {
      operation();
    } catch (const Failure& error) {
      return error.words;
    }
    return L"no error";
  };
  EXPECT_NE(words([&] { intersectionOf(bowtie, square); }).find(L"(5, 5)"), std::wstring::npos);
  EXPECT_NE(words([&] { unionOfAll({square, bowtie}); }).find(L"(5, 5)"), std::wstring::npos);
  // The second part runs from (30, 40) to (31, 41) and back and encloses nothing. It is named by
  // its first point.
  EXPECT_NE(words([&] { differenceOf(square, flat); }).find(L"(30, 40)"), std::wstring::npos);
  // Repair leaves two triangles of 25 each, left and right of the crossing. From flat only the
  // triangle of 9 * 9 / 2 = 40.5 remains.
  EXPECT_DOUBLE_EQ(areaOf(intersectionOf(simplified(bowtie), square)), 50);
  EXPECT_DOUBLE_EQ(areaOf(differenceOf(square, simplified(flat))), 100 - 40.5);
}

TEST(Operations, KeepWhatTwoPartsCoverWhenTheyRepair) {
  // Two squares of 100 share 25, so the repaired shape covers 175. Counting by even and odd would
  // drop the shared part and leave 150.
  const Shape parts = wkt("MULTIPOLYGON (((0 0, 10 0, 10 10, 0 10, 0 0)), ((5 5, 15 5, 15 15, 5 15, 5 5)))");
  EXPECT_DOUBLE_EQ(areaOf(simplified(parts)), 175);
  // A single ring that winds twice around (5, 5): a ray from there to the right meets the sides at
  // x = 10 and x = 14, both running upwards. The doubly covered place must stay inside.
  const Shape loop = wkt("POLYGON ((0 0, 10 0, 10 10, 4 10, 4 4, 14 4, 14 6, 6 6, 6 12, 0 12, 0 0))");
  EXPECT_TRUE(related(simplified(loop), Shape::point(5, 5), Relation::contains));
}

TEST(Operations, TakeEmptyShapes) {
  const Shape square = wkt(kSquare), point(qiroGeometryPoint);
  EXPECT_EQ(areaOf(unionOf(point, square)), 100);
  EXPECT_TRUE(unionOf(point, point).isEmpty());
  // Empty shapes are equal even when their types differ.
  EXPECT_TRUE(related(point, Shape(qiroGeometryPolygon), Relation::equals));
  EXPECT_TRUE(PreparedShape(point).related(point, Relation::equals));
  EXPECT_FALSE(related(point, square, Relation::equals));
  Shape hollow = square;
  hollow.beginPart(true);  // a hole without points
  EXPECT_TRUE(isValidShape(hollow));
  EXPECT_EQ(areaOf(intersectionOf(hollow, square)), 100);
}

// Neighbours whose corners were computed, as those of every tiling.
TEST(Operations, UniteNeighboursWithoutGapsBetweenThem) {
  // A corner is computed from its indices alone, so the lots around it get identical coordinates.
  // The shifts stay within 0.03 on a grid of 0.1, which keeps neighbouring corners at least 0.04
  // apart.
  const auto corner = [](int x, int y) {
    return WKSPoint{x * 0.1 + 0.03 * std::sin(x * 7.0 + y), y * 0.1 + 0.03 * std::cos(x + y * 5.0)};
  };
  std::vector<Shape> lots;
  for (int x = 0; x < 30; ++x) {
    for (int y = 0; y < 30; ++y) {
      lots.emplace_back(qiroGeometryPolygon).beginPart();
      for (const WKSPoint at :
           {corner(x, y), corner(x, y + 1), corner(x + 1, y + 1), corner(x + 1, y), corner(x, y)})
        lots.back().add(at);
    }
  }
  const Shape all = unionOfAll(lots);
  EXPECT_EQ(all.parts.size(), 1u);
}

// Outlines with hundreds of corners within the distance get their zones piece by piece.
TEST(Operations, FindTheZoneAroundCrowdedOutlines) {
  constexpr int corners = 1000;
  constexpr double jag = 0.0004, distance = 0.01;
  const auto addRing = [](Shape& shape, double radius, bool hole) {
    if (shape.hasParts()) shape.beginPart(hole);
    // The index runs up to corners and is wrapped by the remainder, so the last point repeats the
    // first exactly and the ring closes. Shells run clockwise and holes the other way.
    for (int i = 0; i <= corners; ++i) {
      const double angle = (hole ? 2 : -2) * M_PI * (i % corners) / corners;
      const double reach = radius + (i % 2 ? jag : 0);
      shape.add({10 + reach * std::cos(angle), 50 + reach * std::sin(angle)});
    }
  };
  const auto between = [](double inner, double outer) { return M_PI * (outer * outer - inner * inner); };
  const double alongBoth = between(0.39, 0.41) + between(0.19, 0.21);
  struct Case {
    qiroGeometryType type;
    double distance, area;
  };
  for (const auto& [type, reach, area] :
       {Case{qiroGeometryPolygon, distance, between(0.19, 0.41)},
        Case{qiroGeometryPolygon, -distance, between(0.21, 0.39)},
        Case{qiroGeometryPolyline, distance, alongBoth}, Case{qiroGeometryMultipoint, distance, alongBoth}}) {
    Shape shape(type);
    addRing(shape, 0.4, false);
    addRing(shape, 0.2, true);
    const Shape zone = buffered(shape, reach);
    EXPECT_NEAR(areaOf(zone), area, 0.03 * area) << type << ", " << reach;
    // A polygon's zone is one band with an outline and a hole. Lines and points get a band along
    // each ring, so two outlines and two holes.
    EXPECT_EQ(zone.parts.size(), type == qiroGeometryPolygon ? 2U : 4U) << type << ", " << reach;
    EXPECT_TRUE(isValidShape(zone));
  }
}

TEST(Triangles, CoverThePolygonWithoutItsHoles) {
  const Shape polygon = wkt("POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0), (2 2, 8 2, 8 8, 2 8, 2 2))");
  const std::vector<WKSPoint> corners = triangulated(polygon).xy;
  ASSERT_EQ(corners.size() % 3, 0U);
  double area = 0;
  for (std::size_t i = 0; i < corners.size(); i += 3) {
    const WKSPoint a = corners[i], b = corners[i + 1], c = corners[i + 2];
    // Half the cross product of two sides, without its sign because the direction of the triangles
    // is left open. The sum must be 100 - 36 = 64, and the check of each centre finds a triangle
    // in the hole that the sum alone might miss.
    area += std::fabs((b.X - a.X) * (c.Y - a.Y) - (c.X - a.X) * (b.Y - a.Y)) / 2;
    EXPECT_TRUE(
        related(polygon, Shape::point((a.X + b.X + c.X) / 3, (a.Y + b.Y + c.Y) / 3), Relation::contains));
  }
  EXPECT_DOUBLE_EQ(area, 64);
}

TEST(ClusterRectangle, TurnsWithThePoints) {
  const auto diamond = clusterRectangle({{0, 1}, {1, 0}, {2, 1}, {1, 2}, {1, 1}});
  EXPECT_NEAR(std::hypot(diamond[1].X - diamond[0].X, diamond[1].Y - diamond[0].Y), std::sqrt(2), 1e-12);
  EXPECT_NEAR(std::hypot(diamond[2].X - diamond[1].X, diamond[2].Y - diamond[1].Y), std::sqrt(2), 1e-12);
  const auto line = clusterRectangle({{0, 0}, {4, 4}, {2, 2}});
  EXPECT_NEAR(std::hypot(line[1].X - line[0].X, line[1].Y - line[0].Y), std::sqrt(32), 1e-12);
  // A tilted square with sides of sqrt(10) and so a diagonal of sqrt(20). Doubles near 5.8 million
  // are about 1e-9 apart, which is why the tolerance is wider here.
  const auto far =
      clusterRectangle({{500001, 5800000}, {500004, 5800001}, {500003, 5800004}, {500000, 5800003}});
  EXPECT_NEAR(std::hypot(far[2].X - far[0].X, far[2].Y - far[0].Y), std::sqrt(20), 1e-8);
  EXPECT_EQ(clusterRectangle({{3, 4}})[2], (WKSPoint{3, 4}));
  EXPECT_EQ(clusterRectangle({{3, 4}, {3, 4}})[2], (WKSPoint{3, 4}));
}

TEST(BoxIndex, FindsWhatMeetsAndNothingElse) {
  std::srand(3);
  // Whole numbers make shared edges frequent, which tests that the index treats touching boxes as
  // Disjoint does.
  const auto number = [](int most) { return static_cast<double>(std::rand() % most); };
  for (const std::size_t count : {0U, 1U, 17U, 3000U}) {
    std::vector<WKSEnvelope> boxes(count);
    for (WKSEnvelope& box : boxes) {
      const double x = number(1000), y = number(1000);
      if (number(20) > 0) box = {x, y, x + number(30), y + number(30)};
    }
    const BoxIndex tree(boxes);
    for (int i = 0; i < 100; ++i) {
      const double x = number(1000), y = number(1000);
      const WKSEnvelope area{x, y, x + number(100), y + number(100)};
      std::vector<std::uint32_t> found, expected;
      tree.find(area, found);
      // The plain scan lists its boxes in ascending order, and the vectors are compared element by
      // element, so find() has to return ascending numbers without repeats.
      for (std::uint32_t box = 0; box < count; ++box) {
        if (!boxes[box].Disjoint(area)) expected.push_back(box);
      }
      ASSERT_EQ(found, expected);
    }
  }
}

TEST(PointSet, FindsTheNearestWithinItsDistance) {
  PointSet set({0, 0, 100, 100}, 5);
  EXPECT_TRUE(std::isinf(set.distanceTo({1, 1})));
  set.add({4.9, 4.9});
  set.add({-3, 4});  // outside the extent is as good
  // The point (-3, 4) is exactly 5 away, so the limit is included; (4.9, 4.9) is about 6.9 away.
  // Beyond the limit, as for (50, 50), the answer is infinity.
  EXPECT_DOUBLE_EQ(set.distanceTo({0, 0}), 5);
  EXPECT_NEAR(set.distanceTo({5.1, 4.9}), 0.2, 1e-12);
  EXPECT_TRUE(std::isinf(set.distanceTo({50, 50})));
}

}  // namespace
}  // namespace qiro
