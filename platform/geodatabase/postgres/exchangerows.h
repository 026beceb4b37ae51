// Overwrites a table of the office by its rows: the table stays, with all that others have tied to it, known
// here or not, and they go on reading the old rows until the transaction ends.
//
//   RowExchange exchange(session, old, made);  // nobody else writes to the old table any more
//   if (exchange.isNeeded()) exchange.run();   // else the new table can have the name
//
// Fields go by name, then key to key and shapes to shapes. The rules of the table hold: what one of them
// refuses, or keeps out in silence, is told, and all is as before.
#pragma once

#include <set>

#include "platform/geodatabase/postgres/tableties.h"

namespace qiro::store::postgres {

// In short tries, for all that want to write to it meanwhile would wait behind a long one.
void lockInTries(Session& session, const TableName& table, const std::string& mode);
// Until nobody reads it for long: who waits for that with a lock keeps writers waiting.
void awaitReaders(Session& session, const TableName& table);

// The dates of a new table know their zone where those of the old one do, and only there.
void keepDates(TableInfo& made, const TableInfo& old);

class RowExchange {
 public:
  RowExchange(Session& session, const ServerSchema& old, const ServerSchema& made);

  // Whether something would be lost if a new table had the name: what others have tied to this one, a
  // comment, a type that we would not have chosen.
  bool isNeeded() const;
  // The new data has a field of the key's name, with values that tell no rows apart, and nobody needs the old key: then
  // the new table can have its own.
  bool losesKey() const;
  // Readers must let go of the table for that.
  bool changesFields() const;
  // A field that would have to change, while others need it as it is. `run` asks too; here nobody has
  // filled the new table yet.
  void refuseChanges() const;
  void run();
  // What a field of the new table is called in the old one; empty for none.
  std::wstring fieldFor(std::size_t made) const;

 private:
  struct Pair {
    std::size_t old = 0, made = 0;  // fields
    bool isChanged = false;         // the old column cannot hold the values
    bool takesNulls = false;        // which it has not allowed so far
  };

  void pairFields();
  std::map<int, std::string> declaredTypes(const TableName& table) const;
  bool hasTypeOfItsOwn(const Pair& pair) const;
  bool isKey(const Pair& pair) const;
  bool holds(const Pair& pair) const;
  bool hasRoomForTexts(const Pair& pair) const;
  bool holdsShapes() const;
  bool mustRaiseShapes() const;
  std::string oldShapes() const;  // the kind that the old column takes alone; empty for any
  bool hasNoRow(const std::string& condition) const;  // the new table
  bool mayDrop(std::size_t field) const;
  bool mustTakeNulls(const Pair& pair) const;
  bool isChanged() const;
  bool keepsRows() const;  // those that are the same in the new data
  bool needsRoom() const;  // its fields change before rows are added

  // In statements that call the tables `old` and `made`.
  const ServerColumn& old(const Pair& pair) const { return old_.columns[pair.old]; }
  const ServerColumn& made(const Pair& pair) const { return made_.columns[pair.made]; }
  std::string shapeFor() const;
  std::string emptyShape(const std::string& kind, const std::string& shape) const;
  std::string valueFor(const Pair& pair) const;  // as the old column takes it
  std::string hasSameId() const;
  std::string isSame() const;
  std::string differingRows() const;

  // The steps. Fields change before new rows come, or behind them.
  void removeRows();
  void changeFields();
  void addRows();
  bool dropOwnRules();
  void requireAllRows() const;
  void raiseSequence() const;
  struct Lacking {
    std::wstring name;
    std::string isFilled;  // a condition for rows of the old table
  };
  std::vector<Lacking> lacking() const;
  std::wstring toldOfLost() const;
  std::wstring toldOfDropped() const;
  std::wstring toldOfRounded() const;
  std::wstring toldOfRaised() const;

  [[noreturn]] void refuseKept(const std::wstring& what, char event) const;

  Session& session_;
  Connection& connection_;
  const ServerSchema& old_;
  const ServerSchema& made_;
  std::vector<Pair> pairs_;
  std::vector<std::size_t> added_;                   // fields of the new table
  std::vector<std::size_t> without_;                 // fields of the old one that get nothing
  bool hasSameKey_ = false;                          // rows of both tables are told apart by the same numbers
  std::map<int, std::string> oldTypes_, madeTypes_;  // by the numbers of columns, as they are declared
  std::optional<TableTies> ties_;                    // set behind the pairs
};

}  // namespace qiro::store::postgres
