// Rows that had to come before they were wanted; on disk when they are many.
//
//   for (const Cell& cell : row) rows.add(cell);
//   rows.endRow();                                  // all rows have as many cells
//   while (!rows.empty()) use(rows.next());
#pragma once

#include <cstring>
#include <utility>

#include "platform/geodatabase/store/rowstore.h"
#include "platform/os/scratchfile.h"

namespace qiro::store {

class KeptRows {
 public:
  void add(const Cell& cell) {
    const auto size = static_cast<std::int64_t>(cell.data.size());
    char head[kHead];
    head[0] = static_cast<char>(cell.kind);
    std::memcpy(&head[1], hasData(cell.kind) ? &size : &cell.integer, sizeof size);
    bytes_.append(head);
    if (hasData(cell.kind)) bytes_.append(cell.data);
    ++columns_;
  }
  void endRow() { row_.resize(std::exchange(columns_, 0)); }

  std::uint64_t size() const { return bytes_.size(); }  // in bytes, also of those that have come
  bool empty() const { return at_ == bytes_.size(); }

  std::uint64_t place() const { return at_; }  // of the next row
  // The next row to come is the one before which `size` was this.
  void go(std::uint64_t place) { at_ = place; }
  // The next row; its cells are good until another one comes or is added.
  std::span<const Cell> next() {
    const std::span<const char> all = bytes_.read();
    for (Cell& cell : row_) {
      std::int64_t word = 0;
      std::memcpy(&word, &all[at_ + 1], sizeof word);
      cell = Cell::of(word);  // of a real one its bits
      cell.kind = static_cast<Cell::Kind>(all[at_]);
      at_ += kHead;
      if (!hasData(cell.kind)) continue;
      cell.data = {all.data() + at_, static_cast<std::size_t>(word)};
      at_ += cell.data.size();
    }
    return row_;
  }

 private:
  // In front of each cell: its kind, and its number or the size of what follows.
  static constexpr std::size_t kHead = 1 + sizeof(std::int64_t);
  static bool hasData(Cell::Kind kind) { return kind == Cell::Kind::text || kind == Cell::Kind::bytes; }

  ScratchArray<char> bytes_;
  std::size_t at_ = 0;
  std::size_t columns_ = 0;  // of the row that is being added
  std::vector<Cell> row_;
};

}  // namespace qiro::store
