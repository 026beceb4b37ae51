// Rows of a table that keeps no state for its readers, as a server's or a shapefile: whoever sorts them takes them along,
// since others may have changed or deleted them before they are read again.
//
//   auto sorted = std::make_unique<SortedRows>(fields);
//   places.push_back(sorted->keep(id, cellOf));         // of each row
//   sorted->comeIn(places);                             // once they are in order
#pragma once

#include <algorithm>
#include <functional>

#include "platform/geodatabase/store/keptrows.h"

namespace qiro::store {

class SortedRows final : public RowReader {
 public:
  // Others have no value.
  explicit SortedRows(std::vector<std::int32_t> fields) : fields_(std::move(fields)) {}

  // Answers its place, for `comeIn`.
  std::int64_t keep(std::int64_t id, const std::function<Cell(std::int32_t field)>& cellOf) {
    const auto place = static_cast<std::int64_t>(rows_.size());
    rows_.add(Cell::of(id));
    for (const std::int32_t field : fields_) rows_.add(cellOf(field));
    rows_.endRow();
    return place;
  }
  void comeIn(std::vector<std::int64_t> places) { places_ = std::move(places); }

  bool next() override {
    if (next_ == places_.size()) return false;
    rows_.go(static_cast<std::uint64_t>(places_[next_++]));
    row_ = rows_.next();
    return true;
  }
  std::int64_t id() override { return row_[0].integer; }
  Cell cell(std::int32_t field) override {
    const auto found = std::ranges::find(fields_, field);
    return found == fields_.end() ? Cell() : row_[static_cast<std::size_t>(found - fields_.begin()) + 1];
  }

 private:
  const std::vector<std::int32_t> fields_;
  KeptRows rows_;
  std::vector<std::int64_t> places_;
  std::size_t next_ = 0;
  std::span<const Cell> row_;
};

}  // namespace qiro::store
