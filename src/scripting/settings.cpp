// Names that scripts use like members: an environment setting first, then a tool.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/scripting.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/utilities/storedpaths.h"
#include "src/scripting/givensetting.h"
#include "src/scripting/pipe/work.h"

namespace qiro {
namespace {

constexpr std::int32_t kUnknownName = 2;
constexpr std::int32_t kSettingRefused = 578;

// Settings without the flag interface are left as they are.
void markSet(IGPEnvironment* environment, bool set) {
  if (const auto flag = query<IGPEnvironmentSetFlag>(environment))
    flag->put_IsSet(set ? VARIANT_TRUE : VARIANT_FALSE);
}

// PutProperty asks this to give a password straight to the manager instead of passing it through
// work. If the name cannot be read, the answer is no.
bool isPassword(IGPEnvironment* environment) {
  BString name;
  return SUCCEEDED(environment->get_Name(name.out())) && name == GPEnvConstants::c_processingServerPassword;
}

}  // namespace

HRESULT GpScriptBase::CheckPropertyMethod(const String& name, IGPEnvironment** environment, IGPTool** tool) {
  if (!environment || !tool) return E_POINTER;
  *environment = nullptr, *tool = nullptr;
  if (CheckProperty(name, environment) == S_OK) return S_OK;
  // Not being a setting is no error yet, so what CheckProperty noted is wiped before the search
  // for a tool, which notes its own failure.
  m_lastErrorKind = 0;
  m_lastErrorText = L"";
  return CheckMethod(name, tool);
}

HRESULT GpScriptBase::CheckProperty(const String& given, IGPEnvironment** environment) {
  if (!environment) return E_POINTER;
  *environment = nullptr;
  const bool alias = given.CompareNoCase(GPEnvConstants::c_clusterTolerance) == 0;
  // The older of the two names is looked up as the XY tolerance, and a failure is reported under
  // that name too.
  const String name = alias ? String(GPEnvConstants::c_XYTolerance) : given;
  ComPtr<IGPEnvironment> found;
  if (!m_environmentManager) return E_FAIL;
  const HRESULT hr = m_environmentManager->FindEnvironment(name, found.out());
  // A setting that comes with a failed result gives E_FAIL without touching the last error.
  if (found) return SUCCEEDED(hr) ? found.copyTo(environment) : E_FAIL;
  m_lastErrorKind = kUnknownName;
  m_lastErrorText = String::formatted(L"Environment %s not found", name);
  return E_FAIL;
}

HRESULT GpScriptBase::CheckMethod(const String& name, IGPTool** tool) {
  if (!tool) return E_POINTER;
  *tool = nullptr;
  ComPtr<IGPTool> found;
  // Emptied before the search, so that the text read after it can only stem from FindTool.
  takeErrorText();  // of an earlier call
  if (m_geoProcessor && SUCCEEDED(m_geoProcessor->FindTool(name, found.out())) && found)
    return found.copyTo(tool);
  m_lastErrorKind = kUnknownName;
  m_lastErrorText = String::formatted(L"Tool %s not found", name);
  // A toolbox that is not there may have had it.
  if (const String reason = takeErrorText(); !reason.IsEmpty()) m_lastErrorText += L"." + reason;
  return E_FAIL;
}

// What the setting is where nobody has set it; one that is known here alone has no value then.
HRESULT GpScriptBase::ClearProperty(const String& name) {
  ComPtr<IGPEnvironment> environment, initial, own;
  ComPtr<IGPValue> value;
  // A new manager without a parent: what it finds has not been changed by anyone.
  const auto untouched = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  if (const HRESULT hr = CheckProperty(name, environment.out()); FAILED(hr))
    return reportError(
        hr, L"There is no setting '" + name.str() + L"'. ListEnvironments() has the names of all.");
  if (!untouched) return E_FAIL;
  RETURN_IF_FAILED(ownSetting(environment.get(), own));
  // Looks under the setting's own name, not the given one, which may be the alias that
  // CheckProperty replaced.
  RETURN_IF_FAILED(untouched->FindEnvironment(told(own, &IGPEnvironment::get_Name), initial.out()));
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue((initial ? initial : own).get(), value.out()));
  if (!value) return E_FAIL;
  // Without an initial setting the value came from own, so it is emptied rather than put back as
  // it was.
  if (!initial) RETURN_IF_FAILED(value->Empty());
  RETURN_IF_FAILED(own->putref_Value(value.get()));
  // Cleared after the value is in place and before the manager takes the setting.
  markSet(own.get(), false);
  RETURN_IF_FAILED(m_environmentManager->AddEnvironment(own.get()));
  return ShareWorkspace();
}

// What is shown for the manager's parent stays as it is: a copy is changed, which the manager takes then.
HRESULT GpScriptBase::ownSetting(IGPEnvironment* shown, ComPtr<IGPEnvironment>& own) {
  own = shown;
  // A link is the mark of a setting that belongs to the parent. One without a link is changed in
  // place, and the caller gets the same object back.
  if (told(shown, &IGPEnvironmentLink::get_Link)) own = cloneOf(own);
  return own ? S_OK : E_FAIL;
}

HRESULT GpScriptBase::ShareWorkspace() {
  // The count of forks is part of what is compared: with the workspace unchanged, (0, path) and
  // (1, path) still differ, and the path is sent again.
  const std::pair told(forksSoFar(), GPFunctionBase::GetCurrentWorkspace(m_environmentManager.get()));
  GeoprocessingUtil::UpdateCurrentWorkspace(m_environmentManager.get(), m_utilities.get());
  // This manager has been brought up to date by now; what is left concerns the host alone, and is
  // skipped without one or when it has been told the same before.
  if (!hasHost() || m_toldWorkspace == told) return S_OK;
  m_toldWorkspace = told;
  ComPtr<IGPEnvironmentManager> ignored;
  return work<PipeOperation::putEnvironment>(GPEnvConstants::c_workspace, Variant(told.second),
                                             m_environmentManager.get(), Variant(true), ignored.out());
}

HRESULT GpScriptBase::GetProperty(IGPEnvironment* environment, VARIANT* value) {
  if (!environment || !value) return E_POINTER;
  // The caller has to pass an initialised VARIANT, since what it holds is released here.
  VariantClear(value);
  ComPtr<IGPValue> held;
  HRESULT hr = environment->get_Value(held.out());
  if (FAILED(hr)) return refuseSetting(hr);
  // A random number generator is handed out as the object itself, so that a script can use its
  // members; other values are converted by the manager.
  if (query<IGPRandomNumberGenerator>(held)) return Variant(query<IUnknown>(held).get()).copyTo(value);
  hr = m_environmentManager->GetEnvironmentValue(environment, value);
  return FAILED(hr) ? refuseSetting(hr) : hr;
}

HRESULT GpScriptBase::refuseSetting(HRESULT result) {
  // Taken first, before the calls below can change it. This reason is preferred, and the general
  // message serves when there is none.
  const String reason = takeErrorText();
  failWithMessages(result, {{kSettingRefused, L""}});
  BString text;
  GetMessage(-1, text.out());
  return reportError(result, reason.IsEmpty() ? text.view() : reason.view());
}

HRESULT GpScriptBase::PutProperty(IGPEnvironment* environment, const VARIANT& given) {
  if (!environment) return E_POINTER;
  const Variant value = givenSetting(*environment, given, m_environmentManager.get());
  if (value.vt == VT_NULL) {
    m_lastErrorKind = kUnknownName;
    m_lastErrorText = L"Input value not supplied";
    return reportError(E_FAIL, m_lastErrorText.view());
  }
  ComPtr<IGPEnvironment> target;
  RETURN_IF_FAILED(ownSetting(environment, target));
  // Three ways: objects are unwrapped here, a password goes directly to the manager, and other
  // values go through work. Reading punkVal for VT_DISPATCH is sound because IDispatch derives
  // from IUnknown and both share the pointer.
  const HRESULT hr = value.vt == VT_DISPATCH ? setFromObject(value.punkVal, target.get())
                     : isPassword(environment)
                         ? m_environmentManager->SetEnvironmentValue(target.get(), value)
                         : changeSetting(target.get(), value);
  // A type mismatch from an object is passed on as it is; other failures get their text from
  // refuseSetting.
  if (FAILED(hr)) return hr == DISP_E_TYPEMISMATCH && value.vt == VT_DISPATCH ? hr : refuseSetting(hr);
  // Reached after the value was accepted, so a refused one does not count as set.
  markSet(target.get(), true);
  RETURN_IF_FAILED(m_environmentManager->AddEnvironment(target.get()));
  // Any change may concern the workspace, so this is called without looking at the name; its
  // result does not alter the outcome of the setting.
  ShareWorkspace();
  return hr;
}

// What the others are is for this process to know: of all settings that come back only this one is taken.
HRESULT GpScriptBase::changeSetting(IGPEnvironment* setting, const VARIANT& value) {
  BString name;
  ComPtr<IGPEnvironmentManager> all;
  ComPtr<IGPEnvironment> changed;
  ComPtr<IGPValue> made;
  RETURN_IF_FAILED(setting->get_Name(name.out()));
  // The value is tried on the manager's settings as a whole, and a manager with the outcome comes
  // back in all.
  RETURN_IF_FAILED(work<PipeOperation::putEnvironment>(name.c_str(), value, m_environmentManager.get(),
                                                       Variant(), all.out()));
  RETURN_IF_FAILED(all ? all->FindEnvironment(name, changed.out()) : E_FAIL);
  RETURN_IF_FAILED(changed ? changed->get_Value(made.out()) : E_FAIL);
  // The value is moved into the caller's setting, which PutProperty then marks and adds.
  return setting->putref_Value(made.get());
}

// Script objects stand for values; one that stands for none is refused, so that nothing counts as set
// that was not.
HRESULT GpScriptBase::setFromObject(IUnknown* object, IGPEnvironment* target) {
  if (const auto system = query<IScriptSpatialReference>(object)) {
    ComPtr<ISpatialReference> reference;
    system->get_SpatialReference(reference.out());
    // A reference that is described but not made yet is built on demand and asked for again below.
    // If that fails, the object stands for nothing.
    if (!reference && FAILED(system->Build())) return DISP_E_TYPEMISMATCH;
    if (!reference) system->get_SpatialReference(reference.out());
    const auto value = create<IGPCoordinateSystem>(CLSID_GPCoordinateSystem);
    if (!reference || !value) return refuseSetting(DISP_E_TYPEMISMATCH);
    RETURN_IF_FAILED(value->putref_CoordinateSystem(reference.get()));
    return m_environmentManager->SetEnvironmentValue(target, Variant(query<IUnknown>(value).get()));
  }
  // A wrapper is replaced by the object inside it, as the setting takes the value and not its
  // script face.
  const auto wrapped = told(object, &IScriptWrapper::get_Object);
  // One that is none goes as it is: the refusal tells what the setting takes.
  return m_environmentManager->SetEnvironmentValue(target, Variant(wrapped ? wrapped.get() : object));
}

}  // namespace qiro
