#include "platform/geodatabase/table/owndeletions.h"

#include <sys/mman.h>

#include <algorithm>
#include <atomic>

#include "platform/geodatabase/store/growingtable.h"
#include "platform/geodatabase/store/joinstore.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// Counts the deletions of a table, or of a whole workspace for "". Forked processes count in the same memory. Two tables
// may have one count: then less is known of both.
using Count = std::atomic<std::uint32_t>;
Count& countIn(const store::WorkspaceStore& workspace, const std::wstring& table) {
  constexpr std::size_t kCounts = 1024;
  static Count* const counts = [] {
    void* const shared =
        ::mmap(nullptr, kCounts * sizeof(Count), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    return shared == MAP_FAILED ? new Count[kCounts]() : static_cast<Count*>(shared);
  }();
  return counts[std::hash<std::wstring>()(workspace.identity() + L"/" + table) % kCounts];
}

// Cursors delete row by row, and the place of a workspace takes a while to find.
struct Counts {
  std::weak_ptr<store::TableStore> store;
  Count *table = nullptr, *workspace = nullptr;
};
const Counts& countsOf(TableObject& table) {
  thread_local Counts last;
  if (last.store.lock() != table.sharedStore()) {
    const store::WorkspaceStore& workspace = table.workspace().store();
    last = {table.sharedStore(), &countIn(workspace, table.info()->name), &countIn(workspace, L"")};
  }
  return last;
}

// The rows of a join are those of its first table.
std::optional<std::int64_t> lastRowOf(store::TableStore& table) {
  if (const auto* const join = dynamic_cast<store::JoinStore*>(&table)) return lastRowOf(join->first());
  auto* const growing = dynamic_cast<store::GrowingTable*>(&table);
  return growing ? growing->lastRow() : std::nullopt;
}

// Others may have deleted some, and there are newer ones.
bool mayBeRenewed(TableObject& table, const SortedIds& selected) {
  const auto& then = selected.foundAt;
  if (!then || selected.list().empty() || then->ownDeletions != deletionsOf(table)) return false;
  const auto last = lastRowOf(table.store());
  return last && *last > then->lastRow;
}

// How many of the first ones are there.
std::size_t countOf(TableObject& table, const SortedIds& selected, std::size_t first) {
  const auto ids = selected.list().begin();
  store::RowQuery some;
  some.ids.emplace(ids, ids + static_cast<std::ptrdiff_t>(first));
  return static_cast<std::size_t>(table.store().count(some));
}

}  // namespace

std::uint32_t deletionsOf(TableObject& table) {
  const Counts& counts = countsOf(table);
  return *counts.table + *counts.workspace;
}

std::optional<SortedIds::Moment> momentOf(TableObject& table) {
  const auto last = lastRowOf(table.store());
  if (!last) return {};
  return SortedIds::Moment{*last, deletionsOf(table)};
}

bool areRenewed(TableObject& table, const SortedIds& selected) {
  constexpr std::size_t kFew = 100;  // mostly one of them is there
  const std::size_t all = selected.list().size();
  return mayBeRenewed(table, selected) && countOf(table, selected, std::min(kFew, all)) == 0 &&
         countOf(table, selected, all) == 0;
}

std::size_t renewedOf(TableObject& table, const SortedIds& selected) {
  const std::size_t all = selected.list().size();
  return mayBeRenewed(table, selected) ? all - countOf(table, selected, all) : 0;
}

void removeRows(TableObject& table, std::span<const std::int64_t> ids) {
  if (!ids.empty()) ++*countsOf(table).table;
  table.store().remove(ids);
}

void noteStatement(store::WorkspaceStore& workspace) { ++countIn(workspace, L""); }

}  // namespace qiro
