// The framework's value table type, and the name object that keeps its columns.
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/tables.h"
#include "platform/objects/persistent.h"
#include "platform/xml/xmlserialize.h"
#include "qiro/values/gpvaluetabletypebase.h"

namespace qiro {
namespace {

constexpr DataTypeInfo kInfo{L"GPValueTable", L"Value Table", CLSID_GPValueTable, CLSID_GPValueTableType};

// Adds only the description to the base class, which holds the columns and the behaviour.
class ValueTableType final : public Object<GPValueTableTypeBase> {
 public:
  ValueTableType() : Object(kInfo) {}
};

// Keeps the columns of a table type as names and settings, in their order, and builds a fresh
// ValueTableType from them on Open. The stream holds the columns by position, the XML by element
// names.
class ValueTableTypeName final
    : public Object<IGPValueTableTypeName, IName, IGPDataTypeName,
                    PersistentValue<ValueTableTypeName, CLSID_GPValueTableTypeName>, IXMLSerialize> {
 public:
  HRESULT AddColumn(IGPDataTypeName* type, const wchar_t* displayName, std::int32_t width,
                    IUID* control) override {
    // A type that offers no IName is kept as a column without type, which Open leaves out.
    columns_.push_back({query<IName>(type), displayName, width, control});
    // Marks the name as changed, since a save that asks for changes first could otherwise pass
    // over the new column.
    setDirty();
    return S_OK;
  }

  HRESULT put_NameString(const wchar_t*) override { return S_FALSE; }
  HRESULT get_NameString(BSTR* text) override { return answerText(kInfo.name, text); }
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    const ComPtr<ValueTableType> type = make<ValueTableType>();
    for (const Column& column : columns_) {
      ComPtr<IUnknown> opened;
      // The document's release did not know it. Values have lost the column, too.
      if (!column.type) continue;
      // Unlike a missing type, a type that is there but fails to open fails the whole table.
      RETURN_IF_FAILED(column.type->Open(opened.out()));
      RETURN_IF_FAILED(type->AddDataType(query<IGPDataType>(opened).get(), column.displayName, column.width,
                                         column.control.get()));
    }
    return ComPtr<IUnknown>(type->unknown()).copyTo(object);
  }

  // The count comes first, then type, display name, width and control for each column. loadState
  // depends on this order and on the 32-bit numbers.
  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(columns_.size())));
    for (const Column& column : columns_) {
      RETURN_IF_FAILED(SaveObject(column.type.get(), stream, true));
      RETURN_IF_FAILED(WriteString(stream, column.displayName));
      RETURN_IF_FAILED(KelStreamWrite(stream, column.width));
      RETURN_IF_FAILED(SaveObject(column.control.get(), stream, true));
    }
    return S_OK;
  }
  HRESULT loadState(IStream* stream) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    for (std::uint32_t i = 0; i < count; ++i) {
      // A new column for each turn, so nothing of the one before remains in it.
      Column column;
      RETURN_IF_FAILED(LoadObject(column.type, stream));
      RETURN_IF_FAILED(ReadString(stream, column.displayName));
      RETURN_IF_FAILED(KelStreamRead(stream, &column.width));
      RETURN_IF_FAILED(LoadObject(column.control, stream));
      columns_.push_back(std::move(column));
    }
    return S_OK;
  }
  bool hasSameState(const ValueTableTypeName& other) const {
    return columns_.size() == other.columns_.size();
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"GPValueTableTypeName"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    for (const Column& column : columns_) {
      RETURN_IF_FAILED(data->AddObject(L"GPDataTypeName", column.type.get()));
      Variant control;
      // The control is optional: without one, or if its value cannot be read, the element is left
      // out, and Deserialize then leaves the column's control null.
      if (column.control && SUCCEEDED(column.control->get_Value(control.out())))
        RETURN_IF_FAILED(data->AddText(L"ControlCLSID", control.text()));
      RETURN_IF_FAILED(data->AddText(L"DisplayName", column.displayName));
      // Has to be the last element of a column, because Deserialize closes the column when it
      // meets the width.
      RETURN_IF_FAILED(data->AddInteger(L"Width", column.width));
    }
    return S_OK;
  }
  // The width ends a column.
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    columns_.clear();
    Column column;
    // Starts as true so that a table without any columns can be read.
    bool whole = true;
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IUnknown> type;
      BString name, text;
      RETURN_IF_FAILED(data->GetName(i, name.out()));
      // Tells whether the latest element closed a column. After type, display name and width it is
      // true; if another display name followed as the last element, it would be false and the
      // reading would fail.
      whole = name == L"Width";
      if (name == L"GPDataTypeName") {
        RETURN_IF_FAILED(data->GetObject(i, c_xml_ns_qiro, L"GPDataTypeName", type.out()));
        column.type = query<IName>(type);
      } else if (name == L"DisplayName") {
        RETURN_IF_FAILED(data->GetText(i, text.out()));
        column.displayName = text.c_str();
      } else if (name == L"ControlCLSID") {
        RETURN_IF_FAILED(data->GetText(i, text.out()));
        // The object must exist before it can take the id from the text; the null id is only its
        // starting value.
        column.control = makeUid(CLSID_NULL);
        RETURN_IF_FAILED(column.control->put_Value(Variant(text)));
      } else if (whole) {
        RETURN_IF_FAILED(data->GetInteger(i, &column.width));
        // Stores the column and leaves an empty one behind. Without that, a column with no
        // ControlCLSID would inherit the control of the one before.
        columns_.push_back(std::exchange(column, Column()));
      }
    }
    return whole ? S_OK : E_FAIL;
  }

 private:
  // One column; type and control may be null, and the position in the vector is the position in
  // the table.
  struct Column {
    ComPtr<IName> type;
    String displayName;
    std::int32_t width = 0;
    ComPtr<IUID> control;
  };
  std::vector<Column> columns_;
};

const ClassRegistration typeClass =
    registerClass<ValueTableType>(CLSID_GPValueTableType, L"qiro.GPValueTableType");
const ClassRegistration nameClass =
    registerClass<ValueTableTypeName>(CLSID_GPValueTableTypeName, L"qiro.GPValueTableTypeName");
// Has to match the name given to SetTypeName in Serialize.
const XmlTypeRegistration nameXml(L"GPValueTableTypeName", CLSID_GPValueTableTypeName);

}  // namespace
}  // namespace qiro
