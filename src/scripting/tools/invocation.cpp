// Running a tool for a script.
#include <optional>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/gp/descriptions.h"
#include "platform/text/errortext.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/tools/settingsofcall.h"
#include "src/scripting/tools/toolprocess.h"
#include "src/scripting/values/parametervalues.h"

namespace qiro {
namespace {

using namespace scripting;

constexpr std::int32_t kFailedSilently = 582, kUnfinishedSilently = 585;

ComPtr<IGPMessages> newMessages() { return create<IGPMessages>(CLSID_GPMessages); }

struct Recorder {
  ComPtr<IGeoProcessorResultEdit> result;
  void record(IGPTool* tool, IArray* parameters, IGPMessages* messages, HRESULT status) const {
    result->putref_Tool(tool);
    result->putref_Parameters(parameters);
    result->putref_Messages(messages);
    result->put_Status(status);
  }
};

}  // namespace

void GpScriptBase::GPValue2Variant(IGPValue* value, VARIANT* variant) {
  VariantClear(variant);
  double real = 0;
  std::int32_t whole = 0;
  BString text;
  if (!value) return;
  if (const auto own = query<IGPVariantContent>(value)) {
    own->GetContent(variant);
  } else if (const auto any = query<IGPVariant>(value)) {
    any->get_Value(variant);
  } else if (const auto number = query<IGPDouble>(value); number && SUCCEEDED(number->get_Value(&real))) {
    Variant(real).copyTo(variant);
  } else if (const auto integer = query<IGPLong>(value); integer && SUCCEEDED(integer->get_Value(&whole))) {
    Variant(whole).copyTo(variant);
  } else if (SUCCEEDED(value->GetAsText(text.out()))) {
    Variant(text).copyTo(variant);
  }
}

HRESULT GpScriptBase::ValidateDerivedOutputs(IGPTool* tool, IGPEnvironmentManager* environments,
                                             IArray* parameters) {
  if (!tool || !parameters) return E_POINTER;
  const auto copy = create<IArray>(CLSID_Array);
  const auto edit = query<IArrayEdit>(parameters);
  bool needed = false;
  if (!copy || !edit) return E_FAIL;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    needed = needed || isLeftOpen(parameter.get());
    RETURN_IF_FAILED(copy->Add(cloneOf(parameter).get()));
  }
  if (!needed) return S_OK;
  ComPtr<IGPMessages> ignored;
  tool->Validate(copy.get(), VARIANT_TRUE, environments, ignored.out());
  for (std::int32_t i = 0; i < countOf(parameters); ++i) {
    if (!isLeftOpen(elementAt<IGPParameter>(parameters, i).get())) continue;
    const auto validated = elementAt<IUnknown>(copy.get(), i);
    if (validated) RETURN_IF_FAILED(edit->Replace(i, validated.get()));
  }
  return S_OK;
}

// What the messages say goes before what the tool answered, but a failure stays one.
HRESULT GpScriptBase::codeOfRun(HRESULT result) {
  if (!m_returnMessages) m_returnMessages = newMessages();
  const std::int32_t severity = InternalGetMaxSeverity(m_returnMessages.get());
  if (severity == 2) return E_FAIL;
  if (FAILED(result)) {
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeError, kFailedSilently, m_returnMessages.get());
    return result;
  }
  if (severity == 1) return S_FALSE;
  if (result == S_FALSE)
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning, kUnfinishedSilently, m_returnMessages.get());
  return result;
}

// Said in the messages, before what follows from it.
bool GpScriptBase::hostIsGone() {
  if (SUCCEEDED(checkHost())) return false;
  m_returnMessages = newMessages();
  m_returnMessages->AddError(E_FAIL, takeErrorText());
  return true;
}

HRESULT GpScriptBase::InvokeMethodEx(IGPTool* given, std::span<Variant> arguments, ITrackCancel* cancel,
                                     IUnknown* override, bool asynchronous, IGeoProcessorResult** result) {
  if (!given || !result) return E_POINTER;
  *result = nullptr;
  const Descriptions question;
  m_returnMessages = newMessages();
  const bool copyOnUse = static_cast<bool>(query<IGPCopyOnUseTool>(given));
  const ComPtr<IGPTool> tool = copyOnUse ? cloneOf(ComPtr<IGPTool>(given)) : ComPtr<IGPTool>(given);
  const Recorder recorder{create<IGeoProcessorResultEdit>(CLSID_GeoProcessorResult)};
  if (!tool || !recorder.result || !m_geoProcessor) return E_FAIL;
  recorder.result->put_Status(E_FAIL);
  RETURN_IF_FAILED(query<IGeoProcessorResult>(recorder.result).copyTo(result));

  ComPtr<IGPEnvironmentManager> environments;
  ComPtr<IArray> parameters;
  if (override) GenerateEnvOverride(override, environments.out());
  if (!environments) environments = m_environmentManager;
  std::optional<SettingsOfCall> ofCall(std::in_place, *this, environments.get());
  HRESULT hr = hostIsGone() ? E_FAIL : GenerateParameters(tool.get(), arguments, parameters.out());
  ofCall.reset();
  if (FAILED(hr)) hostIsGone();
  if (FAILED(hr)) return recorder.record(tool.get(), parameters.get(), m_returnMessages.get(), hr), hr;

  const bool returnsAtOnce = asynchronous && !copyOnUse && !m_runAsync;
  if (returnsAtOnce) {
    ComPtr<IGPMessages> found;
    tool->Validate(parameters.get(), VARIANT_FALSE, environments.get(), found.out());
    if (InternalGetMaxSeverity(found.get()) == 2)
      return recorder.record(tool.get(), parameters.get(), found.get(), E_FAIL), E_FAIL;
  }

  ComPtr<IMdProcess> process;
  if (hasHost()) {
    m_returnMessages.reset();
    ComPtr<IGPEnvironmentManager> settings;
    hr = askForTool(false, tool.get(), parameters.get(), environments.get(), m_returnMessages, &settings);
    hostIsGone();
    process = processOf(tool.get(), parameters.get());
    if (process) process->putref_EnvironmentManager(settings.get());
    return finish(tool.get(), arguments, parameters.get(), process.get(), codeOfRun(hr),
                  recorder.result.get());
  }
  process = processOf(tool.get(), parameters.get());
  if (!process) return E_FAIL;
  ComPtr<IGeoProcessorResult> run;
  ++m_invocationCount;
  hr = m_geoProcessor->Run(process.get(), cancel, environments.get(),
                           returnsAtOnce ? VARIANT_TRUE : VARIANT_FALSE, run.out());
  --m_invocationCount;
  if (returnsAtOnce && run) {
    (*result)->Release();
    *result = run.detach();
    return hr;
  }
  if (run) {
    m_returnMessages.reset();
    run->get_Messages(m_returnMessages.out());
  }
  if (const auto keeper = query<IGeoProcessorResultProcess>(run)) keeper->get_Process(process.out());
  takeOutputs(process.get(), parameters.get(), false);
  return finish(tool.get(), arguments, parameters.get(), process.get(), codeOfRun(hr), recorder.result.get());
}

// Outputs go back to the script: each to its argument, and all of them as the return value.
HRESULT GpScriptBase::finish(IGPTool* tool, std::span<Variant> arguments, IArray* parameters,
                             IMdProcess* process, HRESULT hr, IGeoProcessorResultEdit* result) {
  std::int32_t index = 0, outputs = 0;
  Variant single;
  String joined;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    const auto position = static_cast<std::size_t>(index++);
    ComPtr<IGPValue> value;
    BString text;
    if (!isOutput(parameter.get())) continue;
    ++outputs;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    if (!value) continue;
    if (position < arguments.size()) GPValue2Variant(value.get(), arguments[position].out());
    GPValue2Variant(value.get(), single.out());
    value->GetAsText(text.out());
    joined = joined.IsEmpty() ? String(text.c_str()) : joined + L"; " + text.c_str();
  }
  if (outputs == 1) {
    result->put_ReturnValue(single);
  } else if (!joined.IsEmpty()) {
    result->put_ReturnValue(Variant(joined));
  }
  const auto keeper = query<IGeoProcessorResultProcess>(result);
  if (keeper && process) keeper->putref_Process(process);
  Recorder{ComPtr<IGeoProcessorResultEdit>(result)}.record(tool, parameters, m_returnMessages.get(), hr);
  return hr;
}

HRESULT GpScriptBase::InvokeMethod(IGPTool* tool, std::span<Variant> arguments, ITrackCancel* cancel,
                                   IUnknown* environments, VARIANT* returnValue) {
  ComPtr<IGeoProcessorResult> result;
  const HRESULT hr = InvokeMethodEx(tool, arguments, cancel, environments, false, result.out());
  if (!result) return hr;
  m_returnMessages.reset();
  result->get_Messages(m_returnMessages.out());
  if (returnValue) {
    VariantClear(returnValue);
    result->get_ReturnValue(returnValue);
  }
  return hr;
}

HRESULT GpScriptBase::CreateResult(IGPTool* given, const wchar_t* text, IGeoProcessorResult** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  const auto made = create<IGeoProcessorResultEdit>(CLSID_GeoProcessorResult);
  ComPtr<IGPTool> tool(given);
  if (!made) return E_FAIL;
  if (query<IGPCopyOnUseTool>(tool)) {
    tool = cloneOf(tool);
    if (const auto copy = query<IGPCopyOnUseTool>(tool)) copy->put_Text(text);
  }
  made->putref_Tool(tool.get());
  made->put_Status(S_OK);
  return query<IGeoProcessorResult>(made).copyTo(result);
}

}  // namespace qiro
