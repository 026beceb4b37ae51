#include "platform/geodatabase/deletedmeanwhile.h"

#include <algorithm>
#include <mutex>

#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// Outlives cursors that are released at the very end.
struct Listening {
  std::mutex mutex;
  std::vector<DeletedMeanwhile*> all;
  std::atomic<std::size_t> count = 0;
};
Listening& listening() {
  static auto& only = *new Listening;
  return only;
}

// The same for all who have the table open. Two tables may have one: then rows are looked at in vain.
const void* keyOf(ITable* table) {
  auto* const own = dynamic_cast<TableObject*>(table);
  return own ? &own->ownDeletions() : nullptr;
}

}  // namespace

DeletedMeanwhile::DeletedMeanwhile(ITable* table, bool areTaken)
    : table_(table), key_(keyOf(table)), areTaken_(areTaken) {
  const std::lock_guard lock(listening().mutex);
  listening().all.push_back(this);
  ++listening().count;
}
DeletedMeanwhile::~DeletedMeanwhile() {
  const std::lock_guard lock(listening().mutex);
  std::erase(listening().all, this);
  --listening().count;
}

bool DeletedMeanwhile::has(std::int64_t row) {
  if (!areAny_.load(std::memory_order_relaxed)) return false;
  {
    const std::lock_guard lock(listening().mutex);
    takeLatest();
    if (!noted_.contains(row)) return gone_.contains(row);
  }
  // The rows of a join are those of its first table. The join itself would look for partners, maybe among all rows.
  const ComPtr<ITable> first = firstTableOf(table_);
  auto& owner = dynamic_cast<TableObject&>(*first);
  const ReadsOn readsOn;
  if (owner.workspace().openChanges()) return !owner.hasRow(row);
  learnGone(owner.store());
  return gone_.contains(row);
}

void DeletedMeanwhile::takeLatest() {
  const SortedIds latest = std::exchange(latest_, {});
  const bool areWanted = areTaken_ && at_ && (latest.contains(*at_) || wanted_.contains(*at_));
  for (const std::int64_t id : latest.list()) (areWanted ? wanted_ : noted_).add(id);
}

void DeletedMeanwhile::learnGone(store::TableStore& rows) {
  SortedIds noted;
  {
    const std::lock_guard lock(listening().mutex);
    std::swap(noted, noted_);
  }
  store::RowQuery query;
  query.ids = noted.list();
  query.inOrderOfIds = true;  // who asks for ids alone may be refused where some are gone
  query.fields = {std::max(rows.info()->oid, 0)};
  SortedIds there;
  for (const auto reader = rows.read(query); reader->next();) there.add(reader->id());
  for (const std::int64_t id : SortedIds::combine(noted, there, qiroSetDifference).list()) gone_.add(id);
}

void DeletedMeanwhile::note(ITable* table, std::span<const std::int64_t> rows) {
  if (listening().count == 0 || rows.empty()) return;
  const void* const written = keyOf(table);
  const std::lock_guard lock(listening().mutex);
  for (DeletedMeanwhile* const each : listening().all) {
    if (each->key_ != written) continue;
    for (const std::int64_t row : rows) each->latest_.add(row);
    each->areAny_ = true;
  }
}

}  // namespace qiro
