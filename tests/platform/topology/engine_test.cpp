/*
 * Runs the topology engine over shapes held in memory and compares what it hands back with the
 * same answer worked out shape by shape through intersectionOf and differenceOf. Field makes
 * repeatable random shapes, overlay() drives one whole engine run against a MemoryClient, and
 * sums() folds the client's results into a map from ids to total size that the tests look up.
 * Further tests lay out shapes by hand, so that the number of results, loads, complaints or status
 * codes is known beforehand. A MemoryClient piles up its results and counts, so each run gets a
 * fresh one.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "platform/geometry/operations.h"
#include "tests/platform/topology/memoryclient.h"

namespace qiro::test {
namespace {

// The sums may differ by more than this, 1e-5 or 1e-4, because a shifted edge changes an area by
// the shift times its length: 1e-6 along an edge of 10 is already 1e-5.
constexpr double kTolerance = 1e-6;

// Closes the ring by repeating the first corner, so callers list each corner once. The list must
// not be empty, since its first element is read.
Shape polygon(std::initializer_list<WKSPoint> corners) {
  Shape shape(qiroGeometryPolygon);
  shape.beginPart();
  for (const WKSPoint& at : corners) shape.add(at);
  shape.add(*corners.begin());
  return shape;
}
// (x, y) is the lower left corner. The corners run clockwise, the same way round as the outer
// rings that Field makes.
Shape square(double x, double y, double size) {
  return polygon({{x, y}, {x, y + size}, {x + size, y + size}, {x + size, y}});
}

// Shapes of all kinds anywhere in a field of 100 by 100; neighbours overlap, some touch on whole numbers.
class Field {
 public:
  // Equal seeds give equal shapes only if the calls come in the same order too, since each call
  // draws on from the same generator.
  explicit Field(unsigned seed) : random_(seed) {}

  std::vector<Shape> shapes(qiroGeometryType type, int count, double size) {
    std::vector<Shape> result;
    while (static_cast<int>(result.size()) < count) result.push_back(shape(type, size));
    return result;
  }

 private:
  double number(double low, double high) { return std::uniform_real_distribution(low, high)(random_); }

  // Corners go round the centre in equal steps of angle, clockwise for an outer ring and the other
  // way for a hole. Only their distance varies, from half of size to all of it, so the ring cannot
  // cross itself.
  void ring(Shape& shape, WKSPoint centre, double size, bool hole) {
    // Now and then one of many corners: the engine cuts those before it works with them.
    const int corners = static_cast<int>(number(0, 1) < 0.05 ? 600 : number(3, 40));
    shape.beginPart(hole);
    // Where this ring starts: a hole has to close on its own first corner, not on that of the
    // outer ring before it.
    const std::size_t first = shape.size();
    for (int i = 0; i < corners; ++i) {
      const double angle = (hole ? 2 : -2) * M_PI * i / corners, reach = size * number(0.5, 1);
      shape.add({centre.X + reach * std::cos(angle), centre.Y + reach * std::sin(angle)});
    }
    shape.append(shape, first);
  }
  Shape shape(qiroGeometryType type, double size) {
    const WKSPoint centre{number(0, 100), number(0, 100)};
    Shape shape(type);
    // Rounded corners make these squares share edges and corners with each other, which random
    // reals would hardly ever do. The chance is drawn for polygons alone, so other types use up
    // fewer numbers.
    if (type == qiroGeometryPolygon && number(0, 1) < 0.3)
      return square(std::round(centre.X), std::round(centre.Y), std::ceil(size));
    if (type == qiroGeometryPolygon) {
      ring(shape, centre, size, false);
      // The hole stays inside: it reaches at most 0.1 of size, while even a triangle with all
      // corners at 0.5 keeps its sides 0.25 away from the centre.
      if (number(0, 1) < 0.3) ring(shape, centre, size * 0.1, true);
      return shape;
    }
    if (type == qiroGeometryPolyline) shape.beginPart();
    // The cast cuts off the fraction, so lines and multipoints get 2 to 11 points. Lines may cross
    // themselves.
    const int count = type == qiroGeometryPoint ? 1 : static_cast<int>(number(2, 12));
    for (int i = 0; i < count; ++i)
      shape.add({centre.X + number(-size, size), centre.Y + number(-size, size)});
    return shape;
  }

  std::mt19937 random_;
};

// Area, length or number of points, by dimension. Values can be compared or added only between
// shapes of one dimension.
double measure(const Shape& shape) {
  return shape.dimension() == 2   ? areaOf(shape)
         : shape.dimension() == 1 ? lengthOf(shape)
                                  : static_cast<double>(shape.size());
}

// What every combination of ids has in all results of a kind together.
std::map<std::vector<std::int32_t>, double> sums(const MemoryClient& client, TE_Keep kind) {
  // A combination may come in several results, which are added up. One without results has no
  // entry, so callers must treat a missing key as 0.
  std::map<std::vector<std::int32_t>, double> result;
  for (const auto& each : client.results) {
    if (each.kind == kind) result[each.from] += measure(each.shape);
  }
  return result;
}

// The first type is that of input 0, which is cut; the second is that of input 1, which lies over
// it.
struct Kinds {
  qiroGeometryType first, second;
};

TEST(TopologyEngine, AgreesWithEveryPairByItself) {
  constexpr Kinds cases[] = {
      {qiroGeometryPolygon, qiroGeometryPolygon},  {qiroGeometryPolyline, qiroGeometryPolygon},
      {qiroGeometryPoint, qiroGeometryPolygon},    {qiroGeometryMultipoint, qiroGeometryPolygon},
      {qiroGeometryPolygon, qiroGeometryPolyline}, {qiroGeometryPolyline, qiroGeometryPolyline}};
  for (unsigned seed = 1; seed <= 3; ++seed) {
    for (const auto& [first, second] : cases) {
      SCOPED_TRACE(std::to_string(seed) + ": " + std::to_string(first) + " over " + std::to_string(second));
      Field field(seed);
      // The braces fix the order of the two calls, so input 0 is drawn first and a seed keeps its
      // meaning.
      MemoryClient client({field.shapes(first, 40, 8), field.shapes(second, 40, 14)});
      // False for polygons under lines: a line takes no area away, so the expected rest stays the
      // whole polygon and nothing counts as covered.
      const bool covers = client.inputs[1][0].dimension() >= client.inputs[0][0].dimension();
      ASSERT_EQ(overlay(client, te_pieces | te_rest | te_covered, kTolerance).code, 0);
      const auto pieces = sums(client, te_pieces), rests = sums(client, te_rest),
                 covered = sums(client, te_covered);
      for (std::int32_t a = 0; a < 40; ++a) {
        const Shape& whole = client.inputs[0][static_cast<std::size_t>(a)];
        Shape rest = whole;
        for (std::int32_t b = 0; b < 40; ++b) {
          const Shape& other = client.inputs[1][static_cast<std::size_t>(b)];
          const double shared = measure(intersectionOf(whole, other));
          const auto found = pieces.find({a, b});
          // A pair without an entry counts as 0, so this catches an overlap that was missed as
          // well as one that was made up.
          ASSERT_NEAR(found == pieces.end() ? 0 : found->second, shared, 1e-5) << a << " with " << b;
          // Taking the covers off one after another removes a place under several of them once, as
          // the engine's rest must.
          if (covers) rest = differenceOf(rest, other);
        }
        const auto sum = [&](const auto& of) { return of.contains({a}) ? of.at({a}) : 0.0; };
        ASSERT_NEAR(sum(rests), measure(rest), 1e-5) << a;
        // Rest and covered part make up the whole. Where covers overlap, the covered part must
        // therefore count once, unlike the pieces, which count once for each pair.
        ASSERT_NEAR(sum(rests) + sum(covered), measure(whole), 1e-5) << a;
      }
      for (const auto& each : client.results) {
        std::wstring reason;
        ASSERT_TRUE(isValidShape(each.shape, &reason)) << std::string(reason.begin(), reason.end());
        // Results without any area, length or points must not be written at all.
        ASSERT_GT(measure(each.shape), 0);
      }
    }
  }
}

// The engine puts together what lies over many: the results stay those of each pair.
TEST(TopologyEngine, AgreesWithEveryPairInACrowd) {
  constexpr int parts = te_rest | te_covered;
  struct Case {
    int keep;
    std::int32_t megabytes;
  };
  for (const qiroGeometryType type : {qiroGeometryPolygon, qiroGeometryPolyline, qiroGeometryMultipoint}) {
    Field field(5);
    const std::vector<Shape> shapes = field.shapes(type, 40, 30),
                             covers = field.shapes(qiroGeometryPolygon, 130, 14);
    // This run keeps nothing but pieces and serves as the reference for the runs below, which also
    // ask for rests and covered parts.
    MemoryClient byPair({shapes, covers});
    ASSERT_EQ(overlay(byPair, te_pieces, kTolerance).code, 0);
    const auto pieces = sums(byPair, te_pieces);
    std::vector<double> left;
    // A copy, since it is whittled down by all 130 covers in turn.
    for (Shape rest : shapes) {
      for (const Shape& cover : covers) rest = differenceOf(rest, cover);
      left.push_back(measure(rest));
    }
    // Both sets of kinds run without a limit and with one megabyte, so neither the memory nor
    // leaving out the pieces may change the rests.
    for (const auto& [keep, megabytes] :
         {Case{te_pieces | parts, 0}, Case{te_pieces | parts, 1}, Case{parts, 0}, Case{parts, 1}}) {
      SCOPED_TRACE(std::to_string(type) + ": " + std::to_string(keep) + " in " + std::to_string(megabytes));
      MemoryClient client({shapes, covers});
      ASSERT_EQ(overlay(client, keep, kTolerance, 1, megabytes).code, 0);
      // Not const, because the lookups by [] below add a 0 for ids that have no result.
      auto found = sums(client, te_pieces), rests = sums(client, te_rest), covered = sums(client, te_covered);
      // If pieces were not asked for, none may come. Otherwise equal counts, together with at()
      // below, which throws on an unknown key, mean the same combinations.
      ASSERT_EQ(found.size(), keep & te_pieces ? pieces.size() : 0);
      for (const auto& [from, value] : found) ASSERT_NEAR(value, pieces.at(from), 1e-5);
      for (std::int32_t i = 0; i < std::ssize(shapes); ++i) {
        const auto place = static_cast<std::size_t>(i);
        // The bound is wider than for the pieces, as the rounding of up to 130 differences adds up
        // in the expected value.
        ASSERT_NEAR(rests[{i}], left[place], 1e-4) << i;
        ASSERT_NEAR(rests[{i}] + covered[{i}], measure(shapes[place]), 1e-4) << i;
      }
    }
  }
}

TEST(TopologyEngine, TilesAndLittleMemoryChangeNothing) {
  Field field(7);
  auto small = field.shapes(qiroGeometryPolygon, 900, 3), large = field.shapes(qiroGeometryPolygon, 40, 30);
  // Three large polygons get the ids 450 to 452 amid the small ones, so input 0 mixes sizes and
  // has 903 shapes.
  small.insert(small.begin() + 450, large.begin(), large.begin() + 3);
  MemoryClient plain({small, large});
  ASSERT_EQ(overlay(plain, te_pieces | te_rest).code, 0);
  const auto pieces = sums(plain, te_pieces), rests = sums(plain, te_rest);
  struct Case {
    std::int32_t level, megabytes;
    int tiles;
  };
  // Each level splits every tile into four, so a level gives 4^(level - 1) tiles: 16 for level 3
  // and 256 for level 5.
  for (const auto& [level, megabytes, tiles] :
       {Case{3, 0, 16}, Case{5, 0, 256}, Case{1, 1, 1}, Case{2, 1, 4}}) {
    SCOPED_TRACE(level);
    MemoryClient client({small, large});
    ASSERT_EQ(overlay(client, te_pieces | te_rest, 0, level, megabytes).code, 0);
    EXPECT_EQ(client.tiles, tiles);
    // Equal counts show that shapes lying across the edge of a tile are not handed over in parts.
    EXPECT_EQ(client.results.size(), plain.results.size());
    for (const auto& [expected, found] :
         {std::pair(pieces, sums(client, te_pieces)), std::pair(rests, sums(client, te_rest))}) {
      ASSERT_EQ(found.size(), expected.size());
      for (const auto& [from, value] : expected) ASSERT_NEAR(found.at(from), value, 1e-9);
    }
  }
}

// A row of small squares over the lower edge of a large polygon, whose corners lie on `width` of its 100.
MemoryClient rowOverLarge(int count, double width) {
  constexpr int corners = 20'000;
  Shape large(qiroGeometryPolygon);
  large.beginPart();
  for (const WKSPoint& at : {WKSPoint{0, 0}, WKSPoint{0, 50}, WKSPoint{100, 50}, WKSPoint{100, 0}})
    large.add(at);
  // Goes back from `width` towards 0 in a zigzag between the heights 0 and 0.001. With a width of
  // 10 the corners are 0.0005 apart.
  for (int i = 1; i < corners; ++i)
    large.add({width * (1 - static_cast<double>(i) / corners), i % 2 ? 0.001 : 0});
  large.add({0, 0});
  std::vector<Shape> row;
  // Each square reaches from -0.01 to 0.01 in height, so it straddles the zigzag and shares one
  // connected piece with the large polygon. With 4,000 of them they start 0.025 apart and do not
  // touch.
  for (int i = 0; i < count; ++i) row.push_back(square(i * 100.0 / count, -0.01, 0.02));
  return MemoryClient({row, {large}});
}

TEST(TopologyEngine, FindsAllOverALargeShapeWithCrowdedCorners) {
  // All of the zigzag lies under the first 400 squares; the other 3,600 stand over one long edge.
  MemoryClient client = rowOverLarge(4'000, 10);
  EXPECT_EQ(overlay(client, te_pieces).code, 0);
  EXPECT_EQ(client.results.size(), 4'000U);
}

// Where such an edge crosses a small shape is not known to the last digits that this one has.
TEST(TopologyEngine, FindsAllAlongAnEdgeFromFarAway) {
  constexpr double kFar = 1e6;
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  // The line is y = 0.5 + 0.3x, with ends a million away on both sides.
  line.add({-kFar, 0.5 - 0.3 * kFar}), line.add({kFar, 0.5 + 0.3 * kFar});
  // The half plane below that line, as a triangle that has the line as one edge.
  const Shape half = polygon({line.xy[0], line.xy[1], {kFar, -kFar}});
  std::vector<Shape> lots;
  // The squares climb along the line, which enters each at 0.5 of its left side and leaves at 0.8
  // of its right. For i = 7 the square starts at (1, 0.3) and is crossed from (1, 0.8) to (2,
  // 1.1).
  for (int i = 1; i <= 100; ++i) lots.push_back(square(i / 7.0, i / 7.0 * 0.3, 1));
  for (const Shape& large : {line, half}) {
    MemoryClient client({{large}, lots});
    ASSERT_EQ(overlay(client, te_pieces).code, 0);
    EXPECT_EQ(client.results.size(), lots.size());
  }
}

TEST(TopologyEngine, ALargeShapeIsLoadedOnceForAllTiles) {
  MemoryClient client = rowOverLarge(50, 100);
  ASSERT_EQ(overlay(client, te_pieces, 0, 4).code, 0);
  EXPECT_EQ(client.results.size(), 50U);
  // One load for each of the 50 squares and one for the large polygon, however many tiles they lie
  // in.
  EXPECT_EQ(client.loads, 51);
}

TEST(TopologyEngine, WhatIsLargerThanItsMemoryIsLoadedOnceToo) {
  MemoryClient client = rowOverLarge(50, 100);
  // Puts the large polygon into input 0, so that both roles are tested, here with a limit of one
  // megabyte.
  std::swap(client.inputs[0], client.inputs[1]);
  ASSERT_EQ(overlay(client, te_pieces, 0, 1, 1).code, 0);
  EXPECT_EQ(client.results.size(), 50U);
  EXPECT_EQ(client.loads, 51);
}

TEST(TopologyEngine, CombinesFeaturesOfManyInputs) {
  Field field(3);
  MemoryClient client({field.shapes(qiroGeometryPolygon, 30, 15), field.shapes(qiroGeometryPolygon, 30, 15),
                       field.shapes(qiroGeometryPolyline, 30, 15)});
  ASSERT_EQ(overlay(client, te_pieces).code, 0);
  const auto pieces = sums(client, te_pieces);
  std::size_t any = 0;
  for (std::int32_t a = 0; a < 30; ++a) {
    for (std::int32_t b = 0; b < 30; ++b) {
      const auto shape = [&](std::size_t input, std::int32_t id) -> const Shape& {
        return client.inputs[input][static_cast<std::size_t>(id)];
      };
      // Worked out once for each pair and then cut by all 30 lines, as a key of three ids stands
      // for what all three share.
      const Shape both = intersectionOf(shape(0, a), shape(1, b));
      for (std::int32_t c = 0; c < 30; ++c) {
        const double shared = measure(intersectionOf(both, shape(2, c)));
        const auto found = pieces.find({a, b, c});
        ASSERT_NEAR(found == pieces.end() ? 0 : found->second, shared, 1e-6);
        any += shared > 0;
      }
    }
  }
  // Makes sure that the comparison above was not merely one of zeros with zeros.
  EXPECT_GT(any, 10U);
}

TEST(TopologyEngine, DropsWhatIsThinnerThanTheTolerance) {
  // Two neighbours that leave a gap and an overlap of 0.0005 along a side, inside a larger square.
  MemoryClient client({{square(0, 0, 10), square(20, 0, 10)},
                       {polygon({{-1, -1}, {-1, 11}, {5, 11}, {5, -1}}),
                        polygon({{5.0005, -1}, {5.0005, 11}, {11, 11}, {11, -1}}),
                        polygon({{29.9995, 0}, {29.9995, 10}, {40, 10}, {40, 0}})}});
  ASSERT_EQ(overlay(client, te_pieces | te_rest, 0.001).code, 0);
  // The two halves of the first square. The strip that the third cover shares with the second
  // square is 0.0005 wide and goes.
  EXPECT_EQ(sums(client, te_pieces).size(), 2U);
  const auto rests = sums(client, te_rest);
  // The gap in the first square is dropped too, so only the second square has a rest. The strip is
  // worth 0.005, within the bound whether it is taken off or not.
  ASSERT_EQ(rests.size(), 1U);
  EXPECT_NEAR(rests.at({1}), 100, 0.01);
}

TEST(TopologyEngine, RepairsOrLeavesOutBadPolygonsAndSaysSo) {
  const Shape crossing = polygon({{0, 0}, {10, 10}, {10, 0}, {0, 10}});  // two triangles of 25 each
  const Shape nothing = polygon({{2, 2}, {3, 3}});
  MemoryClient client({{crossing, nothing, square(0, 0, 4)}, {square(-1, -1, 20), crossing}});
  ASSERT_EQ(overlay(client, te_pieces, 0, 3).code, 0);
  // Must come before the lookups, since [] would add an empty entry. The extra parentheses there
  // keep the comma in the key from splitting the macro's arguments.
  ASSERT_EQ(client.complaints.size(), 3U);
  EXPECT_NE((client.complaints[{0, 0}].find(L"repaired")), std::wstring::npos);
  EXPECT_NE((client.complaints[{0, 1}].find(L"left out")), std::wstring::npos);
  EXPECT_NE((client.complaints[{1, 1}].find(L"repaired")), std::wstring::npos);
  const auto pieces = sums(client, te_pieces);
  EXPECT_NEAR(pieces.at({0, 0}), 50, 1e-9);
  // The same crossing polygon from both inputs: once repaired, each keeps both triangles, so they
  // share 2 * 25.
  EXPECT_NEAR(pieces.at({0, 1}), 50, 1e-9);
  EXPECT_NEAR(pieces.at({2, 0}), 16, 1e-9);
}

TEST(TopologyEngine, TellsWhyItDoesNotRun) {
  const auto statusOf = [](std::vector<std::vector<Shape>> inputs, int keep, double tolerance,
                           HRESULT writing) {
    MemoryClient client(std::move(inputs));
    client.writing = writing;
    return overlay(client, keep, tolerance);
  };
  const std::vector<Shape> one{square(0, 0, 1)};
  // Refused for what was asked: a single input, a tolerance below zero, and te_rest with three
  // inputs.
  EXPECT_EQ(statusOf({one}, te_pieces, 0, S_OK), (TE_Status{2, 44}));
  EXPECT_EQ(statusOf({one, one}, te_pieces, -1, S_OK), (TE_Status{2, 51}));
  EXPECT_EQ(statusOf({one, one, one}, te_rest, 0, S_OK), (TE_Status{2, 13}));
  // Here the run itself starts, and the HRESULT that the client returned from Write comes back
  // unchanged.
  EXPECT_EQ(statusOf({one, one}, te_pieces, 0, E_ABORT), (TE_Status{4, E_ABORT}));
  TE_Context context = nullptr;
  // Holds because each overlay() above has stopped the engine again before it returned.
  EXPECT_NE(TE_Context_Open(&context).code, 0) << "the engine is not started";
}

}  // namespace
}  // namespace qiro::test
