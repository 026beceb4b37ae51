/*
 * Looks data types up by name through the registered factories and holds the behaviour that types
 * share: describing themselves from one record, making values from text and testing what they are
 * given. A value is first unpacked from its parameter or variable, then put to the virtual
 * AcceptsValue, and last to the domain if there is one. Refusals come back as S_FALSE, which COM
 * counts as success, so callers have to compare with S_OK or read the message.
 */
#include "platform/gp/gpdatatype.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/moreclasses.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/environment.h"
#include "platform/gp/messages.h"
#include "platform/gp/parameter.h"
#include "platform/objects/persistent.h"
#include "platform/text/told.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

inline constexpr CLSID CLSID_GPDataTypeName = "{C2D5A1F0-9C0B-4A53-9D2B-7E0A5F6B1C10}"_guid;

namespace {

constexpr std::int32_t kWrongValue = 1;  // the catalogue's "wrong type or value"

// Stands for a data type in streams and documents; opens to it by name.
class DataTypeName final : public Object<IName, IGPDataTypeName,
                                         PersistentValue<DataTypeName, CLSID_GPDataTypeName>, IXMLSerialize> {
 public:
  DataTypeName() = default;
  explicit DataTypeName(String name) : name_(std::move(name)) {}
  HRESULT put_NameString(const wchar_t* text) override { return name_ = text, S_OK; }
  HRESULT get_NameString(BSTR* text) override { return answerText(name_.view(), text); }
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    // The lookup runs at each Open, so a name can be held and stored while no factory knows its
    // type.
    const auto type = dataTypeByName(name_);
    return type ? ComPtr<IUnknown>(type).copyTo(object) : E_FAIL;
  }
  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"GPDataTypeName"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    return data->AddText(L"Name", name_);
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::int32_t index = -1;
    BString name;
    if (data->Find(L"Name", &index) != S_OK) return E_FAIL;
    RETURN_IF_FAILED(data->GetText(index, name.out()));
    name_ = name.c_str();
    return S_OK;
  }
  HRESULT saveState(IStream* stream) { return WriteString(stream, name_); }
  HRESULT loadState(IStream* stream) { return ReadString(stream, name_); }
  bool hasSameState(const DataTypeName& other) const { return name_ == other.name_; }

 private:
  String name_;
};

const ClassRegistration nameClass = registerClass<DataTypeName>(CLSID_GPDataTypeName, L"qiro.GPDataTypeName");
const XmlTypeRegistration nameXml(L"GPDataTypeName", CLSID_GPDataTypeName);

// Gives a verdict twice: as return code, and as a message where the caller has a place for one. A
// valid verdict also gets a message object, left as created, so even that answers E_FAIL when none
// can be made.
HRESULT answerMessage(bool valid, IGPMessage** message) {
  if (message) {
    *message = nullptr;
    const auto made = create<IGPMessage>(CLSID_GPMessage);
    if (!made) return E_FAIL;
    if (!valid) query<IGPMessageInit>(made)->Initialise(qiroGPMessageTypeError, kWrongValue);
    RETURN_IF_FAILED(made.copyTo(message));
  }
  return valid ? S_OK : S_FALSE;
}

// The first factory that really hands out a type wins; success with a null type goes on to the
// next.
ComPtr<IGPDataType> askFactories(const wchar_t* name) {
  CategoryMgr factories(CATID_GPDataTypeFactories);
  ComPtr<IGPDataTypeFactory> factory;
  while (factories.CreateNext(IGPDataTypeFactory::iid, factory.outVoid())) {
    ComPtr<IGPDataType> type;
    if (SUCCEEDED(factory->GetDataType(name, type.out())) && type) return type;
  }
  return nullptr;
}

}  // namespace

// For "Table" the factories are asked for "Table", then for "DETable". Only when both miss are
// more classes loaded and the same two questions repeated, so a name already known does not pay
// for the loading.
ComPtr<IGPDataType> dataTypeByName(const wchar_t* name) {
  if (!name || !*name) return nullptr;
  const auto ask = [&] {
    const auto type = askFactories(name);
    return type ? type : askFactories(String(L"DE") + name);
  };
  if (auto type = ask()) return type;
  loadMoreClasses();
  return ask();
}

// A missing type sets no limits and takes anything. The error flag starts as false because
// validation may leave no message; then S_OK alone decides, otherwise both have to agree.
bool acceptsValue(IGPDataType* type, IGPValue* value) {
  ComPtr<IGPMessage> message;
  VARIANT_BOOL error = VARIANT_FALSE;
  if (!type) return true;
  const HRESULT hr = type->ValidateValue(value, nullptr, message.out());
  if (message) message->IsError(&error);
  return hr == S_OK && !error;
}

String dataTypeName(IGPDataType* type) { return told(type, &IGPDataType::get_Name); }

// The record is held by pointer, not copied, so it has to outlive the type.
HRESULT GPDataType::get_Name(BSTR* name) { return answerText(info_->name, name); }
HRESULT GPDataType::get_DisplayName(BSTR* name) { return answerText(info_->displayName, name); }
HRESULT GPDataType::get_ControlCLSID(IUID** control) {
  return control ? (*control = nullptr, S_OK) : E_POINTER;
}
HRESULT GPDataType::get_FullName(IName** name) {
  BString text;
  RETURN_IF_FAILED(get_Name(text.out()));
  return ComPtr<IName>(make<DataTypeName>(String(text.view()))).copyTo(name);
}
HRESULT GPDataType::get_HelpFile(BSTR* file) { return answerText({}, file); }
HRESULT GPDataType::get_HelpContext(std::int32_t* context) {
  return context ? (*context = 0, S_OK) : E_POINTER;
}
HRESULT GPDataType::get_MetadataFile(BSTR* file) { return answerText({}, file); }

// Null or empty text gives the value as its class creates it. Text refused through an error
// message gives S_FALSE and a null *value, so a caller who tests SUCCEEDED alone would go on with
// null.
HRESULT GPDataType::CreateValue(const wchar_t* text, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  const auto made = create<IGPValue>(info_->valueClass);
  if (!made) return E_FAIL;
  if (text && *text) {
    ComPtr<IGPMessage> message;
    RETURN_IF_FAILED(answer([&] { return made->SetAsText(text, message.out()); }));  // it may be anybody's
    VARIANT_BOOL error = VARIANT_FALSE;
    if (message && SUCCEEDED(message->IsError(&error)) && error) return S_FALSE;
  }
  return made.copyTo(value);
}

HRESULT GPDataType::ValidateDataType(IGPDataType* type, IGPMessage** message) {
  if (!type) return E_POINTER;
  return MakeDataTypeErrorMessage(AcceptsDataType(type), type, message);
}

HRESULT GPDataType::ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) {
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(UnpackValue(value, plain.out()));
  // Starts as true so that a missing value counts as empty. Empty values pass before type and
  // domain are looked at; whether a value is required is not decided here.
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (plain) plain->IsEmpty(&empty);
  if (empty) return MakeValueErrorMessage(true, plain.get(), message);
  if (!AcceptsValue(plain.get())) return MakeValueErrorMessage(false, plain.get(), message);
  return domain ? domain->MemberOf(plain.get(), message) : MakeValueErrorMessage(true, plain.get(), message);
}

// Unlike ValidateValue this demands a value and a place for the message, and holds an empty value
// to the accepted types as well. A parameter with nothing in it unpacks to null and is refused.
HRESULT GPDataType::ValidateKindOfValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) {
  if (!value || !message) return E_POINTER;
  *message = nullptr;
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(UnpackValue(value, plain.out()));
  const bool valid = plain && AcceptsValue(plain.get());
  return valid && domain ? domain->MemberOf(plain.get(), message)
                         : MakeValueErrorMessage(valid, value, message);
}

// Case does not matter: "gpstring" takes "GPString".
bool GPDataType::AcceptsDataType(IGPDataType* type) {
  return dataTypeName(type).CompareNoCase(dataTypeName(this)) == 0;
}

bool GPDataType::AcceptsValue(IGPValue* value) {
  ComPtr<IGPDataType> type;
  if (FAILED(value->get_DataType(type.out())) || !type) return false;
  return AcceptsDataType(type.get());
}

HRESULT GPDataType::Clone(IClone** clone) {
  if (!clone) return E_POINTER;
  *clone = nullptr;
  // A record without a class id leaves only the factories, so the copy comes from the lookup by
  // name.
  const auto copy = info_->typeClass == CLSID_NULL ? query<IClone>(dataTypeByName(info_->name))
                                                   : create<IClone>(info_->typeClass);
  if (!copy) return E_FAIL;
  RETURN_IF_FAILED(copy->Assign(this));
  return copy.copyTo(clone);
}
// Nothing is copied, since the record is the whole state of the base; a type with state of its own
// has to override this for Clone to carry it over.
HRESULT GPDataType::Assign(IClone* source) { return query<IGPDataType>(source) ? S_OK : E_INVALIDARG; }
HRESULT GPDataType::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!equal) return E_POINTER;
  const auto type = query<IGPDataType>(other);
  *equal = type && dataTypeName(type.get()) == dataTypeName(this) ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}
HRESULT GPDataType::IsIdentical(IClone* other, VARIANT_BOOL* identical) {
  if (!identical) return E_POINTER;
  *identical = isSameObject<IClone, IClone>(this, other) ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}

// A parameter that holds a variable that holds a string takes two rounds; the third finds nothing
// to open and breaks. The limit of 16 ends the loop for variables that hold each other. What can
// be opened is opened, even if it is itself a value.
HRESULT GPDataType::UnpackValue(IUnknown* element, IGPValue** value) {
  if (!value) return E_POINTER;
  ComPtr<IUnknown> current(element);
  // Parameters hold variables, variables hold values: open until nothing is left to open.
  for (int depth = 0; current && depth < 16; ++depth) {
    ComPtr<IGPValue> inner;
    if (const auto variable = query<IGPVariable>(current)) {
      RETURN_IF_FAILED(variable->get_Value(inner.out()));
    } else if (const auto parameter = query<IGPParameter>(current)) {
      RETURN_IF_FAILED(parameter->get_Value(inner.out()));
    } else if (const auto setting = query<IGPEnvironment>(current)) {
      RETURN_IF_FAILED(setting->get_Value(inner.out()));
    } else {
      break;
    }
    current = query<IUnknown>(inner);
  }
  return query<IGPValue>(current).copyTo(value);
}

HRESULT GPDataType::MakeValueErrorMessage(bool valid, IGPValue*, IGPMessage** message) {
  return answerMessage(valid, message);
}
HRESULT GPDataType::MakeDataTypeErrorMessage(bool valid, IGPDataType*, IGPMessage** message) {
  return answerMessage(valid, message);
}

}  // namespace qiro
