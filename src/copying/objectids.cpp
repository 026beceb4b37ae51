/*
 * Finds rows by their object ids and opens cursors on them. Ids come from a condition, from a set
 * that a filter carries, from a set given beside it or from a plain array; lists are sorted and
 * intersected, so that a row has to satisfy all the sources that are consulted. The table
 * functions do the work, and GetFCSearchCursor passes its feature class on to them as a table.
 * Filters to be searched with are copied before they are changed, whereas AddFIDSet2QF writes into
 * the caller's filter and the functions that take an array reorder it.
 */
#include "qiro/copying/objectids.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/foundrows.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/table.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "src/outputs/fieldlists.h"

namespace qiro {
namespace {

using Ids = std::vector<std::int32_t>;

// Throws for ids that have no room here.
Ids idsIn(IFIDSet* set) {
  // Sorted before it is returned, because common works only on ascending lists.
  Ids ids;
  HRESULT next = S_OK;
  // The set remembers how far it was read; without this, ids before that position would be
  // missing.
  set->Reset();
  for (std::int32_t id = 0; (next = set->Next(&id)) == S_OK;) ids.push_back(id);
  // The loop ends both at the last id and on an error; only the error throws here.
  check(next);
  std::ranges::sort(ids);
  return ids;
}

// Both lists must be ascending: {1, 3, 5} and {3, 5, 8} give {3, 5}.
Ids common(const Ids& a, const Ids& b) {
  Ids result;
  std::ranges::set_intersection(a, b, std::back_inserter(result));
  return result;
}

// The filter without the ids that it carries; null when there is none to copy.
ComPtr<IQueryFilter> withoutSet(IQueryFilter* filter) {
  // Works on a copy, so the caller's filter keeps its set.
  const auto copy = filter ? cloneOf(ComPtr<IQueryFilter>(filter)) : nullptr;
  if (const auto carrier = query<IFilterFIDSet>(copy)) carrier->putref_FIDSet(nullptr);
  return copy;
}

// Tables of ours read no other rows than those of a set that the filter carries.
HRESULT searchIds(ITable* table, IQueryFilter* filter, IFIDSet* idSet, Ids& ids) {
  const ReadsOn readsOn;
  const auto search = cloneOf(ComPtr<IQueryFilter>(filter));
  if (!search) return E_INVALIDARG;
  const auto carrier = query<IFilterFIDSet>(search);
  // A set that the filter already carries stays; idSet is only lent to a filter that has none.
  // Rows outside of idSet are then left out by findIds.
  if (carrier && !told(carrier, &IFilterFIDSet::get_FIDSet)) carrier->putref_FIDSet(idSet);
  BString idField;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  RETURN_IF_FAILED(table->get_OIDFieldName(idField.out()));
  // Nothing but the id is read of each row, so no other field has to be fetched.
  RETURN_IF_FAILED(search->put_SubFields(idField));
  RETURN_IF_FAILED(table->Search(search.get(), VARIANT_TRUE, cursor.out()));
  HRESULT next = S_OK;
  while ((next = cursor->NextRow(row.out())) == S_OK) {
    std::int32_t id = 0;
    RETURN_IF_FAILED(row->get_OID(&id));
    ids.push_back(id);
  }
  // Tells a search that broke off from one that reached its end, so that a partial list is not
  // taken for the whole.
  RETURN_IF_FAILED(next);
  std::ranges::sort(ids);
  return S_OK;
}

// Of the rows that satisfy all that is given.
HRESULT findIds(ITable* table, IQueryFilter* filter, IFIDSet* idSet, Ids& ids) {
  // No value means that nothing has limited the rows yet, while an empty list means that no row
  // satisfies everything. If the search finds {1, 2, 3, 7}, the filter carries {2, 3} and idSet is
  // {3, 7}, the list shrinks to {2, 3} and then to {3}. With neither filter nor idSet, ids stays
  // as it was.
  std::optional<Ids> found;
  const auto narrow = [&](Ids more) { found = found ? common(*found, more) : std::move(more); };
  if (filter) {
    Ids searched;
    RETURN_IF_FAILED(searchIds(table, filter, idSet, searched));
    narrow(std::move(searched));
    if (const auto carried = told(filter, &IFilterFIDSet::get_FIDSet))
      RETURN_IF_FAILED(answer([&] { narrow(idsIn(carried.get())); }));
  }
  if (idSet) RETURN_IF_FAILED(answer([&] { narrow(idsIn(idSet)); }));
  if (found) ids = std::move(*found);
  return S_OK;
}

// The rows that a search has to be narrowed to; null where it has not. Their first one is read later: by then their ids may
// mean others.
HRESULT narrowed(ITable* table, IQueryFilter* filter, IFIDSet* idSet, ComPtr<IFIDSet>& rows) {
  // A given set takes the place of the one that the filter carries; the two are not intersected
  // here, as withoutSet removes the carried one before the search.
  const ComPtr<IFIDSet> set = idSet ? ComPtr<IFIDSet>(idSet) : told(filter, &IFilterFIDSet::get_FIDSet);
  if (!set) return S_OK;
  return answer([&] {
    const FoundRows found(table, nullptr);
    Ids ids;
    check(findIds(table, withoutSet(filter).get(), set.get(), ids));
    rows = found.setOf(ids);
  });
}

// Sorts the caller's array in place and returns how many different ids stand at its front: {5, 2,
// 5} becomes 2, 5 and gives 2. What lies behind them must not be used.
std::int32_t sortOnce(std::int32_t count, std::int32_t* ids) {
  std::sort(ids, ids + count);
  return static_cast<std::int32_t>(std::unique(ids, ids + count) - ids);
}

// Begins with an empty selection and adds the ids to it. A template, since tables and feature
// classes both offer Select.
template <class Rows>
HRESULT selectionOf(Rows* rows, std::int32_t count, std::int32_t* ids, ComPtr<ISelectionSet>& selection) {
  const std::int32_t distinct = sortOnce(count, ids);
  RETURN_IF_FAILED(
      rows->Select(nullptr, qiroSelectionTypeIDSet, qiroSelectionOptionEmpty, nullptr, selection.out()));
  return selection->AddList(distinct, ids);
}

}  // namespace

// Success with a count of 0 and a null array means that there was nothing to search by. Otherwise
// the array comes from new[] and belongs to the caller.
HRESULT GenerateOIDs(ITable* table, IQueryFilter* filter, IFIDSet* idSet, std::int32_t* count,
                     std::int32_t** ids) {
  if (!count || !ids) return E_POINTER;
  *count = 0;
  *ids = nullptr;
  if (!table || (!filter && !idSet)) return S_OK;
  Ids found;
  RETURN_IF_FAILED(findIds(table, filter, idSet, found));
  // A single -1 stands for a search without a result, which the caller can thus tell from a call
  // that set no limit.
  if (found.empty()) found.push_back(-1);
  *ids = new std::int32_t[found.size()];
  std::ranges::copy(found, *ids);
  *count = static_cast<std::int32_t>(found.size());
  return S_OK;
}

// Writes the ids as a condition, for the field OID and the ids 4 and 9 as OID IN (4,9). It
// replaces the condition that the filter had, and a given idSet goes before the carried one.
void AddFIDSet2QF(ITable* table, IQueryFilter* filter, IFIDSet* idSet) {
  if (!table || !filter) return;
  const ComPtr<IFIDSet> set = idSet ? ComPtr<IFIDSet>(idSet) : told(filter, &IFilterFIDSet::get_FIDSet);
  if (!set) return;
  BString idField;
  table->get_OIDFieldName(idField.out());
  std::wstring clause = std::wstring(idField.view()) + L" IN (";
  const wchar_t* separator = L"";
  for (const std::int64_t id : idsOf(set.get()).list()) {
    clause += separator + std::to_wstring(id);
    separator = L",";
  }
  filter->put_WhereClause((clause + L")").c_str());
}

// Hands the ids to the table within a filter and lets the table find the rows. Without idSet, the
// copy keeps the set that the filter itself carries.
static HRESULT searchWithin(ITable* table, IQueryFilter* filter, IFIDSet* idSet, VARIANT_BOOL recycling,
                            ICursor** cursor) {
  const auto search =
      filter ? cloneOf(ComPtr<IQueryFilter>(filter)) : create<IQueryFilter>(CLSID_QueryFilter);
  const auto carrier = query<IFilterFIDSet>(search);
  if (!carrier) return E_OUTOFMEMORY;
  if (idSet) RETURN_IF_FAILED(carrier->putref_FIDSet(idSet));
  return table->Search(search.get(), recycling, cursor);
}

HRESULT GetTableSearchCursor(ITable* table, IQueryFilter* filter, IFIDSet* idSet, VARIANT_BOOL recycling,
                             ICursor** cursor) {
  if (!table || !cursor) return E_POINTER;
  // A set without a condition needs no intersection, so its ids are not listed first.
  if (idSet && !filter) return searchWithin(table, nullptr, idSet, recycling, cursor);
  ComPtr<IFIDSet> rows;
  const HRESULT found = narrowed(table, filter, idSet, rows);
  // Ids that have no room in a list are the store's to find.
  if (found == DISP_E_OVERFLOW) return takeErrorText(), searchWithin(table, filter, idSet, recycling, cursor);
  RETURN_IF_FAILED(found);
  // The ids in rows already satisfy the condition, so the search goes by them alone. Null means
  // that there was no set, and the filter is used as it is.
  return rows ? searchWithin(table, nullptr, rows.get(), recycling, cursor)
              : table->Search(filter, recycling, cursor);
}

HRESULT GetFCSearchCursor(IFeatureClass* featureClass, IQueryFilter* filter, IFIDSet* idSet,
                          VARIANT_BOOL recycling, IFeatureCursor** cursor) {
  if (!featureClass || !cursor) return E_POINTER;
  ComPtr<ICursor> rows;
  const auto table = query<ITable>(featureClass);
  RETURN_IF_FAILED(GetTableSearchCursor(table.get(), filter, idSet, recycling, rows.out()));
  return query<IFeatureCursor>(rows).copyTo(cursor);
}

// Rows are found by membership in a selection: an id given twice yields its row once, and the
// order of the array is lost because it is sorted in place.
HRESULT GetTableSearchCursorByID(ITable* table, std::int32_t count, std::int32_t* ids, VARIANT_BOOL recycling,
                                 ICursor** cursor) {
  if (!table || !cursor) return E_POINTER;
  ComPtr<ISelectionSet> selection;
  RETURN_IF_FAILED(selectionOf(table, count, ids, selection));
  return selection->Search(nullptr, recycling, cursor);
}

HRESULT GetFCSearchCursorByID(IFeatureClass* featureClass, std::int32_t count, std::int32_t* ids,
                              VARIANT_BOOL recycling, VARIANT_BOOL fetchDirectly, IFeatureCursor** cursor) {
  if (!featureClass || !cursor) return E_POINTER;
  // The direct way asks the feature class for the ids themselves, without a selection and without
  // the field list made below.
  if (fetchDirectly) {
    const std::int32_t distinct = sortOnce(count, ids);
    return featureClass->GetFeatures(Variant::array(ids, distinct), recycling, cursor);
  }
  ComPtr<ISelectionSet> selection;
  RETURN_IF_FAILED(selectionOf(featureClass, count, ids, selection));
  String names;
  for (const ComPtr<IField>& field : outputs::fieldsIn(outputs::fieldsOf(featureClass))) {
    // Leaves the shape out of the search: a class with the fields ID, SHAPE and NAME is asked for
    // "ID, NAME".
    if (outputs::typeOf(field) == qiroFieldTypeGeometry) continue;
    if (!names.IsEmpty()) names += L", ";
    names += outputs::nameOf(field);
  }
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  ComPtr<ICursor> rows;
  if (!filter) return E_FAIL;
  RETURN_IF_FAILED(filter->put_SubFields(names));
  RETURN_IF_FAILED(selection->Search(filter.get(), recycling, rows.out()));
  const auto features = query<IFeatureCursor>(rows);
  return features ? features.copyTo(cursor) : E_NOINTERFACE;
}

}  // namespace qiro
