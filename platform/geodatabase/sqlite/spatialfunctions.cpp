/*
 * Gives a SQLite connection the functions that statements and triggers call on GeoPackage geometry
 * blobs: emptiness, sides of the box, reference id, type, and a comparison with a search box.
 * shapeOf reads the blob among a call's arguments, and the answer goes back through the context. A
 * call that sets no result answers NULL. The calls share only constant tables.
 */
#include "platform/geodatabase/sqlite/spatialfunctions.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstring>

#include "platform/geodatabase/sqlite/columntypes.h"
#include "platform/geodatabase/sqlite/letterfunctions.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geometry/wkbtype.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// NULL and a blob of no bytes both come as a null pointer and give a default ShapeBlob. The length
// is asked after the pointer, since fetching the blob may convert the value.
ShapeBlob shapeOf(sqlite3_value* value) {
  const auto* bytes = static_cast<const char*>(sqlite3_value_blob(value));
  if (!bytes) return {};
  return readShapeBlob({bytes, static_cast<std::size_t>(sqlite3_value_bytes(value))});
}

// For what is no valid shape the answer is NULL, not 0: NOT of it is NULL again, so a trigger that
// asks for NOT ST_IsEmpty does not fire.
void isEmpty(sqlite3_context* context, int, sqlite3_value** values) {
  const ShapeBlob shape = shapeOf(values[0]);
  if (!shape.valid) return sqlite3_result_null(context);
  sqlite3_result_int(context, shape.empty);
}

template <double Box::*side>
void sideOf(sqlite3_context* context, int, sqlite3_value** values) {
  const ShapeBlob shape = shapeOf(values[0]);
  if (shape.empty) return sqlite3_result_null(context);
  sqlite3_result_double(context, shape.box.*side);
}

void meets(sqlite3_context* context, int, sqlite3_value** values) {
  const ShapeBlob shape = shapeOf(values[0]);
  const bool meeting = !shape.empty && shape.box.XMin <= sqlite3_value_double(values[3]) &&
                       shape.box.XMax >= sqlite3_value_double(values[1]) &&
                       shape.box.YMin <= sqlite3_value_double(values[4]) &&
                       shape.box.YMax >= sqlite3_value_double(values[2]);
  sqlite3_result_int(context, meeting);
}

// The blob with another reference id in its header.
void withReference(sqlite3_context* context, int, sqlite3_value** values) {
  const ShapeBlob shape = shapeOf(values[0]);
  if (!shape.valid) return sqlite3_result_value(context, values[0]);
  std::string blob;
  // A header without a box has 8 bytes. A point of 21 bytes in a blob of 61 leaves 40, so it had a
  // box and gets one again; in a blob of 29 it leaves 8 and gets none.
  const bool hadBox = static_cast<std::size_t>(sqlite3_value_bytes(values[0])) - shape.wkb.size() > 8;
  appendShapeHeader(blob, sqlite3_value_int(values[1]), shape.box, hadBox);
  blob += shape.wkb;
  sqlite3_result_blob64(context, blob.data(), blob.size(), SQLITE_TRANSIENT);
}

void referenceOf(sqlite3_context* context, int, sqlite3_value** values) {
  if (const ShapeBlob shape = shapeOf(values[0]); shape.valid) sqlite3_result_int(context, shape.reference);
}

// The types of GeoPackage by their numbers in well-known binary, each with the one above it: a column takes what is
// its own type or below it.
struct Type {
  std::string_view name, above;
};
// The place in this list is the number in well-known binary, from 0 for GEOMETRY to 14 for
// SURFACE, so the order must stay. typeOf passes the names without a length: they must end in
// zero.
constexpr Type types[] = {{"GEOMETRY", ""},
                          {"POINT", "GEOMETRY"},
                          {"LINESTRING", "CURVE"},
                          {"POLYGON", "CURVEPOLYGON"},
                          {"MULTIPOINT", "GEOMETRYCOLLECTION"},
                          {"MULTILINESTRING", "MULTICURVE"},
                          {"MULTIPOLYGON", "MULTISURFACE"},
                          {"GEOMETRYCOLLECTION", "GEOMETRY"},
                          {"CIRCULARSTRING", "CURVE"},
                          {"COMPOUNDCURVE", "CURVE"},
                          {"CURVEPOLYGON", "SURFACE"},
                          {"MULTICURVE", "GEOMETRYCOLLECTION"},
                          {"MULTISURFACE", "GEOMETRYCOLLECTION"},
                          {"CURVE", "GEOMETRY"},
                          {"SURFACE", "GEOMETRY"}};

void typeOf(sqlite3_context* context, int, sqlite3_value** values) {
  const std::string_view wkb = shapeOf(values[0]).wkb;
  std::uint32_t word = 0;
  if (wkb.size() < 1 + sizeof word) return;
  std::memcpy(&word, wkb.data() + 1, sizeof word);
  // The first byte is 1 for little-endian; any other has the word swapped, which counts on a
  // little-endian machine.
  const std::uint32_t kind = wkbTypeOf(wkb[0] == 1 ? word : __builtin_bswap32(word)).kind;
  if (kind < std::size(types)) sqlite3_result_text(context, types[kind].name.data(), -1, SQLITE_STATIC);
}

void isAssignable(sqlite3_context* context, int, sqlite3_value** values) {
  const std::string column = upper(fromUtf8(textOf(values[0])));
  std::string type = upper(fromUtf8(textOf(values[1])));
  // Climbs towards the root: POLYGON for a column of MULTIPOLYGON goes by CURVEPOLYGON, SURFACE
  // and GEOMETRY to the empty name, which answers 0. An unknown type gets there at once.
  while (type != column && !type.empty()) {
    const auto own = std::ranges::find(types, std::string_view(type), &Type::name);
    type = own == std::end(types) ? "" : own->above;
  }
  sqlite3_result_int(context, !type.empty());
}

struct Function {
  const char* name;
  int arguments;
  void (*call)(sqlite3_context*, int, sqlite3_value**);
};
constexpr Function functions[] = {
    {"ST_IsEmpty", 1, isEmpty},
    {"ST_MinX", 1, sideOf<&Box::XMin>},
    {"ST_MaxX", 1, sideOf<&Box::XMax>},
    {"ST_MinY", 1, sideOf<&Box::YMin>},
    {"ST_MaxY", 1, sideOf<&Box::YMax>},
    // Triggers of others ask for these.
    {"ST_SRID", 1, referenceOf},
    {"ST_GeometryType", 1, typeOf},
    {"GPKG_IsAssignable", 2, isAssignable},
    {"qiro_meets", 5, meets},
    {"qiro_with_reference", 2, withReference},
};

}  // namespace

void registerSpatialFunctions(sqlite3* handle) {
  // SQLITE_INNOCUOUS lets triggers call these even where trusted_schema is off. SQLite keeps
  // functions per connection, so each handle needs its own registration.
  constexpr int flags = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS;
  for (const Function& function : functions) {
    sqlite3_create_function_v2(handle, function.name, function.arguments, flags, nullptr, function.call,
                               nullptr, nullptr, nullptr);
  }
}

}  // namespace qiro::store
