// Rows that had to come before they were wanted; on disk when they are many.
#pragma once

#include <cstring>

#include "platform/geodatabase/store/rowstore.h"
#include "platform/os/scratchfile.h"

namespace qiro::store {

class KeptRows {
 public:
  void add(const Cell& cell) {  // of the row that `endRow` ends
    const Head head{cell.kind, cell.data.size(), cell.integer};
    bytes_.append({reinterpret_cast<const char*>(&head), sizeof head});
    bytes_.append(cell.data);
    ++columns_;
  }
  void endRow() { row_.resize(std::exchange(columns_, 0)); }
  std::uint64_t size() const { return bytes_.size(); }
  bool empty() const { return at_ == bytes_.size(); }

  // The next row; its cells are good until another one is added or comes.
  std::span<const Cell> next() {
    const std::span<const char> all = bytes_.read();
    for (Cell& cell : row_) {
      Head head;
      std::memcpy(&head, &all[at_], sizeof head);
      at_ += sizeof head;
      cell = Cell::of(head.number);
      cell.kind = head.kind;
      cell.data = {all.data() + at_, head.size};
      at_ += head.size;
    }
    return row_;
  }

 private:
  struct Head {
    Cell::Kind kind;
    std::size_t size;
    std::int64_t number;  // or the bits of a real one
  };
  ScratchArray<char> bytes_;
  std::uint64_t at_ = 0;
  std::size_t columns_ = 0;
  std::vector<Cell> row_;
};

}  // namespace qiro::store
