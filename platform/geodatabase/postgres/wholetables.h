// Drops and renames tables with all that belongs to them: indexes and sequences, attachments, smaller forms of rasters,
// and what our own lists say of them. The thread's readers let go of a table first, and who has its schema for himself
// keeps it.
#pragma once

#include "platform/geodatabase/postgres/openreaders.h"
#include "platform/geodatabase/postgres/serverlocks.h"
#include "platform/geodatabase/postgres/tablename.h"

namespace qiro::store::postgres {

class WholeTables {
 public:
  WholeTables(Session& session, ServerLocks& locks, OpenReaders& readers)
      : session_(session), connection_(session.connection()), locks_(locks), readers_(readers) {}

  // Messages call the table by `name`.
  void drop(const TableName& table, std::wstring_view name) const;
  void dropAttachments(const TableName& table) const;
  void rename(const TableName& table, const std::string& newName) const;
  // Of readers here. Throws for a lock of others.
  void free(const TableName& table, std::wstring_view name) const;
  void stopReaders(const TableName& table) const { readers_.stop(table.id); }

 private:
  Session& session_;
  Connection& connection_;
  ServerLocks& locks_;
  OpenReaders& readers_;
};

}  // namespace qiro::store::postgres
