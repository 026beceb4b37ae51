// A parameter as a service describes it to its clients.
#include "platform/gp/servicevalues.h"
#include "platform/objects/memberobject.h"

namespace qiro {
namespace {

// Keeps the description of one parameter and hands it out field by field. The accessors and list()
// work on the same fields, so a value put through the interface is also what the listed member
// holds. The accessors check nothing against one another: a choice list, a data type and a value
// are stored as given.
class ParameterInfo final
    : public Object<IGPParameterInfo, MemberObject<ParameterInfo, CLSID_GPParameterInfo>> {
 public:
  static constexpr const wchar_t* kXmlName = L"GPParameterInfo";
  // The names here are what others know the fields by, and some differ: type_ goes as
  // ParameterType, choices_ as ChoiceList. A new field needs a line here too, or users of the list
  // miss it.
  void list(Members& members) {
    members.emplace_back(L"Name", name_);
    members.emplace_back(L"DisplayName", displayName_);
    members.emplace_back(L"Category", category_);
    members.emplace_back(L"DataType", dataType_);
    members.emplace_back(L"Direction", direction_);
    members.emplace_back(L"ParameterType", type_);
    members.emplace_back(L"ChoiceList", choices_);
    members.emplace_back(L"Value", value_);
  }

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return put(name_, name); }
  HRESULT get_DisplayName(BSTR* name) override { return answerText(displayName_.view(), name); }
  HRESULT put_DisplayName(const wchar_t* name) override { return put(displayName_, name); }
  HRESULT get_Category(BSTR* category) override { return answerText(category_.view(), category); }
  HRESULT put_Category(const wchar_t* category) override { return put(category_, category); }
  HRESULT get_DataType(BSTR* name) override { return answerText(dataType_.view(), name); }
  HRESULT put_DataType(const wchar_t* name) override { return put(dataType_, name); }
  HRESULT get_Direction(qiroGPParameterDirection* out) override { return answerValue(direction_, out); }
  HRESULT put_Direction(qiroGPParameterDirection direction) override { return put(direction_, direction); }
  HRESULT get_ParameterType(qiroGPParameterType* type) override { return answerValue(type_, type); }
  HRESULT put_ParameterType(qiroGPParameterType type) override { return put(type_, type); }
  // Hands out the list itself, not a copy, so changes made through the pointer show up in this
  // parameter.
  HRESULT get_ChoiceList(IStringArray** choices) override { return choices_.copyTo(choices); }
  HRESULT putref_ChoiceList(IStringArray* choices) override { return put(choices_, choices); }
  HRESULT get_Value(IGPValue** value) override { return value_.copyTo(value); }
  HRESULT putref_Value(IGPValue* value) override { return put(value_, value); }

 private:
  String name_, displayName_, category_, dataType_;
  // Held as 32-bit integers, not as the enumerations. A new parameter is a required input until
  // told otherwise.
  std::int32_t direction_ = qiroGPParameterDirectionInput, type_ = qiroGPParameterTypeRequired;
  ComPtr<IStringArray> choices_;
  ComPtr<IGPValue> value_;
};
const MemberClass<ParameterInfo> infoClass;

}  // namespace
}  // namespace qiro
