// Tools by name: running them with named arguments, their usage, the command line.
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/propertyset.h"
#include "platform/gp/arguments.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/objectvalues.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/values/parametervalues.h"

namespace qiro {
namespace {

// Any failure to find the tool becomes E_FAIL, with the script's last error text as its
// explanation.
HRESULT parametersOf(GpScriptBase& script, const wchar_t* name, ComPtr<IGPTool>& tool,
                     ComPtr<IArray>& parameters) {
  if (FAILED(script.CheckMethod(name, tool.out())))
    return reportError(E_FAIL, script.GetLastErrorText().view());
  return tool->get_ParameterInfo(parameters.out());
}

}  // namespace

// Turns named arguments into the positional ones that InvokeMethodEx takes. Derived parameters get
// no argument but still count in the numbering: with an input, a derived output and a second
// input, the numbers are \"0\" and \"2\", and two arguments are passed.
HRESULT GpScriptBase::Execute(const wchar_t* name, IPropertySet* given, ITrackCancel* cancel,
                              IGPMessages** messages) {
  if (messages) *messages = nullptr;
  if (!given) return E_POINTER;
  ComPtr<IGPTool> tool;
  ComPtr<IArray> parameters;
  ComPtr<IGeoProcessorResult> result;
  std::vector<Variant> arguments;
  std::int32_t position = 0;
  RETURN_IF_FAILED(parametersOf(*this, name, tool, parameters));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    const std::int32_t own = position++;
    if (scripting::isDerived(parameter.get())) continue;
    Variant& value = arguments.emplace_back();
    // The parameter's name is tried first and its number second. One that is given by neither
    // still takes an empty place, or the later arguments would move up to the wrong parameters.
    if (FAILED(given->GetProperty(nameOf(parameter.get()), value.out())) &&
        FAILED(given->GetProperty(String::formatted(L"%d", own), value.out())))
      value = Variant();
  }
  const HRESULT hr = InvokeMethodEx(tool.get(), arguments, cancel, nullptr, false, result.out());
  // The messages are fetched before hr is looked at, so a failed run hands them over too if it
  // left a result.
  if (messages && result) result->get_Messages(messages);
  return hr;
}

// The index counts derived parameters as well, as the numbers in Execute do.
HRESULT GpScriptBase::GetParameterName(const wchar_t* tool, std::int32_t index, BSTR* name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  ComPtr<IGPTool> found;
  ComPtr<IArray> parameters;
  RETURN_IF_FAILED(parametersOf(*this, tool, found, parameters));
  if (index < 0 || index >= countOf(parameters.get()))
    return reportError(E_FAIL, L"The tool has no parameter of this number.");
  return elementAt<IGPParameter>(parameters.get(), index)->get_Name(name);
}

// Makes a value that fits the parameter: an object is converted as such, anything else goes
// through valueFromText. The parameter itself is not given the new value here.
HRESULT GpScriptBase::CreateGPValueFromVariant(IGPParameter* parameter, const VARIANT& value,
                                               IGPValue** result) {
  if (!parameter || !result) return E_POINTER;
  *result = nullptr;
  ComPtr<IGPValue> base, made;
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(parameter, base.out()));
  Variant plain;
  // Scripting languages may pass a variant by reference. This copy follows the reference, so the
  // type test below sees the real type.
  RETURN_IF_FAILED(VariantCopyInd(plain.out(), &value));
  if (plain.vt == VT_UNKNOWN) {
    made = valueFromObject(plain.punkVal, parameter);
    return made ? made.copyTo(result) : E_FAIL;
  }
  const HRESULT hr = valueFromText(plain, parameter, nullptr, false, true, L"", base.get(), made);
  // With S_FALSE the parameter's own unpacked value is the answer. A failure, or a success that
  // made nothing, returns its code and leaves the result null.
  if (hr == S_FALSE) made = base;
  return FAILED(hr) || !made ? hr : made.copyTo(result);
}

HRESULT GpScriptBase::Usage(const wchar_t* tool, BSTR* usage) {
  return m_geoProcessor ? m_geoProcessor->GetToolUsage(tool, usage) : E_FAIL;
}

// Writes the call as a script would type it. A tool Buffer in a toolbox with the alias analysis
// begins with Buffer_analysis( and without an alias with Buffer( alone, followed by the usages of
// its parameters.
HRESULT GpScriptBase::ToolUsage(IGPTool* tool, BSTR* usage) {
  ComPtr<IArray> parameters;
  ComPtr<IGPToolbox> toolbox;
  BString name, alias;
  if (!usage) return E_POINTER;
  *usage = nullptr;
  if (!tool || !m_geoProcessor || FAILED(tool->get_ParameterInfo(parameters.out()))) return E_FAIL;
  tool->get_Name(name.out()), tool->get_Toolbox(toolbox.out());
  if (toolbox) toolbox->get_Alias(alias.out());
  String text = alias.IsEmpty() ? String(name.c_str()) : String::formatted(L"%s_%s", name, alias);
  text += L"(";
  bool first = true;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    BString one;
    if (scripting::isDerived(parameter.get())) continue;  // no argument
    m_geoProcessor->GetParameterUsage(parameter.get(), one.out());
    if (one.IsEmpty()) continue;
    // The flag is cleared only by a parameter that is really written. Those skipped above
    // therefore leave no stray comma.
    if (!std::exchange(first, false)) text += L", ";
    text += one.c_str();
  }
  return answerText((text + L")").view(), usage);
}

// The tool runs as if the script had called it: with its settings, and by its host. What was wrong stands in
// the result.
HRESULT GpScriptBase::Command(const wchar_t* command, BSTR* result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  String name;
  ComPtr<IGPTool> tool;
  ComPtr<IGeoProcessorResult> run;
  std::vector<Variant> arguments;
  // A line that cannot be split gives S_FALSE and a null result, as no tool has been asked for
  // yet.
  if (!splitCommand(command, name, arguments)) return S_FALSE;
  if (FAILED(CheckMethod(name, tool.out()))) {
    // Scripts hear of a failure by their severity alone.
    m_returnMessages = create<IGPMessages>(CLSID_GPMessages);
    // The error goes into a new set of messages, so the text fetched next does not mix it with
    // those of an earlier run.
    m_returnMessages->AddError(E_FAIL, m_lastErrorText);
    return GetMessages(nullptr, result), S_FALSE;
  }
  const HRESULT hr = InvokeMethodEx(tool.get(), arguments, nullptr, nullptr, false, run.out());
  // The messages are read after success and failure alike, since the result is where the script
  // finds out what happened. The return code then only tells S_OK from S_FALSE.
  GetMessages(nullptr, result);
  return FAILED(hr) ? S_FALSE : S_OK;
}

HRESULT GpScriptBase::CheckTaskStatus(IGeoProcessorResult* result) {
  return m_geoProcessor ? m_geoProcessor->GetTaskStatus(result) : E_FAIL;
}

// Hands out the script's own manager, not a copy of its settings, so changes made through it are
// seen by the script.
HRESULT GpScriptBase::get_EnvironmentManager(IGPEnvironmentManager** environments) {
  if (!environments) return E_POINTER;
  *environments = nullptr;
  return m_environmentManager ? m_environmentManager.copyTo(environments) : E_FAIL;
}

// Succeeds without a geoprocessor too, but then there is nothing to mark.
HRESULT GpScriptBase::WithinDispatchApp() {
  if (m_geoProcessor) m_geoProcessor->put_WithinDispatchApplication(VARIANT_TRUE);
  return S_OK;
}

}  // namespace qiro
