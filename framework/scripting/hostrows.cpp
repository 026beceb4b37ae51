#include "framework/scripting/hostrows.h"

#include "platform/com/createinstance.h"
#include "platform/gp/environment.h"
#include "platform/gp/messages.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "qiro/outputs/tablefacts.h"

namespace qiro {
namespace {

enum Status : std::uint32_t { kFailed = 0, kDone = 1, kEnd = 2 };

std::uint32_t statusOf(HRESULT hr) { return hr == S_OK ? kDone : hr == S_FALSE ? kEnd : kFailed; }

// Goes in the place of a value that cannot be read: the script is told when it asks for it.
ComPtr<IUnknown> unreadable() {
  const auto message = create<IGPMessage>(CLSID_GPMessage);
  const String words = takeErrorText();
  if (const auto edit = query<IGPMessageEdit>(message)) edit->put_Description(words);
  return query<IUnknown>(message);
}

}  // namespace

HostRows::~HostRows() {
  for (auto& [number, cursor] : cursors_) close(cursor);
}

bool HostRows::answer(PipeOperation operation) {
  if (operation == PipeOperation::searchCursor) return open(RowPurpose::search);
  if (operation == PipeOperation::updateCursor) return open(RowPurpose::update);
  if (operation == PipeOperation::insertCursor) return open(RowPurpose::insert);

  const auto found = cursors_.find(static_cast<std::int32_t>(channel_.readWord()));
  const bool writes = operation == PipeOperation::insertRow || operation == PipeOperation::updateRow;
  if (writes && FAILED(channel_.readBlob())) return false;
  if (operation == PipeOperation::clearCursor) {  // has no answer
    if (found != cursors_.end()) close(found->second), cursors_.erase(found);
    return true;
  }
  if (found == cursors_.end()) return channel_.writeWord(kFailed);
  Cursor& cursor = found->second;
  if (operation == PipeOperation::nextRow) return sendNext(cursor);
  return channel_.writeWord(statusOf(operation == PipeOperation::insertRow   ? insert(cursor)
                                     : operation == PipeOperation::updateRow ? update(cursor)
                                                                             : remove(cursor)));
}

// The script does not wait for this end: what goes wrong is told with the messages.
void HostRows::close(Cursor& cursor) {
  if (SUCCEEDED(closeRows(cursor.rows))) return;
  const String words = takeErrorText();
  tellLost_(words.IsEmpty() ? L"Rows that were written could not be kept." : words);
}

HRESULT HostRows::readQuery(RowPurpose purpose, RowQuery& query,
                            ComPtr<IGPEnvironmentManager>& environments) {
  RETURN_IF_FAILED(channel_.take(query.value));
  if (purpose != RowPurpose::insert) {
    BString where, fields, sort;
    ComPtr<IUnknown> reference;  // may be null
    RETURN_IF_FAILED(channel_.take(where));
    RETURN_IF_FAILED(LoadObject(reference, channel_.reply()));
    RETURN_IF_FAILED(channel_.take(fields));
    RETURN_IF_FAILED(channel_.take(sort));
    query.where = where.c_str(), query.fields = fields.c_str(), query.sort = sort.c_str();
    query.reference = qiro::query<ISpatialReference>(reference);
  }
  return channel_.take(environments);
}

bool HostRows::open(RowPurpose purpose) {
  RowQuery query;
  ComPtr<IGPEnvironmentManager> environments;
  Cursor cursor;
  OpenedRows& rows = cursor.rows;
  if (FAILED(channel_.readBlob())) return false;
  if (FAILED(readQuery(purpose, query, environments)) ||
      FAILED(openRows(purpose, query, utilities_.get(), environments.get(), rows)))
    return channel_.writeWord(kFailed);
  rows.fields->get_FieldCount(&cursor.fieldCount);
  cursor.writes = purpose == RowPurpose::update;
  channel_.clear();
  if (FAILED(channel_.add(rows.fields.get())) || FAILED(channel_.add(rows.fieldInfo.get())) ||
      FAILED(channel_.add(rows.reference.get())))
    return channel_.writeWord(kFailed);
  const bool sent = channel_.writeWord(kDone) && channel_.writeWord(static_cast<std::uint32_t>(++last_)) &&
                    channel_.writeWord(rows.hasZ ? 1 : 0) && channel_.writeWord(rows.hasM ? 1 : 0) &&
                    channel_.writeWord(static_cast<std::uint32_t>(rows.geometryType)) &&
                    channel_.writeDouble(rows.defaultZ) && channel_.writeBlob();
  cursors_.emplace(last_, std::move(cursor));
  return sent;
}

bool HostRows::sendNext(Cursor& cursor) {
  const HRESULT hr =
      nextRow(*cursor.rows.cursor, cursor.writes, cursor.rows.transactions, cursor.current.out());
  if (hr != S_OK) return channel_.writeWord(statusOf(hr));
  channel_.clear();
  for (std::int32_t i = 0; i < cursor.fieldCount; ++i) {
    Variant value;
    if (FAILED(cursor.current->get_Value(i, value.out()))) value = Variant(unreadable().get());
    // Selected and sorted rows come as they are stored.
    const auto geometry = qiro::query<IGeometry>(value.object());
    if (geometry && cursor.rows.access == RowAccess::byItself && cursor.rows.reference)
      geometry->Project(cursor.rows.reference.get());
    if (FAILED(channel_.add(value))) return channel_.writeWord(kFailed);
  }
  return channel_.writeWord(kDone) && channel_.writeBlob();
}

// An empty value is one that the script did not set.
HRESULT HostRows::takeValues(const Cursor& cursor, IRowBuffer* row) {
  for (std::int32_t i = 0; i < cursor.fieldCount; ++i) {
    Variant value;
    RETURN_IF_FAILED(channel_.take(value.out()));
    if (value.vt != VT_EMPTY) RETURN_IF_FAILED(row->put_Value(i, value));
  }
  return S_OK;
}

HRESULT HostRows::insert(Cursor& cursor) {
  ComPtr<IRowBuffer> row;
  if (cursor.rows.access != RowAccess::insert) return E_FAIL;  // opened for something else
  RETURN_IF_FAILED(cursor.rows.table->CreateRowBuffer(row.out()));
  RETURN_IF_FAILED(takeValues(cursor, row.get()));
  InfoTableNoNullValues(cursor.rows.table.get(), row.get());
  Variant id;
  RETURN_IF_FAILED(beginWithFirstRow(cursor.rows.transactions.get()));
  return cursor.rows.cursor->InsertRow(row.get(), &id);
}

HRESULT HostRows::update(Cursor& cursor) {
  if (!cursor.current) return E_FAIL;
  RETURN_IF_FAILED(takeValues(cursor, cursor.current.get()));
  return cursor.rows.access == RowAccess::byItself ? cursor.current->Store()
                                                   : cursor.rows.cursor->UpdateRow(cursor.current.get());
}

HRESULT HostRows::remove(Cursor& cursor) {
  if (!cursor.current) return E_FAIL;
  return cursor.rows.access == RowAccess::byItself ? cursor.current->Delete()
                                                   : cursor.rows.cursor->DeleteRow();
}

}  // namespace qiro
