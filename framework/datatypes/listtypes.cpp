#include "framework/datatypes/listtypes.h"

#include <vector>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/domain.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/messages.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

constexpr CLSID kDataTypeName = "{C2D5A1F0-9C0B-4A53-9D2B-7E0A5F6B1C10}"_guid;
constexpr DataTypeInfo kList{L"GPMultiValue", L"Multivalue", CLSID_GPMultiValue, CLSID_GPMultiValueType};
constexpr DataTypeInfo kChoice{L"GPComposite", L"Composite", CLSID_GPVariant, CLSID_GPCompositeDataType};

HRESULT answerNameOf(const String& text, IName** name) {
  const auto made = create<IName>(kDataTypeName);
  if (!made) return E_FAIL;
  RETURN_IF_FAILED(made->put_NameString(text));
  return made.copyTo(name);
}

// The member types of a stored name: what stands between its parentheses.
String storedNameOf(IGPDataType* type) {
  ComPtr<IName> name;
  BString text;
  if (type && SUCCEEDED(type->get_FullName(name.out())) && name) name->get_NameString(text.out());
  return text.c_str();
}

class ListType final : public Object<GPDataType, IGPMultiValueType> {
 public:
  ListType() : Object(kList) {}

  HRESULT get_MemberDataType(IGPDataType** type) override { return member_.copyTo(type); }
  HRESULT putref_MemberDataType(IGPDataType* type) override { return member_ = type, S_OK; }
  HRESULT get_FullName(IName** name) override {
    return answerNameOf(
        member_ ? String(kList.name) + L"(" + storedNameOf(member_.get()) + L")" : String(kList.name), name);
  }
  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
    if (!list) return E_FAIL;
    list->putref_MemberDataType(member_.get());
    const auto made = query<IGPValue>(list);
    ComPtr<IGPMessage> message;
    if (text && *text) {
      VARIANT_BOOL error = VARIANT_FALSE;
      RETURN_IF_FAILED(made->SetAsText(text, message.out()));
      if (message && SUCCEEDED(message->IsError(&error)) && error) return S_FALSE;
    }
    return made.copyTo(value);
  }

  // Every member is tested; the first that does not fit decides.
  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override {
    ComPtr<IGPValue> plain;
    RETURN_IF_FAILED(UnpackValue(value, plain.out()));
    const auto list = query<IGPMultiValue>(plain);
    if (!member_) return MakeValueErrorMessage(true, plain.get(), message);
    if (!list) return member_->ValidateValue(plain.get(), domain, message);
    std::int32_t count = 0;
    list->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> one;
      RETURN_IF_FAILED(list->get_Value(i, one.out()));
      ComPtr<IGPMessage> answer;
      VARIANT_BOOL error = VARIANT_FALSE;
      const HRESULT hr = member_->ValidateValue(one.get(), domain, answer.out());
      if (answer) answer->IsError(&error);
      if (FAILED(hr) || error) return message ? answer.copyTo(message), hr : hr;
    }
    return MakeValueErrorMessage(true, plain.get(), message);
  }
  HRESULT Assign(IClone* source) override {
    const auto from = query<IGPMultiValueType>(source);
    return from ? (member_.reset(), from->get_MemberDataType(member_.out())) : E_INVALIDARG;
  }

 protected:
  // A list of what its members accept, or a single such value.
  bool AcceptsDataType(IGPDataType* type) override {
    ComPtr<IGPDataType> other(type);
    if (const auto list = query<IGPMultiValueType>(type)) list->get_MemberDataType(other.out());
    if (!member_ || !other) return true;
    ComPtr<IGPMessage> message;
    return member_->ValidateDataType(other.get(), message.out()) == S_OK;
  }

 private:
  ComPtr<IGPDataType> member_;
};

class ChoiceType final : public Object<GPDataType, IGPCompositeDataType> {
 public:
  ChoiceType() : Object(kChoice) {}

  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(types_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_DataType(std::int32_t index, IGPDataType** type) override {
    if (!type) return E_POINTER;
    *type = nullptr;
    if (index < 0 || static_cast<std::size_t>(index) >= types_.size()) return E_INVALIDARG;
    return types_[static_cast<std::size_t>(index)].copyTo(type);
  }
  HRESULT AddDataType(IGPDataType* type) override {
    return type ? (types_.emplace_back(type), S_OK) : E_POINTER;
  }

  HRESULT get_FullName(IName** name) override {
    String members;
    for (const auto& type : types_) {
      if (!members.IsEmpty()) members += L',';
      members += storedNameOf(type.get());
    }
    return answerNameOf(String(kChoice.name) + L"(" + members + L")", name);
  }
  // The first type, in their order, that the text fits.
  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    for (const auto& type : types_) {
      if (type->CreateValue(text, value) == S_OK && *value) return S_OK;
    }
    return S_FALSE;
  }
  HRESULT ValidateDataType(IGPDataType* type, IGPMessage** message) override {
    if (!type) return E_POINTER;
    return MakeDataTypeErrorMessage(
        anyFits([&](IGPDataType* own, IGPMessage** m) { return own->ValidateDataType(type, m); }), type,
        message);
  }
  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override {
    return MakeValueErrorMessage(
        anyFits([&](IGPDataType* own, IGPMessage** m) { return own->ValidateValue(value, domain, m); }),
        value, message);
  }
  HRESULT Assign(IClone* source) override {
    const auto* const from = dynamic_cast<ChoiceType*>(source);
    return from ? (types_ = from->types_, S_OK) : E_INVALIDARG;
  }

 private:
  template <class Test>
  bool anyFits(Test test) const {
    for (const auto& type : types_) {
      ComPtr<IGPMessage> message;
      VARIANT_BOOL error = VARIANT_FALSE;
      const HRESULT hr = test(type.get(), message.out());
      if (message) message->IsError(&error);
      if (hr == S_OK && !error) return true;
    }
    return types_.empty();
  }

  std::vector<ComPtr<IGPDataType>> types_;
};

// The names between the parentheses, split at the commas that stand outside of inner ones.
std::vector<String> membersOf(const String& name) {
  std::vector<String> members;
  const int open = name.Find(L'(');
  if (open < 0 || name.GetAt(name.GetLength() - 1) != L')') return members;
  int depth = 0, start = open + 1;
  for (int i = start; i < name.GetLength(); ++i) {
    const wchar_t c = name.GetAt(i);
    if (depth == 0 && (c == L',' || i == name.GetLength() - 1)) {
      if (i > start) members.push_back(name.Mid(start, i - start));
      start = i + 1;
    }
    depth += c == L'(' ? 1 : c == L')' ? -1 : 0;
  }
  return members;
}

const ClassRegistration listClass = registerClass<ListType>(CLSID_GPMultiValueType, L"qiro.GPMultiValueType");
const ClassRegistration choiceClass =
    registerClass<ChoiceType>(CLSID_GPCompositeDataType, L"qiro.GPCompositeDataType");

}  // namespace

ComPtr<IGPDataType> listTypeByName(const wchar_t* text) {
  const String name(text);
  const int open = name.Find(L'(');
  const String kind = open < 0 ? name : name.Left(open);
  const bool isList = kind.CompareNoCase(kList.name) == 0;
  // A name deeper than any real type is an attack on the stack.
  if ((!isList && kind.CompareNoCase(kChoice.name) != 0) || name.GetLength() > 2000) return nullptr;

  const auto list = isList ? make<ListType>() : nullptr;
  const auto choice = isList ? nullptr : make<ChoiceType>();
  for (const String& member : membersOf(name)) {
    const auto type = dataTypeByName(member);
    if (!type) return nullptr;
    if (list) list->putref_MemberDataType(type.get());
    if (choice) choice->AddDataType(type.get());
  }
  return list ? ComPtr<IGPDataType>(list) : ComPtr<IGPDataType>(choice);
}

}  // namespace qiro
