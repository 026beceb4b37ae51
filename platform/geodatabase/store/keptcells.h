// A copy of some cells that has their bytes: for cells whose reader is about to move on.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class KeptCells {
 public:
  void add(const Cell& cell) {
    cells_.push_back(cell);
    if (cell.kind != Cell::Kind::text && cell.kind != Cell::Kind::bytes) return;
    // Bytes of their own for each: a growing buffer would move those that are there.
    bytes_.push_back(std::make_unique<char[]>(cell.data.size()));
    cell.data.copy(bytes_.back().get(), cell.data.size());
    cells_.back().data = {bytes_.back().get(), cell.data.size()};
  }
  std::span<const Cell> cells() const { return cells_; }

 private:
  std::vector<Cell> cells_;
  std::vector<std::unique_ptr<char[]>> bytes_;
};

}  // namespace qiro::store
