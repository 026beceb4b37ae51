// From the positional arguments of a script to the parameters of a tool.
#include "platform/gp/arguments.h"

#include <algorithm>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/text/errortext.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/safearray.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/givensetting.h"
#include "src/scripting/tools/settingsofcall.h"
#include "src/scripting/values/parametervalues.h"

namespace qiro {
namespace {

using namespace scripting;

constexpr std::int32_t kNoParameters = 617, kInvalidParameters = 622, kNoValue = 625;

// Tools whose missing values are named before anything else happens. The named positions may stay empty.
struct EarlyCheck {
  const wchar_t* tool;
  std::int32_t firstFree, lastFree;
};
constexpr EarlyCheck kEarlyChecks[] = {{L"SharePackage", 1, 2}, {L"SignInToPortal", 0, 2}};

bool mayBeEmpty(const String& tool, std::int32_t position) {
  for (const EarlyCheck& check : kEarlyChecks) {
    if (tool.CompareNoCase(check.tool) == 0) return position >= check.firstFree && position <= check.lastFree;
  }
  return true;
}

bool isEmptyText(IGPValue* value) {
  BString text;
  return !value || FAILED(value->GetAsText(text.out())) || text.IsEmpty();
}

// "#" for a required output.
bool asksForDefault(const Argument& argument) {
  IGPParameter* const parameter = argument.parameter.get();
  return isOutput(parameter) && typeOf(parameter) == qiroGPParameterTypeRequired &&
         argument.given.text() == L"#";
}

}  // namespace

HRESULT GpScriptBase::GenerateParameters(IGPTool* tool, std::span<const Variant> arguments, IArray** out) {
  if (!tool || !out) return E_POINTER;
  *out = nullptr;
  BString name, label;
  ComPtr<IArray> parameters;
  tool->get_Name(name.out());
  tool->get_DisplayName(label.out());
  if (FAILED(tool->get_ParameterInfo(parameters.out())) || !parameters) {
    const String reason = takeErrorText();
    failWithMessages(E_FAIL, {{kNoParameters, label}});
    if (!reason.IsEmpty()) m_returnMessages->AddError(E_FAIL, reason);
    return E_FAIL;
  }
  if (const auto most = static_cast<std::size_t>(argumentCountOf(parameters.get()));
      arguments.size() > most && !std::ranges::all_of(arguments.subspan(most), isLeftOut)) {
    failWithMessages(E_FAIL, {{kInvalidParameters, label}});
    m_returnMessages->AddError(
        E_FAIL, String::formatted(L"%s was given %d values, and takes %d.", name, arguments.size(), most));
    return E_FAIL;
  }
  if (m_environmentManager) m_environmentManager->ApplyTo(parameters.get());

  bool wantsDefaults = false;
  const auto convert = [&](const Argument& argument, ComPtr<IGPValue>& value) {
    IGPParameter* const parameter = argument.parameter.get();
    ComPtr<IGPValue> converted;
    const HRESULT hr = ScriptVariant2GPValue(&argument.given, parameter, parameters.get(), true, false, label,
                                             value.get(), converted.out());
    RETURN_IF_FAILED(hr);
    if (hr == S_OK) value = converted;
    const bool required = typeOf(parameter) == qiroGPParameterTypeRequired;
    if (required && isEmptyText(value.get()) && !mayBeEmpty(name.c_str(), argument.position))
      return failWithMessages(E_FAIL, {{kInvalidParameters, label}, {kNoValue, nameOf(parameter)}});
    wantsDefaults = wantsDefaults || asksForDefault(argument);
    return hr;
  };
  RETURN_IF_FAILED(bindArguments(parameters.get(), arguments, convert));
  if (wantsDefaults) RETURN_IF_FAILED(fillDefaultOutputs(tool, arguments, parameters.get()));
  return parameters.copyTo(out);
}

// "#" for a required output: the value that the tool's own validation proposes. A second array is validated,
// so that nothing else in the first one changes.
HRESULT GpScriptBase::fillDefaultOutputs(IGPTool* tool, std::span<const Variant> arguments,
                                         IArray* parameters) {
  const std::vector<Argument> bound = pairArguments(parameters, arguments);
  ComPtr<IArray> proposed;
  ComPtr<IGPMessages> ignored;
  RETURN_IF_FAILED(tool->get_ParameterInfo(proposed.out()));
  for (std::int32_t p = 0; p <= bound.back().position; ++p) {
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(parameters, p, value.out());
    const auto copy = query<IGPValue>(cloneOf(value));
    if (copy) GPFunctionBase::PackGPValue(copy.get(), proposed.get(), p);
  }
  if (hasHost()) {
    askForTool(true, tool, proposed.get(), m_environmentManager.get(), ignored);
  } else {
    tool->Validate(proposed.get(), VARIANT_TRUE, m_environmentManager.get(), ignored.out());
  }
  for (const Argument& argument : bound) {
    if (!asksForDefault(argument)) continue;
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(proposed.get(), argument.position, value.out());
    if (!value) continue;
    RETURN_IF_FAILED(GPFunctionBase::PackGPValue(value.get(), argument.parameter.get()));
    const auto edit = query<IGPParameterEdit>(argument.parameter);
    RETURN_IF_FAILED(edit->put_Altered(VARIANT_TRUE));
    RETURN_IF_FAILED(edit->put_HasBeenValidated(VARIANT_FALSE));
  }
  return S_OK;
}

HRESULT GpScriptBase::GenerateEnvOverride(IUnknown* override, IGPEnvironmentManager** manager) {
  if (!manager) return E_POINTER;
  *manager = nullptr;
  if (const auto given = query<IGPEnvironmentManager>(override)) {
    // The scripting object's own manager is nobody's parent but others'.
    if (given != m_environmentManager) given->putref_Parent(m_environmentManager.get());
    return given.copyTo(manager);
  }
  const auto settings = query<IPropertySet>(override);
  const auto made = settings ? create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager) : nullptr;
  if (!made) return E_FAIL;
  made->putref_Parent(m_environmentManager.get());
  Variant names, values;
  RETURN_IF_FAILED(settings->GetAllProperties(names.out(), values.out()));
  SafeArray nameList(names), valueList(values);
  const auto* const name = static_cast<BSTR*>(nameList.AccessData());
  const auto* const value = static_cast<VARIANT*>(valueList.AccessData());
  // Others may name data in the call's own workspace.
  for (const bool isWorkspace : {true, false}) {
    const SettingsOfCall ofCall(*this, made.get());
    for (std::uint32_t i = 0; name && value && i < nameList.GetCount(); ++i) {
      ComPtr<IGPEnvironment> setting;
      if ((String(name[i]).CompareNoCase(GPEnvConstants::c_workspace) == 0) != isWorkspace) continue;
      made->FindEnvironment(name[i], setting.out());
      const auto copy = cloneOf(setting);
      if (!copy) continue;
      made->AddEnvironment(copy.get());
      made->SetEnvironmentValue(copy.get(), givenSetting(*copy, value[i], made.get()));
    }
  }
  return made.copyTo(manager);
}

}  // namespace qiro
