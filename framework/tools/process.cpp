// A tool with its own parameters, ready to run or to keep.
#include "platform/com/createinstance.h"
#include "platform/gp/result.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class Process final : public Object<IMdProcess, IMdProcessMessages> {
 public:
  HRESULT get_Tool(IGPTool** tool) override { return tool_.copyTo(tool); }
  HRESULT putref_Tool(IGPTool* tool) override {
    tool_ = tool;
    parameters_.reset();
    return tool ? tool->get_ParameterInfo(parameters_.out()) : S_OK;
  }
  HRESULT get_Parameters(IArray** parameters) override { return parameters_.copyTo(parameters); }
  HRESULT GetValue(const wchar_t* name, IGPValue** value) override {
    if (!value) return E_POINTER;
    *value = nullptr;
    const auto parameter = find(name);
    return parameter ? parameter->get_Value(value) : E_INVALIDARG;
  }
  HRESULT PutValue(const wchar_t* name, IGPValue* value) override {
    const auto edit = query<IGPParameterEdit>(find(name));
    if (!edit) return E_INVALIDARG;
    RETURN_IF_FAILED(edit->putref_Value(value));
    return edit->put_Altered(value ? VARIANT_TRUE : VARIANT_FALSE);
  }
  HRESULT get_EnvironmentManager(IGPEnvironmentManager** environments) override {
    return environments_.copyTo(environments);
  }
  HRESULT putref_EnvironmentManager(IGPEnvironmentManager* environments) override {
    return environments_ = environments, S_OK;
  }
  HRESULT get_Messages(IGPMessages** messages) override { return messages_.copyTo(messages); }
  HRESULT putref_Messages(IGPMessages* messages) override { return messages_ = messages, S_OK; }

 private:
  ComPtr<IGPParameter> find(const wchar_t* wanted) const {
    for (const auto& parameter : elementsOf<IGPParameter>(parameters_)) {
      BString name;
      if (parameter && SUCCEEDED(parameter->get_Name(name.out())) && name.CompareNoCase(wanted) == 0)
        return parameter;
    }
    return nullptr;
  }

  ComPtr<IGPTool> tool_;
  ComPtr<IArray> parameters_;
  ComPtr<IGPEnvironmentManager> environments_;
  ComPtr<IGPMessages> messages_;
};

const ClassRegistration registration = registerClass<Process>(CLSID_MdProcess, L"qiro.MdProcess");

}  // namespace
}  // namespace qiro
