// A finished table takes the place of another one. Where something hangs on that, it stays, and its rows are exchanged
// (exchangerows.h); else the new one gets its name, rights, views, triggers and rules (takename.cpp).
#pragma once

#include "platform/geodatabase/postgres/datasetnames.h"
#include "platform/geodatabase/postgres/opentables.h"
#include "platform/geodatabase/postgres/references.h"
#include "platform/geodatabase/postgres/wholetables.h"

namespace qiro::store::postgres {

struct ServerSchema;

class PlaceTaking {
 public:
  // Whoever takes a place does that within a transaction of the session.
  PlaceTaking(Session& session, const DatasetNames& names, References& references, const WholeTables& tables,
              const OpenTables& open)
      : session_(session),
        connection_(session.connection()),
        names_(names),
        references_(references),
        tables_(tables),
        open_(open) {}

  // Refuses now what would be refused at the end of the work. Answers what will be replaced; null where that is no
  // table.
  std::shared_ptr<const ServerSchema> test(std::wstring_view name) const;

  // Answers the old table where it stays, with the new rows; nothing where `made` has its name now. With another name for
  // the old one, `aside`, it always has.
  std::optional<TableName> take(const TableName& made, std::wstring_view name, std::wstring_view aside) const;
  void takeName(const TableName& made, std::wstring_view name, std::wstring_view aside = {}) const;

 private:
  std::optional<TableName> exchangeRows(const TableName& made, std::wstring_view name) const;
  ServerSchema schemaOf(const TableName& table) const;
  TableName hold(std::wstring_view name, const char* mode) const;  // until the transaction ends
  void refuseReplacing(const TableName& table) const;
  void refuseReferred(const TableName& table) const;

  Session& session_;
  Connection& connection_;
  const DatasetNames& names_;
  References& references_;
  const WholeTables tables_;
  const OpenTables& open_;
};

}  // namespace qiro::store::postgres
