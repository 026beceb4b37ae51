/*
 * Keeps the tables of attachments in step with the table whose rows they belong to. The functions
 * that change them first ask attachmentsOf, which reads their ids from the catalog's
 * relationships, and then take one after the other. takeBelongings joins the rest: it renames,
 * ties the foreign keys anew, moves the catalog's entries and shares rights last. No transaction
 * begins or ends here, so keeping these steps together is up to the caller.
 */
#include "platform/geodatabase/postgres/attachments.h"

#include "platform/geodatabase/postgres/datasetnames.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/tablerights.h"

namespace qiro::store::postgres {

std::vector<std::uint32_t> attachmentsOf(Connection& connection, std::uint32_t table) {
  std::vector<std::uint32_t> result;
  // A database without these tables gives an empty list, and the loops of the callers then do
  // nothing.
  if (!hasOwnTables(connection)) return result;
  for (const AnswerRow row : connection.ask(
           "SELECT destination::oid FROM qiro_catalog.relationships WHERE origin = $1 AND attachments",
           {table}))
    result.push_back(static_cast<std::uint32_t>(row.integer(0)));
  return result;
}

std::string tieToRows(const TableName& attachments, const std::string& foreignKey, const TableName& table,
                      const std::string& key) {
  // The check waits for the commit, so attachments may be written before their row; deleting them
  // with it does not wait. Both column names go in as they are, so they must come quoted where
  // they need it.
  return "ALTER TABLE " + attachments.quoted() + " ADD FOREIGN KEY (" + foreignKey + ") REFERENCES " +
         table.quoted() + " (" + key + ") ON DELETE CASCADE DEFERRABLE INITIALLY DEFERRED";
}

void shareWithRows(Connection& connection, const TableName& table) {
  for (const std::uint32_t each : attachmentsOf(connection, table.id)) {
    const TableName attachments = tableNumbered(connection, each);
    if (const std::string rights = rightsOf(connection, table, attachments, false); !rights.empty())
      connection.run(rights);
    // Empty when the table has no row security or no foreign key leads to it: then rights alone
    // are shared. Only the first column of a key is looked at.
    const Answer guarded = connection.ask(
        "SELECT quote_ident(p.attname), quote_ident(f.attname) FROM pg_class c JOIN pg_constraint k ON confrelid = "
        "c.oid AND conrelid = $2 JOIN pg_attribute p ON p.attrelid = c.oid AND p.attnum = confkey[1] JOIN pg_attribute "
        "f ON f.attrelid = conrelid AND f.attnum = conkey[1] WHERE c.oid = $1 AND relrowsecurity",
        {table.id, each});
    if (guarded.empty()) continue;
    // Who does not see a row does not see what is attached to it.
    connection.run("DROP POLICY IF EXISTS of_rows ON " + attachments.quoted() +
                   "; CREATE POLICY of_rows ON " + attachments.quoted() + " USING (EXISTS (SELECT FROM " +
                   table.quoted() + " AS rows WHERE rows." + guarded[0].utf8(0) + " = " + guarded[0].utf8(1) +
                   ")); ALTER TABLE " + attachments.quoted() + " ENABLE ROW LEVEL SECURITY");
  }
}

// Their names are made of their table's: the next table of the old name needs them.
void renameAttachments(Connection& connection, const TableName& table, const std::string& newName) {
  const auto renamed = [&](const std::string& own) {
    // When "lots" becomes "parcels", "lots_files" becomes "parcels_files". A name that does not
    // begin with the table's stays.
    return own.starts_with(table.table) ? newName + own.substr(table.table.size()) : own;
  };
  for (const std::uint32_t attachments : attachmentsOf(connection, table.id)) {
    const TableName own = tableNumbered(connection, attachments);
    if (renamed(own.table) != own.table)
      connection.run("ALTER TABLE " + own.quoted() + " RENAME TO " + identifier(renamed(own.table)));
    // The relationship is renamed by its own beginning, even where its table kept its name. substr
    // counts from 1: behind "lots", of length 4, the rest begins at 5.
    connection.ask(
        "UPDATE qiro_catalog.relationships SET name = $1 || substr(name, length($2) + 1) WHERE destination "
        "= $3 AND starts_with(name, $2)",
        {newName, table.table, attachments});
  }
}

void takeBelongings(Connection& connection, const ServerSchema& old, const ServerSchema& made) {
  const std::string oldId = std::to_string(old.name.id), newId = std::to_string(made.name.id);
  // The attachments are still called after the new table here, so its name is the beginning to
  // replace.
  renameAttachments(connection, made.name, old.name.table);
  for (const std::uint32_t each : attachmentsOf(connection, made.name.id)) {
    const TableName attachments = tableNumbered(connection, each);
    const Answer key = connection.ask(
        "SELECT k.conname, a.attname FROM pg_constraint k JOIN pg_attribute a ON attrelid = conrelid AND attnum = "
        "conkey[1] WHERE contype = 'f' AND conrelid = $1 AND confrelid = $2",
        {each, made.name.id});
    if (key.empty()) continue;
    // PostgreSQL alters no table that has deferred checks pending, so these run first.
    connection.run("SET CONSTRAINTS ALL IMMEDIATE; ALTER TABLE " + attachments.quoted() +
                   " DROP CONSTRAINT " + identifier(key[0].bytes(0)) + "; " +
                   tieToRows(attachments, identifier(key[0].bytes(1)), old.name, old.key.columns[0]));
    connection.ask("UPDATE qiro_catalog.relationships SET primary_key = $1 WHERE destination = $2",
                   {old.info.fields[static_cast<std::size_t>(old.info.oid)].name, each});
  }
  std::string statements;
  // The old table's entries go before the new ones take its id, so that the two never stand side
  // by side.
  for (const char* const list : {"metadata", "objects"})
    statements += std::string("DELETE FROM qiro_catalog.") + list + " WHERE table_id = " + oldId +
                  "; UPDATE qiro_catalog." + list + " SET table_id = " + oldId +
                  " WHERE table_id = " + newId + "; ";
  for (const char* const end : {"origin", "destination"})
    statements += std::string("UPDATE qiro_catalog.relationships SET ") + end + " = " + oldId + " WHERE " +
                  end + " = " + newId + "; ";
  connection.run(statements);
  // Only now do the relationships name the old table as origin; any earlier, attachmentsOf would
  // miss those just moved.
  shareWithRows(connection, old.name);
}

}  // namespace qiro::store::postgres
