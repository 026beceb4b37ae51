#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/table/cursorobject.h"
#include "platform/geodatabase/table/owndeletions.h"

namespace qiro {

ReadCursor::ReadCursor(ComPtr<TableObject> table, Search search, bool recycling, bool updating)
    : table_(std::move(table)), search_(std::move(search)), recycling_(recycling), updating_(updating) {
  search_.query.stable = updating;
  reader_ = table_->store().read(search_.query);
  if (search_.filling) refuseOtherFilling(*table_, *search_.filling);
  if (updating) filling_ = fillingOf(*table_);
}

ReadCursor::ReadCursor(ComPtr<TableObject> table, Search search, std::unique_ptr<store::RowReader> rows)
    : table_(std::move(table)),
      search_(std::move(search)),
      reader_(std::move(rows)),
      recycling_(false),
      updating_(false) {}

ReadCursor::~ReadCursor() {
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
  if (!row_ || !row_->isHeldByOthers()) return;
  try {
    row_->keepValues();
  } catch (...) {
    row_->leave();  // no memory: the row shows what it has
  }
  if (!recycling_) row_.reset();
}

template <class Row>
HRESULT ReadCursor::next(Row** row) {
  if (!row) return E_POINTER;
  *row = nullptr;
  if (ended_) return S_FALSE;
  return answer([&]() -> HRESULT {
    if (!recycling_) letGo();
    do {
      if (!reader_->next()) {
        ended_ = true;
        if (row_) row_->leave();
        row_.reset();
        return S_FALSE;
      }
    } while (!search_.passes(*reader_));
    before_.reset();
    if (row_)
      row_->show(*reader_);
    else
      row_ = make<RowObject>(table_, search_.layout, *reader_, updating_);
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
    refuseOtherFilling(*table_, filling_);
    own->writeChanges();
    unkept_.add(table_->workspace());
  });
}

HRESULT ReadCursor::DeleteRow() {
  if (!updating_) return reportError(E_FAIL, L"The cursor was opened for reading.");
  if (!row_ || ended_) return reportError(E_FAIL, L"The cursor stands at no row.");
  return answer([&] {
    const std::int64_t id = row_->id();
    if (id == store::noId) refuseWithoutKey(*search_.layout->info);
    refuseOtherFilling(*table_, filling_);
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
    unkept_.kept(table_->workspace(), search_.layout->info->name);
  });
}

}  // namespace qiro
