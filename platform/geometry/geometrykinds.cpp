// The kinds of geometry objects: point, multipoint, polyline, polygon and the parts of the last two.
#include <numbers>

#include "platform/com/createinstance.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometryobject.h"
#include "platform/geometry/globe.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/segments.h"

namespace qiro {
namespace {

// Walks the vertices of a geometry, which it keeps alive.
class EnumVertex final : public Object<IEnumVertex> {
 public:
  explicit EnumVertex(GeometryObject* geometry) : geometry_(geometry) {}

  HRESULT Reset() override { return next_ = 0, S_OK; }
  HRESULT QueryNext(IPoint* point, std::int32_t* part, std::int32_t* vertex) override {
    // The shape is looked up at each call, so the walk follows vertices that are added or removed
    // meanwhile. `next_` is the position of the vertex still to come.
    const Shape& shape = geometry_->shape();
    if (next_ >= shape.size()) return S_FALSE;
    // Goes on to the part that holds the vertex, past those that end at or before it. With parts
    // starting at 0 and 4, position 4 gives part 1, vertex 0. A shape without parts stays at part
    // 0 and counts through.
    std::size_t in = 0;
    while (in + 1 < shape.parts.size() && shape.partEnd(in) <= next_) ++in;
    if (part) *part = static_cast<std::int32_t>(in);
    if (vertex)
      *vertex = static_cast<std::int32_t>(next_ - (shape.parts.empty() ? 0 : shape.parts[in].start));
    const auto points = query<IPointCollection>(ComPtr<IGeometry>(geometry_.get()));
    return points->QueryPoint(static_cast<std::int32_t>(next_++), point);
  }
  HRESULT put_Z(double z) override { return put(geometry_->shape().z, z); }
  HRESULT put_M(double m) override { return put(geometry_->shape().m, m); }

 private:
  HRESULT put(std::vector<double>& values, double value) const {
    // The last visited vertex is at `next_ - 1`: after three calls, index 2. There is none before
    // the first QueryNext or after Reset, and the list may hold no value for it.
    if (next_ == 0 || next_ > values.size()) return E_FAIL;
    return values[next_ - 1] = value, S_OK;
  }
  ComPtr<GeometryObject> geometry_;
  std::size_t next_ = 0;
};

// Holds at most one vertex. An empty point answers S_OK and "not a number" for its coordinates,
// and each setter turns it into one that is not empty.
class Point final : public Object<GeometryObject, IPoint, IVertexAttributes> {
 public:
  Point() : Object(qiroGeometryPoint) {}
  HRESULT get_X(double* x) override {
    return read(x, [&] { return shape_.xy[0].X; });
  }
  HRESULT get_Y(double* y) override {
    return read(y, [&] { return shape_.xy[0].Y; });
  }
  HRESULT get_Z(double* z) override {
    return read(z, [&] { return shape_.hasZ ? shape_.z[0] : kNoValue; });
  }
  HRESULT get_M(double* m) override {
    return read(m, [&] { return shape_.hasM ? shape_.m[0] : kNoValue; });
  }
  HRESULT get_ID(std::int32_t* id) override {
    // A missing id reads as 0, like a real id of 0; GetAttributes tells the two apart.
    if (!id) return E_POINTER;
    *id = shape_.hasIds && !shape_.isEmpty() ? shape_.ids[0] : 0;
    return S_OK;
  }
  HRESULT put_X(double x) override { return fill(), shape_.xy[0].X = x, S_OK; }
  HRESULT put_Y(double y) override { return fill(), shape_.xy[0].Y = y, S_OK; }
  // A value makes the point aware of its kind.
  HRESULT put_Z(double z) override { return fill(), put_ZAware(VARIANT_TRUE), shape_.z[0] = z, S_OK; }
  // Awareness comes before the write, because `m` has an element for the vertex only in a shape
  // that is aware of it.
  HRESULT put_M(double m) override { return fill(), put_MAware(VARIANT_TRUE), shape_.m[0] = m, S_OK; }
  HRESULT put_ID(std::int32_t id) override {
    // setAware takes all three flags together, so those for z and m are passed on as they are.
    return fill(), shape_.setAware(shape_.hasZ, shape_.hasM, true), shape_.ids[0] = id, S_OK;
  }
  HRESULT PutCoords(double x, double y) override { return fill(), shape_.xy[0] = {x, y}, S_OK; }
  HRESULT QueryCoords(double* x, double* y) override {
    RETURN_IF_FAILED(get_X(x));
    return get_Y(y);
  }
  // The first two arguments are not looked at: everything the point has is given. What it lacks
  // stays 0 with its flag false.
  HRESULT GetAttributes(std::int32_t, std::int32_t, VertexValues* values) override {
    if (!values) return E_POINTER;
    if (shape_.isEmpty()) return E_FAIL;
    *values = {shape_.hasZ, shape_.hasM, shape_.hasIds};
    if (shape_.hasZ) values->z = shape_.z[0];
    if (shape_.hasM) values->m = shape_.m[0];
    if (shape_.hasIds) values->id = shape_.ids[0];
    return S_OK;
  }
  HRESULT PutAttributes(std::int32_t, std::int32_t, const VertexValues* values) override {
    if (!values) return E_POINTER;
    // Only adds or replaces: a value whose flag is false leaves the point's own in place. An empty
    // point that gets a value here comes to lie at 0, 0.
    if (values->hasZ) put_Z(values->z);
    if (values->hasM) put_M(values->m);
    if (values->hasId) put_ID(values->id);
    return S_OK;
  }

 private:
  // The setters write to index 0, which an empty point does not have. So put_X(5) on an empty
  // point gives 5, 0.
  void fill() {
    if (shape_.isEmpty()) shape_.add({0, 0});
  }
  // `value` is called only when there is a vertex, so the callers may use index 0 without a test.
  template <class Value>
  HRESULT read(double* out, Value value) {
    if (!out) return E_POINTER;
    *out = shape_.isEmpty() ? kNoValue : value();
    return S_OK;
  }
};

// Geometries of many points. `Parts` says what one part is when it is handed out alone.
template <qiroGeometryType kType, qiroGeometryType kPart, class... Kinds>
class ManyPoints : public Object<GeometryObject, IPointCollection, Kinds...> {
 public:
  ManyPoints() : Object<GeometryObject, IPointCollection, Kinds...>(kType) {}

  HRESULT get_PointCount(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(shape().size()), S_OK) : E_POINTER;
  }
  HRESULT get_Point(std::int32_t index, IPoint** point) override {
    if (!point) return E_POINTER;
    *point = nullptr;
    if (!isPosition(index)) return E_INVALIDARG;
    return query<IPoint>(makeGeometry(single(index), this->reference_.get())).copyTo(point);
  }
  HRESULT QueryPoint(std::int32_t index, IPoint* point) override {
    GeometryObject* const target = geometryObjectOf(point);
    if (!target || !isPosition(index)) return E_INVALIDARG;
    // Replaces the target's whole shape, including which of z, m and id it has. Its spatial
    // reference stays as it was, unlike that of a point from get_Point.
    target->shape() = single(index);
    return S_OK;
  }
  HRESULT AddPoint(IPoint* point) override {
    const Shape* const source = shapeOf(query<IGeometry>(point).get());
    if (!source || source->isEmpty()) return E_INVALIDARG;
    if (shape().isEmpty() && shape().parts.empty()) take(*source);
    // Vertices go into the last part, so a line or polygon that has none yet needs one first.
    // Later points extend that part; AddGeometry is the way to begin another.
    if (shape().hasParts() && shape().parts.empty()) shape().beginPart();
    shape().append(*source, 0);
    return S_OK;
  }
  // All vertices go into the last part in one run; the parts of the source are not kept apart.
  // Null adds nothing and is no error.
  HRESULT AddPointCollection(IPointCollection* points) override {
    if (!points) return S_OK;
    const Shape* const source = shapeOf(query<IGeometry>(points).get());
    if (!source) return E_INVALIDARG;
    if (shape().isEmpty()) take(*source);
    if (shape().hasParts() && shape().parts.empty()) shape().beginPart();
    const Shape copy = *source;  // it may be this one
    shape().append(copy, 0, copy.size());
    return S_OK;
  }
  HRESULT UpdatePoint(std::int32_t index, IPoint* point) override {
    const Shape* const source = shapeOf(query<IGeometry>(point).get());
    if (!source || source->isEmpty() || !isPosition(index)) return E_INVALIDARG;
    const auto at = static_cast<std::size_t>(index);
    shape().xy[at] = source->xy[0];
    // A value is taken over only if both sides have its kind. Otherwise the vertex keeps its old
    // one, and the geometry's awareness does not change.
    if (shape().hasZ && source->hasZ) shape().z[at] = source->z[0];
    if (shape().hasM && source->hasM) shape().m[at] = source->m[0];
    if (shape().hasIds && source->hasIds) shape().ids[at] = source->ids[0];
    return S_OK;
  }
  HRESULT RemovePoints(std::int32_t index, std::int32_t count) override {
    if (index < 0 || count < 0 ||
        static_cast<std::size_t>(index) + static_cast<std::size_t>(count) > shape().size()) {
      return E_INVALIDARG;
    }
    const auto from = static_cast<std::size_t>(index), to = from + static_cast<std::size_t>(count);
    // The shape is built anew from what stays, so the starts of the parts come out right by
    // themselves. The range runs from `from` up to but not including `to`.
    Shape kept = emptyLike(shape().type);
    // A shape without parts, such as a multipoint, still needs one pass over all its vertices.
    for (std::size_t part = 0; part < std::max<std::size_t>(shape().parts.size(), 1); ++part) {
      const bool parted = !shape().parts.empty();
      const std::size_t begin = parted ? shape().parts[part].start : 0;
      const std::size_t end = parted ? shape().partEnd(part) : shape().size();
      // A part that lies wholly in the range goes altogether; one that is only cut stays, with its
      // hole flag. With parts 0 to 4 and 4 to 8, removing 6 vertices from index 2 leaves one part
      // of two vertices. RemoveGeometries relies on this to get rid of parts.
      if (begin >= from && end <= to) continue;
      if (parted) kept.beginPart(shape().parts[part].hole);
      for (std::size_t i = begin; i < end; ++i) {
        if (i < from || i >= to) kept.append(shape(), i);
      }
    }
    shape() = std::move(kept);
    return S_OK;
  }
  HRESULT SetWKSPointZs(std::int32_t count, const WKSPointZ* points) override {
    if (count < 0 || (count && !points)) return E_INVALIDARG;
    shape().clear();
    // The new points form a single part, however many there were before. A count of 0 just empties
    // the geometry.
    if (shape().hasParts() && count) shape().beginPart();
    for (std::int32_t i = 0; i < count; ++i) shape().add({points[i].X, points[i].Y}, points[i].Z);
    return S_OK;
  }
  HRESULT get_EnumVertices(IEnumVertex** vertices) override {
    return ComPtr<IEnumVertex>(make<EnumVertex>(this)).copyTo(vertices);
  }

 protected:
  Shape& shape() { return this->shape_; }
  bool isPosition(std::int32_t index) const {
    return index >= 0 && static_cast<std::size_t>(index) < this->shape_.size();
  }
  // The same awareness as this shape, so that vertices appended from it can bring their z, m and
  // id along.
  Shape emptyLike(qiroGeometryType type) const {
    Shape result(type);
    result.setAware(this->shape_.hasZ, this->shape_.hasM, this->shape_.hasIds);
    return result;
  }
  Shape single(std::int32_t index) const {
    Shape result = emptyLike(qiroGeometryPoint);
    result.append(this->shape_, static_cast<std::size_t>(index));
    return result;
  }
  // An empty geometry becomes aware of what its first points have.
  void take(const Shape& source) {
    // Awareness is only gained here: a geometry that was made z aware while empty stays so, even
    // if the source has no z.
    shape().setAware(shape().hasZ || source.hasZ, shape().hasM || source.hasM,
                     shape().hasIds || source.hasIds);
  }
};

// Those that consist of parts: each part is handed out as a path or a ring.
template <qiroGeometryType kType, qiroGeometryType kPart, class... Kinds>
class ManyParts : public ManyPoints<kType, kPart, IGeometryCollection, Kinds...> {
 public:
  HRESULT get_GeometryCount(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(partCount()), S_OK) : E_POINTER;
  }
  HRESULT get_Geometry(std::int32_t index, IGeometry** geometry) override {
    if (!geometry) return E_POINTER;
    *geometry = nullptr;
    if (index < 0 || static_cast<std::size_t>(index) >= partCount()) return E_INVALIDARG;
    const auto part = static_cast<std::size_t>(index);
    Shape result = this->emptyLike(kPart);
    // In a multipoint the index is that of the vertex itself; otherwise it has to be looked up in
    // the list of parts.
    const bool points = kPart == qiroGeometryPoint;
    result.append(this->shape_, points ? part : this->shape_.parts[part].start,
                  points ? part + 1 : this->shape_.partEnd(part));
    // The part now starts at 0, wherever it lay before: a ring at 5 to 9 becomes 0 to 4. The hole
    // flag goes along for get_IsExterior.
    if (!points) result.parts = {{0, this->shape_.parts[part].hole}};
    return makeGeometry(std::move(result), this->reference_.get()).copyTo(geometry);
  }
  HRESULT AddGeometry(IGeometry* geometry) override {
    const Shape* const source = shapeOf(geometry);
    if (!source) return E_INVALIDARG;
    if (this->shape_.isEmpty()) this->take(*source);
    // Whatever is added becomes one part, even if it has several itself.
    if (kPart != qiroGeometryPoint) this->shape_.beginPart();
    const Shape copy = *source;
    this->shape_.append(copy, 0, copy.size());
    // Whether a ring is a hole depends on the others, so the rings are arranged again after each
    // addition.
    if (kPart == qiroGeometryRing) arrange();
    return S_OK;
  }
  HRESULT RemoveGeometries(std::int32_t index, std::int32_t count) override {
    if (index < 0 || count < 0 ||
        static_cast<std::size_t>(index) + static_cast<std::size_t>(count) > partCount()) {
      return E_INVALIDARG;
    }
    // Has to come before the look-up: with a count of 0 the index may be one past the last part,
    // and the last part to remove would lie before the first.
    if (count == 0) return S_OK;
    if (kPart == qiroGeometryPoint) return this->RemovePoints(index, count);
    const auto first = static_cast<std::size_t>(index);
    // From the start of the first part to the end of the last one. With rings starting at 0, 5 and
    // 10, index 1 and count 1 give vertices 5 to 10, and RemovePoints drops the ring with them.
    const std::size_t from = this->shape_.parts[first].start;
    const std::size_t to = this->shape_.partEnd(first + static_cast<std::size_t>(count) - 1);
    RETURN_IF_FAILED(
        this->RemovePoints(static_cast<std::int32_t>(from), static_cast<std::int32_t>(to - from)));
    // What lay in a ring that is gone may be no hole any more.
    if (kPart == qiroGeometryRing) arrange();
    return S_OK;
  }
  HRESULT GeometriesChanged() override { return S_OK; }

 private:
  void arrange() {
    // On a globe the rings are arranged with the size of a full turn in units of the system: in
    // degrees, with a unit of about 0.01745 radians, that is 360. Without a system, or with one
    // that is not geographic, they are arranged in the plane.
    const auto system = coordinateSystemOf(this->reference_.get());
    if (system && system->kind() == CoordinateSystem::Kind::geographic)
      arrangeRingsOnGlobe(this->shape_, 2 * std::numbers::pi / system->unit());
    else
      arrangeRings(this->shape_);
  }
  std::size_t partCount() const {
    return kPart == qiroGeometryPoint ? this->shape_.size() : this->shape_.parts.size();
  }
};

using MultipointBase = ManyParts<qiroGeometryMultipoint, qiroGeometryPoint, IMultipoint>;
class Multipoint final : public MultipointBase {};

template <class Base>
class Curve : public Base {
 public:
  HRESULT get_SegmentCount(std::int32_t* count) override {
    // No segment has the index SIZE_MAX, so the search runs through all parts and comes back with
    // their total.
    return count ? (*count = static_cast<std::int32_t>(segmentStart(SIZE_MAX).second), S_OK) : E_POINTER;
  }
  HRESULT get_Segment(std::int32_t index, ILine** segment) override {
    if (!segment) return E_POINTER;
    *segment = nullptr;
    // A negative index is turned into one that is never found, so both kinds of bad index end in
    // the same test.
    const auto [vertex, before] = segmentStart(index < 0 ? SIZE_MAX : static_cast<std::size_t>(index));
    if (vertex == SIZE_MAX) return E_INVALIDARG;
    ComPtr<IPoint> from, to;
    // The line is made from copies of the two vertices; changing it does not change the curve. The
    // vertex after the found one is in the same part, since segmentStart leaves out the gaps
    // between parts.
    RETURN_IF_FAILED(this->get_Point(static_cast<std::int32_t>(vertex), from.out()));
    RETURN_IF_FAILED(this->get_Point(static_cast<std::int32_t>(vertex) + 1, to.out()));
    const auto line = create<ILine>(CLSID_Line);
    RETURN_IF_FAILED(line->PutCoords(from.get(), to.get()));
    return line.copyTo(segment);
  }
  HRESULT AddSegment(ILine* segment) override {
    ComPtr<IPoint> from, to;
    if (!segment) return E_POINTER;
    RETURN_IF_FAILED(segment->get_FromPoint(from.out()));
    RETURN_IF_FAILED(segment->get_ToPoint(to.out()));
    WKSPoint at;
    if (!from || !to || FAILED(from->QueryCoords(&at.X, &at.Y))) return E_INVALIDARG;
    Shape& shape = this->shape_;
    // A segment that begins at the last vertex adds only its end; that vertex keeps its own z, m
    // and id. Else a new part is begun: after 1, 1 the segment from 3, 3 to 4, 3 gives a second
    // part with two vertices. A path or ring has just one part and refuses.
    if (shape.isEmpty() || !(shape.xy.back() == at)) {
      const bool single = shape.type == qiroGeometryPath || shape.type == qiroGeometryRing;
      if (single && !shape.isEmpty()) return E_INVALIDARG;
      // Not for an empty shape, where AddPoint begins the first part if there is none.
      if (!shape.isEmpty()) shape.beginPart();
      RETURN_IF_FAILED(this->AddPoint(from.get()));
    }
    return this->AddPoint(to.get());
  }
  HRESULT HasNonLinearSegments(VARIANT_BOOL* has) override {
    return has ? (*has = VARIANT_FALSE, S_OK) : E_POINTER;
  }

  HRESULT get_Length(double* length) override {
    return length ? (*length = lengthOf(this->shape_), S_OK) : E_POINTER;
  }
  HRESULT get_IsClosed(VARIANT_BOOL* closed) override {
    if (!closed) return E_POINTER;
    // A ring counts as closed even if its first vertex is not repeated. For other curves the first
    // vertex of all is compared with the last of all, across the parts.
    const Shape& shape = this->shape_;
    *closed = shape.isRing() || (!shape.isEmpty() && shape.xy.front() == shape.xy.back()) ? VARIANT_TRUE
                                                                                          : VARIANT_FALSE;
    return S_OK;
  }
  HRESULT get_Length3D(double* length) override {
    if (!length) return E_POINTER;
    *length = length3dOf(this->shape_);
    return std::isnan(*length) ? E_FAIL : S_OK;
  }
  HRESULT get_FromPoint(IPoint** point) override { return this->get_Point(0, point); }
  HRESULT get_ToPoint(IPoint** point) override {
    // An empty curve asks for index -1, which get_Point turns down with E_INVALIDARG.
    return this->get_Point(static_cast<std::int32_t>(this->shape_.size()) - 1, point);
  }
  HRESULT QueryPoint(double distance, VARIANT_BOOL asRatio, IPoint* point) override {
    if (!point) return E_POINTER;
    if (this->shape_.isEmpty()) return E_FAIL;
    const double length = lengthOf(this->shape_);
    // pointAlong wants a share of the length: 5 along a curve of 20 is 0.25. A curve without
    // length gives its share as 0 instead of dividing by zero. Only x and y of the point are set
    // below.
    const WKSPoint at = pointAlong(this->shape_, asRatio ? distance : length > 0 ? distance / length : 0);
    return point->PutCoords(at.X, at.Y);
  }
  using Base::QueryPoint;

  HRESULT Generalize(double maximumOffset) override {
    return answer([&] { return this->shape_ = generalized(this->shape_, maximumOffset), S_OK; });
  }

 private:
  // The vertex where a segment begins, and how many segments were passed on the way to it.
  std::pair<std::size_t, std::size_t> segmentStart(std::size_t index) const {
    const Shape& shape = this->shape_;
    std::size_t passed = 0;
    for (std::size_t part = 0; part < shape.parts.size(); ++part) {
      const std::size_t from = shape.parts[part].start, count = shape.partEnd(part) - from;
      // An empty part has no segments; without the test, 0 - 1 would wrap round to a huge number.
      const std::size_t segments = count ? count - 1 : 0;
      // With parts of 4 and 3 vertices there are 3 and 2 segments, so index 3 is the first of the
      // second part and begins at vertex 4. The subtraction cannot wrap, as the loop goes on only
      // while the index is at least the number passed.
      if (index - passed < segments) return {from + index - passed, index};
      passed += segments;
    }
    return {SIZE_MAX, passed};
  }
};

// Curves that enclose an area.
template <class Base>
class Area : public Curve<Base> {
 public:
  HRESULT Close() override {
    const Shape& open = this->shape_;
    Shape closed = this->emptyLike(open.type);
    for (std::size_t part = 0; part < open.parts.size(); ++part) {
      const std::size_t from = open.parts[part].start, to = open.partEnd(part);
      closed.beginPart(open.parts[part].hole);
      closed.append(open, from, to);
      // Repeats the first vertex with all its values, unless the part ends there already. The size
      // is tested first because an empty part has no vertices to compare; a single vertex equals
      // itself and is not doubled.
      if (to > from && !(open.xy[from] == open.xy[to - 1])) closed.append(open, from);
    }
    this->shape_ = std::move(closed);
    return S_OK;
  }
  HRESULT get_Area(double* area) override {
    if (!area) return E_POINTER;
    return answer([&] { *area = areaOf(*this->meant()); });
  }
  HRESULT get_Centroid(IPoint** centroid) override { return this->get_TrueCentroid(centroid); }
  HRESULT get_LabelPoint(IPoint** point) override {
    if (!point) return E_POINTER;
    *point = nullptr;
    if (this->shape_.isEmpty()) return E_FAIL;
    return answer([&] {
      const WKSPoint at = labelPointOf(*this->meant());
      return makePoint(at.X, at.Y, this->reference_.get()).copyTo(point);
    });
  }
};

using PolylineBase =
    ManyParts<qiroGeometryPolyline, qiroGeometryPath, ICurve, ICurve3D, ISegmentCollection, IPolyline>;
class Polyline final : public Curve<PolylineBase> {
 public:
  // The qualified name is needed: plain Simplify() would call this method again without end.
  HRESULT Simplify() override { return GeometryObject::Simplify(); }
};

using PolygonBase = ManyParts<qiroGeometryPolygon, qiroGeometryRing, ICurve, ICurve3D, ISegmentCollection,
                              IPolygon, IArea, IConstructBuffered>;
class Polygon final : public Area<PolygonBase> {
 public:
  HRESULT Simplify() override { return GeometryObject::Simplify(); }
  HRESULT get_ExteriorRingCount(std::int32_t* count) override {
    if (!count) return E_POINTER;
    *count = 0;
    // Relies on the hole flags, which AddGeometry and RemoveGeometries bring up to date.
    for (const Shape::Part& part : shape_.parts) *count += !part.hole;
    return S_OK;
  }
  HRESULT ConstructBuffered(IPolygon* source, double distance, double, std::int32_t, std::int32_t,
                            double limit) override {
    const GeometryObject* const other = geometryObjectOf(source);
    if (!other) return E_INVALIDARG;
    return answer([&] {
      // The sign is turned round, as outward is negative for callers: -5 is passed on as 5. The
      // new shape is complete before the old one is replaced, so the source may be this very
      // polygon.
      shape_ = bufferedSharp(other->shape(), -distance, limit);
      reference_ = other->reference();
      return S_OK;
    });
  }
};

// One part of a line or a polygon alone.
class Path final
    : public Curve<ManyPoints<qiroGeometryPath, qiroGeometryPoint, ICurve, ICurve3D, ISegmentCollection>> {};
using RingBase =
    ManyPoints<qiroGeometryRing, qiroGeometryPoint, ICurve, ICurve3D, ISegmentCollection, IRing, IArea>;
// Its hole flag was copied when the ring was handed out; what happens to the polygon later does
// not reach it. Close keeps the flag.
class Ring final : public Area<RingBase> {
 public:
  // Of the polygon that it was taken from; a ring of its own is one.
  HRESULT get_IsExterior(VARIANT_BOOL* exterior) override {
    if (!exterior) return E_POINTER;
    *exterior = !shape_.parts.empty() && shape_.parts[0].hole ? VARIANT_FALSE : VARIANT_TRUE;
    return S_OK;
  }
};

const ClassRegistration pointClass = registerClass<Point>(CLSID_Point, L"qiro.Point");
const ClassRegistration multipointClass = registerClass<Multipoint>(CLSID_Multipoint, L"qiro.Multipoint");
const ClassRegistration polylineClass = registerClass<Polyline>(CLSID_Polyline, L"qiro.Polyline");
const ClassRegistration polygonClass = registerClass<Polygon>(CLSID_Polygon, L"qiro.Polygon");
const ClassRegistration pathClass = registerClass<Path>(CLSID_Path, L"qiro.Path");
const ClassRegistration ringClass = registerClass<Ring>(CLSID_Ring, L"qiro.Ring");
// Paths and rings are registered as classes above, but get no XML type here.
const XmlTypeRegistration pointXml(L"Point", CLSID_Point);
const XmlTypeRegistration multipointXml(L"Multipoint", CLSID_Multipoint);
const XmlTypeRegistration polylineXml(L"Polyline", CLSID_Polyline);
const XmlTypeRegistration polygonXml(L"Polygon", CLSID_Polygon);

// The one place that ties a type to its class. A new kind needs a case here, or makeGeometry
// answers null for it.
ComPtr<GeometryObject> emptyObject(qiroGeometryType type) {
  switch (type) {
    case qiroGeometryPoint:
      return make<Point>();
    case qiroGeometryMultipoint:
      return make<Multipoint>();
    case qiroGeometryPolyline:
      return make<Polyline>();
    case qiroGeometryPolygon:
      return make<Polygon>();
    case qiroGeometryPath:
      return make<Path>();
    case qiroGeometryRing:
      return make<Ring>();
    default:
      return nullptr;
  }
}

}  // namespace

ComPtr<IGeometry> makeGeometry(Shape shape, ISpatialReference* reference) {
  const ComPtr<GeometryObject> object = emptyObject(shape.type);
  if (!object) return nullptr;
  // Other code takes an empty list of parts as the sign of a shape without parts: RemovePoints and
  // the vertex walk count differently otherwise. So a list that came along with such a kind is
  // dropped.
  if (!shape.hasParts()) shape.parts.clear();
  object->shape() = std::move(shape);
  object->putref_SpatialReference(reference);
  return ComPtr<IGeometry>(object.get());
}

ComPtr<IGeometry> makeGeometry(qiroGeometryType type, ISpatialReference* reference) {
  return makeGeometry(Shape(type), reference);
}

ComPtr<IPoint> makePoint(double x, double y, ISpatialReference* reference) {
  return query<IPoint>(makeGeometry(Shape::point(x, y), reference));
}

}  // namespace qiro
