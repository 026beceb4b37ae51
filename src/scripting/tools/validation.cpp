// Validating a tool for a script without running it, and what script code of a running validation works on.
#include "platform/com/createinstance.h"
#include "platform/gp/descriptions.h"
#include "platform/gp/toolbox.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/pipe/work.h"
#include "src/scripting/tools/settingsofcall.h"
#include "src/scripting/values/parametervalues.h"

namespace qiro {

// The validated values go back into the arguments at their positions, also when some are wrong.
HRESULT GpScriptBase::ValidateMethod(IGPTool* tool, std::span<Variant> arguments, IUnknown* override) {
  ComPtr<IGPEnvironmentManager> environments;
  ComPtr<IArray> parameters;
  if (!tool) return E_POINTER;
  const Descriptions question;
  // The result is not checked: an override that yields no manager leaves the pointer empty, and
  // the next line falls back to the manager of this object.
  if (override) GenerateEnvOverride(override, environments.out());
  if (!environments) environments = m_environmentManager;
  const scripting::SettingsOfCall ofCall(*this, environments.get());
  // A failure here returns before the reset below, so the arguments and m_returnMessages stay as
  // they are.
  RETURN_IF_FAILED(GenerateParameters(tool, arguments, parameters.out()));
  m_returnMessages.reset();
  const HRESULT hr =
      hasHost() ? askForTool(true, tool, parameters.get(), environments.get(), m_returnMessages)
                : tool->Validate(parameters.get(), VARIANT_TRUE, environments.get(), m_returnMessages.out());
  // Counts parameters, not values: a parameter without a value leaves its argument as it was but
  // still takes up a position. With two arguments and three parameters, the loop ends before the
  // third.
  std::size_t index = 0;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    if (index == arguments.size()) break;
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    if (value) arguments[index] = Variant(query<IUnknown>(value).get());
    ++index;
  }
  return codeOfRun(hr);
}

HRESULT GpScriptBase::SetValidateParameters(IArray* parameters, IGPTool* tool) {
  m_validateParameters = parameters;
  m_validateTool = tool;
  return S_OK;
}

HRESULT GpScriptBase::GetValidateParameters(IArray** parameters, IGPTool** tool) {
  if (!parameters || !tool) return E_POINTER;
  *parameters = nullptr;
  *tool = nullptr;
  // Nothing was set on this object, so the geoprocessor is asked whether it is in a validation of
  // its own.
  if (!m_validateParameters) {
    const auto validation = query<IGeoprocessorScriptParameters>(m_geoProcessor);
    return validation ? validation->GetValidation(parameters, tool) : E_FAIL;
  }
  // Parameters may have been set without a tool; the call then succeeds and *tool stays null.
  if (m_validateTool) m_validateTool.copyTo(tool);
  return m_validateParameters.copyTo(parameters);
}

HRESULT GpScriptBase::SetValidateMessages(IGPMessages* messages) {
  return m_validateMessages = messages, S_OK;
}

HRESULT GpScriptBase::GetValidateMessages(IGPMessages** messages) {
  if (!messages) return E_POINTER;
  *messages = nullptr;
  return m_validateMessages ? m_validateMessages.copyTo(messages) : E_FAIL;
}

// Of the tool, or of the one that is being validated.
ComPtr<IGPToolSymbology> GpScriptBase::symbologyOf(IGPTool* tool) const {
  // A tool that has symbology of its own wins; the validated tool is just the fallback, and the
  // result is null when neither has any.
  const auto own = query<IGPToolSymbology>(tool);
  return own ? own : query<IGPToolSymbology>(m_validateTool);
}

HRESULT GpScriptBase::SetSymbologyLayer(IGPTool* tool, const wchar_t* parameter, const wchar_t* layer) {
  // Inside a validation the layer is set on the tool object directly. Without such an object the
  // request goes through work(), which gets the parameter and layer but not the tool.
  if (const auto symbology = symbologyOf(tool)) return symbology->SetSymbologyLayer(parameter, layer);
  return work<PipeOperation::setSymbologyLayer>(parameter, layer);
}

HRESULT GpScriptBase::GetSymbologyLayer(IGPTool* tool, const wchar_t* parameter, BSTR* layer) {
  if (!layer) return E_POINTER;
  *layer = nullptr;
  if (const auto symbology = symbologyOf(tool)) {
    const HRESULT hr = symbology->GetSymbologyLayer(parameter, layer);
    // A failing call may already have stored a string. It is freed and the pointer cleared, so
    // that after a failure the caller owns nothing and cannot free it twice.
    if (FAILED(hr)) SysFreeString(std::exchange(*layer, nullptr));
    return hr;
  }
  String text;
  RETURN_IF_FAILED(work<PipeOperation::getSymbologyLayer>(parameter, text));
  return answerText(text.view(), layer);
}

HRESULT GpScriptBase::GenerateChoiceList(IArray* values, IGPParameter* parameter,
                                         IGPCodedValueDomain** domain) {
  return m_geoProcessor ? m_geoProcessor->GetChoices(values, parameter, domain) : E_FAIL;
}

}  // namespace qiro
