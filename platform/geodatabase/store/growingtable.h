// For tables whose new rows have greater ids than all before them.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class GrowingTable {
 public:
  // The greatest id by now, noId for no rows; nothing where the table's ids tell no order.
  virtual std::optional<std::int64_t> lastRow() = 0;

 protected:
  ~GrowingTable() = default;
};

}  // namespace qiro::store
