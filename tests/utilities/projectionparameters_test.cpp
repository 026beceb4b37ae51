/*
 * Checks two calculators against figures that can be worked out by hand and against registered
 * spatial references. The zone tests go from a designator to its central meridian, then to a
 * projected system built on WGS 84, and compare the coordinates that this system gives with those
 * of the registered zone. The parameter tests hand over small geographic shapes and read a
 * meridian and parallels back through out pointers, where null leaves an output out. The status is
 * checked along with the values, because a parallel past the pole is still reported together with
 * its numbers.
 */
#include "qiro/utilities/projectionparameters.h"

#include <gtest/gtest.h>

#include "platform/com/createinstance.h"

namespace qiro {
namespace {

TEST(UtmZones, KnowTheirMeridians) {
  // The regular meridian is 6 * zone - 183, so 33 gives 15. Zones 31V and 32V depart from it
  // because 32V is widened to 3 to 12 degrees, with 7.5 as its middle, and 31V is cut to 0 to 3.
  // In band X, zone 31 covers 0 to 9 and zone 37 covers 33 to 42, hence 4.5 and 37.5. Zone 35X is
  // widened to both sides alike and keeps 27.
  const std::pair<const wchar_t*, double> cases[] = {{L"32V", 7.5},  {L"32U", 9},   {L"33M", 15},
                                                     {L"31V", 1.5},  {L"31X", 4.5}, {L"35X", 27},
                                                     {L"01N", -177}, {L"60N", 177}, {L"37X", 37.5}};
  for (const auto& [zone, meridian] : cases) EXPECT_EQ(UTMCalculator::GetCentralMeridian(zone), meridian);
}

ComPtr<IGeometry> pointAt(double x, double y) {
  return query<IGeometry>(makePoint(x, y, spatialReferenceOf(4326).get()));
}

// Project changes the point itself, and the coordinates are then read from that same object. Each
// call therefore needs a fresh point in degrees, such as pointAt returns.
WKSPoint projected(const ComPtr<IGeometry>& point, ISpatialReference* into) {
  EXPECT_EQ(point->Project(into), S_OK);
  WKSPoint at;
  query<IPoint>(point)->QueryCoords(&at.X, &at.Y);
  return at;
}

// The register's own zones on WGS 84 are 32601 to 32660 in the north and 32701 to 32760 in the south.
TEST(UtmZones, AgreeWithTheRegister) {
  const auto geographic = query<IGeographicCoordinateSystem>(spatialReferenceOf(4326));
  for (int zone = 1; zone <= 60; zone += 7) {
    for (const bool north : {true, false}) {
      // Zones below 10 need the leading zero, as in 01N. N and M are the bands on either side of
      // the equator, so the letter alone decides the hemisphere.
      const String designator = String::formatted(L"%02d%s", zone, north ? L"N" : L"M");
      ComPtr<IProjectedCoordinateSystem> built;
      ASSERT_EQ(UTMCalculator::BuildUTMZone(designator, designator, geographic.get(), built.out()), S_OK);
      // The point lies 1.5 degrees east of the central meridian, for zone 1 at -175.5 instead of
      // -177. On the meridian itself the easting would be the same at every scale, and a wrong
      // scale factor would show only in the northing.
      const double x = 6 * zone - 181.5, y = north ? 42 : -42;
      const WKSPoint ours = projected(pointAt(x, y), query<ISpatialReference>(built).get());
      const WKSPoint theirs =
          projected(pointAt(x, y), spatialReferenceOf((north ? 32600 : 32700) + zone).get());
      EXPECT_NEAR(ours.X, theirs.X, 1e-4);
      EXPECT_NEAR(ours.Y, theirs.Y, 1e-4);
    }
  }
}

TEST(UtmZones, AreNamedAfterTheirSystem) {
  const auto reference = spatialReferenceOf(4326);
  ComPtr<IProjectedCoordinateSystem> zone;
  ASSERT_EQ(UTMCalculator::BuildUTMZone(L"32V", L"32V", query<IGeographicCoordinateSystem>(reference).get(),
                                        zone.out()),
            S_OK);
  // The expected name is put together from the name of the underlying system, so the test holds
  // however the platform spells that one.
  BString name, below;
  query<ISpatialReference>(zone)->get_Name(name.out());
  reference->get_Name(below.out());
  EXPECT_EQ(name, String::formatted(L"%s_UTM_Zone_32V_(Calculated)", below).c_str());
}

// The box runs from 10 to 20 degrees east, which puts its middle at 15. A latitude of 70 with a
// height of 40 reaches exactly to the pole.
ComPtr<IGeometry> boxAt(double latitude, double height) {
  return makeGeometry(Shape::envelope({10, latitude - height / 2, 20, latitude + height / 2}),
                      spatialReferenceOf(4326).get());
}

TEST(ProjectionParameters, LieAtAFractionOfTheHeight) {
  struct Case {
    double latitude, height, fraction;
    HRESULT answer;
    double first, second;
  };
  // The parallels lie at latitude -/+ fraction * height: 60 -/+ 0.25 * 30 gives 52.5 and 67.5.
  // When both are asked for, the sign of the fraction makes no difference and the lower one comes
  // first. In the last case 70 + 0.6 * 40 = 94 lies past the pole. The answer 515 is positive, so
  // SUCCEEDED would accept it, and both values are still filled in.
  for (const Case& each : {Case{60, 30, 0.25, S_OK, 52.5, 67.5}, Case{60, 30, -0.25, S_OK, 52.5, 67.5},
                           Case{70, 40, 0.6, 515, 46, 94}}) {
    double meridian = 0, parallel = 0, first = 0, second = 0;
    EXPECT_EQ(ParamCalculator::QueryIdealProjectionParams(boxAt(each.latitude, each.height).get(), &meridian,
                                                          &first, &second, &parallel, each.fraction, false),
              each.answer);
    EXPECT_NEAR(meridian, 15, 1e-9);
    EXPECT_NEAR(parallel, each.latitude, 1e-9);
    EXPECT_NEAR(first, each.first, 1e-9);
    EXPECT_NEAR(second, each.second, 1e-9);
  }
}

TEST(ProjectionParameters, OfOneParallelFollowTheSign) {
  double first = 0;
  const auto query = [&](double latitude, double fraction) {
    return ParamCalculator::QueryIdealProjectionParams(boxAt(latitude, 40).get(), nullptr, &first, nullptr,
                                                       nullptr, fraction, false);
  };
  // A single parallel lies at latitude - fraction * height, so a negative fraction moves it north:
  // 50 + 0.25 * 40 = 60. With 70 + 0.5 * 40 = 90 the pole itself already counts as beyond.
  EXPECT_EQ(query(50, -0.25), S_OK);
  EXPECT_NEAR(first, 60, 1e-9);
  EXPECT_EQ(query(70, -0.5), ParamCalculator::kParallelBeyondPole);
}

TEST(ProjectionParameters, AreThoseOfShapesWithoutAnAreaToo) {
  const auto reference = spatialReferenceOf(4326);
  Shape line;
  line.type = qiroGeometryPolyline;
  line.xy = {{10, 30}, {20, 50}};
  line.parts = {{0, false}};
  const ComPtr<IGeometry> shapes[] = {pointAt(15, 40),
                                      query<IGeometry>(makeEnvelope({10, 30, 20, 50}, reference.get())),
                                      makeGeometry(line, reference.get())};
  // A point has neither width nor height, and a line has no area to take a centre from. The middle
  // of the extent serves them all: (10 + 20) / 2 = 15 and (30 + 50) / 2 = 40.
  for (const ComPtr<IGeometry>& shape : shapes) {
    double meridian = 0, parallel = 0;
    EXPECT_EQ(ParamCalculator::QueryIdealProjectionParams(shape.get(), &meridian, nullptr, nullptr, &parallel,
                                                          0, false),
              S_OK);
    EXPECT_NEAR(meridian, 15, 1e-9);
    EXPECT_NEAR(parallel, 40, 1e-9);
  }
}

TEST(ProjectionParameters, NeedACoordinateSystem) {
  double meridian = 0;
  EXPECT_EQ(
      ParamCalculator::QueryIdealProjectionParams(nullptr, &meridian, nullptr, nullptr, nullptr, 0, false),
      E_POINTER);
  // Without a spatial reference the call has to fail, but the test leaves open with which code.
  const auto bare = makeGeometry(Shape::envelope({0, 0, 1, 1}));
  EXPECT_TRUE(FAILED(ParamCalculator::QueryIdealProjectionParams(bare.get(), &meridian, nullptr, nullptr,
                                                                 nullptr, 0, false)));
}

TEST(ProjectionParameters, AreKnownByName) {
  ComPtr<IProjection> projection;
  // A conic projection with two standard parallels.
  const auto system = query<IProjectedCoordinateSystem>(spatialReferenceOf(2154));
  ASSERT_EQ(system->get_Projection(projection.out()), S_OK);
  bool meridian = false, first = false, second = false, parallel = false;
  ParamCalculator::CheckProjectionParams(projection.get(), meridian, first, second, parallel);
  EXPECT_TRUE(meridian && first && second);
  EXPECT_FALSE(parallel);
}

}  // namespace
}  // namespace qiro
