#include "platform/geodatabase/sqlite/tableschema.h"

#include <algorithm>
#include <cctype>

#include "platform/geodatabase/cellvalue.h"
#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/geodatabase/utf8.h"

namespace qiro::store {
namespace {

constexpr std::int32_t unlimitedText = 0x7FFFFFFF;

// Columns of other programs, by the names that GeoPackage gives to types. Whole numbers of 64 bits
// become doubles: a 32-bit field would lose them.
struct ColumnType {
  std::string_view name;
  qiroFieldType type;
  std::int32_t length;
};
constexpr ColumnType columnTypes[] = {
    {"BOOLEAN", qiroFieldTypeSmallInteger, 0},
    {"TINYINT", qiroFieldTypeSmallInteger, 0},
    {"SMALLINT", qiroFieldTypeSmallInteger, 0},
    {"MEDIUMINT", qiroFieldTypeInteger, 0},
    {"INT", qiroFieldTypeDouble, 0},
    {"INTEGER", qiroFieldTypeDouble, 0},
    {"BIGINT", qiroFieldTypeDouble, 0},
    {"FLOAT", qiroFieldTypeSingle, 0},
    {"DOUBLE", qiroFieldTypeDouble, 0},
    {"DOUBLE PRECISION", qiroFieldTypeDouble, 0},
    {"REAL", qiroFieldTypeDouble, 0},
    {"NUMERIC", qiroFieldTypeDouble, 0},
    {"DATE", qiroFieldTypeDate, 0},
    {"DATETIME", qiroFieldTypeDate, 0},
    {"TIMESTAMP", qiroFieldTypeDate, 0},
    {"BLOB", qiroFieldTypeBlob, 0},
    {"TEXT", qiroFieldTypeString, unlimitedText},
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

std::string upper(std::wstring_view text) {
  std::string result = toUtf8(text);
  std::ranges::transform(result, result.begin(), [](char c) {
    return static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
  });
  return result;
}

qiroGeometryType shapeTypeNamed(const std::string& name) {
  const auto found = std::ranges::find(shapeTypes, name, &ShapeType::name);
  return found == std::end(shapeTypes) ? qiroGeometryAny : found->type;
}
std::string shapeTypeName(qiroGeometryType type) {
  const auto found = std::ranges::find(shapeTypes, type, &ShapeType::type);
  return std::string(found == std::end(shapeTypes) ? "GEOMETRY" : found->name);
}

// "TEXT(40)" in two parts.
void readColumnType(std::wstring_view declared, FieldInfo& field) {
  std::string name = upper(declared);
  std::int32_t length = 0;
  if (const std::size_t open = name.find('('); open != std::string::npos) {
    length = std::atoi(name.c_str() + open + 1);
    name.resize(open);
  }
  while (name.ends_with(' ')) name.pop_back();
  const auto found = std::ranges::find(columnTypes, name, &ColumnType::name);
  const bool isText = name.find("CHAR") != std::string::npos;
  field.type = found != std::end(columnTypes) ? found->type
               : isText                       ? qiroFieldTypeString
                                              : qiroFieldTypeDouble;
  field.length = length > 0                       ? length
                 : found != std::end(columnTypes) ? found->length
                 : isText                         ? unlimitedText
                                                  : 0;
}

std::string declaredType(const FieldInfo& field, const ShapeColumn& shape) {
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
  const std::int32_t length = field.length ? field.length : 255;
  return length == unlimitedText ? "TEXT" : "TEXT(" + std::to_string(length) + ")";
}

GUID guidFrom(const std::wstring& text) {
  GUID guid;
  return SUCCEEDED(CLSIDFromString(text.c_str(), &guid)) ? guid : GUID{};
}
std::wstring textOf(const GUID& guid) {
  wchar_t buffer[39];
  return guid != GUID{} && StringFromGUID2(guid, buffer, 39) ? buffer : L"";
}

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
                  store.reference(schema.referenceId)};
  FieldInfo& field = info.fields[static_cast<std::size_t>(info.shape)];
  field.type = qiroFieldTypeGeometry;
  field.length = 0;
  field.required = true;
}

void readOwnTable(GeoPackageStore& store, TableInfo& info) {
  Statement table = store.database().prepare(
      "SELECT id, alias, feature_dataset, feature_type, row_class, extension_class, subtype_field, "
      "default_subtype FROM qiro_datasets WHERE table_name = ?");
  if (!table.bind(1, info.name).step()) return;
  info.id = static_cast<std::int32_t>(table.integer(0));
  info.alias = table.text(1);
  info.featureDataset = table.text(2);
  if (!table.isNull(3)) info.featureType = static_cast<qiroFeatureType>(table.integer(3));
  info.rowClass = guidFrom(table.text(4));
  info.extensionClass = guidFrom(table.text(5));
  info.subtypeField = table.text(6);
  info.defaultSubtype = static_cast<std::int32_t>(table.integer(7));
}

using DomainsByName = std::map<String, ComPtr<IDomain>, LessNoCase>;
DomainsByName domainsByName(GeoPackageStore& store) {
  DomainsByName result;
  for (const ComPtr<IDomain>& domain : store.domains()) {
    BString name;
    domain->get_Name(name.out());
    result[String(name.view())] = domain;
  }
  return result;
}
ComPtr<IDomain> find(const DomainsByName& domains, const std::wstring& name) {
  const auto found = domains.find(String(name));
  return found == domains.end() ? nullptr : found->second;
}

void readOwnFields(GeoPackageStore& store, TableSchema& schema, const DomainsByName& domains) {
  Statement rows = store.database().prepare(
      "SELECT column_name, field_type, alias, length, precision, scale, editable, required, domain, "
      "domain_fixed, default_value, geometry_type FROM qiro_fields WHERE table_name = ?");
  rows.bind(1, schema.info.name);
  while (rows.step()) {
    const std::int32_t at = schema.info.find(rows.text(0));
    if (at < 0) continue;
    FieldInfo& field = schema.info.fields[static_cast<std::size_t>(at)];
    field.type = static_cast<qiroFieldType>(rows.integer(1));
    field.alias = rows.text(2);
    field.length = static_cast<std::int32_t>(rows.integer(3));
    field.precision = static_cast<std::int32_t>(rows.integer(4));
    field.scale = static_cast<std::int32_t>(rows.integer(5));
    field.editable = rows.integer(6);
    field.required = rows.integer(7);
    field.domain = find(domains, rows.text(8));
    field.domainFixed = rows.integer(9);
    field.defaultValue = valueFromCell(rows.cell(10), field.type);
    if (at == schema.info.shape && !rows.isNull(11)) {
      schema.shape.type = static_cast<qiroGeometryType>(rows.integer(11));
    }
  }
}

void readSubtypes(GeoPackageStore& store, TableInfo& info, const DomainsByName& domains) {
  Statement subtypes =
      store.database().prepare("SELECT code, name FROM qiro_subtypes WHERE table_name = ? ORDER BY code");
  subtypes.bind(1, info.name);
  while (subtypes.step()) {
    info.subtypes.push_back({static_cast<std::int32_t>(subtypes.integer(0)), subtypes.text(1), {}});
  }
  Statement rules = store.database().prepare(
      "SELECT code, column_name, default_value, domain FROM qiro_subtype_rules WHERE table_name = ?");
  rules.bind(1, info.name);
  while (rules.step()) {
    const auto subtype = std::ranges::find(info.subtypes, rules.integer(0), &SubtypeInfo::code);
    const std::int32_t field = info.find(rules.text(1));
    if (subtype == info.subtypes.end() || field < 0) continue;
    subtype->rules.push_back({rules.text(1),
                              valueFromCell(rules.cell(2), info.fields[static_cast<std::size_t>(field)].type),
                              find(domains, rules.text(3))});
  }
}

std::wstring nameOfDomain(IDomain* domain) {
  BString name;
  if (domain) domain->get_Name(name.out());
  return std::wstring(name.view());
}

// A domain that comes along with a field must be in the workspace before the field names it.
void bringDomain(GeoPackageStore& store, IDomain* domain) {
  if (!domain) return;
  const std::wstring name = nameOfDomain(domain);
  if (!find(domainsByName(store), name)) store.putDomain(domain, false);
}

}  // namespace

std::string TableSchema::rtree() const {
  return "rtree_" + name + "_" + toUtf8(info.fields[static_cast<std::size_t>(info.shape)].name);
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
  if (store.hasOwnTables()) {
    const DomainsByName domains = domainsByName(store);
    readOwnTable(store, schema.info);
    readOwnFields(store, schema, domains);
    readSubtypes(store, schema.info, domains);
  }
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
}

void writeOwnField(GeoPackageStore& store, std::wstring_view table, const FieldInfo& field) {
  store.needOwnTables();
  bringDomain(store, field.domain.get());
  const StoredValue defaultValue(field.defaultValue, field.type);
  const std::wstring domain = nameOfDomain(field.domain.get());
  Statement row = store.database().prepare(
      "INSERT OR REPLACE INTO qiro_fields VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
  row.bind(1, table)
      .bind(2, field.name)
      .bind(3, std::int64_t{field.type})
      .bind(4, field.alias)
      .bind(5, std::int64_t{field.length})
      .bind(6, std::int64_t{field.precision})
      .bind(7, std::int64_t{field.scale})
      .bind(8, std::int64_t{field.editable})
      .bind(9, std::int64_t{field.required})
      .bind(11, std::int64_t{field.domainFixed})
      .bind(12, defaultValue.cell());
  if (!domain.empty()) row.bind(10, domain);
  if (field.type == qiroFieldTypeGeometry) {
    row.bind(13, std::int64_t{shapeColumnOf(field.geometry.get()).type});
  }
  row.run();
}

void writeOwnSchema(GeoPackageStore& store, const TableInfo& info) {
  store.needOwnTables();
  Database& database = store.database();
  Statement table = database.prepare(
      "INSERT INTO qiro_datasets (table_name, alias, feature_dataset, feature_type, row_class, "
      "extension_class, subtype_field, default_subtype) VALUES (?, ?, ?, ?, ?, ?, ?, ?) "
      "ON CONFLICT (table_name) DO UPDATE SET alias = excluded.alias, feature_dataset = "
      "excluded.feature_dataset, feature_type = excluded.feature_type, row_class = excluded.row_class, "
      "extension_class = excluded.extension_class, subtype_field = excluded.subtype_field, "
      "default_subtype = excluded.default_subtype");
  table.bind(1, info.name)
      .bind(2, info.alias)
      .bind(4, std::int64_t{info.featureType})
      .bind(5, textOf(info.rowClass))
      .bind(6, textOf(info.extensionClass))
      .bind(7, info.subtypeField)
      .bind(8, std::int64_t{info.defaultSubtype});
  if (!info.featureDataset.empty()) table.bind(3, info.featureDataset);
  table.run();

  for (const FieldInfo& field : info.fields) writeOwnField(store, info.name, field);

  for (const char* rules : {"qiro_subtypes", "qiro_subtype_rules"}) {
    database.prepare(std::string("DELETE FROM ") + rules + " WHERE table_name = ?").bind(1, info.name).run();
  }
  Statement subtypes = database.prepare("INSERT INTO qiro_subtypes VALUES (?, ?, ?)");
  Statement rules = database.prepare("INSERT INTO qiro_subtype_rules VALUES (?, ?, ?, ?, ?)");
  for (const SubtypeInfo& subtype : info.subtypes) {
    subtypes.bind(1, info.name).bind(2, std::int64_t{subtype.code}).bind(3, subtype.name).run();
    for (const SubtypeInfo::FieldRule& rule : subtype.rules) {
      const std::int32_t field = info.find(rule.field);
      if (field < 0) continue;
      bringDomain(store, rule.domain.get());
      const std::wstring domain = nameOfDomain(rule.domain.get());
      const StoredValue value(rule.defaultValue, info.fields[static_cast<std::size_t>(field)].type);
      rules.bind(1, info.name).bind(2, std::int64_t{subtype.code}).bind(3, rule.field).bind(4, value.cell());
      if (domain.empty())
        rules.bind(5, Cell{});
      else
        rules.bind(5, domain);
      rules.run();
    }
  }
}

void renameTable(GeoPackageStore& store, std::wstring_view name, std::wstring_view newName) {
  Database& database = store.database();
  const TableSchema schema = readTableSchema(store, name);
  const std::string newTable = toUtf8(newName);
  if (!schema.hasSpatialIndex) {
    database.run("ALTER TABLE " + identifier(schema.name) + " RENAME TO " + identifier(newTable));
    return;
  }
  const auto names = [&](const std::string& table) {
    return SpatialIndexNames{table,
                             toUtf8(schema.info.fields[static_cast<std::size_t>(schema.info.shape)].name),
                             toUtf8(schema.info.fields[static_cast<std::size_t>(schema.info.oid)].name)};
  };
  takeSpatialTriggers(database, names(schema.name));
  database.run("ALTER TABLE " + identifier(schema.name) + " RENAME TO " + identifier(newTable));
  database.run("ALTER TABLE " + identifier(names(schema.name).rtree()) + " RENAME TO " +
               identifier(names(newTable).rtree()));
  createSpatialTriggers(database, names(newTable));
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
                                      "qiro_subtype_rules"};
  for (const char* table : mentions) {
    if (!database.hasTable(table)) continue;
    database.prepare(std::string("DELETE FROM ") + table + " WHERE lower(table_name) = lower(?)")
        .bind(1, Cell::text(schema.name))
        .run();
  }
}

}  // namespace qiro::store
