/*
 * Gives scripts one object that is either a list of fields, indexes or array elements, or a cursor
 * over rows. While rows_ is set it is a cursor; without it Next walks through items_.
 * SetPipeAndTable has to come before SetCursor, which uses the script, table and transactions left
 * by it to choose between opened and hosted rows. Both kinds go through setRows, which makes the
 * traits that the rows share, and end in closeCursor. current_ is the row handed out last, and the
 * only one that UpdateRow and DeleteRow accept.
 */
#include "src/scripting/rows/gpenumobject.h"

#include <atomic>

#include "platform/com/clone.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/onestate.h"
#include "platform/gp/fieldvalues.h"
#include "platform/objects/typelibrary.h"
#include "platform/os/forks.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "src/scripting/describe/gpdescribedata.h"
#include "src/scripting/rows/hostedrows.h"

namespace qiro {
namespace {

constexpr TypeMember kMembers[] = {
    methodOf<&IGpEnumObject::Reset>(L"Reset", 1).says(L"Begins a list anew; a cursor goes on."),
    methodOf<&IGpEnumObject::Next>(L"Next", 2).says(L"The next row, field or index, or nothing."),
    methodOf<&IGpEnumObject::NewRow>(L"NewRow", 3).says(L"An empty row, for an insert cursor."),
    methodOf<&IGpEnumObject::UpdateRow>(L"UpdateRow", 4)
        .says(L"Writes the row that came last, as the script has changed it.", L"row"),
    methodOf<&IGpEnumObject::InsertRow>(L"InsertRow", 5).says(L"Adds a row.", L"row"),
    methodOf<&IGpEnumObject::DeleteRow>(L"DeleteRow", 6).says(L"Deletes the row that came last.", L"row"),
};
const TypeRegistration registration =
    describeInterface<IGpEnumObject>(scriptingLibrary, kMembers, L"Cursor, and lists of fields and indexes");

constexpr struct {
  const wchar_t* name;
  qiroFieldType type;
} kFieldTypes[] = {
    {L"SmallInteger", qiroFieldTypeSmallInteger},
    {L"Integer", qiroFieldTypeInteger},
    {L"Single", qiroFieldTypeSingle},
    {L"Double", qiroFieldTypeDouble},
    {L"String", qiroFieldTypeString},
    {L"Date", qiroFieldTypeDate},
    {L"OID", qiroFieldTypeOID},
    {L"Geometry", qiroFieldTypeGeometry},
    {L"Blob", qiroFieldTypeBlob},
    {L"Guid", qiroFieldTypeGUID},
    {L"GlobalID", qiroFieldTypeGlobalID},
    {L"Raster", qiroFieldTypeRaster},
};

// Rows that a forked process has from its parent. To let go of them would end what that one still writes, so
// they stay within reach until this process ends.
struct LeftRows {
  std::shared_ptr<ScriptRows> rows;
  LeftRows* before;
};
// The head of a list of plain pointers: nothing deletes its nodes, so no destructor lets go of the
// rows when the process ends.
std::atomic<LeftRows*> leftRows = nullptr;

// Adds to the list without a lock. The exchange gives each caller a different predecessor, so two
// threads that add at once do not lose a node.
void leaveToParent(std::shared_ptr<ScriptRows> rows) {
  auto* const left = new LeftRows{std::move(rows), nullptr};
  left->before = leftRows.exchange(left);
}

// Unknown for "All" and every other word: fields of all types.
qiroFieldType fieldTypeOf(const wchar_t* name) {
  for (const auto& each : kFieldTypes)
    if (String(name).CompareNoCase(each.name) == 0) return each.type;
  return qiroFieldTypeUnknown;
}

// A dataset's fields under the names that its layer gives them; hidden ones without a name.
HRESULT renamed(IFields* fields, IGPFieldInfo* info, ComPtr<IFields>& result) {
  const auto list = create<IFieldsEdit>(CLSID_Fields);
  std::int32_t count = 0;
  if (!list) return E_FAIL;
  RETURN_IF_FAILED(fields->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    ComPtr<IClone> copy;
    BString name, newName;
    std::int32_t entry = -1;
    VARIANT_BOOL visible = VARIANT_FALSE;
    RETURN_IF_FAILED(fields->get_Field(i, field.out()));
    // The copy is renamed, not the field itself, which belongs to the dataset and keeps its own
    // name.
    RETURN_IF_FAILED(query<IClone>(field)->Clone(copy.out()));
    field->get_Name(name.out());
    if (info->FindByFieldName(name, &entry) == S_OK && entry >= 0) {
      info->get_Visible(entry, &visible);
      info->get_NewName(entry, newName.out());
      // A hidden field loses its name but stays in the list, because values are found by position.
      // Of A, B and C with B hidden, C must still be number 2.
      query<IFieldEdit>(copy)->put_Name(visible ? newName.c_str() : L"");
    }
    RETURN_IF_FAILED(list->AddField(query<IField>(copy).get()));
  }
  return result = query<IFields>(list), S_OK;
}

// Takes the method to call, for warnings or for errors. Without a current script the words are
// dropped.
void tell(HRESULT (GpScriptBase::*add)(const wchar_t*, std::int32_t), const String& words) {
  if (const auto script = GpScriptBase::GetGpScriptBase()) ((*script).*add)(words.c_str(), 0);
}

void tellWarnings(ScriptRows& rows) {
  for (const String& words : rows.takeWarnings()) tell(&GpScriptBase::AddWarning, words);
}

// Nobody asks any more how the cursor has ended: the messages tell of it.
void tellLost() {
  const String words = takeErrorText();
  tell(&GpScriptBase::AddError, words.IsEmpty() ? L"Rows that were written could not be kept." : words);
}

// Gives null for an object that is no row, and for a row of some other class with the same
// interface. The pointer is not counted: it is good only while the caller holds the object.
GpCursorRow* rowOf(IDispatch* object) {
  const auto row = query<IGpCursorRow2>(object);
  return dynamic_cast<GpCursorRow*>(row.get());
}

}  // namespace

DispatchClass GpEnumObject::s_class{L"GpEnumObject", scriptingLibrary.id, IGpEnumObject::iid};

GpEnumObject::GpEnumObject() : utilities_(create<IGPUtilities>(CLSID_GPUtilities)) {}

// The script has let go of the object, and a failure to close can no longer be returned to it. The
// base class comes last, since closing still needs the members.
void GpEnumObject::OnFinalRelease() {
  if (FAILED(closeCursor())) tellLost();
  DispatchObject::OnFinalRelease();
}

// Closes a cursor while the script may still hold the object. Objects of other kinds have nothing
// to end and count as done.
HRESULT endRows(IUnknown* object) {
  const auto rows = query<IGpEnumObject>(object);
  auto* const own = dynamic_cast<GpEnumObject*>(rows.get());
  return own ? own->closeCursor() : S_OK;
}
bool isListOfScript(IUnknown* object) {
  const auto items = query<IGpEnumObject>(object);
  const auto* const own = dynamic_cast<GpEnumObject*>(items.get());
  return own ? !own->hasCursor() : query<IGpEnumList>(object) != nullptr;
}

bool GpEnumObject::matches(const wchar_t* pattern, const BString& name) const {
  // No pattern fits every name. If there is a pattern but the utilities could not be created,
  // nothing fits.
  return !pattern || !*pattern || (utilities_ && utilities_->MatchesWildCard(pattern, name) == S_OK);
}

// --- Lists --------------------------------------------------------------------------------------------

HRESULT GpEnumObject::clear() {
  // The list is emptied even if closing fails. The failure is passed on afterwards, and the
  // methods that fill the object then stop before they add anything.
  const HRESULT closed = closeCursor();
  items_.clear();
  next_ = 0;
  return closed;
}

HRESULT GpEnumObject::SetFields(IFields* fields, const wchar_t* pattern, const wchar_t* type) {
  RETURN_IF_FAILED(clear());
  std::int32_t count = 0;
  const qiroFieldType wanted = fieldTypeOf(type);
  // Without fields the count stays 0, and the result is an empty list rather than an error.
  if (fields) RETURN_IF_FAILED(fields->get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    qiroFieldType found = qiroFieldTypeUnknown;
    BString name;
    RETURN_IF_FAILED(fields->get_Field(i, field.out()));
    field->get_Type(&found), field->get_Name(name.out());
    // A type word that is not in the table, such as "All", has given the unknown type, and the
    // pattern alone decides.
    if ((wanted == qiroFieldTypeUnknown || wanted == found) && matches(pattern, name))
      if (const auto object = scriptObjectOf(field.get())) items_.push_back(object);
  }
  return S_OK;
}

HRESULT GpEnumObject::SetIndexes(IIndexes* indexes, const wchar_t* pattern) {
  RETURN_IF_FAILED(clear());
  std::int32_t count = 0;
  if (indexes) RETURN_IF_FAILED(indexes->get_IndexCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IIndex> index;
    BString name;
    RETURN_IF_FAILED(indexes->get_Index(i, index.out()));
    index->get_Name(name.out());
    if (matches(pattern, name)) items_.push_back(scriptObjectOf(index.get()));
  }
  return S_OK;
}

HRESULT GpEnumObject::SetArray(IArray* array) {
  RETURN_IF_FAILED(clear());
  // Elements for which there is no script object are left out, so the list can be shorter than the
  // array.
  for (const auto& element : elementsOf<IUnknown>(array))
    if (const auto object = scriptObjectOf(element.get())) items_.push_back(object);
  return S_OK;
}

// --- Cursors ------------------------------------------------------------------------------------------

HRESULT GpEnumObject::setRows(std::unique_ptr<ScriptRows> rows) {
  // The old cursor is closed before anything of the new one is put in place. If that or the
  // renaming below fails, the object is left without a cursor.
  RETURN_IF_FAILED(clear());
  const RowsKind& kind = rows->kind();
  ComPtr<IFields> shown = kind.fields;
  if (kind.fieldInfo) RETURN_IF_FAILED(renamed(kind.fields.get(), kind.fieldInfo.get(), shown));
  // rows_ must be set before the traits are made, since they take their weak reference from it.
  // The fork count is noted with it, for checkProcess and closeCursor to compare.
  rows_ = std::move(rows);
  forks_ = forksSoFar();
  traits_ = std::make_shared<const CursorTraits>(rows_, std::move(shown));
  return S_OK;
}

HRESULT GpEnumObject::SetPipeAndTable(GpScriptBase* script, ITable* table,
                                      ITransactionsObject* transactions) {
  const HRESULT closed = closeCursor();
  // The new values are stored even if the old cursor did not close well; the caller still gets
  // that failure.
  script_ = script, table_ = table, transactions_ = transactions;
  return closed;
}

HRESULT GpEnumObject::SetCursor(ICursor* cursor, std::int32_t pipedCursor, IFields* fields,
                                IGPFieldInfo* fieldInfo, IRowBuffer* buffer, IPropertySet* pipedValues,
                                VARIANT_BOOL update, std::int32_t mode, qiroGeometryType geometryType,
                                ISpatialReference* reference, VARIANT_BOOL hasM, VARIANT_BOOL hasZ,
                                double defaultZ) {
  RETURN_IF_FAILED(clear());
  if ((!cursor && pipedCursor == -1) || !fields) return E_POINTER;
  // A buffer or piped values make it an insert cursor, whatever "update" says. Only without both
  // does the flag choose between update and search.
  RowsKind kind{.purpose = buffer || pipedValues ? RowPurpose::insert
                           : update              ? RowPurpose::update
                                                 : RowPurpose::search,
                .fields = ComPtr<IFields>(fields),
                .fieldInfo = ComPtr<IGPFieldInfo>(fieldInfo),
                .reference = ComPtr<ISpatialReference>(reference),
                .geometryType = geometryType,
                .hasZ = hasZ,
                .hasM = hasM,
                .defaultZ = defaultZ};
  // A cursor object goes before a piped number if both are given. The transactions are handed over
  // and cleared, so a second SetCursor does not get them unless SetPipeAndTable is called again.
  if (cursor)
    return setRows(std::make_unique<OpenedRows>(
        std::move(kind), OpenedRows::Source{.table = table_,
                                            .cursor = ComPtr<ICursor>(cursor),
                                            .access = static_cast<RowAccess>(mode),
                                            .transactions = std::exchange(transactions_, nullptr),
                                            .edits = {},
                                            .asked = {},
                                            .warning = {}}));
  // This still succeeds, but without rows: the object stays an empty list, and Next answers
  // S_FALSE at once.
  if (pipedCursor == 0 || !script_) return S_OK;
  return setRows(std::make_unique<HostedRows>(script_, pipedCursor, std::move(kind)));
}

HRESULT GpEnumObject::checkProcess() const {
  if (!rows_ || forks_ == forksSoFar()) return S_OK;
  return reportError(E_FAIL, L"The rows belong to the process from which this one was forked.");
}

HRESULT GpEnumObject::closeCursor() {
  // The rows are taken out of the object first. Whatever happens below, it has no cursor any more,
  // and closing it again does nothing.
  auto rows = std::exchange(rows_, nullptr);
  current_.reset();
  traits_.reset();
  if (!rows) return S_OK;
  // In a forked process the rows are neither closed nor destroyed, as both could disturb what the
  // parent is still writing.
  if (forks_ != forksSoFar()) return leaveToParent(std::move(rows)), S_OK;
  RETURN_IF_FAILED(rows->close());
  // Asked for after closing, so that warnings which closing itself brings are told too.
  tellWarnings(*rows);
  return S_OK;
}

// The cursor keeps a reference of its own to the row. checkCurrent compares against that pointer,
// which cannot be reused for another row while it is held.
HRESULT GpEnumObject::show(ComPtr<GpCursorRow> row, IDispatch** object) {
  current_ = std::move(row);
  return query<IDispatch>(current_).copyTo(object);
}

namespace {
// Compares names and types in their order. The same fields in another order count as different,
// and so does one field more or less.
bool haveSameFields(const ScriptRows& one, const ScriptRows& other) {
  const auto describe = [](const ScriptRows& rows) {
    std::vector<std::pair<std::wstring, qiroFieldType>> fields;
    for (const ComPtr<IField>& field : elementsOf(rows.kind().fields))
      fields.emplace_back(told(field, &IField::get_Name).str(), told(field, &IField::get_Type));
    return fields;
  };
  return describe(one) == describe(other);
}
}  // namespace

// What has failed for another reason fails again and again, with the same fields.
HRESULT GpEnumObject::nextRow(RowValues& values) {
  // Reads the next row and, if that fails while open_ is set, opens the rows anew and tries again.
  // With unchanged fields there are at most two more tries: the count goes 1, 2, and at 3 the last
  // failure is returned. Rounds in which the fields have changed are not counted.
  HRESULT hr = rows_->next(values);
  for (int timesTheSame = 0; FAILED(hr) && open_;) {
    const OneState look;
    std::unique_ptr<ScriptRows> anew;
    {
      const KeptError refusal;
      if (FAILED(open_(anew)) || (haveSameFields(*rows_, *anew) && ++timesTheSame > 2)) return hr;
    }
    // The rows are open again, so the text of the failure before must not turn up with a later
    // result.
    takeErrorText();
    // This closes the failed rows and makes new traits, so that the rows to come are looked up by
    // the new fields.
    RETURN_IF_FAILED(setRows(std::move(anew)));
    hr = rows_->next(values);
  }
  // Opening anew starts from the beginning. Once a read has succeeded that would give the script
  // rows it already had, so the way back is dropped here.
  open_ = nullptr;
  return hr;
}

HRESULT GpEnumObject::Next(IDispatch** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  // At the end of a list the position stays where it is, and further calls answer S_FALSE as well.
  if (!rows_) return next_ < items_.size() ? query<IDispatch>(items_[next_++]).copyTo(object) : S_FALSE;
  if (purpose() == RowPurpose::insert) return E_FAIL;
  RETURN_IF_FAILED(checkProcess());
  RowValues values;
  // The last row stops being the current one before the next is read. At the end, or after a
  // failure, there is none left that could be updated or deleted.
  current_.reset();
  const HRESULT hr = nextRow(values);
  tellWarnings(*rows_);
  // traits_ is read only now, because nextRow() may have replaced it when it opened the rows anew.
  return hr == S_OK ? show(make<GpCursorRow>(traits_, std::move(values)), object) : hr;
}

namespace {

HRESULT refusePurpose(const wchar_t* cursor) {
  return reportError(E_FAIL, std::wstring(L"Only the rows of an ") + cursor + L" can do that.");
}

}  // namespace

HRESULT GpEnumObject::NewRow(IDispatch** row) {
  if (!row) return E_POINTER;
  *row = nullptr;
  if (!rows_ || purpose() != RowPurpose::insert) return refusePurpose(L"InsertCursor");
  // The new row does not become current_. A script can hold several of them and insert them in any
  // order.
  return query<IDispatch>(make<GpCursorRow>(traits_)).copyTo(row);
}

// A cursor changes the row that it stands on; given another one, it would change the wrong one.
HRESULT GpEnumObject::checkCurrent(IDispatch* object) const {
  if (!object) return E_POINTER;
  const GpCursorRow* const row = rowOf(object);
  // The kind of cursor is judged before the row, so a script that uses a search cursor is told of
  // that and not of its row.
  if (!rows_ || purpose() != RowPurpose::update) return refusePurpose(L"UpdateCursor");
  if (!row) return E_FAIL;
  RETURN_IF_FAILED(checkProcess());
  // The very object counts, not equal values: an earlier row with the same contents is refused.
  if (row == current_.get()) return S_OK;
  return reportError(E_INVALIDARG, row->isOf(*traits_)
                                       ? L"The cursor has left this row: only the one that came last can be "
                                         L"changed."
                                       : L"The row belongs to another cursor.");
}

HRESULT GpEnumObject::UpdateRow(IDispatch* row) {
  RETURN_IF_FAILED(checkCurrent(row));
  // After the check this is the row that the script passed in, and its changed values are all that
  // is sent.
  return rows_->update(current_->written());
}

HRESULT GpEnumObject::DeleteRow(IDispatch* row) {
  RETURN_IF_FAILED(checkCurrent(row));
  return rows_->remove();
}

HRESULT GpEnumObject::InsertRow(IDispatch* object) {
  if (!object) return E_POINTER;
  GpCursorRow* const row = rowOf(object);
  if (!rows_ || purpose() != RowPurpose::insert) return refusePurpose(L"InsertCursor");
  if (!row) return E_FAIL;
  RETURN_IF_FAILED(checkProcess());
  // A row made by this cursor has its columns in the same places, and what was set can go in as it
  // is.
  if (row->isOf(*traits_)) return rows_->insert(row->written());
  // A row of another cursor is first copied into a new one of this cursor, which matches the
  // fields by name and checks the values. The source stays unchanged, and if a value is refused
  // nothing is inserted.
  const auto copy = make<GpCursorRow>(traits_);
  RETURN_IF_FAILED(copy->copyFrom(*row));
  return rows_->insert(copy->written());
}

}  // namespace qiro
