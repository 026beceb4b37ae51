/*
 * Finds open tables by number without keeping them open: the map has weak pointers, so a table
 * that is gone is found as null.
 */
#include "platform/geodatabase/postgres/opentables.h"

#include <vector>

#include "platform/geodatabase/postgres/servertable.h"

namespace qiro::store::postgres {

void OpenTables::keep(std::uint32_t id, const std::shared_ptr<ServerTable>& table) {
  const std::lock_guard lock(mutex_);
  all_[id] = table;
}

std::shared_ptr<ServerTable> OpenTables::find(std::uint32_t id) const {
  const std::lock_guard lock(mutex_);
  const auto known = all_.find(id);
  return known == all_.end() ? nullptr : known->second.lock();
}

void OpenTables::unfollow() {
  std::vector<std::shared_ptr<ServerTable>> tables;
  {
    const std::lock_guard lock(mutex_);
    // Strong pointers keep the tables alive for the calls below, which are made without the lock
    // so that a table may come back here.
    for (const auto& [id, table] : all_) tables.push_back(table.lock());
  }
  for (const auto& table : tables)
    if (table) table->unfollow();
}

}  // namespace qiro::store::postgres
