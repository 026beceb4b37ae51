// Whatever an overlay gives has to add up, on layers that make it hard: borders that are shared, nearly
// shared, or touched in the middle, and shapes a little beside their own copies.
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <numbers>
#include <random>

#include "platform/geometry/operations.h"
#include "tests/platform/topology/memoryclient.h"

namespace qiro::test {
namespace {

constexpr double kTolerance = 1e-6;

double measure(const Shape& shape) { return shape.dimension() == 2 ? areaOf(shape) : lengthOf(shape); }

class Layers {
 public:
  explicit Layers(unsigned seed) : random_(seed) {}

  double number(double low, double high) { return std::uniform_real_distribution(low, high)(random_); }
  bool chance(double part) { return number(0, 1) < part; }

  // Stars that overlap. Each may be a copy of one before it, with some corners off by up to `noise` or lying
  // on somebody's edge.
  std::vector<Shape> wicked(int count, double noise, const std::vector<Shape>& like = {}) {
    std::vector<Shape> shapes = like;
    while (shapes.size() < like.size() + static_cast<std::size_t>(count)) {
      Shape shape = !shapes.empty() && chance(0.5) ? anyOf(shapes) : star();
      for (WKSPoint& at : shape.xy) {
        if (chance(0.3)) at = at + WKSPoint{number(-noise, noise), number(-noise, noise)};
        if (!shapes.empty() && chance(0.05)) at = placeOn(anyOf(shapes));
      }
      shape.xy.back() = shape.xy.front();
      shape = simplified(shape);
      if (areaOf(shape) > 0.01) shapes.push_back(std::move(shape));
    }
    return {shapes.begin() + static_cast<std::ptrdiff_t>(like.size()), shapes.end()};
  }

  // Lots side by side: every border belongs to two of them.
  std::vector<Shape> lots(int side, double from, double size) {
    std::vector<WKSPoint> corners;
    for (int row = 0; row <= side; ++row) {
      for (int column = 0; column <= side; ++column)
        corners.push_back(
            {from + size * (column + number(-0.3, 0.3)), from + size * (row + number(-0.3, 0.3))});
    }
    std::vector<Shape> result;
    for (int row = 0; row < side; ++row) {
      for (int column = 0; column < side; ++column) {
        Shape lot(qiroGeometryPolygon);
        lot.beginPart();
        const int first = row * (side + 1) + column;
        for (const int corner : {first, first + side + 1, first + side + 2, first + 1, first})
          lot.add(corners[static_cast<std::size_t>(corner)]);
        result.push_back(lot);
      }
    }
    return result;
  }

 private:
  Shape star() {
    const WKSPoint centre{number(0, 20), number(0, 20)};
    Shape shape(qiroGeometryPolygon);
    shape.beginPart();
    const int corners = static_cast<int>(number(3, 20));
    for (int i = 0; i < corners; ++i) {
      const double angle = -2 * M_PI * i / corners, reach = number(1, 6);
      shape.add({centre.X + reach * std::cos(angle), centre.Y + reach * std::sin(angle)});
    }
    shape.append(shape, 0);
    return shape;
  }
  const Shape& anyOf(const std::vector<Shape>& shapes) {
    return shapes[static_cast<std::size_t>(number(0, static_cast<double>(shapes.size())))];
  }
  WKSPoint placeOn(const Shape& shape) {
    const auto edge = static_cast<std::size_t>(number(0, static_cast<double>(shape.size() - 1)));
    return shape.xy[edge] + number(0, 1) * (shape.xy[edge + 1] - shape.xy[edge]);
  }

  std::mt19937 random_;
};

std::vector<Shape> outlinesOf(std::vector<Shape> polygons) {
  for (Shape& shape : polygons) {
    shape.type = qiroGeometryPolyline;
    for (Shape::Part& part : shape.parts) part.hole = false;
  }
  return polygons;
}

double distanceToAny(WKSPoint at, const std::vector<Shape>& shapes) {
  double least = 1e9;
  for (const Shape& shape : shapes) least = std::min(least, distanceBetween(Shape::point(at.X, at.Y), shape));
  return least;
}
bool isDeepInAny(WKSPoint at, const std::vector<Shape>& shapes, double depth) {
  const Shape point = Shape::point(at.X, at.Y);
  return std::ranges::any_of(shapes, [&](const Shape& shape) {
    return related(shape, point, Relation::contains) && distanceBetween(point, boundaryOf(shape)) > depth;
  });
}

// Of its longest edge.
WKSPoint middleOf(const Shape& line) {
  std::pair<double, WKSPoint> longest{0, {}};
  for (std::size_t part = 0; part < line.parts.size(); ++part) {
    for (std::size_t i = line.parts[part].start; i + 1 < line.partEnd(part); ++i) {
      const double length = line.xy[i].Distance(line.xy[i + 1]);
      if (length > longest.first) longest = {length, line.xy[i] + 0.41421 * (line.xy[i + 1] - line.xy[i])};
    }
  }
  return longest.second;
}

struct Case {
  const char* name;
  bool lines, overLines;
};

TEST(OverlayResults, CoveredAndRestMakeTheWhole) {
  constexpr double far = 8 * kTolerance;
  for (unsigned seed = 1; seed <= 30; ++seed) {
    for (const auto& [name, lines, overLines] :
         {Case{"polygons", false, false}, Case{"lines over polygons", true, false},
          Case{"lines", true, true}}) {
      SCOPED_TRACE(std::string(name) + ", seed " + std::to_string(seed));
      Layers layers(seed);
      const double noise = std::array{0.0, 1e-9, 0.9 * kTolerance, 3 * kTolerance}[seed % 4];
      auto first = layers.wicked(12, noise), second = layers.wicked(12, noise, first);
      if (lines) first = outlinesOf(std::move(first));
      if (overLines) second = outlinesOf(std::move(second));
      MemoryClient client({first, second});
      ASSERT_EQ(overlay(client, te_rest | te_covered, kTolerance).code, 0);
      std::map<std::int32_t, double> sums;
      for (const auto& [kind, from, shape] : client.results) {
        std::wstring why;
        ASSERT_TRUE(isValidShape(shape, &why)) << from[0] << std::string(why.begin(), why.end());
        sums[from[0]] += measure(shape);
        // Each piece is judged by a place in its middle, unless it is too small to have one.
        if (measure(shape) < 1e-3) continue;
        const WKSPoint middle = lines ? middleOf(shape) : labelPointOf(shape);
        if (kind == te_covered) {
          ASSERT_LT(distanceToAny(middle, second), far) << from[0];
        } else {
          ASSERT_FALSE(isDeepInAny(middle, second, far)) << from[0];
          if (overLines && noise < 1e-8) {
            ASSERT_GT(distanceToAny(middle, second), kTolerance / 2) << from[0];
          }
        }
      }
      for (std::size_t i = 0; i < first.size(); ++i) {
        const double slack = lines ? 40 * kTolerance : far * lengthOf(first[i]);
        ASSERT_NEAR(sums[static_cast<std::int32_t>(i)], measure(first[i]), slack) << i;
      }
    }
  }
}

TEST(OverlayResults, AreTheSameFromBothSides) {
  for (unsigned seed = 1; seed <= 20; ++seed) {
    Layers layers(seed);
    const auto first = layers.wicked(15, kTolerance), second = layers.wicked(15, kTolerance, first);
    MemoryClient there({first, second}), back({second, first});
    ASSERT_EQ(overlay(there, te_pieces, kTolerance).code, 0);
    ASSERT_EQ(overlay(back, te_pieces, kTolerance).code, 0);
    std::map<std::pair<std::int32_t, std::int32_t>, double> difference;
    for (const auto& each : there.results) difference[{each.from[0], each.from[1]}] += areaOf(each.shape);
    for (const auto& each : back.results) difference[{each.from[1], each.from[0]}] -= areaOf(each.shape);
    for (const auto& [pair, area] : difference)
      ASSERT_NEAR(area, 0, 1e-3) << seed << ": " << pair.first << " and " << pair.second;
  }
}

// All edges of some shapes, added up with their direction: borders that are there once from either side, to
// the last bit, are gone, and the outline of all is left.
double outlineOf(const std::vector<Shape>& shapes) {
  std::map<std::array<double, 4>, int> edges;
  for (const Shape& shape : shapes) {
    for (std::size_t part = 0; part < shape.parts.size(); ++part) {
      for (std::size_t i = shape.parts[part].start; i + 1 < shape.partEnd(part); ++i) {
        const WKSPoint a = shape.xy[i], b = shape.xy[i + 1];
        ++edges[{a.X, a.Y, b.X, b.Y}], --edges[{b.X, b.Y, a.X, a.Y}];
      }
    }
  }
  double length = 0;
  for (const auto& [edge, count] : edges)
    length += count > 0 ? std::hypot(edge[2] - edge[0], edge[3] - edge[1]) : 0;
  return length;
}

TEST(OverlayResults, FitTheirNeighboursToTheLastBit) {
  Layers layers(5);
  const auto first = layers.lots(20, 0, 5), second = layers.lots(15, 12, 4);
  MemoryClient client({first, second});
  ASSERT_EQ(overlay(client, te_pieces | te_rest, kTolerance, 3).code, 0);
  std::vector<Shape> pieces;
  for (const auto& each : client.results) pieces.push_back(each.shape);
  ASSERT_GT(pieces.size(), 700U);
  EXPECT_NEAR(outlineOf(pieces), outlineOf(first), 1e-9);
}

// The same lots, measured twice: each corner is a few tolerances off, and between the borders lie slivers.
TEST(OverlayResults, LoseNoSlivers) {
  Layers layers(5);
  const auto first = layers.lots(20, 0, 5);
  for (const double off : {2 * kTolerance, 5 * kTolerance, 100 * kTolerance}) {
    auto second = first;
    for (Shape& shape : second) {
      for (WKSPoint& at : shape.xy) at = at + off * WKSPoint{std::sin(1e3 * at.X), std::cos(1e3 * at.Y)};
    }
    MemoryClient client({first, second});
    ASSERT_EQ(overlay(client, te_pieces | te_rest, kTolerance).code, 0);
    double difference = 0;
    for (const Shape& lot : first) difference -= areaOf(lot);
    for (const auto& each : client.results) difference += areaOf(each.shape);
    EXPECT_NEAR(difference, 0, 1e-4) << off;
  }
}

// Most cells of a grid meet a few islands of a large country, and hold these whole.
TEST(OverlayResults, OfIslandsAreNotTheCountry) {
  for (const qiroGeometryType type : {qiroGeometryPolygon, qiroGeometryPolyline}) {
    Shape country(type);
    std::vector<Shape> cells;
    for (int i = 0; i < 100; ++i) {
      const double x = i % 10 * 10, y = i / 10 * 10;
      country.beginPart();
      for (int corner = 0; corner <= 300; ++corner) {
        const double turn = corner % 300 * std::numbers::pi / 150;
        country.add({x + 5 + 3 * std::sin(turn), y + 5 + 3 * std::cos(turn)});
      }
      cells.push_back(Shape::envelope({x, y, x + 10, y + 10}));
    }
    MemoryClient client({{country}, cells});
    ASSERT_EQ(overlay(client, te_pieces, kTolerance).code, 0);
    ASSERT_EQ(client.results.size(), cells.size());
    for (const auto& each : client.results) EXPECT_EQ(each.shape.parts.size(), 1U);
  }
}

// Files of other programs may tell a smaller box than their shape has.
TEST(OverlayResults, AddUpWhereBoxesAreTooSmall) {
  Layers layers(8);
  const auto first = layers.lots(12, 0, 5), second = layers.lots(7, 3, 5);
  MemoryClient client({first, second});
  client.toldSize = 0.6;
  ASSERT_EQ(overlay(client, te_pieces | te_rest, kTolerance).code, 0);
  double difference = 0;
  for (const Shape& lot : first) difference -= areaOf(lot);
  for (const auto& each : client.results) difference += areaOf(each.shape);
  EXPECT_NEAR(difference, 0, 1e-4);
}

// A layer over a copy that lies beside it by less than the tolerance, as after a projection there and back.
TEST(OverlayResults, OfALayerOverItselfAreTheLayer) {
  for (const double noise : {0.0, 1e-9, 0.3 * kTolerance}) {
    SCOPED_TRACE(noise);
    Layers layers(9);
    const auto lots = layers.lots(20, 0, 5);
    auto copy = lots;
    for (Shape& shape : copy) {
      for (WKSPoint& at : shape.xy)
        at = at + WKSPoint{noise * std::sin(1e3 * at.X), noise * std::cos(1e3 * at.Y)};
    }
    for (const bool lines : {false, true}) {
      MemoryClient client(lines ? std::vector{outlinesOf(lots), outlinesOf(copy)} : std::vector{lots, copy});
      ASSERT_EQ(overlay(client, te_rest | te_covered, kTolerance).code, 0);
      EXPECT_EQ(client.results.size(), 400U);
      for (const auto& each : client.results) ASSERT_EQ(each.kind, te_covered);
    }
    MemoryClient client({lots, copy});
    ASSERT_EQ(overlay(client, te_pieces, kTolerance).code, 0);
    EXPECT_EQ(client.results.size(), 400U);
  }
}

TEST(OverlayResults, OfPointsCountWhatIsWithinTheTolerance) {
  std::vector<Shape> wells, copies;
  for (int i = 0; i < 400; ++i) {
    wells.push_back(Shape::point(i % 20, i / 20));
    copies.push_back(Shape::point(i % 20 + 0.7 * kTolerance, i / 20 - 0.7 * kTolerance));
  }
  copies.pop_back();
  MemoryClient client({wells, copies});
  ASSERT_EQ(overlay(client, te_rest | te_pieces, kTolerance).code, 0);
  EXPECT_EQ(std::ranges::count(client.results, te_pieces, &MemoryClient::Result::kind), 399);
  EXPECT_EQ(std::ranges::count(client.results, te_rest, &MemoryClient::Result::kind), 1);
}

TEST(OverlayResults, HaveTheHeightsAndMeasuresOfTheirFeature) {
  const auto aware = [](Shape shape, auto height) {
    shape.setAware(true, true, false);
    for (std::size_t i = 0; i < shape.size(); ++i)
      shape.z[i] = height(shape.xy[i]), shape.m[i] = 2 * shape.z[i];
    return shape;
  };
  const auto slope = [](WKSPoint at) { return 700 + at.X; };
  Shape contour(qiroGeometryPolyline);
  contour.beginPart();
  for (const WKSPoint at : {WKSPoint{-5, 3}, {5, 4}, {20, 3}}) contour.add(at);
  const Shape lot = Shape::envelope({0, 0, 10, 10}), over = Shape::envelope({4, 2, 30, 8});
  for (const Shape& feature : {aware(contour, slope), aware(lot, slope)}) {
    MemoryClient client({{feature}, {aware(over, [](WKSPoint) { return 0.0; })}});
    ASSERT_EQ(overlay(client, te_pieces | te_rest | te_covered, kTolerance).code, 0);
    ASSERT_EQ(client.results.size(), 3U);
    for (const auto& each : client.results) {
      ASSERT_TRUE(each.shape.hasZ && each.shape.hasM);
      for (std::size_t i = 0; i < each.shape.size(); ++i) {
        EXPECT_NEAR(each.shape.z[i], slope(each.shape.xy[i]), 1e-9);
        EXPECT_NEAR(each.shape.m[i], 2 * slope(each.shape.xy[i]), 1e-9);
      }
    }
  }
}

TEST(OverlayResults, OfFlatFeaturesHaveTheHeightsAndMeasuresOfWhatTheyShareThemWith) {
  const auto slope = [](WKSPoint at) { return 700 + at.X + 2 * at.Y; };
  const auto high = [&](Shape shape) {
    shape.setAware(true, true, false);
    for (std::size_t i = 0; i < shape.size(); ++i) shape.m[i] = -(shape.z[i] = slope(shape.xy[i]));
    return shape;
  };
  Shape road(qiroGeometryPolyline);
  road.beginPart();
  for (const WKSPoint at : {WKSPoint{-5, 3}, {5, 4}, {20, 3}}) road.add(at);
  const Shape lot = Shape::envelope({0, 0, 10, 10}), over = Shape::envelope({4, 2, 30, 8});
  for (const auto& [flat, other] :
       {std::pair(lot, over), std::pair(road, over), std::pair(lot, road), std::pair(Shape::point(5, 5), lot),
        std::pair(Shape::point(4, 8), over), std::pair(Shape::point(5, 5), Shape::point(5, 5))}) {
    MemoryClient client({{flat}, {high(other)}});
    ASSERT_EQ(overlay(client, te_pieces, kTolerance).code, 0);
    ASSERT_EQ(client.results.size(), 1U);
    const Shape& piece = client.results[0].shape;
    ASSERT_TRUE(piece.hasZ && piece.hasM);
    for (std::size_t i = 0; i < piece.size(); ++i) {
      EXPECT_NEAR(piece.z[i], slope(piece.xy[i]), 1e-9);
      EXPECT_NEAR(piece.m[i], -slope(piece.xy[i]), 1e-9);
    }
  }
}

TEST(OverlayResults, LeaveOutAndNameWhatLiesNowhere) {
  const Shape lot = Shape::envelope({0, 0, 10, 10});
  Shape road(qiroGeometryPolyline);
  road.beginPart();
  for (const WKSPoint at : {WKSPoint{-5, 5}, {5, 5}, {15, 5}}) road.add(at);
  for (const double nowhere : {-1.797e308, HUGE_VAL, kNoValue}) {
    Shape lost = road;
    lost.xy[1].Y = nowhere;
    MemoryClient client({{road, lost}, {lot, Shape::envelope({0, 0, HUGE_VAL, 5})}});
    ASSERT_EQ(overlay(client, te_pieces, kTolerance).code, 0);
    ASSERT_EQ(client.results.size(), 1U);
    EXPECT_EQ(lengthOf(client.results[0].shape), 10);
    EXPECT_EQ(client.complaints.size(), 2U);
  }
}

TEST(OverlayResults, NameWhatIsTooSmallToBeDivided) {
  const double thin = kTolerance / 3;
  MemoryClient client({{Shape::envelope({0, 0, 10, thin}), Shape::envelope({0, 20, 10, 20 + thin})},
                       {Shape::envelope({5, -5, 20, 5})}});
  ASSERT_EQ(overlay(client, te_rest, kTolerance).code, 0);
  ASSERT_EQ(client.results.size(), 1U);  // what nothing meets stays as it is
  EXPECT_EQ(client.results[0].from[0], 1);
  EXPECT_TRUE((client.complaints.contains({0, 0})));
}

}  // namespace
}  // namespace qiro::test
