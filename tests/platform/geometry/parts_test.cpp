// Geometries piece by piece: rings, paths, vertices, records, bags.
#include <gtest/gtest.h>

#include <cstring>

#include "platform/com/createinstance.h"
#include "platform/geometry/distance.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/segments.h"
#include "platform/geometry/shapebuffer.h"
#include "platform/geometry/wkb.h"
#include "platform/text/objectstream.h"
#include "platform/xml/serializer.h"

namespace qiro {
namespace {

Shape wkt(const char* text) {
  Shape shape;
  EXPECT_TRUE(readWkt(text, shape)) << text;
  return shape;
}

ComPtr<IGeometry> geometry(const char* text) {
  return makeGeometry(wkt(text), spatialReferenceOf(3035).get());
}

// An island in the hole of a square, written in no particular direction.
const char* const kIsland =
    "MULTIPOLYGON (((0 0, 10 0, 10 10, 0 10, 0 0), (2 2, 8 2, 8 8, 2 8, 2 2)), ((4 4, 5 4, 5 5, 4 5, 4 4)))";

TEST(Rings, TellWhatTheyAreAndCanBeTakenAway) {
  const auto polygon = query<IGeometryCollection>(geometry(kIsland));
  // The parts come in the order shell, hole, island. The island is exterior again because it lies
  // inside two rings.
  const bool exterior[] = {true, false, true};
  for (std::int32_t i = 0; i < 3; ++i) {
    ComPtr<IGeometry> part;
    VARIANT_BOOL is = VARIANT_FALSE;
    ASSERT_EQ(polygon->get_Geometry(i, part.out()), S_OK);
    ASSERT_EQ(query<IRing>(part)->get_IsExterior(&is), S_OK);
    EXPECT_EQ(is != VARIANT_FALSE, exterior[i]) << i;
    double length = 0;
    EXPECT_EQ(query<ICurve>(part)->get_Length(&length), S_OK);
    EXPECT_EQ(length, i == 0 ? 40 : i == 1 ? 24 : 4);
  }
  // The hole of a ring that is gone is an area of its own, with the island as its hole's content.
  double area = 0;
  ASSERT_EQ(polygon->RemoveGeometries(0, 1), S_OK);
  query<IArea>(polygon)->get_Area(&area);
  // Without ring 0 the other two change their roles: the former hole adds its 36 and the island is
  // taken off, giving 35, where the whole had 100 - 36 + 1 = 65.
  EXPECT_EQ(area, 36 - 1);
}

TEST(Rings, SimplifyTurnsThemOneWay) {
  const Shape simple = simplified(wkt(kIsland));
  ASSERT_EQ(simple.parts.size(), 3U);
  for (std::size_t part = 0; part < 3; ++part) {
    // The area has a sign by the direction of the ring, and only holes may come out positive,
    // however the text wrote them.
    const double area = signedArea2(simple, simple.parts[part].start, simple.partEnd(part));
    EXPECT_EQ(area > 0, simple.parts[part].hole) << part;
  }
  EXPECT_EQ(areaOf(simple), 65);
}

TEST(Lines, OfOnePointAreNone) {
  Shape point(qiroGeometryPolyline);
  point.beginPart();
  point.add({1, 2});
  const auto line = makeGeometry(point, spatialReferenceOf(3035).get());
  VARIANT_BOOL isSimple = VARIANT_TRUE, isEmpty = VARIANT_FALSE;
  EXPECT_EQ(query<ITopologicalOperator>(line)->get_IsSimple(&isSimple), S_OK);
  EXPECT_FALSE(isSimple);
  EXPECT_EQ(query<ITopologicalOperator>(line)->Simplify(), S_OK);
  EXPECT_EQ(line->IsEmpty(&isEmpty), S_OK);
  EXPECT_TRUE(isEmpty);
}

TEST(Vertices, AreWrittenThroughTheirEnumerator) {
  const auto line = geometry("MULTILINESTRING Z ((0 0 1, 1 1 nan), (2 2 nan, 3 3 4))");
  VARIANT_BOOL complete = VARIANT_TRUE;
  query<IZAware>(line)->get_ZSimple(&complete);
  EXPECT_FALSE(complete);
  ComPtr<IEnumVertex> vertices;
  ASSERT_EQ(query<IPointCollection>(line)->get_EnumVertices(vertices.out()), S_OK);
  EXPECT_EQ(vertices->put_Z(7), E_FAIL);  // none visited yet
  const auto point = create<IPoint>(CLSID_Point);
  std::vector<std::pair<int, int>> places;
  std::int32_t part = 0, vertex = 0;
  // QueryNext fills the same point object at each step and ends with another result than S_OK. The
  // vertex number starts again at 0 in each part.
  while (vertices->QueryNext(point.get(), &part, &vertex) == S_OK) {
    double z = 0;
    point->get_Z(&z);
    if (std::isnan(z)) {
      // Writes to the vertex visited last, in the geometry itself and not just in the point: the
      // heights read from the line afterwards are 1, 7, 7, 4.
      EXPECT_EQ(vertices->put_Z(7), S_OK);
    }
    places.emplace_back(part, vertex);
  }
  EXPECT_EQ(places, (std::vector<std::pair<int, int>>{{0, 0}, {0, 1}, {1, 0}, {1, 1}}));
  EXPECT_EQ(shapeOf(line.get())->z, (std::vector<double>{1, 7, 7, 4}));
}

TEST(Envelopes, AreAwareOfWhatTheirGeometryHas) {
  // The numbers 1 2 3 stand once with a height and once with a measure, so their count alone
  // cannot tell which flag to set.
  for (const auto& [text, z, m] :
       {std::tuple{"MULTIPOINT (1 2)", false, false}, std::tuple{"MULTIPOINT Z (1 2 3)", true, false},
        std::tuple{"MULTIPOINT M (1 2 3)", false, true}}) {
    ComPtr<IEnvelope> envelope;
    ASSERT_EQ(geometry(text)->get_Envelope(envelope.out()), S_OK);
    for (const auto& each : {envelope, cloneOf(envelope)}) {
      VARIANT_BOOL aware = VARIANT_FALSE;
      query<IZAware>(each)->get_ZAware(&aware);
      EXPECT_EQ(aware != VARIANT_FALSE, z) << text;
      query<IMAware>(each)->get_MAware(&aware);
      EXPECT_EQ(aware != VARIANT_FALSE, m) << text;
    }
  }
}

TEST(ShapeRecords, HaveTheLayoutThatReadersWalk) {
  const std::string bytes = toShapeBuffer(wkt("MULTILINESTRING ((1 2, 3 4), (5 6, 7 8, 9 0))"));
  // The head takes 44 bytes: type 4, box 32, and two counts of 4. Then follow 2 part starts of 4
  // and 5 points of 16, together 132.
  ASSERT_EQ(bytes.size(), 44U + 2 * 4 + 5 * 16);
  const auto word = [&](std::size_t at) {
    std::int32_t value = 0;
    std::memcpy(&value, bytes.data() + at, sizeof value);
    return value;
  };
  // Doubles lie at offsets such as 4, 28 and 52, which are not multiples of 8, so they are copied
  // out and not read through a cast pointer.
  const auto number = [&](std::size_t at) {
    double value = 0;
    std::memcpy(&value, bytes.data() + at, sizeof value);
    return value;
  };
  EXPECT_EQ(word(0), qiroGeometryPolyline);
  EXPECT_EQ(number(4), 1);   // xMin
  EXPECT_EQ(number(28), 8);  // yMax
  EXPECT_EQ(word(36), 2);
  EXPECT_EQ(word(40), 5);
  EXPECT_EQ(word(48), 2);  // where the second part begins
  EXPECT_EQ(number(52 + 2 * 16), 5);
}

TEST(ShapeRecords, RebuildTheShapeAndRefuseDamage) {
  for (const char* text : {"POINT ZM (1 2 3 4)", "POINT EMPTY", "MULTIPOINT M (1 2 3, 4 5 6)",
                           "MULTILINESTRING Z ((0 0 1, 1 1 2))", "MULTIPOLYGON EMPTY", kIsland}) {
    Shape shape = simplified(wkt(text)), back;
    // The third argument makes room for the ids, which the next line fills by index. They start at
    // 5 so that neither zeros nor bare positions pass for them.
    shape.setAware(shape.hasZ, shape.hasM, true);
    for (std::size_t i = 0; i < shape.size(); ++i) shape.ids[i] = static_cast<std::int32_t>(i) + 5;
    const std::string bytes = toShapeBuffer(shape, shapeExportAll);
    ASSERT_TRUE(readShapeBuffer(bytes, back)) << text;
    EXPECT_TRUE(shape == back) << text << " became " << toWkt(back);
    // Every proper beginning of the record, from no bytes to all but the last, has to be refused.
    for (std::size_t size = 0; size < bytes.size(); ++size) {
      EXPECT_FALSE(readShapeBuffer(std::string_view(bytes).substr(0, size), back))
          << text << " cut at " << size;
    }
    for (std::size_t at = 0; at < bytes.size(); ++at) {
      std::string altered = bytes;
      // Changing one byte may still leave a readable record, as in a coordinate, so no verdict is
      // expected. A count or part start accepted with a wrong value could send lengthOf() outside
      // the points.
      altered[at] = '\xFF';
      if (readShapeBuffer(altered, back)) lengthOf(back);  // whatever is taken can be walked
    }
  }
}

TEST(GeometryBag, HoldsProjectsAndKeepsItsMembers) {
  const auto bag = create<IGeometryCollection>(CLSID_GeometryBag);
  ASSERT_TRUE(bag);
  const auto own = query<IGeometry>(bag);
  own->putref_SpatialReference(spatialReferenceOf(3035).get());
  const auto first = geometry("POINT (4321000 3210000)");
  EXPECT_EQ(bag->AddGeometry(first.get()), S_OK);
  EXPECT_EQ(bag->AddGeometry(geometry("LINESTRING (4321000 3210000, 4400000 3300000)").get()), S_OK);

  String xml;
  ComPtr<IUnknown> back;
  ASSERT_EQ(objectToXml(own.get(), L"Bag", xml), S_OK);
  ASSERT_EQ(objectFromXml(xml, back.out()), S_OK);
  EXPECT_TRUE(isEqualObject(own.get(), back.get()));
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  ASSERT_EQ(SaveObject(own.get(), stream.get(), false), S_OK);
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  ASSERT_EQ(LoadObject(back, stream.get()), S_OK);
  EXPECT_TRUE(isEqualObject(own.get(), back.get()));

  // The copy is projected and the original left alone. The line runs north-east from the point, so
  // both minima of the envelope belong to the point.
  const auto copy = cloneOf(own);
  ASSERT_EQ(copy->Project(spatialReferenceOf(4326).get()), S_OK);
  EXPECT_NEAR(envelopeOf(copy.get()).XMin, 10, 1e-9);  // the system's own origin: 10 E, 52 N
  EXPECT_NEAR(envelopeOf(copy.get()).YMin, 52, 1e-9);
  EXPECT_EQ(envelopeOf(first.get()).XMin, 4321000);  // the copy had members of its own
}

TEST(Segments, RunOverAllPartsAndBuildLines) {
  const auto source =
      query<ISegmentCollection>(geometry("MULTILINESTRING Z ((0 0 1, 3 4 2, 3 9 3), (5 5 4, 5 4 5))"));
  const auto rebuilt = create<ISegmentCollection>(CLSID_Polyline);
  std::int32_t count = 0;
  ASSERT_EQ(source->get_SegmentCount(&count), S_OK);
  // Two segments in the first part and one in the second; none joins (3, 9) to (5, 5).
  ASSERT_EQ(count, 3);
  const double lengths[] = {5, 5, 1};
  ComPtr<ILine> segment;
  for (std::int32_t i = 0; i < count; ++i) {
    double length = 0;
    ASSERT_EQ(source->get_Segment(i, segment.out()), S_OK);
    segment->get_Length(&length);
    EXPECT_EQ(length, lengths[i]);
    // A segment that starts where the line ends continues the path. The third starts at (5, 5),
    // away from (3, 9), and has to open a new part, or the rebuilt line would differ from its
    // source below.
    EXPECT_EQ(rebuilt->AddSegment(segment.get()), S_OK);
  }
  EXPECT_EQ(source->get_Segment(3, segment.out()), E_INVALIDARG);
  EXPECT_EQ(source->get_Segment(-1, segment.out()), E_INVALIDARG);
  EXPECT_TRUE(*shapeOf(query<IGeometry>(rebuilt).get()) == *shapeOf(query<IGeometry>(source).get()));
}

TEST(Distances, ComeWithTheirPlaces) {
  const auto service = create<IDistanceService>(CLSID_DistanceService);
  const auto onA = create<IPoint>(CLSID_Point), onB = create<IPoint>(CLSID_Point);
  const auto lines = geometry("MULTILINESTRING ((0 50, 9 50), (0 0, 10 0))"), point = geometry("POINT (5 3)");
  double distance = 0, x = 0, y = 0;
  std::int32_t part = -1;
  // The nearest place is (5, 0) on the second line, 3 below the point, so part is 1. The first
  // line is 47 away.
  ASSERT_EQ(
      service->GetDistance(-1, lines.get(), point.get(), onA.get(), onB.get(), &part, nullptr, &distance),
      S_OK);
  onA->QueryCoords(&x, &y);
  EXPECT_EQ(std::tuple(distance, x, y, part), std::tuple(3.0, 5.0, 0.0, 1));
  VARIANT_BOOL within = VARIANT_TRUE;
  EXPECT_EQ(query<IWithinDistance>(service)->IsWithin(lines.get(), point.get(), 2.9, &within), S_OK);
  EXPECT_FALSE(within);
}

TEST(Distances, AreMeasuredOnTheEllipsoidToo) {
  const auto service = create<IDistanceService>(CLSID_DistanceService);
  const auto onA = create<IPoint>(CLSID_Point), onB = create<IPoint>(CLSID_Point);
  const auto world = spatialReferenceOf(4326);
  // Places are in degrees and distances in metres. In the second row -179 is the same meridian as
  // 181, and the place comes back as 181, in the numbers of b. In the last row (4, 3) lies inside
  // the polygon, so the distance is 0 and the place is the point itself.
  const struct {
    const char *a, *b;
    double distance, x, y;  // and the place on b
  } cases[] = {
      {"POINT (3 1)", "LINESTRING (-10 0, 10 0)", 110574.3886, 3, 0},  // a degree of the meridian
      {"LINESTRING (-179 1, -178 2)", "LINESTRING (170 0, 181 0)", 110574.3886, 181, 0},
      {"POINT (0 90)", "POLYGON ((0 81, 10 80, 10 70, 0 81))", 1005162.6564, 0, 81},
      {"MULTIPOINT (50 50, 4 3)", "POLYGON ((0 0, 0 9, 9 9, 9 0, 0 0))", 0, 4, 3},
  };
  for (const auto& one : cases) {
    double distance = -1, x = 0, y = 0;
    // The geometries carry system 3035, but their numbers are taken as degrees of the system
    // passed first.
    ASSERT_EQ(service->GetGeodesicDistance(world.get(), geometry(one.a).get(), geometry(one.b).get(),
                                           onA.get(), onB.get(), &distance),
              S_OK);
    onB->QueryCoords(&x, &y);
    EXPECT_NEAR(distance, one.distance, 1e-3) << one.b;
    EXPECT_NEAR(x, one.x, 1e-6) << one.b;
    EXPECT_NEAR(y, one.y, 1e-6) << one.b;
  }
  double distance = -1;
  EXPECT_EQ(service->GetGeodesicDistance(spatialReferenceOf(3857).get(), geometry("POINT (1 1)").get(),
                                         geometry("POINT (1 1)").get(), nullptr, nullptr, &distance),
            E_FAIL);
}

// Its ring has the numbers of both sides, and would go around the earth by them.
TEST(Operations, TakeAnIslandAcross180DegreesAsItIsMeant) {
  // Sets another system without converting, so the numbers in the text stay and count as degrees.
  const auto placed = [](const char* text) {
    const auto shape = geometry(text);
    shape->putref_SpatialReference(spatialReferenceOf(4326).get());
    return shape;
  };
  // Hides, within this test, the function of the same name that takes a Shape. Starting at -1 lets
  // a failed call show.
  const auto areaOf = [](const ComPtr<IGeometry>& shape) {
    double area = -1;
    query<IArea>(shape)->get_Area(&area);
    return area;
  };
  // The island reaches from 178 to 182 and covers 4 * 4 = 16, of which the field takes 4 and
  // leaves 12. By bare numbers it would be 356 wide and hold the town, at a distance of 0 and not
  // 178.
  const auto island = placed("POLYGON ((178 0, 178 4, -178 4, -178 0, 178 0))"),
             field = placed("POLYGON ((179 0, 179 4, 180 4, 180 0, 179 0))"), town = placed("POINT (0 2)");
  const auto operations = query<ITopologicalOperator>(island);
  ComPtr<IGeometry> common, rest, both;
  double distance = 0;
  ASSERT_EQ(operations->Intersect(field.get(), 4, common.out()), S_OK);
  ASSERT_EQ(operations->Difference(field.get(), rest.out()), S_OK);
  ASSERT_EQ(operations->Union(field.get(), both.out()), S_OK);
  ASSERT_EQ(query<IProximityOperator>(island)->ReturnDistance(town.get(), &distance), S_OK);
  EXPECT_DOUBLE_EQ(areaOf(common), 4);
  EXPECT_DOUBLE_EQ(areaOf(rest), 12);
  EXPECT_DOUBLE_EQ(areaOf(both), 16);
  EXPECT_DOUBLE_EQ(distance, 178);
}

TEST(Relations, MayCountOutlinesAsInside) {
  const auto square = query<IRelationalOperatorEx>(geometry("POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))"));
  const auto corner = geometry("POINT (9 9)");
  VARIANT_BOOL loose = VARIANT_FALSE, strict = VARIANT_TRUE;
  // The point is a corner of the outline. It counts as contained with the boundary relation and
  // not with the Clementini one, which asks for a shared inner point.
  EXPECT_EQ(square->ContainsEx(corner.get(), qiroSpatialRelationExBoundary, &loose), S_OK);
  EXPECT_EQ(square->ContainsEx(corner.get(), qiroSpatialRelationExClementini, &strict), S_OK);
  EXPECT_TRUE(loose && !strict);
  // The first line ends on the outline at (9, 3), the second stays clear of it. Clementini accepts
  // the first since its inside lies within the square, while None refuses it for that one touching
  // end.
  const auto line = geometry("LINESTRING (3 3, 9 3)"), inner = geometry("LINESTRING (3 3, 8 3)");
  EXPECT_EQ(square->ContainsEx(line.get(), qiroSpatialRelationExClementini, &loose), S_OK);
  EXPECT_EQ(square->ContainsEx(line.get(), qiroSpatialRelationExNone, &strict), S_OK);
  EXPECT_TRUE(loose && !strict);
  EXPECT_EQ(square->ContainsEx(inner.get(), qiroSpatialRelationExNone, &strict), S_OK);
  EXPECT_TRUE(strict);
}

TEST(ConstructBuffered, GoesOutwardsWithSharpCorners) {
  const auto result = create<IConstructBuffered>(CLSID_Polygon);
  const auto square = query<IPolygon>(geometry("POLYGON ((0 0, 9 0, 9 9, 0 9, 0 0))"));
  // A distance of -1 makes the square grow by 1 on all sides, from 9 to 11: 11 * 11 = 121. Rounded
  // corners would give only 81 + 36 + pi, about 120.14. The object called receives the new shape
  // itself.
  ASSERT_EQ(result->ConstructBuffered(square.get(), -1, 0, 2, 2, 4), S_OK);
  double area = 0;
  query<IArea>(result)->get_Area(&area);
  EXPECT_DOUBLE_EQ(area, 121);
}

TEST(GeometryFactory, MakesEveryKind) {
  const auto factory = create<IGeometryFactory>(CLSID_GeometryFactory);
  ASSERT_TRUE(factory);
  for (const auto type :
       {qiroGeometryPoint, qiroGeometryMultipoint, qiroGeometryPolyline, qiroGeometryPolygon,
        qiroGeometryEnvelope, qiroGeometryPath, qiroGeometryRing, qiroGeometryBag}) {
    ComPtr<IGeometry> made;
    // Starts at a type that is not in the list, so a value left unset cannot pass.
    qiroGeometryType is = qiroGeometryNull;
    VARIANT_BOOL empty = VARIANT_FALSE;
    ASSERT_EQ(factory->CreateEmptyGeometry(type, made.out()), S_OK) << type;
    made->get_GeometryType(&is);
    made->IsEmpty(&empty);
    EXPECT_EQ(is, type);
    EXPECT_TRUE(empty) << type;
  }
  ComPtr<IGeometry> none;
  EXPECT_EQ(factory->CreateEmptyGeometry(qiroGeometrySphere, none.out()), E_INVALIDARG);
}

}  // namespace
}  // namespace qiro
