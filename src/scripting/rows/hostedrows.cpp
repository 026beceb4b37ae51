/*
 * Works a cursor that the script's host keeps open, by requests and answers on the script's pipe.
 * open sends the query and gets back a number for the cursor, along with what its rows are like;
 * later requests name that number. next hands out rows from a queue that fetch fills from one
 * answer, and drops the queue once the script's count of changes has moved on.
 */
#include "src/scripting/rows/hostedrows.h"

#include <chrono>

#include "platform/com/errorinfo.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

// Values are told apart by their place in the blob, so null and empty ones are added as well. Rows
// to insert need just the value and the settings.
HRESULT addQuery(PipeChannel& channel, RowPurpose purpose, const CursorQuery& query,
                 IGPEnvironmentManager* settings) {
  channel.clear();
  RETURN_IF_FAILED(channel.add(query.value.get()));
  if (purpose == RowPurpose::insert) return channel.add(settings);
  RETURN_IF_FAILED(channel.add(query.where.c_str()));
  RETURN_IF_FAILED(channel.add(query.reference.get()));
  RETURN_IF_FAILED(channel.add(query.fields.c_str()));
  RETURN_IF_FAILED(channel.add(query.sort.c_str()));
  RETURN_IF_FAILED(channel.add(settings));
  RETURN_IF_FAILED(channel.add(query.area.get()));
  return channel.add(Variant(purpose == RowPurpose::search));  // many rows at once
}

// Others may write there for long, and Ctrl+C ends the wait for them. Nearly all answers come at once, and need no listening.
HRESULT awaitResult(PipeChannel& channel) {
  constexpr std::chrono::milliseconds kAtOnce(2);
  const bool isCancelled = !channel.isAnsweredWithin(kAtOnce) && channel.awaitAnswer();
  // Read even after a cancel, so that this answer is not left in the pipe for the next request. A
  // call that succeeded in spite of Ctrl+C keeps its result.
  const HRESULT hr = channel.readResult();
  return FAILED(hr) && isCancelled && channel.isOpen() ? reportError(E_ABORT, L"The call was cancelled.")
                                                       : hr;
}

// What stands between the status and the blob, and the blob.
HRESULT readKind(PipeChannel& channel, std::int32_t& cursor, RowsKind& kind) {
  ComPtr<IUnknown> fields, fieldInfo, reference;  // the last two may be null
  // Four words and the double stand before the blob and must be read in this order.
  cursor = static_cast<std::int32_t>(channel.readWord());
  kind.hasZ = channel.readWord() == 1 ? VARIANT_TRUE : VARIANT_FALSE;
  kind.hasM = channel.readWord() == 1 ? VARIANT_TRUE : VARIANT_FALSE;
  kind.geometryType = static_cast<qiroGeometryType>(channel.readWord());
  if (!channel.readDouble(kind.defaultZ)) return E_FAIL;
  RETURN_IF_FAILED(channel.readBlob());
  for (ComPtr<IUnknown>* const object : {&fields, &fieldInfo, &reference})
    RETURN_IF_FAILED(channel.takeAny(*object));
  kind.fields = qiro::query<IFields>(fields);
  kind.fieldInfo = qiro::query<IGPFieldInfo>(fieldInfo);
  kind.reference = qiro::query<ISpatialReference>(reference);
  if (channel.hasMore()) RETURN_IF_FAILED(channel.take(kind.joined));  // of a layer with a join
  // 0 stands for a closed cursor in HostedRows, and its constructor calls into the fields, so an
  // answer that lacks either is refused here.
  return cursor != 0 && kind.fields ? S_OK : E_FAIL;
}

}  // namespace

HRESULT HostedRows::open(ComPtr<GpScriptBase> script, RowPurpose purpose, const CursorQuery& query,
                         IGPEnvironmentManager* settings, std::unique_ptr<ScriptRows>& rows) {
  PipeChannel& channel = *script->GetOperationsChannel();
  RowsKind kind;
  std::int32_t cursor = 0;
  RETURN_IF_FAILED(addQuery(channel, purpose, query, settings));
  channel.ask(purpose == RowPurpose::insert   ? PipeOperation::insertCursor
              : purpose == RowPurpose::search ? PipeOperation::searchCursor
                                              : PipeOperation::updateCursor);
  if (awaitResult(channel) != S_OK) return E_FAIL;
  RETURN_IF_FAILED(readKind(channel, cursor, kind));
  kind.purpose = purpose;
  RETURN_IF_FAILED(answer([&] { kind.transformations = transformationsIn(settings); }));
  if (query.reference) kind.reference = query.reference;  // also where there is nothing to project
  rows = std::make_unique<HostedRows>(std::move(script), cursor, std::move(kind));
  return S_OK;
}

HostedRows::HostedRows(ComPtr<GpScriptBase> script, std::int32_t cursor, RowsKind kind)
    : ScriptRows(std::move(kind)), script_(std::move(script)), cursor_(cursor) {
  this->kind().fields->get_FieldCount(&fieldCount_);
}

PipeChannel& HostedRows::ask(PipeOperation operation) const {
  channel().writeWord(static_cast<std::uint32_t>(operation));
  channel().writeWord(static_cast<std::uint32_t>(cursor_));
  return channel();
}

// As many rows as the host has put into its answer; one that knows no better puts in one.
HRESULT HostedRows::fetch() {
  PipeChannel& channel = ask(PipeOperation::nextRow);
  const HRESULT hr = awaitResult(channel);
  if (hr != S_OK) return hr;
  RETURN_IF_FAILED(channel.readBlob());
  changes_ = channel.changes();
  // Rows follow each other without a mark between them: with 3 fields, 6 values are two rows. A
  // failure may leave half a row behind, which next clears away.
  do {
    RowValues& values = ahead_.emplace_back();
    values.reserve(static_cast<std::size_t>(fieldCount_));
    for (std::int32_t i = 0; i < fieldCount_; ++i)
      RETURN_IF_FAILED(channel.take(values.emplace_back().out()));
  } while (channel.hasMore());
  return S_OK;
}

HRESULT HostedRows::next(RowValues& values) {
  if (!ahead_.empty() && changes_ != channel().changes()) {
    // Tells the host how many rows were not handed out: of 10 that came, 3 seen leave 7. No answer
    // is awaited, and the emptied queue makes fetch ask anew at once.
    ask(PipeOperation::rowsAgain).writeWord(static_cast<std::uint32_t>(ahead_.size()));
    ahead_.clear();
  }
  if (ahead_.empty()) {
    const HRESULT hr = fetch();
    if (hr != S_OK) return ahead_.clear(), hr;
  }
  values = std::move(ahead_.front());
  return ahead_.pop_front(), S_OK;
}

HRESULT HostedRows::update(const RowValues& changes) {
  channel().noteChange();
  return send(PipeOperation::updateRow, changes);
}

HRESULT HostedRows::send(PipeOperation operation, const RowValues& values) {
  const Variant unset;
  PipeChannel& channel = *script_->GetOperationsChannel();
  channel.clear();
  // One value goes out for each field: with 5 fields and 3 values, the last two are unset. All are
  // added before ask writes anything, so a value that cannot be added leaves no half request in
  // the pipe.
  for (std::size_t i = 0; i < static_cast<std::size_t>(fieldCount_); ++i)
    RETURN_IF_FAILED(channel.add(i < values.size() ? values[i] : unset));
  ask(operation).writeBlob();
  return awaitResult(channel);
}

HRESULT HostedRows::remove() {
  channel().noteChange();
  return awaitResult(ask(PipeOperation::deleteRow));
}

// The end of a cursor has no answer. Whoever asks what was refused hears of it when the rows are kept.
HRESULT HostedRows::close() {
  if (cursor_ == 0) return S_OK;
  PipeChannel& channel = ask(PipeOperation::clearCursor);
  if (kind().purpose == RowPurpose::update) channel.noteChange();
  // Comes after ask, which writes the number. From here on a second close does nothing.
  cursor_ = 0;
  const String refusal = channel.askWhyRefused();
  if (!refusal.IsEmpty()) return reportError(channel.askHowEnded(), refusal.view());
  return channel.requireHost();
}

}  // namespace qiro
