// Ids that rows were given in a transaction which is undone: whoever has such a row in hand must not meet another one by it.
// So tables count on behind them, as the sequences of servers do. Their counts go into the file with the next transaction.
//
//   given.note(database);     // before a transaction, or a level of it, is undone; and before one deletes a table
//   given.areUndone();        // behind that
//   given.countOn(database);  // in a transaction
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/geodatabase/sqlite/database.h"

namespace qiro::store {

class GivenIds {
 public:
  void note(Database& database);
  void areUndone() { mayBeMissing_ = true; }
  void countOn(Database& database);

 private:
  struct Count {
    std::string table;
    std::int64_t last = 0;
  };
  using Counts =
      std::map<std::int64_t, Count>;  // by their places in SQLite's list, which renamed tables keep
  static Counts countsIn(Database& database);
  Counts noted_;
  bool mayBeMissing_ = false;  // in the file
};

}  // namespace qiro::store
