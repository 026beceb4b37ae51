// A tool with its own parameters and settings, ready to run, to keep, or to be handed to another process.
// What is stored is the tool's name, the values and the messages: whoever loads it finds the tool among its
// own.
#include "framework/tools/toolboxes.h"
#include "framework/tools/toolboxfile.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/gp/messages.h"
#include "platform/gp/result.h"
#include "platform/objects/persistent.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class Process final : public Object<IMdProcess, IMdProcessMessages, IMdProcessText,
                                    PersistentValue<Process, CLSID_MdProcess, 2>> {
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

  HRESULT get_Text(BSTR* text) override { return answerText(text_.view(), text); }
  HRESULT put_Text(const wchar_t* text) override { return text_ = text, S_OK; }

  HRESULT saveState(IStream* stream) {
    if (!tool_) return E_FAIL;
    RETURN_IF_FAILED(WriteString(stream, installedNameOf(tool_.get())));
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
    RETURN_IF_FAILED(WriteString(stream, text_));
    return SaveObject(messages_.get(), stream, false);
  }
  HRESULT loadState(IStream* stream, short version) {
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
    if (version < 2) return S_OK;
    RETURN_IF_FAILED(ReadString(stream, text_));
    return LoadObject(messages_, stream);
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
  String text_;
};

const ClassRegistration registration = registerClass<Process>(CLSID_MdProcess, L"qiro.MdProcess");

}  // namespace
}  // namespace qiro
