/*
 * Checks distances between shapes in space against the nearest pair of many sample places. A
 * seeded generator builds each shape together with places spread over it, so both describe the
 * same thing, and the comparison of all pairs of places then bounds the true distance from above.
 * A second test works out by hand how heights are scaled, and what unknown heights and an empty
 * shape do.
 */
#include "platform/geometry/shapeinspace.h"

#include <gtest/gtest.h>

#include <random>

namespace qiro::test {
namespace {

// Places all over a point, a path or a flat rectangle, so dense that the nearest two of a pair of shapes lie
// at most `kStep` too far apart.
constexpr double kStep = 0.3;
using Places = std::vector<WKSPointZ>;

struct Sample {
  Shape shape;
  Places places;

  explicit Sample(qiroGeometryType type) : shape(type) { shape.hasZ = true; }
  void add(WKSPointZ at) { shape.add({at.X, at.Y}, at.Z); }
};

class Samples {
 public:
  Sample make(qiroGeometryType type) {
    Sample sample(type);
    for (int parts = type == qiroGeometryPoint ? 1 : number(1, 2); parts > 0; --parts) {
      if (sample.shape.hasParts()) sample.shape.beginPart();
      // The first point is added here for every type; the edge or rectangle added below goes on
      // from it.
      const WKSPointZ from = place();
      sample.add(from);
      if (!sample.shape.hasParts()) {
        sample.places.push_back(from);
        continue;
      }
      const WKSPointZ side = way();
      if (sample.shape.isRing())
        addRectangle(sample, from, side, way());
      else
        addEdge(sample, from, side);
    }
    return sample;
  }

 private:
  int number(int low, int high) { return std::uniform_int_distribution(low, high)(random_); }
  WKSPointZ place() { return {number(0, 5) * 1.0, number(0, 5) * 1.0, number(0, 5) * 1.0}; }
  WKSPointZ way() {
    const WKSPointZ at{number(-3, 3) * 1.0, number(-3, 3) * 1.0, number(-3, 3) * 1.0};
    // A way of length zero, one of 343 equally likely draws, is drawn again, so an edge always has
    // a length.
    return at == WKSPointZ() ? way() : at;
  }
  static WKSPointZ at(const WKSPointZ& from, const WKSPointZ& a, double u, const WKSPointZ& b, double v) {
    return {from.X + u * a.X + v * b.X, from.Y + u * a.Y + v * b.Y, from.Z + u * a.Z + v * b.Z};
  }
  static void addEdge(Sample& sample, WKSPointZ from, WKSPointZ side) {
    sample.add(at(from, side, 1, {}, 0));
    // A way is at most 3 long in each direction, about 5.2 in all, so neighbouring places are at
    // most 0.22 apart.
    for (int i = 0; i <= 24; ++i) sample.places.push_back(at(from, side, i / 24.0, {}, 0));
  }
  // Of any slope, upright ones too, with a hole in the middle; one without any area now and then.
  static void addRectangle(Sample& sample, WKSPointZ from, WKSPointZ a, WKSPointZ b) {
    // Together with the point already added, these four make a closed ring of five.
    for (const auto& [u, v] : {std::pair(1, 0), {1, 1}, {0, 1}, {0, 0}}) sample.add(at(from, a, u, b, v));
    // The cross product is zero when both ways are parallel. Their parts are small whole numbers,
    // so comparing with exactly zero works. Such a ring collapses to a line and gets no hole.
    const bool flat = std::hypot(a.Y * b.Z - a.Z * b.Y, a.Z * b.X - a.X * b.Z, a.X * b.Y - a.Y * b.X) == 0;
    if (!flat) {
      sample.shape.beginPart(true);
      for (const auto& [u, v] : {std::pair(.25, .25), {.25, .75}, {.75, .75}, {.75, .25}, {.25, .25}})
        sample.add(at(from, a, u, b, v));
    }
    for (int i = 0; i <= 24; ++i) {
      for (int k = 0; k <= 24; ++k) {
        // The hole reaches from a quarter to three quarters, which is 6 to 18 of 24 steps. Places
        // on its rim belong to the shape and stay; only those strictly inside are left out.
        if (flat || i <= 6 || i >= 18 || k <= 6 || k >= 18)
          sample.places.push_back(at(from, a, i / 24.0, b, k / 24.0));
      }
    }
  }

  std::mt19937 random_{7};
};

double nearest(const Places& a, const Places& b) {
  double least = std::numeric_limits<double>::infinity();
  for (const WKSPointZ& one : a) {
    for (const WKSPointZ& other : b)
      least = std::min(least, std::hypot(one.X - other.X, one.Y - other.Y, one.Z - other.Z));
  }
  return least;
}

TEST(ShapeInSpace, MeasuresWhatLiesBetween) {
  constexpr qiroGeometryType types[] = {qiroGeometryPoint, qiroGeometryMultipoint, qiroGeometryPolyline,
                                        qiroGeometryPolygon};
  Samples samples;
  int met = 0;
  for (int i = 0; i < 640; ++i) {
    // The two indices run through all 16 pairs of types, each 40 times. Round 6 takes a polyline
    // and a multipoint.
    const Sample one = samples.make(types[i % 4]), other = samples.make(types[i / 4 % 4]);
    ShapeInSpace a(one.shape), b(other.shape);
    const double distance = a.distanceTo(b), expected = nearest(one.places, other.places);
    // The places belong to the shapes, so the true distance cannot be larger than theirs, but it
    // may be smaller by the gaps between them.
    ASSERT_LE(distance, expected + 1e-9) << i;
    ASSERT_GE(distance, expected - kStep) << i;
    ASSERT_NEAR(b.distanceTo(a), distance, 1e-9);
    EXPECT_TRUE(a.isWithin(b, distance + 1e-9));
    // Shapes that touch are left out, as the limit would become negative for them.
    EXPECT_FALSE(distance > 0.001 && a.isWithin(b, distance - 0.001));
    met += distance < 1e-9;
  }
  // Makes sure that enough pairs touched or crossed, where the distance has to be zero.
  EXPECT_GT(met, 10);
}

TEST(ShapeInSpace, TakesHeightsInTheirOwnUnit) {
  Shape low = Shape::point(0, 0), high = Shape::point(3, 0);
  EXPECT_FALSE(hasHeights(low));
  low.setAware(true, false, false), high.setAware(true, false, false);
  // Being aware of z is not enough: no height has been given to the point yet.
  EXPECT_FALSE(hasHeights(low)) << "not known";
  low.z = {0}, high.z = {40};
  EXPECT_TRUE(hasHeights(low));
  ShapeInSpace a(low, 0.1), b(high, 0.1), none{Shape(qiroGeometryPolygon)};
  // The height of 40 counts as 40 * 0.1 = 4, and with 3 across that makes 5.
  EXPECT_DOUBLE_EQ(a.distanceTo(b), 5);
  EXPECT_TRUE(a.isWithin(b, 5));
  EXPECT_EQ(a.distanceTo(none), std::numeric_limits<double>::infinity());
  // Nothing is near an empty shape, however large the limit.
  EXPECT_FALSE(a.isWithin(none, 1e300));
}

}  // namespace
}  // namespace qiro::test
