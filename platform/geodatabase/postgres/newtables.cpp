/*
 * Remembers which tables were made here and which of them are still empty, to change them cheaply
 * while that is possible. `addEmpty` notes the indexes of a table, and `postponeIndexes` uses that
 * note once, to drop them and hand them to the session for later. The mutex guards only the two
 * collections and is not held while the server is asked.
 */
#include "platform/geodatabase/postgres/newtables.h"

#include "platform/geodatabase/postgres/tableschema.h"

namespace qiro::store::postgres {

void NewTables::add(std::uint32_t table) {
  const std::lock_guard lock(mutex_);
  all_.insert(table);
}

void NewTables::addEmpty(Connection& connection, NewIndexes indexes) {
  for (const AnswerRow row :
       connection.ask("SELECT indexrelid FROM pg_index WHERE indrelid = $1", {indexes.table}))
    indexes.made.push_back(row.utf8(0));
  const std::lock_guard lock(mutex_);
  empty_[indexes.table] = std::move(indexes);
}

void NewTables::postponeIndexes(Session& session, const TableName& table) {
  NewIndexes indexes;
  {
    const std::lock_guard lock(mutex_);
    const auto found = empty_.find(table.id);
    if (found == empty_.end()) return;
    indexes = found->second;
    // Taken out before the attempt, so a table gets only one, even if it fails.
    empty_.erase(found);
  }
  try {
    session.together([&] {
      Connection& connection = session.connection();
      // With this lock no row can come between the look for rows and the dropping of the indexes.
      // NOWAIT turns a wait into a failure, which leaves the indexes as they are.
      connection.run("LOCK TABLE " + table.quoted() + " IN ACCESS EXCLUSIVE MODE NOWAIT");
      if (!connection.ask("SELECT FROM " + table.quoted() + " LIMIT 1").empty()) return;
      // Only those that were made with the table: nobody makes others again.
      const Answer made = connection.ask(
          "SELECT c.relname, i.indisprimary FROM pg_index i JOIN pg_class c ON c.oid = i.indexrelid WHERE "
          "i.indexrelid = ANY ($1::oid[])",
          {arrayText(indexes.made)});
      for (const AnswerRow row : made) {
        // PostgreSQL does not drop the index of a primary key by itself, only together with its
        // constraint.
        connection.run(row.truth(1)
                           ? "ALTER TABLE " + table.quoted() + " DROP CONSTRAINT " + identifier(row.bytes(0))
                           : "DROP INDEX " + identifier(table.owner) + "." + identifier(row.bytes(0)));
      }
      session.defer(indexes);
    });
  } catch (const Failure&) {
    // Somebody looks at it, or other tables need its key: then the indexes grow with the rows.
  }
}

bool NewTables::takeAnyShapes(Session& session, const ServerSchema& schema) {
  {
    const std::lock_guard lock(mutex_);
    if (!all_.contains(schema.name.id)) return false;
  }
  // The table must have a shape field: a negative number would become a huge index here.
  const auto at = static_cast<std::size_t>(schema.info.shape);
  ShapeColumn any = schema.shape;
  any.type = qiroGeometryAny;
  try {
    session.settle();
    session.together([&] {
      Connection& connection = session.connection();
      connection.run("ALTER TABLE " + schema.name.quoted() + " ALTER COLUMN " + schema.columns[at].name +
                     " TYPE " + connection.postgis() +
                     declaredType(schema.info.fields[at], any, schema.shapeForm.reference));
    });
    return true;
  } catch (const Failure&) {
    // A lost connection says nothing about the table, so it must not pass for a plain no.
    if (session.connection().isLost()) throw;
    return false;  // somebody looks at it, or has made a view of it
  }
}

}  // namespace qiro::store::postgres
