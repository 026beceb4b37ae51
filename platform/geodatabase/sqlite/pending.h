// What belongs to the rows of a table and is written behind them, in one go: its spatial index, its entry
// in the list of contents. The store keeps it until the transaction ends, also when the table is released.
#pragma once

namespace qiro::store {

class Pending {
 public:
  virtual ~Pending() = default;
  virtual void settle() = 0;   // writes what waits; may be called when nothing does
  virtual void abandon() = 0;  // the rows are undone, and what waits with them

  // A level of the transaction begins, which may be undone alone; and that it was.
  virtual void beginLevel() { settle(); }
  virtual void levelUndone() { abandon(); }
};

}  // namespace qiro::store
