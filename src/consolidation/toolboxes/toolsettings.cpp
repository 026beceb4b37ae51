/*
 * Reads the settings of a model or process as they hold when it runs, and rewrites those that name
 * data. WithSettings builds a chain of settings around the outer ones and switches the session's
 * workspace until it is destroyed. Meanwhile withVariables() and pathMeant() resolve texts against
 * run.inHand.settings and that workspace. packSettings() therefore belongs inside the life of a
 * WithSettings: it removes places of the machine and sends other set values through
 * packedSetting().
 */
#include "src/consolidation/toolboxes/toolsettings.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/valuetext.h"
#include "platform/text/variantvalue.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/packdata.h"
#include "src/consolidation/toolboxes/values.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

using namespace GPEnvConstants;

// A name that the manager does not know is passed over without an error.
void put(IGPEnvironmentManager& settings, const wchar_t* name, const String& value) {
  ComPtr<IGPEnvironment> setting;
  check(settings.FindEnvironment(name, setting.out()));
  if (setting) check(settings.SetEnvironmentValue(setting.get(), Variant(value)));
}

// Variables of a model stand among its settings, and have no flag.
void takeOver(IGPEnvironmentManager& own, IGPEnvironmentManager& settings) {
  ComPtr<IArray> all;
  check(own.GetEnvironments(all.out()));
  for (const auto& setting : elementsOf<IGPEnvironment>(all)) {
    VARIANT_BOOL isSet = VARIANT_FALSE;
    const auto flag = query<IGPEnvironmentSetFlag>(setting);
    if (flag) check(flag->get_IsSet(&isSet));
    // Settings are cloned, so changes to the copies do not reach the owner. Variables are added as
    // the objects themselves. Settings that are not set are left out, and the parent goes on
    // answering for them.
    if (!flag || isSet) check(settings.AddEnvironment(flag ? cloneOf(setting).get() : setting.get()));
  }
}

// Where tools of this machine write, and what belongs to whoever runs them.
bool isPlaceOfMachine(const wchar_t* setting) {
  const String name(setting);
  for (const wchar_t* const place :
       {c_workspace, c_scratchWorkspace, c_scratchFolder, c_scratchGDB, c_packageWorkspace, c_xulTmpDir,
        c_processingServer, c_processingServerUser, c_processingServerPassword})
    if (name.CompareNoCase(place) == 0) return true;
  return false;
}

// Only for these settings is a text looked up among the layers of the map.
bool mayNameLayer(const wchar_t* setting) {
  const String name(setting);
  for (const wchar_t* const each : {c_mask, c_snapRaster, c_cellSize, c_extent})
    if (name.CompareNoCase(each) == 0) return true;
  return false;
}

// Changes a clone, so whoever else holds the value keeps the old text. A text that the value
// refuses is an error.
ComPtr<IGPValue> withText(const ComPtr<IGPValue>& value, const String& text) {
  const auto copy = cloneOf(value);
  ComPtr<IGPMessage> refusal;
  check(copy->SetAsText(text, refusal.out()));
  return copy;
}

// Texts that name data are paths as well, or layers of the map.
ComPtr<IGPValue> packedSetting(PackageRun& run, const wchar_t* name, const ComPtr<IGPValue>& value) {
  // Gives back the same object when nothing has to change, which packSettings() relies on to see
  // whether to write.
  const String text = textOf(value.get());
  const GPCatalogPath path(text);
  // Asked before the path is looked at: a layer's name such as "Elevation" reads as a relative
  // path, and would be returned unpacked further down.
  if (const auto layer = mayNameLayer(name) ? mapLayer(value.get()) : nullptr)
    return withText(value, nameInPackage(run, *packMapLayer(run, layer, text, true), text));
  if (query<IDataElement>(value)) return packValue(run, value, {.mayBeMissing = true});
  if (path.IsRelative() || staysOutside(path) || run.folders.hold(path))
    return warnOfMention(run, L"The setting '" + text + L"'", text.str()), value;
  // Data in a database is never called missing here, even if the path is not found; packData()
  // deals with it.
  const bool isMissing = !path.Exists() && path.GetDatabase().IsEmpty();
  if (isMissing) warn(L"'" + text + L"', which a setting names, is not there, and does not come along.");
  const String copy = isMissing ? placeOfMissing(run, text) : packData(run, path);
  return copy.IsEmpty() ? value : withText(value, copy);
}

}  // namespace

// The order matters: the parent is linked first, then the own settings are taken over, and only
// then is the workspace asked for, as the own ones may name it. With "C:\a" among the settings and
// "C:\b" in the session, the session has "C:\a" until the destructor puts "C:\b" back. With none
// among the settings, they get "C:\b" and the session stays.
WithSettings::WithSettings(PackageRun& run, IGPEnvironmentManager* own) : TakenInHand(run) {
  const auto settings = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  const auto outer = before_.settings;
  check(settings->putref_Parent(outer.get()));
  check(query<IGPVariableManager>(settings)->putref_Enclosing(query<IGPVariableManager>(outer).get()));
  if (!run.inHand.toolboxFolder.IsEmpty()) put(*settings, c_packageWorkspace, run.inHand.toolboxFolder);
  if (own) takeOver(*own, *settings);
  const String workspace = GPFunctionBase::GetCurrentWorkspace(settings.get());
  check(run.utilities->get_CurrentWorkspace(workspace_.out()));
  if (!workspace.IsEmpty())
    check(run.utilities->put_CurrentWorkspace(workspace));
  else if (!workspace_.IsEmpty())
    put(*settings, c_workspace, workspace_.c_str());  // the session's, which "%workspace%" means
  run.inHand.settings = settings;
  run.inHand.parameterLayers.clear();
}
// Puts back also an empty workspace. The answer is not checked, since a destructor must not throw.
WithSettings::~WithSettings() { run_.utilities->put_CurrentWorkspace(workspace_); }

// Gives the value itself when there are no settings in hand, when its text stays outside, or when
// the expander returns nothing.
ComPtr<IGPValue> withVariables(const PackageRun& run, const ComPtr<IGPValue>& value) {
  const auto variables = query<IGPVariableManager>(run.inHand.settings);
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  ComPtr<IGPValue> filled;
  if (!variables || !expander || staysOutside(textOf(value.get()))) return value;
  check(expander->ResolveValue(value.get(), variables.get(), filled.out()));
  return filled ? filled : value;
}

String pathMeant(const PackageRun& run, const String& text) {
  BString workspace, filled;
  const auto variables = query<IGPVariableManager>(run.inHand.settings);
  if (staysOutside(text) || !GPCatalogPath(text).IsRelative()) return text;
  check(run.utilities->get_CurrentWorkspace(workspace.out()));
  if (variables)
    check(create<IInlineVariableExpander>(CLSID_InlineVariableExpander)
              ->Expand(text, variables.get(), filled.out()));
  const String path = Place::at(filled.IsEmpty() ? text : String(filled.c_str()), workspace.c_str()).path();
  // The last part of the path has to survive the filling in. "%folder%\roads" with "C:\data" for
  // the variable ends in "roads" before and after, so the whole path is returned. "%name%_out"
  // becomes something like "roads_out", which differs, so the text stays.
  return GPCatalogPath(path).GetFile() == GPCatalogPath(text).GetFile() ? path : text;
}

void packSettings(PackageRun& run, IGPEnvironmentManager& settings) {
  ComPtr<IArray> all;
  check(settings.GetEnvironments(all.out()));
  for (const auto& setting : elementsOf<IGPEnvironment>(all)) {
    VARIANT_BOOL isSet = VARIANT_FALSE;
    ComPtr<IGPValue> value;
    BString name;
    const auto flag = query<IGPEnvironmentSetFlag>(setting);
    if (flag) check(flag->get_IsSet(&isSet));
    // Variables of a model have no flag, so they are skipped here and stay as they are.
    if (!isSet) continue;
    check(setting->get_Name(name.out()));
    check(setting->get_Value(value.out()));
    if (isPlaceOfMachine(name)) {
      check(settings.Remove(setting.get()));
    } else if (value) {
      const auto packed = packedSetting(run, name, withVariables(run, value));
      // Compared with the value before its variables were filled in: a filled one is another
      // object and is written back, even if packedSetting() had nothing to change.
      if (!isSameObject(packed.get(), value.get())) check(setting->putref_Value(packed.get()));
    }
  }
}

}  // namespace qiro::consolidation
