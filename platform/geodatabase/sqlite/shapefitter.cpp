/*
 * Rewrites a shape's bytes so that their kind agrees with what the column is declared for, and
 * wraps them in a header with the column's reference. Each shape is first stripped of missing z
 * and m and of needless curve types, then a single one is put into a whole or the only member is
 * taken out of it. A curve that remains is registered in the file, which can change the column's
 * declaration and with it how later shapes are treated. The results are views into buffers that
 * the next shape overwrites, so each has to be used before that.
 */
#include "platform/geodatabase/sqlite/shapefitter.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/com/losses.h"
#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/geodatabase/store/shapeblob.h"
#include "platform/geometry/wkb.h"
#include "platform/geometry/wkbtype.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

constexpr std::uint32_t kFirstCurve = 8, kToMulti = 3;  // from a kind to the whole of such
constexpr const char* kCurves[] = {"CIRCULARSTRING", "COMPOUNDCURVE", "CURVEPOLYGON", "MULTICURVE",
                                   "MULTISURFACE",   "CURVE",         "SURFACE"};
constexpr std::size_t kHead = 5;  // the order of the bytes, and the kind

// Copied instead of read through a pointer, as the words lie at odd places such as 1 and 5. The
// swap supposes a machine that has the low byte first.
std::uint32_t wordAt(std::string_view wkb, std::size_t place) {
  std::uint32_t word = 0;
  std::memcpy(&word, wkb.data() + place, sizeof word);
  return wkb[0] == 1 ? word : __builtin_bswap32(word);
}
std::uint32_t codeIn(std::string_view wkb) { return wordAt(wkb, 1); }

}  // namespace

ShapeFitter::ShapeFitter(GeoPackageStore& store, const TableSchema& schema)
    : store_(store),
      table_(schema.name),
      column_(toUtf8(schema.info.fields[static_cast<std::size_t>(schema.info.shape)].name)),
      declared_(schema.declaredShapes),
      mayLackZ_(schema.shape.mayLackZ),
      mayLackM_(schema.shape.mayLackM),
      reference_(schema.referenceId) {
  const auto isOneOf = [&](std::initializer_list<const char*> names) {
    return std::ranges::find(names, declared_) != names.end();
  };
  // Kinds count 2 for lines and 3 for polygons, their wholes 5 and 6. A POLYGON column thus gets
  // whole_ 6 and takes members out, a MULTIPOLYGON column gets single_ 3 and puts them in. No
  // declaration sets both.
  if (isOneOf({"LINESTRING", "CURVE", "COMPOUNDCURVE"})) whole_ = 2 + kToMulti;
  if (isOneOf({"POLYGON", "SURFACE", "CURVEPOLYGON"})) whole_ = 3 + kToMulti;
  if (isOneOf({"MULTILINESTRING", "MULTICURVE"})) single_ = 2;
  if (isOneOf({"MULTIPOLYGON", "MULTISURFACE"})) single_ = 3;
  takesCurves_ = !isOneOf({"LINESTRING", "POLYGON", "MULTILINESTRING", "MULTIPOLYGON"});
}

Cell ShapeFitter::stored(const Cell& cell, Box& box) {
  const ShapeBlob shape = readShapeBlob(cell.data);
  if (!shape.valid) throw Failure{E_INVALIDARG, L"The shape is damaged."};
  const std::string_view wkb = fitted(shape.wkb, fitted_);
  box = shape.box;
  // The same start means that the bytes were neither rewritten nor cut, for a member taken out
  // begins 9 bytes later. Only then, and with the right reference, can the caller's cell go on
  // without a copy.
  if (shape.reference == reference_ && wkb.data() == shape.wkb.data()) return cell;
  patched_.clear();
  // A header without a box has 8 bytes. Whatever is longer had one, and the new header gets one
  // too.
  appendShapeHeader(patched_, reference_, shape.box, cell.data.size() - shape.wkb.size() > 8);
  patched_ += wkb;
  return Cell::bytes(patched_);
}

// Without values for z or m that are all missing, where the column wants none, and without the type of a curve where it
// takes plain shapes and there is no arc.
std::string_view ShapeFitter::plain(std::string_view wkb, std::string& bytes) const {
  const auto isMissing = [](const std::vector<double>& values) {
    return std::ranges::all_of(values, [](double value) { return std::isnan(value); });
  };
  const WkbType type = wkbTypeOf(codeIn(wkb));
  const bool isCurve = type.kind >= kFirstCurve;
  Shape shape;
  // Decides by the type alone, so that most shapes need not be parsed when nothing could be
  // dropped from them.
  if (isCurve ? takesCurves_ : !(type.z && mayLackZ_) && !(type.m && mayLackM_)) return wkb;
  // In an empty shape all values count as missing, since there are none; without this test a plain
  // one would lose its z and m here. Empty curves go on, to lose their curve type.
  if (!readWkb(wkb, shape) || (shape.isEmpty() && !isCurve)) return wkb;
  const bool keepsZ = shape.hasZ && !(mayLackZ_ && isMissing(shape.z));
  const bool keepsM = shape.hasM && !(mayLackM_ && isMissing(shape.m));
  if (!isCurve && keepsZ == shape.hasZ && keepsM == shape.hasM) return wkb;
  shape.setAware(keepsZ, keepsM, false);
  bytes.clear();
  appendWkb(shape, bytes, type.kind > kToMulti);
  return bytes;
}

std::string_view ShapeFitter::fitted(std::string_view given, std::string& bytes) {
  if (given.size() < kHead + sizeof(std::uint32_t)) return given;
  const std::string_view wkb = plain(given, bytes);
  const std::uint32_t code = codeIn(wkb), kind = wkbTypeOf(code).kind;
  // Has to come before the kinds are compared below: it may set single_ to 0, after which nothing
  // is wrapped any more.
  if (kind >= kFirstCurve && !admitted_.contains(kind)) admit(kind);
  const std::uint32_t parts = kind == whole_ ? wordAt(wkb, kHead) : 0;
  if (parts > 1) {
    Losses::countRow(L"written with several parts, though '" + fromUtf8(column_) +
                     L"' is declared for a single " + fromUtf8(declared_));
    return wkb;
  }
  // Behind the 9 bytes of order, kind and count lies the member, complete with an order and a kind
  // of its own.
  if (parts == 1) return wkb.substr(kHead + sizeof code);
  if (kind != single_ && kind != whole_) return wkb;
  // Adding to the whole code keeps its marks for z and m: a polygon with z, 1003, becomes 1006. An
  // empty whole of kind 6 becomes an empty polygon, 3, with a count of 0.
  const std::uint32_t outer = kind == whole_ ? code - kToMulti : code + kToMulti;
  // An empty one has no members.
  const std::uint32_t count = kind == single_ && wkb.size() > kHead + sizeof code ? 1 : 0;
  std::string head(1, '\1');
  head.append(reinterpret_cast<const char*>(&outer), sizeof outer);
  head.append(reinterpret_cast<const char*>(&count), sizeof count);
  if (count != 0) head += wkb;  // which may lie in `bytes`
  return bytes = std::move(head);
}

// SQLite does not change the type of a column; its documentation tells how the statement is written anew.
void ShapeFitter::admit(std::uint32_t curve) {
  Database& database = store_.database();
  // Noted first, so that each kind is handled once by this fitter. Another fitter may have entered
  // it before, which the insert ignores.
  admitted_.insert(curve);
  if (curve - kFirstCurve >= std::size(kCurves)) return;
  store_.stopReaders();
  needExtensions(database);
  database
      .prepare(
          "INSERT OR IGNORE INTO gpkg_extensions VALUES (?, ?, ?, "
          "'http://www.geopackage.org/spec121/#extension_geometry_types', 'read-write')")
      .bind(1, Cell::text(table_))
      .bind(2, Cell::text(column_))
      .bind(3, Cell::text(std::string("gpkg_geom_") + kCurves[curve - kFirstCurve]))
      .run();
  // MULTICURVE and MULTISURFACE end here: they take curves as declared, and go on wrapping single
  // shapes.
  if (single_ == 0 || takesCurves_) return;
  single_ = 0;
  // The name is searched together with the type, so that another column of the same type in the
  // statement keeps its own.
  const std::string before = identifier(column_) + " " + declared_, after = identifier(column_) + " GEOMETRY";
  database.prepare("UPDATE gpkg_geometry_columns SET geometry_type_name = 'GEOMETRY' WHERE table_name = ?")
      .bind(1, Cell::text(table_))
      .run();
  database.writeSchema([&] {
    database.prepare("UPDATE sqlite_schema SET sql = replace(sql, ?, ?) WHERE type = 'table' AND name = ?")
        .bind(1, Cell::text(before))
        .bind(2, Cell::text(after))
        .bind(3, Cell::text(table_))
        .run();
  });
}

}  // namespace qiro::store
