// What others have tied to a table and its columns: views, keys, rules, triggers, comments, also what is
// not known here. The server keeps none of it for another table of the name.
#pragma once

#include <algorithm>

#include "platform/geodatabase/postgres/tableschema.h"

namespace qiro::store::postgres {

class TableTies {
 public:
  // What the new table `made` has too is no tie: the key `key`, if its rows are told by the same, the
  // spatial index, other indexes of the same columns. Nor is what is attached to rows, and goes with them.
  TableTies(Connection& connection, const ServerSchema& table, const ServerSchema& made, int key);

  bool areNone() const { return ties_.empty() && !hasMore_ && !hasTriggers_; }
  // Nothing but indexes that copies have brought along.
  bool areOursAlone() const { return std::ranges::all_of(ties_, &Tie::isOurs) && !hasMore_ && !hasTriggers_; }
  // Nothing but that its rows are told apart by a key, beside indexes that copies have brought along.
  bool areOfKeyAlone() const {
    return std::ranges::all_of(ties_, [](const Tie& each) { return each.isKey || each.isOurs; }) &&
           !hasMore_ && !hasTriggers_;
  }
  // Rows may become others on their way into the table.
  bool hasTriggers() const { return hasTriggers_; }
  // No row can stay while others are exchanged: it may lead to one of them, and would change or go with it.
  // And rules ask once more which rows are new, when these are there already.
  bool goesAsAWhole() const { return goesAsAWhole_; }
  // Something, in words, that would go with the column, or needs its type as it is; null for nothing.
  const std::wstring* toColumn(int column, bool isAlsoOurs = true) const;
  const std::wstring* toTypeOf(int column) const;

 private:
  struct Tie {
    int column = 0;  // 0 for the table as a whole, and so for each of its columns
    std::wstring name;
    bool isIndex = false;  // made anew by itself when a type changes
    bool isKey = false;    // the primary key, its index, and the sequence that fills it alone
    bool isOurs = false;   // an index with a name of ours
  };

  std::vector<Tie> ties_;
  bool hasTriggers_ = false;
  bool goesAsAWhole_ = false;
  bool hasMore_ = false;  // comments, settings, another owner
};

}  // namespace qiro::store::postgres
