#include "qiro/values/gpvaluetablebase.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/messages.h"
#include "platform/gp/utilities.h"
#include "platform/text/texttools.h"
#include "qiro/support/texthelpers.h"
#include "qiro/values/clonecompare.h"
#include "src/values/cells.h"
#include "src/values/datatypestorage.h"
#include "src/values/expression.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {

constexpr short kStreamVersion = 1;
constexpr std::int32_t kUnreadableText = 801;

template <class T>
bool isPosition(std::int32_t index, const std::vector<T>& list) {
  return index >= 0 && static_cast<std::size_t>(index) < list.size();
}

template <class T>
HRESULT countOfList(const std::vector<T>& list, std::int32_t* count) {
  if (!count) return E_POINTER;
  *count = static_cast<std::int32_t>(list.size());
  return S_OK;
}

String quoted(const String& text) {
  String inner = text;
  inner.Replace(std::wstring_view(L"'"), L"''");
  return String(L"'") + inner + L"'";
}

String unquoted(const String& piece) {
  const int length = piece.GetLength();
  if (length < 2 || piece.GetAt(0) != L'\'' || piece.GetAt(length - 1) != L'\'') return piece;
  String inner = piece.Mid(1, length - 2);
  inner.Replace(std::wstring_view(L"''"), L"'");
  return inner;
}

String cellText(const ComPtr<IGPValue>& cell) {
  BString own;
  if (cell) cell->GetAsText(own.out());
  const String text(own.c_str());
  if (text.IsEmpty()) return L"#";
  const bool quote = GeoprocessingUtil::NeedsQuote(text) || text.FindOneOf(L";'\"()") >= 0 || text == L"#";
  return quote ? quoted(text) : text;
}

}  // namespace

bool GPValueTableBase::isRecord(std::int32_t record) const { return isPosition(record, records_); }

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

HRESULT GPValueTableBase::Empty() {
  records_.clear();
  return GPValue::Empty();
}

HRESULT GPValueTableBase::Clear() {
  const HRESULT hr = Empty();
  columns_.clear();
  return hr;
}

HRESULT GPValueTableBase::GetAsText(BSTR* text) {
  String all;
  for (const Record& record : records_) {
    if (!all.IsEmpty()) all += L';';
    for (std::size_t column = 0; column < record.size(); ++column) {
      if (column) all += L' ';
      all += cellText(record[column]);
    }
  }
  return answerText(all.view(), text);
}

HRESULT GPValueTableBase::SetAsText(const wchar_t* text, IGPMessage** message) {
  if (!message) return E_POINTER;
  *message = nullptr;
  const auto outcome = create<IGPMessage>(CLSID_GPMessage);
  if (!outcome) return E_FAIL;
  RETURN_IF_FAILED(outcome.copyTo(message));
  if (columns_.empty()) return S_OK;
  String all(text);
  GeoprocessingUtil::StripOuterChars(all, L'(', L')');
  if (all == L"#") return Empty();
  const auto pieces = create<ITextTokenizer>(CLSID_TextUtility);
  if (!pieces) return E_FAIL;
  RETURN_IF_FAILED(pieces->Start(all, L";"));
  Empty();
  BString piece;
  HRESULT hr = S_OK;
  while ((hr = pieces->NextRecord(piece.out())) == S_OK) {
    if (const HRESULT parsed = parseRecord(piece); FAILED(parsed)) {
      query<IGPMessageInit>(outcome)->Initialise(qiroGPMessageTypeError, kUnreadableText);
      return parsed;
    }
  }
  RETURN_IF_FAILED(hr);
  SetModified();
  return S_OK;
}

HRESULT GPValueTableBase::parseRecord(const wchar_t* text) {
  const auto pieces = create<ITextTokenizer>(CLSID_TextUtility);
  if (!pieces) return E_FAIL;
  RETURN_IF_FAILED(pieces->Start(text, L" "));
  Record record;
  BString piece;
  while (record.size() < columns_.size() && pieces->NextCell(piece.out()) == S_OK) {
    ComPtr<IGPValue> cell;
    const String cellPiece(piece.c_str());
    const String own = cellPiece == L"#" ? String() : unquoted(cellPiece);
    RETURN_IF_FAILED(CreateValue(static_cast<std::int32_t>(record.size()), own, cell.out()));
    record.push_back(cell);
  }
  while (record.size() < columns_.size()) {
    ComPtr<IGPValue> cell;
    RETURN_IF_FAILED(CreateValue(static_cast<std::int32_t>(record.size()), nullptr, cell.out()));
    record.push_back(cell);
  }
  records_.push_back(std::move(record));
  return S_OK;
}

HRESULT GPValueTableBase::CreateValue(std::int32_t column, const wchar_t* text, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  if (!isPosition(column, columns_)) return E_INVALIDARG;
  const auto& type = columns_[static_cast<std::size_t>(column)];
  if (!type) return S_OK;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  return utilities ? utilities->MakeValueForType(text, type.get(), value) : E_FAIL;
}

HRESULT GPValueTableBase::get_DataTypeCount(std::int32_t* count) { return countOfList(columns_, count); }
HRESULT GPValueTableBase::get_RecordCount(std::int32_t* count) { return countOfList(records_, count); }

HRESULT GPValueTableBase::get_DataType(std::int32_t index, IGPDataType** type) {
  if (!type) return E_POINTER;
  *type = nullptr;
  return isPosition(index, columns_) ? columns_[static_cast<std::size_t>(index)].copyTo(type) : E_INVALIDARG;
}

HRESULT GPValueTableBase::AddDataType(IGPDataType* type) {
  if (!type) return E_POINTER;
  columns_.push_back(type);
  for (Record& record : records_) {
    ComPtr<IGPValue> cell;
    RETURN_IF_FAILED(CreateValue(static_cast<std::int32_t>(columns_.size()) - 1, nullptr, cell.out()));
    record.push_back(cell);
  }
  return S_OK;
}

HRESULT GPValueTableBase::RemoveDataType(std::int32_t index) {
  if (!isPosition(index, columns_)) return E_INVALIDARG;
  columns_.erase(columns_.begin() + index);
  for (Record& record : records_) {
    if (isPosition(index, record)) record.erase(record.begin() + index);
  }
  return S_OK;
}

HRESULT GPValueTableBase::GetValue(std::int32_t record, std::int32_t column, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  if (!isRecord(record) || !isPosition(column, records_[static_cast<std::size_t>(record)]))
    return E_INVALIDARG;
  return records_[static_cast<std::size_t>(record)][static_cast<std::size_t>(column)].copyTo(value);
}

HRESULT GPValueTableBase::SetValue(std::int32_t record, std::int32_t column, IGPValue* value) {
  if (!isRecord(record) || !isPosition(column, records_[static_cast<std::size_t>(record)]))
    return E_INVALIDARG;
  records_[static_cast<std::size_t>(record)][static_cast<std::size_t>(column)] = value;
  return S_OK;
}

// The caller's value for a column; an empty one of the column's type where it gives none.
HRESULT GPValueTableBase::inputCell(IArray* values, std::int32_t column, ComPtr<IGPValue>& cell) {
  cell = column < countOf(values) ? elementAt<IGPValue>(values, column) : nullptr;
  return cell ? S_OK : CreateValue(column, nullptr, cell.out());
}

HRESULT GPValueTableBase::makeRecord(IArray* values, Record& record) {
  for (std::size_t column = 0; column < columns_.size(); ++column) {
    ComPtr<IGPValue> cell;
    RETURN_IF_FAILED(inputCell(values, static_cast<std::int32_t>(column), cell));
    record.push_back(cell);
  }
  return S_OK;
}

HRESULT GPValueTableBase::AddRecord(IArray* values) {
  return InsertRecord(static_cast<std::int32_t>(records_.size()), values);
}

HRESULT GPValueTableBase::InsertRecord(std::int32_t record, IArray* values) {
  if (record < 0 || static_cast<std::size_t>(record) > records_.size()) return E_INVALIDARG;
  Record made;
  RETURN_IF_FAILED(makeRecord(values, made));
  records_.insert(records_.begin() + record, std::move(made));
  SetModified();
  return S_OK;
}

HRESULT GPValueTableBase::ReplaceRecord(std::int32_t record, IArray* values) {
  if (!isRecord(record)) return E_INVALIDARG;
  Record made;
  RETURN_IF_FAILED(makeRecord(values, made));
  records_[static_cast<std::size_t>(record)] = std::move(made);
  SetModified();
  return S_OK;
}

HRESULT GPValueTableBase::RemoveRecord(std::int32_t record) {
  if (!isRecord(record)) return E_INVALIDARG;
  records_.erase(records_.begin() + record);
  return S_OK;
}

HRESULT GPValueTableBase::GetRecord(std::int32_t record, IArray** values) {
  if (!values) return E_POINTER;
  *values = nullptr;
  if (columns_.empty()) return S_OK;
  if (!isRecord(record)) return E_INVALIDARG;
  const auto cells = create<IArray>(CLSID_Array);
  if (!cells) return E_FAIL;
  for (const auto& cell : records_[static_cast<std::size_t>(record)])
    RETURN_IF_FAILED(cells->Add(cell.get()));
  return cells.copyTo(values);
}

HRESULT GPValueTableBase::RemoveValue(IGPValue* value) {
  for (std::size_t column = 0; column < columns_.size(); ++column) {
    for (std::size_t record = 0; record < records_.size(); ++record) {
      if (column >= records_[record].size() || !isSameObject(records_[record][column].get(), value)) continue;
      // The first column is what a record is about: without it the record goes.
      if (column == 0) return RemoveRecord(static_cast<std::int32_t>(record));
      ComPtr<IGPValue> empty;
      CreateValue(static_cast<std::int32_t>(column), nullptr, empty.out());
      records_[record][column] = empty;
      return S_OK;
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

HRESULT GPValueTableBase::ResolveValue(IGPVariableManager* variables, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  CLSID classId;
  GetClassID(&classId);
  const auto table = create<IGPValueTable>(classId);
  if (!table) return E_UNEXPECTED;
  for (const auto& column : columns_) RETURN_IF_FAILED(table->AddDataType(column.get()));
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  for (const Record& record : records_) {
    const auto cells = create<IArray>(CLSID_Array);
    if (!cells) return E_FAIL;
    for (const auto& cell : record) cells->Add(ResolveCell(expander.get(), cell, variables).get());
    RETURN_IF_FAILED(table->AddRecord(cells.get()));
  }
  if (const auto expression = query<IGPValueExpression>(table)) expression->put_Resolved(VARIANT_TRUE);
  return table->QueryInterface(IGPValue::iid, reinterpret_cast<void**>(value));
}

HRESULT GPValueTableBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto from = query<IGPValueTable>(source);
  if (!from) return E_INVALIDARG;
  if (isSameObject<IClone, IClone>(source, this)) return S_OK;
  // Read everything first: a source that fails half way leaves this table as it was.
  std::vector<ComPtr<IGPDataType>> columns;
  std::vector<Record> records;
  std::int32_t width = 0, height = 0;
  RETURN_IF_FAILED(from->get_DataTypeCount(&width));
  RETURN_IF_FAILED(from->get_RecordCount(&height));
  for (std::int32_t column = 0; column < width; ++column) {
    ComPtr<IGPDataType> type;
    RETURN_IF_FAILED(from->get_DataType(column, type.out()));
    columns.push_back(type);
  }
  for (std::int32_t r = 0; r < height; ++r) {
    Record record;
    for (std::int32_t column = 0; column < width; ++column) {
      ComPtr<IGPValue> cell, copy;
      RETURN_IF_FAILED(from->GetValue(r, column, cell.out()));
      RETURN_IF_FAILED(CopyCell(cell, copy));
      record.push_back(copy);
    }
    records.push_back(std::move(record));
  }
  columns_ = std::move(columns);
  records_ = std::move(records);
  return GPValue::Assign(source);
}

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
    if (AreClonesDifferent(columns_[static_cast<std::size_t>(column)], type)) return S_OK;
  }
  for (std::int32_t r = 0; r < height; ++r) {
    for (std::int32_t column = 0; column < width; ++column) {
      ComPtr<IGPValue> mine, theirs;
      RETURN_IF_FAILED(GetValue(r, column, mine.out()));
      RETURN_IF_FAILED(that->GetValue(r, column, theirs.out()));
      if (AreClonesDifferent(mine, theirs)) return S_OK;
    }
  }
  return GPValue::IsEqual(other, equal);
}

HRESULT GPValueTableBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  const auto write = [&]() -> HRESULT {
    RETURN_IF_FAILED(KelStreamWrite(stream, kStreamVersion));
    RETURN_IF_FAILED(GPValue::Save(stream, clearDirty));
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(columns_.size())));
    for (const auto& column : columns_) RETURN_IF_FAILED(SaveDataTypeName(column.get(), stream, clearDirty));
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(records_.size())));
    for (const Record& record : records_) {
      for (const auto& cell : record) RETURN_IF_FAILED(SaveObject(cell.get(), stream, clearDirty));
    }
    return S_OK;
  };
  return FAILED(write()) ? E_FAIL : S_OK;
}

HRESULT GPValueTableBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  const auto read = [&]() -> HRESULT {
    short version = 0;
    std::int32_t width = 0, height = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &version));
    if (version < 0 || version > kStreamVersion) return E_FAIL;
    RETURN_IF_FAILED(GPValue::Load(stream));
    Clear();
    RETURN_IF_FAILED(KelStreamRead(stream, &width));
    if (width < 0) return E_FAIL;
    for (std::int32_t column = 0; column < width; ++column) {
      ComPtr<IGPDataType> type;
      RETURN_IF_FAILED(LoadDataTypeName(type, stream));
      // Without its type a column could not be told from the next one.
      if (!type) return E_FAIL;
      columns_.push_back(type);
    }
    RETURN_IF_FAILED(KelStreamRead(stream, &height));
    if (height < 0 || (width == 0 && height > 0)) return E_FAIL;
    for (std::int32_t r = 0; r < height; ++r) {
      Record record(static_cast<std::size_t>(width));
      for (auto& cell : record) RETURN_IF_FAILED(LoadObject(cell, stream));
      records_.push_back(std::move(record));
    }
    return S_OK;
  };
  if (FAILED(read())) return E_FAIL;
  SetClean();
  return S_OK;
}

HRESULT GPValueTableBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPValue::Serialize(data));
  const auto names = create<IArray>(CLSID_Array);
  if (!names) return E_FAIL;
  query<IArrayXmlType>(names)->put_ItemTypeName(kXmlDataTypeName);
  for (const auto& column : columns_) {
    ComPtr<IName> name;
    RETURN_IF_FAILED(column->get_FullName(name.out()));
    RETURN_IF_FAILED(names->Add(name.get()));
  }
  RETURN_IF_FAILED(data->AddObject(L"GPDataTypeNames", names.get()));
  return WritesOwnXml() ? AddXmlRecords(data, records_) : S_OK;
}

HRESULT GPValueTableBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPValue::Deserialize(data));
  if (!WritesOwnXml()) return S_OK;
  Clear();
  ComPtr<IArray> names;
  RETURN_IF_FAILED(ReadXmlObject(data, L"GPDataTypeNames", L"ArrayOfGPDataTypeName", names));
  for (const auto& name : elementsOf<IName>(names)) {
    ComPtr<IUnknown> type;
    if (!name || FAILED(name->Open(type.out())) || !query<IGPDataType>(type)) return E_FAIL;
    columns_.push_back(query<IGPDataType>(type));
  }
  std::vector<Record> records;
  RETURN_IF_FAILED(ReadXmlRecords(data, records));
  for (const Record& record : records) {
    if (record.size() != columns_.size()) return E_FAIL;
  }
  records_ = std::move(records);
  return S_OK;
}

}  // namespace qiro
