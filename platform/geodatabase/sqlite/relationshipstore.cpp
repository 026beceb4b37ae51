// The relationships of a geodatabase in its tables.
#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/sqlite/tableschema.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {
constexpr const char* kGoesWithRow = "~gone";  // ends the name of a trigger

// Attachments go with their table. A row that calls any other table so makes it none.
constexpr const char* kIsOfAttachments =
    "attachments AND (SELECT count(*) FROM pragma_table_info(destination) WHERE name IN ('ATTACHMENTID', "
    "'REL_OBJECTID', 'CONTENT_TYPE', 'ATT_NAME', 'DATA_SIZE', 'DATA')) = 6";
}  // namespace

// Sorted by name, and empty when the file lacks the tables. The last column is computed, not just
// read: a relationship marked for attachments counts as one only if its destination has all six
// columns.
std::vector<RelationshipInfo> GeoPackageStore::relationships() {
  const auto lock = database_.guard();
  std::vector<RelationshipInfo> result;
  generationOfCall();
  if (!hasOwnTables() || known_.hasRelationships == false) return result;
  Statement rows = database_.prepare(
      std::string("SELECT name, origin, destination, cardinality, primary_key, foreign_key, forward_label, "
                  "backward_label, ") +
      kIsOfAttachments + " FROM qiro_relationships ORDER BY name");
  while (rows.step()) {
    result.push_back({rows.text(0), rows.text(1), rows.text(2), static_cast<std::int32_t>(rows.integer(3)),
                      rows.text(4), rows.text(5), rows.text(6), rows.text(7), rows.integer(8) != 0});
  }
  return result;
}

// All checks come before change, so that a refused relationship leaves the file as it was.
// Datasets and relationships share their names without regard to case; a second relationship of
// the same name fails at the primary key.
void GeoPackageStore::createRelationship(const RelationshipInfo& relationship) {
  const auto lock = turn();
  for (const DatasetInfo& present : datasets()) {
    if (equalNoCase(present.name, relationship.name)) {
      throw Failure{E_INVALIDARG, L"There is a dataset '" + relationship.name + L"' already."};
    }
  }
  const auto needField = [&](const std::wstring& table, const std::wstring& field) {
    if (openTable(table)->info()->find(field) < 0) {
      throw Failure{E_INVALIDARG, L"The table '" + table + L"' has no field '" + field + L"'."};
    }
  };
  needField(relationship.origin, relationship.primaryKey);
  needField(relationship.destination, relationship.foreignKey);
  change([&] {
    // Comes before the INSERT, which names no columns and relies on the nine being there in the
    // order of the table's definition.
    needOwnTables();
    database_.prepare("INSERT INTO qiro_relationships VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)")
        .bind(1, relationship.name)
        .bind(2, relationship.origin)
        .bind(3, relationship.destination)
        .bind(4, std::int64_t{relationship.cardinality})
        .bind(5, relationship.primaryKey)
        .bind(6, relationship.foreignKey)
        .bind(7, relationship.forwardLabel)
        .bind(8, relationship.backwardLabel)
        .bind(9, std::int64_t{relationship.attachments})
        .run();
    // Inside the same change as the row, so that index and trigger are made together with it.
    if (relationship.attachments) tieAttachments(relationship);
  });
}

// Attachments go with their rows, whoever deletes these, and are found by them.
void GeoPackageStore::tieAttachments(const RelationshipInfo& relationship) {
  const std::string table = toUtf8(relationship.destination),
                    key = identifier(toUtf8(relationship.foreignKey));
  // The trigger below looks for the key once for each deleted row; without the index each time
  // would read the whole table.
  database_.run("CREATE INDEX IF NOT EXISTS " + identifier(indexPrefix(table) + "rows") + " ON " +
                identifier(table) + " (" + key + ")");
  // If a row with primary key 7 is deleted from the origin, the rows with foreign key 7 go from
  // the destination. The trigger is named after the destination, so a second one for the same
  // table fails.
  database_.run("CREATE TRIGGER " + identifier(table + kGoesWithRow) + " AFTER DELETE ON " +
                identifier(toUtf8(relationship.origin)) + " BEGIN DELETE FROM " + identifier(table) +
                " WHERE " + key + " = OLD." + identifier(toUtf8(relationship.primaryKey)) + "; END");
}

// Takes the table that holds the attachments, not their origin, because the trigger has its name
// from there. The index stays.
void GeoPackageStore::untieAttachments(std::wstring_view table) {
  database_.run("DROP TRIGGER IF EXISTS " + identifier(toUtf8(table) + kGoesWithRow));
}

// Searches by the origin. If several relationships fit, the first by name is taken; if none does,
// the result is empty.
std::optional<RelationshipInfo> GeoPackageStore::attachmentsOf(std::wstring_view table) {
  for (RelationshipInfo& relationship : relationships()) {
    // The list ends with this call, so the entry can be moved out of it.
    if (relationship.attachments && equalNoCase(relationship.origin, table)) return std::move(relationship);
  }
  return {};
}

}  // namespace qiro::store
