/*
 * Turns what a script assigns as a shape into a geometry: one point, an array of points, an array
 * of arrays, or the geometry of another row. CreateGeometryFromDispatch is the way in: it tries
 * takeOver first, otherwise fills an empty geometry through fillFromList or fillFromPoint, and may
 * end with makeSimple. Points from scripts pass through CreatePoint, where bad coordinates are
 * refused. Arrays are read with Next, whose position stays in the array between calls, so
 * takeParts can go on where the last part stopped, and whoever wants the start has to call Reset.
 */
#include "qiro/scripting/scriptgeometry.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geometry/operations.h"
#include "platform/text/variantvalue.h"
#include "qiro/copying/awareness.h"
#include "qiro/scripting/gpdescribegeometry.h"

namespace qiro::GeoprocessingUtil {
namespace {

// What every new geometry gets, whatever it is made of.
struct Frame {
  VARIANT_BOOL hasM;
  VARIANT_BOOL hasZ;
  // Takes the place of heights that are missing; it is no offset on those that are there.
  double defaultZ;
  // Not owned, so a Frame must not outlive the call that it was built for. Null means that nothing
  // is projected and no reference is set.
  ISpatialReference* reference;

  // Objects without one of these interfaces are passed over without an error, so it may be called
  // on points, parts and whole geometries alike.
  void applyTo(IUnknown* object) const {
    if (const auto aware = query<IMAware>(object)) aware->put_MAware(hasM);
    if (const auto aware = query<IZAware>(object)) aware->put_ZAware(hasZ);
    const auto geometry = query<IGeometry>(object);
    if (geometry && reference) geometry->putref_SpatialReference(reference);
  }
  void fillHeights(IGeometry* geometry) const {
    if (hasZ) SetNaNZsToDefault(geometry, defaultZ);
  }
};

// The geometry of another row, projected, when it is of the type wanted; else its parts take its place. These are
// plain numbers, so they are taken from the projected geometry.
HRESULT takeOver(IGpDescribeGeometry* described, qiroGeometryType type, const Frame& frame,
                 ComPtr<IGeometry>& geometry, ComPtr<IDispatch>& parts) {
  // On success exactly one of the two results is filled: geometry when the type fits, or parts,
  // which the caller then reads like a list from a script.
  ComPtr<IGeometry> copy;
  qiroGeometryType found = qiroGeometryNull;
  RETURN_IF_FAILED(described->GetGeometry(copy.out()));
  if (!copy) return reportError(E_INVALIDARG, L"The other row has no shape.");
  copy->get_GeometryType(&found);
  if (frame.reference) RETURN_IF_FAILED(copy->Project(frame.reference));
  // An area given to a class of lines comes here: found is polygon, type is polyline, and its
  // parts go back as arrays from which paths are built. With qiroGeometryAny the geometry is kept
  // whatever it is.
  if (found != type && type != qiroGeometryAny) {
    Variant all(-1);
    return make<GpDescribeGeometry>(copy.get(), false)->GetPart(&all, parts.out());
  }
  frame.applyTo(copy.get());
  frame.fillHeights(copy.get());
  return geometry = copy, S_OK;
}

using Parts = std::vector<ComPtr<IGeometry>>;

// Points up to an item that is none are one part; behind the outline of an area come its holes.
HRESULT takeParts(qiroGeometryType type, const Frame& frame, IGpObjectArray* points, Parts& parts) {
  // A, B, C, none, D, E, F gives two parts: the first call reads up to and including the item that
  // is none, the second goes on with D. The third meets no point and returns S_FALSE, which ends
  // the loop as a success.
  for (;;) {
    ComPtr<IGeometry> part;
    const HRESULT hr = CreatePointCollection(type, frame.hasM, frame.hasZ, frame.defaultZ, points,
                                             frame.reference, part.out());
    if (hr != S_OK) return FAILED(hr) ? hr : S_OK;
    parts.push_back(std::move(part));
  }
}

// An area holds each ring that it gets against all others, and coasts have thousands: only the last one comes so.
HRESULT putTogether(const Parts& parts, const Frame& frame, ComPtr<IGeometry>& geometry) {
  if (parts.empty()) return S_OK;
  // Works on a copy of the shape, which is then moved into a new geometry.
  Shape shape = *shapeOf(geometry.get());
  const Shape& first = *shapeOf(parts.front().get());
  // Set before the parts are appended. The first part can speak for the others because they were
  // made with the same Frame.
  shape.setAware(first.hasZ, first.hasM, first.hasIds);
  // Of three parts, 0 and 1 are appended directly and part 2 goes through AddGeometry below. With
  // a single part the loop does nothing.
  for (std::size_t i = 0; i + 1 < parts.size(); ++i) shape.append(*shapeOf(parts[i].get()));
  // The caller's pointer now holds another object: interfaces queried from the earlier geometry,
  // such as target in fillFromList, do not lead to the new one.
  geometry = makeGeometry(std::move(shape), frame.reference);
  return query<IGeometryCollection>(geometry)->AddGeometry(parts.back().get());
}

HRESULT refuseWithoutPoints(HRESULT result) {
  return reportError(result, L"An array without points makes no shape.");
}

// The first item decides how the list is read: if it is a point, the list itself holds the points;
// otherwise its items are taken as arrays of points.
HRESULT fillFromList(qiroGeometryType type, const Frame& frame, IGpObjectArray* list,
                     ComPtr<IGeometry>& geometry) {
  const auto target = query<IGeometryCollection>(geometry);
  ComPtr<IDispatch> first;
  Parts parts;
  // A geometry that cannot hold others, such as a point, is not filled from a list.
  if (!target) return E_FAIL;
  if (const HRESULT hr = list->GetObject(0, first.out()); FAILED(hr)) return refuseWithoutPoints(hr);
  // An earlier reader may have left the position at the end, and Next would then give nothing.
  RETURN_IF_FAILED(list->Reset());
  if (query<IGpPointObject>(first)) {
    if (type == qiroGeometryMultipoint)
      return CreateMultiPointCollection(frame.hasM, frame.hasZ, frame.defaultZ, list, frame.reference,
                                        target.get());
    RETURN_IF_FAILED(takeParts(type, frame, list, parts));
    return putTogether(parts, frame, geometry);
  }
  // Items that are no arrays are skipped. An inner array may hold several parts itself, so {A B C
  // none D E F} and {G H I} together give three.
  for (ComPtr<IDispatch> item; list->Next(item.out()) == S_OK;) {
    const auto points = query<IGpObjectArray>(item);
    if (!points) continue;
    points->Reset();
    RETURN_IF_FAILED(takeParts(type, frame, points.get(), parts));
  }
  // Reached without parts when the inner arrays were all empty or there were none.
  return parts.empty() ? refuseWithoutPoints(E_INVALIDARG) : putTogether(parts, frame, geometry);
}

HRESULT fillFromPoint(qiroGeometryType type, const Frame& frame, IGpPointObject* source,
                      ComPtr<IGeometry>& geometry) {
  ComPtr<IPoint> point;
  RETURN_IF_FAILED(CreatePoint(frame.hasM, frame.hasZ, frame.defaultZ, source, frame.reference, point.out()));
  // The point replaces the empty geometry that the caller had made, while a multipoint keeps that
  // geometry and gets the point added.
  if (type == qiroGeometryPoint) return geometry = query<IGeometry>(point), S_OK;
  if (type == qiroGeometryMultipoint) return query<IPointCollection>(geometry)->AddPoint(point.get());
  return reportError(E_INVALIDARG, type == qiroGeometryPolygon
                                       ? L"A point is no area. Areas take arrays of points."
                                       : L"A point is no line. Lines take arrays of points.");
}

// Files of many programs have heights that are all 0.
bool isLevel(const Shape& shape) {
  double low = 0, high = 0;
  Shape::range(shape.z, low, high);
  // Written as a negation so that limits which are equal, or NaN, count as level.
  return !(low < high);
}

// Shapes are made simple in the plan, where a shaft is a point and a wall a line: they would be lost.
bool standsUpright(const Shape& shape) {
  if (isLevel(shape)) return false;
  for (std::size_t part = 0; part < shape.parts.size(); ++part) {
    // A part is looked at by itself, so that its neighbours have no influence on what simplifying
    // leaves of it.
    Shape alone(shape.type);
    alone.setAware(shape.hasZ, shape.hasM, shape.hasIds);
    alone.beginPart();
    alone.append(shape, shape.parts[part].start, shape.partEnd(part));
    // A wall as a ring: (0,0,0), (10,0,0), (10,0,5), (0,0,5) and back covers no area in the plan,
    // so simplifying leaves nothing, yet its heights run from 0 to 5.
    if (alone.isRing() && !isLevel(alone) && simplified(alone).isEmpty()) return true;
    // In lines one upright step is enough: (3,4,0) followed by (3,4,10) is the same place in the
    // plan at two heights.
    for (std::size_t i = 1; !alone.isRing() && i < alone.size(); ++i)
      if (alone.xy[i] == alone.xy[i - 1] && alone.z[i] != alone.z[i - 1]) return true;
  }
  return false;
}

// Planes of a roof, which would become one area, or floors above each other.
bool hasPlanes(const Shape& shape) {
  // Counts outlines, not holes: one outline with three holes gives 1 and is no set of planes, two
  // outlines with one hole give 2 and are.
  return shape.isRing() && !isLevel(shape) && std::ranges::count(shape.parts, false, &Shape::Part::hole) > 1;
}

HRESULT makeSimple(qiroGeometryType type, IGeometry* geometry) {
  VARIANT_BOOL simple = VARIANT_TRUE;
  const auto topology = query<ITopologicalOperator>(geometry);
  if ((type != qiroGeometryPolygon && type != qiroGeometryPolyline) || !topology) return S_OK;
  // If the question itself fails, the shape is simplified as though the answer had been no.
  if (SUCCEEDED(topology->get_IsSimple(&simple)) && simple) return S_OK;
  // Comes after the cheaper question above, since it copies and may simplify part after part.
  if (const Shape* const shape = shapeOf(geometry); shape && standsUpright(*shape)) return S_OK;
  VARIANT_BOOL wasEmpty = VARIANT_FALSE, isEmpty = VARIANT_FALSE;
  // Noted beforehand because a shape that was empty from the start is accepted. Refused is one
  // that loses everything here, such as a level ring (0,0), (5,0), (0,0).
  geometry->IsEmpty(&wasEmpty);
  RETURN_IF_FAILED(topology->Simplify());
  geometry->IsEmpty(&isEmpty);
  if (wasEmpty || !isEmpty) return S_OK;
  return reportError(E_INVALIDARG, type == qiroGeometryPolygon ? L"The points of the shape enclose no area."
                                                               : L"The points of the shape make no line.");
}

}  // namespace

HRESULT CreatePoint(VARIANT_BOOL hasM, VARIANT_BOOL hasZ, double defaultZ, IGpPointObject* point,
                    ISpatialReference* spatialReference, IPoint** result) {
  if (!point || !result) return E_POINTER;
  double x = 0, y = 0, z = 0, m = 0;
  std::int32_t id = 0;
  point->get_X(&x), point->get_Y(&y), point->get_Z(&z), point->get_M(&m), point->get_ID(&id);
  // Infinity is refused in all four values, NaN in X and Y alone: a point (1, 2, NaN, NaN) is
  // accepted, as Z and M may be missing.
  for (const double coordinate : {x, y, z, m})
    if (std::isinf(coordinate)) return reportError(E_INVALIDARG, L"A point has an infinite coordinate.");
  for (const auto& [coordinate, words] :
       {std::pair(x, L"A point has no X."), std::pair(y, L"A point has no Y.")})
    if (std::isnan(coordinate)) return reportError(E_INVALIDARG, words);
  const auto made = create<IPoint>(CLSID_Point);
  if (!made) return E_FAIL;
  Frame{hasM, hasZ, defaultZ, spatialReference}.applyTo(made.get());
  made->PutCoords(x, y);
  // A missing height is replaced even when hasZ is false; a missing M is handed on as it is.
  made->put_Z(isMissingZ(z) ? defaultZ : z);
  made->put_M(m);
  made->put_ID(id);
  return made.copyTo(result);
}

// Makes one part from the array's present position, without Reset. S_OK means that a part was
// made, S_FALSE that no point was met and part stays null; takeParts depends on this difference.
HRESULT CreatePointCollection(qiroGeometryType type, VARIANT_BOOL hasM, VARIANT_BOOL hasZ, double defaultZ,
                              IGpObjectArray* points, ISpatialReference* spatialReference, IGeometry** part) {
  if (!points || !part) return E_POINTER;
  *part = nullptr;
  const Frame frame{hasM, hasZ, defaultZ, spatialReference};
  const auto made = create<IPointCollection>(type == qiroGeometryPolygon    ? CLSID_Ring
                                             : type == qiroGeometryPolyline ? CLSID_Path
                                                                            : CLSID_Multipoint);
  if (!made) return E_FAIL;
  frame.applyTo(made.get());
  bool any = false;
  for (ComPtr<IDispatch> item; points->Next(item.out()) == S_OK;) {
    const auto source = query<IGpPointObject>(item);
    ComPtr<IPoint> point;
    // The item that is no point has been read already, so the next call starts behind it.
    if (!source) break;
    RETURN_IF_FAILED(CreatePoint(hasM, hasZ, defaultZ, source.get(), spatialReference, point.out()));
    RETURN_IF_FAILED(made->AddPoint(point.get()));
    any = true;
  }
  if (!any) return S_FALSE;
  const auto geometry = query<IGeometry>(made);
  // Paths and multipoints do not answer to IRing and stay open.
  if (const auto ring = query<IRing>(made)) ring->Close();
  frame.fillHeights(geometry.get());
  return geometry.copyTo(part);
}

// Stricter than CreatePointCollection: an item that is no point fails the call instead of ending a
// part. It reads from the present position too, and an array at its end adds nothing and succeeds.
HRESULT CreateMultiPointCollection(VARIANT_BOOL hasM, VARIANT_BOOL hasZ, double defaultZ,
                                   IGpObjectArray* points, ISpatialReference* spatialReference,
                                   IGeometryCollection* target) {
  if (!points || !target) return E_POINTER;
  for (ComPtr<IDispatch> item; points->Next(item.out()) == S_OK;) {
    const auto source = query<IGpPointObject>(item);
    ComPtr<IPoint> point;
    if (!source) return E_FAIL;
    RETURN_IF_FAILED(CreatePoint(hasM, hasZ, defaultZ, source.get(), spatialReference, point.out()));
    RETURN_IF_FAILED(target->AddGeometry(query<IGeometry>(point).get()));
  }
  return S_OK;
}

HRESULT CreateGeometryFromDispatch(qiroGeometryType type, VARIANT_BOOL hasM, VARIANT_BOOL hasZ,
                                   ISpatialReference* spatialReference, double defaultZ, IDispatch* source,
                                   IGeometry** geometry) {
  if (!geometry) return E_POINTER;
  *geometry = nullptr;
  const Frame frame{hasM, hasZ, defaultZ, spatialReference};
  ComPtr<IGeometry> made;
  // Begins as the source itself; takeOver puts arrays here when the row's geometry is of another
  // type.
  ComPtr<IDispatch> parts(source);
  if (const auto described = query<IGpDescribeGeometry>(source))
    RETURN_IF_FAILED(takeOver(described.get(), type, frame, made, parts));
  // Points into the geometry taken over from a row. In that case made is not replaced below, so
  // the pointer is still good at the last test.
  const Shape* const ofRow = shapeOf(made.get());
  // qiroGeometryAny becomes the real type here, without which makeSimple would pass over lines and
  // areas.
  if (made) made->get_GeometryType(&type);
  if (!made && type == qiroGeometryAny) {
    // A list of points may be a line, an area or just points.
    if (source && !query<IGpPointObject>(source))
      return reportError(E_INVALIDARG,
                         L"A class of any kind of geometry takes points and the geometries of "
                         L"other rows, not lists of points.");
    // A null source comes here too and ends as an empty point.
    type = qiroGeometryPoint;
  }
  if (!made) {
    const auto factory = create<IGeometryFactory>(CLSID_GeometryFactory);
    if (!factory) return E_FAIL;
    RETURN_IF_FAILED(factory->CreateEmptyGeometry(type, made.out()));
    frame.applyTo(made.get());
    // A null source is neither list nor point, which leaves the geometry empty.
    if (const auto list = query<IGpObjectArray>(parts)) {
      RETURN_IF_FAILED(fillFromList(type, frame, list.get(), made));
    } else if (const auto point = query<IGpPointObject>(parts)) {
      RETURN_IF_FAILED(fillFromPoint(type, frame, point.get(), made));
    }
    if (const auto collection = query<IGeometryCollection>(made)) collection->GeometriesChanged();
    // Needed a second time: putTogether and fillFromPoint may have put a new object into made that
    // the first call did not reach.
    frame.applyTo(made.get());
    frame.fillHeights(made.get());
  }
  // The exception for planes holds for geometries of rows alone. Outlines built from points go to
  // makeSimple even when they lie at different heights.
  if (!ofRow || !hasPlanes(*ofRow)) RETURN_IF_FAILED(makeSimple(type, made.get()));
  return made.copyTo(geometry);
}

}  // namespace qiro::GeoprocessingUtil
