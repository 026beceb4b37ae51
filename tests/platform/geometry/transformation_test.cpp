#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "platform/com/answer.h"
#include "platform/geometry/areas.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/shownarea.h"

namespace qiro {
namespace {

using System = std::shared_ptr<const CoordinateSystem>;

Shape polygonOf(std::initializer_list<std::vector<WKSPoint>> rings) {
  Shape polygon(qiroGeometryPolygon);
  for (const std::vector<WKSPoint>& ring : rings) {
    polygon.beginPart(!polygon.parts.empty());
    for (const WKSPoint& at : ring) polygon.add(at);
    polygon.add(ring.front());
  }
  return polygon;
}

std::vector<WKSPoint> starAround(WKSPoint middle, double size, std::mt19937& random) {
  std::uniform_real_distribution<double> reach(0.4, 1);
  std::vector<WKSPoint> ring;
  for (int i = 0; i < 12; ++i) {
    const double angle = i * std::numbers::pi / 6, radius = size * reach(random);
    ring.push_back({middle.X + radius * std::cos(angle), middle.Y + radius * std::sin(angle)});
  }
  return ring;
}

bool isIn(const Shape& polygon, WKSPoint at) {
  Areas areas;
  return areas.contain(areas.add(polygon), at);
}

// Polygons with holes, on 180°, around the poles and beside them: what lies in them does so on every map.
TEST(WholeShapes, HoldTheSamePlacesOnEveryMap) {
  struct Place {
    std::int32_t code;
    WKSPoint middle;
    double size;
  };
  const Place places[] = {{3995, {0, 0}, 2e6},          {3995, {3e5, -2e5}, 1e6},   {3031, {0, 0}, 3e6},
                          {3031, {-1e6, 2e6}, 3e6},     {32760, {8e5, 8.1e6}, 4e5}, {32601, {1e5, 7e6}, 3e5},
                          {3857, {2.0037e7, 1e6}, 5e5}, {3035, {4e6, 3e6}, 1e6},    {8857, {0, 0}, 5e6},
                          {3571, {0, 1e6}, 2e6}};
  std::mt19937 random(7);
  for (const Place& place : places) {
    const System from = CoordinateSystem::fromCode(place.code);
    for (int round = 0; round < 5; ++round) {
      const Shape polygon = polygonOf({starAround(place.middle, place.size, random),
                                       starAround(place.middle, place.size * 0.39, random)});
      for (const std::int32_t code : {4326, 3857, 8857, 8859, 3995, 3571}) {
        if (code == place.code || (code == 3857 && place.size > 9e5))
          continue;  // that one ends before the poles
        const System to = CoordinateSystem::fromCode(code);
        Shape there = polygon;
        try {
          transformed(there, *from, *to, 1);
        } catch (const Failure& error) {
          EXPECT_EQ(place.code, 3031)
              << code
              << std::string(error.words.begin(),
                             error.words.end());  // around the place that a map of the north cannot show
          continue;
        }
        std::wstring reason;
        EXPECT_TRUE(isValidShape(there, &reason))
            << place.code << " to " << code << ": " << std::string(reason.begin(), reason.end());
        std::uniform_real_distribution<double> away(-place.size, place.size);
        int wrong = 0;
        for (int i = 0; i < 200; ++i) {
          const WKSPoint at{place.middle.X + away(random), place.middle.Y + away(random)};
          WKSPoint moved = at;
          transformPlaces({&moved, 1}, *from, *to);
          wrong += isIn(polygon, at) != isIn(there, moved);
        }
        EXPECT_LE(wrong, 1) << place.code << " to " << code;  // one may lie on an edge
      }
    }
  }
}

// Tiles around a pole: half of those that have a side on 180° lie west of it, and four have a corner at the pole.
TEST(WholeShapes, MayHaveASideWhereTheOtherMapEnds) {
  constexpr double kSize = 1e6;
  const System world = CoordinateSystem::fromCode(4326);
  std::mt19937 random(5);
  std::uniform_real_distribution<double> anywhere(-2 * kSize, 2 * kSize);
  for (const std::int32_t code : {3995, 3031}) {
    const System from = CoordinateSystem::fromCode(code);
    for (int i = 0; i < 16; ++i) {
      const double x = (i % 4 - 2) * kSize, y = (i / 4 - 2) * kSize;
      const Shape tile = polygonOf({{{x, y}, {x, y + kSize}, {x + kSize, y + kSize}, {x + kSize, y}}});
      Shape there = tile, asCopied = tile;
      transformed(there, *from, *world, 1);
      transformed(asCopied, *from, *world);
      SCOPED_TRACE(std::to_string(code) + " " + std::to_string(x) + " " + std::to_string(y));
      EXPECT_TRUE(isValidShape(there));
      EXPECT_LT(asCopied.extent().Width(), 91);
      for (int round = 0; round < 200; ++round) {
        const WKSPoint at{anywhere(random), anywhere(random)};
        WKSPoint moved = at;
        transformPlaces({&moved, 1}, *from, *world);
        EXPECT_EQ(isIn(tile, at), isIn(there, moved)) << at.X << " " << at.Y;
      }
    }
  }
}

TEST(WholeShapes, ThatTheirMapHadCutAreWholeAgain) {
  const System world = CoordinateSystem::fromCode(4326), south = CoordinateSystem::fromCode(3031);
  std::vector<WKSPoint> coast{{-180, -90}};
  for (int x = -180; x <= 180; x += 30) coast.push_back({x * 1.0, x % 90 ? -70.0 : -80.0});
  coast.push_back({180, -90});
  const Shape antarctica = polygonOf({coast});
  Shape round = antarctica;
  transformed(round, *world, *south);
  EXPECT_EQ(round.size(), 13u);  // no way to the pole
  EXPECT_TRUE(isValidShape(round));
  transformed(round, *south, *world);
  EXPECT_NEAR(geodesicArea(round, *world) / geodesicArea(antarctica, *world), 1, 1e-9);

  Shape neighbours(qiroGeometryPolygon);
  for (const double x : {-180.0, 170.0}) {
    neighbours.beginPart();
    for (const WKSPoint at : {WKSPoint{x, 60}, {x, 70}, {x + 10, 70}, {x + 10, 60}, {x, 60}})
      neighbours.add(at);
  }
  transformed(neighbours, *world, *CoordinateSystem::fromCode(3995));
  EXPECT_EQ(neighbours.parts.size(), 1u);
}

// Data often ends a little before the pole: what its ring around that encloses in degrees is nothing.
TEST(WholeShapes, MayEndBeforeThePole) {
  const System world = CoordinateSystem::fromCode(4326), south = CoordinateSystem::fromCode(3031);
  const System winkel = CoordinateSystem::fromText("ESRI:54042");
  std::vector<WKSPoint> ring;
  for (int x = -180; x <= 180; x += 10) ring.push_back({x * 1.0, -65});
  for (int x = 180; x >= -180; --x) ring.push_back({x * 1.0, -89.999});
  Shape straight = polygonOf({ring}), around = straight;
  transformed(straight, *world, *south);
  transformed(around, *world, *winkel);
  transformed(around, *winkel, *south);
  EXPECT_NEAR(areaOf(around) / areaOf(straight), 1, 1e-6);
}

// Data of the world often has -180 where a ring of the east reaches 180.
TEST(WholeShapes, WithTheNumbersOfTheOtherSideAreMended) {
  const System world = CoordinateSystem::fromCode(4326);
  const Shape east = polygonOf({{{170, 60}, {170, 70}, {-180, 69}, {175, 65}, {-180, 61}}});
  const Shape right = polygonOf({{{170, 60}, {170, 70}, {180, 69}, {175, 65}, {180, 61}}});
  for (const std::int32_t code : {3995, 3857, 8859}) {
    Shape there = east, expected = right;
    transformed(there, *world, *CoordinateSystem::fromCode(code));
    transformed(expected, *world, *CoordinateSystem::fromCode(code));
    EXPECT_TRUE(isValidShape(there)) << code;
    EXPECT_NEAR(areaOf(there) / areaOf(expected), 1, 1e-9) << code;
  }
  Shape wide = polygonOf({{{-180, 0}, {-180, 10}, {100, 10}, {100, 0}}});  // this is what it says
  transformed(wide, *world, *CoordinateSystem::fromCode(3857));
  EXPECT_NEAR(wide.extent().Width(), 280 * 111319.49, 100);
}

TEST(WholeShapes, KeepTheirVerticesAndHeights) {
  Shape line(qiroGeometryPolyline);
  line.setAware(true, false, false);
  line.beginPart();
  line.add({300000, 8000000}, 10);
  line.add({900000, 8000000}, 70);
  transformed(line, *CoordinateSystem::fromCode(32760), *CoordinateSystem::fromCode(4326));
  ASSERT_EQ(line.parts.size(), 2u);  // cut at 180°
  ASSERT_EQ(line.size(), 4u);
  EXPECT_EQ(line.xy[1].X, 180);
  EXPECT_EQ(line.xy[2].X, -180);
  EXPECT_EQ(line.z[1], line.z[2]);
  EXPECT_NEAR(line.z[1], 61.8, 0.1);
  EXPECT_EQ(line.z[3], 70);
}

// Far in the north a straight edge of a map leaves the straight way in longitude and latitude by hundreds of
// metres.
TEST(WholeShapes, FollowTheEdgesOfTheirMap) {
  const System from = CoordinateSystem::fromCode(32633), to = CoordinateSystem::fromCode(4326);
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  line.add({300000, 8700000});
  line.add({700000, 8720000});
  Shape there = line;
  transformed(there, *from, *to, 0.1);
  double farthest = 0;
  for (std::size_t i = 1; i < there.size(); ++i) {
    for (const double ratio : {0.25, 0.5, 0.75}) {
      WKSPoint at = there.xy[i - 1] + ratio * (there.xy[i] - there.xy[i - 1]);
      transformPlaces({&at, 1}, *to, *from);
      const WKSPoint way = line.xy[1] - line.xy[0], offset = at - line.xy[0];
      farthest = std::max(farthest, std::fabs(way.X * offset.Y - way.Y * offset.X) / way.Norm());
    }
  }
  EXPECT_LT(farthest, 0.11);
  EXPECT_LT(there.size(), 600u);
}

// Boxes around a pole, with corners alone: between these their sides are no straight lines there.
TEST(WholeShapes, FollowSidesThatGoAroundAPole) {
  const System world = CoordinateSystem::fromCode(4326), arctic = CoordinateSystem::fromCode(3995);
  for (const WKSEnvelope& box : {WKSEnvelope{0, 66, 90, 90}, {-180, 66, 180, 90}, {-60, 60, 60, 80}}) {
    Shape there =
        polygonOf({{{box.XMin, box.YMin}, {box.XMin, box.YMax}, {box.XMax, box.YMax}, {box.XMax, box.YMin}}});
    transformed(there, *world, *arctic);
    for (double x = -175; x < 180; x += 10) {
      for (double y = 55.5; y < 90; y += 2.5) {
        WKSPoint at{x, y};
        transformPlaces({&at, 1}, *world, *arctic);
        EXPECT_EQ(isIn(there, at), box.Contains({x, y, x, y})) << x << " " << y;
      }
    }
  }
}

TEST(WholeShapes, WithSenselessPlacesAreRefused) {
  const System from = CoordinateSystem::fromCode(4326), to = CoordinateSystem::fromCode(3035);
  for (const double wrong : {1e9, 1e300, std::numeric_limits<double>::infinity(), kNoValue}) {
    Shape shape = polygonOf({{{0, 50}, {1, 51}, {wrong, 50}}});
    const Shape before = shape;
    EXPECT_THROW(transformed(shape, *from, *to, 0.1), Failure) << wrong;
    EXPECT_EQ(shape.size(), before.size());
  }
  // Brazil lies on both sides of where a map of the Pacific ends.
  Shape brazil = polygonOf({{{-70, -10}, {-70, 4}, {-40, 4}, {-40, -10}}});
  EXPECT_THROW(transformed(brazil, *from, *CoordinateSystem::fromCode(32760)), Failure);
  // Around such a place an extent has no end, and as few corners as others.
  for (const double wrong : {1e38, std::numeric_limits<double>::infinity()})
    EXPECT_LT(outlineOf({10, 45, wrong, wrong}, *CoordinateSystem::fromCode(4326)).size(), 100u);
}

// What lies in an area lies in its box on every map, also where a pole or the end of the other map is in it.
TEST(Boxes, HoldWhatTheirAreaHolds) {
  const std::int32_t codes[] = {4326, 3857, 3832, 8857, 6933, 3035, 3031, 3995, 3413, 32633};
  const System world = CoordinateSystem::fromCode(4326);
  std::mt19937 random(3);
  std::uniform_real_distribution<double> longitude(-180, 180), latitude(-1, 1), reach(0.1, 1);
  for (const std::int32_t fromCode : codes) {
    for (const std::int32_t toCode : codes) {
      const System from = CoordinateSystem::fromCode(fromCode), to = CoordinateSystem::fromCode(toCode);
      for (int round = 0; round < 6; ++round) {
        // Most of the globe, as layers are that hold a few countries too many; then less and less.
        const double share = std::pow(0.5, round);
        if (toCode == 32633 && share > 0.2)
          continue;  // a map of its zone, not of the other side of the globe
        const WKSPoint middle{longitude(random), 80 * latitude(random)};
        std::vector<WKSPoint> places;
        for (int i = 0; i < 500; ++i) {
          places.push_back(
              {middle.X + share * (longitude(random) - middle.X),
               middle.Y + share * (std::asin(latitude(random)) * 180 / std::numbers::pi * 0.97 - middle.Y)});
        }
        transformPlaces(places, *world, *from);
        std::erase_if(places, [](WKSPoint at) { return !std::isfinite(at.X) || !std::isfinite(at.Y); });
        WKSEnvelope area;
        for (const WKSPoint& at : places) area.Union(at.X, at.Y);
        WKSEnvelope box = transformed(area, *from, *to);
        box.Expand(1.01, 1.01, true);
        transformPlaces(places, *from, *to);
        std::ptrdiff_t missed = std::ranges::count_if(places, [&](WKSPoint at) {
          return std::isfinite(at.X) && std::isfinite(at.Y) && !box.Contains({at.X, at.Y, at.X, at.Y});
        });
        EXPECT_EQ(missed, 0) << fromCode << " to " << toCode << ", " << share << " of the globe";
      }
    }
  }
}

// Longitude first, whatever the axes say. The numbers are those of cs2cs.
TEST(Transformation, GoesTheWayToAnotherDatumThatTheTextBringsAlong) {
  const std::string datum = "DATUM[\"D\",SPHEROID[\"Bessel 1841\",6377397.155,299.1528128],TOWGS84[";
  const std::string rest =
      "]],PRIMEM[\"Greenwich\",0],UNIT[\"degree\",0.0174532925199433],AXIS[\"Latitude\",NORTH],"
      "AXIS[\"Longitude\",EAST],AUTHORITY[\"EPSG\",\"4314\"]]";
  const System own =
      CoordinateSystem::fromText("GEOGCS[\"DHDN\"," + datum + "100,73,418,0.2,0,-2.4,6.7" + rest);
  const System known = CoordinateSystem::fromText("GEOGCS[\"DHDN\"," + datum +
                                                  "598.1,73.7,418.2,0.202,0.045,-2.455,6.7" + rest);
  ASSERT_TRUE(own && known);
  EXPECT_EQ(known->code(), 4314);
  EXPECT_EQ(own->code(), 0);
  EXPECT_FALSE(own->sameAs(*known));
  WKSPoint at{9, 50};
  transformPlaces({&at, 1}, *CoordinateSystem::fromText(own->entry().text),
                  *CoordinateSystem::fromCode(4326));
  EXPECT_NEAR(at.X, 9.000055929, 1e-7);
  EXPECT_NEAR(at.Y, 50.002253293, 1e-7);
}

// Its longitudes count in grads from Paris, and come first.
TEST(Transformation, LeadsOnFromTheTextsOfShapefiles) {
  const System paris = CoordinateSystem::fromText(
      "GEOGCS[\"GCS_NTF_Paris\",DATUM[\"D_NTF\",SPHEROID[\"Clarke_1880_IGN\",6378249.2,293.466021293627]],"
      "PRIMEM[\"Paris\",2.33722917],UNIT[\"Grad\",0.0157079632679489]]");
  WKSPoint at{10, 50};
  transformPlaces({&at, 1}, *paris, *CoordinateSystem::fromCode(4326));
  EXPECT_NEAR(at.X, 11.3365, 0.002);
  EXPECT_NEAR(at.Y, 45, 0.002);
}

TEST(Transformation, HeightsGoIntoWhatFilesKeep) {
  const System system = CoordinateSystem::fromCode(5555);
  EXPECT_EQ(system->code(), 25832);
  EXPECT_EQ(system->entry().code, 5555);
  EXPECT_FALSE(std::isnan(CoordinateSystem::fromText(system->entry().text)->heightUnit()));
}

}  // namespace
}  // namespace qiro
