/*
 * Answers the utilities object's smaller calls: one option, packing, environment settings,
 * wildcards and toolboxes. Packing and unpacking go straight to GPFunctionBase, and a setting that
 * is found in the environments takes the same way out through UnpackValue. The option lives in a
 * variable of the process, since an instance seldom outlasts one use.
 */
#include "framework/utilities/gputilities.h"
#include "platform/base/wildcard.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/toolbox.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Atomic because instances on different threads read and set it with no lock between them.
std::atomic<VARIANT_BOOL> dataByReference = VARIANT_FALSE;

const ClassRegistration registration = registerClass<GPUtilities>(CLSID_GPUtilities, L"qiro.GPUtilities");

}  // namespace

HRESULT GPUtilities::get_DataByReference(VARIANT_BOOL* value) {
  return value ? (*value = dataByReference, S_OK) : E_POINTER;
}
HRESULT GPUtilities::put_DataByReference(VARIANT_BOOL value) { return dataByReference = value, S_OK; }

HRESULT GPUtilities::PackValue(IGPValue* value, IUnknown* element) {
  return GPFunctionBase::PackGPValue(value, element);
}
HRESULT GPUtilities::UnpackValue(IUnknown* element, IGPValue** value) {
  return GPFunctionBase::UnpackGPValue(element, value);
}

// A missing manager and an unknown setting both give S_OK with a null value, so a caller has to
// test the value as well as the result.
HRESULT GPUtilities::GetEnvironmentValue(IGPEnvironmentManager* environments, const wchar_t* name,
                                         IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  ComPtr<IGPEnvironment> setting;
  if (!environments) return S_OK;
  RETURN_IF_FAILED(environments->FindEnvironment(name, setting.out()));
  return setting ? UnpackValue(setting.get(), value) : S_OK;
}

HRESULT GPUtilities::MatchesWildCard(const wchar_t* pattern, const wchar_t* text) {
  const bool fits = !pattern || !*pattern || matchesWildcard(text ? text : L"", pattern);
  // S_FALSE counts as success for SUCCEEDED, so callers must compare with S_OK. A null text is
  // matched as an empty one.
  return fits ? S_OK : S_FALSE;
}

HRESULT GPUtilities::OpenToolbox(const wchar_t* given, IUnknown** toolbox) {
  if (!toolbox) return E_POINTER;
  *toolbox = nullptr;
  // The full path is split in two: for "C:\tools\a.tbx" the folder "C:\tools" opens as a
  // workspace, which then opens "a.tbx".
  const FileSystemPath path(fullPath(given));
  const auto factory = create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory);
  ComPtr<IWorkspace> folder;
  ComPtr<IGPToolbox> opened;
  if (!factory) return REGDB_E_CLASSNOTREG;
  RETURN_IF_FAILED(factory->OpenFromFile(path.GetPath(), 0, folder.out()));
  RETURN_IF_FAILED(query<IToolboxWorkspace>(folder)->OpenToolbox(path.GetFile(), opened.out()));
  return opened.copyTo(toolbox);
}

}  // namespace qiro
