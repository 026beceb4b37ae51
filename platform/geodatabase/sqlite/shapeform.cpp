/*
 * Puts single lines and polygons into a whole of one where the column is declared for
 * MULTILINESTRING or MULTIPOLYGON, and passes other shapes on as they are. The first curve of each
 * kind is entered among the file's extensions; in such a column it also changes the declaration to
 * GEOMETRY, and from then on single shapes are no longer wrapped.
 */
#include "platform/geodatabase/sqlite/shapeform.h"

#include <cstring>

#include "platform/geometry/wkbtype.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

constexpr std::uint32_t kFirstCurve = 8, kToMulti = 3;  // from a kind to the whole of such
constexpr const char* kCurves[] = {"CIRCULARSTRING", "COMPOUNDCURVE", "CURVEPOLYGON", "MULTICURVE",
                                   "MULTISURFACE",   "CURVE",         "SURFACE"};
constexpr std::size_t kHead = 5;  // the order of the bytes, and the kind

std::uint32_t codeIn(std::string_view wkb) {
  std::uint32_t code = 0;
  std::memcpy(&code, wkb.data() + 1, sizeof code);
  return wkb[0] == 1 ? code : __builtin_bswap32(code);
}

}  // namespace

ShapeForm::ShapeForm(GeoPackageStore& store, const TableSchema& schema)
    : store_(store),
      table_(schema.name),
      column_(toUtf8(schema.info.fields[static_cast<std::size_t>(schema.info.shape)].name)),
      declared_(schema.declaredShapes) {
  if (declared_ == "MULTILINESTRING") single_ = 2;
  if (declared_ == "MULTIPOLYGON") single_ = 3;
}

std::string_view ShapeForm::fitted(std::string_view wkb, std::string& bytes) {
  if (wkb.size() < kHead + sizeof(std::uint32_t)) return wkb;
  const std::uint32_t code = codeIn(wkb), kind = wkbTypeOf(code).kind;
  // Before the comparison with single_, which this call may set to 0.
  if (kind >= kFirstCurve && !admitted_.contains(kind)) admit(kind);
  if (kind != single_) return wkb;
  // The marks for z and m in the code survive the addition: a line with z, 1002, becomes 1005.
  const std::uint32_t outer = code + kToMulti;
  const std::uint32_t count = wkb.size() > kHead + sizeof code ? 1 : 0;  // an empty one has no members
  // The new head says low byte first, whatever order the member has, as that carries its own.
  // `wkb` must not be a view into `bytes`, which is overwritten here before the member is
  // appended.
  bytes = '\1';
  bytes.append(reinterpret_cast<const char*>(&outer), sizeof outer);
  bytes.append(reinterpret_cast<const char*>(&count), sizeof count);
  return count == 0 ? bytes : bytes += wkb;
}

// SQLite does not change the type of a column; its documentation tells how the statement is written anew.
void ShapeForm::admit(std::uint32_t curve) {
  Database& database = store_.database();
  admitted_.insert(curve);
  // Kinds 8 to 14 have a name here, so 10 gives gpkg_geom_CURVEPOLYGON. Others are noted as
  // admitted, but nothing is written for them.
  if (curve - kFirstCurve >= std::size(kCurves)) return;
  store_.stopReaders();
  database
      .prepare(
          "INSERT OR IGNORE INTO gpkg_extensions VALUES (?, ?, ?, "
          "'http://www.geopackage.org/spec121/#extension_geometry_types', 'read-write')")
      .bind(1, Cell::text(table_))
      .bind(2, Cell::text(column_))
      .bind(3, Cell::text(std::string("gpkg_geom_") + kCurves[curve - kFirstCurve]))
      .run();
  if (single_ == 0) return;
  single_ = 0;
  const std::string before = identifier(column_) + " " + declared_, after = identifier(column_) + " GEOMETRY";
  database.prepare("UPDATE gpkg_geometry_columns SET geometry_type_name = 'GEOMETRY' WHERE table_name = ?")
      .bind(1, Cell::text(table_))
      .run();
  // The type stands in two places, in the GeoPackage's own table and in the statement that made
  // this one; both are changed, so that they go on telling the same.
  database.writeSchema([&] {
    database.prepare("UPDATE sqlite_schema SET sql = replace(sql, ?, ?) WHERE type = 'table' AND name = ?")
        .bind(1, Cell::text(before))
        .bind(2, Cell::text(after))
        .bind(3, Cell::text(table_))
        .run();
  });
}

}  // namespace qiro::store
