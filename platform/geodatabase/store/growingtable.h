// For tables whose new rows have greater ids than all before them.
#pragma once

#include <functional>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class GrowingTable {
 public:
  // The greatest id by now, noId for no rows; nothing where the table's ids tell no order.
  virtual std::optional<std::int64_t> lastRow() = 0;
  // Another number as soon as new rows have got old ids: who remembers ids from before means none of these rows. The second
  // is for who has rows in hand that nobody else can change by now, where what is known may be some moments old.
  virtual std::int64_t filling() { return 0; }
  virtual std::int64_t fillingNow() { return filling(); }
  // For who brings rows with ids of their own, and has begun a transaction: whether the table has no rows, and nobody else
  // gives such ids to new ones until that ends. Where it has none and others might, a copy is told why. `last` looks for
  // the greatest id that is to come, and is not called by all. Another filling has begun then.
  virtual bool takesIds(const std::function<std::int64_t()>& /*last*/) { return false; }

 protected:
  ~GrowingTable() = default;
};

// Of the object that is kept about a table when it has been filled anew. It is nobody's: lists of all kinds leave it out.
inline constexpr const wchar_t* kFilled = L"filled";

}  // namespace qiro::store
