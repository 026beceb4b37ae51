#include "platform/geodatabase/postgres/tableschema.h"

#include "platform/geodatabase/postgres/owntables.h"

namespace qiro::store::postgres {
namespace {

// The id field is a key of one whole number. Views and other tables can be read.
void readColumns(Connection& connection, ServerSchema& schema) {
  const Answer columns = connection.ask(
      "SELECT a.attname, coalesce(b.typname, t.typname), CASE WHEN b.oid IS NULL THEN a.atttypmod ELSE "
      "t.typtypmod END, a.attnotnull, a.attgenerated <> '', EXISTS (SELECT FROM pg_index i WHERE "
      "i.indrelid = a.attrelid AND i.indisprimary AND i.indnkeyatts = 1 AND i.indkey[0] = a.attnum), "
      "pg_get_serial_sequence($2, a.attname), coalesce(b.oid, t.oid), (SELECT quote_ident(n.nspname) || '.' "
      "|| "
      "quote_ident(coalesce(b.typname, t.typname)) FROM pg_namespace n WHERE n.oid = "
      "coalesce(b.typnamespace, "
      "t.typnamespace)), (a.atthasdef OR a.attidentity <> '') FROM pg_attribute a JOIN pg_type t ON t.oid = "
      "a.atttypid LEFT "
      "JOIN pg_type b ON "
      "b.oid = t.typbasetype AND t.typtype = 'd' WHERE a.attrelid = $1 AND a.attnum > 0 AND NOT "
      "a.attisdropped ORDER BY a.attnum",
      {schema.name.id, schema.name.quoted()});
  TableInfo& info = schema.info;
  for (const AnswerRow row : columns) {
    FieldInfo field;
    ServerColumn column;
    field.name = row.text(0);
    column.name = identifier(row.bytes(0));
    column.form = readColumnType(row.bytes(1), static_cast<std::int32_t>(row.integer(2)), field);
    column.isWritten = !row.truth(4);
    column.typeId = static_cast<std::uint32_t>(row.integer(7));
    column.type = row.utf8(8);
    column.read = column.name;
    if (column.form == Form::decimal) column.read += "::float8";
    if (column.form == Form::other || column.form == Form::json) column.read += "::text";
    field.nullable = !row.truth(3);
    field.editable = field.editable && column.isWritten;
    column.hasDefault = column.isWritten && row.truth(9);
    field.filledByStore = column.hasDefault && !(field.nullable && field.editable);
    const auto at = static_cast<std::int32_t>(info.fields.size());
    const bool isWhole = column.form == Form::int2 || column.form == Form::int4 || column.form == Form::int8;
    column.sequence = row.utf8(6);
    if (isWhole && row.truth(5)) {
      info.oid = at;
      field.type = qiroFieldTypeOID;
      field.column = ColumnKind::plain;
      field.nullable = field.editable = false;
      field.required = true;
    }
    if (column.form == Form::shape) {
      if (info.shape >= 0) continue;  // a table has one shape field here
      info.shape = at;
      field.required = true;
      column.read = "ST_AsBinary(" + column.name + ")";
      schema.shapeValue = column.name + (row.bytes(1) == "geography" ? "::geometry" : "");
    }
    schema.columns.push_back(std::move(column));
    info.fields.push_back(std::move(field));
  }
}

void readShapeColumn(ServerStore& store, Connection& connection, ServerSchema& schema) {
  const std::wstring& name = schema.info.fields[static_cast<std::size_t>(schema.info.shape)].name;
  const Answer found = connection.ask(
      "SELECT type, srid, coord_dimension FROM geometry_columns WHERE f_table_schema = $1 AND f_table_name = "
      "$2 "
      "AND f_geometry_column = $3 UNION ALL SELECT type, srid, coord_dimension FROM geography_columns WHERE "
      "f_table_schema = $1 AND f_table_name = $2 AND f_geography_column = $3",
      {schema.name.owner, schema.name.table, name});
  const auto read = [&](const AnswerRow row) {
    const std::string type = row.utf8(0);
    const std::int64_t dimensions = row.integer(2);
    schema.shape.type = shapeTypeNamed(type);
    schema.shape.m = dimensions == 4 || (dimensions == 3 && (type.back() | 0x20) == 'm');
    schema.shape.z = dimensions == 4 || (dimensions == 3 && !schema.shape.m);
    schema.shapeForm = {shapeKindNamed(type), static_cast<std::int32_t>(row.integer(1))};
  };
  schema.shape.type = qiroGeometryAny;
  if (!found.empty()) read(found[0]);
  if (schema.shapeForm.reference == 0 && schema.shapeForm.kind == 0) {
    // The column says nothing of its shapes: one of them does.
    const std::string shape = schema.shapeValue;
    const Answer one =
        connection.ask("SELECT 'GEOMETRY' || CASE WHEN ST_Zmflag(" + shape +
                       ") = 1 THEN 'M' ELSE '' END, ST_SRID(" + shape + "), ST_NDims(" + shape + ") FROM " +
                       schema.name.quoted() + " WHERE " + shape + " IS NOT NULL LIMIT 1");
    if (!one.empty()) read(one[0]);
  }
  schema.info.shapeReference = schema.shapeForm.reference;
  schema.shape.reference = store.references().read(connection, schema.shapeForm.reference);
}

}  // namespace

ServerSchema readTableSchema(ServerStore& store, Connection& connection, const TableName& name) {
  ServerSchema schema;
  schema.name = name;
  schema.info.id = static_cast<std::int32_t>(name.id);
  schema.info.name = store.fullName(name.owner, name.table);
  readColumns(connection, schema);
  if (schema.info.shape >= 0) readShapeColumn(store, connection, schema);
  if (hasOwnTables(connection)) readOwnSchema(store, connection, schema);
  if (schema.info.shape >= 0)
    schema.info.fields[static_cast<std::size_t>(schema.info.shape)].geometry = definitionOf(schema.shape);
  return schema;
}

std::string columnDeclaration(const FieldInfo& field, const ShapeColumn& shape, std::int32_t reference) {
  const bool isNeeded =
      field.type == qiroFieldTypeOID || (!field.nullable && field.type != qiroFieldTypeGeometry);
  return identifier(field.name) + " " + declaredType(field, shape, reference) + (isNeeded ? " NOT NULL" : "");
}

NewIndexes writeTableSchema(ServerStore& store, Connection& connection, TableName& name,
                            const TableInfo& info) {
  const FieldInfo* const shapeField =
      info.shape < 0 ? nullptr : &info.fields[static_cast<std::size_t>(info.shape)];
  const ShapeColumn shape = shapeField ? shapeColumnOf(shapeField->geometry.get()) : ShapeColumn{};
  const std::int32_t reference = shapeField ? store.references().idOf(connection, shape.reference.get()) : 0;
  std::string columns;
  for (const FieldInfo& field : info.fields)
    columns += (columns.empty() ? "" : ", ") + columnDeclaration(field, shape, reference);
  connection.run("CREATE TABLE " + name.quoted() + " (" + columns + ")");
  name.id =
      static_cast<std::uint32_t>(connection.ask("SELECT $1::regclass::oid", {name.quoted()})[0].integer(0));

  makeOwnTables(connection);
  forgetTable(connection, name.id);
  writeOwnSchema(store, connection, name, info);
  if (shapeField)
    connection.ask("UPDATE qiro_catalog.datasets SET reference_settings = $1 WHERE table_id = $2",
                   {store.references().settingsBeside(connection, shape.reference.get()), name.id});

  return {name.id, identifier(info.fields[static_cast<std::size_t>(info.oid)].name),
          shapeField ? identifier(shapeField->name) : ""};
}

}  // namespace qiro::store::postgres
