// Some rows of a table, by which it is recognised. A table that another program has put in the place of one
// of its own has the same number in the list of contents, the same name and often the same columns: only its
// rows tell that their ids mean others now.
#pragma once

#include "platform/geodatabase/sqlite/tableschema.h"

namespace qiro::store {

class KnownRows {
 public:
  KnownRows(GeoPackageStore& store, const TableSchema& table);  // those that are there now
  // Edits may have changed or deleted some of them, and other programs change a schema to append rows: the
  // shapes that are left are the same then, or most values in a table without any. Where none is left, and there are rows
  // with smaller ids than all had, others have made the table anew: it goes on with greater ones.
  bool areIn(GeoPackageStore& store, const TableSchema& table) const;
  bool isEmpty() const { return rows_.empty(); }
  std::int64_t lastId() const { return rows_.empty() ? 0 : rows_.back().id; }

 private:
  struct Row {
    std::int64_t id;
    std::vector<std::string> values;
  };
  std::vector<std::wstring> fields_;
  std::vector<Row> rows_;
  std::uint32_t deletions_;  // by this process until then: a table that it has emptied may begin anew
};

}  // namespace qiro::store
