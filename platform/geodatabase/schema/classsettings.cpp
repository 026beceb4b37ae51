/*
 * Reads the settings of a class from its workspace into a property set, lets them be changed
 * there, and writes them back on request. attach must come before the rest; get and set touch only
 * the set in memory. The workspace keeps each set under a name together with the table it belongs
 * to, so a renamed class finds its settings by the table.
 */
#include "platform/geodatabase/schema/classsettings.h"

#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {
namespace {

// Null when the class is no dataset, has no workspace, or has one that keeps no such properties.
ComPtr<IWorkspaceKeptProperties> keeperOf(IClass* featureClass) {
  const auto dataset = query<IDataset>(featureClass);
  ComPtr<IWorkspace> workspace;
  if (dataset) dataset->get_Workspace(workspace.out());
  return query<IWorkspaceKeptProperties>(workspace);
}

// The name under which the settings of a class are kept: its own, or the one it had when they were made.
BString keptName(IWorkspaceKeptProperties& keeper, const wchar_t* kind, const std::wstring& table) {
  ComPtr<IStringArray> names;
  BString name;
  if (SUCCEEDED(keeper.GetNames(kind, table.c_str(), names.out()))) names->get_Element(0, name.out());
  return name;
}

}  // namespace

HRESULT ClassSettings::attach(IClass* featureClass) {
  class_ = featureClass;
  // Otherwise a class without settings would take over those of the class attached before.
  properties_ = nullptr;
  const auto keeper = keeperOf(featureClass);
  if (keeper) {
    const BString name = keptName(*keeper, kind_, datasetNameOf(featureClass));
    // A failed read is reported and not taken for missing settings: an empty set in their place
    // would overwrite the kept ones at the next save.
    if (!name.IsEmpty()) RETURN_IF_FAILED(keeper->GetProperties(kind_, name, properties_.out(), nullptr));
  }
  if (!properties_) properties_ = create<IPropertySet>(CLSID_PropertySet);
  return properties_ ? S_OK : E_FAIL;
}

HRESULT ClassSettings::save() {
  const auto keeper = keeperOf(class_.get());
  if (!keeper) return reportError(E_FAIL, L"The workspace keeps no settings of classes.");
  const std::wstring table = datasetNameOf(class_.get());
  const BString known = keptName(*keeper, kind_, table);
  // Settings that are there already keep their name, so saving twice makes no second set.
  if (!known.IsEmpty()) return keeper->PutProperties(kind_, known, table.c_str(), properties_.get());
  // Another class may have been called so before it was renamed.
  String name(table);
  {
    const KeptError quiet;  // the last one is not there
    ComPtr<IPropertySet> taken;
    // If "roads" is taken, roads_1 is tried, then roads_2, until a name has no properties to read.
    for (int number = 1; SUCCEEDED(keeper->GetProperties(kind_, name, taken.out(), nullptr)); ++number) {
      name = String::formatted(L"%s_%d", table, number);
    }
  }
  return keeper->PutProperties(kind_, name, table.c_str(), properties_.get());
}

// A name that is not there gives an empty value and no error, and so does a call before attach.
Variant ClassSettings::get(const wchar_t* name) const {
  Variant value;
  if (properties_) properties_->GetProperty(name, value.out());
  return value;
}

HRESULT ClassSettings::set(const wchar_t* name, const Variant& value) {
  return properties_ ? properties_->SetProperty(name, value) : E_UNEXPECTED;
}

}  // namespace qiro
