/*
 * Carries a drop or a rename through to everything that hangs on a table. Both first refuse a
 * table that others have locked and stop the readers here, then work through attachments,
 * overviews and the table itself, each in its own order. Overviews are tables too, so drop() and
 * rename() call themselves for them. Indexes and sequences need work at a rename alone, since the
 * server drops them with their table.
 */
#include "platform/geodatabase/postgres/wholetables.h"

#include "platform/geodatabase/postgres/attachments.h"
#include "platform/geodatabase/postgres/datasetnames.h"
#include "platform/geodatabase/postgres/exchangerows.h"
#include "platform/geodatabase/postgres/overviews.h"
#include "platform/geodatabase/postgres/owntables.h"

namespace qiro::store::postgres {
namespace {

// "roads~by_name" goes along to "streets~by_name", and so do the names that the server itself makes of a
// table's ("roads_pkey", "roads_id_seq"): another table may be called roads, and others ask for its ids by
// that name.
void renameBelongings(Connection& connection, const TableName& table, const std::string& newName) {
  // PostgreSQL cuts names to 63 bytes.
  constexpr std::size_t longest = 63;
  // Each answer holds the kind, the present name and the ending that is to stay. Indexes that fit
  // none of the three forms are left out and keep their names.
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
    if (name.size() <= own.size() || !name.ends_with(own) || own.size() >= longest) continue;
    // What stands before the ending must begin the old table name, not equal it, as the server
    // shortens long names to make room. On roads, "parcels_pkey" stays as it is.
    if (!table.table.starts_with(name.substr(0, name.size() - own.size()))) continue;
    // The ending is kept whole and the table's name gives way: "_pkey" leaves it 63 - 5 = 58.
    const std::string renamed = toUtf8(beginningOf(fromUtf8(newName), longest - own.size())) + own;
    const std::string wanted = identifier(table.owner) + "." + identifier(renamed);
    // Tables, indexes and sequences of a schema share their names. Where the wanted one is taken,
    // the old one stays, as a failed ALTER would abort a transaction around it.
    if (!connection.ask("SELECT 1 WHERE to_regclass($1) IS NOT NULL", {wanted}).empty()) continue;
    connection.run("ALTER " + row.utf8(0) + " " + identifier(table.owner) + "." + identifier(name) +
                   " RENAME TO " + identifier(renamed));
  }
}

}  // namespace

void WholeTables::free(const TableName& table, std::wstring_view name) const {
  // Comes first, so that a refusal leaves the readers running.
  locks_.refuseExcluded(table.id, name);
  readers_.stop(table.id);
}

// They go with what they are attached to.
void WholeTables::dropAttachments(const TableName& table) const {
  for (const std::uint32_t attachments : attachmentsOf(connection_, table.id)) {
    readers_.stop(attachments);
    const TableName own = tableNumbered(connection_, attachments);
    lockInTries(session_, own, "ACCESS EXCLUSIVE");  // others may be looking at photos
    connection_.run("DROP TABLE " + own.quoted());
    forgetTable(connection_, attachments);
  }
}

void WholeTables::drop(const TableName& table, std::wstring_view name) const {
  free(table, name);
  dropAttachments(table);
  // An overview's own belongings go the same way, and a refusal names the table that the caller
  // asked for.
  for (const Overview& overview : overviewsOf(connection_, table)) drop(overview.table, name);
  connection_.run("DROP " + table.kind + " " + table.quoted());
  if (hasOwnTables(connection_)) forgetTable(connection_, table.id);
}

void WholeTables::rename(const TableName& table, const std::string& newName) const {
  free(table, fromUtf8(table.table));
  // Asked for while `table` still bears its old name.
  const std::vector<Overview> overviews = overviewsOf(connection_, table);
  connection_.run("ALTER " + table.kind + " " + table.quoted() + " RENAME TO " + identifier(newName) +
                  noteNewName(connection_, table.id));
  // Takes the old name, by which the belongings are recognized; they are looked up by the table's
  // id, which a rename keeps.
  renameBelongings(connection_, table, newName);
  const TableName now{table.id, table.owner, newName};
  for (const Overview& overview : overviews) {
    connection_.run(linkOverview(connection_, overview, now));
    rename(overview.table, nameOfOverview(connection_, now, overview.factor));
  }
  renameAttachments(connection_, table, newName);
}

}  // namespace qiro::store::postgres
