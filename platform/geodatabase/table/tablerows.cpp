// Tables: their rows.
#include "platform/com/array.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/geodatabase/table/cursorobject.h"
#include "platform/geodatabase/table/selectionobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// Accepts a single 32-bit integer or a one-dimensional array of them and widens the ids to 64
// bits. Everything else throws E_INVALIDARG, an array variant without an array included.
std::vector<std::int64_t> idsIn(const VARIANT& array) {
  Variant ids;
  // Follows a by-reference variant to its value, so the type tests below need not consider
  // VT_BYREF.
  check(VariantCopyInd(&ids, &array));
  if (ids.vt == VT_I4) return {ids.lVal};
  if (ids.vt != (VT_ARRAY | VT_I4) || !ids.parray)
    throw Failure{E_INVALIDARG, L"Object ids come as an array of integers."};
  std::int32_t lower = 0, upper = -1;
  void* data = nullptr;
  check(SafeArrayGetLBound(ids.parray, 1, &lower));
  check(SafeArrayGetUBound(ids.parray, 1, &upper));
  check(SafeArrayAccessData(ids.parray, &data));
  const auto* first = static_cast<const std::int32_t*>(data);
  // Both bounds are inclusive: lower 1 and upper 3 give three ids, and an empty array with lower 0
  // and upper -1 gives an empty range.
  std::vector<std::int64_t> result(first, first + (upper - lower + 1));
  SafeArrayUnaccessData(ids.parray);
  return result;
}

std::wstring newGlobalId() {
  GUID guid;
  // A GUID in text has 38 characters with its braces and hyphens; the 39th is the terminating
  // null.
  wchar_t text[39];
  check(CoCreateGuid(&guid));
  StringFromGUID2(guid, text, 39);
  return text;
}

// Gives the index of the first global id field, or -1 when the table has none. Callers test the
// sign before they use it as an index.
std::int32_t globalIdField(const store::TableInfo& info) {
  for (std::size_t i = 0; i < info.fields.size(); ++i) {
    if (info.fields[i].type == qiroFieldTypeGlobalID) return static_cast<std::int32_t>(i);
  }
  return -1;
}

}  // namespace

// Completes the row, checks it and only then hands it to the writer, so a row that lacks a
// required value throws before anything is written. Returns the id that the writer reports, which
// need not be the one the row came with.
std::int64_t TableObject::insert(store::RowWriter& writer, RowObject& row, bool keepGlobalId) {
  const store::TableInfo& info = *row.layout().info;
  const std::int32_t globalId = row.layout().globalId;
  // A global id survives only if the caller, the table or the row itself asks to keep it and the
  // cell has a value. A null cell gets a new one even then.
  if (globalId >= 0 &&
      (!(keepGlobalId || keepGlobalIds_ || row.keepsGlobalId()) || row.cell(globalId).isNull())) {
    check(row.put_RawValue(globalId, Variant(newGlobalId().c_str())));
  }
  // While object ids are kept, the id in the row's cell goes to the writer without a look at
  // existing rows. Otherwise an id given to the row is only a wish.
  std::optional<std::int64_t> id = keepObjectIds_ ? row.cellId() : row.givenId();
  // If id 7 was wished for and row 7 exists, the writer gets no id at all instead of a duplicate.
  if (id && !keepObjectIds_ && hasRow(*id)) id.reset();
  // Taken after the global id was put, so that the check of needed fields and the writer both see
  // it.
  const std::span<const store::Cell> cells = row.cells();
  for (const std::int32_t field : row.layout().needed)
    store::requireValue(info.fields[static_cast<std::size_t>(field)], cells[static_cast<std::size_t>(field)]);
  const std::int64_t newId = writer.insert(cells, id);
  // Reached only when the writer has accepted the row; an exception above leaves the subtype as it
  // was.
  row.forgetSubtype();
  return newId;
}

bool TableObject::hasRow(std::int64_t id) {
  store::RowQuery query;
  query.ids = std::vector{id};
  return store_->count(query) > 0;
}

// The layout is built anew from the current table description for each row and shared as const, so
// rows made earlier keep the one they started with.
ComPtr<RowObject> TableObject::newRow() {
  return make<RowObject>(ComPtr<TableObject>(this), std::make_shared<const RowLayout>(infoForRows()));
}

// The four Create methods differ only in the interface they ask of the same kind of object, so a
// row buffer from here is a full RowObject. UpdateSearchedRows relies on that when it queries its
// buffer for one.
HRESULT TableObject::CreateRow(IRow** row) {
  return answer([&] { return newRow().copyTo(row); });
}
HRESULT TableObject::CreateRowBuffer(IRowBuffer** buffer) {
  return answer([&] { return newRow().copyTo(buffer); });
}
HRESULT TableObject::CreateFeature(IFeature** feature) {
  return answer([&] { return newRow().copyTo(feature); });
}
HRESULT TableObject::CreateFeatureBuffer(IFeatureBuffer** buffer) {
  return answer([&] { return newRow().copyTo(buffer); });
}

// Search and Update both end here and differ only in `updating`; the template covers plain and
// feature cursors. The result is set to null first, so a caller sees no stale pointer if building
// the search throws.
template <class Cursor>
HRESULT TableObject::open(IQueryFilter* filter, bool recycling, bool updating, Cursor** cursor) {
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  return answer([&] {
    // Inside this class a bare `Search` would name the method, hence the qualifier.
    return make<ReadCursor>(ComPtr<TableObject>(this), qiro::Search(infoForRows(), filter), recycling,
                            updating)
        .copyTo(cursor);
  });
}
HRESULT TableObject::Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) {
  return open(filter, recycling, false, cursor);
}
HRESULT TableObject::Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) {
  return open(filter, recycling, false, cursor);
}
HRESULT TableObject::Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) {
  return open(filter, recycling, true, cursor);
}
HRESULT TableObject::Update(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) {
  return open(filter, recycling, true, cursor);
}

// Like open, but for given ids and without a filter. Any array counts as a list whose rows are to
// be kept, also one passed by reference, since only the VT_ARRAY bit is tested; a plain integer
// does not.
template <class Cursor>
HRESULT TableObject::openIds(const VARIANT& ids, bool recycling, Cursor** cursor) {
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  return answer([&] {
    const SortedIds wanted(idsIn(ids));
    qiro::Search search(infoForRows(), nullptr, &wanted);
    // Who asks for one by its number means the row that has it now.
    search.query.areKept = (ids.vt & VT_ARRAY) != 0;
    return make<ReadCursor>(ComPtr<TableObject>(this), std::move(search), recycling, false).copyTo(cursor);
  });
}
HRESULT TableObject::GetRows(const VARIANT& ids, VARIANT_BOOL recycling, ICursor** cursor) {
  return openIds(ids, recycling, cursor);
}
HRESULT TableObject::GetFeatures(const VARIANT& ids, VARIANT_BOOL recycling, IFeatureCursor** cursor) {
  return openIds(ids, recycling, cursor);
}

// Passes the id as a plain integer, not as an array, so openIds leaves `areKept` off and the row
// that has the number now is found.
HRESULT TableObject::GetRow(std::int32_t id, IRow** row) {
  if (!row) return E_POINTER;
  *row = nullptr;
  ComPtr<ICursor> cursor;
  RETURN_IF_FAILED(GetRows(Variant(id), VARIANT_FALSE, cursor.out()));
  const HRESULT result = cursor->NextRow(row);
  // S_FALSE is a success code that means the cursor is empty. Passed on as it is, it would look
  // like success with a null row, so it becomes an error here.
  if (result != S_FALSE) return result;
  return reportError(GDB_E_ROW_NOT_FOUND, L"There is no row " + std::to_wstring(id) + L".");
}
HRESULT TableObject::GetFeature(std::int32_t id, IFeature** feature) {
  if (!feature) return E_POINTER;
  *feature = nullptr;
  ComPtr<IRow> row;
  RETURN_IF_FAILED(GetRow(id, row.out()));
  return query<IFeature>(row).copyTo(feature);
}

template <class Cursor>
HRESULT TableObject::openInsert(bool buffered, Cursor** cursor) {
  if (!cursor) return E_POINTER;
  *cursor = nullptr;
  return answer([&] { return make<InsertCursor>(ComPtr<TableObject>(this), buffered).copyTo(cursor); });
}
HRESULT TableObject::Insert(VARIANT_BOOL useBuffering, ICursor** cursor) {
  return openInsert(useBuffering, cursor);
}
HRESULT TableObject::Insert(VARIANT_BOOL useBuffering, IFeatureCursor** cursor) {
  return openInsert(useBuffering, cursor);
}

// Without a test on each row the store counts by itself; otherwise the rows are read and tested
// one by one.
HRESULT TableObject::RowCount(IQueryFilter* filter, std::int32_t* count) {
  if (!count) return E_POINTER;
  *count = 0;
  return answer([&] {
    qiro::Search search(info(), filter);
    if (!search.test) {
      // The order cannot change a count, so the store is spared the sorting.
      search.query.order.clear();
      *count = static_cast<std::int32_t>(store_->count(search.query));
      return search.requireFilling(*this);
    }
    // Only the shape column is read, which keeps large rows cheap to count.
    search.query.fields = {search.layout->info->shape};
    const auto reader = store_->read(search.query);
    while (reader->next()) *count += search.passes(*reader);
    // Checked after the last row, so that it covers the whole time of reading.
    search.requireFilling(*this);
  });
}

// The empty option skips the filter altogether, and the option for one row keeps the first id
// found. The selection type and the last argument have no effect.
HRESULT TableObject::Select(IQueryFilter* filter, qiroSelectionType, qiroSelectionOption option, IUnknown*,
                            ISelectionSet** selection) {
  if (!selection) return E_POINTER;
  *selection = nullptr;
  return answer([&] {
    SortedIds ids;
    if (option != qiroSelectionOptionEmpty) ids = idsOf(*this, filter);
    store_->isInPlace();  // from now on it can tell when that changes
    if (option == qiroSelectionOptionOnlyOne && !ids.list().empty()) {
      // The new list is built from one bare id, so the note of when the rows were found must be
      // carried over by hand. DeleteRows compares such a note with the present filling.
      const auto foundAt = ids.foundAt;
      ids = SortedIds({ids.list().front()}), ids.foundAt = foundAt;
    }
    return make<SelectionSet>(ComPtr<TableObject>(this), std::move(ids)).copyTo(selection);
  });
}

HRESULT TableObject::DeleteSearchedRows(IQueryFilter* filter) {
  return answer([&] {
    bool areAny = false;
    workspace_->store().together([&] {
      // Declared before the rows are looked up and released when the callback ends, so it outlasts
      // both the removal and the flush.
      std::shared_ptr<void> held;
      const std::vector<std::int64_t> gone = rowsHeld(*this, filter, held);
      areAny = !gone.empty();
      removeRows(*this, gone);
      store_->flush();
    });
    // Outside the callback, so a deletion that throws, or one that finds no rows, announces
    // nothing.
    if (areAny) noteChange(*this);
  });
}

HRESULT TableObject::UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) {
  const auto values = query<RowObject>(buffer);
  if (!values) return reportError(E_INVALIDARG, L"The buffer does not come from this table.");
  // Without transactions the rows written before a refused one remain. If the third of three is
  // refused, the exception skips the last noteChange, so the first two must have been announced as
  // they were written.
  const bool staysAtOnce = !workspace_->store().hasTransactions();  // also when another row is refused
  return answer([&] {
    bool areAny = false;
    workspace_->store().together([&] {
      std::shared_ptr<void> held;
      for (const std::int64_t row : rowsHeld(*this, filter, held)) {
        values->writeChangesTo(row);
        areAny = true;
        if (staysAtOnce) noteChange(*this);
      }
      store_->flush();
    });
    if (areAny) noteChange(*this);
  });
}

// Takes a set of ids or a set of row objects. Ids may bring along when they were found, and then
// the deletion is refused if the table has been filled anew since.
HRESULT TableObject::DeleteRows(IUnknown* rows) {
  return answer([&] {
    SortedIds ids;
    if (const auto set = query<IFIDSet>(rows)) {
      refuseReplaced(set.get());
      ids = idsOf(set.get());
    } else if (const auto objects = query<ISet>(rows)) {
      check(objects->Reset());
      for (const ComPtr<IUnknown>& object : elementsOf(objects)) {
        std::int32_t id = -1;
        // Members that are not rows are passed over without an error.
        if (const auto row = query<IRow>(object)) check(row->get_OID(&id)), ids.add(id);
      }
    } else {
      throw Failure{E_INVALIDARG, L"This is no set of rows."};
    }
    const std::vector<std::int64_t> gone(ids.list().begin(), ids.list().end());
    workspace_->store().together([&] {
      removeRows(*this, gone);
      store_->flush();
      // By now nobody else can change which rows they were.
      if (ids.foundAt && ids.foundAt->filling != fillingNowOf(*this)) store::refuseReplacedRows(info()->name);
    });
    if (!gone.empty()) noteChange(*this);
  });
}

HRESULT TableObject::put_LoadOnlyMode(VARIANT_BOOL on) {
  loadOnly_ = on;  // large inserts build the spatial index at their end in any case
  return S_OK;
}
// A plain flag that insert reads, not a counter: after two Begin calls a single End switches it
// off. The same holds for the global ids below.
HRESULT TableObject::BeginKeepObjectIDs(const wchar_t*) {
  keepObjectIds_ = true;
  return S_OK;
}
HRESULT TableObject::EndKeepObjectIDs(const wchar_t*) {
  keepObjectIds_ = false;
  return S_OK;
}
HRESULT TableObject::BeginKeepGlobalIDs(const wchar_t*) {
  keepGlobalIds_ = true;
  return S_OK;
}
HRESULT TableObject::EndKeepGlobalIDs(const wchar_t*) {
  keepGlobalIds_ = false;
  return S_OK;
}
HRESULT TableObject::get_HasGlobalID(VARIANT_BOOL* has) {
  return answer([&] { return answerBool(globalIdField(*info()) >= 0, has); });
}
// A table without a global id field answers with an empty name and success, not with an error.
HRESULT TableObject::get_GlobalIDFieldName(BSTR* name) {
  return answer([&] {
    const auto table = info();
    const std::int32_t field = globalIdField(*table);
    return answerText(field < 0 ? std::wstring() : table->fields[static_cast<std::size_t>(field)].name, name);
  });
}

}  // namespace qiro
