/*
 * Checks geometries and spatial references through their COM interfaces, from WKT input to
 * persistence, area, projection and error reports. One helper turns WKT and a system code into a
 * geometry, another compares two objects by IClone::IsEqual. Streams are written, rewound and read
 * back in the order of writing, since the objects lie in them one after another. Numeric outputs
 * start at zero, so a call that sets nothing is noticed.
 */
#include "platform/geometry/geometry.h"

#include <gtest/gtest.h>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geometry/wkb.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "platform/xml/serializer.h"

namespace qiro {
namespace {

// Uses EXPECT_TRUE because the ASSERT macros return without a value and cannot stand in a function
// that returns a pointer. Text that cannot be read is reported, and the test goes on with whatever
// the shape holds.
ComPtr<IGeometry> geometry(const char* text, std::int32_t code = 4326) {
  Shape shape;
  EXPECT_TRUE(readWkt(text, shape)) << text;
  return makeGeometry(std::move(shape), spatialReferenceOf(code).get());
}

// A null b, a failing IsEqual and a VARIANT_FALSE answer all count as unequal. The test of b comes
// first, so nothing is queried from a null pointer.
bool equal(const ComPtr<IGeometry>& a, const ComPtr<IUnknown>& b) {
  VARIANT_BOOL same = VARIANT_FALSE;
  return b && SUCCEEDED(query<IClone>(a)->IsEqual(query<IClone>(b).get(), &same)) && same;
}

TEST(Geometry, EveryKindPersistsClonesAndSerializes) {
  const ComPtr<IGeometry> kinds[] = {
      geometry("POINT ZM (1 2 3 4)"),
      geometry("MULTIPOINT (1 2, 3 4)"),
      geometry("MULTILINESTRING Z ((0 0 1, 1 1 2), (2 2 3, 3 3 4))"),
      geometry("POLYGON ((0 0, 10 0, 10 10, 0 0), (5 1, 6 1, 6 2, 5 1))"),
      query<IGeometry>(makeEnvelope({1, 2, 3, 4}, spatialReferenceOf(3035).get())),
  };
  for (const auto& kind : kinds) {
    EXPECT_TRUE(equal(kind, cloneOf(kind)));
    ComPtr<IStream> stream;
    CreateMemoryStream(stream.out());
    ASSERT_EQ(SaveObject(kind.get(), stream.get(), false), S_OK);
    // Saving leaves the position behind the object, so loading needs the stream back at its start.
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    ComPtr<IUnknown> loaded;
    ASSERT_EQ(LoadObject(loaded, stream.get()), S_OK);
    EXPECT_TRUE(equal(kind, loaded));
    String xml;
    ASSERT_EQ(objectToXml(kind.get(), L"Shape", xml), S_OK);
    ASSERT_EQ(objectFromXml(xml, loaded.out()), S_OK);
    EXPECT_TRUE(equal(kind, loaded)) << toUtf8(xml.view());
  }
}

TEST(Geometry, EachKeepsItsOwnSystemInAStreamOfMany) {
  // The same system stands next to itself and again after two others, so a system carried over
  // from the object before would show.
  const ComPtr<ISpatialReference> systems[] = {spatialReferenceOf(3035), spatialReferenceOf(3035),
                                               spatialReferenceOf(4326), unknownSpatialReference(),
                                               spatialReferenceOf(3035)};
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  for (const auto& system : systems)
    ASSERT_EQ(SaveObject(makeGeometry(Shape::point(1, 2), system.get()).get(), stream.get(), false), S_OK);
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  for (const auto& system : systems) {
    ComPtr<IGeometry> loaded;
    ComPtr<ISpatialReference> found;
    ASSERT_EQ(LoadObject(loaded, stream.get()), S_OK);
    ASSERT_EQ(loaded->get_SpatialReference(found.out()), S_OK);
    EXPECT_TRUE(isEqualObject(found.get(), system.get()));
  }
}

TEST(Geometry, IsBuiltFromPointsAndParts) {
  const auto line = create<IPointCollection>(CLSID_Polyline);
  line->AddPoint(makePoint(0, 0).get());
  line->AddPoint(makePoint(3, 4).get());
  double length = 0;
  EXPECT_EQ(query<ICurve>(line)->get_Length(&length), S_OK);
  EXPECT_EQ(length, 5);

  const auto polygon = query<IGeometryCollection>(create<IPolygon>(CLSID_Polygon));
  // Both rings run clockwise and each is read as the shell of its own polygon, so nothing but its
  // place inside the first makes the second a hole: 81 - 1 = 80.
  for (const char* ring : {"POLYGON ((0 0, 0 9, 9 9, 9 0, 0 0))", "POLYGON ((1 1, 1 2, 2 2, 2 1, 1 1))"}) {
    ComPtr<IGeometry> part;
    query<IGeometryCollection>(geometry(ring))->get_Geometry(0, part.out());
    EXPECT_EQ(polygon->AddGeometry(part.get()), S_OK);
  }
  double area = 0;
  EXPECT_EQ(query<IArea>(polygon)->get_Area(&area), S_OK);
  EXPECT_EQ(area, 80);
  EXPECT_EQ(polygon->RemoveGeometries(1, 1), S_OK);
  query<IArea>(polygon)->get_Area(&area);
  EXPECT_EQ(area, 81);
}

TEST(Geometry, RelationsBringTheOtherIntoTheOwnSystem) {
  const auto austria = geometry("POLYGON ((9 46, 17 46, 17 49, 9 49, 9 46))");
  const auto vienna = geometry("POINT (16.3725 48.2083)");
  // Turns the point's degrees into metres in place. Compared as bare numbers it would then lie far
  // outside the polygon, so Within has to convert first.
  ASSERT_EQ(vienna->Project(spatialReferenceOf(3857).get()), S_OK);
  VARIANT_BOOL within = VARIANT_FALSE;
  EXPECT_EQ(query<IRelationalOperator>(vienna)->Within(austria.get(), &within), S_OK);
  EXPECT_TRUE(within);
}

TEST(Geometry, AFailureNamesThePlace) {
  const auto bowtie = geometry("POLYGON ((0 0, 10 10, 10 0, 0 10, 0 0))");
  const auto other = geometry("POLYGON ((0 0, 10 1, 10 7, 1 9, 0 0))");
  ComPtr<IGeometry> result;
  const HRESULT hr = query<ITopologicalOperator>(bowtie)->Intersect(other.get(), 4, result.out());
  // Either outcome is accepted here. Only a failure has to leave a description with at least one
  // digit, as a coordinate would give.
  if (FAILED(hr)) {
    ComPtr<IErrorInfo> error;
    ASSERT_EQ(GetErrorInfo(0, error.out()), S_OK);
    BString text;
    error->GetDescription(text.out());
    EXPECT_NE(String(text.view()).FindOneOf(L"0123456789"), -1);
  }
  // Repairs the bowtie in place, after which the same intersection has to succeed.
  EXPECT_EQ(query<ITopologicalOperator>(bowtie)->Simplify(), S_OK);
  EXPECT_EQ(query<ITopologicalOperator>(bowtie)->Intersect(other.get(), 4, result.out()), S_OK);
}

TEST(SpatialReference, KindFollowsTheSystem) {
  const auto world = spatialReferenceOf(4326), metric = spatialReferenceOf(3035),
             unknown = unknownSpatialReference();
  EXPECT_TRUE(query<IGeographicCoordinateSystem>(world));
  EXPECT_FALSE(query<IProjectedCoordinateSystem>(world));
  EXPECT_TRUE(query<IProjectedCoordinateSystem>(metric));
  EXPECT_TRUE(query<IUnknownCoordinateSystem>(unknown));
  EXPECT_TRUE(isSameObject(query<IProjectedCoordinateSystem>(metric), metric));
  double tolerance = 0;
  EXPECT_EQ(query<ISpatialReferenceTolerance>(metric)->get_XYTolerance(&tolerance), S_OK);
  EXPECT_DOUBLE_EQ(tolerance, 0.001);
  EXPECT_TRUE(isSameSystem(world.get(), spatialReferenceOf(4326).get()));
  EXPECT_FALSE(isSameSystem(world.get(), metric.get()));
}

}  // namespace
}  // namespace qiro
