/*
 * Answers the requests that a script sends over a pipe about its row cursors. answer() reads the
 * number of a cursor and what else the request carries, finds the cursor in one map, and writes a
 * status word, with values behind it where there are some. A cursor stays in that map from open()
 * until the script clears it or this object goes. The cursors share one channel, so a request has
 * to be read before its answer is built there. They also share the count of data changes, which
 * decides how many rows the next answer may hold.
 */
#include "framework/scripting/hostrows.h"

#include <atomic>

#include "platform/com/answer.h"
#include "platform/gp/environment.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

enum Status : std::uint32_t { kFailed = 0, kDone = 1, kEnd = 2 };

// In one answer.
constexpr std::uint32_t kRowsAtOnce = 1 << 12;
// Looked at before a row is added, so the last row of an answer may go beyond these 262144.
constexpr std::size_t kBytesAtOnce = 1 << 18;

// S_FALSE is the end of the rows; success codes other than these two count as failed.
std::uint32_t statusOf(HRESULT hr) { return hr == S_OK ? kDone : hr == S_FALSE ? kEnd : kFailed; }

// For all pipes of this process: a script's fork that lets go of a cursor which it has from its parent must
// not end one of its own.
std::int32_t nextNumber() {
  static std::atomic<std::int32_t> last = 0;
  return ++last;
}

}  // namespace

HostRows::~HostRows() {
  // A cursor that has never written holds no value here, which equals no count. One that last
  // wrote before a later tool began is passed over as well.
  for (const auto& [number, cursor] : cursors_)
    if (cursor.written == toolsBegun())
      tell_(qiroGPMessageTypeError,
            cursor.rows->needsClosing()
                ? L"The script has gone while it wrote rows: the last ones are not kept."
                : L"The script has gone while it wrote rows: those that it has written stay.");
}

bool HostRows::answer(PipeOperation operation) {
  if (operation == PipeOperation::searchCursor) return open(RowPurpose::search);
  if (operation == PipeOperation::updateCursor) return open(RowPurpose::update);
  if (operation == PipeOperation::insertCursor) return open(RowPurpose::insert);

  // The words are read in the order in which the script sends them. Values are read even where the
  // number turns out to be unknown: what is left in the pipe would be taken for the next request.
  const auto found = cursors_.find(static_cast<std::int32_t>(channel_.readWord()));
  const std::uint32_t unseen = operation == PipeOperation::rowsAgain ? channel_.readWord() : 0;
  const bool writes = operation == PipeOperation::insertRow || operation == PipeOperation::updateRow;
  if (writes && FAILED(channel_.readBlob())) return false;
  if (operation == PipeOperation::clearCursor) {  // has no answer; the script may ask for the words
    if (found == cursors_.end()) return true;
    // Taken out of the map before they are closed: the number is gone whatever close() answers,
    // while the rows live until this block ends.
    const auto rows = std::move(found->second.rows);
    cursors_.erase(found);
    if (rows->kind().purpose == RowPurpose::update) noteChange();  // as the script does
    lastEnd_ = rows->close();
    if (SUCCEEDED(lastEnd_)) return tellWarnings(*rows), takeErrorText(), true;
    return explain(E_FAIL, L"Rows that were written could not be kept."), true;
  }
  if (operation == PipeOperation::rowsAgain) {
    // No more rows can be unseen than the last answer held: if four were remembered, 5 is refused.
    // Neither outcome writes an answer.
    if (found == cursors_.end() || unseen > found->second.sent.size()) return false;
    found->second.rows->comeAgain(found->second.sent, unseen);
    return true;
  }
  if (found == cursors_.end()) return channel_.writeWord(kFailed);
  ScriptRows& rows = *found->second.rows;
  RowValues values;
  if (operation == PipeOperation::nextRow) return sendNext(found->second);
  // Marked before the change is tried, so a failed one counts too.
  found->second.written = toolsBegun();
  if (operation != PipeOperation::insertRow) noteChange();
  if (operation == PipeOperation::deleteRow) return channel_.writeWord(statusOf(rows.remove()));
  if (FAILED(takeValues(rows, values))) return channel_.writeWord(kFailed);
  return channel_.writeWord(
      statusOf(operation == PipeOperation::insertRow ? rows.insert(values) : rows.update(values)));
}

HRESULT HostRows::readQuery(RowPurpose purpose, CursorQuery& query,
                            ComPtr<IGPEnvironmentManager>& environments, bool& takesMany) {
  RETURN_IF_FAILED(channel_.take(query.value));
  if (purpose != RowPurpose::insert) {
    BString where, fields, sort;
    ComPtr<IUnknown> reference;  // may be null
    RETURN_IF_FAILED(channel_.take(where));
    RETURN_IF_FAILED(channel_.takeAny(reference));
    RETURN_IF_FAILED(channel_.take(fields));
    RETURN_IF_FAILED(channel_.take(sort));
    query.where = where.c_str(), query.fields = fields.c_str(), query.sort = sort.c_str();
    query.reference = qiro::query<ISpatialReference>(reference);
  }
  RETURN_IF_FAILED(channel_.take(environments));
  // Scripts that know nothing of areas end here, and others behind them.
  ComPtr<IUnknown> area;
  Variant many;
  if (purpose != RowPurpose::insert && SUCCEEDED(channel_.takeAny(area)))
    query.area = qiro::query<IEnvelope>(area);
  // A script that sends nothing here gets one row in each answer.
  takesMany = channel_.hasMore() && SUCCEEDED(channel_.take(many.out())) && many.boolean();
  // A missing area is no failure, but may leave an error text, which is dropped here.
  return takeErrorText(), S_OK;
}

// False stands for a failed pipe. A query that cannot be read or opened is answered with kFailed
// instead, and the talk goes on.
bool HostRows::open(RowPurpose purpose) {
  CursorQuery query;
  ComPtr<IGPEnvironmentManager> environments;
  std::unique_ptr<OpenedRows> rows;
  bool takesMany = false;
  if (FAILED(channel_.readBlob())) return false;
  if (FAILED(readQuery(purpose, query, environments, takesMany)) ||
      FAILED(openRows(purpose, query, utilities_.get(), environments.get(), rows)))
    return channel_.writeWord(kFailed);
  const RowsKind& kind = rows->kind();
  // The same channel carried the query, whose values must go before those of the answer are added.
  channel_.clear();
  if (FAILED(channel_.add(kind.fields.get())) || FAILED(channel_.add(kind.fieldInfo.get())) ||
      FAILED(channel_.add(kind.reference.get())) || (kind.joined && FAILED(channel_.add(kind.joined.get()))))
    return channel_.writeWord(kFailed);
  const std::int32_t number = nextNumber();
  const bool sent = channel_.writeWord(kDone) && channel_.writeWord(static_cast<std::uint32_t>(number)) &&
                    channel_.writeWord(kind.hasZ ? 1 : 0) && channel_.writeWord(kind.hasM ? 1 : 0) &&
                    channel_.writeWord(static_cast<std::uint32_t>(kind.geometryType)) &&
                    channel_.writeDouble(kind.defaultZ) && channel_.writeBlob();
  cursors_.emplace(number, Cursor{.rows = std::move(rows), .takesMany = takesMany});
  return sent;
}

// Twice as many as before, so that a script which reads one row waits for no others. While data changes, rows that are
// read ahead would only be read again. Those without ids cannot be.
bool HostRows::sendNext(Cursor& cursor) {
  // The first answer has none before it and may hold one row; then come 2, 4, 8 and so on, until
  // the thirteenth reaches 4096. A change of data, or an answer whose rows had no ids, brings it
  // back to 1.
  const bool isCalm = std::exchange(cursor.changes, changes_) == changes_ && !cursor.sent.empty();
  cursor.atOnce = cursor.takesMany && isCalm ? std::min(cursor.atOnce * 2, kRowsAtOnce) : 1;
  cursor.sent.clear();
  std::uint32_t deletions = 0;
  // Others may have deleted the table.
  const HRESULT known = qiro::answer([&] { deletions = cursor.rows->deletionsHere(); });
  if (FAILED(known)) return channel_.writeWord(statusOf(known));
  channel_.clear();
  for (std::uint32_t count = 0; count < cursor.atOnce && channel_.size() < kBytesAtOnce; ++count) {
    RowValues values;
    std::int32_t id = 0;
    const HRESULT hr = cursor.rows->next(values);
    tellWarnings(*cursor.rows);
    if (hr != S_OK && count == 0) return channel_.writeWord(statusOf(hr));
    if (hr != S_OK) break;  // the script hears of it when it comes there
    for (const Variant& value : values)
      if (FAILED(channel_.add(value))) return channel_.writeWord(kFailed);
    // The values are moved away here, so they have to be in the channel by now.
    if (SUCCEEDED(cursor.rows->lastId(&id))) cursor.sent.push_back({id, std::move(values), deletions});
  }
  takeErrorText();
  return channel_.writeWord(kDone) && channel_.writeBlob();
}

void HostRows::tellWarnings(ScriptRows& rows) {
  for (const String& words : rows.takeWarnings()) tell_(qiroGPMessageTypeWarning, words);
}

// The fields of the cursor decide how many values are taken, not the request, and the first that
// cannot be taken ends it.
HRESULT HostRows::takeValues(const ScriptRows& rows, RowValues& values) {
  std::int32_t count = 0;
  RETURN_IF_FAILED(rows.kind().fields->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) RETURN_IF_FAILED(channel_.take(values.emplace_back().out()));
  return S_OK;
}

}  // namespace qiro
