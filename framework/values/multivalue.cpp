// A list of values of one type. Text form: the members' texts separated by ";", quoted where they hold
// a separator, a blank or a quote.
#include <vector>

#include "framework/values/pieces.h"
#include "framework/values/textvalue.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/ownwords.h"
#include "platform/gp/parameter.h"
#include "platform/text/streamversion.h"
#include "qiro/values/clonecompare.h"

namespace qiro {
namespace {

// The members are shared pointers, not copies: AddValue and Replace keep the caller's object. None
// of them is ever null, since every way into values_ refuses or skips null, and the methods that
// walk the list rely on that.
class GPMultiValue final : public Object<GPValue, IGPMultiValue> {
 public:
  GPMultiValue() : Object(CLSID_GPMultiValue, L"GPMultiValue") {}

  HRESULT get_DataType(IGPDataType** type) override {
    const HRESULT hr = GPValue::get_DataType(type);
    // The data type that the base answers with is told the member type of this list, so that it
    // describes this list and not just any.
    if (const auto list = type ? query<IGPMultiValueType>(*type) : nullptr)
      list->putref_MemberDataType(member_.get());
    return hr;
  }
  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    return empty ? (*empty = values_.empty() ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
  }
  // The member type stays, so that a text set afterwards is still read with it.
  HRESULT Empty() override { return values_.clear(), GPValue::Empty(); }
  HRESULT GetAsText(BSTR* text) override {
    std::vector<String> records;
    for (const auto& value : values_) {
      BString own;
      RETURN_IF_FAILED(value->GetAsText(own.out()));
      records.push_back(pieceOfText(own.view()));
    }
    return answerText(joinRecords(records).view(), text);
  }
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    if (message) *message = nullptr;
    // New members are built apart and put in place at the end. If the third of five texts is
    // refused, the list still has its old members.
    std::vector<ComPtr<IGPValue>> values;
    for (const String& record : recordsIn(text)) {
      const String own = textOfPiece(record);
      ComPtr<IGPValue> value;
      // Without a member type the texts are read as strings.
      const auto type = member_ ? member_ : dataTypeByName(L"GPString");
      // Anything but S_OK together with a value counts as a refusal, S_FALSE included.
      if (!type || type->CreateValue(own, value.out()) != S_OK || !value) {
        // The type's own words about the refusal are looked for only if the caller wants a
        // message; when there are none, the general answer for a wrong value is given.
        const auto words = message ? ownWordsAgainst(type.get(), own) : nullptr;
        return words ? (words.copyTo(message), S_FALSE) : answerWrongValue(message);
      }
      values.push_back(value);
    }
    values_ = std::move(values);
    SetModified();
    return S_OK;
  }

  HRESULT get_Value(std::int32_t index, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    return isMember(index) ? values_[static_cast<std::size_t>(index)].copyTo(value) : E_INVALIDARG;
  }
  HRESULT AddValue(IGPValue* value) override {
    return value ? (values_.emplace_back(value), SetModified(), S_OK) : E_POINTER;
  }
  HRESULT Replace(std::int32_t index, IGPValue* value) override {
    if (!value) return E_POINTER;
    return isMember(index) ? (values_[static_cast<std::size_t>(index)] = value, SetModified(), S_OK)
                           : E_INVALIDARG;
  }
  HRESULT Remove(std::int32_t index) override {
    // The members behind the removed one move up: after Remove(1) the one at 2 is at 1. A caller
    // that removes several by index should start at the end.
    return isMember(index) ? (values_.erase(values_.begin() + index), SetModified(), S_OK) : E_INVALIDARG;
  }
  HRESULT get_Count(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(values_.size()), S_OK) : E_POINTER;
  }
  HRESULT get_MemberDataType(IGPDataType** type) override { return member_.copyTo(type); }
  // Matters for members that are made from text later on. Those already in the list are neither
  // converted nor checked against the new type.
  HRESULT putref_MemberDataType(IGPDataType* type) override { return member_ = type, S_OK; }

  HRESULT Assign(IClone* source) override {
    if (!source) return E_POINTER;
    const auto* const from = dynamic_cast<GPMultiValue*>(source);
    if (!from) return E_INVALIDARG;
    if (from == this) return S_OK;
    // The copies gather apart, so that a member that cannot be cloned fails the call with this
    // list unchanged.
    std::vector<ComPtr<IGPValue>> values;
    for (const auto& value : from->values_) {
      // The variables of a model are shared.
      const auto copy = query<IGPVariable>(value) ? value : cloneOf(value);
      if (!copy) return E_FAIL;
      values.push_back(copy);
    }
    values_ = std::move(values);
    member_ = from->member_;
    return GPValue::Assign(source);
  }
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override {
    if (!other || !equal) return E_POINTER;
    const auto* const that = dynamic_cast<GPMultiValue*>(other);
    // The order counts: "a;b" and "b;a" are different lists. The sizes are compared first, which
    // keeps the index in the loop valid for both lists.
    bool same = that && that->values_.size() == values_.size() && !AreClonesDifferent(member_, that->member_);
    for (std::size_t i = 0; same && i < values_.size(); ++i)
      same = isEqualObject(values_[i].get(), that->values_[i].get());  // a model's variables are shared
    *equal = same ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }

  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    RETURN_IF_FAILED(WriteVersion(stream));
    RETURN_IF_FAILED(GPValue::Save(stream, clearDirty));
    // The member type is stored by way of its name object, which Load opens to get the type back.
    // The order is version, base, name, count, members, and Load depends on it. Without a member
    // type the name is null, which openMemberType accepts.
    RETURN_IF_FAILED(SaveObject(memberName().get(), stream, clearDirty));
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(values_.size())));
    for (const auto& value : values_) RETURN_IF_FAILED(SaveObject(value.get(), stream, clearDirty));
    return S_OK;
  }
  HRESULT Load(IStream* stream) override {
    std::uint32_t count = 0;
    ComPtr<IName> member;
    RETURN_IF_FAILED(ReadVersion(stream));
    RETURN_IF_FAILED(GPValue::Load(stream));
    RETURN_IF_FAILED(LoadObject(member, stream));
    RETURN_IF_FAILED(openMemberType(member.get()));
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    values_.clear();
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> value;
      RETURN_IF_FAILED(LoadObject(value, stream));
      // Because of the skipped ones the list can end up shorter than the stored count.
      if (value) values_.push_back(value);  // null for one that the document's release did not know
    }
    return S_OK;
  }
  HRESULT Serialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPValue::Serialize(data));
    // The type goes out twice, first as a plain text and then, if it has one, as a name object.
    // Deserialize takes the elements in their order, so the name object has the last word.
    RETURN_IF_FAILED(data->AddText(L"MemberDataType", dataTypeName(member_.get())));
    if (const auto name = memberName()) RETURN_IF_FAILED(data->AddObject(L"GPDataTypeName", name.get()));
    for (const auto& value : values_) RETURN_IF_FAILED(data->AddObject(L"GPValue", value.get()));
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPValue::Deserialize(data));
    std::int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    values_.clear();
    for (std::int32_t i = 0; i < count; ++i) {
      BString name, type;
      ComPtr<IUnknown> value;
      RETURN_IF_FAILED(data->GetName(i, name.out()));
      if (name == L"MemberDataType") {
        RETURN_IF_FAILED(data->GetText(i, type.out()));
        member_ = dataTypeByName(type);
        continue;
      }
      if (name == L"GPDataTypeName") {
        RETURN_IF_FAILED(data->GetObject(i, c_xml_ns_qiro, L"GPDataTypeName", value.out()));
        RETURN_IF_FAILED(openMemberType(query<IName>(value).get()));
        continue;
      }
      // Every element with a name other than the two above is read as a member, and one that holds
      // no value fails the read.
      RETURN_IF_FAILED(data->GetObject(i, c_xml_ns_qiro, L"GPValue", value.out()));
      if (!query<IGPValue>(value)) return E_FAIL;
      values_.push_back(query<IGPValue>(value));
    }
    return S_OK;
  }

 private:
  ComPtr<IName> memberName() const {
    ComPtr<IName> name;
    if (member_) member_->get_FullName(name.out());
    return name;
  }
  // A null name is no error and leaves the list without a member type. A name that does not open
  // ends the call before member_ is touched.
  HRESULT openMemberType(IName* name) {
    ComPtr<IUnknown> type;
    if (name) RETURN_IF_FAILED(name->Open(type.out()));
    member_ = query<IGPDataType>(type);
    return S_OK;
  }
  bool isMember(std::int32_t index) const {
    return index >= 0 && static_cast<std::size_t>(index) < values_.size();
  }

  ComPtr<IGPDataType> member_;
  std::vector<ComPtr<IGPValue>> values_;
};

const ClassRegistration registration = registerClass<GPMultiValue>(CLSID_GPMultiValue, L"qiro.GPMultiValue");
const XmlTypeRegistration xmlType(L"GPMultiValue", CLSID_GPMultiValue);

}  // namespace
}  // namespace qiro
