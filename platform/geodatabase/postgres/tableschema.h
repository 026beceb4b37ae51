// What a table on the server is, read from the server's own catalogue and from ours.
#pragma once

#include <atomic>
#include <memory>

#include "platform/geodatabase/postgres/columntypes.h"
#include "platform/geodatabase/postgres/rowkey.h"
#include "platform/geodatabase/postgres/session.h"
#include "platform/geodatabase/postgres/tablename.h"

namespace qiro::store::postgres {

struct ServerColumn {
  std::string name;  // quoted; empty for the numbers that rows get here
  std::string read;  // how its values are asked for
  std::string type;  // quoted; the one behind its domains
  std::uint32_t typeId = 0, declaredId = 0;
  SentType sent;         // where values travel as another type
  std::string sequence;  // that gives its values; empty for none, or where something else may
  std::string filling;   // its default, where the server's own names are enough to say it
  int number = 0;        // among the table's columns, also those that were dropped
  Form form = Form::text;
  std::optional<int> decimals;  // of numeric(8,2): the server rounds what has more
  bool isExact = true;          // else values are read with fewer digits than the server has
  bool isWritten = true;        // else the server computes it
  bool mayFill = true;          // the user, in new rows
  bool mayRead = true;          // the user
  bool hasDefault = false;      // new rows for which nobody chose a value get the server's

  // The type of a list of its values, and one of them as the column takes it.
  const std::string& sentType() const { return sent.name.empty() ? type : sent.name; }
  std::uint32_t sentId() const { return sent.name.empty() ? typeId : sent.id; }
  std::string fromSent(const std::string& value) const {
    return sent.name.empty() ? value : value + "::" + type;
  }
  std::string asSent(const std::string& value) const {
    return sent.name.empty() ? value : value + "::" + sent.name;
  }
};

// How the ids of new rows come about.
enum class NewIds : std::uint8_t {
  fromSequence,  // some can be taken from it before the rows are sent
  fromServer,    // by a default, a trigger: it knows them when the row is there
  fromTrigger,   // if it gives any: else they are counted
  counted        // nobody gives any: they go on from the last one
};

class DatasetNames;
class References;
class SystemsOfShapes;

// What makes a table the one that somebody opened, whatever its name and those of its columns are by now.
struct TableIdentity {
  std::uint32_t table = 0;
  std::vector<int> key;      // the numbers of its columns; of all that the table has, without a key
  bool isNumbered = false;   // its rows have ids of ours
  bool hasChildren = false;  // then the same key may stand in several tables
  // What its rows and its sequences are stored in. Who empties the table and counts anew has both changed,
  // and gives old ids to new rows. Other work changes one of them.
  std::string rows, sequences;
  std::string exchanged;  // for those of a new table, when it was overwritten the last time

  bool operator==(const TableIdentity& other) const {
    return table == other.table && key == other.key && isNumbered == other.isNumbered &&
           exchanged == other.exchanged && hasChildren == other.hasChildren &&
           (rows == other.rows || sequences == other.sequences);
  }
};

// Everything about a table, and what its rows are read and written with.
struct ServerSchema {
  TableInfo info;
  TableName name;
  TableIdentity identity;
  std::vector<ServerColumn> columns;  // one a field
  RowKey key;
  NewIds newIds = NewIds::fromServer;
  bool takesCopies = true;  // else rows come with INSERT
  bool canLock = false;     // the user may lock rows
  bool returnsRows = true;  // else rules of its own write them, and nothing comes back
  bool keepsRows = false;   // a rule has nothing done in place of some changes
  // One statement adds rows without those that are there, and nothing hears of these.
  bool leavesOutKnown = false;
  bool movesRows = false;  // new ones may get into its children, or where a rule puts them

  ShapeColumn shape;
  ShapeForm shapeForm;
  std::string postgis;     // stands before its names
  std::string shapeValue;  // the shape as a geometry, in statements; `placedShape` knows its system
  bool isGeography = false;
  bool isDeclared = true;                    // the column takes shapes of one system alone
  std::shared_ptr<SystemsOfShapes> systems;  // where they may differ; null elsewhere
  // Somebody was refused because it no longer holds: whoever comes next looks at the server.
  std::shared_ptr<std::atomic<bool>> isOutdated = std::make_shared<std::atomic<bool>>(false);
  // A session's period of locks in which it was found to be true.
  std::shared_ptr<std::atomic<std::uint64_t>> checkedIn = std::make_shared<std::atomic<std::uint64_t>>(0);
};

// What a column of shapes is declared as.
struct ShapeDeclaration {
  std::int64_t modifier = -1;  // what the server keeps of "geometry(Point, 4326)"; -1 for none
  bool isGeography = false;
};

// `before` is what an open table was: its rows keep their ids.
ServerSchema readTableSchema(Session& session, const DatasetNames& names, References& references,
                             const TableName& name, const ServerSchema* before = nullptr);
// Statements call a table by its name. Behind one that has changed rows, in its savepoint, this asks whether
// they were those of the table that the schema was read from, with the same columns and key, and throws
// otherwise. The statement's lock keeps the answer true.
void requireSameTable(Session& session, const ServerSchema& schema);
// The same behind a statement that has failed, for better words: nothing is locked then. Whoever works by
// what he has seen looks at the server again.
void explainFailure(Connection& connection, const ServerSchema& schema);
[[noreturn]] void refuseChangedField(const ServerSchema& schema, const std::wstring& field);
[[noreturn]] void refuseOtherTable(const ServerSchema& schema);
[[noreturn]] void refuseUnknownRows(const ServerSchema& schema);  // without a key, and others by now
[[noreturn]] void refuseTwins(const ServerSchema& schema);        // one row was meant, several hold the same
// Creates the table without its indexes.
NewIndexes writeTableSchema(Connection& connection, const DatasetNames& names, References& references,
                            TableName& name, const TableInfo& info);

// What the server does not know: aliases, defaults, domains, subtypes, class ids.
void readOwnSchema(Connection& connection, const DatasetNames& names, ServerSchema& schema);
void writeOwnSchema(Connection& connection, const DatasetNames& names, References& references,
                    const TableName& name, const TableInfo& info);
// Whether a column may still be the field that it was noted as.
bool isStillTrue(qiroFieldType column, qiroFieldType noted);

// The declaration of a column: `"POP" integer NOT NULL`.
std::string columnDeclaration(const std::string& postgis, const FieldInfo& field, const ShapeColumn& shape,
                              std::int32_t reference);

}  // namespace qiro::store::postgres
