#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/utf8.h"
#include "platform/server/messageconnection.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

class RestParameters final : public Object<IRESTParameters> {
 public:
  HRESULT AddText(const wchar_t* name, const wchar_t* value) override { return add(name, Variant(value)); }
  HRESULT AddBoolean(const wchar_t* name, VARIANT_BOOL value) override {
    return add(name, Variant(value ? L"true" : L"false"));
  }
  HRESULT AddLong(const wchar_t* name, std::int32_t value) override { return add(name, Variant(value)); }
  HRESULT AddObject(const wchar_t* name, IJSONObject* value) override { return addJson(name, value); }
  HRESULT AddArray(const wchar_t* name, IJSONArray* value) override { return addJson(name, value); }

  HRESULT get_Count(std::int32_t* count) override { return answerValue(parameters_.size(), count); }
  HRESULT GetParameter(std::int32_t index, BSTR* name, BSTR* value) override {
    if (!name || !value) return E_POINTER;
    if (index < 0 || static_cast<std::size_t>(index) >= parameters_.size()) return E_INVALIDARG;
    return answer([&] {
      const Parameter& parameter = parameters_[static_cast<std::size_t>(index)];
      check(answerText(textOf(parameter.value), value));
      return answerText(parameter.name, name);
    });
  }

 private:
  struct Parameter {
    std::wstring name;
    Variant value;
  };

  static std::wstring textOf(const Variant& value) {
    if (const auto object = query<IJSONObject>(value.object())) return fromUtf8(jsonText(*object));
    if (const auto array = query<IJSONArray>(value.object())) return fromUtf8(jsonText(*array));
    return value.text().str();
  }
  HRESULT addJson(const wchar_t* name, IUnknown* value) {
    return value ? add(name, Variant(value)) : E_POINTER;
  }
  HRESULT add(const wchar_t* name, Variant value) {
    if (!name || !*name) return E_INVALIDARG;
    for (Parameter& parameter : parameters_) {
      if (parameter.name == name) return parameter.value = std::move(value), S_OK;
    }
    parameters_.push_back({name, std::move(value)});
    return S_OK;
  }

  std::vector<Parameter> parameters_;
};
const ClassRegistration registration =
    registerClass<RestParameters>(CLSID_RESTParameters, L"qiro.RESTParameters");

}  // namespace
}  // namespace qiro
