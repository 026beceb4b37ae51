/*
 * Hands out the rows of a search one by one and, if opened for updating, changes and deletes them.
 * A step lets go of the former row, moves the reader past rows that do not pass or were deleted
 * meanwhile, and shows the found one in a RowObject, which reads through the same reader until it
 * is cut off from it. A reading cursor watches deletions in deleted_, an updating one compares the
 * table's filling instead. Changes count as unkept until Flush, which the destructor of an
 * updating cursor calls too.
 */
#include "platform/geodatabase/renewedrows.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/table/cursorobject.h"
#include "platform/geodatabase/table/owndeletions.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

ReadCursor::ReadCursor(ComPtr<TableObject> table, Search search, bool recycling, bool updating)
    : table_(std::move(table)),
      search_(std::move(search)),
      recycling_(recycling),
      updating_(updating),
      isAhead_(table_->workspace().store().server()) {
  search_.query.stable = updating;
  // Both are set up before the reader is opened, so that what happens from then on is not missed.
  if (updating)
    filling_ = fillingNowOf(*table_);
  else
    deleted_.emplace(table_.get(), isAhead_);
  reader_ = table_->store().read(search_.query);
  if (isAhead_) search_.requireFilling(*table_);
}

// Takes a reader that is already open. Such a cursor is for reading, so UpdateRow and DeleteRow
// refuse.
ReadCursor::ReadCursor(ComPtr<TableObject> table, Search search, std::unique_ptr<store::RowReader> rows)
    : table_(std::move(table)),
      search_(std::move(search)),
      reader_(std::move(rows)),
      recycling_(false),
      updating_(false),
      isAhead_(true) {
  deleted_.emplace(table_.get(), isAhead_);
}

ReadCursor::~ReadCursor() {
  // Must come while the reader still exists, as a row that somebody holds may have values left to
  // fetch from it.
  letGo();
  if (updating_) Flush();
}

HRESULT ReadCursor::QueryInterface(REFIID id, void** out) {
  if (out && id == IFeatureCursor::iid && search_.layout->info->shape < 0) {
    *out = nullptr;
    return E_NOINTERFACE;
  }
  return Object::QueryInterface(id, out);
}

HRESULT ReadCursor::get_Fields(IFields** fields) {
  return answer([&] { return make<Fields>(search_.layout->info->fields).copyTo(fields); });
}

HRESULT ReadCursor::FindField(const wchar_t* name, std::int32_t* index) {
  return answerValue(search_.layout->info->find(name ? name : L""), index);
}

// Before the reader moves, a row that somebody holds on to takes its values along.
void ReadCursor::letGo() {
  // A row that nobody else holds is not worth copying: it is shown anew or dropped.
  if (!row_ || !row_->isHeldByOthers()) return;
  try {
    row_->keepValues();
  } catch (...) {
    // Nothing may be thrown from here, since the destructor calls this too.
    row_->leave();  // no memory: the row shows what it has
  }
  // A held row now belongs to its holder, and next makes another object. One that was not held is
  // used again, even without recycling.
  if (!recycling_) row_.reset();
}

// Others may fill the table anew on the way. Who changes rows goes on with the new ones that have their ids, and is told at
// the end; not so who has selected the old ones.
bool ReadCursor::goesOn() {
  const std::int64_t now = fillingOf(*table_);  // before the row is read
  // The new filling is stored and compared in one step. A change before the first row is no
  // refilling on the way, since nothing has been handed out yet.
  if (std::exchange(filling_, now) == now || !isBegun_) return true;
  isRefilled_ = true;
  // The search is bound to the rows of one filling, so it ends here; findNext then finds nothing
  // and tells why.
  if (search_.filling) return false;
  std::vector<std::int64_t> none;
  if (isAhead_) reader_->hold(none);  // those that were sent are read again
  return true;
}

// Readers take rows along, which come as they were whatever others do. What this process has deleted since does not come.
bool ReadCursor::findNext() {
  const auto isWanted = [&] {
    return search_.passes(*reader_) && !(deleted_ && deleted_->has(reader_->id()));
  };
  bool isFound = false;
  if (!updating_ || goesOn())
    while ((isFound = reader_->next()) && !isWanted()) continue;
  if (isFound && deleted_) deleted_->standAt(reader_->id());
  if (!isBegun_) search_.requireFilling(*table_);
  isBegun_ = true;
  // Also reached when goesOn has broken off before the reader moved.
  if (!isFound && isRefilled_) RenewedRows::tell(search_.layout->info->name);
  return isFound;
}

bool ReadCursor::IsDeleted(std::int64_t row) { return deleted_ && deleted_->has(row); }
void ReadCursor::GoBackTo(std::int64_t row) {
  if (deleted_) deleted_->standAt(row);
}

template <class Row>
HRESULT ReadCursor::next(Row** row) {
  if (!row) return E_POINTER;
  *row = nullptr;
  if (ended_) return S_FALSE;
  return answer([&]() -> HRESULT {
    // With recycling the same object is shown again even if the caller still holds it, so its
    // values change under him.
    if (!recycling_) letGo();
    const HandsOut handsOut;
    if (!findNext()) {
      // From here on calls return S_FALSE without touching the reader.
      ended_ = true;
      if (row_) row_->leave();
      row_.reset();
      return S_FALSE;
    }
    // Rows of a reading cursor get no filling, and RowObject::hold then checks nothing.
    const auto filling = updating_ ? std::optional(filling_) : std::nullopt;
    if (row_)
      row_->show(*reader_, filling);
    else
      row_ = make<RowObject>(table_, search_.layout, *reader_, filling);
    return row_.copyTo(row);
  });
}

HRESULT ReadCursor::NextRow(IRow** row) { return next(row); }
HRESULT ReadCursor::NextFeature(IFeature** feature) { return next(feature); }

HRESULT ReadCursor::UpdateRow(IRow* row) {
  if (!row) return E_POINTER;
  if (!updating_) return reportError(E_FAIL, L"The cursor was opened for reading.");
  const auto own = query<RowObject>(row);
  if (!own) return reportError(E_INVALIDARG, L"The row does not come from this cursor.");
  return answer([&] {
    own->writeChanges();
    // Not reached when the write throws, so a refused change does not count as unkept.
    unkept_.add(table_->workspace());
  });
}

HRESULT ReadCursor::DeleteRow() {
  if (!updating_) return reportError(E_FAIL, L"The cursor was opened for reading.");
  if (!row_ || ended_) return reportError(E_FAIL, L"The cursor stands at no row.");
  return answer([&] {
    const std::int64_t id = row_->id();
    if (id == store::noId) refuseWithoutKey(*search_.layout->info);
    // Has to live until the row is removed. If others were quicker, hold marks the row as gone,
    // and the caller gets S_FALSE for it.
    const auto held = row_->hold(false);
    removeRows(*table_, {&id, 1});
    unkept_.add(table_->workspace());
    return row_->isGone() ? S_FALSE : S_OK;
  });
}

HRESULT ReadCursor::InsertRow(IRowBuffer*, VARIANT*) {
  return reportError(E_NOTIMPL, L"Rows are inserted through an insert cursor.");
}

HRESULT BuildCursor(ITable* table, IQueryFilter* filter, std::int32_t type, IUnknown*, ITrackCancel*,
                    ICursor** cursor) {
  if (!table || !cursor) return E_POINTER;
  constexpr std::int32_t updating = 1;
  return type == updating ? table->Update(filter, VARIANT_FALSE, cursor)
                          : table->Search(filter, VARIANT_FALSE, cursor);
}

HRESULT ReadCursor::Flush() {
  return answer([&] {
    table_->store().flush();
    // Comes after the flush: if that throws, the changes stay unkept.
    unkept_.kept(table_->workspace(), search_.layout->info->name);
  });
}

}  // namespace qiro
