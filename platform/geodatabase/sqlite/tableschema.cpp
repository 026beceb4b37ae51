#include "platform/geodatabase/sqlite/tableschema.h"

#include "platform/geodatabase/sqlite/columntypes.h"
#include "platform/geodatabase/sqlite/referencesettings.h"
#include "platform/geodatabase/store/utf8.h"

namespace qiro::store {
namespace {

void readShapeColumn(GeoPackageStore& store, TableSchema& schema) {
  if (!store.database().hasTable("gpkg_geometry_columns")) return;
  Statement columns = store.database().prepare(
      "SELECT column_name, geometry_type_name, srs_id, z, m FROM gpkg_geometry_columns "
      "WHERE lower(table_name) = lower(?)");
  if (!columns.bind(1, Cell::text(schema.name)).step()) return;
  TableInfo& info = schema.info;
  info.shape = info.find(columns.text(0));
  if (info.shape < 0) return;
  schema.referenceId = info.shapeReference = static_cast<std::int32_t>(columns.integer(2));
  schema.shape = {shapeTypeNamed(upper(columns.text(1))), columns.integer(3) != 0, columns.integer(4) != 0,
                  withReferenceSettings(store, info.name, store.reference(schema.referenceId))};
  FieldInfo& field = info.fields[static_cast<std::size_t>(info.shape)];
  field.type = qiroFieldTypeGeometry;
  field.length = 0;
  field.required = true;
}

// SQLite has no way to rename an index: those with the table's name in theirs are made anew.
void renameIndexes(Database& database, const std::string& table, const std::string& newTable) {
  const std::string prefix = indexPrefix(table);
  std::vector<std::pair<std::string, std::string>> indexes;  // names and statements
  Statement list =
      database.prepare("SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND tbl_name = ?");
  list.bind(1, Cell::text(newTable));
  while (list.step()) {
    const std::string_view name = list.cell(0).data;
    if (name.starts_with(prefix)) indexes.emplace_back(name, list.cell(1).data);
  }
  list.reset();
  for (auto& [name, statement] : indexes) {
    const std::string quoted = identifier(name);
    const std::size_t at = statement.find(quoted);
    if (at == std::string::npos) continue;
    statement.replace(at, quoted.size(), identifier(indexPrefix(newTable) + name.substr(prefix.size())));
    database.run("DROP INDEX " + quoted);
    database.run(statement);
  }
}

}  // namespace

std::string TableSchema::rtree() const {
  return "rtree_" + name + "_" + toUtf8(info.fields[static_cast<std::size_t>(info.shape)].name);
}

SpatialIndexNames indexNames(const TableSchema& schema) {
  return {schema.name, toUtf8(schema.info.fields[static_cast<std::size_t>(schema.info.shape)].name),
          toUtf8(schema.info.fields[static_cast<std::size_t>(schema.info.oid)].name)};
}

TableSchema readTableSchema(GeoPackageStore& store, std::wstring_view name) {
  Database& database = store.database();
  TableSchema schema;
  Statement find = database.prepare(
      "SELECT name FROM sqlite_schema WHERE type IN ('table','view') AND lower(name) = lower(?)");
  if (!find.bind(1, name).step() || isSystemTable(toUtf8(find.text(0)))) {
    throw Failure{STG_E_FILENOTFOUND,
                  L"There is no table '" + std::wstring(name) + L"' in '" + store.path() + L"'."};
  }
  schema.info.name = find.text(0);
  schema.name = toUtf8(schema.info.name);
  schema.oid = "rowid";

  Statement columns = database.prepare("SELECT name, type, \"notnull\", pk FROM pragma_table_info(?)");
  columns.bind(1, Cell::text(schema.name));
  while (columns.step()) {
    FieldInfo field;
    field.name = columns.text(0);
    field.nullable = columns.integer(2) == 0;
    readColumnType(columns.text(1), field);
    if (columns.integer(3) == 1 && upper(columns.text(1)) == "INTEGER" && schema.info.oid < 0) {
      field.type = qiroFieldTypeOID;
      field.nullable = field.editable = false;
      field.required = true;
      schema.info.oid = static_cast<std::int32_t>(schema.info.fields.size());
      schema.oid = identifier(field.name);
    }
    schema.columns.push_back(identifier(field.name));
    schema.info.fields.push_back(std::move(field));
  }
  readShapeColumn(store, schema);
  if (store.hasOwnTables()) readOwnSchema(store, schema);
  if (schema.info.shape >= 0) {
    schema.info.fields[static_cast<std::size_t>(schema.info.shape)].geometry = definitionOf(schema.shape);
    schema.hasSpatialIndex = schema.info.oid >= 0 && database.hasTable(schema.rtree());
  }
  return schema;
}

std::string columnDeclaration(const FieldInfo& field, const ShapeColumn& shape) {
  std::string text = identifier(field.name) + " " + declaredType(field, shape);
  const bool isId = field.type == qiroFieldTypeOID;
  if (isId || (!field.nullable && field.type != qiroFieldTypeGeometry)) text += " NOT NULL";
  return text;
}

void writeTableSchema(GeoPackageStore& store, const TableInfo& info) {
  Database& database = store.database();
  const FieldInfo* shapeField = info.shape < 0 ? nullptr : &info.fields[static_cast<std::size_t>(info.shape)];
  const ShapeColumn shape = shapeField ? shapeColumnOf(shapeField->geometry.get()) : ShapeColumn{};

  std::string columns;
  for (const FieldInfo& field : info.fields) {
    columns += (columns.empty() ? "" : ", ") + columnDeclaration(field, shape);
  }
  database.run("CREATE TABLE " + identifier(info.name) + " (" + columns + ")");

  const std::int64_t reference = shapeField ? store.referenceId(shape.reference.get()) : 0;
  Statement contents = database.prepare(
      "INSERT INTO gpkg_contents (table_name, data_type, identifier, srs_id) VALUES (?, ?, ?, ?)");
  contents.bind(1, info.name).bind(2, Cell::text(shapeField ? "features" : "attributes")).bind(3, info.name);
  if (shapeField) contents.bind(4, reference);
  contents.run();

  if (shapeField) {
    const std::string type = shapeTypeName(shape.type);
    database.prepare("INSERT INTO gpkg_geometry_columns VALUES (?, ?, ?, ?, ?, ?)")
        .bind(1, info.name)
        .bind(2, shapeField->name)
        .bind(3, Cell::text(type))
        .bind(4, reference)
        .bind(5, std::int64_t{shape.z})
        .bind(6, std::int64_t{shape.m})
        .run();
    createSpatialIndex(database, {toUtf8(info.name), toUtf8(shapeField->name),
                                  toUtf8(info.fields[static_cast<std::size_t>(info.oid)].name)});
  }
  writeOwnSchema(store, info);
  if (shapeField) writeReferenceSettings(store, info.name, shape.reference.get());
}

void renameTable(GeoPackageStore& store, std::wstring_view name, std::wstring_view newName) {
  Database& database = store.database();
  const TableSchema schema = readTableSchema(store, name);
  const std::string newTable = toUtf8(newName);
  if (!schema.hasSpatialIndex) {
    database.run("ALTER TABLE " + identifier(schema.name) + " RENAME TO " + identifier(newTable));
    return renameIndexes(database, schema.name, newTable);
  }
  const SpatialIndexNames names = indexNames(schema);
  SpatialIndexNames newNames = names;
  newNames.table = newTable;
  takeSpatialTriggers(database, names);
  database.run("ALTER TABLE " + identifier(schema.name) + " RENAME TO " + identifier(newTable));
  database.run("ALTER TABLE " + identifier(names.rtree()) + " RENAME TO " + identifier(newNames.rtree()));
  createSpatialTriggers(database, newNames);
  renameIndexes(database, schema.name, newTable);
}

void eraseTable(GeoPackageStore& store, std::wstring_view name) {
  Database& database = store.database();
  const TableSchema schema = readTableSchema(store, name);
  if (schema.hasSpatialIndex) {
    dropSpatialIndex(
        database, {schema.name, toUtf8(schema.info.fields[static_cast<std::size_t>(schema.info.shape)].name),
                   toUtf8(schema.info.fields[static_cast<std::size_t>(schema.info.oid)].name)});
  }
  database.run("DROP TABLE " + identifier(schema.name));
  // Every system table that knows tables by name, ours and those of GeoPackage and its extensions.
  constexpr const char* mentions[] = {"gpkg_geometry_columns", "gpkg_extensions",   "gpkg_metadata_reference",
                                      "gpkg_data_columns",     "gpkg_ogr_contents", "gpkg_contents",
                                      "qiro_datasets",         "qiro_fields",       "qiro_subtypes",
                                      "qiro_subtype_rules",    "qiro_references",   "qiro_objects"};
  for (const char* table : mentions) {
    if (!database.hasTable(table)) continue;
    database.prepare(std::string("DELETE FROM ") + table + " WHERE lower(table_name) = lower(?)")
        .bind(1, Cell::text(schema.name))
        .run();
  }
}

}  // namespace qiro::store
