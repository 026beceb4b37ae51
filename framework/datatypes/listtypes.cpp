/*
 * Turns names such as "GPMultiValue(Field)" into list, choice and table types, and turns lists and
 * choices back into names for storage. listTypeByName splits the text, resolves each member
 * through dataTypeByName and hands the results to one of two builders. The way back starts at
 * get_FullName, where answerListName answers either a plain text name or a ListTypeName that
 * carries the member names. Opening a ListTypeName ends in the same builder, makeListType. A list
 * or choice without members accepts anything, and several steps rely on that.
 */
#include "framework/datatypes/listtypes.h"

#include <algorithm>
#include <vector>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/domain.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/messages.h"
#include "platform/gp/tables.h"
#include "platform/objects/persistent.h"
#include "platform/text/bstring.h"
#include "platform/xml/xmlserialize.h"
#include "qiro/values/clonecompare.h"

namespace qiro {

// PersistentValue and both registrations below use this one id. It has to differ from
// kDataTypeName, because answerListName compares class ids to find members that text alone cannot
// restore.
inline constexpr CLSID CLSID_ListTypeName = "{C2D5A1F0-9C0B-4A53-9D2B-7E0A5F6B1C11}"_guid;

namespace {

// The class of names that hold nothing but a text; answerListName creates one and fills it through
// put_NameString.
constexpr CLSID kDataTypeName = "{C2D5A1F0-9C0B-4A53-9D2B-7E0A5F6B1C10}"_guid;
constexpr DataTypeInfo kList{L"GPMultiValue", L"Multivalue", CLSID_GPMultiValue, CLSID_GPMultiValueType};
constexpr DataTypeInfo kChoice{L"GPComposite", L"Composite", CLSID_GPVariant, CLSID_GPCompositeDataType};

using TypeList = std::vector<ComPtr<IGPDataType>>;
// Declared early because ListTypeName::Open needs it, while its body needs ListType and
// ChoiceType, which come later.
ComPtr<IGPDataType> makeListType(bool isList, const TypeList& members);

// Stands for a list or a choice whose members are more than their names, as value tables with their columns
// are.
class ListTypeName final : public Object<IName, IGPDataTypeName,
                                         PersistentValue<ListTypeName, CLSID_ListTypeName>, IXMLSerialize> {
 public:
  ListTypeName() = default;
  ListTypeName(String text, bool isList, std::vector<ComPtr<IName>> members)
      : text_(std::move(text)), isList_(isList), members_(std::move(members)) {}

  // The text is derived from the members, so a new one is declined; S_FALSE does so without
  // counting as a failure.
  HRESULT put_NameString(const wchar_t*) override { return S_FALSE; }
  HRESULT get_NameString(BSTR* text) override { return answerText(text_.view(), text); }
  // Opens the member names in order and builds the type from the results. A null name gives a null
  // type, which makeListType tolerates; a name that fails to open fails the whole call, and the
  // caller's pointer is null by then.
  HRESULT Open(IUnknown** object) override {
    if (!object) return E_POINTER;
    *object = nullptr;
    TypeList types;
    for (const auto& name : members_) {
      ComPtr<IUnknown> type;
      if (name) RETURN_IF_FAILED(name->Open(type.out()));
      types.push_back(query<IGPDataType>(type));
    }
    return query<IUnknown>(makeListType(isList_, types)).copyTo(object);
  }

  // Text, one byte for the kind, a 32-bit count, then the members. loadState reads the same order
  // and widths, so a change here must be made there too, and documents already saved would no
  // longer match.
  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(WriteString(stream, text_));
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint8_t>(isList_)));
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(members_.size())));
    for (const auto& member : members_) RETURN_IF_FAILED(SaveObject(member.get(), stream, true));
    return S_OK;
  }
  HRESULT loadState(IStream* stream) {
    std::uint8_t isList = 0;
    std::uint32_t count = 0;
    RETURN_IF_FAILED(ReadString(stream, text_));
    RETURN_IF_FAILED(KelStreamRead(stream, &isList));
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    isList_ = isList != 0;
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<IName> member;
      RETURN_IF_FAILED(LoadObject(member, stream));
      members_.push_back(member);  // null for a type that the document's release did not know
    }
    return S_OK;
  }
  bool hasSameState(const ListTypeName& other) const { return text_ == other.text_; }

  // Name and IsList must stay the first two elements, because Deserialize finds them by position
  // and takes all that follows as members.
  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"GPListTypeName"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    RETURN_IF_FAILED(data->AddText(L"Name", text_));
    RETURN_IF_FAILED(data->AddBoolean(L"IsList", isList_ ? VARIANT_TRUE : VARIANT_FALSE));
    for (const auto& member : members_) RETURN_IF_FAILED(data->AddObject(L"GPDataTypeName", member.get()));
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    std::int32_t count = 0;
    VARIANT_BOOL isList = VARIANT_FALSE;
    BString text;
    RETURN_IF_FAILED(data->get_Count(&count));
    // Name and IsList are required, members are not: a count of 2 is a type without members, and 3
    // is a list with its one member type.
    if (count < 2) return E_FAIL;
    RETURN_IF_FAILED(data->GetText(0, text.out()));
    RETURN_IF_FAILED(data->GetBoolean(1, &isList));
    text_ = text.c_str(), isList_ = isList != VARIANT_FALSE;
    members_.clear();
    for (std::int32_t i = 2; i < count; ++i) {
      ComPtr<IUnknown> member;
      RETURN_IF_FAILED(data->GetObject(i, c_xml_ns_qiro, L"GPDataTypeName", member.out()));
      // One element that is no name fails the whole reading.
      if (!query<IName>(member)) return E_FAIL;
      members_.push_back(query<IName>(member));
    }
    return S_OK;
  }

 private:
  String text_;
  bool isList_ = false;
  std::vector<ComPtr<IName>> members_;
};

// "GPMultiValue(Field)". Members that their names tell whole are kept in the text alone.
HRESULT answerListName(const DataTypeInfo& info, const TypeList& types, IName** answer) {
  String members;
  std::vector<ComPtr<IName>> names;
  bool isPlain = true;
  // For a choice of DETable and DEFeatureClass the first turn adds "DETable" and the second
  // ",DEFeatureClass", which gives "GPComposite(DETable,DEFeatureClass)". A type that is null or
  // gives no name is left out of both the text and the names.
  for (const auto& type : types) {
    ComPtr<IName> name;
    BString text;
    CLSID kind;
    if (!type || FAILED(type->get_FullName(name.out())) || !name) continue;
    name->get_NameString(text.out());
    members += names.empty() ? String(text.c_str()) : String(L",") + text.c_str();
    const auto stored = query<IPersistStream>(name);
    // One member of another name class is enough to make the whole name not plain. This carries
    // outward: a list that holds such a type gets a ListTypeName itself, and so does a choice
    // around that list.
    isPlain = isPlain && stored && SUCCEEDED(stored->GetClassID(&kind)) && kind == kDataTypeName;
    names.push_back(name);
  }
  // Without members the bare name remains, "GPMultiValue" and not "GPMultiValue()".
  const String text = names.empty() ? String(info.name) : String(info.name) + L"(" + members + L")";
  if (!isPlain) {
    const bool isList = info.typeClass == CLSID_GPMultiValueType;
    return ComPtr<IName>(make<ListTypeName>(text, isList, names)).copyTo(answer);
  }
  const auto made = create<IName>(kDataTypeName);
  if (!made) return E_FAIL;
  RETURN_IF_FAILED(made->put_NameString(text));
  return made.copyTo(answer);
}

// A list type with a single member type. While that is null, the list takes members of any type.
class ListType final : public Object<GPDataType, IGPMultiValueType> {
 public:
  ListType() : Object(kList) {}

  HRESULT get_MemberDataType(IGPDataType** type) override { return member_.copyTo(type); }
  // Replaces the earlier member type; null takes the restriction away.
  HRESULT putref_MemberDataType(IGPDataType* type) override { return member_ = type, S_OK; }
  HRESULT get_FullName(IName** name) override {
    return answerListName(kList, member_ ? TypeList{member_} : TypeList{}, name);
  }
  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
    if (!list) return E_FAIL;
    // The list gets its member type before its text, so that SetAsText finds it in place.
    list->putref_MemberDataType(member_.get());
    const auto made = query<IGPValue>(list);
    ComPtr<IGPMessage> message;
    if (text && *text) {
      VARIANT_BOOL error = VARIANT_FALSE;
      RETURN_IF_FAILED(made->SetAsText(text, message.out()));
      // A refused text is no failure: the answer is S_FALSE and the value stays null, which
      // ChoiceType::CreateValue takes as the sign to try its next type. A null or empty text skips
      // all this and gives the new list as it is.
      if (message && SUCCEEDED(message->IsError(&error)) && error) return S_FALSE;
    }
    return made.copyTo(value);
  }

  // Every member is tested; the first that does not fit decides.
  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override {
    ComPtr<IGPValue> plain;
    RETURN_IF_FAILED(UnpackValue(value, plain.out()));
    const auto list = query<IGPMultiValue>(plain);
    // Without a member type there is nothing to test against, so any value passes.
    if (!member_) return MakeValueErrorMessage(true, plain.get(), message);
    // A value that is not a list is tested as if it were the one member.
    if (!list) return member_->ValidateValue(plain.get(), domain, message);
    std::int32_t count = 0;
    RETURN_IF_FAILED(list->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> one;
      RETURN_IF_FAILED(list->get_Value(i, one.out()));
      ComPtr<IGPMessage> answer;
      VARIANT_BOOL error = VARIANT_FALSE;
      const HRESULT hr = member_->ValidateValue(one.get(), domain, answer.out());
      if (answer) answer->IsError(&error);
      // If the third of five members fails, the last two are not looked at. The member's own
      // result and message are passed on, and the message may carry the error even when the result
      // is a success. Callers may pass no place for the message.
      if (FAILED(hr) || error) return message ? answer.copyTo(message), hr : hr;
    }
    // Reached when all members fit, and also for an empty list.
    return MakeValueErrorMessage(true, plain.get(), message);
  }
  HRESULT Assign(IClone* source) override {
    const auto from = query<IGPMultiValueType>(source);
    return from ? (member_.reset(), from->get_MemberDataType(member_.out())) : E_INVALIDARG;
  }
  // Only another ListType can be equal; the cast gives null for a different class and for a null
  // argument.
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    const auto* const that = dynamic_cast<ListType*>(other);
    return answerBool(that && !AreClonesDifferent(member_, that->member_), equal);
  }

 protected:
  // A list of what its members accept, or a single such value.
  bool AcceptsDataType(IGPDataType* type) override {
    ComPtr<IGPDataType> other(type);
    // For "GPMultiValue(Field)" the question becomes whether Field is accepted, so a list and a
    // single value are judged alike. If either side has no member type, the answer is yes.
    if (const auto list = query<IGPMultiValueType>(type)) list->get_MemberDataType(other.out());
    if (!member_ || !other) return true;
    ComPtr<IGPMessage> message;
    return member_->ValidateDataType(other.get(), message.out()) == S_OK;
  }

 private:
  ComPtr<IGPDataType> member_;
};

// Holds its types in the order in which they were added. The order matters: CreateValue tries them
// from the front, and IsEqual compares them pair by pair.
class ChoiceType final : public Object<GPDataType, IGPCompositeDataType> {
 public:
  ChoiceType() : Object(kChoice) {}

  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(types_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_DataType(std::int32_t index, IGPDataType** type) override {
    if (!type) return E_POINTER;
    *type = nullptr;
    // The negative case has to be ruled out first, since the cast would turn it into a huge
    // unsigned number.
    if (index < 0 || static_cast<std::size_t>(index) >= types_.size()) return E_INVALIDARG;
    return types_[static_cast<std::size_t>(index)].copyTo(type);
  }
  HRESULT AddDataType(IGPDataType* type) override {
    return type ? (types_.emplace_back(type), S_OK) : E_POINTER;
  }

  HRESULT get_FullName(IName** name) override { return answerListName(kChoice, types_, name); }
  // The first type, in their order, that the text fits.
  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    for (const auto& type : types_) {
      // Both tests are needed: S_FALSE means that the text did not fit, and S_OK counts only with
      // a value. Failures are passed over in the same way, so one type cannot stop the search.
      if (type->CreateValue(text, value) == S_OK && *value) return S_OK;
    }
    return S_FALSE;
  }
  HRESULT ValidateDataType(IGPDataType* type, IGPMessage** message) override {
    if (!type) return E_POINTER;
    // The messages of the single types are dropped in anyFits; the caller gets one message for the
    // choice as a whole.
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
    // Copies the pointers, so both choices share the same member type objects.
    const auto* const from = dynamic_cast<ChoiceType*>(source);
    return from ? (types_ = from->types_, S_OK) : E_INVALIDARG;
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    const auto* const that = dynamic_cast<ChoiceType*>(other);
    // With both ends given, std::equal also finds different lengths unequal. The same types in
    // another order are unequal too.
    return answerBool(
        that && std::equal(types_.begin(), types_.end(), that->types_.begin(), that->types_.end(),
                           [](const auto& a, const auto& b) { return !AreClonesDifferent(a, b); }),
        equal);
  }

 private:
  template <class Test>
  bool anyFits(Test test) const {
    for (const auto& type : types_) {
      ComPtr<IGPMessage> message;
      VARIANT_BOOL error = VARIANT_FALSE;
      const HRESULT hr = test(type.get(), message.out());
      if (message) message->IsError(&error);
      // A type fits only with a plain S_OK and no error in its message; S_FALSE counts as a
      // refusal.
      if (hr == S_OK && !error) return true;
    }
    // After a loop in which nothing fitted this is false. It is true only for a choice without
    // types, which accepts everything.
    return types_.empty();
  }

  TypeList types_;
};

// A list keeps only the last of several members, because each call replaces the one before. A null
// member leaves a list open to any type, while a choice refuses it and goes on without it.
ComPtr<IGPDataType> makeListType(bool isList, const TypeList& members) {
  const auto list = isList ? make<ListType>() : nullptr;
  const auto choice = isList ? nullptr : make<ChoiceType>();
  for (const auto& type : members) {
    if (list) list->putref_MemberDataType(type.get());
    if (choice) choice->AddDataType(type.get());
  }
  return list ? ComPtr<IGPDataType>(list) : ComPtr<IGPDataType>(choice);
}

// Each column takes the display name of its type as its heading, with width 0 and no control. A
// single column that cannot be added gives up the table.
ComPtr<IGPDataType> makeTableType(const TypeList& columns) {
  const auto table = create<IGPValueTableType>(CLSID_GPValueTableType);
  for (const auto& type : columns) {
    BString name;
    if (!table || FAILED(type->get_DisplayName(name.out())) ||
        FAILED(table->AddDataType(type.get(), name, 0, nullptr)))
      return nullptr;
  }
  return query<IGPDataType>(table);
}

// The names between the parentheses, split at the commas that stand outside of inner ones.
std::vector<String> membersOf(const String& name) {
  std::vector<String> members;
  const int open = name.Find(L'(');
  if (open < 0 || name.GetAt(name.GetLength() - 1) != L')') return members;
  int depth = 0, start = open + 1;
  for (int i = start; i < name.GetLength(); ++i) {
    const wchar_t c = name.GetAt(i);
    // Tested before the depth changes, so an inner ")" is still seen at depth 1 and does not
    // split. In "GPComposite(GPMultiValue(Field),DETable)" the comma at 31 ends the 19 characters
    // from 12 on, "GPMultiValue(Field)", and the last ")" at 39 ends "DETable".
    if (depth == 0 && (c == L',' || i == name.GetLength() - 1)) {
      // Empty places are skipped, so "GPMultiValue()" has no members.
      if (i > start) members.push_back(name.Mid(start, i - start));
      start = i + 1;
    }
    depth += c == L'(' ? 1 : c == L')' ? -1 : 0;
  }
  return members;
}

const ClassRegistration listClass = registerClass<ListType>(CLSID_GPMultiValueType, L"qiro.GPMultiValueType");
const ClassRegistration nameClass = registerClass<ListTypeName>(CLSID_ListTypeName, L"qiro.GPListTypeName");
// Must be the name that Serialize passes to SetTypeName.
const XmlTypeRegistration nameXml(L"GPListTypeName", CLSID_ListTypeName);
const ClassRegistration choiceClass =
    registerClass<ChoiceType>(CLSID_GPCompositeDataType, L"qiro.GPCompositeDataType");

}  // namespace

ComPtr<IGPDataType> listTypeByName(const wchar_t* text) {
  const String name(text);
  const int open = name.Find(L'(');
  const String kind = open < 0 ? name : name.Left(open);
  // Upper and lower case are treated alike. Each level of nesting takes at least the 13 characters
  // of "GPComposite()", so the limit of 2000 below allows about 153 levels.
  const bool isList = kind.CompareNoCase(kList.name) == 0, isTable = kind.CompareNoCase(L"GPValueTable") == 0;
  // A name deeper than any real type is an attack on the stack.
  if ((!isList && !isTable && kind.CompareNoCase(kChoice.name) != 0) || name.GetLength() > 2000)
    return nullptr;

  TypeList types;
  for (const String& member : membersOf(name)) {
    types.push_back(dataTypeByName(member));
    // One unknown member makes the whole name unknown, rather than giving a type that accepts more
    // or less than the name says.
    if (!types.back()) return nullptr;
  }
  return isTable ? makeTableType(types) : makeListType(isList, types);
}

}  // namespace qiro
