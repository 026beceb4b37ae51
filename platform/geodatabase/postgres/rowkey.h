// What tells the rows of a table apart: its key. Rows without one, or with another than an object id has room
// for, are told by a text that is made of what they hold, and have numbers of ours.
//
//   "DELETE FROM t AS searched WHERE " + key.isOneOf("searched", {7, 9})
#pragma once

#include <memory>
#include <span>

#include "platform/geodatabase/postgres/namedrows.h"

namespace qiro::store::postgres {

struct RowKey {
  std::vector<std::string> columns;    // quoted; all that a table has where it has no key; views have none
  bool isUnique = true;                // else rows that hold the same cannot be told apart
  std::vector<std::string> types;      // of the columns of a key, quoted
  std::shared_ptr<NamedRows> numbers;  // null where the key is an object id

  // What tells a row, in the table that the statement calls so; and whether a row is the one that `value`
  // tells.
  std::string of(const std::string& table) const;
  std::string isSame(const std::string& table, const std::string& value) const;
  std::string isOneOf(const std::string& table, std::span<const std::int64_t> ids) const;
  std::string listOf(std::span<const std::int64_t> ids) const;  // an array of what tells them

  void appendTo(std::string& list, std::int64_t id) const;  // a member of an array in binary form
  std::int64_t idOf(std::string_view sent) const;           // from the binary form
  std::int64_t idInText(std::string_view sent) const;       // from the text form
  bool isWhole() const { return !numbers; }

 private:
  bool isOneColumn() const { return isUnique && columns.size() == 1; }
  bool hasSeveral() const { return isUnique && columns.size() > 1; }
};

}  // namespace qiro::store::postgres
