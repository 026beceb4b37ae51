/*
 * Completes a ServerSchema, already filled from the server's own columns, with what the earlier
 * lists in qiro_catalog note about the table. readEarlierLists goes from the table to its fields
 * and then to its subtypes, and this order matters: default values in subtype rules are read by
 * the field types that readOwnFields has settled. What the lists say of columns that are gone is
 * passed over. One DomainsOfTable serves fields and subtypes, so both share their domain objects.
 * forgetEarlierLists deletes a table's rows from these lists.
 */
#include "platform/geodatabase/postgres/earlierlists.h"

#include <algorithm>

#include "platform/geodatabase/postgres/domainrecords.h"
#include "platform/geodatabase/postgres/owntables.h"

namespace qiro::store::postgres {
namespace {

void readOwnTable(ServerStore& store, Connection& connection, ServerSchema& schema) {
  const Answer found = connection.ask(
      "SELECT alias, f.owner, f.name, feature_type, row_class, extension_class, subtype_field, "
      "default_subtype, array_to_string(d.reference_settings, ' ') FROM qiro_catalog.datasets d LEFT JOIN "
      "qiro_catalog.feature_datasets f ON f.id = d.feature_dataset WHERE table_id = $1",
      {schema.name.id});
  if (found.empty()) return;
  const AnswerRow row = found[0];
  TableInfo& info = schema.info;
  info.alias = row.text(0);
  // The left join also brings tables that are in no feature dataset; their name column is null,
  // and the field stays as it was.
  if (!row.isNull(2)) info.featureDataset = store.fullName(row.utf8(1), row.utf8(2));
  if (!row.isNull(3)) info.featureType = static_cast<qiroFeatureType>(row.integer(3));
  info.rowClass = guidFromText(row.text(4));
  info.extensionClass = guidFromText(row.text(5));
  info.subtypeField = row.text(6);
  info.defaultSubtype = static_cast<std::int32_t>(row.integer(7));
  // The settings are laid over the reference that the schema has already, so that one must be read
  // before.
  schema.shape.reference = References::withSettings(row.bytes(8), schema.shape.reference);
}

void readOwnFields(Connection& connection, ServerSchema& schema, DomainsOfTable& domains) {
  for (const AnswerRow row : connection.ask("SELECT column_name, field_type, alias, length, precision, "
                                            "scale, editable, required, domain, domain_fixed, "
                                            "default_value, geometry_type FROM qiro_catalog.fields WHERE "
                                            "table_id = $1",
                                            {schema.name.id})) {
    const std::int32_t at = schema.info.find(row.text(0));
    if (at < 0) continue;
    FieldInfo& field = schema.info.fields[static_cast<std::size_t>(at)];
    field.alias = row.text(2);
    const auto noted = static_cast<qiroFieldType>(row.integer(1));
    // When the column no longer fits the noted type, only the alias is taken; length, domain and
    // default belong to the old type.
    if (!isStillTrue(field.type, noted)) continue;
    field.type = noted;
    // The column knows how long its texts may be, unless they may have any length.
    const auto length = static_cast<std::int32_t>(row.integer(3));
    // A text column declared with 50 keeps 50, whatever the list says. The list's length counts
    // for a text of any length if it is beyond kLongestDeclared, and for types other than text.
    if (noted != qiroFieldTypeString || (field.length == kAnyLength && length > kLongestDeclared))
      field.length = length;
    field.precision = static_cast<std::int32_t>(row.integer(4));
    field.scale = static_cast<std::int32_t>(row.integer(5));
    field.editable = row.truth(6);
    field.required = row.truth(7);
    field.domain = domains.named(row.text(8));
    field.domainFixed = row.truth(9);
    // Read by field.type, so this has to follow the assignment of the noted type above.
    if (!row.isNull(10)) field.defaultValue = valueIn(row, 10, field.type);
    if (at == schema.info.shape && !row.isNull(11))
      schema.shape.type = static_cast<qiroGeometryType>(row.integer(11));
  }
}

void readSubtypes(Connection& connection, ServerSchema& schema, DomainsOfTable& domains) {
  TableInfo& info = schema.info;
  for (const AnswerRow row : connection.ask("SELECT code, name FROM qiro_catalog.subtypes WHERE table_id = "
                                            "$1 ORDER BY code",
                                            {schema.name.id})) {
    info.subtypes.push_back({static_cast<std::int32_t>(row.integer(0)), row.text(1), {}});
  }
  if (info.subtypes.empty()) return;
  for (const AnswerRow row : connection.ask("SELECT code, column_name, default_value, domain FROM "
                                            "qiro_catalog.subtype_rules WHERE table_id = $1",
                                            {schema.name.id})) {
    const auto subtype = std::ranges::find(info.subtypes, row.integer(0), &SubtypeInfo::code);
    const std::int32_t field = info.find(row.text(1));
    // A rule is dropped when its subtype or its column is no longer there, as there is nothing to
    // attach it to.
    if (subtype == info.subtypes.end() || field < 0) continue;
    subtype->rules.push_back({row.text(1), valueIn(row, 2, info.fields[static_cast<std::size_t>(field)].type),
                              domains.named(row.text(3))});
  }
}

}  // namespace

bool hasEarlierLists(Connection& connection) {
  return hasOwnTables(connection) && connection.hasEarlierLists();
}

void readEarlierLists(ServerStore& store, Connection& connection, ServerSchema& schema) {
  if (!hasEarlierLists(connection)) return;
  DomainsOfTable domains(connection);
  readOwnTable(store, connection, schema);
  readOwnFields(connection, schema, domains);
  readSubtypes(connection, schema, domains);
}

// The deletions go to the server as one text of several statements, which can't carry parameters,
// so the number is written into it. Each name in kEarlierLists must be a table with a table_id
// column.
void forgetEarlierLists(Connection& connection, std::uint32_t table) {
  if (!hasEarlierLists(connection)) return;
  std::string statements;
  for (const char* const list : kEarlierLists)
    statements +=
        std::string("DELETE FROM qiro_catalog.") + list + " WHERE table_id = " + std::to_string(table) + ";";
  connection.run(statements);
}

}  // namespace qiro::store::postgres
