/*
 * Finds out which kind, system and coordinates the shapes of a table have, and makes the SQL by
 * which they are read, searched and written. `readShapeColumn` asks the column's type first, then
 * rules, then a sample of rows, and leaves what it learns in the `ServerSchema`, which the other
 * functions read. A column without a declaration but with a known system also gets a
 * `SystemsOfShapes`, shared by those who hold the schema and guarded by its own mutex. Searches go
 * through `isPlacedByIndex` or `placedShape`, which may send a question to the server;
 * `inSystemOfRow` makes the way back for writing.
 */
#include "platform/geodatabase/postgres/shapecolumn.h"

#include <algorithm>

#include "platform/geodatabase/postgres/momentarytruth.h"
#include "platform/geodatabase/postgres/references.h"

namespace qiro::store::postgres {
namespace {

// In well-known binary; 0 for others.
std::uint32_t curveNamed(std::string_view type) {
  // The order counts: the place in the list plus 9 is the code, so "CompoundCurve" gives 9 and
  // "MultiSurface" 12. Only the beginning is compared, so a name with Z or M behind it is found
  // too.
  constexpr std::string_view curves[] = {"CompoundCurve", "CurvePolygon", "MultiCurve", "MultiSurface"};
  for (std::uint32_t i = 0; i < std::size(curves); ++i)
    if (type.starts_with(curves[i])) return i + 9;
  return 0;
}

// A kind of shapes by the server's name for it, the number of their system, and how many coordinates they
// have.
void declare(const AnswerRow& row, ServerSchema& schema) {
  // Both questions that end here must select type, system and number of coordinates in this order,
  // as the columns are read by position.
  const std::string type = row.utf8(0);
  const std::int64_t dimensions = row.integer(2);
  schema.shape.type = shapeTypeNamed(type);
  // Three coordinates may mean a height or a measure, and only the last letter tells: "PointM"
  // with 3 sets `m` alone, "Point" with 3 sets `z` alone, and 4 sets both. The `| 0x20` makes the
  // letter small.
  schema.shape.m = dimensions == 4 || (dimensions == 3 && (type.back() | 0x20) == 'm');
  schema.shape.z = dimensions == 4 || (dimensions == 3 && !schema.shape.m);
  schema.shapeForm = {
      shapeKindNamed(type), static_cast<std::int32_t>(row.integer(1)), true, schema.shape.z, schema.shape.m,
      curveNamed(type)};
}

void readDeclaration(Connection& connection, std::int64_t modifier, ServerSchema& schema) {
  const std::string& postgis = connection.postgis();
  const Answer found = connection.ask("SELECT " + postgis + "postgis_typmod_type($1), " + postgis +
                                          "postgis_typmod_srid($1), " + postgis + "postgis_typmod_dims($1)",
                                      {modifier});
  declare(found[0], schema);
}

// Older tables say by rules for their rows what later ones say by the type of the column. PostGIS reads
// them, and looks at those of all tables.
bool readRules(Connection& connection, ServerSchema& schema) {
  const FieldInfo& field = schema.info.fields[static_cast<std::size_t>(schema.info.shape)];
  // A row counts only with a known system and when the table has some check constraint. Otherwise
  // nothing is found and the caller looks at the shapes instead.
  const Answer found = connection.ask(
      "SELECT type, srid, coord_dimension FROM " + connection.postgis() +
          "geometry_columns WHERE f_table_schema = $1 AND f_table_name = $2 AND f_geometry_column = $3 AND srid > 0 "
          "AND EXISTS (SELECT FROM pg_constraint WHERE conrelid = $4 AND contype = 'c')",
      {schema.name.owner, schema.name.table, field.name, schema.name.id});
  if (found.empty()) return false;
  declare(found[0], schema);
  return true;
}

// The first shapes tell what the others are like, and of a view, which may have to compute them, one does.
void readShapes(Connection& connection, const std::string& column, ServerSchema& schema) {
  const std::string& postgis = connection.postgis();
  const char* const most = schema.name.kind == "TABLE" ? "10000" : "1";
  // `mode` passes over nulls, so `nullif` keeps shapes without a system from being counted: of 0,
  // 0 and 25832 the answer is 25832. In the flags 2 stands for heights and 1 for measures, and one
  // shape that has them is enough. Aggregates give one row even for an empty table, so `found[0]`
  // is there.
  const Answer found = connection.look(
      "SELECT mode() WITHIN GROUP (ORDER BY nullif(srid, 0)), bool_or(flags & 2 <> 0), bool_or(flags & 1 <> "
      "0) FROM (SELECT " +
      postgis + "ST_SRID(" + column + ") AS srid, " + postgis + "ST_Zmflag(" + column + ") AS flags FROM " +
      schema.name.quoted() + " WHERE " + column + " IS NOT NULL LIMIT " + most + ") shapes");
  const AnswerRow row = found[0];
  schema.shape.type = qiroGeometryAny;
  schema.shape.z = row.truth(1);
  schema.shape.m = row.truth(2);
  schema.shapeForm = {.kind = 0, .reference = static_cast<std::int32_t>(row.integer(0))};
}

// A shape in the system of the table. One that has none is taken to be in it.
std::string inSystemOfTable(const ServerSchema& schema, const std::string& column) {
  const std::string reference = std::to_string(schema.shapeForm.reference);
  // Shapes with system 0 must not reach `ST_Transform`, which fails without a system to start
  // from. With 4326 for the table, those in 0 and 4326 pass as they are and one in 3857 is
  // transformed.
  return "CASE WHEN " + schema.postgis + "ST_SRID(" + column + ") IN (0, " + reference + ") THEN " + column +
         " ELSE " + schema.postgis + "ST_Transform(" + column + ", " + reference + ") END";
}

}  // namespace

void readShapeColumn(References& references, Connection& connection, const ShapeDeclaration& declaration,
                     ServerSchema& schema) {
  ServerColumn& column = schema.columns[static_cast<std::size_t>(schema.info.shape)];
  schema.postgis = connection.postgis();
  schema.isGeography = declaration.isGeography;
  schema.shapeValue = column.name + (declaration.isGeography ? "::" + schema.postgis + "geometry" : "");
  // A negative modifier means that the type of the column says nothing more. Only then are the
  // rules asked, and the shapes only when these give nothing either.
  const bool hasRules = declaration.modifier < 0 && !declaration.isGeography && readRules(connection, schema);
  if (declaration.modifier >= 0)
    readDeclaration(connection, declaration.modifier, schema);
  else if (!hasRules && column.mayRead)
    readShapes(connection, schema.shapeValue, schema);
  // Geographies without a stated system are in 4326 for PostGIS. This must come before
  // `schema.shapeForm.reference` is used below.
  if (declaration.isGeography && schema.shapeForm.reference == 0) schema.shapeForm.reference = 4326;
  schema.isDeclared = declaration.modifier >= 0 || declaration.isGeography || hasRules;

  // Without a declaration each row may have a system of its own, but with 0 for the table there is
  // none to bring them to. Then `systems` stays null, which `isPlacedByIndex` takes as a yes.
  const bool mayDiffer = !schema.isDeclared && schema.shapeForm.reference > 0;
  const std::string brought = mayDiffer ? inSystemOfTable(schema, column.name) : column.name;
  if (mayDiffer) schema.systems = std::make_shared<SystemsOfShapes>("(" + brought + ")");
  column.read = schema.postgis + "ST_AsBinary(" + brought + ")";
  schema.info.shapeReference = schema.shapeForm.reference;
  schema.shape.reference = references.read(connection, schema.shapeForm.reference);
}

bool SystemsOfShapes::differ(Session& session, const ServerSchema& schema) {
  constexpr int restBetweenLooks = 20;  // times as long as a look takes
  using Clock = std::chrono::steady_clock;
  // Held during the questions too: other threads wait for this answer instead of starting the same
  // long look.
  const std::lock_guard lock(mutex_);
  // A yes is final for this object, since nothing sets `differ_` back. A no holds until
  // `nextLook_`.
  if (differ_ || Clock::now() < nextLook_) return differ_;
  const auto ask = [&](const std::string& sql) { return session.connection().look(sql)[0].integer(0); };
  const std::int64_t changes =
      ask("SELECT pg_stat_get_db_tuples_inserted(oid) + pg_stat_get_db_tuples_updated(oid) FROM pg_database "
          "WHERE datname = current_database()");
  const auto begin = Clock::now();
  // The count was taken before the look, so rows that come during it raise the next count and are
  // looked for then. The first call always looks, as `changes_` starts at -1; with an equal count
  // the old answer stands.
  if (std::exchange(changes_, changes) != changes)
    differ_ = ask("SELECT EXISTS (SELECT 1 FROM " + schema.name.quoted() + " WHERE " + schema.postgis +
                  "ST_SRID(" + schema.shapeValue + ") NOT IN (0, " +
                  std::to_string(schema.shapeForm.reference) + "))::int") != 0;
  const auto end = Clock::now();
  // After a look of 3 seconds the next one waits for 60; after a very short one it waits for
  // `trust`.
  nextLook_ = end + std::max<Clock::duration>(trust, restBetweenLooks * (end - begin));
  return differ_;
}

const std::string& placedShape(Session& session, const ServerSchema& schema) {
  // `systems` may be null, but never where it is used here: then `isPlacedByIndex` has said yes.
  // The reference points into the schema or its `systems`, so the schema must outlive it.
  return isPlacedByIndex(session, schema) ? schema.shapeValue : schema.systems->broughtShape();
}
bool isPlacedByIndex(Session& session, const ServerSchema& schema) {
  return !schema.systems || !schema.systems->differ(session, schema);
}

std::string inSystemOfRow(const ServerSchema& schema, const std::string& table, const std::string& given) {
  // A declared column has one system for all rows, so there is nothing to bring back.
  if (schema.isDeclared) return given;
  const std::string old = table + "." + schema.columns[static_cast<std::size_t>(schema.info.shape)].name;
  // Here all shapes have heights when some have.
  const std::string value = !schema.shape.z
                                ? given
                                : "CASE WHEN " + schema.postgis + "ST_ZMax(" + given +
                                      ") OPERATOR(pg_catalog.=) 'NaN'::pg_catalog.float8 THEN " +
                                      schema.postgis + "ST_Force2D(" + given + ") ELSE " + given + " END";
  const std::string system = schema.postgis + "ST_SRID(" + old + ")";
  const std::string same = std::to_string(schema.shapeForm.reference);
  // Without an old shape `system` is null, and `coalesce` lets the new one in as it is. Where one
  // side has system 0 nothing can be computed, so the shape only gets the other number and keeps
  // its coordinates. Otherwise it is transformed: with 4326 for the table and an old shape in
  // 3857, the new one goes to 3857. Operators are written with their schema so that the search
  // path cannot change their meaning.
  return "CASE WHEN coalesce(" + system + " OPERATOR(pg_catalog.=) " + same + ", true) THEN " + value +
         " WHEN " + system + " OPERATOR(pg_catalog.=) 0 OR " + same + " OPERATOR(pg_catalog.=) 0 THEN " +
         schema.postgis + "ST_SetSRID(" + value + ", " + system + ") ELSE " + schema.postgis +
         "ST_Transform(" + value + ", " + system + ") END";
}

}  // namespace qiro::store::postgres
