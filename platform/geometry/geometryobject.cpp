/*
 * Implements point, multipoint, polyline, polygon, path and ring objects with one class, which
 * holds a Shape and the spatial reference its numbers belong to. Relations, set operations and
 * distance first bring a copy of the other geometry's shape into this one's system with shapeIn,
 * and take this one's own shape through meant(), which mends it at 180 degrees where needed. Set
 * operations hand their result out as a new geometry with this one's reference. Assigning,
 * loading, deserializing and importing refuse a shape of another type, and the last three build
 * the new shape aside and store it at the end, so that a failure leaves the old one in place.
 */
#include "platform/geometry/geometryobject.h"

#include <charconv>

#include "platform/com/errorinfo.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/shapebuffer.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/geometry/wkb.h"
#include "platform/os/files.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {

// The other geometry's shape in this one's system.
Shape shapeIn(IGeometry* other, ISpatialReference* reference) {
  // The failure is thrown, not returned, so shapeIn has to be called inside answer, as its callers
  // here do.
  const Shape* const shape = shapeOf(other);
  if (!shape) throw Failure{E_FAIL, L"The other geometry has no shape."};
  Shape result = *shape;
  ComPtr<ISpatialReference> theirs;
  other->get_SpatialReference(theirs.out());
  const auto from = coordinateSystemOf(theirs.get()), to = coordinateSystemOf(reference);
  // Works on the copy, so the other geometry keeps its own numbers. If either system is unknown,
  // the numbers are taken as they stand.
  if (from && to) transformed(result, *from, *to, kAsCompared);
  return result;
}

HRESULT hand(Shape shape, const ComPtr<ISpatialReference>& reference, IGeometry** result) {
  return makeGeometry(std::move(shape), reference.get()).copyTo(result);
}

// A NaN marks a point without a value. An empty list counts as complete, so a shape that carries
// no such values passes.
bool complete(const std::vector<double>& values) {
  for (const double value : values) {
    if (std::isnan(value)) return false;
  }
  return true;
}

// Reads one number for each point, parted by blanks. With three points "4 5 6" is accepted; "4 5"
// fails because the third read finds nothing, and "4 5 6 7" fails because text is left over, as
// would a trailing blank. The points must be in the shape before this is called.
bool readIds(const std::string& text, Shape& shape) {
  // Comes first because the loop below runs over the ids, which need a slot for each point by
  // then.
  shape.setAware(shape.hasZ, shape.hasM, true);
  const char *at = text.data(), *const end = at + text.size();
  for (std::int32_t& id : shape.ids) {
    while (at != end && *at == ' ') ++at;
    const auto result = std::from_chars(at, end, id);
    if (result.ec != std::errc()) return false;
    at = result.ptr;
  }
  return at == end;
}

}  // namespace

HRESULT GeometryObject::get_GeometryType(qiroGeometryType* type) {
  return type ? (*type = shape_.type, S_OK) : E_POINTER;
}
HRESULT GeometryObject::get_Dimension(std::int32_t* dimension) {
  return dimension ? (*dimension = shape_.dimension(), S_OK) : E_POINTER;
}
HRESULT GeometryObject::get_SpatialReference(ISpatialReference** reference) {
  return reference_.copyTo(reference);
}
// Changes what the numbers are said to mean and leaves the numbers alone. Project is the call that
// recalculates them.
HRESULT GeometryObject::putref_SpatialReference(ISpatialReference* reference) {
  return reference_ = reference, S_OK;
}
HRESULT GeometryObject::IsEmpty(VARIANT_BOOL* empty) { return answerBool(shape_.isEmpty(), empty); }
HRESULT GeometryObject::SetEmpty() { return shape_.clear(), S_OK; }

HRESULT GeometryObject::get_Envelope(IEnvelope** envelope) {
  if (!envelope) return E_POINTER;
  const ComPtr<IEnvelope> made = makeEnvelope({}, reference_.get());
  RETURN_IF_FAILED(QueryEnvelope(made.get()));
  return made.copyTo(envelope);
}

// Fills an envelope the caller owns. Its spatial reference is not set here, so the caller has to
// know that the numbers are in this geometry's system; get_Envelope makes its envelope with that
// reference beforehand.
HRESULT GeometryObject::QueryEnvelope(IEnvelope* envelope) {
  if (!envelope) return E_POINTER;
  envelope->PutWKSCoords(shape_.extent());
  if (const auto z = query<IZAware>(envelope)) z->put_ZAware(shape_.hasZ ? VARIANT_TRUE : VARIANT_FALSE);
  if (const auto m = query<IMAware>(envelope)) m->put_MAware(shape_.hasM ? VARIANT_TRUE : VARIANT_FALSE);
  double low = kNoValue, high = kNoValue;
  Shape::range(shape_.z, low, high);
  envelope->put_ZMin(low), envelope->put_ZMax(high);
  Shape::range(shape_.m, low, high);
  envelope->put_MMin(low), envelope->put_MMax(high);
  return S_OK;
}

// If either system is unknown, the coordinates stay as they are and just the reference changes,
// which is then the same as putref_SpatialReference.
HRESULT GeometryObject::Project(ISpatialReference* reference) {
  return answer([&] {
    const auto from = coordinateSystemOf(reference_.get()), to = coordinateSystemOf(reference);
    if (from && to) transformed(shape_, *from, *to);
    reference_ = reference;
    return S_OK;
  });
}

HRESULT GeometryObject::Clone(IClone** clone) {
  return query<IClone>(makeGeometry(shape_, reference_.get())).copyTo(clone);
}
// Takes shape and reference together, since the numbers mean nothing without their system. The
// reference object itself is shared by both geometries afterwards, not copied.
HRESULT GeometryObject::Assign(IClone* source) {
  const GeometryObject* const other = geometryObjectOf(source);
  if (!other || other->shape_.type != shape_.type) return E_INVALIDARG;
  if (other != this) shape_ = other->shape_, reference_ = other->reference_;
  return S_OK;
}
// Compares the stored values and the systems, with no transformation. Equals, by contrast, brings
// the other shape into this system and asks for the spatial relation, and IsIdentical asks whether
// both are the same object.
HRESULT GeometryObject::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  const GeometryObject* const same = geometryObjectOf(other);
  return answerBool(same && shape_ == same->shape_ && isSameSystem(reference_.get(), same->reference_.get()),
                    equal);
}
HRESULT GeometryObject::IsIdentical(IClone* other, VARIANT_BOOL* identical) {
  return answerBool(other == this, identical);
}

// The class is what tells a reader the geometry's type: Save does not write the type, and Load
// takes it from the object it is called on.
HRESULT GeometryObject::GetClassID(CLSID* classId) {
  if (!classId) return E_POINTER;
  switch (shape_.type) {
    case qiroGeometryPoint:
      return *classId = CLSID_Point, S_OK;
    case qiroGeometryMultipoint:
      return *classId = CLSID_Multipoint, S_OK;
    case qiroGeometryPolyline:
      return *classId = CLSID_Polyline, S_OK;
    case qiroGeometryPolygon:
      return *classId = CLSID_Polygon, S_OK;
    case qiroGeometryPath:
      return *classId = CLSID_Path, S_OK;
    case qiroGeometryRing:
      return *classId = CLSID_Ring, S_OK;
    default:
      return E_FAIL;
  }
}

// Writes version, flags, point count, coordinates, Z, M, ids, parts and reference, in the order
// Load reads them. Z, M and ids go without a length of their own, because Load works out their
// sizes from the flags and the point count. A change here needs the same change there.
HRESULT GeometryObject::Save(IStream* stream, BOOL) {
  const auto count = [&](std::size_t value) {
    return KelStreamWrite(stream, static_cast<std::uint32_t>(value));
  };
  RETURN_IF_FAILED(WriteVersion(stream));
  // One bit for each kind of extra value: Z is 1, M is 2, ids are 4. A shape with Z and ids but no
  // M gives 1 + 0 + 4 = 5.
  const auto aware = static_cast<std::uint8_t>(shape_.hasZ + 2 * shape_.hasM + 4 * shape_.hasIds);
  RETURN_IF_FAILED(KelStreamWrite(stream, aware));
  RETURN_IF_FAILED(count(shape_.size()));
  RETURN_IF_FAILED(
      KelStreamWrite(stream, shape_.xy.data(), static_cast<ULONG>(shape_.size() * sizeof(WKSPoint))));
  RETURN_IF_FAILED(
      KelStreamWrite(stream, shape_.z.data(), static_cast<ULONG>(shape_.z.size() * sizeof(double))));
  RETURN_IF_FAILED(
      KelStreamWrite(stream, shape_.m.data(), static_cast<ULONG>(shape_.m.size() * sizeof(double))));
  RETURN_IF_FAILED(KelStreamWrite(stream, shape_.ids.data(), static_cast<ULONG>(shape_.ids.size() * 4)));
  RETURN_IF_FAILED(count(shape_.parts.size()));
  for (const Shape::Part& part : shape_.parts) {
    RETURN_IF_FAILED(KelStreamWrite(stream, part.start));
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint8_t>(part.hole)));
  }
  return SaveObject(reference_.get(), stream, false);
}

HRESULT GeometryObject::Load(IStream* stream) {
  return answer([&]() -> HRESULT {
    std::uint8_t aware = 0;
    std::uint32_t count = 0, parts = 0;
    ULARGE_INTEGER left = 0;
    RETURN_IF_FAILED(ReadVersion(stream));
    RETURN_IF_FAILED(KelStreamRead(stream, &aware));
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    RETURN_IF_FAILED(bytesLeft(stream, &left));
    // Checked before any memory is taken, so that a damaged count cannot ask for more points than
    // the stream could hold. Dividing avoids the overflow a multiplication might bring. With 160
    // bytes left and 16 bytes a point, a count of 10 passes and 11 fails.
    if (count > left / sizeof(WKSPoint)) return STG_E_READFAULT;
    Shape shape(shape_.type);
    // The points are sized before setAware, as Z, M and ids get their sizes from the point count
    // and are read by those sizes below.
    shape.xy.resize(count);
    shape.setAware(aware & 1, aware & 2, aware & 4);
    RETURN_IF_FAILED(KelStreamRead(stream, shape.xy.data(), static_cast<ULONG>(count * sizeof(WKSPoint))));
    RETURN_IF_FAILED(
        KelStreamRead(stream, shape.z.data(), static_cast<ULONG>(shape.z.size() * sizeof(double))));
    RETURN_IF_FAILED(
        KelStreamRead(stream, shape.m.data(), static_cast<ULONG>(shape.m.size() * sizeof(double))));
    RETURN_IF_FAILED(KelStreamRead(stream, shape.ids.data(), static_cast<ULONG>(shape.ids.size() * 4)));
    RETURN_IF_FAILED(KelStreamRead(stream, &parts));
    std::uint32_t before = 0;
    for (std::uint32_t i = 0; i < parts; ++i) {
      Shape::Part part;
      std::uint8_t hole = 0;
      RETURN_IF_FAILED(KelStreamRead(stream, &part.start));
      RETURN_IF_FAILED(KelStreamRead(stream, &hole));
      // Parts follow one another and begin inside the coordinates.
      if (part.start < before || part.start > count || (i == 0 && part.start != 0)) return STG_E_READFAULT;
      // With 10 points, starts of 0, 4, 4 pass and leave the second part empty; 0, 5, 3 fails at
      // the 3, and a first start of 2 fails at once.
      before = part.start;
      // The first part can be a hole just when the shape is a ring standing alone. In other shapes
      // a hole flag on the first part is dropped, since there is no outline before it to cut into.
      part.hole = hole != 0 && (i > 0 || shape.type == qiroGeometryRing);
      shape.parts.push_back(part);
    }
    // Points of a shape made of parts must belong to one. A shape without points may have no
    // parts.
    if (shape.hasParts() && parts == 0 && count > 0) return STG_E_READFAULT;
    ComPtr<ISpatialReference> reference;
    RETURN_IF_FAILED(LoadObject(reference, stream));
    // Everything has been read by now, so shape and reference change together or not at all.
    shape_ = std::move(shape);
    reference_ = reference;
    return S_OK;
  });
}

HRESULT GeometryObject::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  // Indexed by the type's number, so the order has to follow qiroGeometryType. The range check
  // below keeps the index inside the table and off the empty first entry.
  constexpr const wchar_t* names[] = {L"", L"Point", L"Multipoint", L"Polyline", L"Polygon"};
  // Paths and rings are written inside what they belong to, never alone.
  if (shape_.type < qiroGeometryPoint || shape_.type > qiroGeometryPolygon) return E_NOTIMPL;
  RETURN_IF_FAILED(data->SetTypeName(names[shape_.type]));
  RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
  RETURN_IF_FAILED(data->AddText(L"WKT", fromUtf8(toWkt(shape_)).c_str()));
  // The ids travel beside the WKT in a text of their own, such as "7 8 9", which readIds takes
  // apart again.
  if (shape_.hasIds) {
    std::wstring ids;
    for (const std::int32_t id : shape_.ids) ids += (ids.empty() ? L"" : L" ") + std::to_wstring(id);
    RETURN_IF_FAILED(data->AddText(L"IDs", ids.c_str()));
  }
  // A geometry without a reference writes no element for it, and Deserialize accepts its absence.
  return reference_ ? data->AddObject(L"SpatialReference", reference_.get()) : S_OK;
}

// The WKT is required, while ids and reference may be missing. The WKT has to be read first,
// because readIds expects exactly as many ids as there are points.
HRESULT GeometryObject::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  std::int32_t index = -1;
  if (data->Find(L"WKT", &index) != S_OK) return E_FAIL;
  BString text;
  RETURN_IF_FAILED(data->GetText(index, text.out()));
  Shape shape;
  // The type comes from the text and must be the one this object already has: a polygon's text is
  // refused by a polyline.
  if (!readWkt(toUtf8(text.view()), shape) || shape.type != shape_.type) return E_FAIL;
  if (data->Find(L"IDs", &index) == S_OK) {
    RETURN_IF_FAILED(data->GetText(index, text.out()));
    if (!readIds(toUtf8(text.view()), shape)) return E_FAIL;
  }
  ComPtr<IUnknown> reference;
  if (data->Find(L"SpatialReference", &index) == S_OK) {
    RETURN_IF_FAILED(data->GetObject(index, c_xml_ns_qiro, L"SpatialReference", reference.out()));
  }
  shape_ = std::move(shape);
  reference_ = query<ISpatialReference>(reference);
  return S_OK;
}

namespace {
// Shared by the relation methods. Both shapes are brought to one system and then mended at 180
// degrees, so that an area across that line is judged by what it means and not by its raw numbers.
// The local copy has to live as long as the MeantShape made from it.
HRESULT relate(GeometryObject& self, IGeometry* other, Relation relation, VARIANT_BOOL* result) {
  if (!other || !result) return E_POINTER;
  return answer([&] {
    ISpatialReference* const reference = self.reference().get();
    const Shape theirs = shapeIn(other, reference);
    return answerBool(related(*self.meant(), *MeantShape(theirs, reference), relation), result);
  });
}
}  // namespace

HRESULT GeometryObject::Contains(IGeometry* o, VARIANT_BOOL* a) {
  return relate(*this, o, Relation::contains, a);
}
HRESULT GeometryObject::Crosses(IGeometry* o, VARIANT_BOOL* a) {
  return relate(*this, o, Relation::crosses, a);
}
HRESULT GeometryObject::Disjoint(IGeometry* o, VARIANT_BOOL* a) {
  return relate(*this, o, Relation::disjoint, a);
}
HRESULT GeometryObject::Equals(IGeometry* o, VARIANT_BOOL* a) {
  return relate(*this, o, Relation::equals, a);
}
HRESULT GeometryObject::Overlaps(IGeometry* o, VARIANT_BOOL* a) {
  return relate(*this, o, Relation::overlaps, a);
}
HRESULT GeometryObject::Touches(IGeometry* o, VARIANT_BOOL* a) {
  return relate(*this, o, Relation::touches, a);
}
HRESULT GeometryObject::Within(IGeometry* o, VARIANT_BOOL* a) {
  return relate(*this, o, Relation::within, a);
}

namespace {

// Whether the outer shape holds the inner one, of which nothing may lie on its outline.
HRESULT holdsStrictly(const Shape& outer, const Shape& inner, VARIANT_BOOL* result) {
  // The pattern is a DE-9IM matrix read from the inner shape's side: neither its interior nor its
  // boundary may meet the outer boundary or the outer exterior. A square from 2 to 5 lies strictly
  // in one from 0 to 10, but one from 0 to 5 does not, as they share edges. Empty shapes are ruled
  // out first because they would meet all four conditions by having nothing to meet.
  return answerBool(!outer.isEmpty() && !inner.isEmpty() && relatedByPattern(inner, outer, "*FF*FF***"),
                    result);
}

}  // namespace

HRESULT GeometryObject::WithinEx(IGeometry* o, qiroSpatialRelationExEnum kind, VARIANT_BOOL* a) {
  // With a null argument this branch is skipped, and relate below returns E_POINTER.
  if (kind == qiroSpatialRelationExNone && o && a)
    return answer([&] { return holdsStrictly(shapeIn(o, reference_.get()), *meant(), a); });
  // The two relations differ on the outline: a line that runs along an area's edge is covered by
  // the area but not within it.
  const bool strict = kind == qiroSpatialRelationExClementini;
  return relate(*this, o, strict ? Relation::within : Relation::coveredBy, a);
}
HRESULT GeometryObject::ContainsEx(IGeometry* o, qiroSpatialRelationExEnum kind, VARIANT_BOOL* a) {
  // The mirror of WithinEx: here this geometry is the outer shape and the other one the inner.
  if (kind == qiroSpatialRelationExNone && o && a)
    return answer([&] { return holdsStrictly(*meant(), shapeIn(o, reference_.get()), a); });
  const bool strict = kind == qiroSpatialRelationExClementini;
  return relate(*this, o, strict ? Relation::contains : Relation::covers, a);
}

MeantShape GeometryObject::meant() const { return MeantShape(shape_, reference_.get()); }

// Refers to the given shape instead of copying it, so the shape must outlive this object. Simplify
// depends on this when it compares addresses to learn whether anything was mended. Without a known
// coordinate system nothing is mended.
MeantShape::MeantShape(const Shape& shape, ISpatialReference* reference) : shape_(shape) {
  if (const auto system = coordinateSystemOf(reference)) mended_ = mendedAt180(shape, *system);
}

namespace {
// A part of a line that has no length. Who reckons with shapes passes over it.
bool hasLoosePoint(const Shape& shape) {
  // The dimension test sits in the loop condition, so points and areas give false at once. A line
  // of 5 points with parts starting at 0 and 4 gives true, because the second part has 5 - 4 = 1
  // point.
  for (std::size_t part = 0; shape.dimension() == 1 && part < shape.parts.size(); ++part)
    if (shape.partEnd(part) - shape.parts[part].start < 2) return true;
  return false;
}
}  // namespace

HRESULT GeometryObject::get_IsSimple(VARIANT_BOOL* simple) {
  // Loose points are looked for in the stored shape and validity is judged on the mended one. The
  // first test is separate because the geometry operations pass over such parts and would not
  // report them.
  return answer([&] { return answerBool(!hasLoosePoint(shape_) && isValidShape(*meant()), simple); });
}

HRESULT GeometryObject::Simplify() {
  return answer([&] {
    // Three cases follow. A shape that needed no mending is simplified. One that was mended and is
    // valid keeps its stored numbers. One that was mended and is still not valid is replaced by
    // the simplified form of the mended shape.
    const MeantShape meant(shape_, reference_.get());
    // An area across 180 degrees stays as its numbers say it.
    if (&*meant == &shape_ || !isValidShape(*meant)) shape_ = simplified(*meant);
  });
}
HRESULT GeometryObject::get_Boundary(IGeometry** boundary) {
  return answer([&] { return hand(boundaryOf(shape_), reference_, boundary); });
}
HRESULT GeometryObject::Buffer(double distance, IGeometry** result) {
  return answer([&] { return hand(buffered(*meant(), distance), reference_, result); });
}
HRESULT GeometryObject::ConvexHull(IGeometry** result) {
  return answer([&] { return hand(convexHull(shape_), reference_, result); });
}
HRESULT GeometryObject::Union(IGeometry* other, IGeometry** result) {
  return answer(
      [&] { return hand(unionOf(*meant(), shapeIn(other, reference_.get())), reference_, result); });
}
HRESULT GeometryObject::Intersect(IGeometry* other, std::int32_t dimension, IGeometry** result) {
  // Turns the caller's values 1, 2 and 4 into dimensions 0, 1 and 2, counted as in
  // Shape::dimension(), which Clip passes to the same function. Other values become -1.
  const int wanted = dimension == 1 ? 0 : dimension == 2 ? 1 : dimension == 4 ? 2 : -1;
  return answer([&] {
    return hand(intersectionOf(*meant(), shapeIn(other, reference_.get()), wanted), reference_, result);
  });
}
HRESULT GeometryObject::Difference(IGeometry* other, IGeometry** result) {
  return answer(
      [&] { return hand(differenceOf(*meant(), shapeIn(other, reference_.get())), reference_, result); });
}
HRESULT GeometryObject::SymmetricDifference(IGeometry* other, IGeometry** result) {
  return answer([&] {
    return hand(symmetricDifferenceOf(*meant(), shapeIn(other, reference_.get())), reference_, result);
  });
}
// Changes this geometry in place, unlike Intersect. The envelope's numbers are taken to be in this
// geometry's system.
HRESULT GeometryObject::Clip(IEnvelope* envelope) {
  if (!envelope) return E_POINTER;
  return answer([&] {
    // Asks for the shape's own dimension, so that the result still fits the type put back below.
    Shape clipped = intersectionOf(*meant(), Shape::envelope(envelopeOf(envelope)), shape_.dimension());
    clipped.type = shape_.type;  // a point that is kept comes back as a multipoint of one
    shape_ = std::move(clipped);
    return S_OK;
  });
}

HRESULT GeometryObject::ReturnDistance(IGeometry* other, double* distance) {
  if (!other || !distance) return E_POINTER;
  return answer([&] {
    *distance = distanceBetween(*meant(), shapeIn(other, reference_.get()));
    // A negative value from distanceBetween means there is no distance to give, and the call
    // fails.
    return *distance < 0 ? E_FAIL : S_OK;
  });
}
// On a miss only found is written, so the caller must look at it before reading the other results.
// The outputs distance, part, segment and rightSide may be null.
HRESULT GeometryObject::HitTest(IPoint* from, double radius, std::int32_t, IPoint* hitPoint, double* distance,
                                std::int32_t* part, std::int32_t* segment, VARIANT_BOOL* rightSide,
                                VARIANT_BOOL* found) {
  if (!from || !found) return E_POINTER;
  WKSPoint at;
  from->QueryCoords(&at.X, &at.Y);
  Hit hit;
  const bool any = hitTest(shape_, at, radius, hit);
  if (any) {
    // Replaces just the shape of the caller's point, which keeps its own reference. The
    // coordinates are in this geometry's system.
    if (GeometryObject* const own = geometryObjectOf(hitPoint)) own->shape() = pointAt(shape_, hit);
    if (distance) *distance = hit.distance;
    if (part) *part = hit.part;
    if (segment) *segment = hit.segment;
    if (rightSide) answerBool(hit.rightSide, rightSide);
  }
  return answerBool(any, found);
}
HRESULT GeometryObject::Move(double dx, double dy) {
  // Shifts X and Y; Z, M, ids and parts stay as they are.
  for (WKSPoint& at : shape_.xy) at.X += dx, at.Y += dy;
  return S_OK;
}
// A negative length stands for a hundredth of the shape's own size.
HRESULT GeometryObject::Densify(double maximumLength, double) {
  const WKSEnvelope box = shape_.extent();
  // The longer side of the box decides: for an extent of 200 by 50, a length of -1 becomes 200 /
  // 100 = 2.
  if (maximumLength < 0) maximumLength = std::max(box.XMax - box.XMin, box.YMax - box.YMin) / 100;
  return answer([&] { return shape_ = densified(shape_, maximumLength), S_OK; });
}

HRESULT GeometryObject::get_ZAware(VARIANT_BOOL* aware) { return answerBool(shape_.hasZ, aware); }
HRESULT GeometryObject::put_ZAware(VARIANT_BOOL aware) {
  // setAware sets all three flags at once, so the two that should not change are passed back as
  // they are.
  return shape_.setAware(aware != VARIANT_FALSE, shape_.hasM, shape_.hasIds), S_OK;
}
HRESULT GeometryObject::get_ZSimple(VARIANT_BOOL* simple) { return answerBool(complete(shape_.z), simple); }
HRESULT GeometryObject::SetConstantZ(double z) {
  // Comes before the fill, since a shape without Z has no values to fill.
  put_ZAware(VARIANT_TRUE);
  std::fill(shape_.z.begin(), shape_.z.end(), z);
  return S_OK;
}
HRESULT GeometryObject::get_MAware(VARIANT_BOOL* aware) { return answerBool(shape_.hasM, aware); }
HRESULT GeometryObject::put_MAware(VARIANT_BOOL aware) {
  return shape_.setAware(shape_.hasZ, aware != VARIANT_FALSE, shape_.hasIds), S_OK;
}
HRESULT GeometryObject::get_MSimple(VARIANT_BOOL* simple) { return answerBool(complete(shape_.m), simple); }
HRESULT GeometryObject::SetConstantM(double m) {
  // As with Z, the values must exist before they can be filled.
  put_MAware(VARIANT_TRUE);
  std::fill(shape_.m.begin(), shape_.m.end(), m);
  return S_OK;
}

HRESULT GeometryObject::get_ZMin(double* z) {
  if (!z) return E_POINTER;
  double high = 0;
  Shape::range(shape_.z, *z, high);
  return S_OK;
}
HRESULT GeometryObject::get_TrueCentroid(IPoint** centroid) {
  // The result is cleared before the first failure can occur, so that the caller never finds an
  // old pointer there.
  if (!centroid) return E_POINTER;
  *centroid = nullptr;
  // A shape without points has no centre.
  if (shape_.isEmpty()) return E_FAIL;
  return answer([&] {
    const WKSPoint at = centroidOf(*meant());
    return makePoint(at.X, at.Y, reference_.get()).copyTo(centroid);
  });
}

// Builds the whole buffer to learn its length, so it costs as much as the export itself. The flags
// must be the ones later given to exportToBuffer, or the lengths may differ.
HRESULT exportSize(const Shape& shape, std::int32_t flags, std::int32_t* size) {
  if (!size) return E_POINTER;
  return answer([&] {
    const std::size_t length = toShapeBuffer(shape, flags).size();
    *size = static_cast<std::int32_t>(length);
    // A length beyond 2147483647 does not fit the result, so the number stored is then of no use
    // and the call fails.
    return length <= INT32_MAX ? S_OK : E_OUTOFMEMORY;
  });
}
HRESULT exportToBuffer(const Shape& shape, std::int32_t flags, std::int32_t size, std::uint8_t* buffer) {
  if (!buffer) return E_POINTER;
  return answer([&] {
    const std::string bytes = toShapeBuffer(shape, flags);
    // The size is the room in the buffer and may exceed what is needed. A negative one is refused
    // before the cast, which would turn -1 into a huge number. If the room is too small, nothing
    // is written.
    if (size < 0 || bytes.size() > static_cast<std::size_t>(size)) return E_INVALIDARG;
    std::copy(bytes.begin(), bytes.end(), buffer);
    return S_OK;
  });
}
HRESULT GeometryObject::get_ExportSize(std::int32_t flags, std::int32_t* size) {
  return exportSize(shape_, flags, size);
}
HRESULT GeometryObject::ExportToBuffer(std::int32_t flags, std::int32_t size, std::uint8_t* buffer) {
  return exportToBuffer(shape_, flags, size, buffer);
}
// The buffer brings the shape alone; the spatial reference stays, so the numbers are taken to be
// in the system already set.
HRESULT GeometryObject::ImportFromBuffer(std::int32_t size, const std::uint8_t* buffer) {
  if (!buffer || size < 0) return E_INVALIDARG;
  return answer([&] {
    Shape read;
    const std::string_view bytes(reinterpret_cast<const char*>(buffer), static_cast<std::size_t>(size));
    if (!readShapeBuffer(bytes, read) || read.type != shape_.type) return E_INVALIDARG;
    shape_ = std::move(read);
    return S_OK;
  });
}

HRESULT GeometryObject::ProjectWith(ISpatialReference* reference, std::int32_t,
                                    IGeoTransformation* transformation, VARIANT_BOOL, double maximumLength,
                                    double maximumDeviation) {
  if (transformation) return E_NOTIMPL;
  return answer([&] {
    const auto from = coordinateSystemOf(reference_.get()), to = coordinateSystemOf(reference);
    constexpr double kAnything = std::numeric_limits<double>::infinity();
    // Points are added before the transformation, so maximumLength is measured in the old system.
    // The work is done on a copy, and a failure on the way leaves both shape and reference as they
    // were.
    Shape there = maximumLength > 0 ? densified(shape_, maximumLength) : shape_;
    // A deviation of zero or less sets no limit, which is expressed as infinity.
    if (from && to) transformed(there, *from, *to, maximumDeviation > 0 ? maximumDeviation : kAnything);
    shape_ = std::move(there);
    reference_ = reference;
  });
}

// Takes the path with a deviation when one is given and the geometry offers that interface.
// Otherwise it falls back on Project, which has no argument for it, so the deviation then has no
// effect. The length of 0 means that no points are added beforehand.
HRESULT project(IGeometry* geometry, ISpatialReference* reference, double deviation) {
  const auto following = deviation > 0 ? query<IProjectWithTransformation>(geometry) : nullptr;
  return following ? following->ProjectWith(reference, 0, nullptr, VARIANT_FALSE, 0, deviation)
                   : geometry->Project(reference);
}

}  // namespace qiro
