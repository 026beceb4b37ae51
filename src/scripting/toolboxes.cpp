// Toolboxes, the parameters of a running script tool, flags and settings files.
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/gp/toolbox.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "platform/text/errortext.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/gpenvconstants.h"

namespace qiro {

HRESULT GpScriptBase::get_Toolbox(BSTR* name) {
  return m_geoProcessor ? m_geoProcessor->get_Toolbox(name) : E_FAIL;
}
HRESULT GpScriptBase::put_Toolbox(const wchar_t* name) {
  return m_geoProcessor ? m_geoProcessor->put_Toolbox(name) : E_FAIL;
}
HRESULT GpScriptBase::AddToolbox(const wchar_t* path) {
  const HRESULT hr = m_geoProcessor ? m_geoProcessor->AddToolboxFile(path) : E_FAIL;
  if (SUCCEEDED(hr)) return hr;
  const String reason = takeErrorText();
  return reportError(hr, reason.IsEmpty() ? L"'" + std::wstring(path) + L"' is no toolbox." : reason.str());
}
HRESULT GpScriptBase::AddToolbox(IGPToolbox* toolbox) {
  return m_geoProcessor ? m_geoProcessor->AddToolbox(toolbox) : E_FAIL;
}
HRESULT GpScriptBase::RemoveToolbox(const wchar_t* name) {
  return m_geoProcessor ? m_geoProcessor->RemoveToolbox(name) : E_FAIL;
}
HRESULT GpScriptBase::OpenToolbox(const wchar_t* path, IGPToolbox** toolbox) {
  return m_geoProcessor ? m_geoProcessor->OpenToolbox(path, toolbox) : E_FAIL;
}

// --- Script tools: their parameters are the geoprocessor's, where it runs any ---------------------------

ComPtr<IGeoprocessorScriptParameters> GpScriptBase::scriptParameters(HRESULT& hr) const {
  const auto parameters = query<IGeoprocessorScriptParameters>(m_geoProcessor);
  hr = parameters ? S_OK : reportError(E_FAIL, L"No script tool is running.");
  return parameters;
}

HRESULT GpScriptBase::get_ParameterCount(std::int32_t* count) {
  if (!count) return E_POINTER;
  *count = 0;
  const auto parameters = query<IGeoprocessorScriptParameters>(m_geoProcessor);
  return parameters ? parameters->get_ParameterCount(count) : S_OK;
}
HRESULT GpScriptBase::GetParameter(std::int32_t index, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  HRESULT hr = S_OK;
  ComPtr<IUnknown> found;
  if (const auto parameters = scriptParameters(hr)) hr = parameters->GetParameter(index, found.out());
  if (found) query<IGPValue>(found).copyTo(value);
  return hr;
}
HRESULT GpScriptBase::SetParameter(std::int32_t index, IGPValue* value) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->SetParameter(index, value) : hr;
}
HRESULT GpScriptBase::GetParameterAsText(std::int32_t index, BSTR* text) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->GetParameterAsText(index, text) : hr;
}
HRESULT GpScriptBase::SetParameterAsText(std::int32_t index, const wchar_t* text) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->SetParameterAsText(index, text) : hr;
}
HRESULT GpScriptBase::CopyParameter(std::int32_t from, std::int32_t to) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->CopyParameter(from, to) : hr;
}
HRESULT GpScriptBase::GetSystemEnvironment(const wchar_t* name, BSTR* value) {
  if (const auto parameters = query<IGeoprocessorScriptParameters>(m_geoProcessor))
    return parameters->GetSystemEnvironment(name, value);
  std::wstring text;
  const bool found = name && readEnvironment(toUtf8(name).c_str(), text);
  return answerText(found ? text : std::wstring(), value);
}
HRESULT GpScriptBase::get_IsScriptTool(VARIANT_BOOL* is) { return answerBool(m_proxyOperations, is); }

// --- Flags ------------------------------------------------------------------------------------------------

HRESULT GpScriptBase::get_AddCommandLineToolToResult(VARIANT_BOOL* value) {
  return m_geoProcessor ? m_geoProcessor->get_AddCommandLineToolToResult(value) : E_FAIL;
}
HRESULT GpScriptBase::put_AddCommandLineToolToResult(VARIANT_BOOL value) {
  return m_geoProcessor ? m_geoProcessor->put_AddCommandLineToolToResult(value) : E_FAIL;
}

using Flags = IGPEnvironmentManagerSettings;
HRESULT GpScriptBase::getFlag(HRESULT (Flags::*get)(VARIANT_BOOL*), VARIANT_BOOL* value) {
  const auto flags = query<Flags>(m_environmentManager);
  return flags ? (flags.get()->*get)(value) : E_FAIL;
}
HRESULT GpScriptBase::putFlag(HRESULT (Flags::*put)(VARIANT_BOOL), VARIANT_BOOL value) {
  const auto flags = query<Flags>(m_environmentManager);
  return flags ? (flags.get()->*put)(value) : E_FAIL;
}
HRESULT GpScriptBase::get_AddOutputsToMap(VARIANT_BOOL* v) { return getFlag(&Flags::get_AddOutputsToMap, v); }
HRESULT GpScriptBase::put_AddOutputsToMap(VARIANT_BOOL v) { return putFlag(&Flags::put_AddOutputsToMap, v); }
HRESULT GpScriptBase::get_OverwriteOutput(VARIANT_BOOL* v) { return getFlag(&Flags::get_OverwriteOutput, v); }
HRESULT GpScriptBase::put_OverwriteOutput(VARIANT_BOOL v) { return putFlag(&Flags::put_OverwriteOutput, v); }
HRESULT GpScriptBase::get_TemporaryMapLayers(VARIANT_BOOL* v) {
  return getFlag(&Flags::get_TemporaryMapLayers, v);
}
HRESULT GpScriptBase::put_TemporaryMapLayers(VARIANT_BOOL v) {
  return putFlag(&Flags::put_TemporaryMapLayers, v);
}
HRESULT GpScriptBase::get_LogHistory(VARIANT_BOOL* v) { return getFlag(&Flags::get_LogHistory, v); }
HRESULT GpScriptBase::put_LogHistory(VARIANT_BOOL v) { return putFlag(&Flags::put_LogHistory, v); }

// --- Settings files ---------------------------------------------------------------------------------------

// The geoprocessor saves its own settings: for that moment they are all that hold for the script.
HRESULT GpScriptBase::SaveSettings(const wchar_t* file) {
  const auto execution = query<IGeoprocessorExecution>(m_geoProcessor);
  const auto all = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  const auto preparation = query<IGPEnvironmentManagerPrepare>(all);
  ComPtr<IGPEnvironmentManager> own;
  if (!execution || !preparation) return E_FAIL;
  RETURN_IF_FAILED(all->putref_Parent(m_environmentManager.get()));
  RETURN_IF_FAILED(preparation->Prepare());
  RETURN_IF_FAILED(m_geoProcessor->get_EnvironmentManager(own.out()));
  RETURN_IF_FAILED(execution->putref_EnvironmentManager(all.get()));
  const HRESULT hr = m_geoProcessor->SaveSettings(file);
  execution->putref_EnvironmentManager(own.get());
  return hr;
}

HRESULT GpScriptBase::LoadSettings(const wchar_t* file) {
  if (!m_geoProcessor) return E_FAIL;
  RETURN_IF_FAILED(m_geoProcessor->LoadSettings(file));
  return ResetEnvironments();  // so that what was loaded shows
}

HRESULT GpScriptBase::CreateRandomNumberGenerator(std::int32_t seed, const wchar_t* type,
                                                  IGPRandomNumberGenerator** generator) {
  if (!generator) return E_POINTER;
  *generator = nullptr;
  const String name(type);
  const std::int32_t algorithm = name.CompareNoCase(GPEnvConstants::c_RNGMersenneTwister) == 0 ? 2
                                 : name.CompareNoCase(GPEnvConstants::c_RNGStandardCRand) == 0 ? 0
                                                                                               : 1;
  const auto made = create<IGPRandomNumberGenerator>(CLSID_GPRandomNumberGenerator);
  if (!made) return E_FAIL;
  RETURN_IF_FAILED(made->Initialise(seed, algorithm));
  return made.copyTo(generator);
}

}  // namespace qiro
