/*
 * Translates column declarations into field types and back by searching constant tables from the
 * front, so the order of their entries decides which one is found. readColumnType splits a
 * declaration into name and length and looks the name up, while declaredType writes the
 * declaration for a field. isColumnFor and shapeTypeOf go both ways: they write what would be
 * declared for the remembered type, read that again and compare the result with the column that is
 * there.
 */
#include "platform/geodatabase/sqlite/columntypes.h"

#include <algorithm>
#include <cctype>

#include "platform/geodatabase/store/anylength.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// Columns of other programs, by the names that GeoPackage gives to types. Whole numbers of 64 bits are
// doubles to callers: a 32-bit field would lose more of them.
struct ColumnType {
  std::string_view name;
  qiroFieldType type;
  // Keeps apart names that share a field type, so that declaredType can find its way back to the
  // name.
  ColumnKind kind = ColumnKind::plain;
  // What a field gets when its declaration gives no length: kAnyLength for texts, 0 for the
  // others.
  std::int32_t length = 0;
};
constexpr ColumnType columnTypes[] = {
    // the first entry of a kind is the one that new tables are given
    {"BOOLEAN", qiroFieldTypeSmallInteger, ColumnKind::boolean},
    {"TINYINT", qiroFieldTypeSmallInteger},
    {"SMALLINT", qiroFieldTypeSmallInteger},
    {"MEDIUMINT", qiroFieldTypeInteger},
    {"INTEGER", qiroFieldTypeDouble, ColumnKind::bigInteger},
    {"INT", qiroFieldTypeDouble, ColumnKind::bigInteger},
    {"BIGINT", qiroFieldTypeDouble, ColumnKind::bigInteger},
    {"FLOAT", qiroFieldTypeSingle},
    {"DOUBLE", qiroFieldTypeDouble},
    {"DOUBLE PRECISION", qiroFieldTypeDouble},
    {"REAL", qiroFieldTypeDouble},
    {"NUMERIC", qiroFieldTypeDouble},
    {"DATE", qiroFieldTypeDate, ColumnKind::day},
    {"DATETIME", qiroFieldTypeDate},
    {"TIMESTAMP", qiroFieldTypeDate},
    {"BLOB", qiroFieldTypeBlob},
    {"TEXT", qiroFieldTypeString, ColumnKind::plain, kAnyLength},
};

struct ShapeType {
  std::string_view name;
  qiroGeometryType type;
};
constexpr ShapeType shapeTypes[] = {
    // the first entry of a type is the one that new tables are given
    {"POINT", qiroGeometryPoint},
    {"MULTIPOINT", qiroGeometryMultipoint},
    {"MULTILINESTRING", qiroGeometryPolyline},
    {"MULTIPOLYGON", qiroGeometryPolygon},
    {"GEOMETRY", qiroGeometryAny},
    {"LINESTRING", qiroGeometryPolyline},
    {"CURVE", qiroGeometryPolyline},
    {"MULTICURVE", qiroGeometryPolyline},
    {"CIRCULARSTRING", qiroGeometryPolyline},
    {"COMPOUNDCURVE", qiroGeometryPolyline},
    {"POLYGON", qiroGeometryPolygon},
    {"CURVEPOLYGON", qiroGeometryPolygon},
    {"SURFACE", qiroGeometryPolygon},
    {"MULTISURFACE", qiroGeometryPolygon},
    {"GEOMETRYCOLLECTION", qiroGeometryBag},
    {"POLYHEDRALSURFACE", qiroGeometryMultiPatch},
};

// Types of others, by what SQLite itself goes by: a word that they hold. A type that says nothing is unknown.
constexpr ColumnType otherTypes[] = {
    {"INT", qiroFieldTypeDouble, ColumnKind::bigInteger},
    {"CHAR", qiroFieldTypeString, ColumnKind::plain, kAnyLength},
    {"CLOB", qiroFieldTypeString, ColumnKind::plain, kAnyLength},
    {"TEXT", qiroFieldTypeString, ColumnKind::plain, kAnyLength},
    {"BLOB", qiroFieldTypeBlob},
    {"REAL", qiroFieldTypeDouble},
    {"FLOA", qiroFieldTypeDouble},
    {"DOUB", qiroFieldTypeDouble},
    {"DECIMAL", qiroFieldTypeDouble},
    {"NUMERIC", qiroFieldTypeDouble},
    {"NUMBER", qiroFieldTypeDouble},
};
// A shape column reads as a blob: no declaration gives qiroFieldTypeGeometry.
constexpr ColumnType unknownType{"", qiroFieldTypeUnknown}, shapeColumnType{"", qiroFieldTypeBlob};

// Whole names go before parts of names. "MEDIUMINT" must stay a 32-bit integer and "POINT" a
// shape, though both hold "INT" and would otherwise become doubles. "VARCHAR" is in neither of the
// first two tables and is found by "CHAR".
const ColumnType& typeNamed(const std::string& name) {
  if (const auto known = std::ranges::find(columnTypes, name, &ColumnType::name);
      known != std::end(columnTypes))
    return *known;
  if (std::ranges::find(shapeTypes, name, &ShapeType::name) != std::end(shapeTypes)) return shapeColumnType;
  // Where a name holds several of the words, the one that stands first in the table wins.
  const auto other = std::ranges::find_if(
      otherTypes, [&](const ColumnType& type) { return name.find(type.name) != std::string::npos; });
  return other == std::end(otherTypes) ? unknownType : *other;
}

}  // namespace

std::string upper(std::wstring_view text) {
  std::string result = toUtf8(text);
  std::ranges::transform(result, result.begin(), [](char c) {
    // Works on single bytes of UTF-8. Where char is signed, bytes above 127 are negative, and
    // toupper is undefined for those without the cast.
    return static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
  });
  return result;
}

// The name must be in capitals, as upper gives it. One that is not listed gives the same as
// "GEOMETRY", so a caller cannot tell the two apart.
qiroGeometryType shapeTypeNamed(const std::string& name) {
  const auto found = std::ranges::find(shapeTypes, name, &ShapeType::name);
  return found == std::end(shapeTypes) ? qiroGeometryAny : found->type;
}
// Several names share a type and the first is taken: a column declared as "LINESTRING" reads as a
// polyline, which is written as "MULTILINESTRING".
std::string shapeTypeName(qiroGeometryType type) {
  const auto found = std::ranges::find(shapeTypes, type, &ShapeType::type);
  return std::string(found == std::end(shapeTypes) ? "GEOMETRY" : found->name);
}

// "TEXT(40)" in two parts.
void readColumnType(std::wstring_view declared, FieldInfo& field) {
  // The tables have capitals only and are compared letter by letter.
  std::string name = upper(declared);
  std::int32_t length = 0;
  if (const std::size_t open = name.find('('); open != std::string::npos) {
    // atoi stops at the first sign that is no digit, and gives 0 where there is none.
    // "NUMERIC(10,2)" gives 10, which is dropped below because the type is no text.
    length = std::atoi(name.c_str() + open + 1);
    // What stands behind the bracket goes too: "INT(10) UNSIGNED" is looked up as "INT".
    name.resize(open);
  }
  while (name.ends_with(' ')) name.pop_back();
  const ColumnType& type = typeNamed(name);
  field.type = type.type;
  field.column = type.kind;
  // Only texts take the declared length, and only one above 0: "TEXT(40)" gets 40, while "TEXT"
  // and "TEXT(0)" get the length of the table's entry.
  field.length = length > 0 && type.type == qiroFieldTypeString ? length : type.length;
}

// Compares directly first, then by way of the declaration. A remembered GUID is declared as
// "TEXT(38)", which reads back as a text of 38: a column "TEXT(38)" therefore still fits it, and a
// column "TEXT(50)" does not.
bool isColumnFor(const FieldInfo& remembered, const FieldInfo& column) {
  const auto isLike = [&](const FieldInfo& field) {
    return field.type == column.type && (field.length == column.length || field.type != qiroFieldTypeString);
  };
  if (isLike(remembered)) return true;  // as nearly all are
  // What numbers the rows is told by the table alone, and which column has the shapes by its list.
  if (remembered.type == qiroFieldTypeOID || column.type == qiroFieldTypeOID ||
      column.type == qiroFieldTypeGeometry)
    return false;
  if (column.type == qiroFieldTypeUnknown) return true;  // it says nothing, and is empty
  FieldInfo wanted = remembered, made;
  wanted.column = column.column;
  readColumnType(fromUtf8(declaredType(wanted, {})), made);
  // It says nothing, and has texts: dates are such.
  if (column.type == qiroFieldTypeString && column.length == 0)
    return made.type == qiroFieldTypeString || made.type == qiroFieldTypeDate;
  return isLike(made);
}

qiroGeometryType shapeTypeOf(qiroGeometryType remembered, qiroGeometryType column, bool takesCurves) {
  // A type without a name of its own is written as "GEOMETRY", so it fits a column for any shape,
  // and the remembered type, which says more, is kept. Where the two do not fit, the column is
  // believed.
  const bool isMadeForIt =
      shapeTypeNamed(shapeTypeName(remembered)) == column || (takesCurves && column == qiroGeometryAny);
  return isMadeForIt ? remembered : column;
}

std::string declaredType(const FieldInfo& field, const ShapeColumn& shape) {
  if (field.column != ColumnKind::plain) {
    // The field type alone would lose the kind: a double of kind bigInteger becomes "INTEGER" here
    // and would be "DOUBLE" below. A kind that belongs to another field type is passed over.
    const auto kind = std::ranges::find(columnTypes, field.column, &ColumnType::kind);
    if (kind != std::end(columnTypes) && kind->type == field.type) return std::string(kind->name);
  }
  switch (field.type) {
    case qiroFieldTypeSmallInteger:
      return "SMALLINT";
    case qiroFieldTypeInteger:
      return "MEDIUMINT";
    case qiroFieldTypeSingle:
      return "FLOAT";
    case qiroFieldTypeDouble:
      return "DOUBLE";
    case qiroFieldTypeDate:
      return "DATETIME";
    case qiroFieldTypeOID:
      // In SQLite this makes the column the row's own number, and AUTOINCREMENT keeps the numbers
      // of deleted rows from being given out again.
      return "INTEGER PRIMARY KEY AUTOINCREMENT";
    case qiroFieldTypeGeometry:
      return shapeTypeName(shape.type);
    case qiroFieldTypeBlob:
    case qiroFieldTypeRaster:
      return "BLOB";
    case qiroFieldTypeGUID:
    case qiroFieldTypeGlobalID:
      return "TEXT(38)";
    case qiroFieldTypeXML:
      return "TEXT";
    default:
      break;
  }
  // A length of 0 becomes 255. kAnyLength is written without a number, which readColumnType turns
  // into kAnyLength again.
  const std::int32_t length = field.length ? field.length : 255;
  return length == kAnyLength ? "TEXT" : "TEXT(" + std::to_string(length) + ")";
}

}  // namespace qiro::store
