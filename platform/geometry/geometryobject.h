// What all geometry objects share: one shape, one spatial reference, and the operations on them.
// Each kind (point, polyline, …) derives from it and adds its own interfaces.
#pragma once

#include <optional>

#include "platform/com/answer.h"
#include "platform/com/stream.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/objects/persistent.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

// A shape for who asks it something: polygons as they are meant whose rings have the numbers of both sides of 180
// degrees.
class MeantShape {
 public:
  // The shape is kept by reference and not copied, so it must outlive this object; a temporary
  // passed here would leave a dangling reference.
  MeantShape(const Shape& shape, ISpatialReference* reference);
  // Gives the mended copy if there is one, otherwise the caller's own shape. The result is good no
  // longer than this object and that shape.
  const Shape& operator*() const { return mended_ ? *mended_ : shape_; }

 private:
  const Shape& shape_;
  // Empty when the shape serves as it is, which saves copying its vertices.
  std::optional<Shape> mended_;
};

// Each interface brings its own IUnknown base, but one QueryInterface, AddRef and Release serve
// them all. These three stay pure, so this class cannot be created by itself. The base list and
// the Interfaces list name the same interfaces in the same order: a new one has to go into both,
// or the object implements an interface that its list does not name. The state here is just the
// shape and its spatial reference.
class GeometryObject : public IGeometry,
                       public IClone,
                       public IPersistStream,
                       public IXMLSerialize,
                       public IRelationalOperator,
                       public IRelationalOperatorEx,
                       public ITopologicalOperator,
                       public IProximityOperator,
                       public IHitTest,
                       public ITransform2D,
                       public IDensify,
                       public IZAware,
                       public IMAware,
                       public IZValue,
                       public ICentroid,
                       public IKnownSimple,
                       public IRecomputeEnvelope,
                       public IShapeExport,
                       public IProjectWithTransformation {
 public:
  using Interfaces = InterfaceList<IGeometry, IClone, IPersistStream, IXMLSerialize, IRelationalOperator,
                                   IRelationalOperatorEx, ITopologicalOperator, IProximityOperator, IHitTest,
                                   ITransform2D, IDensify, IZAware, IMAware, IZValue, ICentroid, IKnownSimple,
                                   IRecomputeEnvelope, IShapeExport, IProjectWithTransformation>;

  // The kind is settled here through the shape's type; the spatial reference starts out null.
  explicit GeometryObject(qiroGeometryType type) : shape_(type) {}

  // One count for all interfaces, kept by the class that derives.
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  // A count for each interface would let the object go while a pointer to another of its
  // interfaces is still in use.
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  // Changes made through this go straight into the object. No envelope is stored, so none has to
  // be refreshed afterwards.
  Shape& shape() { return shape_; }
  const Shape& shape() const { return shape_; }
  // Lends the pointer without adding to its count; whoever needs it longer than this object lives
  // copies the ComPtr.
  const ComPtr<ISpatialReference>& reference() const { return reference_; }
  MeantShape meant() const;

  HRESULT get_GeometryType(qiroGeometryType* type) override;
  HRESULT get_Dimension(std::int32_t* dimension) override;
  HRESULT get_SpatialReference(ISpatialReference** reference) override;
  HRESULT putref_SpatialReference(ISpatialReference* reference) override;
  // VARIANT_BOOL is -1 for true and 0 for false, so compare answers with VARIANT_FALSE and not
  // with 1. Look at the HRESULT before reading them.
  HRESULT IsEmpty(VARIANT_BOOL* empty) override;
  HRESULT SetEmpty() override;
  HRESULT get_Envelope(IEnvelope** envelope) override;
  HRESULT QueryEnvelope(IEnvelope* envelope) override;
  HRESULT Project(ISpatialReference* reference) override;

  HRESULT Clone(IClone** clone) override;
  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override;

  HRESULT GetClassID(CLSID* classId) override;
  // S_FALSE is how IPersistStream says "unchanged since the last save". The answer is fixed, as
  // this class keeps no record of edits, so it cannot tell a caller whether saving is needed.
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  // No upper bound is offered, so a caller cannot reserve room beforehand and needs a stream that
  // grows.
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

  HRESULT Contains(IGeometry* other, VARIANT_BOOL* answer) override;
  HRESULT Crosses(IGeometry* other, VARIANT_BOOL* answer) override;
  HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* answer) override;
  HRESULT Equals(IGeometry* other, VARIANT_BOOL* answer) override;
  HRESULT Overlaps(IGeometry* other, VARIANT_BOOL* answer) override;
  HRESULT Touches(IGeometry* other, VARIANT_BOOL* answer) override;
  HRESULT Within(IGeometry* other, VARIANT_BOOL* answer) override;
  HRESULT WithinEx(IGeometry* other, qiroSpatialRelationExEnum kind, VARIANT_BOOL* answer) override;
  HRESULT ContainsEx(IGeometry* other, qiroSpatialRelationExEnum kind, VARIANT_BOOL* answer) override;

  HRESULT get_IsSimple(VARIANT_BOOL* simple) override;
  HRESULT put_IsKnownSimple(VARIANT_BOOL) override { return S_OK; }  // Simplify always looks
  HRESULT Simplify() override;
  HRESULT get_Boundary(IGeometry** boundary) override;
  HRESULT Buffer(double distance, IGeometry** result) override;
  HRESULT ConvexHull(IGeometry** result) override;
  HRESULT Union(IGeometry* other, IGeometry** result) override;
  HRESULT Intersect(IGeometry* other, std::int32_t dimension, IGeometry** result) override;
  HRESULT Difference(IGeometry* other, IGeometry** result) override;
  HRESULT SymmetricDifference(IGeometry* other, IGeometry** result) override;
  HRESULT Clip(IEnvelope* envelope) override;

  HRESULT ReturnDistance(IGeometry* other, double* distance) override;
  HRESULT HitTest(IPoint* from, double radius, std::int32_t partKind, IPoint* hit, double* distance,
                  std::int32_t* part, std::int32_t* segment, VARIANT_BOOL* rightSide,
                  VARIANT_BOOL* found) override;
  HRESULT Move(double dx, double dy) override;
  HRESULT Densify(double maximumLength, double maximumDeviation) override;

  HRESULT get_ZAware(VARIANT_BOOL* aware) override;
  HRESULT put_ZAware(VARIANT_BOOL aware) override;
  HRESULT get_ZSimple(VARIANT_BOOL* complete) override;
  // Goes through the virtual put_ZAware, so a deriving class that overrides that method changes
  // this one too.
  HRESULT DropZs() override { return put_ZAware(VARIANT_FALSE); }
  HRESULT SetConstantZ(double z) override;
  HRESULT get_MAware(VARIANT_BOOL* aware) override;
  HRESULT put_MAware(VARIANT_BOOL aware) override;
  HRESULT get_MSimple(VARIANT_BOOL* complete) override;
  // Works through put_MAware in the same way as DropZs does through put_ZAware.
  HRESULT DropMs() override { return put_MAware(VARIANT_FALSE); }
  HRESULT SetConstantM(double m) override;
  HRESULT get_ZMin(double* z) override;
  HRESULT get_TrueCentroid(IPoint** centroid) override;

  HRESULT RecomputeEnvelope() override { return S_OK; }  // it is never kept
  HRESULT get_ExportSize(std::int32_t flags, std::int32_t* size) override;
  // The room is the caller's: ask get_ExportSize first, with the same flags, and pass a buffer of
  // that size.
  HRESULT ExportToBuffer(std::int32_t flags, std::int32_t size, std::uint8_t* buffer) override;
  HRESULT ImportFromBuffer(std::int32_t size, const std::uint8_t* buffer) override;
  HRESULT ProjectWith(ISpatialReference* reference, std::int32_t reverse, IGeoTransformation* transformation,
                      VARIANT_BOOL angularDensify, double maximumLength, double maximumDeviation) override;

 protected:
  Shape shape_;
  // Null is a normal state, as nothing sets it on construction; code that reads it has to allow
  // for that.
  ComPtr<ISpatialReference> reference_;
};

// Writes a shape's record where a caller keeps room for it.
HRESULT exportSize(const Shape& shape, std::int32_t flags, std::int32_t* size);
// Takes a bare shape, so a record can be written without a geometry object around it.
HRESULT exportToBuffer(const Shape& shape, std::int32_t flags, std::int32_t size, std::uint8_t* buffer);

// The base behind a geometry object; null for an envelope, a bag, or none.
GeometryObject* geometryObjectOf(IUnknown* geometry);

}  // namespace qiro
