// Tables that this program has made. Their key and spatial index are made behind their first rows, if these are many, and
// a column for what the class should hold becomes one for any shapes when others come.
#pragma once

#include <map>
#include <mutex>
#include <set>

#include "platform/geodatabase/postgres/session.h"
#include "platform/geodatabase/postgres/tablename.h"

namespace qiro::store::postgres {

struct ServerSchema;

class NewTables {
 public:
  void add(std::uint32_t table);
  void addEmpty(Connection& connection, NewIndexes indexes);  // those of a table that is there for everybody

  void postponeIndexes(Session& session, const TableName& table);
  bool takeAnyShapes(Session& session, const ServerSchema& schema);  // whether it does by now

 private:
  std::mutex mutex_;
  std::set<std::uint32_t> all_;
  std::map<std::uint32_t, NewIndexes> empty_;  // those of them that nobody has written to
};

}  // namespace qiro::store::postgres
