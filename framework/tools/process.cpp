// A tool with its own parameters and settings, ready to run, to keep, or to be handed to another process.
// What is stored is the tool's name, the values and the messages: whoever loads it finds the tool among its
// own. Where there is none, the process tells all the same what was run, and with what.
#include <vector>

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

// A parameter as it is stored.
struct KeptValue {
  String name;
  qiroGPParameterDirection direction = qiroGPParameterDirectionInput;
  VARIANT_BOOL altered = VARIANT_FALSE;
  ComPtr<IGPValue> value;

  HRESULT take(IGPParameter* parameter) {
    BString own;
    RETURN_IF_FAILED(parameter->get_Name(own.out()));
    name = own.c_str();
    RETURN_IF_FAILED(parameter->get_Direction(&direction));
    RETURN_IF_FAILED(parameter->get_Altered(&altered));
    return parameter->get_Value(value.out());
  }
  HRESULT give(IGPParameterEdit* parameter) const {
    RETURN_IF_FAILED(parameter->putref_Value(value.get()));
    return parameter->put_Altered(altered);
  }
  HRESULT save(IStream* stream) const {
    RETURN_IF_FAILED(WriteString(stream, name));
    RETURN_IF_FAILED(KelStreamWrite(stream, direction));
    RETURN_IF_FAILED(KelStreamWrite(stream, altered));
    return SaveObject(value.get(), stream, false);
  }
  HRESULT load(IStream* stream, short version) {
    if (version > 1) {
      RETURN_IF_FAILED(ReadString(stream, name));
      RETURN_IF_FAILED(KelStreamRead(stream, &direction));
    }
    RETURN_IF_FAILED(KelStreamRead(stream, &altered));
    return LoadObject(value, stream);
  }
  // For a tool that is not there to say its parameters.
  ComPtr<IGPParameterEdit> asParameter() const {
    const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
    ComPtr<IGPDataType> type;
    check(parameter->put_Name(name));
    check(parameter->put_DisplayName(name));
    check(parameter->put_Direction(direction));
    if (value && SUCCEEDED(value->get_DataType(type.out()))) check(parameter->putref_DataType(type.get()));
    check(give(parameter.get()));
    return parameter;
  }
};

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
      KeptValue kept;
      RETURN_IF_FAILED(kept.take(parameter.get()));
      RETURN_IF_FAILED(kept.save(stream));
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
    std::vector<KeptValue> values;
    for (; count > 0; --count) RETURN_IF_FAILED(values.emplace_back().load(stream, version));
    RETURN_IF_FAILED(takeValues(name, values));
    if (version < 2) return S_OK;
    RETURN_IF_FAILED(ReadString(stream, text_));
    return LoadObject(messages_, stream);
  }
  bool hasSameState(const Process& other) const {
    return tool_ == other.tool_ && parameters_ == other.parameters_;
  }

 private:
  HRESULT takeValues(const String& toolName, const std::vector<KeptValue>& values) {
    const auto tool = findTool(toolName, L"");
    if (!tool) {
      tool_ = toolByName(toolName);
      parameters_ = create<IArray>(CLSID_Array);
      for (const KeptValue& value : values) check(parameters_->Add(value.asParameter().get()));
      return S_OK;
    }
    RETURN_IF_FAILED(putref_Tool(tool.get()));
    const bool hasNames = values.empty() || !values.front().name.IsEmpty();
    const auto refuse = [&] {
      return reportError(E_FAIL, L"The tool '" + toolName.str() + L"' has other parameters here.");
    };
    if (!hasNames && std::ssize(values) != countOf(parameters_.get())) return refuse();
    std::int32_t index = 0;
    for (const KeptValue& value : values) {
      const auto parameter =
          hasNames ? find(value.name) : elementAt<IGPParameter>(parameters_.get(), index++);
      const auto edit = query<IGPParameterEdit>(parameter);
      if (!edit) return refuse();
      RETURN_IF_FAILED(value.give(edit.get()));
    }
    return S_OK;
  }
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
