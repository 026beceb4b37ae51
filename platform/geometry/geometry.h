// Geometries as objects. Each holds one Shape (shape.h); `shapeOf` and `makeGeometry` go between.
//
// Points and parts that are handed out are copies: put them back with UpdatePoint or the like.
#pragma once

#include "platform/com/clone.h"
#include "platform/geometry/shape.h"
#include "platform/geometry/spatialreference.h"

namespace qiro {

struct IEnvelope;
struct IName;

struct IGeometry : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A01}"_guid;
  virtual HRESULT get_GeometryType(qiroGeometryType* type) = 0;
  virtual HRESULT get_Dimension(std::int32_t* dimension) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;  // assigned, not projected
  virtual HRESULT IsEmpty(VARIANT_BOOL* empty) = 0;
  virtual HRESULT SetEmpty() = 0;
  virtual HRESULT get_Envelope(IEnvelope** envelope) = 0;
  virtual HRESULT QueryEnvelope(IEnvelope* envelope) = 0;
  // In place. Without a reference of its own, or to the unknown one, only the reference changes.
  virtual HRESULT Project(ISpatialReference* reference) = 0;
};

struct IPoint : IUnknown {
  static constexpr GUID iid = "{1B077915-38C5-11D0-92D2-00805F7C28B0}"_guid;
  virtual HRESULT get_X(double* x) = 0;
  virtual HRESULT put_X(double x) = 0;
  virtual HRESULT get_Y(double* y) = 0;
  virtual HRESULT put_Y(double y) = 0;
  virtual HRESULT get_Z(double* z) = 0;  // not a number when missing
  virtual HRESULT put_Z(double z) = 0;
  virtual HRESULT get_M(double* m) = 0;
  virtual HRESULT put_M(double m) = 0;
  virtual HRESULT get_ID(std::int32_t* id) = 0;
  virtual HRESULT put_ID(std::int32_t id) = 0;
  virtual HRESULT PutCoords(double x, double y) = 0;
  virtual HRESULT QueryCoords(double* x, double* y) = 0;
};

struct IEnvelope : IUnknown {
  static constexpr GUID iid = "{1B077914-38C5-11D0-92D2-00805F7C28B0}"_guid;
  virtual HRESULT get_XMin(double* value) = 0;
  virtual HRESULT put_XMin(double value) = 0;
  virtual HRESULT get_YMin(double* value) = 0;
  virtual HRESULT put_YMin(double value) = 0;
  virtual HRESULT get_XMax(double* value) = 0;
  virtual HRESULT put_XMax(double value) = 0;
  virtual HRESULT get_YMax(double* value) = 0;
  virtual HRESULT put_YMax(double value) = 0;
  virtual HRESULT get_ZMin(double* value) = 0;
  virtual HRESULT put_ZMin(double value) = 0;
  virtual HRESULT get_ZMax(double* value) = 0;
  virtual HRESULT put_ZMax(double value) = 0;
  virtual HRESULT get_MMin(double* value) = 0;
  virtual HRESULT put_MMin(double value) = 0;
  virtual HRESULT get_MMax(double* value) = 0;
  virtual HRESULT put_MMax(double value) = 0;
  virtual HRESULT get_Width(double* width) = 0;
  virtual HRESULT get_Height(double* height) = 0;
  virtual HRESULT PutCoords(double xMin, double yMin, double xMax, double yMax) = 0;
  virtual HRESULT QueryCoords(double* xMin, double* yMin, double* xMax, double* yMax) = 0;
  virtual HRESULT PutWKSCoords(const WKSEnvelope& envelope) = 0;
  virtual HRESULT QueryWKSCoords(WKSEnvelope* envelope) = 0;
  virtual HRESULT Union(IEnvelope* other) = 0;
  virtual HRESULT Intersect(IEnvelope* other) = 0;  // empty when they do not meet
  virtual HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) = 0;
  virtual HRESULT CenterAt(IPoint* point) = 0;
};

// Visits the vertices of all parts in order.
struct IEnumVertex : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A09}"_guid;
  virtual HRESULT Reset() = 0;
  // Copies the next vertex into the point; S_FALSE at the end. `part` and `vertex` may be null.
  virtual HRESULT QueryNext(IPoint* point, std::int32_t* part, std::int32_t* vertex) = 0;
  // The values of the vertex that was visited last, in the geometry itself.
  virtual HRESULT put_Z(double z) = 0;
  virtual HRESULT put_M(double m) = 0;
};

struct IPointCollection : IUnknown {
  static constexpr GUID iid = "{DE08A214-4FC2-11D1-834E-0000F8775BE9}"_guid;
  virtual HRESULT get_PointCount(std::int32_t* count) = 0;
  virtual HRESULT get_Point(std::int32_t index, IPoint** point) = 0;
  virtual HRESULT QueryPoint(std::int32_t index, IPoint* point) = 0;
  virtual HRESULT AddPoint(IPoint* point) = 0;
  virtual HRESULT AddPointCollection(IPointCollection* points) = 0;
  virtual HRESULT UpdatePoint(std::int32_t index, IPoint* point) = 0;
  virtual HRESULT RemovePoints(std::int32_t index, std::int32_t count) = 0;
  virtual HRESULT SetWKSPointZs(std::int32_t count, const WKSPointZ* points) = 0;
  virtual HRESULT get_EnumVertices(IEnumVertex** vertices) = 0;
};

// Parts: points, paths, rings, or the geometries of a bag.
struct IGeometryCollection : IUnknown {
  static constexpr GUID iid = "{C801565E-99CA-11D0-82F7-0000F8034032}"_guid;
  virtual HRESULT get_GeometryCount(std::int32_t* count) = 0;
  virtual HRESULT get_Geometry(std::int32_t index, IGeometry** geometry) = 0;
  virtual HRESULT AddGeometry(IGeometry* geometry) = 0;
  virtual HRESULT RemoveGeometries(std::int32_t index, std::int32_t count) = 0;
  virtual HRESULT GeometriesChanged() = 0;
};

struct IMultipoint : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A02}"_guid;
};
struct ICurve : IUnknown {
  static constexpr GUID iid = "{1B077916-38C5-11D0-92D2-00805F7C28B0}"_guid;
  virtual HRESULT get_Length(double* length) = 0;
  virtual HRESULT get_IsClosed(VARIANT_BOOL* closed) = 0;
  virtual HRESULT get_FromPoint(IPoint** point) = 0;
  virtual HRESULT get_ToPoint(IPoint** point) = 0;
  virtual HRESULT QueryPoint(double distance, VARIANT_BOOL asRatio, IPoint* point) = 0;
  virtual HRESULT Generalize(double maximumOffset) = 0;
};
struct ICurve3D : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A0A}"_guid;
  virtual HRESULT get_Length3D(double* length) = 0;  // E_FAIL while a z is missing
};
struct IPolyline : IUnknown {
  static constexpr GUID iid = "{F2485894-4CBD-11D1-834E-0000F8775BE9}"_guid;
  virtual HRESULT Simplify() = 0;
};
struct IPolygon : IUnknown {
  static constexpr GUID iid = "{A4C490B8-9441-11D0-82F7-0000F8034032}"_guid;
  virtual HRESULT get_ExteriorRingCount(std::int32_t* count) = 0;
  virtual HRESULT Close() = 0;
  virtual HRESULT Simplify() = 0;
};
// Makes a polygon, in place, from the outline of another. A negative distance goes outwards. Corners
// stay sharp up to the limit, as a multiple of the distance; the other arguments are not looked at.
struct IConstructBuffered : IUnknown {
  static constexpr GUID iid = "{448A9468-D7FB-4446-8914-771160C24B68}"_guid;
  virtual HRESULT ConstructBuffered(IPolygon* source, double distance, double deviation, std::int32_t corners,
                                    std::int32_t ends, double limit) = 0;
};
// One ring of a polygon, as IGeometryCollection hands it out.
struct IRing : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A0B}"_guid;
  virtual HRESULT get_IsExterior(VARIANT_BOOL* exterior) = 0;
  virtual HRESULT Close() = 0;
};
struct IArea : IUnknown {
  static constexpr GUID iid = "{6039E192-4CC8-11D1-834E-0000F8775BE9}"_guid;
  virtual HRESULT get_Area(double* area) = 0;
  virtual HRESULT get_Centroid(IPoint** centroid) = 0;
  virtual HRESULT get_LabelPoint(IPoint** point) = 0;
};
// The centre of gravity: of areas, else of lines, else of points.
struct ICentroid : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A0C}"_guid;
  virtual HRESULT get_TrueCentroid(IPoint** centroid) = 0;
};
// Holds geometries of any kind by reference; IGeometryCollection gives access to them.
struct IGeometryBag : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A04}"_guid;
};

struct IDensify : IUnknown {
  static constexpr GUID iid = "{4AFF82E0-F984-11D1-BCA7-0000F875BCCE}"_guid;
  virtual HRESULT Densify(double maximumLength, double maximumDeviation) = 0;
};

// Relations look at x and y. Touching is not disjoint.
struct IRelationalOperator : IUnknown {
  static constexpr GUID iid = "{1B07790E-38C5-11D0-92D2-00805F7C28B0}"_guid;
  virtual HRESULT Contains(IGeometry* other, VARIANT_BOOL* answer) = 0;
  virtual HRESULT Crosses(IGeometry* other, VARIANT_BOOL* answer) = 0;
  virtual HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* answer) = 0;
  virtual HRESULT Equals(IGeometry* other, VARIANT_BOOL* answer) = 0;
  virtual HRESULT Overlaps(IGeometry* other, VARIANT_BOOL* answer) = 0;
  virtual HRESULT Touches(IGeometry* other, VARIANT_BOOL* answer) = 0;
  virtual HRESULT Within(IGeometry* other, VARIANT_BOOL* answer) = 0;
};

// Whether what lies on an outline counts as inside.
enum qiroSpatialRelationExEnum : std::int32_t {
  qiroSpatialRelationExBoundary = 0,    // it does
  qiroSpatialRelationExClementini = 1,  // not when all of it lies there
  qiroSpatialRelationExNone = 2,        // nothing of it may lie there
};
struct IRelationalOperatorEx : IUnknown {
  static constexpr GUID iid = "{839F5C7E-ED5F-4B3F-8F97-C0A9CC4817EE}"_guid;
  virtual HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* answer) = 0;
  virtual HRESULT WithinEx(IGeometry* other, qiroSpatialRelationExEnum kind, VARIANT_BOOL* answer) = 0;
  virtual HRESULT ContainsEx(IGeometry* other, qiroSpatialRelationExEnum kind, VARIANT_BOOL* answer) = 0;
};

struct ITopologicalOperator : IUnknown {
  static constexpr GUID iid = "{1B077911-38C5-11D0-92D2-00805F7C28B0}"_guid;
  virtual HRESULT get_IsSimple(VARIANT_BOOL* simple) = 0;
  virtual HRESULT put_IsKnownSimple(VARIANT_BOOL known) = 0;
  virtual HRESULT Simplify() = 0;
  virtual HRESULT get_Boundary(IGeometry** boundary) = 0;
  virtual HRESULT Buffer(double distance, IGeometry** result) = 0;
  virtual HRESULT ConvexHull(IGeometry** result) = 0;
  virtual HRESULT Union(IGeometry* other, IGeometry** result) = 0;
  // `dimension`: 1 points, 2 lines, 4 areas.
  virtual HRESULT Intersect(IGeometry* other, std::int32_t dimension, IGeometry** result) = 0;
  virtual HRESULT Difference(IGeometry* other, IGeometry** result) = 0;
  virtual HRESULT SymmetricDifference(IGeometry* other, IGeometry** result) = 0;
  virtual HRESULT Clip(IEnvelope* envelope) = 0;
};

struct IProximityOperator : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A05}"_guid;
  virtual HRESULT ReturnDistance(IGeometry* other, double* distance) = 0;
};

struct IHitTest : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A06}"_guid;
  // `hit` gets the place found, with the z, m and id that the shape has there.
  virtual HRESULT HitTest(IPoint* from, double radius, std::int32_t partKind, IPoint* hit, double* distance,
                          std::int32_t* part, std::int32_t* segment, VARIANT_BOOL* rightSide,
                          VARIANT_BOOL* found) = 0;
};

// What a vertex carries beside its place, taken from one point and given to another.
struct VertexValues {
  bool hasZ = false, hasM = false, hasId = false;
  double z = 0;
  double m = 0;
  std::int32_t id = 0;
};
struct IVertexAttributes : IUnknown {  // of points
  static constexpr GUID iid = "{7CC8C073-0FDF-11D3-9F37-00C04F6BDF0D}"_guid;
  // `which`: -1 for all there are; `options`: none yet, 0.
  virtual HRESULT GetAttributes(std::int32_t which, std::int32_t options, VertexValues* values) = 0;
  virtual HRESULT PutAttributes(std::int32_t which, std::int32_t options, const VertexValues* values) = 0;
};

struct ITransform2D : IUnknown {
  static constexpr GUID iid = "{3BE78AD0-886E-11D1-BC78-0000F875BCCE}"_guid;
  virtual HRESULT Move(double dx, double dy) = 0;
};

struct IZAware : IUnknown {
  static constexpr GUID iid = "{EFEEB8B3-DC23-11D2-9F2E-00C04F6BDF0D}"_guid;
  virtual HRESULT get_ZAware(VARIANT_BOOL* aware) = 0;
  virtual HRESULT put_ZAware(VARIANT_BOOL aware) = 0;
  virtual HRESULT get_ZSimple(VARIANT_BOOL* complete) = 0;  // no value missing
  virtual HRESULT DropZs() = 0;
  virtual HRESULT SetConstantZ(double z) = 0;
};
struct IMAware : IUnknown {
  static constexpr GUID iid = "{52C59396-D744-11D2-9F34-00C04F6BDF06}"_guid;
  virtual HRESULT get_MAware(VARIANT_BOOL* aware) = 0;
  virtual HRESULT put_MAware(VARIANT_BOOL aware) = 0;
  virtual HRESULT get_MSimple(VARIANT_BOOL* complete) = 0;
  virtual HRESULT DropMs() = 0;
  virtual HRESULT SetConstantM(double m) = 0;
};
struct IZValue : IUnknown {
  static constexpr GUID iid = "{EFEEB8B4-DC23-11D2-9F2E-00C04F6BDF0D}"_guid;
  virtual HRESULT get_ZMin(double* z) = 0;  // not a number when there is none
};

// Said before Simplify: whether the work can be left out.
struct IKnownSimple : IUnknown {
  static constexpr GUID iid = "{D4DC3B12-88EA-42D8-87B7-4EB7460737C1}"_guid;
  virtual HRESULT put_IsKnownSimple(VARIANT_BOOL known) = 0;
};
struct IRecomputeEnvelope : IUnknown {
  static constexpr GUID iid = "{9FA84F06-83F8-40E1-99AF-24662616A4E9}"_guid;
  virtual HRESULT RecomputeEnvelope() = 0;
};

// Keeps the geometries of one partition near at hand. Null and -1: of none.
struct IOptimizerGeometryCache : IUnknown {
  static constexpr GUID iid = "{96814BB4-9C2D-41B3-92B3-0507DED4B7B5}"_guid;
  virtual HRESULT SetCurrentPartition(IName* partitions, std::int32_t id) = 0;
};

// The shape record of shapebuffer.h. `flags` tells what goes into it (ShapeExport there).
struct IShapeExport : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A0D}"_guid;
  virtual HRESULT get_ExportSize(std::int32_t flags, std::int32_t* size) = 0;
  virtual HRESULT ExportToBuffer(std::int32_t flags, std::int32_t size, std::uint8_t* buffer) = 0;
  // Into a geometry of the record's own kind; E_INVALIDARG for damaged records.
  virtual HRESULT ImportFromBuffer(std::int32_t size, const std::uint8_t* buffer) = 0;
};
struct IGeometryFactory : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A0E}"_guid;
  // E_INVALIDARG for kinds that have no objects.
  virtual HRESULT CreateEmptyGeometry(qiroGeometryType type, IGeometry** geometry) = 0;
  virtual HRESULT CreateFromBuffer(std::int32_t size, const std::uint8_t* buffer, IGeometry** geometry) = 0;
};

// A pair of numbers, such as a cell size.
struct IPnt : IUnknown {
  static constexpr GUID iid = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A08}"_guid;
  virtual HRESULT get_X(double* x) = 0;
  virtual HRESULT get_Y(double* y) = 0;
  virtual HRESULT SetCoords(double x, double y) = 0;
};

inline constexpr CLSID CLSID_Point = "{00A5CB41-52DA-11D0-A8F2-00608C85EDE5}"_guid;
inline constexpr CLSID CLSID_Multipoint = "{00A5CB40-52DA-11D0-A8F2-00608C85EDE5}"_guid;
inline constexpr CLSID CLSID_Polyline = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A10}"_guid;
inline constexpr CLSID CLSID_Polygon = "{00A5CB42-52DA-11D0-A8F2-00608C85EDE5}"_guid;
inline constexpr CLSID CLSID_Path = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A11}"_guid;
inline constexpr CLSID CLSID_Ring = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A12}"_guid;
inline constexpr CLSID CLSID_Envelope = "{30707212-52D5-11D0-A8F2-00608C85EDE5}"_guid;
inline constexpr CLSID CLSID_GeometryBag = "{10B5F5C0-3781-11D2-BCC5-0000F875BCCE}"_guid;
inline constexpr CLSID CLSID_GeometryFactory = "{7A1F0C5E-3B8D-4E6A-9C21-5D4F3E2B1A13}"_guid;
inline constexpr CLSID CLSID_Pnt = "{064087E4-09B9-4892-A893-FCA89BB171D1}"_guid;

// The shape behind a geometry: an envelope gives its rectangle. Null for what has none.
const Shape* shapeOf(IGeometry* geometry);
// A geometry object that holds the shape; null for a kind that has no objects.
ComPtr<IGeometry> makeGeometry(Shape shape, ISpatialReference* reference = nullptr);
ComPtr<IGeometry> makeGeometry(qiroGeometryType type, ISpatialReference* reference = nullptr);
ComPtr<IEnvelope> makeEnvelope(const WKSEnvelope& box, ISpatialReference* reference = nullptr);
ComPtr<IPoint> makePoint(double x, double y, ISpatialReference* reference = nullptr);
WKSEnvelope envelopeOf(IGeometry* geometry);  // empty for none
WKSEnvelope envelopeOf(IEnvelope* envelope);

}  // namespace qiro
