// For tables whose new rows have greater ids than all before them.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class GrowingTable {
 public:
  // The greatest id by now, noId for no rows; nothing where the table's ids tell no order.
  virtual std::optional<std::int64_t> lastRow() = 0;
  // For who brings rows with ids of their own, up to `largest`, and has begun a transaction: whether the table has no rows,
  // and nobody else gives such ids to new ones until that ends.
  virtual bool takesIdsUpTo(std::int64_t) { return false; }

 protected:
  ~GrowingTable() = default;
};

}  // namespace qiro::store
