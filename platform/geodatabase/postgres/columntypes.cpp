/*
 * Translates between the server's names of types and the fields that callers see, by two tables.
 * Reading a column looks up its name in columnTypes and gets the field's type, its kind and the
 * binary form of its values; declaring a new column goes the other way, from the field to a name.
 * Both directions take the first entry that matches, so the order of the tables is part of their
 * meaning.
 */
#include "platform/geodatabase/postgres/columntypes.h"

#include <algorithm>

namespace qiro::store::postgres {
namespace {

// Whole numbers of 64 bits are doubles to callers: a 32-bit field would lose more of them.
struct ColumnType {
  std::string_view name;
  qiroFieldType type;
  Form form;
  ColumnKind kind = ColumnKind::plain;
  std::string_view sent = {};  // the type as which its values travel, where that is another one
};
// Of the entries that share a special kind, the first is the one that declaredType writes: a big
// integer becomes int8, and not oid, because int8 stands before it.
constexpr ColumnType columnTypes[] = {
    {"bool", qiroFieldTypeSmallInteger, Form::boolean, ColumnKind::boolean},
    {"int2", qiroFieldTypeSmallInteger, Form::int2},
    {"int4", qiroFieldTypeInteger, Form::int4},
    {"int8", qiroFieldTypeDouble, Form::int8, ColumnKind::bigInteger},
    {"float4", qiroFieldTypeSingle, Form::float4},
    {"float8", qiroFieldTypeDouble, Form::float8},
    {"oid", qiroFieldTypeDouble, Form::int8, ColumnKind::bigInteger, "int8"},
    {"numeric", qiroFieldTypeDouble, Form::decimal},
    {"money", qiroFieldTypeDouble, Form::decimal, ColumnKind::plain, "numeric"},
    {"text", qiroFieldTypeString, Form::text},
    {"varchar", qiroFieldTypeString, Form::text},
    {"bpchar", qiroFieldTypeString, Form::text, ColumnKind::plain, "text"},
    {"name", qiroFieldTypeString, Form::text},
    {"citext", qiroFieldTypeString, Form::text},
    {"json", qiroFieldTypeString, Form::text},
    {"jsonb", qiroFieldTypeString, Form::json},
    {"date", qiroFieldTypeDate, Form::day, ColumnKind::day},
    {"timestamp", qiroFieldTypeDate, Form::moment},
    {"timestamptz", qiroFieldTypeDate, Form::zoned, ColumnKind::moment, "text"},
    {"uuid", qiroFieldTypeGUID, Form::uuid},
    {"bytea", qiroFieldTypeBlob, Form::bytes},
    {"xml", qiroFieldTypeXML, Form::text},
    {"geometry", qiroFieldTypeGeometry, Form::shape},
    {"geography", qiroFieldTypeGeometry, Form::shape},
};

struct ShapeType {
  std::string_view name;
  qiroGeometryType type;
  std::uint32_t kind;  // in well-known binary; 0 for any
};
constexpr ShapeType shapeTypes[] = {
    // the first entry of a type is the one that new tables are given
    {"Point", qiroGeometryPoint, 1},
    {"MultiPoint", qiroGeometryMultipoint, 4},
    {"MultiLineString", qiroGeometryPolyline, 5},
    {"MultiPolygon", qiroGeometryPolygon, 6},
    {"Geometry", qiroGeometryAny, 0},
    {"LineString", qiroGeometryPolyline, 2},
    {"MultiCurve", qiroGeometryPolyline, 0},
    {"CircularString", qiroGeometryPolyline, 0},
    {"CompoundCurve", qiroGeometryPolyline, 0},
    {"Polygon", qiroGeometryPolygon, 3},
    {"CurvePolygon", qiroGeometryPolygon, 0},
    {"MultiSurface", qiroGeometryPolygon, 0},
    {"GeometryCollection", qiroGeometryBag, 0},
    {"PolyhedralSurface", qiroGeometryMultiPatch, 0},
};

// "PointZM", "POINTM" and "POINT" are all points.
const ShapeType* findShapeType(std::string_view name) {
  while (!name.empty() && (name.back() == 'Z' || name.back() == 'M')) name.remove_suffix(1);
  // Setting the bit 0x20 makes capital letters small, so "POINT" equals "Point". The suffixes are
  // cut off before this as capitals only.
  const auto same = [](char a, char b) { return (a | 0x20) == (b | 0x20); };
  const auto found = std::ranges::find_if(
      shapeTypes, [&](const ShapeType& each) { return std::ranges::equal(each.name, name, same); });
  return found == std::end(shapeTypes) ? nullptr : found;
}

}  // namespace

// A name that the table does not have counts as any shape, so such a column is not bound to one
// type.
qiroGeometryType shapeTypeNamed(std::string_view name) {
  const ShapeType* const found = findShapeType(name);
  return found ? found->type : qiroGeometryAny;
}
std::uint32_t shapeKindNamed(std::string_view name) {
  const ShapeType* const found = findShapeType(name);
  return found ? found->kind : 0;
}

// A type that the table does not know travels as text, which fits Form::other in readColumnType.
// One that is known but has no other type to travel as gives an empty name and the id 0.
SentType sentTypeOf(std::string_view type) {
  constexpr std::pair<std::string_view, std::uint32_t> numbers[] = {
      {"int8", kInt8Type}, {"text", kTextType}, {"numeric", 1700}};
  const auto found = std::ranges::find(columnTypes, type, &ColumnType::name);
  const std::string_view sent = found == std::end(columnTypes) ? "text" : found->sent;
  if (sent.empty()) return {};
  // The result is used without a test for the end, so each type that columnTypes names as sent
  // needs its number in this list.
  const auto number = std::ranges::find(numbers, sent, [](const auto& each) { return each.first; });
  return {"pg_catalog." + std::string(sent), number->second};
}

Form readColumnType(std::string_view type, std::int32_t modifier, FieldInfo& field) {
  const auto found = std::ranges::find(columnTypes, type, &ColumnType::name);
  const bool known = found != std::end(columnTypes);
  field.type = known ? found->type : qiroFieldTypeString;
  field.column = known ? found->kind : ColumnKind::plain;
  constexpr std::int32_t modifierHead = 4;
  // The server keeps the length of varchar(40) as 44, with 4 for the head of the value. Without a
  // limit the modifier is -1, and the field gets kAnyLength.
  const bool hasLength = (type == "varchar" || type == "bpchar") && modifier > modifierHead;
  if (field.type == qiroFieldTypeString) field.length = hasLength ? modifier - modifierHead : kAnyLength;
  return known ? found->form : Form::other;
}

std::string declaredType(const FieldInfo& field, const ShapeColumn& shape, std::int32_t reference) {
  if (field.column != ColumnKind::plain) {
    const auto kind = std::ranges::find(columnTypes, field.column, &ColumnType::kind);
    // The kind counts only while it agrees with the type of the field. A field marked as boolean
    // whose type is a double falls through to the switch and becomes double precision.
    if (kind != std::end(columnTypes) && kind->type == field.type) return std::string(kind->name);
  }
  switch (field.type) {
    case qiroFieldTypeSmallInteger:
      return "smallint";
    case qiroFieldTypeInteger:
      return "integer";
    case qiroFieldTypeSingle:
      return "real";
    case qiroFieldTypeDouble:
      return "double precision";
    case qiroFieldTypeDate:
      return "timestamp";
    case qiroFieldTypeOID:
      // BY DEFAULT lets an insert bring its own number, which ALWAYS would refuse; without one the
      // server counts on.
      return "bigint GENERATED BY DEFAULT AS IDENTITY";
    case qiroFieldTypeBlob:
    case qiroFieldTypeRaster:
      return "bytea";
    case qiroFieldTypeGUID:
    case qiroFieldTypeGlobalID:
      return "uuid";
    case qiroFieldTypeXML:
      return "text";
    case qiroFieldTypeGeometry: {
      // Several names share a type, and the first wins: a polyline with z and the reference 4326
      // gives "geometry(MultiLineStringZ, 4326)". A type that is not in the table becomes
      // Geometry.
      const auto type = std::ranges::find(shapeTypes, shape.type, &ShapeType::type);
      return "geometry(" + std::string(type == std::end(shapeTypes) ? "Geometry" : type->name) +
             (shape.z ? "Z" : "") + (shape.m ? "M" : "") + ", " + std::to_string(reference) + ")";
    }
    default:
      break;
  }
  // A field without a length gets varchar(255). The server refuses limits beyond kLongestDeclared,
  // so these become text, which has none.
  const std::int32_t length = field.length ? field.length : 255;
  return length > kLongestDeclared ? "text" : "varchar(" + std::to_string(length) + ")";
}

}  // namespace qiro::store::postgres
