#include "framework/environment/setvalues.h"

#include "platform/com/answer.h"
#include "platform/com/array.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/gp/parameter.h"

namespace qiro {
namespace {

bool isSet(const ComPtr<IGPEnvironment>& setting) {
  VARIANT_BOOL set = VARIANT_FALSE;
  if (const auto flag = query<IGPEnvironmentSetFlag>(setting)) check(flag->get_IsSet(&set));
  return set != VARIANT_FALSE;
}

// Not one that the manager shows for its parent.
bool isOwnAndSet(const ComPtr<IGPEnvironment>& setting) {
  ComPtr<IUnknown> parent;
  if (const auto link = query<IGPEnvironmentLink>(setting)) check(link->get_Link(parent.out()));
  return !parent && isSet(setting);
}

}  // namespace

std::vector<ComPtr<IGPEnvironment>> setValuesOf(IGPEnvironmentManager* settings) {
  std::vector<ComPtr<IGPEnvironment>> own;
  ComPtr<IArray> all;
  if (settings) check(settings->GetEnvironments(all.out()));
  for (const auto& setting : elementsOf<IGPEnvironment>(all))
    if (isOwnAndSet(setting)) own.push_back(setting);
  return own;
}

void takeSetValues(IGPEnvironmentManager* from, IGPEnvironmentManager* to) {
  for (const auto& setting : setValuesOf(from)) check(to->AddEnvironment(cloneOf(setting).get()));
}

HRESULT takeFlags(IGPEnvironmentManager* from, IGPEnvironmentManager* to) {
  using Flags = IGPEnvironmentManagerSettings;
  const auto source = query<Flags>(from), target = query<Flags>(to);
  constexpr std::pair<HRESULT (Flags::*)(VARIANT_BOOL*), HRESULT (Flags::*)(VARIANT_BOOL)> all[] = {
      {&Flags::get_OverwriteOutput, &Flags::put_OverwriteOutput},
      {&Flags::get_AddOutputsToMap, &Flags::put_AddOutputsToMap},
      {&Flags::get_TemporaryMapLayers, &Flags::put_TemporaryMapLayers},
      {&Flags::get_LogHistory, &Flags::put_LogHistory}};
  for (const auto& [get, put] : all) {
    VARIANT_BOOL flag = VARIANT_FALSE;
    if (!source || !target) return E_FAIL;
    RETURN_IF_FAILED((source.get()->*get)(&flag));
    RETURN_IF_FAILED((target.get()->*put)(flag));
  }
  return S_OK;
}

ComPtr<IGPEnvironmentManager> settingsWithin(IGPEnvironmentManager* run, IGPEnvironmentManager* own) {
  const auto settings = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  if (!settings) throw E_FAIL;
  check(settings->putref_Parent(run));
  check(query<IGPVariableManager>(settings)->putref_Enclosing(query<IGPVariableManager>(run).get()));
  takeSetValues(own, settings.get());
  return settings;
}

ComPtr<IGPEnvironmentManager> settingsOfRun(IGPEnvironmentManager* run) {
  if (!run) return nullptr;
  const auto settings = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  ComPtr<IArray> all;
  if (!settings) throw E_FAIL;
  check(run->GetEnvironments(all.out()));
  for (const auto& setting : elementsOf<IGPEnvironment>(all))
    if (isSet(setting)) check(settings->AddEnvironment(cloneOf(setting).get()));
  return settings;
}

ComPtr<IGPEnvironmentManager> allSettingsOf(const ComPtr<IGPEnvironmentManager>& settings) {
  const auto own = cloneOf(settings);
  const auto preparation = query<IGPEnvironmentManagerPrepare>(own);
  if (!preparation || FAILED(preparation->Prepare())) return nullptr;
  own->putref_Parent(nullptr);
  query<IGPVariableManager>(own)->putref_Enclosing(nullptr);
  return own;
}

}  // namespace qiro
