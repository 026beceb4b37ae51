/*
 * Keeps a selection as a set of row ids beside its table, and runs searches, narrower selections
 * and set operations on that set. Opening a cursor, Select, Combine and Refresh first call
 * refuseReplaced, because the ids mean something only in the table they were found in; adding and
 * removing change just the ids in memory. The free functions at the end cross between this class
 * and other kinds of ISelectionSet: own objects are read directly, others through their interface.
 */
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/table/cursorobject.h"
#include "platform/geodatabase/table/selectionobject.h"

namespace qiro {

// The ids go into a temporary FIDSet together with selectedIn(), so the check for id sets serves
// selections too. The name must be qualified, as the plain one would find this member, which takes
// no arguments.
void SelectionSet::refuseReplaced() const { qiro::refuseReplaced(make<FIDSet>(ids_, selectedIn()).get()); }

HRESULT SelectionSet::get_IDs(IEnumIDs** ids) {
  return answer([&] { return make<IdEnumeration>(ids_.list()).copyTo(ids); });
}

HRESULT SelectionSet::Add(std::int32_t id) { return AddList(1, &id); }

HRESULT SelectionSet::AddList(std::int32_t count, const std::int32_t* ids) {
  // Null is an error only when the count promises ids; a count of zero or less succeeds and adds
  // nothing.
  if (!ids && count > 0) return E_POINTER;
  return answer([&] {
    for (std::int32_t i = 0; i < count; ++i) ids_.add(ids[i]);
  });
}

HRESULT SelectionSet::RemoveList(std::int32_t count, const std::int32_t* ids) {
  if (!ids && count > 0) return E_POINTER;
  return answer([&] {
    if (count == 1) return ids_.remove(*ids);
    // Several ids go as one set difference: {2, 5, 9} less {5, 7} leaves {2, 9}. The max keeps a
    // negative count from giving a range that ends before it begins.
    const SortedIds gone(std::vector<std::int64_t>(ids, ids + std::max(count, 0)));
    ids_ = SortedIds::combine(ids_, gone, qiroSetDifference);
  });
}

HRESULT SelectionSet::open(IQueryFilter* filter, bool recycling, bool updating, ICursor** cursor) {
  return answer([&] {
    refuseReplaced();
    return make<ReadCursor>(table_, qiro::Search(table_->infoForRows(), filter, &ids_), recycling, updating)
        .copyTo(cursor);
  });
}
HRESULT SelectionSet::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) {
  return open(filter, recycling, false, cursor);
}
HRESULT SelectionSet::Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) {
  return open(filter, recycling, true, cursor);
}

HRESULT SelectionSet::Select(IQueryFilter* filter, qiroSelectionType, qiroSelectionOption option, IUnknown*,
                             ISelectionSet** result) {
  return answer([&] {
    refuseReplaced();
    // The empty option wins over a filter. A filter searches only among the ids of this selection,
    // so the result can't grow beyond it.
    SortedIds ids = option == qiroSelectionOptionEmpty ? SortedIds()
                    : filter                           ? idsOf(*table_, filter, &ids_)
                                                       : ids_;
    return make<SelectionSet>(table_, std::move(ids)).copyTo(result);
  });
}

HRESULT SelectionSet::Combine(ISelectionSet* other, qiroSetOperation operation, ISelectionSet** result) {
  if (!other || !result) return E_POINTER;
  return answer([&] {
    refuseReplaced();
    // The other selection has its own ids and may come from a replaced table, so it is checked as
    // well.
    qiro::refuseReplaced(idSetOf(other).get());
    return make<SelectionSet>(table_, SortedIds::combine(ids_, idsOf(other), operation)).copyTo(result);
  });
}

HRESULT SelectionSet::Refresh() {
  return answer([&] {
    refuseReplaced();
    // The moment is taken before the search, so foundAt is never later than the state the ids were
    // read from. It is set after the assignment, which replaces the whole set.
    const auto now = momentOf(*table_);
    ids_ = idsOf(*table_, nullptr, &ids_);
    ids_.foundAt = now;
  });
}

SortedIds idsOf(ISelectionSet* selection) {
  if (const auto* const own = dynamic_cast<SelectionSet*>(selection)) return own->ids();
  SortedIds result;
  ComPtr<IEnumIDs> ids;
  check(selection->get_IDs(ids.out()));
  std::int32_t id = 0;
  HRESULT next = S_OK;
  while ((next = ids->Next(&id)) == S_OK) result.add(id);
  // The loop ends on the end of the ids and on a failure alike; this tells them apart, so a set
  // read halfway isn't returned as complete.
  check(next);
  return result;
}

ComPtr<ISelectionSet> selectionIn(ITable& table, IFIDSet* ids) {
  if (auto* const own = dynamic_cast<TableObject*>(&table))
    return ComPtr<ISelectionSet>(make<SelectionSet>(ComPtr<TableObject>(own), idsOf(ids)));
  ComPtr<ISelectionSet> selection;
  check(table.Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionEmpty, nullptr, selection.out()));
  // A table of another kind makes its own empty selection and gets the ids one by one. Add takes
  // 32 bits, hence the conversion from the 64-bit ids.
  for (const std::int64_t id : idsOf(ids).list()) check(selection->Add(objectIdOf(id)));
  return selection;
}

}  // namespace qiro
