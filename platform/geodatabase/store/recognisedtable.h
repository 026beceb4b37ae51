// For tables that are closed between two uses: what tells afterwards whether the rows have the ids that they
// had.
#pragma once

#include <functional>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class RecognisedTable {
 public:
  using Test = std::function<bool(TableStore& now)>;
  // Null where the table had better stay open. Rows keep their ids as long as the test is there, but for
  // changes by other programs.
  virtual Test recognise() = 0;

 protected:
  ~RecognisedTable() = default;
};

}  // namespace qiro::store
