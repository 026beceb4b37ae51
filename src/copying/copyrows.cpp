/*
 * Copies the rows of one table or feature class into another through a single row buffer.
 * PerformCopyRows runs a CopyRun, whose copyRows makes the buffer first, because the subtype,
 * shape, field and id transfers all write into it. insertRows then drives the loop by callbacks:
 * filled loads the buffer, refused decides about a row that did not go in, and the step flushes,
 * shows progress and asks for a cancel. Errors inside the loop are thrown and become codes again
 * in copyRows. The id pairs gathered on the way serve attachments and global ids afterwards.
 */
#include "src/copying/copyrows.h"

#include <optional>
#include <set>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/insertundo.h"
#include "platform/geodatabase/keptids.h"
#include "platform/geodatabase/refusedrows.h"
#include "platform/geodatabase/rowinserts.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/copying/transactions.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/copying/failedrows.h"
#include "src/copying/fieldtransfer.h"
#include "src/copying/shapetransfer.h"

namespace qiro {
namespace {

constexpr std::int32_t kNotWritten = 224;
// A flush in between brings a write error to light after at most this many steps, and not only at
// the end of a long copy.
constexpr std::int32_t kRowsOfAFlush = 1000;

// Whether the disk, the file or the memory has failed and not the row, or the user has cancelled: the next
// row would fare no better, and what was written before may be gone.
bool isStoreFailure(HRESULT code) {
  constexpr std::uint32_t storage = 3, system = 7;
  // The facility is in bits 16 to 26 of the code: 0x80030070 gives 3, the storage facility, and
  // E_OUTOFMEMORY, 0x8007000E, gives 7. E_INVALIDARG is of facility 7 too but concerns the row,
  // and E_ABORT is of facility 0, so both are named on their own.
  const std::uint32_t facility = static_cast<std::uint32_t>(code) >> 16 & 0x7FF;
  return FAILED(code) &&
         (code == E_ABORT || facility == storage || (facility == system && code != E_INVALIDARG));
}

// The id is only for telling the user, so a failure to read it must not end the copy: -1 stands in
// for it.
std::int64_t idOf(IRow& row) {
  std::int64_t id = -1;
  const KeptError quiet;  // views have none
  answer([&] { id = keyOf(row); });
  return id;
}

class CopyRun {
 public:
  CopyRun(const CopyTask& task, bool attachments, bool keepIds)
      : task_(task),
        attachments_(attachments),
        keepIds_(keepIds),
        problems_(query<IDataset>(task.input).get(), task.messages) {}

  HRESULT run();
  const CopiedIds& ids() const { return ids_; }

 private:
  HRESULT copyRows();
  void undoInserts();
  std::int32_t applySubtype();
  HRESULT openSearch(ComPtr<ICursor>& rows);
  HRESULT openInsert();
  void copyAll(ICursor& rows);
  IRowBuffer* filled(IRow& row);
  OnRefusal refused(IRow& row, HRESULT code, bool again);
  void leaveOut(IRow& row, HRESULT code);
  void goOn();
  HRESULT flush();
  HRESULT requireSome() const;
  void forgetRefused();

  // Held by reference, so the task has to outlive the run.
  const CopyTask& task_;
  bool attachments_;
  bool keepIds_;
  FailedRows problems_;
  ComPtr<ITransactionsObject> transaction_;  // ends after the cursor, which writes when it goes
  // Shared with the transfers and never replaced during a run. What a row does not overwrite is
  // still there for the next one.
  ComPtr<IRowBuffer> buffer_;
  ComPtr<ICursor> inserts_;
  std::optional<FieldTransfer> fields_;
  std::optional<ShapeTransfer> shapes_;  // of features
  std::optional<KeptIds> newIds_;        // of an output that had no rows
  // Pairs of input id and output id, filled only with keepIds_.
  CopiedIds ids_;
  std::int32_t done_ = 0;
  // Counts the rows handed to filled, including those left out there; requireSome measures the
  // refusals against it.
  std::int64_t given_ = 0;
  RefusedRows refused_;
  // Names the fields that refused a null in the current row. Text in it means that the row is left
  // out.
  String notes_;
};

HRESULT CopyRun::run() {
  const HRESULT copied = copyRows();
  // A failed attachment comes here as well, but by then the insert cursor has been released, so
  // undoInserts finds nothing to undo and the rows stay.
  if (FAILED(copied)) undoInserts();
  return copied;
}

// What a transaction would have undone: trying again must not double the rows that were written so far.
void CopyRun::undoInserts() {
  ComPtr<IWorkspace> workspace;
  query<IDataset>(task_.output)->get_Workspace(workspace.out());
  const auto inserts = query<IInsertUndo>(inserts_);
  // A workspace with transactions needs no help here, as its uncommitted transaction undoes the
  // rows. Only one without them has to take its inserts back through the cursor.
  if (query<IWorkspaceTransaction>(workspace) || !inserts) return;
  const KeptError kept;
  inserts->UndoInserts();
}

HRESULT CopyRun::copyRows() {
  RETURN_IF_FAILED(task_.output->CreateRowBuffer(buffer_.out()));
  const auto features = query<IFeatureClass>(task_.output);
  // The buffer gets the subtype before any field is transferred. The index goes to the field
  // transfer, which then leaves that field alone; -1 excludes no field.
  const std::int32_t subtypeField = applySubtype();
  transaction_ = startTransaction(query<IDataset>(task_.output).get(), task_.environments);
  ComPtr<ICursor> rows;
  RETURN_IF_FAILED(openSearch(rows));
  RETURN_IF_FAILED(openInsert());

  // Stays false if the question fails. A new output that is not of shapefiles counts as roomy, and
  // the field transfer then does without its check of field limits.
  VARIANT_BOOL isOfFiles = VARIANT_FALSE;
  IsInShapefileWorkspace(task_.output, &isOfFiles);
  // Without feature classes shapes_ stays empty, and that is how filled and refused recognise a
  // plain table.
  if (features) {
    shapes_.emplace(query<IFeatureClass>(task_.input).get(), features.get(), buffer_, task_.environments,
                    task_.editing);
  }
  RETURN_IF_FAILED(answer([&] {
    fields_.emplace(task_.records, buffer_,
                    FieldTransfer::Options{.subtypeField = subtypeField,
                                           .editing = task_.editing,
                                           .isRoomy = task_.isNewOutput && !isOfFiles,
                                           .output = task_.output,
                                           .messages = task_.messages});
  }));
  RETURN_IF_FAILED(answer([&] { copyAll(*rows); }));
  // Writes what the steps have not: of 2500 rows they flush at 1000 and 2000, and the last 500 are
  // still buffered.
  RETURN_IF_FAILED(flush());
  RETURN_IF_FAILED(requireSome());
  // Has to come before CopyAttachments, which goes by ids_, and the cursor is released before
  // other writes to the output begin.
  forgetRefused();
  inserts_.reset();
  // The rows stay when an attachment fails; the failure is told all the same.
  const HRESULT attached =
      attachments_ ? CopyAttachments(task_.input, task_.output, task_.messages, ids_) : S_OK;
  // Reached only when the rows are in. Every earlier return leaves the transaction uncommitted.
  RETURN_IF_FAILED(transaction_->Commit());
  return attached;
}

// Once for all rows: the code and the defaults that go with it stay in the buffer.
std::int32_t CopyRun::applySubtype() {
  const auto subtypes = query<ISubtypes>(task_.output);
  std::int32_t field = -1;
  // Without a wanted subtype, or without a subtype field in the output, -1 tells the field
  // transfer to treat all fields alike.
  if (!task_.hasSubtype || !subtypes || FAILED(subtypes->get_SubtypeFieldIndex(&field))) return -1;
  const auto row = query<IRowSubtypes>(buffer_);
  // The defaults depend on the code, so they are set after it and only if the buffer accepted it.
  if (row && SUCCEEDED(row->put_SubtypeCode(task_.subtypeCode))) row->InitDefaultValues();
  return field;
}

HRESULT CopyRun::openSearch(ComPtr<ICursor>& rows) {
  // With a selection the task's filter is dropped: the selection alone says which rows are copied.
  ComPtr<IQueryFilter> filter(task_.selection ? nullptr : task_.filter);
  // A new output needs no look at its ids. For an existing one areFree is asked, unless the filter
  // sorts the rows, in which case the ids are not kept.
  bool areIdsFree = task_.isNewOutput;
  const bool isSorted = !told(filter, &IQueryFilter::get_PostfixClause).IsEmpty();  // which the new ids keep
  if (!areIdsFree && !isSorted)
    RETURN_IF_FAILED(
        answer([&] { areIdsFree = KeptIds::areFree(*task_.input, task_.selection, filter, *task_.output); }));
  if (areIdsFree) {
    RETURN_IF_FAILED(answer([&] {
      newIds_.emplace(*task_.input, *task_.output, buffer_);
      // Rows that keep their ids are read in the order of those ids, so the filter is replaced
      // before the search starts.
      if (newIds_->areTaken()) filter = inOrderOfIds(filter, *task_.input, *task_.output);
    }));
  }
  return task_.selection ? task_.selection->Search(filter.get(), VARIANT_FALSE, rows.out())
                         : task_.input->Search(filter.get(), VARIANT_FALSE, rows.out());
}

HRESULT CopyRun::openInsert() {
  const auto input = query<IFeatureClass>(task_.input);
  const auto special = query<IAnnotationInsert>(task_.output);
  // Stays simple for a plain table or when the type cannot be read, which leads to the ordinary
  // insert below.
  qiroFeatureType type = qiroFTSimple;
  if (input) input->get_FeatureType(&type);
  if (!special || (type != qiroFTAnnotation && type != qiroFTDimension))
    return task_.output->Insert(VARIANT_TRUE, inserts_.out());
  ComPtr<IFeatureCursor> cursor;
  RETURN_IF_FAILED(special->Insert(VARIANT_TRUE, cursor.out()));
  // The rest of the run knows only ICursor, so a feature cursor that does not offer it fails here
  // and not at the first row.
  inserts_ = query<ICursor>(cursor);
  return inserts_ ? S_OK : E_NOINTERFACE;
}

void CopyRun::copyAll(ICursor& rows) {
  // Asked once before the first row, so that a run that is already cancelled inserts nothing.
  goOn();
  RowInserts steps{.fill = [&](IRow& row) { return filled(row); },
                   .refused = [&](IRow& row, HRESULT code, bool again) { return refused(row, code, again); },
                   .step =
                       [&] {
                         // The flush comes before the progress and the cancel question. A failed
                         // one is thrown and so ends the loop.
                         if (++done_ % kRowsOfAFlush == 0) check(flush());
                         if (task_.progressor) task_.progressor->Step();
                         goOn();
                       }};
  // Without this callback no ids pile up in memory for a copy that has no use for them.
  if (keepIds_) steps.inserted = [&](std::int32_t from, std::int32_t to) { ids_.emplace_back(from, to); };
  insertRows(rows, *inserts_, steps);
}

void CopyRun::goOn() { check(GPFunctionBase::CheckTrackCancel(task_.cancel, task_.messages)); }

// Returns the loaded buffer, or null for a row that has already been reported and is not to be
// inserted.
IRowBuffer* CopyRun::filled(IRow& row) {
  ++given_;
  if (shapes_) {
    // The shape goes first: if it cannot be stored, the row is left out without any work on its
    // fields.
    if (const HRESULT stored = shapes_->put(&row); FAILED(stored)) return leaveOut(row, stored), nullptr;
  }
  // Unlike a shape that fails, a value that cannot be transferred is not led to leaveOut but
  // thrown.
  check(fields_->TransferMappedFields(&row, notes_));
  if (newIds_) check(newIds_->take(&row));
  if (shapes_) shapes_->applyAnnotation();
  if (notes_.IsEmpty()) return buffer_.get();
  // Notes arise only in an edit session. Elsewhere the field has got its default and the row is
  // inserted.
  problems_.addNull(idOf(row), notes_);
  return nullptr;
}

// The shape may do once it is simplified. A feature that cannot be stored does not keep the others from being
// copied, nor does a plain row that lacks a value.
OnRefusal CopyRun::refused(IRow& row, HRESULT code, bool again) {
  const bool lacksValue = code == GDB_E_FIELD_NOT_NULLABLE;
  // Past this line shapes_ is set whenever the row does not merely lack a value, which the call of
  // repair below relies on.
  if (isStoreFailure(code) || (!shapes_ && !lacksValue)) throw code;
  // Taken before repair, which may put another error in its place, and reported again afterwards
  // so that leaveOut finds it.
  const String reason = takeErrorText();
  // One repair for each row: a second refusal arrives with again set and leaves the row out, so
  // the loop cannot go round for ever.
  if (!lacksValue && !again && shapes_->repair() == S_OK) return OnRefusal::tryAgain;
  reportError(code, reason.view());
  leaveOut(row, code);
  return OnRefusal::leaveOut;
}

void CopyRun::leaveOut(IRow& row, HRESULT code) {
  // filled comes here without having asked this, so a full disk met while storing a shape still
  // ends the copy.
  if (isStoreFailure(code)) throw code;
  const String reason = isOutside(code) ? FailedRows::outside() : takeErrorText();
  RefusedRows::add(1, reason.str());
  if (isOutside(code))
    problems_.addOutside(idOf(row));
  else
    problems_.addFailed(idOf(row), reason);
}

// Rows of which the output takes none are not copied.
HRESULT CopyRun::requireSome() const {
  // An empty input is a success. Of 10 rows given, 9 refused are told and the copy stands, while
  // 10 refused make it fail.
  if (given_ == 0 || refused_.count() < given_) return refused_.tell(given_), S_OK;
  const std::wstring words = L"'" + datasetNameOf(query<IDataset>(task_.output).get()) +
                             L"' has refused all rows (" + std::to_wstring(given_) + L"): " + refused_.why();
  if (task_.messages) task_.messages->AddError(E_FAIL, words.c_str());
  return reportError(E_FAIL, words);
}

// What belongs to a refused row is not to get to another one.
void CopyRun::forgetRefused() {
  // These are ids of the output, hence the comparison with the second of each pair.
  const std::set<std::int64_t> refused(refused_.toldIds().begin(), refused_.toldIds().end());
  std::erase_if(ids_, [&](const auto& pair) { return refused.contains(pair.second); });
}

HRESULT CopyRun::flush() {
  const HRESULT flushed = inserts_->Flush();
  // A cancel is passed on without a message, since it is no write error.
  if (SUCCEEDED(flushed) || flushed == E_ABORT) return flushed;
  // Taken before the error service is created and called, as either could replace the text.
  const String reason = takeErrorText();
  create<IGPErrorService>(CLSID_GPUtilities)->AddByCode(qiroGPMessageTypeError, kNotWritten, task_.messages);
  if (task_.messages && !reason.IsEmpty()) task_.messages->AddError(flushed, reason);
  return flushed;
}

}  // namespace

Losses::Teller warningsTo(IGPMessages* messages) {
  if (!messages) return {};
  // Keeps the bare pointer, so the messages must live as long as the teller.
  return [messages](const std::wstring& sentence) { messages->AddWarning(sentence.c_str()); };
}
Losses::Teller notesTo(IGPMessages* messages) {
  if (!messages) return {};
  return [messages](const std::wstring& sentence) { messages->AddMessage(sentence.c_str()); };
}

HRESULT PerformCopyRows(const CopyTask& task) {
  if (!task.input || !task.output) return E_POINTER;
  const String globalIds = globalIdFieldToCarry(task.input, task.output);
  const bool attachments =
      GPFunctionBase::GetBooleanEnv(task.environments, GPEnvConstants::c_maintainAttachments) &&
      hasAttachments(task.input);
  // Stands around the whole run, because the field transfer counts its losses while the rows are
  // copied; done is called only if the copy succeeds.
  Losses losses(datasetNameOf(query<IDataset>(task.input).get()), warningsTo(task.messages),
                notesTo(task.messages));
  CopyRun copy(task, attachments, attachments || !globalIds.IsEmpty());
  const HRESULT copied = copy.run();
  if (SUCCEEDED(copied)) losses.done();
  // Runs after the commit and needs the pairs of ids. Its outcome does not change the result of
  // the copy.
  if (SUCCEEDED(copied) && !globalIds.IsEmpty())
    CopyGlobalIDs(task.input, globalIds, task.output, copy.ids(), task.messages, task.environments);
  return copied;
}

}  // namespace qiro
