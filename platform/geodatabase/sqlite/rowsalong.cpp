/*
 * Queues rows of a statement, each with one extra last cell for the place of the chosen row behind
 * it, and hands them out one by one. After beLive, renewSome reads the rows left in rows_ again by
 * id into renewed_, which next prefers. A caller asks needsToRenew before next, or the old values
 * come.
 */
#include "platform/geodatabase/sqlite/rowsalong.h"

#include <algorithm>

namespace qiro::store {

void RowsAlong::add(const Statement& row, int columns, std::size_t next) {
  const auto lock = row.lock();
  // This row is itself the chosen one at next - 1: with next 5, nextChosen gives 4 until a row is
  // taken.
  if (isEmpty() && next > 0) nextChosen_ = next - 1;
  for (int column = 0; column < columns; ++column) rows_.add(row.cell(column));
  rows_.add(Cell::of(static_cast<std::int64_t>(next)));
  rows_.endRow();
}

bool RowsAlong::next() {
  KeptRows& from = renewed_.empty() ? rows_ : renewed_;
  if (from.empty()) return false;
  inHand_ = from.next();
  nextChosen_ = static_cast<std::size_t>(inHand_.back().integer);
  ++given_;
  return true;
}

void RowsAlong::keepInHand(const Statement& row, int columns) {
  if (std::exchange(isCopied_, true)) return;
  const auto lock = row.lock();
  copy_.resize(static_cast<std::size_t>(columns)), bytes_.clear();
  for (int column = 0; column < columns; ++column) {
    const auto at = static_cast<std::size_t>(column);
    copy_[at] = inHand_.empty() ? row.cell(column) : inHand_[at];
    if (!copy_[at].data.empty()) bytes_.append(copy_[at].data);
  }
  // The pointers are set only now, since an append may move bytes_.
  const char* at = bytes_.data();
  for (Cell& cell : copy_) cell.data = {std::exchange(at, at + cell.data.size()), cell.data.size()};
  inHand_ = copy_;
}

void RowsAlong::beLive() {
  isLive_ = true;
  // With 4 renewed and 2 given, rows_ goes back to places_[1], so that the other two are read
  // again.
  if (!renewed_.empty() && given_ > 0) rows_.go(places_[given_ - 1]);
  renewed_ = {}, atOnce_ = 1;
}

// Each look locks the file. So many are read again at once, and ever more as long as the caller writes nothing.
void RowsAlong::renewSome(Statement& byId) {
  constexpr std::size_t kMostAtOnce = 1024;
  renewed_ = {}, places_.clear(), given_ = 0;
  // Rows that are gone count too, so renewed_ can stay empty while rows_ has more.
  for (std::size_t i = 0; i < atOnce_ && !rows_.empty(); ++i) {
    const std::span<const Cell> old = rows_.next();
    if (byId.bind(1, old[0].integer).step()) {  // else it is gone
      for (int column = 0; column + 1 < static_cast<int>(old.size()); ++column)
        renewed_.add(byId.cell(column));
      renewed_.add(old.back());
      renewed_.endRow();
      places_.push_back(rows_.place());
    }
    byId.reset();
  }
  atOnce_ = std::min(atOnce_ * 2, kMostAtOnce);
}

}  // namespace qiro::store
