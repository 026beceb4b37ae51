// Coordinate systems: what they are made of, and coordinates brought from one to another.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <future>
#include <thread>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/geometry/units.h"
#include "platform/text/bstring.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

ComPtr<ISpatialReferenceFactory> factory() {
  // The environment object is created anew for each call.
  return create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment);
}

struct NamedValue {
  const wchar_t* name;
  double value;
};

// A system of one zone, defined by names as callers do.
ComPtr<ISpatialReference> defined(std::int32_t base, std::int32_t unitCode, double centralMeridian) {
  // Builds the system through the same interfaces that a caller uses: parameters by name in an
  // array, unit and projection from the factory by code, and the geographic system taken from
  // `base`. False origins are plain numbers here; `unitCode` decides what they measure.
  const auto system = create<IProjectedCoordinateSystemEdit>(CLSID_ProjectedCoordinateSystem);
  const auto parameters = create<IArray>(CLSID_Array);
  for (const NamedValue& each : {NamedValue{L"False_Easting", 500000},
                                 {L"False_Northing", 0},
                                 {L"Central_Meridian", centralMeridian},
                                 {L"Scale_Factor", 0.9996},
                                 {L"Latitude_Of_Origin", 0}}) {
    const auto parameter = create<IProjectionParameter>(CLSID_ProjectionParameter);
    parameter->put_Name(each.name);
    parameter->put_Value(each.value);
    parameters->Add(parameter.get());
  }
  // With the five parameters before them they make an array of 16 elements, and `Define` has to
  // pass over the empty ones.
  for (int i = 0; i < 11; ++i) parameters->Add(nullptr);  // slots that stay free
  ComPtr<ILinearUnit> unit;
  ComPtr<IProjection> projection;
  EXPECT_EQ(factory()->CreateUnit(unitCode, unit.out()), S_OK);
  EXPECT_EQ(factory()->CreateProjection(43006, projection.out()), S_OK);
  // The four null arguments stand for texts that the caller leaves out; the name alone has to be
  // enough.
  EXPECT_EQ(system->Define(L"Own_Zone", nullptr, nullptr, nullptr, nullptr,
                           query<IGeographicCoordinateSystem>(spatialReferenceOf(base)).get(), unit.get(),
                           projection.get(), parameters.get()),
            S_OK);
  return query<ISpatialReference>(system);
}

// From one datum to another, the surface that heights are measured from changes as well. Where one system names
// none, they stay.
TEST(Heights, GoAlongWhereBothSystemsNameThem) {
  struct Case {
    const char *from, *to;
    WKSPoint at;
    double height, there;  // as cs2cs has it
  };
  // The second row differs from the first only in its target, 4326, which has no heights, so the
  // 100 comes through unchanged. In the third only the unit changes: 500 US survey feet are
  // 152.4003 metres. In the fourth the target is geocentric, so z is no longer a height but the
  // distance from the plane of the equator.
  for (const Case& each : {Case{"EPSG:4985", "EPSG:4979", {10, 50}, 100, 102.9624},
                           {"EPSG:4985", "EPSG:4326", {10, 50}, 100, 100},
                           {"EPSG:2263+6360", "EPSG:2263+5703", {984250, 200000}, 500, 152.4003},
                           {"EPSG:4979", "EPSG:4978", {9, 50}, 500, 4863172.0599}}) {
    Shape place(qiroGeometryPoint);
    place.hasZ = true;
    place.add(each.at, each.height);
    transformed(place, *CoordinateSystem::fromText(each.from), *CoordinateSystem::fromText(each.to));
    EXPECT_NEAR(place.z[0], each.there, 0.001) << each.from << " to " << each.to;
  }
  // A geocentric place cannot be told without a height, so a shape that has no z is refused rather
  // than taken to lie at zero.
  Shape flat = Shape::point(9, 50);
  EXPECT_THROW(transformed(flat, *CoordinateSystem::fromCode(4326), *CoordinateSystem::fromCode(4978)),
               Failure);
}

// Places as cs2cs gives them, by the same transformation.
TEST(ChosenTransformations, HoldWhereTheyLieOnTheWay) {
  const auto old = CoordinateSystem::fromCode(23031), now = CoordinateSystem::fromCode(4326);
  // The choice holds as long as the object lives, which is until this function returns. An empty
  // text chooses nothing and leaves the transformation to the library.
  const auto moved = [&](const wchar_t* chosen, const CoordinateSystem& from, const CoordinateSystem& to,
                         WKSPoint at) {
    const ChosenTransformations transformations(transformationsNamed(chosen));
    Shape place = Shape::point(at.X, at.Y);
    transformed(place, from, to);
    return place.xy[0];
  };
  const WKSPoint at{500000, 6100000};
  const WKSPoint best = moved(L"", *old, *now, at), north = moved(L"ED50 to WGS 84 (23)", *old, *now, at);
  EXPECT_NEAR(north.X, 2.9985803399, 1e-8);
  EXPECT_NEAR(north.Y, 55.0449105542, 1e-8);
  // The chosen transformation has to differ from the one taken by default; otherwise the test
  // could not tell whether the choice was followed.
  EXPECT_GT(std::hypot(north.X - best.X, north.Y - best.Y), 1e-6);
  // Several names are separated by semicolons. The first fits neither system and is passed over;
  // the second is spelt in another way and is used backwards here, from WGS 84 to ED50.
  const WKSPoint back = moved(L"NAD27 to WGS 84 (4); ed_1950_to_wgs_1984_23", *now, *old, north);
  EXPECT_NEAR(back.X, at.X, 0.01);
  EXPECT_NEAR(back.Y, at.Y, 0.01);
  EXPECT_EQ(moved(L"", *old, *now, at).X, best.X);  // nothing stays behind
  // A datum's name alone is no transformation, and one good name does not make up for an unknown
  // one beside it.
  for (const wchar_t* unknown : {L"nonsense", L"ED50", L"ED50 to WGS 84 (23); x"})
    EXPECT_THROW(transformationsNamed(unknown), Failure) << String(unknown).c_str();
}

// Whoever has chosen for himself keeps his choice.
TEST(ChosenTransformations, MayBeThoseOfTheWholeProcess) {
  const auto old = CoordinateSystem::fromCode(23031), now = CoordinateSystem::fromCode(4326);
  const auto defaults = create<IDefaultTransformations>(CLSID_SpatialReferenceEnvironment);
  const auto setOf = [](std::initializer_list<const wchar_t*> names) {
    auto set = create<IGeoTransformationOperationSet>(CLSID_GeoTransformationOperationSet);
    for (const wchar_t* name : names) set->Add(name);
    return set;
  };
  const auto longitude = [&] {
    Shape place = Shape::point(500000, 6100000);
    transformed(place, *old, *now);
    return place.xy[0].X;
  };
  // Taken before any default is set, to compare with at the end.
  const double best = longitude();
  ASSERT_EQ(defaults->putref_GeoTransformationDefaults(setOf({L"ED50 to WGS 84 (23)"}).get()), S_OK);
  EXPECT_NEAR(longitude(), 2.9985803399, 1e-8);
  // The default has to reach a thread that started later and never chose anything itself.
  std::thread([&] { EXPECT_NEAR(longitude(), 2.9985803399, 1e-8); }).join();
  {
    // A choice made in this scope goes before the default of the process. It ends with the block,
    // so the checks after it see the default again.
    const ChosenTransformations own(transformationsNamed(L"ED50 to WGS 84 (18)"));
    EXPECT_GT(std::abs(longitude() - 2.9985803399), 1e-7);
  }
  EXPECT_LT(defaults->putref_GeoTransformationDefaults(setOf({L"nonsense"}).get()), 0);
  EXPECT_NEAR(longitude(), 2.9985803399, 1e-8) << "what was refused changes nothing";
  // An empty set takes the default away. It belongs to the whole process, so tests that run later
  // in it would otherwise still be using it.
  ASSERT_EQ(defaults->putref_GeoTransformationDefaults(setOf({}).get()), S_OK);
  EXPECT_EQ(longitude(), best);
}

TEST(DefinedSystems, KeepTheirNameDatumAndPlace) {
  // Zone 33 has its central meridian at 33 * 6 - 183 = 15 and zone 17 at 17 * 6 - 183 = -81, so
  // the systems defined here have the same parameters as 32633 on WGS 84 and 26717 on NAD27.
  for (const auto& [base, meridian, same] : {std::tuple{4326, 15, 32633}, std::tuple{4267, -81, 26717}}) {
    const auto own = defined(base, 9001, meridian);
    ASSERT_TRUE(own && coordinateSystemOf(own.get()));
    BString name;
    own->get_Name(name.out());
    EXPECT_EQ(name.view(), L"Own_Zone");
    VARIANT_BOOL sameDatum = VARIANT_FALSE;
    query<ISpatialReferenceDatum>(own)->SameDatum(spatialReferenceOf(same).get(), &sameDatum);
    EXPECT_TRUE(sameDatum) << same;
    // The register's system with the same parameters puts places where this one does.
    Shape mine = Shape::point(meridian + 1, 40), theirs = mine;
    const auto from = CoordinateSystem::fromCode(4326);
    // Both places start from WGS 84, so for NAD27 the change of datum has to come out the same as
    // well, not just the projection.
    transformed(mine, *from, *coordinateSystemOf(own.get()));
    transformed(theirs, *from, *CoordinateSystem::fromCode(same));
    EXPECT_NEAR(mine.xy[0].X, theirs.xy[0].X, 1e-3) << same;
    EXPECT_NEAR(mine.xy[0].Y, theirs.xy[0].Y, 1e-3) << same;
  }
}

TEST(DefinedSystems, TakeFalseOriginsInTheirUnit) {
  const auto feet = defined(4326, 9002, 15);
  Shape middle = Shape::point(15, 0);
  transformed(middle, *CoordinateSystem::fromCode(4326), *coordinateSystemOf(feet.get()));
  // On the central meridian X is the false easting itself. It has to be 500000 feet; had the
  // number been taken as metres, it would come out near 1640420.
  EXPECT_NEAR(middle.xy[0].X, 500000, 1e-3);
  ComPtr<ILinearUnit> unit;
  double metres = 0;
  query<IProjectedCoordinateSystem>(feet)->get_CoordinateUnit(unit.out());
  unit->get_MetersPerUnit(&metres);
  EXPECT_DOUBLE_EQ(metres, 0.3048);
}

TEST(Projections, TellTheirParameters) {
  const auto conic = query<IProjectedCoordinateSystem>(spatialReferenceOf(31287));  // Austria, Lambert
  double first = 0, second = 0;
  EXPECT_EQ(conic->get_StandardParallel1(&first), S_OK);
  EXPECT_EQ(conic->get_StandardParallel2(&second), S_OK);
  // The smaller and the larger are compared, since it does not matter which of the two parallels
  // is told first.
  EXPECT_NEAR(std::min(first, second), 46, 1e-9);
  EXPECT_NEAR(std::max(first, second), 49, 1e-9);
  ComPtr<IProjection> projection;
  ASSERT_EQ(conic->get_Projection(projection.out()), S_OK);
  ComPtr<IArray> parameters;
  ASSERT_EQ(projection->get_Parameters(parameters.out()), S_OK);
  // Stays zero if no parameter has the name looked for, and then the check below fails.
  double easting = 0;
  for (const auto& parameter : elementsOf<IProjectionParameter>(parameters.get())) {
    BString name;
    parameter->get_Name(name.out());
    if (name.view() == L"False_Easting") parameter->get_Value(&easting);
  }
  EXPECT_NEAR(easting, 400000, 1e-6);
  // A transverse Mercator projection has no standard parallel, and the call says so instead of
  // giving back a zero.
  EXPECT_EQ(query<IProjectedCoordinateSystem>(spatialReferenceOf(32633))->get_StandardParallel1(&first),
            E_FAIL);
}

// Equal Earth and others came later than the older kind of text.
TEST(SpatialReference, EveryKnownSystemHasATextThatFindsIt) {
  for (const auto& [code, at] :
       std::initializer_list<std::pair<std::int32_t, WKSPoint>>{{8857, {9, 50}},
                                                                {3139, {179.5, -16.5}},
                                                                {6247, {-74.1, 4.6}},
                                                                {9895, {6.1, 49.8}},
                                                                {3035, {9, 50}},
                                                                {4326, {9, 50}}}) {
    BString text;
    // The way is from code to text and from the text alone to a second system, which then has to
    // put the same place where the first one does.
    ASSERT_EQ(spatialReferenceOf(code)->ExportToText(text.out()), S_OK);
    const auto system = CoordinateSystem::fromCode(code);
    const auto again = coordinateSystemOf(spatialReferenceOf(std::wstring(text.view())).get());
    ASSERT_TRUE(again) << code;
    EXPECT_TRUE(again->hasSameHeights(*system)) << code;
    // One of them says "Transverse Mercator 3D" for what the text calls by its old name.
    WKSPoint there = at, same = at;
    // Each system starts from its own geographic one, so a base that was read wrongly from the
    // text counts too. The place is given in degrees and lies in the area where the system is
    // used.
    transformPlaces({&there, 1}, *system->geographic(), *system);
    transformPlaces({&same, 1}, *again->geographic(), *again);
    EXPECT_LT(there.Distance(same), 1e-6) << code;
  }
}

// A server tells such extents.
TEST(SpatialReference, LiesAsUsualAroundAPlaceThatIsNoNumber) {
  const auto degrees = spatialReferenceOf(4326);
  // Comparisons with a value that is no number are false, so such an extent must not lead to
  // another way of laying out the system. The very same object has to come back, not an equal one.
  EXPECT_TRUE(isSameObject(asItLies(degrees.get(), {0, 0, std::nan(""), 5}), degrees));
}

// The worked examples that the register's own guide publishes.
// A shapefile has its system in words of its own, without a code.
TEST(SpatialReference, KeepsTheCodeThatItsTextWasKnownBy) {
  // The numbers are those of zone 5: the meridian is 5 * 3 = 15, and the false easting is the
  // zone's number in millions plus 500000. No code is given, and the names are not those of the
  // register.
  const auto system = CoordinateSystem::fromText(
      R"(PROJCS["DHDN_3_Degree_Gauss_Zone_5",GEOGCS["GCS_Deutsches_Hauptdreiecksnetz",)"
      R"(DATUM["D_Deutsches_Hauptdreiecksnetz",SPHEROID["Bessel_1841",6377397.155,299.1528128]],)"
      R"(PRIMEM["Greenwich",0.0],UNIT["Degree",0.0174532925199433]],PROJECTION["Gauss_Kruger"],)"
      R"(PARAMETER["False_Easting",5500000.0],PARAMETER["False_Northing",0.0],)"
      R"(PARAMETER["Central_Meridian",15.0],PARAMETER["Scale_Factor",1.0],)"
      R"(PARAMETER["Latitude_Of_Origin",0.0],UNIT["Meter",1.0]])");
  ASSERT_TRUE(system);
  EXPECT_EQ(system->code(), 31469);
  // The text that the system gives out about itself has to lead to the same code when it is read
  // again.
  EXPECT_EQ(CoordinateSystem::fromText(system->whole())->code(), 31469);
}

TEST(Projection, AgreesWithPublishedCoordinates) {
  struct Example {
    std::int32_t from, to;
    WKSPoint at, expected;
    double within;
  };
  // Each source is the geographic system that its target is built on, so no change of datum comes
  // in and the formulas of the projection are tested alone. Longitudes go first, as elsewhere
  // here; the last number is how far off the result may be, in the unit of the target.
  const Example examples[] = {
      {4277, 27700, {0.5, 50.5}, {577274.99, 69740.50}, 0.01},  // transverse Mercator
      {4258, 3035, {5, 50}, {3962799.45, 2999718.85}, 0.01},    // equal area
      {4326, 3857, {-100.33333333333333, 24.381786944444446}, {-11169055.58, 2800000.00}, 0.02},
      {4267, 32040, {-96, 28.5}, {2963503.91, 254759.80}, 0.05},  // conic, in feet
  };
  for (const Example& each : examples) {
    const auto from = CoordinateSystem::fromCode(each.from), to = CoordinateSystem::fromCode(each.to);
    ASSERT_TRUE(from && to) << each.to;
    Shape shape = Shape::point(each.at.X, each.at.Y);
    transformed(shape, *from, *to);
    EXPECT_NEAR(shape.xy[0].X, each.expected.X, each.within) << each.to;
    EXPECT_NEAR(shape.xy[0].Y, each.expected.Y, each.within) << each.to;
  }
}

// The text comes with the data, and with it the way to a grid.
TEST(Projection, ReadsNoGridsButThoseThatAreInstalled) {
  const test::TemporaryFolder folder;
  const std::string pipe = folder.path().string() + "/grid.gsb", copy = folder.path().string() + "/own.gsb";
  // Gives the longitude after the change to WGS 84, or zero when the transformation fails. If the
  // text itself is not accepted, the place stays at exactly 10.
  const auto xOf = [](const std::string& grid) {
    const auto system = CoordinateSystem::fromText(
        R"(GEOGCS["old",DATUM["old",SPHEROID["Bessel 1841",6377397.155,299.1528128],EXTENSION["PROJ4_GRIDS",")" +
        grid + R"("]],PRIMEM["Greenwich",0],UNIT["degree",0.0174532925199433]])");
    Shape place = Shape::point(10, 50);
    try {
      if (system) transformed(place, *system, *CoordinateSystem::fromCode(4326));
    } catch (const Failure&) {
      return 0.0;
    }
    return place.xy[0].X;
  };
  const double shifted = xOf("BETA2007.gsb");
  // About 0.001 degrees away from 10, so the installed grid was really applied.
  EXPECT_NEAR(shifted, 9.9989, 1e-4);
  std::filesystem::copy("/usr/share/proj/BETA2007.gsb", copy);
  // The same grid under a path of its own must not be used: its content is identical, so an equal
  // result would mean that the file had been read.
  EXPECT_NE(xOf(copy), shifted);
  // Opening a pipe for reading blocks until somebody opens it for writing, so a library that tried
  // to read this path would hang. That is why the call runs on another thread and is given 20
  // seconds.
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  auto answer = std::async(std::launch::async, xOf, pipe);
  EXPECT_EQ(answer.wait_for(std::chrono::seconds(20)), std::future_status::ready) << "waits for the pipe";
  // Lets a reader that did get stuck go on; without it the destructor of the future would wait for
  // that thread forever. With `O_NONBLOCK` the open fails at once when nobody is reading, so the
  // test does not hang itself.
  if (const int writer = ::open(pipe.c_str(), O_WRONLY | O_NONBLOCK); writer >= 0) ::close(writer);
}

TEST(Projection, ThatFailsLeavesTheGeometryAsItWas) {
  Shape line(qiroGeometryPolyline);
  line.beginPart();
  line.add({10, 50});
  // The first point could be projected, but this latitude cannot. The geometry must not be left
  // with one point changed and the other not.
  line.add({10, 9999});
  const auto geometry = makeGeometry(line, spatialReferenceOf(4326).get());
  EXPECT_TRUE(FAILED(geometry->Project(spatialReferenceOf(3035).get())));
  EXPECT_TRUE(*shapeOf(geometry.get()) == line);
}

TEST(Projection, WorksOnThreadsThatEnd) {
  const auto from = CoordinateSystem::fromCode(4326), to = CoordinateSystem::fromCode(3035);
  std::vector<std::thread> threads;
  // Has its full size before the threads start, so the references they hold stay valid, and each
  // writes to an element of its own.
  std::vector<double> results(4);
  for (double& result : results) {
    threads.emplace_back([&] {
      Shape point = Shape::point(10, 52);
      transformed(point, *from, *to);
      result = point.xy[0].X;
    });
  }
  // The results may be read only after this, when the threads have ended and their writes can be
  // seen.
  for (std::thread& thread : threads) thread.join();
  // The place is the centre of the projection, where X is just the false easting.
  for (const double result : results) EXPECT_NEAR(result, 4321000, 1e-3);
}

TEST(GeodesicMeasures, FitKnownSizes) {
  const auto world = CoordinateSystem::fromCode(4326);
  // A quarter of a meridian, and an eighth of the ellipsoid's surface.
  EXPECT_NEAR(geodesicDistance({0, 0}, {0, 90}, *world), 10001965.729, 0.001);
  Shape octant(qiroGeometryPolygon);
  octant.beginPart();
  // A quarter of the equator and two meridians. All three sides are shortest lines on the
  // ellipsoid, so three corners describe the eighth exactly.
  for (const WKSPoint at : {WKSPoint{0, 0}, {90, 0}, {0, 90}, {0, 0}}) octant.add(at);
  // The quotient is compared with 1, which makes the tolerance a relative one; the area itself is
  // about 6.4e13 square metres.
  EXPECT_NEAR(geodesicArea(octant, *world) / (510065621724088.5 / 8), 1, 1e-12);
}

TEST(Units, Convert) {
  EXPECT_DOUBLE_EQ(ConvertUnits(1, qiroKilometers, qiroMeters), 1000);
  EXPECT_DOUBLE_EQ(ConvertUnits(12, qiroInches, qiroFeet), 1);
  // Compared exactly: between equal units the number must come back untouched, without rounding on
  // a way through another unit.
  EXPECT_EQ(ConvertUnits(0.1, qiroDecimalDegrees, qiroDecimalDegrees), 0.1);
  // Nothing is known to convert by, so the number stays as it is.
  EXPECT_EQ(ConvertUnits(3, qiroUnknownUnits, qiroMeters), 3);
}

TEST(Tolerances, HaveASmallestOneByResolution) {
  const auto calculator = create<IToleranceCalculator>(CLSID_ToleranceCalculator);
  const auto reference = spatialReferenceOf(3035);
  query<ISpatialReferenceResolution>(reference)->put_XYResolution(VARIANT_FALSE, 0.5);
  double tolerance = 0;
  EXPECT_EQ(calculator->GetMinimumTolerance(reference.get(), &tolerance), S_OK);
  // The smallest tolerance is twice the resolution, so 0.5 gives 1. It follows the value set on
  // this object above.
  EXPECT_EQ(tolerance, 1);
  EXPECT_EQ(calculator->GetMinimumTolerance(nullptr, &tolerance), E_INVALIDARG);
}

}  // namespace
}  // namespace qiro
