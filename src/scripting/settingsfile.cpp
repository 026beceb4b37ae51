// Flags of the settings, settings in files, and the random numbers that settings name.
#include "platform/com/createinstance.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/gpenvconstants.h"

namespace qiro {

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
