// New names for datasets, and for what is called after them.
#include "platform/geodatabase/postgres/overviews.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/servertable.h"

namespace qiro::store::postgres {
namespace {

// "roads~by_name" goes along to "streets~by_name", and so do the names that the server itself makes of a
// table's ("roads_pkey", "roads_id_seq"): another table may be called roads, and others ask for its ids by
// that name.
void renameBelongings(Connection& connection, const TableName& table, const std::string& newName) {
  // PostgreSQL keeps 63 bytes of a name.
  constexpr std::size_t longest = 63;
  // Each row has the kind, the present name and the ending that is to stay: "~by_name" of
  // "roads~by_name", "_pkey" of a primary key, "_name_idx" of "roads_name_idx", "_id_seq" of the
  // sequence that belongs to column id.
  constexpr const char* find = R"(
SELECT 'INDEX', c.relname, CASE WHEN strpos(c.relname, '~') > 1 THEN substr(c.relname, strpos(c.relname, '~'))
    WHEN i.indisprimary THEN '_pkey' ELSE substr(c.relname, length($2) + 1) END
  FROM pg_index i JOIN pg_class c ON c.oid = i.indexrelid
  WHERE i.indrelid = $1 AND (strpos(c.relname, '~') > 1 OR i.indisprimary
    OR starts_with(c.relname, $2 || '_') AND c.relname ~ '_(idx|key)$')
UNION ALL SELECT 'SEQUENCE', c.relname, '_' || a.attname || '_seq' FROM pg_depend d
  JOIN pg_class c ON c.oid = d.objid AND c.relkind = 'S'
  JOIN pg_attribute a ON a.attrelid = d.refobjid AND a.attnum = d.refobjsubid
  WHERE d.refobjid = $1 AND d.classid = 'pg_class'::regclass AND d.refclassid = 'pg_class'::regclass
    AND d.deptype IN ('a', 'i'))";
  for (const AnswerRow row : connection.ask(find, {table.id, table.table})) {
    const std::string name = row.utf8(1), own = row.utf8(2);
    // Leaves alone what does not end as expected, such as a primary key that somebody has named
    // differently, and endings that leave no room for a beginning.
    if (name.size() <= own.size() || !name.ends_with(own) || own.size() >= longest) continue;
    // The rest must begin the table's name but need not be all of it, as the server shortens long
    // names to fit the ending. "roads_pkey" of roads passes, "other_pkey" does not.
    if (!table.table.starts_with(name.substr(0, name.size() - own.size()))) continue;
    // The ending stays whole and the beginning gives way: "_pkey" leaves 63 - 5 = 58 for the new
    // name.
    const std::string renamed = toUtf8(beginningOf(fromUtf8(newName), longest - own.size())) + own;
    const std::string wanted = identifier(table.owner) + "." + identifier(renamed);
    // A name that is taken already is no reason to fail: the index or sequence then keeps its old
    // one.
    if (!connection.ask("SELECT 1 WHERE to_regclass($1) IS NOT NULL", {wanted}).empty()) continue;
    connection.run("ALTER " + row.utf8(0) + " " + identifier(table.owner) + "." + identifier(name) +
                   " RENAME TO " + identifier(renamed));
  }
}

}  // namespace

void ServerStore::rename(std::wstring_view name, qiroDatasetType type, std::wstring_view newName) {
  change([&](Connection& connection) {
    const TableName place = placeFor(connection, newName);
    // A change of letters alone, from "Roads" to "roads", finds the dataset itself under the new
    // name. Then checkedName alone looks at it.
    const bool isSame = equalNoCase(name, newName) || equalNoCase(name, fullName(place.owner, place.table));
    const TableName wanted = isSame ? TableName{} : this->newName(connection, newName);
    const std::string last = isSame ? checkedName(connection, newName).table : wanted.table;
    // These two are no tables but rows in qiro_catalog, so a changed name there is all.
    if (type == qiroDTRelationshipClass || type == qiroDTFeatureDataset) {
      const bool isRelationship = type == qiroDTRelationshipClass;
      connection.ask(
          std::string("UPDATE qiro_catalog.") + (isRelationship ? "relationships" : "feature_datasets") +
              " SET name = $1 WHERE id = $2",
          {last, isRelationship ? relationshipId(connection, name) : featureDatasetId(connection, name)});
      return;
    }
    TableName table = tableNamed(connection, name);
    if (table.table == last) return;  // a draft, which has no letters of its own
    renameTable(connection, table, last);
    table.table = last;
    // Whoever has the table open holds the old name and must learn the new one, once the server
    // has taken it.
    if (const auto open = openTable(table.id)) open->follow(table);
  });
}

// Takes the table with its old name, which the steps after the ALTER still need to recognize what
// is called after it. Readers are stopped first because renaming wants the table exclusively and
// would wait for them.
void ServerStore::renameTable(Connection& connection, const TableName& table, const std::string& newName) {
  locks_.refuseExcluded(table.id, fromUtf8(table.table));
  stopReaders(table.id);
  // Asked before the ALTER, while the name in table is still the right one.
  const std::vector<Overview> overviews = overviewsOf(connection, table);
  connection.run("ALTER " + table.kind + " " + table.quoted() + " RENAME TO " + identifier(newName) +
                 noteNewName(connection, table.id));
  renameBelongings(connection, table, newName);
  const TableName now{table.id, table.owner, newName};
  for (const Overview& overview : overviews) {
    // Linked to the new name while the overview still has its own old one; then it is renamed in
    // the same way as the table, with its index and sequence.
    connection.run(linkOverview(connection, overview, now));
    renameTable(connection, overview.table, nameOfOverview(connection, now, overview.factor));
  }
  renameAttachments(connection, table, newName);
}

// Their names are made of their table's: the next table of the old name needs them.
void ServerStore::renameAttachments(Connection& connection, const TableName& table,
                                    const std::string& newName) {
  // From roads to streets, "roads_x" becomes "streets_x"; names that do not begin with the old one
  // stay.
  const auto renamed = [&](const std::string& own) {
    return own.starts_with(table.table) ? newName + own.substr(table.table.size()) : own;
  };
  for (const std::uint32_t attachments : attachmentsOf(connection, table.id)) {
    const TableName own = tableNumbered(connection, attachments);
    if (renamed(own.table) != own.table)
      connection.run("ALTER TABLE " + own.quoted() + " RENAME TO " + identifier(renamed(own.table)));
    // The same exchange for the names of relationships that lead to these attachments: substr
    // keeps what follows the old name.
    connection.ask(
        "UPDATE qiro_catalog.relationships SET name = $1 || substr(name, length($2) + 1) WHERE destination "
        "= $3 AND starts_with(name, $2)",
        {newName, table.table, attachments});
  }
}

}  // namespace qiro::store::postgres
