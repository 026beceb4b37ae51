/*
 * Keeps a rectangle with optional Z and M ranges and a spatial reference, and offers it as a
 * geometry that can be edited, compared, exported, stored and written as XML. Spatial questions
 * and exports go through a shape built from the rectangle, while both ways of storing walk the one
 * table that values() returns. The free functions at the end are how other code gets from an
 * interface to a box or a shape, with a quick path for the geometry class seen last. The classes
 * themselves are hidden here and are created by class identifier or through makeEnvelope.
 */
#include <typeinfo>

#include "platform/com/answer.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometryobject.h"
#include "platform/geometry/operations.h"
#include "platform/objects/persistent.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {
namespace {

// PersistentValue takes the class itself as a parameter; saveState, loadState and hasSameState
// below are not overrides but plain members for it to call.
class Envelope final : public Object<IEnvelope, IGeometry, IRelationalOperator, IZAware, IMAware,
                                     IShapeExport, PersistentValue<Envelope, CLSID_Envelope>, IXMLSerialize> {
 public:
  const WKSEnvelope& box() const { return box_; }
  // The rectangle as a shape, made when somebody asks for it.
  const Shape& shape() {
    // Built anew at each call, because many methods change box_ without touching rectangle_. A
    // reference from an earlier call sees the new corners, and none may outlive the envelope.
    rectangle_ = Shape::envelope(box_);
    return rectangle_;
  }

  HRESULT get_XMin(double* value) override { return answerValue(box_.XMin, value); }
  // The single setters store a side as given and do not order it against the opposite one, so a
  // caller may pass through a state where the minimum is above the maximum.
  HRESULT put_XMin(double value) override { return write(box_.XMin, value); }
  HRESULT get_YMin(double* value) override { return answerValue(box_.YMin, value); }
  HRESULT put_YMin(double value) override { return write(box_.YMin, value); }
  HRESULT get_XMax(double* value) override { return answerValue(box_.XMax, value); }
  HRESULT put_XMax(double value) override { return write(box_.XMax, value); }
  HRESULT get_YMax(double* value) override { return answerValue(box_.YMax, value); }
  HRESULT put_YMax(double value) override { return write(box_.YMax, value); }
  HRESULT get_ZMin(double* value) override { return answerValue(z_[0], value); }
  HRESULT put_ZMin(double value) override { return write(z_[0], value); }
  HRESULT get_ZMax(double* value) override { return answerValue(z_[1], value); }
  HRESULT put_ZMax(double value) override { return write(z_[1], value); }
  HRESULT get_MMin(double* value) override { return answerValue(m_[0], value); }
  HRESULT put_MMin(double value) override { return write(m_[0], value); }
  HRESULT get_MMax(double* value) override { return answerValue(m_[1], value); }
  HRESULT put_MMax(double value) override { return write(m_[1], value); }
  HRESULT get_Width(double* width) override { return answerValue(box_.Width(), width); }
  HRESULT get_Height(double* height) override { return answerValue(box_.Height(), height); }
  HRESULT PutCoords(double xMin, double yMin, double xMax, double yMax) override {
    // Corners may come in any order: 10, 5, 0, 0 is stored as 0, 0, 10, 5. PutWKSCoords itself
    // stores what it gets.
    return PutWKSCoords(
        {std::min(xMin, xMax), std::min(yMin, yMax), std::max(xMin, xMax), std::max(yMin, yMax)});
  }
  HRESULT QueryCoords(double* xMin, double* yMin, double* xMax, double* yMax) override {
    if (!xMin || !yMin || !xMax || !yMax) return E_POINTER;
    *xMin = box_.XMin, *yMin = box_.YMin, *xMax = box_.XMax, *yMax = box_.YMax;
    // An empty envelope fails here although the four values have been written; QueryWKSCoords
    // hands out the same box with S_OK.
    return box_.IsEmpty() ? E_FAIL : S_OK;
  }
  HRESULT PutWKSCoords(const WKSEnvelope& envelope) override {
    box_ = envelope;
    setDirty();
    return S_OK;
  }
  HRESULT QueryWKSCoords(WKSEnvelope* envelope) override {
    return envelope ? (*envelope = box_, S_OK) : E_POINTER;
  }
  HRESULT Union(IEnvelope* other) override {
    return other ? (box_.Union(envelopeOf(other)), S_OK) : E_POINTER;
  }
  HRESULT Intersect(IEnvelope* other) override {
    return other ? (box_.Intersect(envelopeOf(other)), S_OK) : E_POINTER;
  }
  HRESULT Expand(double dx, double dy, VARIANT_BOOL asRatio) override {
    return box_.Expand(dx, dy, asRatio != VARIANT_FALSE), S_OK;
  }
  HRESULT CenterAt(IPoint* point) override {
    WKSPoint at;
    if (!point || FAILED(point->QueryCoords(&at.X, &at.Y)) || box_.IsEmpty()) return E_INVALIDARG;
    // Moves by the way from the old centre to the point, so the size stays: X from 0 to 10 centred
    // at 20 moves by 15, to 15 and 25.
    box_.Move(at.X - (box_.XMin + box_.XMax) / 2, at.Y - (box_.YMin + box_.YMax) / 2);
    return S_OK;
  }

  HRESULT get_GeometryType(qiroGeometryType* type) override {
    return type ? (*type = qiroGeometryEnvelope, S_OK) : E_POINTER;
  }
  HRESULT get_Dimension(std::int32_t* dimension) override {
    return dimension ? (*dimension = 2, S_OK) : E_POINTER;
  }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return reference_.copyTo(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    return reference_ = reference, S_OK;
  }
  HRESULT IsEmpty(VARIANT_BOOL* empty) override { return answerBool(box_.IsEmpty(), empty); }
  HRESULT SetEmpty() override { return PutWKSCoords({}); }
  // The caller gets a clone and can change it without changing this envelope.
  HRESULT get_Envelope(IEnvelope** envelope) override { return cloneOf<IEnvelope>(this).copyTo(envelope); }
  HRESULT QueryEnvelope(IEnvelope* envelope) override {
    return envelope ? envelope->PutWKSCoords(box_) : E_POINTER;
  }
  HRESULT Project(ISpatialReference* reference) override {
    return answer([&] {
      const auto from = coordinateSystemOf(reference_.get()), to = coordinateSystemOf(reference);
      // Coordinates change only if both systems are known; otherwise the envelope just takes the
      // new reference. The reference is replaced last, so that a transformation that throws leaves
      // box and reference matching.
      if (from && to) box_ = transformed(box_, *from, *to);
      reference_ = reference;
      return S_OK;
    });
  }

  HRESULT Contains(IGeometry* other, VARIANT_BOOL* answer) override {
    // The relational methods all ask a temporary geometry with the same corners and reference. It
    // lives until the end of the statement, long enough for the call.
    return asPolygon()->Contains(other, answer);
  }
  HRESULT Crosses(IGeometry* other, VARIANT_BOOL* answer) override {
    return asPolygon()->Crosses(other, answer);
  }
  HRESULT Disjoint(IGeometry* other, VARIANT_BOOL* answer) override {
    return asPolygon()->Disjoint(other, answer);
  }
  HRESULT Equals(IGeometry* other, VARIANT_BOOL* answer) override {
    return asPolygon()->Equals(other, answer);
  }
  HRESULT Overlaps(IGeometry* other, VARIANT_BOOL* answer) override {
    return asPolygon()->Overlaps(other, answer);
  }
  HRESULT Touches(IGeometry* other, VARIANT_BOOL* answer) override {
    return asPolygon()->Touches(other, answer);
  }
  HRESULT Within(IGeometry* other, VARIANT_BOOL* answer) override {
    return asPolygon()->Within(other, answer);
  }

  HRESULT get_ZAware(VARIANT_BOOL* aware) override { return answerBool(hasZ_, aware); }
  // Only the flag changes and the values stay; DropZs clears both, and SetConstantZ sets both.
  HRESULT put_ZAware(VARIANT_BOOL aware) override { return hasZ_ = aware != VARIANT_FALSE, S_OK; }
  HRESULT get_ZSimple(VARIANT_BOOL* complete) override { return answerBool(!std::isnan(z_[0]), complete); }
  HRESULT DropZs() override { return hasZ_ = false, z_[0] = z_[1] = kNoValue, S_OK; }
  HRESULT SetConstantZ(double z) override { return hasZ_ = true, z_[0] = z_[1] = z, S_OK; }
  HRESULT get_MAware(VARIANT_BOOL* aware) override { return answerBool(hasM_, aware); }
  HRESULT put_MAware(VARIANT_BOOL aware) override { return hasM_ = aware != VARIANT_FALSE, S_OK; }
  HRESULT get_MSimple(VARIANT_BOOL* complete) override { return answerBool(!std::isnan(m_[0]), complete); }
  HRESULT DropMs() override { return hasM_ = false, m_[0] = m_[1] = kNoValue, S_OK; }
  HRESULT SetConstantM(double m) override { return hasM_ = true, m_[0] = m_[1] = m, S_OK; }

  HRESULT get_ExportSize(std::int32_t flags, std::int32_t* size) override {
    return exportSize(shape(), flags, size);
  }
  HRESULT ExportToBuffer(std::int32_t flags, std::int32_t size, std::uint8_t* buffer) override {
    return exportToBuffer(shape(), flags, size, buffer);
  }
  HRESULT ImportFromBuffer(std::int32_t, const std::uint8_t*) override { return E_NOTIMPL; }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"Extent"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    for (const auto& [name, value] : values()) {
      // NaN means not set and is left out, which Deserialize reads back as kNoValue.
      if (!std::isnan(*value)) RETURN_IF_FAILED(data->AddDouble(name, *value));
    }
    return reference_ ? data->AddObject(L"SpatialReference", reference_.get()) : S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::int32_t index = -1;
    // Each value is cleared before the search, so that nothing from the earlier state survives
    // where the data has no such element.
    for (const auto& [name, value] : values()) {
      *value = kNoValue;
      if (data->Find(name, &index) == S_OK) RETURN_IF_FAILED(data->GetDouble(index, value));
    }
    // The flags are not stored, so they must be derived again once the values are in.
    becomeAware();
    ComPtr<IUnknown> reference;
    // Compared with S_OK rather than tested for failure, since S_FALSE would also pass as success.
    if (data->Find(L"SpatialReference", &index) == S_OK) {
      RETURN_IF_FAILED(data->GetObject(index, c_xml_ns_qiro, L"SpatialReference", reference.out()));
    }
    // Runs also when no reference was found, so that an old one does not stay behind.
    reference_ = query<ISpatialReference>(reference);
    return S_OK;
  }

  HRESULT saveState(IStream* stream) {
    // All eight numbers are written, NaN included, without names: their order in values() is the
    // stream's layout. Changing it there, or adding a value, makes earlier streams unreadable.
    for (const auto& [name, value] : values()) RETURN_IF_FAILED(KelStreamWrite(stream, *value));
    return SaveObject(reference_.get(), stream, false);
  }
  HRESULT loadState(IStream* stream) {
    // Must read exactly what saveState writes, in the same order, with the reference last.
    for (const auto& [name, value] : values()) RETURN_IF_FAILED(KelStreamRead(stream, value));
    becomeAware();
    return LoadObject(reference_, stream);
  }
  bool hasSameState(const Envelope& other) const {
    // NaN does not equal itself, so unset sides need the second test: NaN and NaN are the same,
    // NaN and 3 are not.
    const auto same = [](double a, double b) { return a == b || (std::isnan(a) && std::isnan(b)); };
    return same(box_.XMin, other.box_.XMin) && same(box_.YMin, other.box_.YMin) &&
           same(box_.XMax, other.box_.XMax) && same(box_.YMax, other.box_.YMax) &&
           isSameSystem(reference_.get(), other.reference_.get());
  }

 private:
  // Stored values tell what the envelope is aware of.
  void becomeAware() { hasZ_ = !std::isnan(z_[0]), hasM_ = !std::isnan(m_[0]); }
  // Names paired with pointers into this object, through which the loading methods write. The
  // pointers are good only while the envelope lives.
  std::array<std::pair<const wchar_t*, double*>, 8> values() {
    return {{{L"XMin", &box_.XMin},
             {L"YMin", &box_.YMin},
             {L"XMax", &box_.XMax},
             {L"YMax", &box_.YMax},
             {L"ZMin", &z_[0]},
             {L"ZMax", &z_[1]},
             {L"MMin", &m_[0]},
             {L"MMax", &m_[1]}}};
  }
  HRESULT write(double& field, double value) {
    field = value;
    setDirty();
    return S_OK;
  }
  ComPtr<IRelationalOperator> asPolygon() {
    return query<IRelationalOperator>(makeGeometry(Shape::envelope(box_), reference_.get()));
  }

  WKSEnvelope box_;
  // Minimum, then maximum, as in m_; kNoValue while unset.
  double z_[2] = {kNoValue, kNoValue};
  double m_[2] = {kNoValue, kNoValue};
  bool hasZ_ = false;
  bool hasM_ = false;
  ComPtr<ISpatialReference> reference_;
  Shape rectangle_;
};

// Starts at 0, 0 and, unlike the envelope, has no empty state and no reference.
class Pnt final : public Object<IPnt> {
 public:
  HRESULT get_X(double* x) override { return x ? (*x = x_, S_OK) : E_POINTER; }
  HRESULT get_Y(double* y) override { return y ? (*y = y_, S_OK) : E_POINTER; }
  HRESULT SetCoords(double x, double y) override { return x_ = x, y_ = y, S_OK; }

 private:
  double x_ = 0;
  double y_ = 0;
};

const ClassRegistration envelopeClass = registerClass<Envelope>(CLSID_Envelope, L"qiro.Envelope");
const ClassRegistration pntClass = registerClass<Pnt>(CLSID_Pnt, L"qiro.Pnt");
// Has to be the name that Serialize sets as the type, so that the XML leads back to this class.
const XmlTypeRegistration xmlType(L"Extent", CLSID_Envelope);

}  // namespace

ComPtr<IEnvelope> makeEnvelope(const WKSEnvelope& box, ISpatialReference* reference) {
  const ComPtr<Envelope> envelope = make<Envelope>();
  // The results need no check: both methods return S_OK in every case. The box is taken as it is,
  // without ordering its corners.
  envelope->PutWKSCoords(box);
  envelope->putref_SpatialReference(reference);
  return envelope;
}

WKSEnvelope envelopeOf(IEnvelope* envelope) {
  WKSEnvelope box;
  // Without an envelope the box stays as its default constructor made it, the same value that
  // SetEmpty stores.
  if (envelope) envelope->QueryWKSCoords(&box);
  return box;
}

WKSEnvelope envelopeOf(IGeometry* geometry) {
  // Goes from the cheapest way to the dearest: the shape's own extent, then the box of an
  // envelope, and only then get_Envelope, which may have to create an object.
  if (const GeometryObject* const object = geometryObjectOf(geometry)) return object->shape().extent();
  ComPtr<IEnvelope> envelope = query<IEnvelope>(geometry);
  if (!envelope && geometry) geometry->get_Envelope(envelope.out());
  return envelopeOf(envelope.get());
}

GeometryObject* geometryObjectOf(IUnknown* geometry) { return dynamic_cast<GeometryObject*>(geometry); }

const Shape* shapeOf(IGeometry* geometry) {
  // Asked for every geometry that is looked at: a dynamic_cast walks all the interfaces of its class.
  thread_local const std::type_info* known = nullptr;
  // The null test must come first, as typeid throws for a null pointer. The static_cast holds
  // because known is set only after a dynamic_cast of that very class has succeeded.
  if (geometry && known == &typeid(*geometry)) return &static_cast<GeometryObject*>(geometry)->shape();
  if (const GeometryObject* const object = geometryObjectOf(geometry)) {
    // Only the latest class is remembered, for each thread by itself, so no lock is needed.
    // Another class just takes the slower way once and replaces it.
    known = &typeid(*geometry);
    return &object->shape();
  }
  auto* const envelope = dynamic_cast<Envelope*>(geometry);
  // The shape belongs to the envelope and changes with its next shape() call. Geometries of other
  // classes, and null, give nullptr, which DistanceService answers with E_INVALIDARG.
  return envelope ? &envelope->shape() : nullptr;
}

}  // namespace qiro
