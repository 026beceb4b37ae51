#include "src/server/servicecontext.h"

#include "platform/com/createinstance.h"
#include "platform/datafiles/dataformats.h"
#include "platform/gp/parameter.h"
#include "platform/gp/valuetext.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/support/gpenvconstants.h"

namespace qiro {
namespace {

String settingText(const wchar_t* name) {
  const auto environments = currentEnvironments();
  ComPtr<IGPEnvironment> setting;
  Variant value;  // scratch places are made when somebody asks for them like this
  if (environments) environments->FindEnvironment(name, setting.out());
  if (setting) environments->GetEnvironmentValue(setting.get(), value.out());
  return value.text();
}

}  // namespace

ComPtr<IGeoProcessorImpl> currentGeoprocessor() {
  const auto shared = create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor);
  ComPtr<IGeoProcessorImpl> geoprocessor;
  if (shared) shared->GetGeoprocessor(geoprocessor.out());
  return geoprocessor;
}

ComPtr<IGPEnvironmentManager> currentEnvironments() {
  return told(currentGeoprocessor(), &IGeoProcessorImpl::get_EnvironmentManager);
}

ComPtr<IGPValue> resolvedValue(IGPValue* value, IGPEnvironmentManager* environments) {
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  ComPtr<IGPValue> resolved;
  if (expander && value)
    expander->ResolveValue(value, query<IGPVariableManager>(environments).get(), resolved.out());
  return resolved ? resolved : ComPtr<IGPValue>(value);
}

String scratchWorkspace() { return settingText(GPEnvConstants::c_scratchWorkspace); }

String scratchFolder() {
  const FileSystemPath workspace(scratchWorkspace());
  const bool isPlain = workspace.IsDirectory() && !isGeodatabaseFolder(workspace.view());
  return isPlain ? workspace : settingText(GPEnvConstants::c_scratchFolder);
}

}  // namespace qiro
