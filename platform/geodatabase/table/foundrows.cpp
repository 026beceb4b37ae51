/*
 * Remembers how rows were found, so that they can be checked again before something is done to
 * them. The constructor notes the condition and the state of the table; hold() later asks the
 * condition again if others may have changed rows since, and setOf() packs row numbers together
 * with the filling noted at the start.
 */
#include "platform/geodatabase/foundrows.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/table/owndeletions.h"
#include "platform/geodatabase/table/search.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/text/told.h"

namespace qiro {

FoundRows::FoundRows(ITable* table, IQueryFilter* filter) : table_(firstTableOf(table)) {
  if (auto* const own = dynamic_cast<TableObject*>(table_.get()))
    asOf_ = own->store().changesOfOthers(), filling_ = fillingOf(*own);
  const auto where = told(filter, &IQueryFilter::get_WhereClause);
  // A join's condition may name fields that its first table, the one kept here, does not have, so
  // it is not asked again.
  if (where.IsEmpty() || query<IRelQueryTable>(table)) return;
  condition_ = create<IQueryFilter>(CLSID_QueryFilter);
  check(condition_->put_WhereClause(where.c_str()));
}

std::shared_ptr<void> FoundRows::hold(std::vector<std::int32_t>& rows) const {
  auto* const own = dynamic_cast<TableObject*>(table_.get());
  // Nothing needs asking again without a condition, without rows, or when the count of others'
  // changes is still the one noted. If none was noted, the condition is asked.
  const bool isSure =
      !condition_ || rows.empty() || (asOf_ && own && own->store().changesOfOthers() == asOf_);
  if (!own || isSure) return nullptr;
  const SortedIds found(std::vector<std::int64_t>(rows.begin(), rows.end()));
  std::shared_ptr<void> held;
  std::vector<std::int64_t> left = rowsHeld(*own, condition_.get(), held, &found);
  // Nobody holds rows that a policy of the server lets him only read: whether they go is told when they are deleted.
  if (left.size() < rows.size()) left = rowsFound(*own, condition_.get(), &found);
  // The caller's list is replaced by the rows that still fit: 3, 5 and 9 become 3 and 9 if 5 no
  // longer does. The returned object has to be kept for as long as the rows are to be held.
  rows.clear();
  for (const std::int64_t row : left) rows.push_back(objectIdOf(row));
  return held;
}

ComPtr<IFIDSet> FoundRows::setOf(std::span<const std::int32_t> rows) const {
  SortedIds ids(std::vector<std::int64_t>(rows.begin(), rows.end()));
  ids.foundAt = SortedIds::Moment{.lastRow = store::noId, .ownDeletions = 0, .filling = filling_};
  return ComPtr<IFIDSet>(make<FIDSet>(std::move(ids)));
}

}  // namespace qiro
