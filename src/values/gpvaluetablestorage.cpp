// Value tables in streams and documents: the names of the columns' types, then the cells.
#include "platform/geodatabase/name.h"
#include "qiro/values/gpvaluetablebase.h"
#include "src/values/cells.h"
#include "src/values/datatypestorage.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {

// Save writes this number and Load accepts 0 up to it, so a stream with version 2 is refused.
constexpr short kStreamVersion = 1;
// Records without columns take nothing from the stream: a count beyond this is damage, not data.
constexpr std::int32_t kMostEmptyRecords = 100000;

// The type that a stored name stands for; null for one that the document's release did not know.
HRESULT openType(const ComPtr<IName>& name, ComPtr<IGPDataType>& type) {
  ComPtr<IUnknown> opened;
  if (name) RETURN_IF_FAILED(name->Open(opened.out()));
  type = query<IGPDataType>(opened);
  // A null name passes with a null type, and the column is dropped later. A name that opens to
  // something other than a data type is an error.
  return name && !type ? E_FAIL : S_OK;
}

}  // namespace

// Any failure while writing is reported as E_FAIL. The table is marked clean only after the whole
// content has been written, and only if the caller asked for it.
HRESULT GPValueTableBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  if (FAILED(saveContent(stream, clearDirty))) return E_FAIL;
  if (clearDirty) SetClean();
  return S_OK;
}

// The order is version, base part, number of columns, type names, number of records, cells;
// loadContent must read in the same order. Cells follow each other without a count per record: two
// columns and three records give six objects, which can be split again only because the records
// are as long as the column list.
HRESULT GPValueTableBase::saveContent(IStream* stream, BOOL clearDirty) {
  RETURN_IF_FAILED(KelStreamWrite(stream, kStreamVersion));
  RETURN_IF_FAILED(GPValue::Save(stream, false));
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(columns_.size())));
  for (const auto& column : columns_) RETURN_IF_FAILED(SaveDataTypeName(column.get(), stream, clearDirty));
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(records_.size())));
  for (const Record& record : records_) {
    for (const auto& cell : record) RETURN_IF_FAILED(SaveObject(cell.get(), stream, clearDirty));
  }
  return S_OK;
}

HRESULT GPValueTableBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  if (FAILED(loadContent(stream))) return E_FAIL;
  SetClean();
  return S_OK;
}

HRESULT GPValueTableBase::loadContent(IStream* stream) {
  short version = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &version));
  // An unsupported version is refused before Clear, so the present columns and records are still
  // there.
  if (version < 0 || version > kStreamVersion) return E_FAIL;
  RETURN_IF_FAILED(GPValue::Load(stream));
  Clear();
  RETURN_IF_FAILED(loadColumns(stream));
  RETURN_IF_FAILED(loadRecords(stream));
  // Columns without a type can go only now, because the stream holds cells for them too and
  // loadRecords needs them for counting.
  dropColumnsWithoutType();
  return S_OK;
}

HRESULT GPValueTableBase::loadColumns(IStream* stream) {
  std::int32_t count = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  if (count < 0) return E_FAIL;
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IName> name;
    ComPtr<IGPDataType> type;
    RETURN_IF_FAILED(LoadObject(name, stream));
    RETURN_IF_FAILED(openType(name, type));
    // A null type is added as well. It keeps the place of its column, so the cells that follow are
    // read into the right positions.
    columns_.push_back(type);
  }
  return S_OK;
}

HRESULT GPValueTableBase::loadRecords(IStream* stream) {
  std::int32_t count = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  // With columns, a wrong count soon runs out of stream. Without them the loop reads nothing, so
  // 100000 empty records pass and 100001 fail.
  if (count < 0 || (columns_.empty() && count > kMostEmptyRecords)) return E_FAIL;
  for (std::int32_t i = 0; i < count; ++i) {
    Record record(columns_.size());
    for (std::size_t column = 0; column < record.size(); ++column) {
      RETURN_IF_FAILED(LoadObject(record[column], stream));
      // A cell stored as null becomes an empty value if its column has a type. Without a type it
      // stays null and goes with its column.
      if (!record[column] && columns_[column])
        RETURN_IF_FAILED(CreateValue(static_cast<std::int32_t>(column), nullptr, record[column].out()));
    }
    records_.push_back(std::move(record));
  }
  return S_OK;
}

// Such a column goes with its cell of every record, so that the other cells stay in their columns.
void GPValueTableBase::dropColumnsWithoutType() {
  // The walk runs from right to left because each removal shifts what lies behind it. With types
  // at 0 and 3 only, column 2 goes first, then 1, and no index still to be visited has moved.
  for (auto column = static_cast<std::int32_t>(columns_.size()) - 1; column >= 0; --column) {
    if (!columns_[static_cast<std::size_t>(column)]) RemoveDataType(column);
  }
}

HRESULT GPValueTableBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPValue::Serialize(data));
  RETURN_IF_FAILED(SerializeDataTypes(data));
  // The column types are written in either case; the records follow only if WritesOwnXml says so.
  return WritesOwnXml() ? SerializeRecords(data) : S_OK;
}

// Stores the full names of the types and not the types themselves; DeserializeDataTypes opens them
// again through openType.
HRESULT GPValueTableBase::SerializeDataTypes(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  const auto names = TypedArray(kXmlDataTypeName);
  if (!names) return E_FAIL;
  for (const auto& column : columns_) {
    ComPtr<IName> name;
    RETURN_IF_FAILED(column->get_FullName(name.out()));
    RETURN_IF_FAILED(names->Add(name.get()));
  }
  return data->AddObject(L"GPDataTypeNames", names.get());
}

HRESULT GPValueTableBase::SerializeRecords(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  return AddXmlRecords(data, L"ArrayOfGPValue", records_);
}

HRESULT GPValueTableBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPValue::Deserialize(data));
  // When this class does not write its own records, it stops here and leaves columns and records
  // untouched.
  if (!WritesOwnXml()) return S_OK;
  Clear();
  // The types must come before the records, whose lengths are checked against them, and typeless
  // columns may be dropped only after that check.
  RETURN_IF_FAILED(DeserializeDataTypes(data));
  RETURN_IF_FAILED(DeserializeRecords(data));
  dropColumnsWithoutType();
  return S_OK;
}

HRESULT GPValueTableBase::DeserializeDataTypes(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  ComPtr<IArray> names;
  RETURN_IF_FAILED(ReadXmlObject(data, L"GPDataTypeNames", L"ArrayOfGPDataTypeName", names));
  for (const auto& name : elementsOf<IName>(names)) {
    ComPtr<IGPDataType> type;
    RETURN_IF_FAILED(openType(name, type));
    columns_.push_back(type);
  }
  return S_OK;
}

HRESULT GPValueTableBase::DeserializeRecords(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  std::vector<Record> records;
  // The records are read into a local list and take the place of the old ones only when each has
  // one cell per column. With three columns, a record of two cells fails the whole call.
  RETURN_IF_FAILED(ReadXmlRecords(data, records));
  for (const Record& record : records) {
    if (record.size() != columns_.size()) return E_FAIL;
  }
  records_ = std::move(records);
  return S_OK;
}

}  // namespace qiro
