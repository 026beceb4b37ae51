/*
 * Answers a script's questions about one geometry with texts, numbers and point objects. The
 * methods that find a point deliver an IPoint, and answerPoint turns it into text; GetPart goes
 * through partOf, which tells points, polygons and other collections apart and fills arrays by
 * addPoints. They all work on geometry_, which setGeometry makes either a clone or the caller's
 * own object, whose later changes then show in the answers. What a shape can answer depends on the
 * interfaces it has: where one is missing, a method gives a neutral value, takes another way or
 * fails.
 */
#include "qiro/scripting/gpdescribegeometry.h"

#include <algorithm>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/shapebuffer.h"
#include "platform/objects/typelibrary.h"
#include "platform/text/variantvalue.h"
#include "src/scripting/describe/numbertexts.h"

namespace qiro {
namespace {

constexpr TypeMember kMembers[] = {
    getterOf<&IGpDescribeGeometry::get_Type>(L"Type", 1)
        .says(L"point, multipoint, polyline, polygon or multiPatch."),
    getterOf<&IGpDescribeGeometry::get_Extent>(L"Extent", 2).says(L"XMIN YMIN XMAX YMAX."),
    getterOf<&IGpDescribeGeometry::get_Centroid>(L"Centroid", 3, 1)
        .says(L"The centre, or a point inside where the centre lies outside."),
    getterOf<&IGpDescribeGeometry::get_TrueCentroid>(L"TrueCentroid", 4).says(L"The centre of gravity."),
    getterOf<&IGpDescribeGeometry::get_LabelPoint>(L"LabelPoint", 5).says(L"A point inside."),
    getterOf<&IGpDescribeGeometry::get_FirstPoint>(L"FirstPoint", 6).says(L"Where it begins."),
    getterOf<&IGpDescribeGeometry::get_LastPoint>(L"LastPoint", 7).says(L"Where it ends."),
    getterOf<&IGpDescribeGeometry::get_Area>(L"Area", 8).says(L"In the units of the coordinate system."),
    getterOf<&IGpDescribeGeometry::get_Length>(L"Length", 9).says(L"In the units of the coordinate system."),
    getterOf<&IGpDescribeGeometry::get_IsMultipart>(L"IsMultipart", 10)
        .says(L"Whether there are several parts, or an area has holes."),
    getterOf<&IGpDescribeGeometry::get_PartCount>(L"PartCount", 11).says(L"How many parts there are."),
    methodOf<&IGpDescribeGeometry::GetPart>(L"GetPart", 12, 1)
        .says(
            L"The points of a part as an array, of a point the point itself; without a number an array of all parts.",
            L"index"),
    methodOf<&IGpDescribeGeometry::GetGeometry>(L"GetGeometry", 13)
        .says(L"The shape for programs with the library's own interfaces."),
    getterOf<&IGpDescribeGeometry::get_HullRectangle>(L"HullRectangle", 14)
        .says(L"The corners of the narrowest rectangle around it."),
    getterOf<&IGpDescribeGeometry::get_PointCount>(L"PointCount", 15).says(L"How many points there are."),
};
const TypeRegistration registration =
    describeInterface<IGpDescribeGeometry>(scriptingLibrary, kMembers, L"Shape, of a row");

// Indexed by qiroGeometryType, so no entry may move: polygon has to stay at 4 and multiPatch at 9.
// The nulls in between keep the later names in their places.
constexpr const wchar_t* kTypeNames[] = {
    L"null",          L"point",       L"multipoint",  L"polyline",     L"polygon",     L"envelope",
    L"path",          L"any",         L"null",        L"multiPatch",   L"null",        L"ring",
    L"null",          L"line",        L"circulararc", L"bezier3curve", L"ellipticarc", L"bag",
    L"triangleStrip", L"triangleFan", L"ray",         L"sphere"};

using PointMember = HRESULT (GpDescribeGeometry::*)(IPoint** point) const;

HRESULT answerPoint(const GpDescribeGeometry& described, PointMember member, BSTR* text) {
  if (!text) return E_POINTER;
  *text = nullptr;
  ComPtr<IPoint> point;
  RETURN_IF_FAILED((described.*member)(point.out()));
  // Starts as true, so a null point, or one that cannot be asked, gives an empty text and not "0
  // 0".
  VARIANT_BOOL empty = VARIANT_TRUE;
  double x = 0, y = 0;
  if (const auto geometry = query<IGeometry>(point)) geometry->IsEmpty(&empty);
  if (empty) return answerText(L"", text);
  point->QueryCoords(&x, &y);
  return answerText(joinNumbers({x, y}).view(), text);
}

// The height is the middle of the source's range, not the height at the point's place: a shape
// between 10 and 30 gives 20 wherever the point lies. A source without heights leaves the point as
// it was.
void copyZFromEnvelope(IGeometry* source, IPoint* point) {
  VARIANT_BOOL aware = VARIANT_FALSE;
  const auto heights = query<IZAware>(source);
  if (!heights || FAILED(heights->get_ZAware(&aware)) || !aware) return;
  ComPtr<IEnvelope> box;
  double low = 0, high = 0;
  if (FAILED(source->get_Envelope(box.out()))) return;
  box->get_ZMin(&low), box->get_ZMax(&high);
  query<IZAware>(point)->put_ZAware(VARIANT_TRUE);
  point->put_Z((low + high) / 2);
}

ComPtr<IGpPointObject> pointObject(IPoint* point) {
  auto object = create<IGpPointObject>(CLSID_GpPointObject);
  if (object) object->SetPoint(point);
  return object;
}

HRESULT addPoints(IPointCollection* points, IGpObjectArray* list) {
  std::int32_t count = 0;
  // One point is refilled for each vertex, which spares creating a geometry point every time.
  const auto scratch = create<IPoint>(CLSID_Point);
  if (!scratch) return E_FAIL;
  RETURN_IF_FAILED(points->get_PointCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    RETURN_IF_FAILED(points->QueryPoint(i, scratch.get()));
    const auto object = pointObject(scratch.get());
    if (!object) return E_FAIL;
    RETURN_IF_FAILED(list->Add(object.get()));
  }
  return S_OK;
}

// An outer ring's points, then a null and the points for each of its holes. Only these rings are copied: coasts have
// thousands.
HRESULT polygonPart(IGeometry* polygon, IGeometryCollection* rings, std::int32_t index,
                    IGpObjectArray* list) {
  const Shape* const shape = shapeOf(polygon);
  std::int32_t exterior = -1;
  if (!shape) return E_FAIL;
  // A hole belongs to the outer ring before it, and exterior is the number of the outer ring
  // reached so far. For the rings outer, hole, outer, index 0 takes the first two, and the third
  // ends the walk; index 1 takes only the third.
  for (std::size_t i = 0; i < shape->parts.size() && exterior <= index; ++i) {
    const bool outer = !shape->parts[i].hole;
    if (outer) ++exterior;
    if (exterior != index) continue;
    ComPtr<IGeometry> ring;
    // The same i serves the shape's parts and the collection, so both must list the rings in the
    // same order.
    RETURN_IF_FAILED(rings->get_Geometry(static_cast<std::int32_t>(i), ring.out()));
    if (!outer) list->Add(nullptr);
    RETURN_IF_FAILED(addPoints(query<IPointCollection>(ring).get(), list));
  }
  // With two outer rings exterior ends at 1, so index 2 fails, as does a negative one. Other
  // shapes answer an index outside with an empty list instead.
  return index >= 0 && exterior >= index ? S_OK : E_FAIL;
}

HRESULT partOf(IGeometry* geometry, std::int32_t index, IDispatch** part) {
  const auto parts = query<IGeometryCollection>(geometry);
  // A single point has no collection of parts. It is returned as a point object whatever the
  // index.
  if (const auto point = query<IPoint>(geometry); point && !parts)
    return pointObject(point.get()).copyTo(part);
  const auto list = create<IGpObjectArray>(CLSID_GpObjectArray);
  if (!parts || !list) return E_FAIL;
  // Polygons are collections too, but of rings. In the general case below each hole would count as
  // a part of its own.
  if (query<IPolygon>(geometry)) {
    RETURN_IF_FAILED(polygonPart(geometry, parts.get(), index, list.get()));
    return list.copyTo(part);
  }
  ComPtr<IGeometry> single;
  parts->get_Geometry(index, single.out());  // an index outside gives an empty list
  if (const auto points = query<IPointCollection>(single)) {
    RETURN_IF_FAILED(addPoints(points.get(), list.get()));
  } else if (const auto point = query<IPoint>(single)) {
    return pointObject(point.get()).copyTo(part);
  }
  return list.copyTo(part);
}

// -1 for all parts.
std::int32_t wantedPart(VARIANT* index) {
  // VT_ERROR is how automation passes an argument that was left out. Text that is no number counts
  // as left out too, and an explicit -1 also means all parts. The conversion happens in place, so
  // the caller's variant becomes a VT_I4.
  if (!index || index->vt == VT_ERROR || index->vt == VT_EMPTY || index->vt == VT_NULL ||
      FAILED(VariantChangeType(index, index, 0, VT_I4)))
    return -1;
  return index->lVal;
}

}  // namespace

DispatchClass GpDescribeGeometry::s_class{L"GpDescribeGeometry", scriptingLibrary.id,
                                          IGpDescribeGeometry::iid};

void GpDescribeGeometry::setGeometry(IGeometry* geometry, bool copy) {
  ComPtr<IClone> clone;
  const auto source = copy ? query<IClone>(geometry) : nullptr;
  // If the geometry cannot be cloned, or cloning fails, the object is shared even though a copy
  // was asked for.
  if (source && SUCCEEDED(source->Clone(clone.out()))) {
    geometry_ = query<IGeometry>(clone);
  } else {
    geometry_ = geometry;
  }
}

HRESULT GpDescribeGeometry::get_Type(BSTR* name) {
  if (!geometry_) return E_POINTER;
  // Keeps this value if the call fails. Types beyond the table are named null as well.
  qiroGeometryType type = qiroGeometryNull;
  geometry_->get_GeometryType(&type);
  const bool known = type >= 0 && static_cast<std::size_t>(type) < std::size(kTypeNames);
  return answerText(known ? kTypeNames[type] : L"null", name);
}

HRESULT GpDescribeGeometry::get_Extent(BSTR* extent) {
  if (!geometry_) return E_POINTER;
  ComPtr<IEnvelope> envelope;
  geometry_->get_Envelope(envelope.out());
  return describeEnvelope(envelope.get(), extent);
}
HRESULT GpDescribeGeometry::extent(IEnvelope** extent) const {
  return geometry_ ? geometry_->get_Envelope(extent) : E_POINTER;
}

// Inside an area; on the line nearest to the middle; else the middle of the extent.
HRESULT GpDescribeGeometry::centroid(IPoint** result) const {
  if (!geometry_ || !result) return E_POINTER;
  ComPtr<IPoint> point;
  if (const auto area = query<IArea>(geometry_)) {
    // Starts as true: without the operator to test it, the centre of gravity is kept.
    VARIANT_BOOL inside = VARIANT_TRUE;
    RETURN_IF_FAILED(area->get_Centroid(point.out()));
    if (const auto relation = query<IRelationalOperator>(geometry_))
      relation->Contains(query<IGeometry>(point).get(), &inside);
    // The centre of gravity of a C-shaped area lies in its gap. Contains then says no, and the
    // label point replaces it.
    if (!inside) RETURN_IF_FAILED(area->get_LabelPoint(point.out()));
    // Must follow the choice above, since a label point replaces the point and would lose a height
    // set earlier.
    copyZFromEnvelope(geometry_.get(), point.get());
    return point.copyTo(result);
  }
  ComPtr<IEnvelope> envelope;
  point = create<IPoint>(CLSID_Point);
  if (!point || FAILED(geometry_->get_Envelope(envelope.out())) || !envelope) return E_FAIL;
  double xMin = 0, yMin = 0, xMax = 0, yMax = 0;
  RETURN_IF_FAILED(envelope->QueryCoords(&xMin, &yMin, &xMax, &yMax));
  // The middle of the extent: 0 0 10 4 gives 5 2. Shapes that are neither areas nor polylines end
  // up with this point.
  point->PutCoords((xMin + xMax) / 2, (yMin + yMax) / 2);
  copyZFromEnvelope(geometry_.get(), point.get());
  // Null for all but polylines, which skips the search below.
  const auto line = query<IPolyline>(geometry_) ? query<IHitTest>(geometry_) : nullptr;
  const auto hit = create<IPoint>(CLSID_Point);
  constexpr std::int32_t kBoundary = 4;
  double distance = 0;
  std::int32_t part = 0, segment = 0;
  VARIANT_BOOL right = VARIANT_FALSE, found = VARIANT_FALSE;
  // The radius is the longer side of the extent, 10 for 0 0 10 4. That reaches the line, as no
  // place in the box is farther from its middle than half the diagonal, here about 5.4. A search
  // may succeed and still find nothing, so found is tested too; the middle then stays.
  if (line &&
      SUCCEEDED(line->HitTest(point.get(), std::max(xMax - xMin, yMax - yMin), kBoundary, hit.get(),
                              &distance, &part, &segment, &right, &found)) &&
      found)
    point = hit;
  return point.copyTo(result);
}

HRESULT GpDescribeGeometry::truecentroid(IPoint** point) const {
  if (!geometry_) return E_POINTER;
  const auto centre = query<ICentroid>(geometry_);
  // No other point stands in here, unlike in centroid: a shape without this interface fails.
  return centre ? centre->get_TrueCentroid(point) : E_FAIL;
}

HRESULT GpDescribeGeometry::labelpoint(IPoint** point) const {
  if (!geometry_) return E_POINTER;
  const auto area = query<IArea>(geometry_);
  // Shapes without an area take the way of centroid, which for a polyline leads to a point on the
  // line.
  return area ? area->get_LabelPoint(point) : centroid(point);
}

HRESULT GpDescribeGeometry::vertex(bool last, IPoint** point) const {
  if (!geometry_ || !point) return E_POINTER;
  const auto points = query<IPointCollection>(geometry_);
  std::int32_t count = 0;
  // A single point has no collection and is its own first and last vertex. The caller gets the
  // held object itself with a reference added, not a copy.
  if (!points) return geometry_->QueryInterface(IPoint::iid, reinterpret_cast<void**>(point));
  RETURN_IF_FAILED(points->get_PointCount(&count));
  // Without points there is no vertex 0, and the last would be at -1. Of five points the last is
  // at 4.
  return count == 0 ? E_FAIL : points->get_Point(last ? count - 1 : 0, point);
}
HRESULT GpDescribeGeometry::firstpoint(IPoint** point) const { return vertex(false, point); }
HRESULT GpDescribeGeometry::lastpoint(IPoint** point) const { return vertex(true, point); }

HRESULT GpDescribeGeometry::get_Centroid(VARIANT*, BSTR* text) {
  return answerPoint(*this, &GpDescribeGeometry::centroid, text);
}
HRESULT GpDescribeGeometry::get_TrueCentroid(BSTR* text) {
  return answerPoint(*this, &GpDescribeGeometry::truecentroid, text);
}
HRESULT GpDescribeGeometry::get_LabelPoint(BSTR* text) {
  return answerPoint(*this, &GpDescribeGeometry::labelpoint, text);
}
HRESULT GpDescribeGeometry::get_FirstPoint(BSTR* text) {
  return answerPoint(*this, &GpDescribeGeometry::firstpoint, text);
}
HRESULT GpDescribeGeometry::get_LastPoint(BSTR* text) {
  return answerPoint(*this, &GpDescribeGeometry::lastpoint, text);
}

HRESULT GpDescribeGeometry::get_Area(double* value) {
  if (!geometry_ || !value) return E_POINTER;
  *value = 0;
  const auto area = query<IArea>(geometry_);
  // A shape without an area answers 0 and S_OK, so scripts can ask lines and points as well.
  return area ? area->get_Area(value) : S_OK;
}

HRESULT GpDescribeGeometry::get_Length(double* value) {
  if (!geometry_ || !value) return E_POINTER;
  *value = 0;
  const auto curve = query<ICurve>(geometry_);
  // Points, which are no curves, have the length 0 and no error.
  return curve ? curve->get_Length(value) : S_OK;
}

double GpDescribeGeometry::length3d() const {
  double length = 0;
  const auto curve3D = query<ICurve3D>(geometry_);
  if (curve3D && SUCCEEDED(curve3D->get_Length3D(&length))) return length;
  const auto curve = query<ICurve>(geometry_);
  // The result has no room for an error: 0 means a shape without length as well as a call that
  // failed.
  return curve && SUCCEEDED(curve->get_Length(&length)) ? length : 0;
}

HRESULT GpDescribeGeometry::get_IsMultipart(BSTR* answer) {
  return geometry_ ? answerText(ismultipart() ? L"TRUE" : L"FALSE", answer) : E_POINTER;
}
bool GpDescribeGeometry::ismultipart() const {
  std::int32_t count = 1;
  if (const auto parts = query<IGeometryCollection>(geometry_)) parts->get_GeometryCount(&count);
  // Holes count here, unlike in get_PartCount: a polygon of one outer ring and one hole has 2
  // members and is multipart, though its part count is 1. Shapes without a collection keep the 1
  // set above.
  return count != 1;
}

// Of a polygon only the outer rings count.
HRESULT GpDescribeGeometry::get_PartCount(std::int32_t* count) {
  if (!geometry_ || !count) return E_POINTER;
  *count = 1;
  // Asked before the collection, which polygons have too and which would add their holes.
  if (const auto polygon = query<IPolygon>(geometry_)) return polygon->get_ExteriorRingCount(count);
  const auto parts = query<IGeometryCollection>(geometry_);
  return parts ? parts->get_GeometryCount(count) : S_OK;
}

HRESULT GpDescribeGeometry::get_PointCount(std::int32_t* count) {
  if (!geometry_ || !count) return E_POINTER;
  *count = 1;
  const auto points = query<IPointCollection>(geometry_);
  // A single point has no collection of points and keeps the count of 1.
  return points ? points->get_PointCount(count) : S_OK;
}

HRESULT GpDescribeGeometry::GetPart(VARIANT* index, IDispatch** part) {
  if (!geometry_ || !part) return E_POINTER;
  *part = nullptr;
  const std::int32_t wanted = wantedPart(index);
  if (wanted != -1) return partOf(geometry_.get(), wanted, part);
  // Without an index a point still comes as a point object, not as an array holding one.
  if (query<IPoint>(geometry_)) return partOf(geometry_.get(), 0, part);
  std::int32_t count = 0;
  const auto list = create<IGpObjectArray>(CLSID_GpObjectArray);
  if (!list) return E_FAIL;
  RETURN_IF_FAILED(get_PartCount(&count));
  // For polygons get_PartCount and polygonPart both count outer rings, so each i here names a part
  // that exists. Two outer rings with three holes give an array of two arrays, the holes inside
  // them after nulls.
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IDispatch> single;
    // One part that fails makes the whole call fail; part is still null then, and the list built
    // so far is dropped.
    RETURN_IF_FAILED(partOf(geometry_.get(), i, single.out()));
    RETURN_IF_FAILED(list->Add(single.get()));
  }
  return list.copyTo(part);
}

HRESULT GpDescribeGeometry::GetGeometry(IGeometry** geometry) {
  if (!geometry) return E_POINTER;
  *geometry = nullptr;
  if (!geometry_) return S_FALSE;
  ComPtr<IClone> clone;
  const auto source = query<IClone>(geometry_);
  // S_OK does not promise a shape: one that cannot be cloned leaves null, so callers have to look
  // at the pointer.
  if (!source) return S_OK;
  // Callers get a clone, so what they do to it does not change geometry_.
  RETURN_IF_FAILED(source->Clone(clone.out()));
  return query<IGeometry>(clone).copyTo(geometry);
}

HRESULT GpDescribeGeometry::get_HullRectangle(BSTR* corners) {
  if (!geometry_ || !corners) return E_POINTER;
  const auto source = query<IShapeExport>(geometry_);
  std::int32_t size = 0;
  Shape shape;
  *corners = nullptr;
  // The rectangle is worked out from plain coordinates, so the shape is exported to a buffer and
  // read back. The size is asked first because the buffer has to be allocated before the export
  // fills it.
  if (source && SUCCEEDED(source->get_ExportSize(shapeExportAll, &size)) && size > 0) {
    std::string record(static_cast<std::size_t>(size), '\0');
    if (SUCCEEDED(
            source->ExportToBuffer(shapeExportAll, size, reinterpret_cast<std::uint8_t*>(record.data()))))
      readShapeBuffer(record, shape);
  }
  // Without coordinates the caller gets both an empty text and a failure. The check also protects
  // the read of xy[0] below.
  if (shape.isEmpty()) return answerText(L"", corners), E_FAIL;
  std::array<WKSPoint, 4> hull;
  // A single point is its own rectangle: 3 4 gives "3 4 3 4 3 4 3 4". Only from two points on is
  // clusterRectangle asked.
  hull.fill(shape.xy[0]);
  if (shape.size() > 1) hull = clusterRectangle(shape.xy);
  return answerText(
      joinNumbers({hull[0].X, hull[0].Y, hull[1].X, hull[1].Y, hull[2].X, hull[2].Y, hull[3].X, hull[3].Y})
          .view(),
      corners);
}

}  // namespace qiro
