/*
 * Tells whether rows that were selected earlier are gone because others wrote the table anew, and
 * not because they were deleted here. A moment taken at the selection, made of the last row, the
 * count of own deletions and the filling, is compared later with the table as it is then, and
 * counts of the ids that are still there settle the rest. Own deletions go through removeRows,
 * which raises the count before the store loses the rows.
 */
#include "platform/geodatabase/table/owndeletions.h"

#include <algorithm>

#include "platform/geodatabase/deletedmeanwhile.h"
#include "platform/geodatabase/store/growingtable.h"
#include "platform/geodatabase/store/joinstore.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// The rows of a join are those of its first table.
store::TableStore& ownerOfRows(store::TableStore& table) {
  // A join of joins is followed down first table by first table until one is reached that is no
  // join.
  const auto* const join = dynamic_cast<store::JoinStore*>(&table);
  return join ? ownerOfRows(join->first()) : table;
}
// Null where ids tell no order.
store::GrowingTable* growing(store::TableStore& table) {
  return dynamic_cast<store::GrowingTable*>(&ownerOfRows(table));
}
std::optional<std::int64_t> lastRowOf(TableObject& table) {
  auto* const rows = growing(table.store());
  return rows ? rows->lastRow() : std::nullopt;
}

// Others may have deleted some, and there are newer ones.
bool mayBeRenewed(TableObject& table, const SortedIds& selected) {
  const auto& then = selected.foundAt;
  // One own deletion since the moment is enough for a no: missing ids can then no longer be laid
  // to others.
  if (!then || selected.list().empty() || then->ownDeletions != deletionsOf(table)) return false;
  const auto last = lastRowOf(table);
  // With 50 as the last row at the selection, 50 now says no and 51 says yes.
  return last && *last > then->lastRow;
}

// How many of the first ones are there.
std::size_t countOf(TableObject& table, const SortedIds& selected, std::size_t first) {
  const auto ids = selected.list().begin();
  store::RowQuery some;
  // The ids are copied from the front of the list, so first must not be larger than its size.
  some.ids.emplace(ids, ids + static_cast<std::ptrdiff_t>(first));
  return static_cast<std::size_t>(table.store().count(some));
}

}  // namespace

store::DeletionCount& TableObject::countOf(KnownCount& known, bool isOfTable) {
  // The place of the count is looked up once and its address kept. The empty name has the count
  // that noteStatement raises.
  if (!known)
    known = &store::deletionsIn(workspace_->store(), isOfTable ? ownerOfRows(*store_).info()->name : L"");
  return *known;
}

std::int64_t fillingOf(TableObject& table) {
  auto* const rows = growing(table.store());
  return rows ? rows->filling() : 0;
}
std::int64_t fillingNowOf(TableObject& table) {
  auto* const rows = growing(table.store());
  return rows ? rows->fillingNow() : 0;
}

std::uint32_t deletionsOf(TableObject& table) { return table.ownDeletions() + table.ownDeletionsNearby(); }

std::optional<SortedIds::Moment> momentOf(TableObject& table) {
  const std::int64_t filling = fillingOf(table);  // first: a later one would stand for older ids
  const auto last = lastRowOf(table);
  if (!last) return {};
  return SortedIds::Moment{*last, deletionsOf(table), filling};
}

bool areRenewed(TableObject& table, const SortedIds& selected) {
  constexpr std::size_t kFew = 100;  // mostly one of them is there
  const std::size_t all = selected.list().size();
  if (all == 0 || !selected.foundAt) return false;
  // Another filling decides by itself, without any counting of rows.
  if (selected.foundAt->filling != fillingOf(table)) return true;
  // Of 5000 ids the first 100 are counted alone; if one of them is there, the large count is
  // spared.
  return mayBeRenewed(table, selected) && countOf(table, selected, std::min(kFew, all)) == 0 &&
         countOf(table, selected, all) == 0;
}

std::size_t renewedOf(TableObject& table, const SortedIds& selected) {
  const std::size_t all = selected.list().size();
  return mayBeRenewed(table, selected) ? all - countOf(table, selected, all) : 0;
}

void removeRows(TableObject& table, std::span<const std::int64_t> ids) {
  // An empty span must not count, or selections made before it could no longer be found renewed.
  if (!ids.empty()) ++table.ownDeletions();
  DeletedMeanwhile::note(&table, ids);
  table.store().remove(ids);
}

void noteStatement(store::WorkspaceStore& workspace) { ++store::deletionsIn(workspace, L""); }

}  // namespace qiro
