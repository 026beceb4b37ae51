// The rows that a reader has taken along out of the file, the one in hand among them: they come as they were then. When its
// own program has written to their table meanwhile, they are read again before they come, some at a time.
#pragma once

#include "platform/geodatabase/sqlite/database.h"
#include "platform/geodatabase/store/keptrows.h"

namespace qiro::store {

class RowsAlong {
 public:
  // The row at which the statement stands, with so many columns. `next`: the place of the chosen one that follows it.
  void add(const Statement& row, int columns, std::size_t next);
  std::uint64_t size() const { return rows_.size(); }  // in bytes
  bool isEmpty() const { return rows_.empty() && renewed_.empty(); }
  void drop() { rows_ = {}, renewed_ = {}; }

  // Takes the next one in hand; false when there is none.
  bool next();
  std::size_t nextChosen() const { return nextChosen_; }  // behind the last one that came

  // The row in hand; empty where a statement stands at it.
  std::span<const Cell> inHand() const { return inHand_; }
  // A copy of it, or of the row at which the statement stands, for as long as it is in hand.
  void keepInHand(const Statement& row, int columns);
  void leaveInHand() { isCopied_ = false, inHand_ = {}; }

  // Their own program has written: those that have not come yet are read again, also those that were already.
  void beLive();
  bool isLive() const { return isLive_; }
  void beAsTheyWere() { isLive_ = false; }  // those that are left
  // Whether it is time to read some again, by a statement that finds a row by its id.
  bool needsToRenew() const { return isLive_ && renewed_.empty() && !rows_.empty(); }
  void renewSome(Statement& byId);

 private:
  KeptRows rows_;  // the last cell: the place of the chosen one behind it
  std::size_t nextChosen_ = 0;
  std::span<const Cell> inHand_;
  bool isCopied_ = false;
  std::vector<Cell> copy_;  // of the row in hand; the next one takes its memory over
  std::string bytes_;       // of its cells

  bool isLive_ = false;
  KeptRows renewed_;                   // of `rows_`
  std::vector<std::uint64_t> places_;  // in `rows_`, behind each of them
  std::size_t given_ = 0;              // of them
  std::size_t atOnce_ = 1;
};

}  // namespace qiro::store
