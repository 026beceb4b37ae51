/*
 * Holds a table of geoprocessing values as a list of column types and a list of records whose
 * cells are value objects. Columns come first: text, arrays of cells and sources to copy are
 * turned into records against the column types, and a record is built in full before it joins the
 * list. Text goes from SetAsText through ParseRecord to AddRecord, which meets the array path in
 * InsertRecord and makeRecord. A record is meant to be as long as the column list, so columns
 * change through AddDataType and RemoveDataType, which bring the records along. Variables are
 * resolved into a new table, leaving this one as it is.
 */
#include "qiro/values/gpvaluetablebase.h"

#include "platform/com/createinstance.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"
#include "platform/text/texttools.h"
#include "qiro/support/texthelpers.h"
#include "qiro/values/clonecompare.h"
#include "src/values/cells.h"
#include "src/values/expression.h"

namespace qiro {
namespace {

// SetAsText puts this code into its message when a record of the text cannot be parsed.
constexpr std::int32_t kUnreadableText = 801;

// In a list of three, 0 to 2 are positions, while -1 and 3 are not. The size itself is refused, so
// InsertRecord, which may append, does its own test.
template <class T>
bool isPosition(std::int32_t index, const std::vector<T>& list) {
  return index >= 0 && static_cast<std::size_t>(index) < list.size();
}

// The element at an index; null outside the list.
template <class T>
const T* at(const std::vector<T>& list, std::int32_t index) {
  // The pointer leads into the vector itself, so it is good only until the list next grows,
  // shrinks or is replaced.
  return isPosition(index, list) ? &list[static_cast<std::size_t>(index)] : nullptr;
}

template <class T>
HRESULT countOfList(const std::vector<T>& list, std::int32_t* count) {
  if (!count) return E_POINTER;
  *count = static_cast<std::int32_t>(list.size());
  return S_OK;
}

// The text may be quoted, as it stands in a record. Within these quotes a list has those of its members.
HRESULT makeValue(IGPDataType* type, const wchar_t* text, IGPValue** value) {
  // A null type is refused here, before anything asks it for its interfaces.
  if (!type) return E_INVALIDARG;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  // Multivalues and value tables have a text made of several pieces, so the outer quotes must come
  // off before their own parsing. Text for other types is passed on unchanged.
  const bool hasMembers = query<IGPMultiValueType>(type) || query<IGPValueTableType>(type);
  const String own = hasMembers ? textOfPiece(text) : String(text);
  return utilities ? utilities->MakeValueForType(own, type, value) : E_FAIL;
}

// An empty cell, and one whose text is "#", stand as "#".
String cellText(const ComPtr<IGPValue>& cell) {
  BString text;
  if (cell) cell->GetAsText(text.out());
  return text.IsEmpty() ? String(L"#") : pieceOfText(text.c_str());
}

// A null on either side counts as different, even when both are null. Two tables with a null cell
// in the same place are therefore unequal.
bool areEqual(IUnknown* mine, IUnknown* theirs) { return mine && theirs && isEqualObject(mine, theirs); }

}  // namespace

// The base class supplies the type, and this table's columns are then added to it, so the caller
// learns the actual layout. Names and controls are left out; GPValueTableTypeBase::AddDataType
// turns the width 0 into 20.
HRESULT GPValueTableBase::get_DataType(IGPDataType** type) {
  if (!type) return E_POINTER;
  const HRESULT hr = GPValue::get_DataType(type);
  if (const auto table = query<IGPValueTableType>(*type)) {
    for (const auto& column : columns_) table->AddDataType(column.get(), nullptr, 0, nullptr);
  }
  return hr;
}

HRESULT GPValueTableBase::IsEmpty(VARIANT_BOOL* empty) {
  if (!empty) return E_POINTER;
  *empty = records_.empty() ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}

// The records go but the columns stay, so new records can be added at once. Clear drops the
// columns as well.
HRESULT GPValueTableBase::Empty() {
  records_.clear();
  return GPValue::Empty();
}

HRESULT GPValueTableBase::Clear() {
  const HRESULT hr = Empty();
  columns_.clear();
  return hr;
}

// Semicolons part the records and blanks the cells, which is the form SetAsText splits again. Two
// records of two cells, the second cell of the first one empty, give "a #;b c".
HRESULT GPValueTableBase::GetAsText(BSTR* text) {
  String all;
  for (std::size_t record = 0; record < records_.size(); ++record) {
    if (record) all += L';';
    for (std::size_t column = 0; column < records_[record].size(); ++column) {
      if (column) all += L' ';
      all += cellText(records_[record][column]);
    }
  }
  return answerText(all.view(), text);
}

// Replaces the records with those of the text. The columns must be there already, since they
// decide how each cell is read; without columns the call succeeds and changes nothing.
HRESULT GPValueTableBase::SetAsText(const wchar_t* text, IGPMessage** message) {
  if (!message) return E_POINTER;
  *message = nullptr;
  const auto outcome = create<IGPMessage>(CLSID_GPMessage);
  if (!outcome) return E_FAIL;
  // The message is handed out before any parsing, so the caller has one on success too, and a
  // later failure is written into that same object.
  outcome.copyTo(message);
  if (columns_.empty()) return S_OK;
  String all(text);
  GeoprocessingUtil::StripOuterChars(all, L'(', L')');
  // This test follows the stripping of the outer parentheses, so a "#" within them empties the
  // table as well.
  if (all == L"#") return Empty();
  const auto pieces = create<ITextTokenizer>(CLSID_TextUtility);
  if (!pieces) return E_FAIL;
  RETURN_IF_FAILED(pieces->Start(all, L";"));
  // The old records go only once the tokenizer has accepted the text; a failure to start leaves
  // them in place.
  Empty();
  BString piece;
  HRESULT hr = S_OK;
  // Any result but S_OK ends the loop. The check after it tells the plain end of the text from a
  // failure of the tokenizer.
  while ((hr = pieces->NextRecord(piece.out())) == S_OK) {
    if (const HRESULT parsed = ParseRecord(piece); FAILED(parsed)) {
      query<IGPMessageInit>(outcome)->Initialise(qiroGPMessageTypeError, kUnreadableText);
      return parsed;
    }
  }
  RETURN_IF_FAILED(hr);
  SetModified();
  return S_OK;
}

// Splits one record at its blanks and makes a value per cell from the type of the column at that
// position. With two columns, "a b c" fails at the third cell, because CreateValue finds no column
// 2. With three columns, "a b" passes, and makeRecord fills the last cell with an empty value.
HRESULT GPValueTableBase::ParseRecord(const wchar_t* text) {
  const auto pieces = create<ITextTokenizer>(CLSID_TextUtility);
  const auto cells = create<IArray>(CLSID_Array);
  if (!pieces || !cells) return E_FAIL;
  RETURN_IF_FAILED(pieces->Start(text, L" "));
  BString piece;
  HRESULT hr = S_OK;
  for (std::int32_t column = 0; (hr = pieces->NextCell(piece.out())) == S_OK; ++column) {
    ComPtr<IGPValue> cell;
    // The placeholder "#" becomes an empty text here, the counterpart of what cellText writes for
    // an empty cell.
    RETURN_IF_FAILED(CreateValue(column, piece == L"#" ? L"" : piece.c_str(), cell.out()));
    // The type has no value for this text: an empty cell in its place would lose it.
    if (!cell) return E_INVALIDARG;
    RETURN_IF_FAILED(cells->Add(cell.get()));
  }
  RETURN_IF_FAILED(hr);
  return AddRecord(cells.get());
}

// Makes a value of the column's type. An index outside the columns gives E_INVALIDARG and a null
// value; callers pass a null text to get an empty value.
HRESULT GPValueTableBase::CreateValue(std::int32_t column, const wchar_t* text, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  const auto* const type = at(columns_, column);
  return type ? makeValue(type->get(), text, value) : E_INVALIDARG;
}

// Prefers the cell that the caller gave. Where the array is too short, or its element is null or
// no IGPValue, the column's type makes an empty value instead.
HRESULT GPValueTableBase::GetInputValue(std::int32_t column, IArray* cells, IGPValue** value) {
  if (!value) return E_POINTER;
  const auto given = column < countOf(cells) ? elementAt<IGPValue>(cells, column) : nullptr;
  return given ? given.copyTo(value) : CreateValue(column, nullptr, value);
}

HRESULT GPValueTableBase::get_DataTypeCount(std::int32_t* count) { return countOfList(columns_, count); }
HRESULT GPValueTableBase::get_RecordCount(std::int32_t* count) { return countOfList(records_, count); }

HRESULT GPValueTableBase::get_DataType(std::int32_t index, IGPDataType** type) {
  if (!type) return E_POINTER;
  *type = nullptr;
  const auto* const column = at(columns_, index);
  return column ? column->copyTo(type) : E_INVALIDARG;
}

// The type is added before the cells because AddColumn takes both the wanted length and the types
// from columns_. If the cells cannot be made, the type is taken back, so columns and records still
// match.
HRESULT GPValueTableBase::AddDataType(IGPDataType* type) {
  if (!type) return E_POINTER;
  columns_.push_back(type);
  const HRESULT hr = AddColumn();
  if (FAILED(hr)) columns_.pop_back();
  return hr;
}

HRESULT GPValueTableBase::AddColumn() {
  // All cells of the column first: a failure leaves no record shorter than the others.
  std::vector<Record> longer = records_;
  for (Record& record : longer) {
    // The gap is filled from the record's own length up to the number of columns. A record of one
    // cell in a table that now has two columns gets one empty value, made from columns_[1].
    while (record.size() < columns_.size()) {
      ComPtr<IGPValue> cell;
      RETURN_IF_FAILED(makeValue(columns_[record.size()].get(), nullptr, cell.out()));
      record.push_back(std::move(cell));
    }
  }
  records_ = std::move(longer);
  return S_OK;
}

// Takes out the type and then the cell at the same position in the records. Columns to the right
// move down by one, so indexes held by a caller shift as well.
HRESULT GPValueTableBase::RemoveDataType(std::int32_t index) {
  if (!isPosition(index, columns_)) return E_INVALIDARG;
  columns_.erase(columns_.begin() + index);
  return RemoveColumn(index);
}

HRESULT GPValueTableBase::RemoveColumn(std::int32_t column) {
  if (column < 0) return E_INVALIDARG;
  // The column list may already be shorter when RemoveDataType calls this, so the position is
  // tested against each record's own length.
  for (Record& record : records_)
    if (isPosition(column, record)) record.erase(record.begin() + column);
  return S_OK;
}

HRESULT GPValueTableBase::get_ColumnCount(std::int32_t* count) { return get_DataTypeCount(count); }

HRESULT GPValueTableBase::GetRow(std::int32_t record, IArray** cells) {
  if (!cells) return E_POINTER;
  *cells = nullptr;
  const Record* const row = at(records_, record);
  return row ? ArrayOf(*row).copyTo(cells) : E_INVALIDARG;
}

HRESULT GPValueTableBase::GetValue(std::int32_t record, std::int32_t column, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  const Record* const row = at(records_, record);
  // Both indexes are checked here, the record first; either one outside its range gives
  // E_INVALIDARG.
  const auto* const cell = row ? at(*row, column) : nullptr;
  return cell ? cell->copyTo(value) : E_INVALIDARG;
}

// The value replaces the cell without a check against the column's type, and a null is stored as
// it is.
HRESULT GPValueTableBase::SetValue(std::int32_t record, std::int32_t column, IGPValue* value) {
  if (!isPosition(record, records_) || !isPosition(column, records_[static_cast<std::size_t>(record)]))
    return E_INVALIDARG;
  records_[static_cast<std::size_t>(record)][static_cast<std::size_t>(column)] = value;
  return S_OK;
}

// Gives the record exactly one cell per column. Missing cells become empty values and surplus ones
// are ignored: with two columns, an array of three loses its third.
HRESULT GPValueTableBase::makeRecord(IArray* cells, Record& record) {
  record.resize(columns_.size());
  for (std::size_t column = 0; column < record.size(); ++column)
    RETURN_IF_FAILED(GetInputValue(static_cast<std::int32_t>(column), cells, record[column].out()));
  return S_OK;
}

HRESULT GPValueTableBase::AddRecord(IArray* values) {
  return InsertRecord(static_cast<std::int32_t>(records_.size()), values);
}

HRESULT GPValueTableBase::InsertRecord(std::int32_t record, IArray* values) {
  // An index equal to the number of records is allowed and appends, which is how AddRecord uses
  // it. With three records, 3 is accepted and 4 is refused.
  if (record < 0 || static_cast<std::size_t>(record) > records_.size()) return E_INVALIDARG;
  Record made;
  // The record is made aside first, so a cell that fails leaves the table unchanged.
  RETURN_IF_FAILED(makeRecord(values, made));
  records_.insert(records_.begin() + record, std::move(made));
  SetModified();
  return S_OK;
}

HRESULT GPValueTableBase::ReplaceRecord(std::int32_t record, IArray* values) {
  if (!isPosition(record, records_)) return E_INVALIDARG;
  Record made;
  RETURN_IF_FAILED(makeRecord(values, made));
  records_[static_cast<std::size_t>(record)] = std::move(made);
  SetModified();
  return S_OK;
}

HRESULT GPValueTableBase::RemoveRecord(std::int32_t record) {
  if (!isPosition(record, records_)) return E_INVALIDARG;
  records_.erase(records_.begin() + record);
  return S_OK;
}

HRESULT GPValueTableBase::GetRecord(std::int32_t record, IArray** values) {
  if (!values) return E_POINTER;
  *values = nullptr;
  // A table without columns answers S_OK and a null array, whatever the index, so callers must
  // test the array and not only the result.
  return columns_.empty() ? S_OK : GetRow(record, values);
}

// Looks for the very object, not for an equal value, and deals with the first match alone. The
// search runs down one column before it turns to the next, so a match in the first column of a
// late record wins over one in the second column of an early record.
HRESULT GPValueTableBase::RemoveValue(IGPValue* value) {
  for (std::int32_t column = 0; isPosition(column, columns_); ++column) {
    for (std::int32_t record = 0; isPosition(record, records_); ++record) {
      ComPtr<IGPValue> cell, empty;
      GetValue(record, column, cell.out());
      if (!isSameObject(cell.get(), value)) continue;
      // The first column is what a record is about: without it the record goes.
      if (column == 0) return RemoveRecord(record);
      // Further right the record stays, and its cell is replaced by an empty value of the column's
      // type.
      CreateValue(column, nullptr, empty.out());
      return SetValue(record, column, empty.get());
    }
  }
  return E_FAIL;
}

HRESULT GPValueTableBase::get_Resolved(VARIANT_BOOL* resolved) {
  return resolved ? (*resolved = resolved_, S_OK) : E_POINTER;
}
HRESULT GPValueTableBase::put_Resolved(VARIANT_BOOL resolved) { return resolved_ = resolved, S_OK; }
HRESULT GPValueTableBase::get_Variables(IArray** variables) {
  return variables ? (*variables = nullptr, S_OK) : E_POINTER;
}
HRESULT GPValueTableBase::putref_Variables(IArray*) { return resolved_ = VARIANT_TRUE, S_OK; }
HRESULT GPValueTableBase::GetAsText(IGPVariableManager* variables, BSTR* text) {
  return ExpandValueText(this, variables, text);
}
HRESULT GPValueTableBase::GetVariableNames(IStringArray** names) { return VariableNamesOfValue(this, names); }

// Builds a second table with the variables in its cells resolved. The class comes from GetClassID,
// so a derived class that answers its own identifier gets a table of its own kind.
HRESULT GPValueTableBase::ResolveValue(IGPVariableManager* variables, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  CLSID classId;
  GetClassID(&classId);
  const auto table = create<IGPValueTable>(classId);
  if (!table) return E_UNEXPECTED;
  // The columns must be in place before the first AddRecord, which sizes and fills a record by
  // them.
  for (const auto& column : columns_) RETURN_IF_FAILED(table->AddDataType(column.get()));
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  for (const Record& record : records_) {
    const auto cells = create<IArray>(CLSID_Array);
    if (!cells) return E_FAIL;
    for (const auto& cell : record) cells->Add(ResolveCell(expander.get(), cell, variables).get());
    RETURN_IF_FAILED(table->AddRecord(cells.get()));
  }
  // A result that can hold expressions is marked as resolved, so it reports that state to whoever
  // asks.
  if (const auto expression = query<IGPValueExpression>(table)) expression->put_Resolved(VARIANT_TRUE);
  return table->QueryInterface(IGPValue::iid, reinterpret_cast<void**>(value));
}

// Copies the cells but shares the column types with the source. A source that is no value table is
// refused, and assigning a table to itself does nothing.
HRESULT GPValueTableBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto from = query<IGPValueTable>(source);
  if (!from) return E_INVALIDARG;
  if (isSameObject<IClone, IClone>(source, this)) return S_OK;
  // Read everything first: a source that fails half way leaves this table as it was.
  std::int32_t width = 0, height = 0;
  RETURN_IF_FAILED(from->get_DataTypeCount(&width));
  RETURN_IF_FAILED(from->get_RecordCount(&height));
  std::vector<ComPtr<IGPDataType>> columns(static_cast<std::size_t>(width));
  for (std::int32_t column = 0; column < width; ++column) {
    auto& type = columns[static_cast<std::size_t>(column)];
    RETURN_IF_FAILED(from->get_DataType(column, type.out()));
    if (!type) return E_INVALIDARG;
  }
  std::vector<Record> records(static_cast<std::size_t>(height), Record(columns.size()));
  for (std::int32_t r = 0; r < height; ++r) {
    for (std::size_t column = 0; column < columns.size(); ++column) {
      ComPtr<IGPValue> cell;
      RETURN_IF_FAILED(from->GetValue(r, static_cast<std::int32_t>(column), cell.out()));
      auto& copy = records[static_cast<std::size_t>(r)][column];
      // A null cell in the source becomes an empty value of the column's type here, so the copy
      // has a value in that place.
      RETURN_IF_FAILED(cell ? CopyCell(cell, copy) : makeValue(columns[column].get(), nullptr, copy.out()));
    }
  }
  columns_ = std::move(columns);
  records_ = std::move(records);
  return GPValue::Assign(source);
}

// Compares from cheap to costly: the sizes, the column types, then cell by cell. A difference is a
// normal answer, S_OK with VARIANT_FALSE; error codes are for calls that failed.
HRESULT GPValueTableBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  const auto that = query<IGPValueTable>(other);
  if (!that) return S_OK;
  std::int32_t width = 0, height = 0;
  RETURN_IF_FAILED(that->get_DataTypeCount(&width));
  RETURN_IF_FAILED(that->get_RecordCount(&height));
  if (static_cast<std::size_t>(width) != columns_.size() ||
      static_cast<std::size_t>(height) != records_.size()) {
    return S_OK;
  }
  for (std::int32_t column = 0; column < width; ++column) {
    ComPtr<IGPDataType> type;
    RETURN_IF_FAILED(that->get_DataType(column, type.out()));
    if (!areEqual(columns_[static_cast<std::size_t>(column)].get(), type.get())) return S_OK;
  }
  for (std::int32_t r = 0; r < height; ++r) {
    for (std::int32_t column = 0; column < width; ++column) {
      ComPtr<IGPValue> mine, theirs;
      RETURN_IF_FAILED(GetValue(r, column, mine.out()));
      RETURN_IF_FAILED(that->GetValue(r, column, theirs.out()));
      if (!areEqual(mine.get(), theirs.get())) return S_OK;
    }
  }
  // Equal cells are not the last word: the base class compares its own part and sets the answer.
  return GPValue::IsEqual(other, equal);
}

}  // namespace qiro
