/*
 * Keeps a table of geoprocessing values as records of cells and moves it between text, streams,
 * XML and copies. Records may be ragged: columns_ holds the width of the whole table, and a cell
 * beyond the end of its record reads as null. Text and streams fill the table through SetValue,
 * while XML fills records_ directly and derives columns_ afterwards. Both ways only widen
 * columns_, so the loading methods call Clear first. Turning a single record into text and back is
 * left to FormatRecordText and ParseRecordText.
 */
#include "qiro/values/gpdatatablebase.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/gp/messages.h"
#include "platform/text/texttools.h"
#include "qiro/support/texthelpers.h"
#include "qiro/values/clonecompare.h"
#include "src/values/cells.h"
#include "src/values/expression.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {

// KelStreamGetSaveVersion picks an entry for the version of the document; a negative one makes
// Save write nothing and still succeed. No entry may exceed kNewest, or Load would refuse what
// Save wrote.
constexpr short kSaveVersions[] = {-1, -1, -1, -1, 2, 2};
constexpr short kNewest = 2;

bool isArray(const VARIANT& value) { return (value.vt & VT_ARRAY) != 0; }

// Metadata are bytes. Other content has none to compare: it only tells that there are metadata.
bool isSameMetadata(const Variant& a, const Variant& b) {
  // An absent value equals only another absent one. Two present values of which neither is an
  // array count as the same whatever they hold, so a number matches a string; once one is an
  // array, the contents are compared.
  if (a.vt == VT_EMPTY || b.vt == VT_EMPTY) return a.vt == b.vt;
  return (!isArray(a) && !isArray(b)) || a == b;
}

}  // namespace

HRESULT GPDataTableBase::IsEmpty(VARIANT_BOOL* empty) {
  // The comma expression stores the answer and then yields S_OK. The width alone decides: records
  // without cells leave the table empty.
  return empty ? (*empty = columns_ <= 0 ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
}

// Drops the cells but keeps the number of records and columns_; Clear() resets the shape as well.
HRESULT GPDataTableBase::Empty() {
  for (Record& record : records_) record.clear();
  metadata_ = {};
  return GPValue::Empty();
}

HRESULT GPDataTableBase::Clear() {
  const HRESULT hr = Empty();
  records_.clear();
  columns_ = 0;
  return hr;
}

HRESULT GPDataTableBase::GetAsText(BSTR* text) {
  if (!text) return E_POINTER;
  String all;
  for (std::size_t i = 0; i < records_.size(); ++i) {
    const auto cells = ArrayOf(records_[i]);
    String piece;
    if (const HRESULT hr = FormatRecordText(static_cast<std::int32_t>(i), cells.get(), piece); hr != S_OK)
      return hr;
    // The separator precedes every record but the first, so three records give two semicolons, at
    // which SetAsText splits again.
    if (i) all += L';';
    all += piece;
  }
  return answerText(all.view(), text);
}

HRESULT GPDataTableBase::SetAsText(const wchar_t* text, IGPMessage** message) {
  if (!message) return E_POINTER;
  *message = nullptr;
  // Old cells and metadata go before the hook runs, so whatever OnSetAsText stores is not wiped
  // again.
  Empty();
  OnSetAsText(text);
  const auto outcome = create<IGPMessage>(CLSID_GPMessage);
  if (!outcome) return E_FAIL;
  // The caller gets the message before parsing starts. It is the same object as outcome, so the
  // error details set further down show up in it.
  RETURN_IF_FAILED(outcome.copyTo(message));
  alwaysReset_ = VARIANT_TRUE;
  SetModified();
  String all(text);
  GeoprocessingUtil::StripOuterChars(all, L'(', L')');
  const auto pieces = create<ITextTokenizer>(CLSID_TextUtility);
  if (!pieces) return E_FAIL;
  RETURN_IF_FAILED(pieces->Start(all, L";"));
  BString piece;
  HRESULT hr = S_OK;
  // Each piece becomes one record, counted from 0: "a;b" fills records 0 and 1. The first answer
  // other than S_OK ends the loop, and only a real failure among them reaches the caller.
  for (std::int32_t record = 0; (hr = pieces->NextRecord(piece.out())) == S_OK; ++record) {
    ComPtr<IArray> cells;
    if (const HRESULT parsed = ParseRecordText(record, piece.c_str(), cells.out()); FAILED(parsed)) {
      const auto edit = query<IGPMessageEdit>(outcome);
      edit->put_Type(qiroGPMessageTypeError);
      edit->put_ErrorCode(parsed);
      edit->put_Description(L"Set as text failed");
      return parsed;
    }
    std::int32_t column = 0;
    for (const auto& cell : elementsOf<IGPValue>(cells)) SetValue(record, column++, cell.get());
  }
  return FAILED(hr) ? hr : S_OK;
}

HRESULT GPDataTableBase::get_ColumnCount(std::int32_t* count) {
  return count ? (*count = columns_, S_OK) : E_POINTER;
}
HRESULT GPDataTableBase::get_RecordCount(std::int32_t* count) {
  return count ? (*count = static_cast<std::int32_t>(records_.size()), S_OK) : E_POINTER;
}

// Checks the index against the whole table first, then against the record itself. With columns_ at
// 3 and a record of one cell, column 2 gives S_OK with null, but column 3 gives E_INVALIDARG.
HRESULT GPDataTableBase::GetValue(std::int32_t record, std::int32_t column, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  if (column < 0 || column >= columns_ || record < 0 || static_cast<std::size_t>(record) >= records_.size()) {
    return E_INVALIDARG;
  }
  const Record& cells = records_[static_cast<std::size_t>(record)];
  const auto at = static_cast<std::size_t>(column);
  return at < cells.size() ? cells[at].copyTo(value) : S_OK;
}

// Asking past the end creates the records: with two present, record 4 leaves five, the new ones
// without cells. columns_ does not change.
HRESULT GPDataTableBase::GetRow(std::int32_t record, IArray** cells) {
  if (!cells) return E_POINTER;
  *cells = nullptr;
  if (record < 0) return E_INVALIDARG;
  if (static_cast<std::size_t>(record) >= records_.size())
    records_.resize(static_cast<std::size_t>(record) + 1);
  return ArrayOf(records_[static_cast<std::size_t>(record)]).copyTo(cells);
}

// Grows the table on demand. On an empty one, record 2 and column 3 make three records, give the
// last one four cells and set columns_ to 4, while the first two stay without cells. A null value
// is stored too and still widens the table, which Load needs to restore gaps.
HRESULT GPDataTableBase::SetValue(std::int32_t record, std::int32_t column, IGPValue* value) {
  if (record < 0 || column < 0) return E_INVALIDARG;
  if (static_cast<std::size_t>(record) >= records_.size())
    records_.resize(static_cast<std::size_t>(record) + 1);
  Record& cells = records_[static_cast<std::size_t>(record)];
  if (static_cast<std::size_t>(column) >= cells.size()) cells.resize(static_cast<std::size_t>(column) + 1);
  cells[static_cast<std::size_t>(column)] = value;
  columns_ = std::max(columns_, column + 1);
  SetModified();
  return S_OK;
}

HRESULT GPDataTableBase::put_Metadata(const VARIANT& metadata) {
  metadata_ = Variant(metadata);
  // Called after the new value is stored, so an override finds it in metadata_.
  OnMetadataChanged();
  return S_OK;
}
HRESULT GPDataTableBase::get_Metadata(VARIANT* metadata) { return metadata_.copyTo(metadata); }
HRESULT GPDataTableBase::put_AlwaysReset(VARIANT_BOOL reset) { return alwaysReset_ = reset, S_OK; }
HRESULT GPDataTableBase::get_AlwaysReset(VARIANT_BOOL* reset) {
  return reset ? (*reset = alwaysReset_, S_OK) : E_POINTER;
}

HRESULT GPDataTableBase::get_Resolved(VARIANT_BOOL* resolved) {
  return resolved ? (*resolved = resolved_, S_OK) : E_POINTER;
}
HRESULT GPDataTableBase::put_Resolved(VARIANT_BOOL resolved) { return resolved_ = resolved, S_OK; }
HRESULT GPDataTableBase::get_Variables(IArray** variables) {
  return variables ? (*variables = nullptr, S_OK) : E_POINTER;
}
// The variables are not kept; the call itself marks the value as resolved.
HRESULT GPDataTableBase::putref_Variables(IArray*) { return resolved_ = VARIANT_TRUE, S_OK; }
HRESULT GPDataTableBase::GetAsText(IGPVariableManager* variables, BSTR* text) {
  return ExpandValueText(this, variables, text);
}
HRESULT GPDataTableBase::GetVariableNames(IStringArray** names) { return VariableNamesOfValue(this, names); }

// Fills a new table of the same class, found through GetClassID, and leaves this one as it is.
// Missing cells go through ResolveCell as null, so short records are filled up to columns_ in the
// result.
HRESULT GPDataTableBase::ResolveValue(IGPVariableManager* variables, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  CLSID classId;
  GetClassID(&classId);
  const auto table = create<IGPDataTable>(classId);
  if (!table) return E_UNEXPECTED;
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  for (std::int32_t record = 0; record < static_cast<std::int32_t>(records_.size()); ++record) {
    for (std::int32_t column = 0; column < columns_; ++column) {
      ComPtr<IGPValue> cell;
      RETURN_IF_FAILED(GetValue(record, column, cell.out()));
      RETURN_IF_FAILED(table->SetValue(record, column, ResolveCell(expander.get(), cell, variables).get()));
    }
  }
  if (const auto expression = query<IGPValueExpression>(table)) expression->put_Resolved(VARIANT_TRUE);
  table->put_Metadata(metadata_);
  table->put_AlwaysReset(alwaysReset_);
  return table->QueryInterface(IGPValue::iid, reinterpret_cast<void**>(value));
}

HRESULT GPDataTableBase::IsSupportedAtVersion(qiroTellixVersion release, VARIANT_BOOL* supported) {
  return supported ? (*supported = release >= qiroTellixVersion93 ? VARIANT_TRUE : VARIANT_FALSE, S_OK)
                   : E_POINTER;
}
HRESULT GPDataTableBase::ConvertToSupportedObject(qiroTellixVersion, IUnknown** object) {
  return object ? (*object = nullptr, S_OK) : E_POINTER;
}

HRESULT GPDataTableBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto from = query<IGPDataTable>(source);
  if (!from) return E_INVALIDARG;
  if (isSameObject<IClone, IClone>(source, this)) return S_OK;
  std::int32_t width = 0, height = 0;
  RETURN_IF_FAILED(from->get_ColumnCount(&width));
  RETURN_IF_FAILED(from->get_RecordCount(&height));
  // Copies gather in a local vector and move in only after each cell has succeeded, so a failure
  // halfway leaves the old records and width intact.
  std::vector<Record> records(static_cast<std::size_t>(std::max(height, 0)));
  for (std::int32_t r = 0; r < height; ++r) {
    for (std::int32_t column = 0; column < width; ++column) {
      ComPtr<IGPValue> cell, copy;
      RETURN_IF_FAILED(from->GetValue(r, column, cell.out()));
      RETURN_IF_FAILED(CopyCell(cell, copy));
      records[static_cast<std::size_t>(r)].push_back(copy);
    }
  }
  records_ = std::move(records);
  columns_ = width;
  from->get_Metadata(metadata_.out());
  from->get_AlwaysReset(&alwaysReset_);
  return GPValue::Assign(source);
}

// Another kind of object or a difference is no error: the answer is S_OK with VARIANT_FALSE. Both
// sides are read through GetValue, so a missing cell and a stored null look alike.
HRESULT GPDataTableBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  const auto that = query<IGPDataTable>(other);
  if (!that) return S_OK;
  std::int32_t width = 0, height = 0;
  RETURN_IF_FAILED(that->get_ColumnCount(&width));
  RETURN_IF_FAILED(that->get_RecordCount(&height));
  if (width != columns_ || static_cast<std::size_t>(height) != records_.size()) return S_OK;
  for (std::int32_t r = 0; r < height; ++r) {
    for (std::int32_t column = 0; column < width; ++column) {
      ComPtr<IGPValue> mine, theirs;
      RETURN_IF_FAILED(GetValue(r, column, mine.out()));
      RETURN_IF_FAILED(that->GetValue(r, column, theirs.out()));
      // A cell that cannot be compared counts as none.
      if (AreClonesDifferent(query<IClone>(mine), query<IClone>(theirs))) return S_OK;
    }
  }
  Variant metadata;
  VARIANT_BOOL reset = VARIANT_TRUE;
  that->get_Metadata(metadata.out());
  that->get_AlwaysReset(&reset);
  return isSameMetadata(metadata, metadata_) && reset == alwaysReset_ ? GPValue::IsEqual(other, equal) : S_OK;
}

// Load reads the parts in exactly this order, so a change of layout needs a new version and a
// matching branch there.
HRESULT GPDataTableBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  const short version =
      KelStreamGetSaveVersion(KelStreamGetDocumentVersion(stream), kSaveVersions, std::size(kSaveVersions));
  if (version < 0) return S_OK;
  const auto write = [&]() -> HRESULT {
    RETURN_IF_FAILED(KelStreamWrite(stream, version));
    // Passing false keeps the value dirty until all the rest is written; SetClean() follows only
    // on full success.
    RETURN_IF_FAILED(GPValue::Save(stream, false));
    RETURN_IF_FAILED(KelStreamWrite(stream, columns_));
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(records_.size())));
    for (const Record& record : records_) {
      for (std::size_t column = 0; column < static_cast<std::size_t>(columns_); ++column) {
        // Short records are padded with null, since Load expects width times height objects. At
        // width 3, a record of one cell writes that cell and two nulls.
        RETURN_IF_FAILED(
            SaveObject(column < record.size() ? record[column].get() : nullptr, stream, clearDirty));
      }
    }
    RETURN_IF_FAILED(qiro::Write(stream, metadata_));
    return KelStreamWrite(stream, alwaysReset_);
  };
  if (FAILED(write())) return E_FAIL;
  if (clearDirty) SetClean();
  return S_OK;
}

HRESULT GPDataTableBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  const auto read = [&]() -> HRESULT {
    short version = 0;
    std::int32_t width = 0, height = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &version));
    if (version < 0 || version > kNewest) return E_FAIL;
    RETURN_IF_FAILED(GPValue::Load(stream));
    // SetValue only widens the table, so the columns_ of an older, wider content would survive
    // without this.
    Clear();
    RETURN_IF_FAILED(KelStreamRead(stream, &width));
    RETURN_IF_FAILED(KelStreamRead(stream, &height));
    if (width < 0 || height < 0) return E_FAIL;
    // Without columns there are no cells to read, however many records are promised.
    for (std::int32_t r = 0; width > 0 && r < height; ++r) {
      for (std::int32_t column = 0; column < width; ++column) {
        ComPtr<IGPValue> cell;
        RETURN_IF_FAILED(LoadObject(cell, stream));
        RETURN_IF_FAILED(SetValue(r, column, cell.get()));
      }
    }
    // Streams older than version 2 end with the cells; the metadata stay empty from Clear().
    if (version < 2) return S_OK;
    RETURN_IF_FAILED(qiro::Read(stream, metadata_.out()));
    return KelStreamRead(stream, &alwaysReset_);
  };
  if (FAILED(read())) return E_FAIL;
  // SetValue has marked the table as modified, so this has to come last.
  SetClean();
  return S_OK;
}

HRESULT GPDataTableBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  // A class that has a type of its own is read back by its name.
  RETURN_IF_FAILED(data->SetTypeName(L"GPDataTableBase"));
  RETURN_IF_FAILED(GPValue::Serialize(data));
  RETURN_IF_FAILED(data->AddVariant(kXmlMetadata, metadata_));
  RETURN_IF_FAILED(data->AddBoolean(kXmlAlwaysReset, alwaysReset_));
  // Deserialize asks WritesOwnXml() as well before it looks for records.
  return WritesOwnXml() ? SerializeRecords(data) : S_OK;
}

HRESULT GPDataTableBase::SerializeRecords(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  return AddXmlRecords(data, L"ArrayOfArrayOfGPValue", records_);
}

HRESULT GPDataTableBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPValue::Deserialize(data));
  if (!WritesOwnXml()) return S_OK;
  Clear();
  RETURN_IF_FAILED(DeserializeRecords(data));
  std::int32_t index = -1;
  // Metadata are optional: if they are not found, they stay empty from Clear().
  if (data->Find(kXmlMetadata, &index) == S_OK) RETURN_IF_FAILED(data->GetVariant(index, metadata_.out()));
  const HRESULT hr = ReadXmlBoolean(data, kXmlAlwaysReset, &alwaysReset_);
  return FAILED(hr) ? hr : S_OK;
}

HRESULT GPDataTableBase::DeserializeRecords(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  if (FAILED(ReadXmlRecords(data, records_))) return E_FAIL;
  // The records did not come through SetValue, so the width is taken from the longest one: lengths
  // of 2, 4 and 3 give 4. The maximum starts at 0 because Deserialize has called Clear().
  for (const Record& record : records_)
    columns_ = std::max(columns_, static_cast<std::int32_t>(record.size()));
  return S_OK;
}

}  // namespace qiro
