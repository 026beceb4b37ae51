// From the positional arguments of a script to the parameters of a tool.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/safearray.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/parametervalues.h"

namespace qiro {
namespace {

using namespace scripting;

// Message numbers for failWithMessages, each passed with the text that belongs in it: the tool's
// label, or for kNoValue the parameter's name.
constexpr std::int32_t kNoParameters = 617, kInvalidParameters = 622, kNoValue = 625;

// Tools whose missing values are named before anything else happens. The named positions may stay empty.
struct EarlyCheck {
  const wchar_t* tool;
  // Both ends belong to the range, and positions count from 0 over all parameters, derived ones
  // included. For SharePackage 1 and 2 may be empty, but 0 and 3 may not.
  std::int32_t firstFree, lastFree;
};
constexpr EarlyCheck kEarlyChecks[] = {{L"SharePackage", 1, 2}, {L"SignInToPortal", 0, 2}};

// True for every tool that is not in the table, so an empty required value stops only the listed
// tools at this stage.
bool mayBeEmpty(const String& tool, std::int32_t position) {
  for (const EarlyCheck& check : kEarlyChecks) {
    if (tool.CompareNoCase(check.tool) == 0) return position >= check.firstFree && position <= check.lastFree;
  }
  return true;
}

// A value that is missing or cannot give its text counts as empty.
bool isEmptyText(IGPValue* value) {
  BString text;
  return !value || FAILED(value->GetAsText(text.out())) || text.IsEmpty();
}

bool asksForDefault(const Variant& argument) { return argument.text() == L"#"; }

void setState(IGPParameter* parameter, bool altered) {
  const auto edit = query<IGPParameterEdit>(parameter);
  if (!edit) return;
  edit->put_HasBeenValidated(VARIANT_FALSE);
  edit->put_Altered(altered ? VARIANT_TRUE : VARIANT_FALSE);
}

// Calls `visit(position, parameter, argument)` for every argument and its parameter: derived outputs take
// none.
template <class Visit>
HRESULT pairUp(IArray* parameters, std::span<const Variant> arguments, Visit visit) {
  // Moves on only when a parameter takes an argument. With an input, a derived output and a second
  // input, two arguments go to positions 0 and 2. The loop ends when either side runs out, so
  // surplus arguments are dropped without an error.
  std::size_t argument = 0;
  for (std::int32_t p = 0; p < countOf(parameters) && argument < arguments.size(); ++p) {
    const auto parameter = elementAt<IGPParameter>(parameters, p);
    if (!parameter) return E_FAIL;
    if (!isDerived(parameter.get())) RETURN_IF_FAILED(visit(p, parameter, arguments[argument++]));
  }
  return S_OK;
}

}  // namespace

// Binds the arguments to a fresh parameter array of the tool, marks the parameters after the last
// bound one as unaltered, and then fills in the outputs given as "#". The array is handed out only
// if all of this succeeds.
HRESULT GpScriptBase::GenerateParameters(IGPTool* tool, std::span<const Variant> arguments, IArray** out) {
  if (!tool || !out) return E_POINTER;
  *out = nullptr;
  BString name, label;
  ComPtr<IArray> parameters;
  tool->get_Name(name.out());
  tool->get_DisplayName(label.out());
  if (FAILED(tool->get_ParameterInfo(parameters.out())) || !parameters)
    return failWithMessages(E_FAIL, {{kNoParameters, label}});
  if (m_environmentManager) m_environmentManager->ApplyTo(parameters.get());

  // Position of the last parameter that got an argument; -1 for none, so that the loop below then
  // starts at 0.
  std::int32_t bound = -1;
  bool wantsDefaults = false;
  const auto bind = [&](std::int32_t p, const auto& parameter, const Variant& given) {
    ComPtr<IGPValue> value, converted;
    GPFunctionBase::UnpackGPValue(parameters.get(), p, value.out());
    const HRESULT hr = ScriptVariant2GPValue(&given, parameter.get(), parameters.get(), true, false, label,
                                             value.get(), converted.out());
    RETURN_IF_FAILED(hr);
    // Any other success code keeps the value that the parameter already had, and the parameter is
    // then marked as unaltered.
    if (hr == S_OK) value = converted;
    const bool required = typeOf(parameter.get()) == qiroGPParameterTypeRequired;
    if (required && isEmptyText(value.get()) && !mayBeEmpty(name.c_str(), p))
      return failWithMessages(E_FAIL, {{kInvalidParameters, label}, {kNoValue, nameOf(parameter.get())}});
    // Only noted here, since the defaults are worked out from the other parameters and all
    // arguments must be bound first.
    wantsDefaults = wantsDefaults || (required && isOutput(parameter.get()) && asksForDefault(given));
    setState(parameter.get(), hr == S_OK);
    bound = p;
    return query<IGPParameterEdit>(parameter)->putref_Value(value.get());
  };
  RETURN_IF_FAILED(pairUp(parameters.get(), arguments, bind));
  for (std::int32_t p = bound + 1; p < countOf(parameters.get()); ++p)
    setState(elementAt<IGPParameter>(parameters.get(), p).get(), false);
  if (wantsDefaults) RETURN_IF_FAILED(fillDefaultOutputs(tool, arguments, parameters.get(), bound));
  return parameters.copyTo(out);
}

// "#" for a required output: the value that the tool's own validation proposes. A second array is validated,
// so that nothing else in the first one changes.
HRESULT GpScriptBase::fillDefaultOutputs(IGPTool* tool, std::span<const Variant> arguments,
                                         IArray* parameters, std::int32_t bound) {
  ComPtr<IArray> proposed;
  ComPtr<IGPMessages> ignored;
  RETURN_IF_FAILED(tool->get_ParameterInfo(proposed.out()));
  // Carries over everything up to the last bound parameter, since a proposed output may depend on
  // the inputs. Clones go in, so that validation cannot change the values of the first array
  // through shared objects.
  for (std::int32_t p = 0; p <= bound; ++p) {
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(parameters, p, value.out());
    const auto copy = query<IGPValue>(cloneOf(value));
    if (copy) GPFunctionBase::PackGPValue(copy.get(), proposed.get(), p);
  }
  // Neither the result nor the messages are looked at on either way; only the values left in the
  // proposed array count.
  if (hasHost()) {
    askForTool(true, tool, proposed.get(), m_environmentManager.get(), ignored);
  } else {
    tool->Validate(proposed.get(), VARIANT_TRUE, m_environmentManager.get(), ignored.out());
  }
  // The same pairing over the same array as in GenerateParameters, so each "#" meets the parameter
  // it was bound to.
  return pairUp(parameters, arguments, [&](std::int32_t p, const auto& parameter, const Variant& given) {
    if (!isOutput(parameter.get()) || typeOf(parameter.get()) != qiroGPParameterTypeRequired ||
        !asksForDefault(given))
      return S_OK;
    ComPtr<IGPValue> value;
    GPFunctionBase::UnpackGPValue(proposed.get(), p, value.out());
    // Without a proposal the parameter stays as it was bound.
    if (!value) return S_OK;
    RETURN_IF_FAILED(GPFunctionBase::PackGPValue(value.get(), parameter.get()));
    // Marked as altered, as if the script had given this value itself.
    return setState(parameter.get(), true), S_OK;
  });
}

// Accepts either an environment manager, which is handed back itself with a new parent, or a
// property set of names and values, from which a new manager is built. Anything else gives E_FAIL.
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
  // The two arrays run side by side: the name at i belongs to the value at i. If either cannot be
  // accessed, no setting is overridden.
  for (std::uint32_t i = 0; name && value && i < nameList.GetCount(); ++i) {
    ComPtr<IGPEnvironment> setting;
    m_environmentManager->FindEnvironment(name[i], setting.out());
    // The override is put on a copy, so the setting in the scripting object's own manager keeps
    // its value. A name that is not found there gives no copy and is passed over without an error.
    const auto copy = cloneOf(setting);
    if (!copy) continue;
    made->AddEnvironment(copy.get());
    made->SetEnvironmentValue(copy.get(), value[i]);
  }
  return made.copyTo(manager);
}

}  // namespace qiro
