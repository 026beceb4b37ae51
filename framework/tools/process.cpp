// A tool with its own parameters and settings, ready to run, to keep, or to be handed to another process.
// What is stored is the tool's name and the values: whoever loads it finds the tool among its own.
#include "framework/tools/toolboxes.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/gp/result.h"
#include "platform/objects/persistent.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class Process final
    : public Object<IMdProcess, IMdProcessMessages, PersistentValue<Process, CLSID_MdProcess>> {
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

  HRESULT saveState(IStream* stream) {
    BString name, alias;
    ComPtr<IGPToolbox> toolbox;
    if (!tool_) return E_FAIL;
    RETURN_IF_FAILED(tool_->get_Name(name.out()));
    tool_->get_Toolbox(toolbox.out());
    if (toolbox) toolbox->get_Alias(alias.out());
    RETURN_IF_FAILED(WriteString(
        stream, alias.IsEmpty() ? String(name.c_str()) : String(name.c_str()) + L"_" + alias.c_str()));
    RETURN_IF_FAILED(SaveObject(environments_.get(), stream, false));
    RETURN_IF_FAILED(KelStreamWrite(stream, countOf(parameters_.get())));
    for (const auto& parameter : elementsOf<IGPParameter>(parameters_)) {
      ComPtr<IGPValue> value;
      VARIANT_BOOL altered = VARIANT_FALSE;
      parameter->get_Value(value.out());
      parameter->get_Altered(&altered);
      RETURN_IF_FAILED(KelStreamWrite(stream, altered));
      RETURN_IF_FAILED(SaveObject(value.get(), stream, false));
    }
    return S_OK;
  }
  HRESULT loadState(IStream* stream, short) {
    String name;
    std::int32_t count = 0;
    RETURN_IF_FAILED(ReadString(stream, name));
    RETURN_IF_FAILED(LoadObject(environments_, stream));
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    const auto tool = findTool(name, L"");
    if (!tool) return reportError(E_FAIL, L"There is no tool '" + name.str() + L"' here.");
    RETURN_IF_FAILED(putref_Tool(tool.get()));
    if (count != countOf(parameters_.get()))
      return reportError(E_FAIL, L"The tool '" + name.str() + L"' has other parameters here.");
    for (const auto& parameter : elementsOf<IGPParameterEdit>(parameters_)) {
      ComPtr<IGPValue> value;
      VARIANT_BOOL altered = VARIANT_FALSE;
      RETURN_IF_FAILED(KelStreamRead(stream, &altered));
      RETURN_IF_FAILED(LoadObject(value, stream));
      RETURN_IF_FAILED(parameter->putref_Value(value.get()));
      RETURN_IF_FAILED(parameter->put_Altered(altered));
    }
    return S_OK;
  }
  bool hasSameState(const Process& other) const {
    return tool_ == other.tool_ && parameters_ == other.parameters_;
  }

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
