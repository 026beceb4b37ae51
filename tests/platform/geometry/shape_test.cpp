/*
 * Checks shapes by small examples whose results can be worked out on paper: well-known text and
 * binary, the sorting of rings into outlines and holes, relations and overlays, and coordinate
 * systems. Shapes given as text pass through one helper, so a fault in the text reader also shows
 * in the tests of relations and overlays. The ring tests add their points one by one instead,
 * since the order and direction of the rings is what they are about, and arrange them before
 * measuring or counting. The tests share nothing but the constant samples.
 */
#include <algorithm>
#include <cstring>

#include "platform/geometry/shape.h"

#include <gtest/gtest.h>

#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/wkb.h"

namespace qiro {
namespace {

Shape wkt(const char* text) {
  Shape shape;
  // A text that cannot be read marks the test as failed but does not stop it; the caller still
  // gets the shape as the reader left it.
  EXPECT_TRUE(readWkt(text, shape)) << text;
  return shape;
}

const char* const kSamples[] = {
    "POINT (1 2)",
    "POINT Z (1 2 3)",
    "POINT EMPTY",
    "MULTIPOINT ZM (1 2 3 4, 5 6 7 8)",
    "MULTILINESTRING ((0 0, 1 1), (2 2, 3 3, 4 2.5))",
    "MULTIPOLYGON (((0 0, 10 0, 10 10, 0 10, 0 0), (1 1, 1 2, 2 2, 1 1)), ((20 20, 21 20, 21 21, 20 20)))",
    "MULTIPOLYGON M (((0 0 1, 10 0 2, 10 10 3, 0 0 1)))",
    "MULTIPOLYGON EMPTY",
};

TEST(WellKnownForms, RoundTripThroughTextAndBinary) {
  for (const char* text : kSamples) {
    const Shape shape = wkt(text);
    EXPECT_EQ(toWkt(shape), text);
    std::string bytes;
    appendWkb(shape, bytes);
    Shape back;
    ASSERT_TRUE(readWkb(bytes, back)) << text;
    EXPECT_TRUE(shape == back) << text;
    // Any proper beginning of the bytes, the empty one included, has to be refused. `back` is
    // compared before this loop, so what a refused read leaves in it does not matter.
    for (std::size_t size = 0; size < bytes.size(); ++size) {
      EXPECT_FALSE(readWkb(std::string_view(bytes).substr(0, size), back)) << text << " cut at " << size;
    }
  }
}

TEST(WellKnownForms, DamagedBytesNeverCrash) {
  std::string bytes;
  appendWkb(wkt(kSamples[5]), bytes);
  for (std::size_t at = 0; at < bytes.size(); ++at) {
    // One byte at a time becomes zero, 0x7F or 0xFF, so counts and types inside the polygon turn
    // to nothing or to huge numbers. The answer of the reader is ignored, because some altered
    // bytes still make a readable shape; it only has to return.
    for (const char value : {'\x00', '\x7F', '\xFF'}) {
      std::string altered = bytes;
      altered[at] = value;
      Shape shape;
      readWkb(altered, shape);
    }
  }
}

TEST(Rings, AreArrangedByWhatTheyLieIn) {
  Shape polygon(qiroGeometryPolygon);
  const auto square = [&](double from, double to) {
    polygon.beginPart();
    for (const WKSPoint at : {WKSPoint{from, from}, {to, from}, {to, to}, {from, to}, {from, from}})
      polygon.add(at);
  };
  // The rings come from the inside out, so their order gives no hint of their roles. The sides are
  // 1, 6 and 10 long, which makes 100 - 36 + 1 = 65 once the middle one is a hole.
  square(4, 5);   // an island in the hole
  square(2, 8);   // the hole
  square(0, 10);  // the outline
  arrangeRings(polygon);
  EXPECT_EQ(areaOf(polygon), 100 - 36 + 1);
  EXPECT_TRUE(isValidShape(polygon));
}

// Islands that overlap stay islands, and a lake that its shore crosses stays a lake.
TEST(Rings, AreWhatTheirDirectionsSay) {
  const auto box = [](Shape& polygon, double x, double y, double size, bool left) {
    polygon.beginPart();
    // These corners go up first and then right, which is clockwise. Reversing the part makes it
    // turn left and keeps it closed, as its first and last points are equal.
    for (const WKSPoint at : {WKSPoint{x, y}, {x, y + size}, {x + size, y + size}, {x + size, y}, {x, y}})
      polygon.add(at);
    if (left) polygon.reverse(polygon.parts.back().start, polygon.size());
  };
  Shape polygon(qiroGeometryPolygon);
  box(polygon, 0, 0, 10, false);
  box(polygon, 4, 4, 2, false);
  polygon.beginPart();
  // This ring turns left, so it is a hole by its direction. Its slanted side from 2,1 to 9,9
  // passes x = 6 at a height of about 5.6 and so cuts through the small box; what lies in what
  // would give no clear answer here.
  for (const WKSPoint at : {WKSPoint{9, 9}, {9, 10}, {2, 10}, {2, 1}, {9, 9}}) polygon.add(at);
  arrangeOrientedRings(polygon);
  const auto holes = [&] {
    std::string list;
    for (std::size_t i = 0; i < polygon.parts.size(); ++i)
      list +=
          std::to_string(polygon.partEnd(i) - polygon.parts[i].start) + (polygon.parts[i].hole ? "h " : " ");
    return list;
  };
  // The hole has moved from the end to the place behind the outline that it belongs to, and the
  // small box stays a part of its own. "h" marks a hole, the number is the count of points.
  EXPECT_EQ(holes(), "5 5h 5 ");

  // All turn left: what they lie in tells.
  Shape careless(qiroGeometryPolygon);
  box(careless, 0, 0, 10, true);
  box(careless, 4, 4, 2, true);
  arrangeOrientedRings(careless);
  // The inner box has become a hole although it turns like the outer one: 100 - 4 = 96.
  EXPECT_EQ(areaOf(careless), 96);
}

// A lake district: every hole has an island, and the outline has more corners than anybody looks through.
TEST(Rings, AreArrangedByTheThousand) {
  Shape polygon(qiroGeometryPolygon);
  const auto square = [&](double x, double y, double size) {
    polygon.beginPart();
    for (const WKSPoint at : {WKSPoint{x, y}, {x, y + size}, {x + size, y + size}, {x + size, y}, {x, y}})
      polygon.add(at);
  };
  constexpr int side = 150;
  // Islands first, then the holes around them, the outline last. In the first cell the hole
  // reaches from 1 to 4 and its island from 2 to 3; the next hole starts at 5, so no two of them
  // touch.
  for (int i = 0; i < side * side; ++i) square(1 + i % side * 4 + 1, 1 + i / side * 4 + 1, 1);
  for (int i = 0; i < side * side; ++i) square(1 + i % side * 4, 1 + i / side * 4, 3);
  polygon.beginPart();
  constexpr int length = side * 4 + 1;
  // The lower side alone gets 601 * 50 = 30050 points, from 0 to 600.98.
  for (int i = 0; i < length * 50; ++i) polygon.add({i / 50.0, 0});
  for (const WKSPoint at : {WKSPoint{length, 0}, {length, length}, {0, length}, {0, 0}}) polygon.add(at);
  arrangeRings(polygon);
  ASSERT_EQ(polygon.parts.size(), 2 * side * side + 1);
  EXPECT_EQ(std::ranges::count(polygon.parts, true, &Shape::Part::hole), side * side);
  // A hole takes away 9 and its island gives back 1, hence 8 for each of the 22500 pairs.
  EXPECT_EQ(areaOf(polygon), length * length - side * side * 8);
}

// Z and m are marked in two ways.
TEST(WellKnownForms, OfOtherWritersAreRead) {
  for (const char* text : {"POINT Z (1 2 3)", "POINT M (1 2 3)", "POINT ZM (1 2 3 4)"}) {
    const Shape shape = wkt(text);
    std::string bytes;
    appendWkb(shape, bytes);
    // The type follows the single byte that names the byte order, hence the offset of 1 below.
    // Here the two highest bits tell of z and m: "POINT ZM" becomes 0xC0000001. The word is copied
    // in the machine's own order, which must be the one that the first byte names.
    const std::uint32_t word = 1 | (shape.hasZ ? 0x80000000 : 0) | (shape.hasM ? 0x40000000 : 0);
    std::memcpy(bytes.data() + 1, &word, sizeof word);
    Shape back;
    ASSERT_TRUE(readWkb(bytes, back)) << text;
    EXPECT_TRUE(shape == back) << text;
  }
}

TEST(Operations, RelateAndCombine) {
  const Shape square = wkt("POLYGON ((0 0, 10 0, 10 10, 0 10, 0 0))");
  const Shape right = wkt("POLYGON ((5 0, 15 0, 15 10, 5 10, 5 0))");
  const Shape beside = wkt("POLYGON ((10 0, 20 0, 20 10, 10 10, 10 0))");
  const Shape line = wkt("LINESTRING (-5 5, 15 5)");
  EXPECT_TRUE(related(square, right, Relation::overlaps));
  EXPECT_TRUE(related(square, beside, Relation::touches));
  EXPECT_FALSE(related(square, beside, Relation::overlaps));
  EXPECT_TRUE(related(line, square, Relation::crosses));
  EXPECT_TRUE(related(square, Shape(qiroGeometryPolygon), Relation::disjoint));
  // The squares share the strip from 5 to 10, which is 5 * 10 = 50; together they cover 15 * 10 =
  // 150.
  EXPECT_DOUBLE_EQ(areaOf(intersectionOf(square, right)), 50);
  EXPECT_DOUBLE_EQ(areaOf(unionOf(square, right)), 150);
  EXPECT_DOUBLE_EQ(areaOf(differenceOf(square, right)), 50);
  EXPECT_DOUBLE_EQ(lengthOf(intersectionOf(line, square)), 10);
  EXPECT_TRUE(intersectionOf(square, beside).isEmpty());  // a shared side has no area
  // The nearest place is the corner 10,10, which is 3 and 4 away, so the distance is 5.
  EXPECT_DOUBLE_EQ(distanceBetween(Shape::point(13, 14), square), 5);
  const PreparedShape prepared(square);
  EXPECT_TRUE(prepared.related(Shape::point(5, 5), Relation::contains));
  EXPECT_FALSE(prepared.related(Shape::point(50, 5), Relation::intersects));
}

TEST(Operations, AnInvalidPolygonNamesThePlaceAndCanBeRepaired) {
  const Shape bowtie = wkt("POLYGON ((0 0, 10 10, 10 0, 0 10, 0 0))");
  std::wstring reason;
  EXPECT_FALSE(isValidShape(bowtie, &reason));
  // The diagonals cross at 5,5, and the reason has to name that place.
  EXPECT_NE(reason.find(L"5 5"), std::wstring::npos);
  const Shape repaired = simplified(bowtie);
  EXPECT_TRUE(isValidShape(repaired));
  // Two triangles of 25 each. Taken as one ring their signed areas would cancel out to zero.
  EXPECT_DOUBLE_EQ(areaOf(repaired), 50);
}

TEST(CoordinateSystems, ProjectWithLongitudeFirst) {
  const auto world = CoordinateSystem::fromCode(4326);
  const auto utm = CoordinateSystem::fromCode(32633);
  ASSERT_TRUE(world && utm);
  Shape vienna = Shape::point(16.3725, 48.2083);
  // Longitude goes in as X, though the register defines 4326 with latitude first. The shape is
  // changed in place, so the second call starts from the projected values and has to lead back.
  transformed(vienna, *world, *utm);
  EXPECT_NEAR(vienna.xy[0].X, 601983, 100);
  EXPECT_NEAR(vienna.xy[0].Y, 5340400, 600);
  transformed(vienna, *utm, *world);
  EXPECT_NEAR(vienna.xy[0].X, 16.3725, 1e-8);
  EXPECT_NEAR(geodesicDistance({0, 0}, {1, 0}, *world), 111319.49, 0.01);
  EXPECT_FALSE(CoordinateSystem::fromCode(1));
}

TEST(CoordinateSystems, TextsOfOtherProgramsFindTheirCode) {
  // The text carries no code, so it has to be found by comparing the definition itself.
  const auto system = CoordinateSystem::fromText(
      "GEOGCS[\"GCS_WGS_1984\",DATUM[\"D_WGS_1984\",SPHEROID[\"WGS_1984\",6378137.0,298.257223563]],"
      "PRIMEM[\"Greenwich\",0.0],UNIT[\"Degree\",0.0174532925199433]]");
  ASSERT_TRUE(system);
  EXPECT_EQ(system->code(), 4326);
  EXPECT_TRUE(system->sameAs(*CoordinateSystem::fromCode(4326)));
  // Its own text has longitudes first, too, and keeps the code.
  const auto again = CoordinateSystem::fromText(system->wkt2());
  EXPECT_EQ(again->code(), 4326);
  EXPECT_EQ(again->wkt2(), system->wkt2());
}

}  // namespace
}  // namespace qiro
