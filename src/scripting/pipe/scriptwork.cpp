/*
 * Does the work of a script in this process, with the utilities and the geoprocessor that it was
 * given. GpScriptBase::work makes such an object where there is no host and calls one method on
 * it. The methods mostly hand on to those two objects or to shared functions, and turn missing
 * interfaces into a failure.
 */
#include "qiro/scripting/scriptwork.h"

#include "platform/com/createinstance.h"
#include "platform/gp/gpdatatype.h"
#include "qiro/scripting/listing.h"
#include "qiro/toolbase/outputnames.h"
#include "qiro/utilities/storedpaths.h"

namespace qiro {

// Gives a new manager that has the given one as its parent and is then prepared, for sending to a
// host. Null if none can be created; one that cannot be prepared is returned as it is.
ComPtr<IGPEnvironmentManager> travellingSettings(IGPEnvironmentManager* settings) {
  const auto all = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  if (all) all->putref_Parent(settings);
  if (const auto copied = query<IGPEnvironmentManagerPrepare>(all)) copied->Prepare();
  return all;
}

HRESULT ScriptWork::exists(IGPValue* value) {
  VARIANT_BOOL exists = VARIANT_FALSE;
  if (!value) return E_POINTER;
  RETURN_IF_FAILED(utilities_->Exists(value, &exists));
  // Both are successes: that something is not there is S_FALSE, and only a failed question is a
  // failure.
  return exists ? S_OK : S_FALSE;
}

HRESULT ScriptWork::refreshCatalog(IDataElement* element) {
  const auto catalog = query<IGPUtilitiesCatalog>(utilities_);
  // Refreshing is a help and no condition: without a catalog, or if the call fails, the answer is
  // S_OK all the same.
  if (catalog) catalog->RefreshCatalog(element);
  return S_OK;
}

HRESULT ScriptWork::list(const wchar_t* path, const wchar_t* kind, const wchar_t* wildCard,
                         const wchar_t* type, const VARIANT& scriptVersion, StringArray& names) {
  Listing wanted{.path = path, .kind = kind, .wildCard = wildCard, .type = type};
  // A version that is no number is passed over, and the listing keeps its own default.
  if (const Variant version(scriptVersion); version.isNumber()) wanted.scriptVersion = version.number();
  // Set before the listing, so it names the last place asked for even if listData then fails.
  listed_ = workspaceAt(wanted.path, utilities_.get());
  return listData(wanted, names);
}

HRESULT ScriptWork::createValue(IGPValue* current, const wchar_t* text, IGPParameter* parameter,
                                IGPValue** value) {
  const auto execution = query<IGeoprocessorExecution>(geoprocessor_);
  return execution ? execution->CreateValue(current, text, parameter, value) : E_FAIL;
}

HRESULT ScriptWork::createParameterValue(const wchar_t* text, const wchar_t* dataType, IGPValue** value) {
  return utilities_->MakeValueForType(text, dataTypeByName(dataType).get(), value);
}

HRESULT ScriptWork::makeDataElement(const wchar_t* path, IDataElement** element) {
  return utilities_->MakeDataElement(path, nullptr, element);
}

HRESULT ScriptWork::valueOfName(IUnknown* name, IGPValue** value) {
  const auto made = valueOfObject(name, nullptr);
  return made ? made.copyTo(value) : E_FAIL;
}

// Changes the manager that it is given and hands that same one back, with a reference of its own
// for the caller. An unknown name fails before anything is changed.
HRESULT ScriptWork::putSetting(const wchar_t* name, const VARIANT& value, IGPEnvironmentManager* settings,
                               const VARIANT& isTold, IGPEnvironmentManager** changed) {
  ComPtr<IGPEnvironment> setting;
  if (!settings) return E_POINTER;
  RETURN_IF_FAILED(settings->FindEnvironment(name, setting.out()));
  if (!setting) return E_FAIL;
  // With isTold the value is not set here, but the name must still be known, and the current
  // workspace is brought up to date in both cases.
  if (!Variant(isTold).boolean()) RETURN_IF_FAILED(settings->SetEnvironmentValue(setting.get(), value));
  GeoprocessingUtil::UpdateCurrentWorkspace(settings, utilities_.get());
  return ComPtr<IGPEnvironmentManager>(settings).copyTo(changed);
}

HRESULT ScriptWork::createScratchName(const wchar_t* prefix, const wchar_t* suffix, const wchar_t* dataType,
                                      const wchar_t* workspace, IGPEnvironmentManager* settings,
                                      String& path) {
  return CreateScratchNameBase(utilities_.get(), settings, prefix, suffix, dataType, workspace, path);
}

}  // namespace qiro
