/*
 * Inserts rows into a table through a store writer, from buffers of this table, of other tables or
 * of foreign classes. Each insert first gets a row in the table's own layout from ownRow, then
 * hands it to the writer and, unless the cursor is buffered, flushes at once. Two flags,
 * isWaiting_ and hasFlushed_, tell the destructor whether there is anything to report to the
 * transaction. Reading calls are refused, as the cursor only writes.
 */
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/table/cursorobject.h"

namespace qiro {

InsertCursor::InsertCursor(ComPtr<TableObject> table, bool buffered)
    : table_(std::move(table)),
      layout_(std::make_shared<RowLayout>(table_->infoForRows())),
      writer_(table_->store().writerOf(*layout_->info)),
      buffered_(buffered) {}

// The writer sends what is left. Whoever keeps the transaction hears what became of that: to ask for it here would lose it.
InsertCursor::~InsertCursor() {
  const KeptError quiet;
  // Has to come before the question below, since the writer sends its remaining rows as it goes.
  // After UndoInserts both flags are false and nothing is asked.
  writer_.reset();
  if (isWaiting_ || hasFlushed_) answer([&] { written_.kept(table_->workspace(), layout_->info->name); });
}

HRESULT InsertCursor::QueryInterface(REFIID id, void** out) {
  // The class has this interface for every table, but a table without a shape field must not
  // appear to give features.
  if (out && id == IFeatureCursor::iid && layout_->info->shape < 0) {
    *out = nullptr;
    return E_NOINTERFACE;
  }
  return Object::QueryInterface(id, out);
}

HRESULT InsertCursor::get_Fields(IFields** fields) {
  return answer([&] { return make<Fields>(layout_->info->fields).copyTo(fields); });
}
HRESULT InsertCursor::FindField(const wchar_t* name, std::int32_t* index) {
  return answerValue(layout_->info->find(name ? name : L""), index);
}

HRESULT InsertCursor::CreateRowBuffer(IRowBuffer** buffer) {
  if (!buffer) return E_POINTER;
  return answer([&] { return make<RowObject>(table_, layout_).copyTo(buffer); });
}

// Fills sources_ with one entry per field of this table: the source field to read, or a negative
// number for none. Shape and id are matched by their role, whatever their names: if the shape is
// field 4 there and field 1 here, entry 1 holds 4. The other fields go by name.
void InsertCursor::matchFields(const RowLayout& source) {
  const store::TableInfo& from = *source.info;
  const store::TableInfo& to = *layout_->info;
  sources_.assign(to.fields.size(), {});
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(to.fields.size()); ++i) {
    const store::FieldInfo& target = to.fields[static_cast<std::size_t>(i)];
    Source& match = sources_[static_cast<std::size_t>(i)];
    match.field = i == to.shape ? from.shape : i == to.oid ? from.oid : from.find(target.name);
    if (match.field < 0) continue;
    match.asItIs = fitsAsItIs(source, match.field, *layout_, i);
  }
  sourceInfo_ = source.info;
}

// The row to write: the buffer itself when this table made it, else its values by name.
ComPtr<RowObject> InsertCursor::ownRow(IUnknown* buffer) {
  auto own = query<RowObject>(buffer);
  if (own && own->layout().info == layout_->info && !own->layout().output && !own->keepsItsFile(*table_))
    return own;

  // One row is made once and reused, so what ownRow returned is overwritten by the next
  // conversion.
  if (!converted_) converted_ = make<RowObject>(table_, layout_);
  if (own) {
    // Matching is repeated only when the layout changes; a run of buffers from one table shares
    // it.
    if (sourceInfo_ != own->layout().info) matchFields(own->layout());
    for (std::size_t i = 0; i < sources_.size(); ++i) {
      const auto field = static_cast<std::int32_t>(i);
      if (sources_[i].field < 0) continue;
      if (field == layout_->raster && sources_[i].field == own->layout().raster &&
          own->keepsItsFile(*table_)) {
        const FieldPair raster{sources_[i].field, field};
        check(converted_->TakeValues(own.get(), 1, &raster));
      } else if (sources_[i].asItIs || own->cell(sources_[i].field).isUnset) {
        // Unset cells take this way too, which spares them the conversion through a Variant below.
        converted_->borrowCell(field, own->cell(sources_[i].field));
      } else {
        Variant value;
        check(own->get_Value(sources_[i].field, value.out()));
        check(converted_->put_RawValue(field, value));
      }
    }
    return converted_;
  }

  const auto foreign = query<IRowBuffer>(buffer);
  if (!foreign) throw Failure{E_INVALIDARG, L"This is no row."};
  ComPtr<IFields> fields;
  check(foreign->get_Fields(fields.out()));
  for (std::int32_t i = 0; i < static_cast<std::int32_t>(layout_->info->fields.size()); ++i) {
    // The id and computed fields are not taken from a foreign row, even if it has fields of those
    // names.
    if (i == layout_->info->oid || layout_->info->fields[static_cast<std::size_t>(i)].computed) continue;
    std::int32_t source = -1;
    check(fields->FindField(layout_->info->fields[static_cast<std::size_t>(i)].name.c_str(), &source));
    if (source < 0) continue;
    Variant value;
    check(foreign->get_Value(source, value.out()));
    check(converted_->put_Value(i, value));
  }
  return converted_;
}

HRESULT InsertCursor::insert(IUnknown* buffer, VARIANT* id, bool keepGlobalId) {
  if (!buffer) return E_POINTER;
  return answer([&] {
    // Must precede the insert: the writer learns here whether the caller wants the new id.
    writer_->tellIds(id != nullptr);
    const std::int64_t newId = table_->insert(*writer_, *ownRow(buffer), keepGlobalId);
    written_.add(table_->workspace());
    isWaiting_ = true;
    // Comes before the id is answered, so if the flush throws, the caller's id stays untouched.
    if (!buffered_) flush();
    if (!id) return;
    VariantClear(id);
    if (newId == store::noId) return;  // the table has no ids
    // Ids that fit 32 bits go out as VT_I4, others as VT_I8: 2147483647 is still VT_I4, 2147483648
    // is VT_I8.
    if (newId >= INT32_MIN && newId <= INT32_MAX)
      id->lVal = static_cast<std::int32_t>(newId), id->vt = VT_I4;
    else
      id->llVal = newId, id->vt = VT_I8;
  });
}

HRESULT InsertCursor::Flush() {
  return answer([&] { flush(); });
}
void InsertCursor::flush() {
  isWaiting_ = false;  // also of what is refused now
  writer_->flush();
  // Reached only if the writer did not throw, so a refused flush does not count as one.
  hasFlushed_ = true;
}
HRESULT InsertCursor::UndoInserts() {
  return answer([&] {
    writer_->takeBack();
    hasFlushed_ = isWaiting_ = false;
  });
}

HRESULT InsertCursor::refuse() { return reportError(E_NOTIMPL, L"An insert cursor has no rows to read."); }
HRESULT InsertCursor::NextRow(IRow** row) {
  // Emptied before refusing, so a caller who overlooks the error holds no stray pointer.
  if (row) *row = nullptr;
  return refuse();
}
HRESULT InsertCursor::NextFeature(IFeature** feature) {
  if (feature) *feature = nullptr;
  return refuse();
}

}  // namespace qiro
