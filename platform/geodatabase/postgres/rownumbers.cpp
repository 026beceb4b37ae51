#include "platform/geodatabase/postgres/rownumbers.h"

#include <algorithm>
#include <functional>

namespace qiro::store::postgres {

std::int64_t RowNumbers::numberOf(std::string_view name) {
  const std::lock_guard lock(mutex_);
  if (2 * rows_.size() >= table_.size()) grow();
  const std::uint64_t hash = std::hash<std::string_view>()(name);
  std::uint32_t& known = placeOf(hash, &name);
  if (known == 0) {
    names_.append({name.data(), name.size()});
    rows_.push_back({(rows_.empty() ? 0 : rows_.back().end) + name.size(), hash});
    known = static_cast<std::uint32_t>(rows_.size());
  }
  return known;
}

std::optional<std::string> RowNumbers::nameOf(std::int64_t number) {
  const std::lock_guard lock(mutex_);
  if (number < 1 || number > static_cast<std::int64_t>(rows_.size())) return {};
  return std::string(name(static_cast<std::size_t>(number)));
}

std::string_view RowNumbers::name(std::size_t row) {
  const std::uint64_t start = row == 1 ? 0 : rows_[row - 2].end;
  return {names_.read().data() + start, rows_[row - 1].end - start};
}

// Where the row stands in the table, or a free place for it. Names are read only where the hashes are the
// same.
std::uint32_t& RowNumbers::placeOf(std::uint64_t hash, const std::string_view* wanted) {
  const auto isRow = [&](std::uint32_t row) {
    return wanted && rows_[row - 1].hash == hash && name(row) == *wanted;
  };
  std::size_t place = hash % table_.size();
  while (table_[place] != 0 && !isRow(table_[place])) place = (place + 1) % table_.size();
  return table_[place];
}

void RowNumbers::grow() {
  constexpr std::size_t least = 64;
  table_.assign(std::max(least, 4 * rows_.size()), 0);
  for (std::size_t row = 0; row < rows_.size(); ++row)
    placeOf(rows_[row].hash, nullptr) = static_cast<std::uint32_t>(row + 1);
}

}  // namespace qiro::store::postgres
