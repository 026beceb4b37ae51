// What the tables of ours know about a table: aliases, defaults, domains, subtypes, class ids.
#include <algorithm>

#include "platform/geodatabase/postgres/domainrecords.h"
#include "platform/geodatabase/postgres/tableschema.h"
#include "platform/geodatabase/store/domaincells.h"

namespace qiro::store::postgres {
namespace {

// The domains of one table's fields: the same name gives the same object, and others are not read.
class DomainsOfTable {
 public:
  explicit DomainsOfTable(Connection& connection) : connection_(connection) {}
  ComPtr<IDomain> named(const std::wstring& name) {
    if (name.empty()) return nullptr;
    const auto [known, isNew] = known_.try_emplace(String(name));
    if (!isNew) return known->second;
    const std::vector<ComPtr<IDomain>> found = readDomains(connection_, name);
    return found.empty() ? nullptr : known->second = found.front();
  }

 private:
  Connection& connection_;
  std::map<String, ComPtr<IDomain>, LessNoCase> known_;
};

Variant valueOf(const AnswerRow& row, int column, qiroFieldType type) {
  return row.isNull(column) ? Variant() : valueFromCell(Cell::text(row.bytes(column)), type);
}

void readOwnTable(ServerStore& store, Connection& connection, ServerSchema& schema) {
  const Answer found = connection.ask(
      "SELECT alias, f.owner, f.name, feature_type, row_class, extension_class, subtype_field, "
      "default_subtype, "
      "array_to_string(d.reference_settings, ' ') FROM qiro_catalog.datasets d LEFT JOIN "
      "qiro_catalog.feature_datasets f ON "
      "f.id = d.feature_dataset WHERE table_id = $1",
      {schema.name.id});
  if (found.empty()) return;
  const AnswerRow row = found[0];
  TableInfo& info = schema.info;
  info.alias = row.text(0);
  if (!row.isNull(2)) info.featureDataset = store.fullName(row.utf8(1), row.utf8(2));
  if (!row.isNull(3)) info.featureType = static_cast<qiroFeatureType>(row.integer(3));
  info.rowClass = guidFromText(row.text(4));
  info.extensionClass = guidFromText(row.text(5));
  info.subtypeField = row.text(6);
  info.defaultSubtype = static_cast<std::int32_t>(row.integer(7));
  schema.shape.reference = References::withSettings(row.bytes(8), schema.shape.reference);
}

// Another program may have made a column into something else since we wrote down what it is.
bool isStillTrue(qiroFieldType column, qiroFieldType noted) {
  constexpr std::pair<qiroFieldType, qiroFieldType> alike[] = {{qiroFieldTypeGUID, qiroFieldTypeGlobalID},
                                                               {qiroFieldTypeBlob, qiroFieldTypeRaster},
                                                               {qiroFieldTypeString, qiroFieldTypeXML}};
  return column == noted || std::ranges::find(alike, std::pair(column, noted)) != std::end(alike);
}

void readOwnFields(Connection& connection, ServerSchema& schema, DomainsOfTable& domains, bool awaitsKey) {
  for (const AnswerRow row : connection.ask(
           "SELECT column_name, field_type, alias, length, precision, scale, editable, required, domain, "
           "domain_fixed, default_value, geometry_type FROM qiro_catalog.fields WHERE table_id = $1",
           {schema.name.id})) {
    const std::int32_t at = schema.info.find(row.text(0));
    if (at < 0) continue;
    FieldInfo& field = schema.info.fields[static_cast<std::size_t>(at)];
    field.alias = row.text(2);
    const auto noted = static_cast<qiroFieldType>(row.integer(1));
    if (noted == qiroFieldTypeOID && awaitsKey) schema.info.oid = at;
    if (!isStillTrue(field.type, noted)) continue;
    field.type = noted;
    // The column knows how long its texts may be, unless they may have any length.
    const auto length = static_cast<std::int32_t>(row.integer(3));
    if (noted != qiroFieldTypeString || (field.length == kAnyLength && length > kLongestDeclared))
      field.length = length;
    field.precision = static_cast<std::int32_t>(row.integer(4));
    field.scale = static_cast<std::int32_t>(row.integer(5));
    field.editable = row.truth(6);
    field.required = row.truth(7);
    field.domain = domains.named(row.text(8));
    field.domainFixed = row.truth(9);
    field.defaultValue = valueOf(row, 10, field.type);
    if (at == schema.info.shape && !row.isNull(11))
      schema.shape.type = static_cast<qiroGeometryType>(row.integer(11));
  }
}

void readSubtypes(Connection& connection, ServerSchema& schema, DomainsOfTable& domains) {
  TableInfo& info = schema.info;
  for (const AnswerRow row :
       connection.ask("SELECT code, name FROM qiro_catalog.subtypes WHERE table_id = $1 ORDER BY code",
                      {schema.name.id})) {
    info.subtypes.push_back({static_cast<std::int32_t>(row.integer(0)), row.text(1), {}});
  }
  if (info.subtypes.empty()) return;
  for (const AnswerRow row : connection.ask("SELECT code, column_name, default_value, domain FROM "
                                            "qiro_catalog.subtype_rules WHERE table_id = $1",
                                            {schema.name.id})) {
    const auto subtype = std::ranges::find(info.subtypes, row.integer(0), &SubtypeInfo::code);
    const std::int32_t field = info.find(row.text(1));
    if (subtype == info.subtypes.end() || field < 0) continue;
    subtype->rules.push_back({row.text(1), valueOf(row, 2, info.fields[static_cast<std::size_t>(field)].type),
                              domains.named(row.text(3))});
  }
}

// A domain that comes along with a field must be in the workspace before the field names it.
Parameter broughtDomain(Connection& connection, IDomain* domain) {
  const std::wstring name = nameOfDomain(domain);
  if (name.empty()) return std::nullopt;
  if (connection.ask("SELECT FROM qiro_catalog.domains WHERE lower(name) = lower($1)", {name}).empty())
    writeDomain(connection, recordOf(domain));
  return name;
}

}  // namespace

void readOwnSchema(ServerStore& store, Connection& connection, ServerSchema& schema, bool awaitsKey) {
  DomainsOfTable domains(connection);
  readOwnTable(store, connection, schema);
  readOwnFields(connection, schema, domains, awaitsKey);
  readSubtypes(connection, schema, domains);
}

void writeOwnField(Connection& connection, const TableName& name, const FieldInfo& field) {
  const StoredValue defaultValue(field.defaultValue, field.type);
  const bool isShape = field.type == qiroFieldTypeGeometry;
  connection.ask("DELETE FROM qiro_catalog.fields WHERE table_id = $1 AND column_name = $2",
                 {name.id, field.name});
  connection.ask(
      "INSERT INTO qiro_catalog.fields VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12, $13)",
      {name.id, field.name, std::int32_t{field.type}, field.alias, field.length, field.precision, field.scale,
       field.editable, field.required, broughtDomain(connection, field.domain.get()), field.domainFixed,
       defaultValue.cell(),
       isShape ? Parameter(std::int32_t{shapeColumnOf(field.geometry.get()).type}) : std::nullopt});
}

void writeOwnSchema(ServerStore& store, Connection& connection, const TableName& name,
                    const TableInfo& info) {
  connection.ask(
      "INSERT INTO qiro_catalog.datasets (table_id, alias, feature_dataset, feature_type, row_class, "
      "extension_class, "
      "subtype_field, default_subtype) VALUES ($1, $2, $3, $4, $5, $6, $7, $8) ON CONFLICT (table_id) DO "
      "UPDATE "
      "SET alias = excluded.alias, feature_dataset = excluded.feature_dataset, feature_type = "
      "excluded.feature_type, row_class = excluded.row_class, extension_class = excluded.extension_class, "
      "subtype_field = excluded.subtype_field, default_subtype = excluded.default_subtype",
      {name.id, info.alias, store.featureDatasetId(connection, info.featureDataset),
       std::int32_t{info.featureType}, guidText(info.rowClass), guidText(info.extensionClass),
       info.subtypeField, info.defaultSubtype});
  for (const FieldInfo& field : info.fields) writeOwnField(connection, name, field);

  connection.ask("DELETE FROM qiro_catalog.subtypes WHERE table_id = $1", {name.id});
  connection.ask("DELETE FROM qiro_catalog.subtype_rules WHERE table_id = $1", {name.id});
  for (const SubtypeInfo& subtype : info.subtypes) {
    connection.ask("INSERT INTO qiro_catalog.subtypes VALUES ($1, $2, $3)",
                   {name.id, subtype.code, subtype.name});
    for (const SubtypeInfo::FieldRule& rule : subtype.rules) {
      const std::int32_t field = info.find(rule.field);
      if (field < 0) continue;
      const StoredValue value(rule.defaultValue, info.fields[static_cast<std::size_t>(field)].type);
      connection.ask(
          "INSERT INTO qiro_catalog.subtype_rules VALUES ($1, $2, $3, $4, $5)",
          {name.id, subtype.code, rule.field, value.cell(), broughtDomain(connection, rule.domain.get())});
    }
  }
}

}  // namespace qiro::store::postgres
