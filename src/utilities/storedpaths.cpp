#include "qiro/utilities/storedpaths.h"

#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/parameter.h"
#include "platform/gp/tables.h"
#include "platform/gp/toolbox.h"
#include "platform/text/catalogpath.h"
#include "platform/text/relativepath.h"
#include "platform/text/variantvalue.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/utilities/folderworkspaces.h"

namespace qiro::GeoprocessingUtil {
namespace {

constexpr std::wstring_view kPackageWorkspace = L"%packageWorkspace%";

// A path as a folder and a name in it; a path without a folder is one itself.
struct FolderAndName {
  String folder, name;

  explicit FolderAndName(const String& path) : folder(GPCatalogPath(path).GetPath(false)) {
    if (folder.IsEmpty())
      folder = path;
    else
      name = GPCatalogPath(path).GetFile();
  }
};

// Stored paths are written with "\" on every system; absolute ones keep the separator of their folder.
String joined(String folder, const String& name) {
  const bool relative = folder.StartsWith(L".");
  const wchar_t separator = relative || folder.Find(L'/') < 0 ? L'\\' : L'/';
  if (!name.IsEmpty() && !folder.IsEmpty() && folder.view().back() != separator) folder += separator;
  return folder + name;
}

bool isDotRelative(std::wstring_view path) {
  const auto separatorAt = [&](std::size_t at) {
    return path.size() > at && (path[at] == L'/' || path[at] == L'\\');
  };
  return path.starts_with(L'.') && (separatorAt(1) || (path.starts_with(L"..") && separatorAt(2)));
}

// What becomes of a path, and whether the children of a data element that has it are looked at too.
struct NewPath {
  String path;  // empty: the old one stays
  bool withChildren = true;
};
using Conversion = NewPath (*)(const String& base, const String& path);

NewPath relativePath(const String& base, const String& path) {
  if (path.IsEmpty()) return {{}, false};
  const FolderAndName at(path);
  if (DataByReferenceByLocation(at.folder) || DataByReferenceByLocation(path) ||
      at.folder.FindNoCase(kPackageWorkspace) >= 0)
    return {};
  String folder;
  if (!qiro::ConvertToRelativePath(base, at.folder, folder)) return {{}, false};
  if (folder.IsEmpty()) return {};
  if (folder.CompareNoCase(at.folder) != 0 && !folder.StartsWith(L".")) folder = L".\\" + folder;
  return {joined(folder, at.name)};
}

NewPath fullPath(const String& base, const String& path) {
  if (!isDotRelative(path.view())) return {{}, false};
  const FolderAndName at(path);
  String folder;
  return qiro::ConvertToFullPath(base, at.folder, folder) ? NewPath{joined(folder, at.name)} : NewPath{};
}

class StoredPaths {
 public:
  StoredPaths(const String& base, Conversion convert) : base_(base), convert_(convert) {}

  // The first kind that fits decides.
  void change(IGPValue* value) const {
    if (const auto variable = query<IGPVariable>(value)) return changeVariable(variable.get());
    if (const auto list = query<IGPMultiValue>(value)) return changeList(list.get());
    if (const auto table = query<IGPValueTable>(value)) return changeTable(table.get());
    if (query<IGPPathlessValue>(value)) return changeStored(query<IGPStoredPath>(value).get());
    if (const auto element = query<IDataElement>(value)) return changeElement(element.get());
    if (const auto layer = query<IGPLayer>(value)) return changeLayer(layer.get());
    if (const auto view = query<IGPTableView>(value)) {
      ComPtr<IDETable> element;
      view->get_DETable(element.out());
      changeElement(query<IDataElement>(element).get());
      return changeName(view.get());
    }
    if (const auto mapping = query<IGPFieldMapping>(value)) changeMapping(mapping.get());
  }

 private:
  // A variable hands out copies, so what was changed is given back.
  void changeVariable(IGPVariable* variable) const {
    const auto list = query<IGPVariableList>(variable);
    std::int32_t kind = 0, count = 0;
    if (list) list->get_Kind(&kind), list->get_Count(&count);
    for (std::int32_t i = 0; kind && i < count; ++i) {
      ComPtr<IGPValue> item;
      if (FAILED(list->get_Value(i, item.out())) || !item) continue;
      change(item.get());
      list->Replace(i, item.get());
    }
    ComPtr<IGPValue> value;
    if (!kind && SUCCEEDED(variable->get_Value(value.out())) && value) {
      change(value.get());
      variable->putref_Value(value.get());
    }
    changeStored(query<IGPVariablePath>(variable).get());
  }

  void changeList(IGPMultiValue* list) const {
    std::int32_t count = 0;
    list->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> value;
      if (SUCCEEDED(list->get_Value(i, value.out()))) change(value.get());
    }
  }

  void changeTable(IGPValueTable* table) const {
    std::int32_t count = 0;
    table->get_RecordCount(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IArray> record;
      if (FAILED(table->GetRecord(i, record.out()))) continue;
      for (const auto& value : elementsOf<IGPValue>(record)) change(value.get());
    }
  }

  void changeElement(IDataElement* element) const {
    BString path;
    if (!element || FAILED(element->get_CatalogPath(path.out()))) return;
    const NewPath changed = convert_(base_, path.c_str());
    if (!changed.path.IsEmpty()) element->put_CatalogPath(changed.path);
    ComPtr<IArray> children;
    if (changed.withChildren) element->get_Children(children.out());
    for (const auto& child : elementsOf<IGPValue>(children)) change(child.get());
  }

  void changeLayer(IGPLayer* layer) const {
    ComPtr<IDataElement> element;
    layer->get_DataElement(element.out());
    changeElement(element.get());
    // A feature layer keeps what its data was before its fields were chosen.
    ComPtr<IDEFeatureClass> before;
    if (const auto features = query<IGPFeatureLayerImpl>(layer)) features->get_OriginalDE(before.out());
    changeElement(query<IDataElement>(before).get());
    changeName(layer);
    ComPtr<IArray> children;
    if (const auto group = query<IGPCompositeLayer>(layer)) group->get_Children(children.out());
    for (const auto& child : elementsOf<IGPValue>(children)) change(child.get());
  }

  // Layers and tables are named by a map, or by the path of a layer file or a dataset.
  template <class Named>
  void changeName(Named* value) const {
    BString name;
    if (FAILED(value->get_NameString(name.out()))) return;
    const NewPath changed = convert_(base_, name.c_str());
    if (!changed.path.IsEmpty()) value->put_NameString(changed.path);
  }

  // Each field map names the tables that its fields come from.
  void changeMapping(IGPFieldMapping* mapping) const {
    std::int32_t count = 0, inputs = 0;
    mapping->get_FieldMapCount(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPFieldMap> map;
      if (FAILED(mapping->GetFieldMap(i, map.out())) || !map) continue;
      map->get_InputFieldCount(&inputs);
      for (std::int32_t input = 0; input < inputs; ++input) {
        ComPtr<IGPValue> table;
        if (SUCCEEDED(map->get_InputTable(input, table.out()))) change(table.get());
      }
      mapping->ReplaceFieldMap(i, map.get());
    }
  }

  template <class HasPath>
  void changeStored(HasPath* stored) const {
    BString path;
    if (!stored || FAILED(stored->get_Path(path.out()))) return;
    const NewPath changed = convert_(base_, path.c_str());
    if (!changed.path.IsEmpty()) stored->put_Path(changed.path);
  }

  const String& base_;
  const Conversion convert_;
};

// The folder or connection file of the workspace that a name leads into; empty when there is none.
String workspacePath(IName* name) {
  const auto source = query<ICatalogWorkspaceSource>(name);
  ComPtr<IWorkspace> workspace;
  if (!source || FAILED(source->get_CatalogWorkspace(workspace.out())) || !workspace) return {};
  BString path;
  if (const auto place = query<IWorkspacePath>(workspace)) place->get_PathName(path.out());
  if (!path.IsEmpty()) return path.c_str();
  ComPtr<IPropertySet> connection;
  Variant file;
  workspace->get_ConnectionProperties(connection.out());
  if (connection) connection->GetProperty(L"ConnectionFile", file.out());
  return GPCatalogPath(file.text()).GetPath(false);
}

ComPtr<IWorkspaceName> workspaceNameOf(IName* name) {
  ComPtr<IWorkspaceName> workspace;
  if (const auto dataset = query<IDatasetName>(name)) {
    dataset->get_WorkspaceName(workspace.out());
    return workspace;
  }
  workspace = query<IWorkspaceName>(name);
  return workspace ? workspace : nameOfFolderWorkspace(name);
}

}  // namespace

void ConvertToRelativePath(const String& base, IGPValue* value) {
  StoredPaths(base, relativePath).change(value);
}

void ConvertToFullPath(const String& base, IGPValue* value) { StoredPaths(base, fullPath).change(value); }

bool DataByReferenceByLocation(String path) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto options = query<IGPUtilitiesOptions>(utilities);
  VARIANT_BOOL answer = VARIANT_FALSE;
  if (options && SUCCEEDED(options->get_DataByReference(&answer)) && answer) return true;
  if (!utilities || path.StartsWith(L"%")) return false;
  const auto places = create<IDataStoreRegistry>(CLSID_DataStoreRegistry);
  if (!places || FAILED(places->get_IsAvailable(&answer)) || !answer) return false;

  ComPtr<IName> name;
  utilities->GetNameForPath(path, name.out());
  if (const String workspace = workspacePath(name.get()); !workspace.IsEmpty())
    utilities->GetNameForPath(workspace, name.out());
  const auto workspace = workspaceNameOf(name.get());
  auto type = qiroRemoteDatabaseWorkspace;
  return workspace && SUCCEEDED(places->IsRegistered(query<IName>(workspace).get(), &answer)) && answer &&
         SUCCEEDED(workspace->get_Type(&type)) && type != qiroRemoteDatabaseWorkspace;
}

void UpdateCurrentWorkspace(IGPEnvironmentManager* environments, IGPUtilities* utilities) {
  ComPtr<IGPEnvironment> setting;
  if (!environments || !utilities ||
      FAILED(environments->FindEnvironment(GPEnvConstants::c_workspace, setting.out())) || !setting)
    return;
  const String path = GPFunctionBase::GetCurrentWorkspace(environments);
  utilities->put_CurrentWorkspace(path.IsEmpty() ? nullptr : path.c_str());
}

}  // namespace qiro::GeoprocessingUtil
