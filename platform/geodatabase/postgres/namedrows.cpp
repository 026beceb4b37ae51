/*
 * Numbers names from 1 upwards and finds a number by its name or a name by its number. The names
 * lie end to end in a scratch array, `rows_` tells where each begins, and `table_` is a hash table
 * of row numbers with linear probing. The public methods take the lock that the private ones count
 * on.
 */
#include "platform/geodatabase/postgres/namedrows.h"

#include <algorithm>
#include <functional>

namespace qiro::store::postgres {

namespace {

std::uint32_t hashOf(std::string_view name) {
  return static_cast<std::uint32_t>(std::hash<std::string_view>()(name));
}

}  // namespace

std::int64_t NamedRows::numberOf(std::string_view name) {
  const std::lock_guard lock(mutex_);
  // Keeps the table at most half full, so that each search ends at a free place. It must come
  // before `slotOf`, whose reference points into the table. With 32 rows in 64 places, 2 * 32 >=
  // 64 and the new table has 4 * 32 = 128.
  if (2 * taken_ >= table_.size()) grow();
  std::uint32_t& known = slotOf(hashOf(name), &name);
  if (known == 0) {
    rows_.push_back(keptName(name));
    known = static_cast<std::uint32_t>(rows_.size());
    ++taken_;
  }
  return known;
}

void NamedRows::rename(std::int64_t number, std::string_view name) {
  const std::lock_guard lock(mutex_);
  if (number < 1 || number > static_cast<std::int64_t>(rows_.size())) return;
  if (this->name(static_cast<std::size_t>(number)) == name) return;
  if (2 * taken_ >= table_.size()) grow();
  // The old name's place stays taken, for freeing it would cut off searches that pass over it. It
  // no longer matches, since the row now has another hash and name.
  std::uint32_t& place = slotOf(hashOf(name), &name);
  if (place == 0) ++taken_;
  place = static_cast<std::uint32_t>(number);
  rows_[place - 1] = keptName(name);
}

NamedRows::Row NamedRows::keptName(std::string_view name) {
  const std::uint64_t start = names_.read().size();
  names_.append({name.data(), name.size()});
  return {start, static_cast<std::uint32_t>(name.size()), hashOf(name)};
}

std::optional<std::string> NamedRows::nameOf(std::int64_t number) {
  const std::lock_guard lock(mutex_);
  if (number < 1 || number > static_cast<std::int64_t>(rows_.size())) return {};
  // Copied under the lock, because the view points into the shared names.
  return std::string(name(static_cast<std::size_t>(number)));
}

std::string_view NamedRows::name(std::size_t row) {
  return {names_.read().data() + rows_[row - 1].start, rows_[row - 1].size};
}

// Where the row stands in the table, or a free place for it. Names are read only where the hashes are the
// same.
std::uint32_t& NamedRows::slotOf(std::uint32_t hash, const std::string_view* wanted) {
  const auto isRow = [&](std::uint32_t row) {
    return wanted && rows_[row - 1].hash == hash && name(row) == *wanted;
  };
  std::size_t place = hash % table_.size();
  while (table_[place] != 0 && !isRow(table_[place])) place = (place + 1) % table_.size();
  return table_[place];
}

void NamedRows::grow() {
  constexpr std::size_t least = 64;
  // Only current names get a place again, so those that `rename` left behind vanish here.
  table_.assign(std::max(least, 4 * rows_.size()), 0);
  taken_ = rows_.size();
  for (std::size_t row = 0; row < rows_.size(); ++row)
    slotOf(rows_[row].hash, nullptr) = static_cast<std::uint32_t>(row + 1);
}

}  // namespace qiro::store::postgres
