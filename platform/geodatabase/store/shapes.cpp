#include "platform/geodatabase/store/shapes.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/shapeforcopy.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/shownarea.h"
#include "platform/geometry/wkb.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

// The filter's geometry stands on the left: it touches, contains, … the row's.
struct RelationOf {
  qiroSpatialRelEnum asked;
  Relation relation;
};
constexpr RelationOf relations[] = {
    {qiroSpatialRelUndefined, Relation::intersects}, {qiroSpatialRelIntersects, Relation::intersects},
    {qiroSpatialRelTouches, Relation::touches},      {qiroSpatialRelOverlaps, Relation::overlaps},
    {qiroSpatialRelCrosses, Relation::crosses},      {qiroSpatialRelWithin, Relation::within},
    {qiroSpatialRelContains, Relation::contains},
};

bool isRectangle(const Shape& shape, const Box& box) {
  if (shape.type == qiroGeometryEnvelope) return true;
  if (shape.type != qiroGeometryPolygon || shape.parts.size() != 1 || shape.size() != 5) return false;
  for (std::size_t i = 0; i < 4; ++i) {
    const WKSPoint& at = shape.xy[i];
    const WKSPoint& next = shape.xy[i + 1];
    const bool corner = (at.X == box.XMin || at.X == box.XMax) && (at.Y == box.YMin || at.Y == box.YMax);
    if (!corner || (at.X != next.X && at.Y != next.Y)) return false;
  }
  return true;
}

// Of the rows, where they have longitudes.
using Longitudes = std::shared_ptr<const CoordinateSystem>;

// Only then may a polygon lie elsewhere than its numbers say.
bool isAroundGlobe(const Box& envelope, const Longitudes& longitudes) {
  return longitudes && envelope.Width() > std::numbers::pi / longitudes->unit();
}

// A shape as it is compared: polygons across 180 degrees are taken as they are meant.
bool readMeant(const ShapeBlob& row, const Longitudes& longitudes, Shape& shape) {
  if (!readWkb(row.wkb, shape)) return false;
  if (isAroundGlobe(row.box, longitudes))
    if (auto mended = mendedAt180(shape, *longitudes)) shape = std::move(*mended);
  return true;
}

class EnvelopeTest final : public ShapeTest {
 public:
  EnvelopeTest(const Box& box, Longitudes longitudes) : box_(box), longitudes_(std::move(longitudes)) {}
  bool passes(std::string_view blob) override {
    const ShapeBlob row = readShapeBlob(blob);
    if (!row.box.Disjoint(box_)) return true;
    Shape shape;
    return isAroundGlobe(row.box, longitudes_) && readMeant(row, longitudes_, shape) &&
           !shape.extent().Disjoint(box_);
  }

 private:
  Box box_;
  Longitudes longitudes_;
};

// The way of rows to the map of what is looked for.
struct WayThere {
  std::shared_ptr<const CoordinateSystem> from, to;
};

class RelationTest final : public ShapeTest {
 public:
  // With a way the shape lies on its own map, and the box on that of the rows.
  RelationTest(const Shape& shape, const Box& box, Relation relation, Longitudes longitudes,
               std::optional<WayThere> way = {})
      : probe_(shape),
        box_(box),
        relation_(relation),
        rectangle_(!way && isRectangle(shape, box)),
        longitudes_(std::move(longitudes)),
        way_(std::move(way)) {}
  bool passes(std::string_view blob) override {
    const ShapeBlob row = readShapeBlob(blob);
    if (row.empty) return false;
    if (relation_ == Relation::intersects && rectangle_ && box_.Contains(row.box)) return true;
    Shape shape;
    if (!readMeant(row, longitudes_, shape)) {
      // One vertex that is no number, as other programs write it, must not end the search.
      if (relation_ == Relation::intersects && lacksPlaces(row.wkb)) return !box_.Disjoint(row.box);
      // Of a curve its box is known, which may lie beside the area, or in it.
      const Shape around = Shape::envelope(row.box);
      if (!isRelated(around, Relation::intersects)) return false;
      if (relation_ != Relation::intersects || !isRelated(around, Relation::covers)) refuseShape(blob);
      return true;
    }
    return isRelated(shape, relation_);
  }

 private:
  bool isRelated(const Shape& row, Relation relation) const {
    if (!way_) return probe_.related(row, relation);
    Shape there = row;
    try {
      transformed(there, *way_->from, *way_->to, kAsCompared);
    } catch (const Failure&) {
      // Some of it may lie there all the same.
      return relation == Relation::intersects && row.dimension() > 0;
    }
    return probe_.related(there, relation);
  }

  PreparedShape probe_;
  Box box_;
  Relation relation_;
  bool rectangle_;
  Longitudes longitudes_;
  std::optional<WayThere> way_;
};

class PatternTest final : public ShapeTest {
 public:
  PatternTest(Shape shape, std::string pattern, Longitudes longitudes)
      : probe_(std::move(shape)), pattern_(std::move(pattern)), longitudes_(std::move(longitudes)) {}
  bool passes(std::string_view blob) override {
    Shape shape;
    if (!readMeant(readShapeBlob(blob), longitudes_, shape)) refuseShape(blob);
    return relatedByPattern(probe_, shape, pattern_);
  }

 private:
  Shape probe_;
  std::string pattern_;
  Longitudes longitudes_;
};

// Whether a column for one kind of shapes takes another kind, or a part of its own.
bool takes(qiroGeometryType column, qiroGeometryType shape) {
  switch (column) {
    case qiroGeometryPoint:
    case qiroGeometryMultipoint:
      return shape == column;
    case qiroGeometryPolyline:
      return shape == qiroGeometryPolyline || shape == qiroGeometryPath || shape == qiroGeometryLine;
    case qiroGeometryPolygon:
      return shape == qiroGeometryPolygon || shape == qiroGeometryRing || shape == qiroGeometryEnvelope;
    default:
      return true;
  }
}

}  // namespace

ShapeColumn shapeColumnOf(IGeometryDef* definition) {
  ShapeColumn column;
  column.type = qiroGeometryAny;
  if (!definition) return column;
  VARIANT_BOOL z = VARIANT_FALSE, m = VARIANT_FALSE;
  check(definition->get_GeometryType(&column.type));
  check(definition->get_HasZ(&z));
  check(definition->get_HasM(&m));
  check(definition->get_SpatialReference(column.reference.out()));
  column.z = z;
  column.m = m;
  if (const auto optional = query<IOptionalVertexValues>(definition)) {
    check(optional->GetMayLack(&z, &m));
    column.mayLackZ = column.z && z, column.mayLackM = column.m && m;
  }
  return column;
}

ComPtr<IGeometryDef> definitionOf(const ShapeColumn& column) {
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  if (!definition) throw E_FAIL;
  check(definition->put_GeometryType(column.type));
  check(definition->put_HasZ(column.z ? VARIANT_TRUE : VARIANT_FALSE));
  check(definition->put_HasM(column.m ? VARIANT_TRUE : VARIANT_FALSE));
  check(definition->putref_SpatialReference(column.reference.get()));
  check(query<IOptionalVertexValues>(definition)
            ->SetMayLack(toVariantBool(column.mayLackZ), toVariantBool(column.mayLackM)));
  return query<IGeometryDef>(definition);
}

void refuseShape(std::string_view blob, std::wstring_view which) {
  const std::string_view wkb = readShapeBlob(blob).wkb;
  const wchar_t* reason = lacksPlaces(wkb) ? L" has a vertex that is no number; it can only be copied."
                          : isWholeWkb(wkb)
                              ? L" is a curve or a collection of geometries; these can only be copied."
                              : L" is damaged.";
  throw Failure{E_FAIL, std::wstring(which) + reason};
}

ComPtr<IGeometry> decodeShape(std::string_view blob, ISpatialReference* reference) {
  const ShapeBlob stored = readShapeBlob(blob);
  Shape shape;
  if (!stored.valid || !readShapeForCopy(stored.wkb, shape)) return nullptr;
  return makeGeometry(std::move(shape), reference);
}

void encodeShape(IGeometry* geometry, std::int32_t referenceId, const ShapeColumn& column,
                 std::string& blob) {
  ComPtr<IGeometry> brought(geometry);
  ComPtr<ISpatialReference> reference;
  check(geometry->get_SpatialReference(reference.out()));
  if (reference && column.reference && !sameReference(reference.get(), column.reference.get())) {
    brought = cloneOf(geometry);
    check(brought->Project(column.reference.get()));
  }
  const Shape* shape = shapeOf(brought.get());
  if (!shape) throw Failure{E_INVALIDARG, L"This kind of geometry cannot be stored."};
  if (!takes(column.type, shape->type))
    throw Failure{E_INVALIDARG, L"The feature class holds geometries of another kind."};
  Shape fitted;
  if (shape->hasZ != column.z || shape->hasM != column.m || shape->hasIds) {
    countLostValues(*shape, column.z, column.m);
    fitted = *shape;
    fitted.setAware(column.z, column.m, false);
    shape = &fitted;
  }
  appendShapeHeader(blob, referenceId, shape->extent(), shape->type != qiroGeometryPoint);
  appendWkb(*shape, blob);
}

void projectShape(std::string_view blob, ISpatialReference* from, std::int32_t referenceId,
                  const ShapeColumn& column, std::string& bytes) {
  Shape shape;
  if (!readShapeForCopy(readShapeBlob(blob).wkb, shape)) refuseShape(blob);
  try {
    transformed(shape, *coordinateSystemOf(from), *coordinateSystemOf(column.reference.get()));
  } catch (const Failure& error) {
    throw Failure{E_FAIL, error.words};
  }
  appendShapeHeader(bytes, referenceId, shape.extent(), shape.type != qiroGeometryPoint);
  appendWkb(shape, bytes);
}

ReferenceText describeReference(ISpatialReference* reference) {
  const auto system = coordinateSystemOf(reference);
  if (!system) return {};
  const CoordinateSystem::Entry& entry = system->entry();
  return {fromUtf8(entry.name), fromUtf8(entry.authority), entry.code, fromUtf8(entry.text)};
}

ComPtr<ISpatialReference> referenceOf(const ReferenceText& text) {
  ComPtr<ISpatialReference> reference;
  if (equalNoCase(text.organization, L"EPSG")) reference = spatialReferenceOf(text.code);
  return reference ? reference : spatialReferenceOf(text.definition);
}

bool sameReference(ISpatialReference* a, ISpatialReference* b) { return isSameSystem(a, b); }

namespace {
bool comparesBoxes(qiroSpatialRelEnum relation) {
  return relation == qiroSpatialRelIndexIntersects || relation == qiroSpatialRelEnvelopeIntersects;
}

// What a filter looks for, in the system of the rows; empty where that shows nothing of it. An envelope is the area that
// it is on its own map: only where boxes are compared, or the other map does not show all of it, the box around that.
ComPtr<IGeometry> broughtTo(ISpatialReference* rowReference, IGeometry* geometry,
                            qiroSpatialRelEnum relation) {
  ComPtr<ISpatialReference> reference;
  check(geometry->get_SpatialReference(reference.out()));
  const auto from = coordinateSystemOf(reference.get()), to = coordinateSystemOf(rowReference);
  const Shape* const shape = shapeOf(geometry);
  if (!from || !to || !shape || from->sameAs(*to)) return ComPtr<IGeometry>(geometry);
  demandWay(*from, *to);
  if (!query<IEnvelope>(geometry)) return makeGeometry(shownArea(*shape, *from, *to), rowReference);
  if (!comparesBoxes(relation)) {
    try {
      return makeGeometry(shownExtent(shape->extent(), *from, *to), rowReference);
    } catch (const Failure&) {
    }
  }
  try {
    return query<IGeometry>(makeEnvelope(transformed(shape->extent(), *from, *to), rowReference));
  } catch (const Failure&) {
    return query<IGeometry>(makeEnvelope({}, rowReference));
  }
}

// An extent that the map of the rows does not show whole is a box there, which holds more than lies in it: the rows are
// looked at on its own map.
std::optional<WayThere> wayToExtent(IGeometry* geometry, IGeometry* brought,
                                    ISpatialReference* rowReference) {
  if (brought == geometry || !query<IEnvelope>(brought)) return {};
  ComPtr<ISpatialReference> own;
  check(geometry->get_SpatialReference(own.out()));
  WayThere way{coordinateSystemOf(rowReference), coordinateSystemOf(own.get())};
  // Longitudes beyond 180 degrees are none that rows have there.
  const bool goesOn = way.to->kind() == CoordinateSystem::Kind::geographic &&
                      !liesOnMap(shapeOf(geometry)->extent(), *way.to);
  return goesOn ? std::nullopt : std::optional(std::move(way));
}
}  // namespace

ShapeProbe shapeProbe(IGeometry* geometry, qiroSpatialRelEnum relation, const std::wstring& matrix,
                      ISpatialReference* rowReference) {
  const ComPtr<IGeometry> brought = broughtTo(rowReference, geometry, relation);
  const Shape* shape = shapeOf(brought.get());
  if (!shape) throw Failure{E_INVALIDARG, L"This kind of geometry cannot be searched with."};
  Longitudes longitudes = coordinateSystemOf(rowReference);
  if (longitudes && longitudes->kind() != CoordinateSystem::Kind::geographic) longitudes = nullptr;
  // However slim a wide box is, it is no island across the ends of its map.
  const std::optional<Shape> mended =
      longitudes && !query<IEnvelope>(brought) ? mendedAt180(*shape, *longitudes) : std::nullopt;
  if (mended) shape = &*mended;
  Box box = shape->extent();
  // The sides of a projected box bend between the places that were looked at.
  if (brought.get() != geometry && query<IEnvelope>(geometry)) box.Expand(1.1, 1.1, true);
  switch (relation) {
    case qiroSpatialRelIndexIntersects:
      return {box, nullptr};
    // The index keeps floats: a few rows beside the envelope pass it.
    case qiroSpatialRelEnvelopeIntersects:
      return {box, std::make_unique<EnvelopeTest>(box, longitudes)};
    case qiroSpatialRelRelation: {
      std::string pattern(matrix.begin(), matrix.end());
      if (pattern.size() != 9 || pattern.find_first_not_of("TF*012") != std::string::npos) {
        throw Failure{E_INVALIDARG, L"'" + matrix + L"' describes no relation."};
      }
      return {{-infinity, -infinity, infinity, infinity},
              std::make_unique<PatternTest>(*shape, std::move(pattern), longitudes)};
    }
    default:
      break;
  }
  for (const RelationOf& each : relations) {
    if (each.asked != relation) continue;
    const auto way = wayToExtent(geometry, brought.get(), rowReference);
    Shape own = way ? Shape::envelope(withSides(shapeOf(geometry)->extent(), *way->to)) : *shape;
    // The extent of a layer with a feature at (inf, inf) is endless, with which no shape can be compared.
    constexpr double far = 1e15;
    if (query<IEnvelope>(geometry))
      for (WKSPoint& at : own.xy) at = {std::clamp(at.X, -far, far), std::clamp(at.Y, -far, far)};
    return {box, std::make_unique<RelationTest>(own, box, each.relation, longitudes, way)};
  }
  throw Failure{E_INVALIDARG, L"Unknown spatial relation."};
}

}  // namespace qiro::store
