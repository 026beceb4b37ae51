/*
 * Makes, intersects and clears selections, counts rows and sets up progress bars for them.
 * Counting asks the table first where it can and reads row by row otherwise; an area of interest
 * narrows the filter of a feature class beforehand. The progress functions first see whether
 * anybody shows steps, since counting can be slow, and then pass the number on to
 * GetStepProgressor. Greatest ids come from one descending search, which also serves as the
 * estimate of steps when the quicker question fails.
 */
#include "qiro/copying/selections.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/text/told.h"
#include "qiro/copying/areafilters.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Number of the message for a table without object ids; the name of the table is inserted into it.
constexpr std::int32_t kNoObjectIds = 339;
// Differs from 0, which means that the rows were counted and there are none.
constexpr std::int32_t kUnknownCount = -1;

// For selections that cannot be combined by themselves, as those of different kinds.
HRESULT intersectByHand(ISelectionSet* first, ISelectionSet* second, ISelectionSet** result) {
  // Both selections are reduced to their ids. These are compared as bare numbers, so both must
  // belong to the same table.
  const auto a = idSetOf(first), b = idSetOf(second);
  const auto operations = query<IFIDSetOperations>(a);
  ComPtr<IFIDSet> both;
  ComPtr<ITable> table;
  if (!operations || !b) return E_FAIL;
  RETURN_IF_FAILED(operations->Intersect(b.get(), both.out()));
  // The result is a selection in the table of the first one.
  RETURN_IF_FAILED(first->get_Target(table.out()));
  return answer([&] { return selectionIn(*table, both.get()).copyTo(result); });
}

// Reads all rows that pass the filter, which takes long for a large table but needs no support for
// counting.
std::int32_t countByReading(ITable* table, IQueryFilter* filter) {
  const ReadsOn readsOn;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  std::int32_t count = 0;
  if (table->Search(filter, VARIANT_TRUE, cursor.out()) != S_OK) return kUnknownCount;
  HRESULT next = S_OK;
  while ((next = cursor->NextRow(row.out())) == S_OK) ++count;
  // A count that broke off halfway is dropped rather than returned as if it were complete.
  return FAILED(next) ? kUnknownCount : count;
}

// What the filter selects in the area: an envelope, or settings with an extent.
ComPtr<IQueryFilter> limitedTo(IUnknown* areaOfInterest, ITable* table, IQueryFilter* filter) {
  // Stays null for a table without shapes, for an area of another kind and where no narrowed
  // filter comes out; the given filter then holds unchanged.
  ComPtr<IQueryFilter> inArea;
  if (const auto features = query<IFeatureClass>(table)) {
    if (const auto area = query<IEnvelope>(areaOfInterest))
      UpdateQueryFilterByAOIEx(features.get(), filter, query<IGeometry>(area).get(), inArea.out());
    else if (const auto environments = query<IGPEnvironmentManager>(areaOfInterest))
      UpdateQueryFilterByAOI(features.get(), filter, environments.get(), inArea.out());
  }
  return inArea ? inArea : ComPtr<IQueryFilter>(filter);
}

std::int32_t countRows(ITable* table, IQueryFilter* filter) {
  std::int32_t count = 0;
  const HRESULT counted = table->RowCount(filter, &count);
  // An abort ends the counting. Without this line, the fallback would go on to read the rows after
  // all.
  if (counted == E_ABORT) return kUnknownCount;
  return SUCCEEDED(counted) ? count : countByReading(table, filter);
}

// True only if neither a shape, nor a set of ids, nor a condition limits the rows. A condition
// that cannot be read counts as a limit.
bool selectsAll(IQueryFilter* filter) {
  BString condition;
  ComPtr<IGeometry> area;
  if (!filter) return true;
  if (const auto spatial = query<ISpatialFilter>(filter)) spatial->get_Geometry(area.out());
  return !area && !told(filter, &IFilterFIDSet::get_FIDSet) &&
         SUCCEEDED(filter->get_WhereClause(condition.out())) && condition.IsEmpty();
}

// False also where the workspace or its type cannot be had; stepsFor then counts the rows.
bool isInDatabaseFile(ITable* table) {
  const auto workspace = told(table, &IDataset::get_Workspace);
  qiroWorkspaceType type{};
  return workspace && SUCCEEDED(workspace->get_Type(&type)) && type == qiroLocalDatabaseWorkspace;
}

// From the first to the last, which one question finds at once.
std::int64_t idsIn(ITable* table) {
  const KeptError quiet;
  const String id = told(table, &ITable::get_OIDFieldName), name = told(table, &IDataset::get_Name);
  const auto ends = create<IQueryFilter>(CLSID_QueryFilter);
  ComPtr<ICursor> cursor;
  ComPtr<IRow> first, last;
  ends->put_SubFields(id);
  // The least and the greatest id are found in a single search, which returns at most two rows.
  ends->put_WhereClause(
      String::formatted(L"\"%s\" IN ((SELECT min(\"%s\") FROM \"%s\"), (SELECT max(\"%s\") FROM \"%s\"))", id,
                        id, name, id, name));
  // Rows are not recycled here, because first must still hold its own id after last has been read.
  HRESULT found = table->Search(ends.get(), VARIANT_FALSE, cursor.out());
  if (SUCCEEDED(found)) found = cursor->NextRow(first.out());
  // An error falls back to the greatest id, while an empty table simply gives 0.
  if (found != S_OK) return FAILED(found) ? GetMaximumOID(table) : 0;  // a join has no such name
  // Ids from 3 to 12 give 12 - 3 + 1 = 10, gaps included, so deleted rows make the number too
  // large but never too small. The two rows may come in either order, hence the absolute value. A
  // single row gives 1.
  return cursor->NextRow(last.out()) == S_OK ? std::abs(keyOf(*last) - keyOf(*first)) + 1 : 1;
}

// About as many as there are rows. To count all of a file's table takes as long as to read it.
std::int32_t stepsFor(ITable* table, IQueryFilter* filter, IUnknown* areaOfInterest) {
  const auto limited = limitedTo(areaOfInterest, table, filter);
  // The span of ids says nothing about how many rows a limit lets through, so it is used only when
  // all rows are meant.
  if (!selectsAll(limited.get()) || !isInDatabaseFile(table)) return countRows(table, limited.get());
  const std::int64_t steps = idsIn(table);
  // A span beyond 32 bits becomes 0 instead of a number that has wrapped around.
  return steps > std::numeric_limits<std::int32_t>::max() ? 0 : static_cast<std::int32_t>(steps);
}

// Null where nobody shows steps: then rows need not be counted.
ComPtr<IStepProgressor> stepsShownBy(ITrackCancel* cancel) {
  return query<IStepProgressor>(told(cancel, &ITrackCancel::get_Progressor));
}

// Tells whether there was something to clear, so that ClearSelection can try the next kind.
// Listeners are notified after the clearing and thus find the selection empty.
template <class Selectable>
bool clear(const ComPtr<Selectable>& selectable) {
  if (!selectable) return false;
  selectable->Clear();
  selectable->NotifySelectionChanged();
  return true;
}

// 0 for no rows.
std::int64_t greatestIdIn(ITable* table) {
  const KeptError quiet;
  const ReadsOn readsOn;  // else the reader takes along the rows that follow
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  BString idField;
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  // A table without an id field has nothing to sort by and gives 0, as does a search that fails.
  if (!table || !filter || FAILED(table->get_OIDFieldName(idField.out())) || idField.IsEmpty()) return 0;
  filter->put_SubFields(idField);
  // With the greatest id on top, reading one row is enough.
  filter->put_PostfixClause((L"ORDER BY \"" + String(idField) + L"\" DESC").c_str());
  if (FAILED(table->Search(filter.get(), VARIANT_TRUE, cursor.out())) || cursor->NextRow(row.out()) != S_OK)
    return 0;
  // Negative ids are raised to 0, the same answer as for an empty table.
  return std::max<std::int64_t>(keyOf(*row), 0);
}

}  // namespace

// Without a filter the result is S_FALSE and a null selection, which passes as success: callers
// must take null for no limit, not for no rows.
HRESULT MakeSelectionSet(ITable* table, IQueryFilter* filter, ISelectionSet** selection) {
  if (!table || !selection) return E_POINTER;
  VARIANT_BOOL hasIds = VARIANT_FALSE;
  // If this call fails, hasIds stays false and the table is treated as one without ids.
  table->get_HasOID(&hasIds);
  if (!hasIds) {
    const auto service = create<IGPErrorService>(CLSID_GPUtilities);
    if (service)
      service->ReportWithInsert(qiroGPMessageTypeError, kNoObjectIds, told(table, &IDataset::get_Name));
    return E_FAIL;
  }
  *selection = nullptr;
  if (!filter) return S_FALSE;
  const auto ids = told(filter, &IFilterFIDSet::get_FIDSet);
  if (!ids)
    return table->Select(filter, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, selection);
  // The carried ids become the selection directly, without a search.
  return answer([&] { return selectionIn(*table, ids.get()).copyTo(selection); });
}

HRESULT IntersectSelectionSets(ISelectionSet* first, ISelectionSet* second, ISelectionSet** result) {
  if (!first || !second || !result) return E_POINTER;
  const HRESULT combined = first->Combine(second, qiroSetIntersection, result);
  // Only a failure leads to the slower way by ids; the result is set to null before it, so nothing
  // half made remains there.
  if (SUCCEEDED(combined)) return combined;
  *result = nullptr;
  return intersectByHand(first, second, result);
}

void ClearSelection(IGPUtilities* utilities, IGPValue* value) {
  ComPtr<ILayer> layer;
  ComPtr<IStandaloneTable> table;
  if (!utilities || !value) return;
  // A layer goes first. Only a value without a layer selection is tried as a standalone table.
  if (SUCCEEDED(utilities->DecodeLayer(value, layer.out())) && clear(query<ILayerSelection>(layer))) return;
  if (SUCCEEDED(utilities->DecodeStandaloneTable(value, table.out()))) clear(query<ITableSelection>(table));
}

// True also while the workspace of the table is being edited, even if the filter carries no ids.
bool HasSelection(ITable* table, IQueryFilter* filter) {
  if (told(filter, &IFilterFIDSet::get_FIDSet)) return true;
  VARIANT_BOOL editing = VARIANT_FALSE;
  const auto edit = query<IWorkspaceEdit>(told(table, &IDataset::get_Workspace));
  return edit && SUCCEEDED(edit->IsBeingEdited(&editing)) && editing == VARIANT_TRUE;
}

std::int32_t GetTableRowCount(ITable* table, IQueryFilter* filter, IUnknown* areaOfInterest, ITrackCancel*) {
  return table ? countRows(table, limitedTo(areaOfInterest, table, filter).get()) : kUnknownCount;
}

std::int32_t GetTableRowCount(IGPValue* value, IUnknown* areaOfInterest, ITrackCancel*) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<ISelectionSet> selection;
  ComPtr<ITable> table;
  ComPtr<IQueryFilter> filter;
  std::int32_t count = kUnknownCount;
  if (!utilities || FAILED(utilities->GetSelectionSet(value, areaOfInterest, selection.out())))
    return kUnknownCount;
  // A selection decides the count by itself; the table and its filter are looked at only without
  // one.
  if (selection) return SUCCEEDED(selection->get_Count(&count)) ? count : kUnknownCount;
  if (FAILED(utilities->DecodeTableView(value, table.out(), filter.out())) || !table) return kUnknownCount;
  // Joined tables are counted by reading their rows; RowCount is not asked for them.
  if (query<IRelQueryTable>(table)) return countByReading(table.get(), filter.get());
  return SUCCEEDED(table->RowCount(filter.get(), &count)) ? count : kUnknownCount;
}

// Gives 0 for an id beyond 2147483647 as well as for an empty table. HasLargeIds tells the two
// apart.
std::int32_t GetMaximumOID(ITable* table) {
  const std::int64_t greatest = greatestIdIn(table);
  return greatest > std::numeric_limits<std::int32_t>::max() ? 0 : static_cast<std::int32_t>(greatest);
}

bool HasLargeIds(ITable* table) {
  VARIANT_BOOL ofFiles = VARIANT_FALSE;
  // Tables in a directory of files are answered with false, without a search for their greatest
  // id.
  if (const auto workspace = told(table, &IDataset::get_Workspace)) workspace->IsDirectory(&ofFiles);
  return !ofFiles && greatestIdIn(table) > std::numeric_limits<std::int32_t>::max();
}

// S_FALSE with a null progressor means that nobody shows steps; callers have to check for null
// before they step.
HRESULT GetStepProgressor(ITrackCancel* cancel, std::int32_t steps, IStepProgressor** progressor) {
  if (!progressor) return E_POINTER;
  *progressor = nullptr;
  const auto stepped = stepsShownBy(cancel);
  if (!stepped) return S_FALSE;
  stepped->put_MinRange(0);
  stepped->put_MaxRange(steps);
  stepped->put_StepValue(1);
  // Set after the range, so that the bar starts at its beginning before it is shown.
  stepped->put_Position(0);
  stepped->Show();
  return stepped.copyTo(progressor);
}

HRESULT GetTableProgressor(ITrackCancel* cancel, ITable* table, IQueryFilter* filter,
                           IUnknown* areaOfInterest, IStepProgressor** progressor) {
  if (!progressor) return E_POINTER;
  *progressor = nullptr;
  // Comes before stepsFor, which may have to read the whole table for its number.
  if (!table || !stepsShownBy(cancel)) return S_FALSE;
  return GetStepProgressor(cancel, stepsFor(table, filter, areaOfInterest), progressor);
}

HRESULT GetTableProgressor(ITrackCancel* cancel, IGPValue* value, IUnknown* areaOfInterest,
                           IStepProgressor** progressor) {
  if (!progressor) return E_POINTER;
  *progressor = nullptr;
  // Here too, the rows are counted only once it is known that steps are shown.
  if (!value || !stepsShownBy(cancel)) return S_FALSE;
  return GetStepProgressor(cancel, GetTableRowCount(value, areaOfInterest, nullptr), progressor);
}

}  // namespace qiro
