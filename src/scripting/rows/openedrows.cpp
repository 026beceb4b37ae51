// The steps of a cursor that lies in this process.
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/deletedmeanwhile.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/geodatabase/newrows.h"
#include "platform/geodatabase/renewedrows.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/gp/messages.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/outputs/tablefacts.h"
#include "qiro/scripting/openrows.h"

namespace qiro {
namespace {

// The count is raised before the row goes in: the 1000th insert first flushes 999 rows, the 2000th
// the next 1000.
constexpr std::int32_t kInsertsPerFlush = 1000;

// Goes in the place of a value that cannot be read: the script is told when it asks for it.
Variant unreadable() {
  const auto message = create<IGPMessage>(CLSID_GPMessage);
  const String words = takeErrorText();
  if (const auto edit = query<IGPMessageEdit>(message)) edit->put_Description(words);
  return Variant(query<IUnknown>(message).get());
}

// An empty value leaves its field as it is, while null is written. So {empty, 5} sets field 1
// alone.
HRESULT putValues(const RowValues& values, IRowBuffer& row) {
  for (std::size_t i = 0; i < values.size(); ++i)
    if (values[i].vt != VT_EMPTY) RETURN_IF_FAILED(row.put_Value(static_cast<std::int32_t>(i), values[i]));
  return S_OK;
}

// The names of the fields that round numbers; those of others are empty.
std::vector<std::wstring> wholeFieldsIn(const ComPtr<IFields>& fields) {
  std::vector<std::wstring> names;
  for (const ComPtr<IField>& field : elementsOf(fields)) {
    const qiroFieldType type = told(field, &IField::get_Type);
    const bool isWhole = holdsLargeNumbers(field.get()) || type == qiroFieldTypeInteger ||
                         (type == qiroFieldTypeSmallInteger && !holdsTruth(field.get()));
    names.push_back(isWhole ? told(field, &IField::get_Name).str() : L"");
  }
  return names;
}

}  // namespace

OpenedRows::OpenedRows(RowsKind kind, Source source)
    : ScriptRows(std::move(kind)), source_(std::move(source)) {
  this->kind().fields->get_FieldCount(&fieldCount_);
  if (!source_.warning.empty()) warn(source_.warning);
}

// Their geodatabase may stay open for the script's next call. Until then it is whole, and free for others.
OpenedRows::~OpenedRows() {
  current_.reset();
  source_ = {};
  KeptWorkspaces::rest();
}

// Selected and sorted rows come as they are stored.
Variant OpenedRows::valueAt(std::int32_t index) const {
  Variant value;
  if (FAILED(current_->get_Value(index, value.out()))) return unreadable();
  // Where the cursor gives the rows, the filter has already asked for this reference. Rows that
  // store themselves and rows read again by id come in the reference of their table, so their
  // shapes are projected here; values that are no shapes go through unchanged.
  if ((source_.access != RowAccess::byItself && !isAgain_) || !kind().reference) return value;
  const auto geometry = query<IGeometry>(value.object());
  return geometry && FAILED(geometry->Project(kind().reference.get())) ? unreadable() : value;
}

HRESULT OpenedRows::lastId(std::int32_t* id) const {
  // A row given from kept values was not read into current_, so its id comes from what was kept.
  if (gone_) return *id = gone_->id, S_OK;
  return current_ ? current_->get_OID(id) : E_FAIL;
}
std::uint32_t OpenedRows::deletionsHere() const { return ownDeletionsIn(source_.table.get()); }
void OpenedRows::comeAgain(std::span<Row> sent, std::size_t unseen) {
  const auto taken = query<ITakenRows>(source_.cursor);
  // Of 10 rows sent with 3 unseen, the cursor goes back to the seventh, the last one that was
  // seen, and the other three go to the front, before rows that still wait from an earlier time.
  // With none seen there is nothing to go back to. `unseen` must not exceed the number sent.
  if (taken && unseen < sent.size()) taken->GoBackTo(sent[sent.size() - unseen - 1].id);
  const std::span<Row> rows = sent.last(unseen);
  again_.insert(again_.begin(), std::move_iterator(rows.begin()), std::move_iterator(rows.end()));
}

HRESULT OpenedRows::fetch() {
  const SlowCaller slow;
  if (kind().purpose == RowPurpose::search) return source_.cursor->NextRow(current_.out());
  const RenewedRows renewed;
  const HRESULT hr = source_.cursor->NextRow(current_.out());
  // On a server the script itself may have done so.
  if (!renewed.table().empty())
    warn(L"Rows of '" + renewed.table() +
         L"' were written anew while a cursor changed them. It has not come to all new ones.");
  return hr;
}

HRESULT OpenedRows::nextRow() {
  gone_.reset();
  while (!again_.empty()) {
    Row row = std::move(again_.front());
    again_.pop_front();
    // The values that were sent serve once more, unless the row was deleted meanwhile; the table
    // is not read for them.
    if (source_.areKept) {
      bool isDeleted = false;
      const auto taken = query<ITakenRows>(source_.cursor);
      RETURN_IF_FAILED(endIfFailed(answer([&] { isDeleted = taken && taken->IsDeleted(row.id); })));
      if (isDeleted) continue;
      if (taken) taken->GoBackTo(row.id);
      return gone_ = std::move(row), S_OK;
    }
    const HRESULT hr = source_.table->GetRow(row.id, current_.out());
    // isAgain_ makes valueAt project the shapes, which GetRow gives as stored.
    if (hr != GDB_E_ROW_NOT_FOUND) return isAgain_ = true, endIfFailed(FAILED(hr) ? hr : requireToldFields());
    takeErrorText();
    // The row is gone. If the script's own deletions stand where they stood when it was sent, say
    // at 2, others deleted it, and it still comes with its old values. At 3 the script may have
    // done so itself, and the next waiting row is tried.
    if (row.deletions == deletionsHere()) return gone_ = std::move(row), S_OK;
  }
  isAgain_ = false;
  if (FAILED(failure_)) return reportError(failure_, reason_.view());
  const HRESULT hr = fetch();
  // The fields are compared once, at the first row that comes; an end or a failure leaves the mark
  // as it is.
  const bool isFirstChosen = hr == S_OK && std::exchange(source_.areChosenLater, false);
  return endIfFailed(isFirstChosen ? requireToldFields() : hr);
}

// Nobody goes on behind a failure: the store might begin anew.
HRESULT OpenedRows::endIfFailed(HRESULT hr) {
  if (SUCCEEDED(hr)) return hr;
  // The status and the words are kept, since nextRow gives both again at later calls. S_FALSE, the
  // end of the rows, has already passed above untouched.
  again_.clear();
  return reportError(failure_ = hr, (reason_ = takeErrorText()).view());
}

// Rows that are found later than their cursor was opened have the fields of their table as it is by then. Others may have
// put them elsewhere.
HRESULT OpenedRows::requireToldFields() const {
  const auto now = told(current_, &IRow::get_Fields);
  const auto nameIn = [](const ComPtr<IFields>& fields, std::int32_t index) {
    return told(told(fields, &IFields::get_Field, index), &IField::get_Name);
  };
  // Values are read by position, so the names must agree position by position, apart from case.
  // Fields added behind the known ones do not matter.
  for (std::int32_t i = 0; i < fieldCount_; ++i)
    if (nameIn(now, i).CompareNoCase(nameIn(kind().fields, i)) != 0)
      return reportError(E_FAIL, nameOfData() + L" has other fields than when it was opened. Open it again.");
  return S_OK;
}

std::wstring OpenedRows::nameOfData() const {
  const String name = told(query<IDataset>(source_.table), &IDataset::get_Name);
  return name.IsEmpty() ? L"The data" : L"'" + name.str() + L"'";
}

// The old rows may still come, and nobody would know that they are old.
HRESULT OpenedRows::refuseReplaced() {
  // The table is looked at when tools have begun since the last look. After a refusal the old
  // count stays, so the next call looks again instead of passing here.
  if (toolsBegun_ == toolsBegun()) return S_OK;
  if (!isReplaced(source_.table.get())) return toolsBegun_ = toolsBegun(), S_OK;
  return reportError(E_FAIL, nameOfData() + L" was written anew since it was opened. Open it again.");
}

HRESULT OpenedRows::next(RowValues& values) {
  if (!source_.cursor || kind().purpose == RowPurpose::insert) return E_FAIL;
  const ChosenTransformations transformations(kind().transformations);
  RETURN_IF_FAILED(refuseReplaced());
  const bool writes = kind().purpose == RowPurpose::update;
  // Comes before the row is read, so that what the script looks at and what it writes back fall
  // into one transaction.
  if (writes) RETURN_IF_FAILED(beginWithRow(source_.transactions.get(), source_.cursor.get()));
  const HRESULT hr = nextRow();
  // The end of the rows already keeps the changes, without waiting for close; a failure to do so
  // takes the place of S_FALSE.
  if (hr == S_FALSE && writes) RETURN_IF_FAILED(keepChanges());
  if (hr != S_OK) return hr;
  if (gone_) return values = gone_->values, S_OK;
  values.clear();
  values.reserve(static_cast<std::size_t>(fieldCount_));
  for (std::int32_t i = 0; i < fieldCount_; ++i) {
    const bool isAsked = source_.asked.empty() || source_.asked[static_cast<std::size_t>(i)];
    values.push_back(isAsked ? valueAt(i) : Variant());
    // Empty is left to mean a field that was not asked for, which putValues skips when the row is
    // written back.
    if (isAsked && values.back().vt == VT_EMPTY) values.back() = Variant::null();
  }
  return S_OK;
}

HRESULT OpenedRows::insert(const RowValues& values) {
  if (!source_.cursor || kind().purpose != RowPurpose::insert) return E_FAIL;
  const ChosenTransformations transformations(kind().transformations);
  ComPtr<IRowBuffer> row;
  Variant id;
  const auto newRows = query<INewRows>(source_.cursor);  // cursors of others may offer none
  RETURN_IF_FAILED(newRows ? newRows->CreateRowBuffer(row.out()) : source_.table->CreateRowBuffer(row.out()));
  RETURN_IF_FAILED(putValues(values, *row));
  InfoTableNoNullValues(source_.table.get(), row.get());
  RETURN_IF_FAILED(beginWithRow(source_.transactions.get(), source_.cursor.get()));
  if (++inserted_ % kInsertsPerFlush == 0) RETURN_IF_FAILED(source_.cursor->Flush());
  const Losses::Counted here(changed_);
  // InsertRow runs first, being an argument; what was rounded is counted while `here` still
  // stands.
  return countRounded(values, source_.cursor->InsertRow(row.get(), &id));
}

HRESULT OpenedRows::update(const RowValues& changes) {
  if (!current_ || kind().purpose != RowPurpose::update) return E_FAIL;
  RETURN_IF_FAILED(beginWithRow(source_.transactions.get(), source_.cursor.get()));
  const ChosenTransformations transformations(kind().transformations);
  RETURN_IF_FAILED(putValues(changes, *current_));
  const Losses::Counted here(changed_);
  return countRounded(changes, source_.access == RowAccess::byItself
                                   ? current_->Store()
                                   : source_.cursor->UpdateRow(current_.get()));
}

// What a field of whole numbers makes of 3.75. `taken`: by the data.
HRESULT OpenedRows::countRounded(const RowValues& values, HRESULT taken) {
  if (wholeFields_.empty()) wholeFields_ = wholeFieldsIn(kind().fields);
  for (std::size_t i = 0; SUCCEEDED(taken) && i < values.size(); ++i) {
    if (wholeFields_[i].empty() || values[i].isEmpty()) continue;
    // A copy is converted, since the caller's value must stay as it is. 3.75 differs from its
    // nearest whole number and is counted, 4.0 is not, and text that is no number is passed over.
    Variant number(values[i]);
    if (SUCCEEDED(number.ChangeType(VT_R8)) && number.dblVal != std::nearbyint(number.dblVal))
      Losses::count(wholeFields_[i], L"rounded");
  }
  return taken;
}

// As copies tell it.
void OpenedRows::tellChanged() {
  const std::wstring data = datasetNameOf(query<IDataset>(source_.table).get());
  for (const Tally::Told& told : changed_.take()) warn(data + L": " + told.clause + L".");
}

HRESULT OpenedRows::remove() {
  if (!current_ || kind().purpose != RowPurpose::update) return E_FAIL;
  RETURN_IF_FAILED(beginWithRow(source_.transactions.get(), source_.cursor.get()));
  const HRESULT removed =
      source_.access == RowAccess::byItself ? current_->Delete() : source_.cursor->DeleteRow();
  // Scripts that take jobs by deleting them must not both have the same.
  return removed == S_FALSE ? reportError(E_FAIL, L"Others have deleted the row before.") : removed;
}

// Each changed row stands for itself: one that the data refuses does not take the others with it.
HRESULT OpenedRows::keepChanges() {
  const HRESULT sent = source_.cursor->Flush();
  // Taken out of source_, so that close, coming after the last row, does not commit the same
  // transaction a second time.
  const auto ended = std::exchange(source_.transactions, nullptr);
  if (SUCCEEDED(sent)) return ended ? ended->Commit() : S_OK;
  // Holds the error of the flush while the commit runs. The caller gets the status of the flush,
  // whatever the commit returns.
  const KeptError kept;
  if (ended) ended->Commit();
  return sent;
}

HRESULT OpenedRows::close() {
  if (!source_.cursor) return S_OK;
  HRESULT hr = S_OK;
  current_.reset();
  if (kind().purpose == RowPurpose::update) hr = keepChanges();
  if (kind().purpose == RowPurpose::insert) hr = source_.cursor->Flush();
  const auto transactions = std::exchange(source_.transactions, nullptr);
  // This is for inserted rows: keepChanges has already taken the transaction of an update. After a
  // failed flush there is no commit here.
  if (transactions && SUCCEEDED(hr)) hr = transactions->Commit();
  // The edits are closed after a failure, too, and before the cursor is let go. An earlier failure
  // is returned in preference to one from here, and losses are told once all else has succeeded.
  const HRESULT closed = source_.edits.close();
  source_.cursor.reset();
  if (FAILED(hr)) return hr;
  if (SUCCEEDED(closed)) tellChanged();
  return closed;
}

}  // namespace qiro
