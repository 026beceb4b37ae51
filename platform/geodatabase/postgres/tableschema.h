// What a table on the server is, read from the server's own catalogue and from ours.
#pragma once

#include "platform/geodatabase/postgres/columntypes.h"
#include "platform/geodatabase/postgres/serverstore.h"

namespace qiro::store::postgres {

struct ServerColumn {
  std::string name;  // quoted
  std::string read;  // how its values are asked for
  std::string type;  // quoted
  std::uint32_t typeId = 0;
  Form form = Form::text;
  std::string sequence;     // that gives its values; empty for none
  bool isWritten = true;    // else the server computes it
  bool hasDefault = false;  // new rows for which nobody chose a value get the server's
};

// Everything about a table, and what its rows are read and written with.
struct ServerSchema {
  TableInfo info;
  TableName name;
  std::vector<ServerColumn> columns;  // one a field
  ShapeColumn shape;
  ShapeForm shapeForm;
  std::string shapeValue;  // the shape as a geometry, in statements

  // What tells the rows apart, quoted: the id field. Empty for views and tables without a key of whole
  // numbers.
  std::string key() const {
    return info.oid < 0 ? std::string() : columns[static_cast<std::size_t>(info.oid)].name;
  }
};

ServerSchema readTableSchema(ServerStore& store, Connection& connection, const TableName& name);
// Creates the table without its indexes.
NewIndexes writeTableSchema(ServerStore& store, Connection& connection, TableName& name,
                            const TableInfo& info);

// What stands in tables of ours only: aliases, defaults, domains, subtypes, class ids.
void readOwnSchema(ServerStore& store, Connection& connection, ServerSchema& schema);
void writeOwnSchema(ServerStore& store, Connection& connection, const TableName& name, const TableInfo& info);
void writeOwnField(Connection& connection, const TableName& name, const FieldInfo& field);

// The declaration of a column: `"POP" integer NOT NULL`.
std::string columnDeclaration(const FieldInfo& field, const ShapeColumn& shape, std::int32_t reference);

}  // namespace qiro::store::postgres
