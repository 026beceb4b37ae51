/*
 * Turns the paths inside a value into relative ones for storing and back into full ones, and tells
 * which data is to keep its place. Both directions hand changePaths a function for a single path:
 * relativePath puts a leading dot before folders below the base, and fullPath only touches paths
 * that begin with such a dot. Data in a registered workspace, or all data when the option says so,
 * is not made relative unless a TravellingFolder holds it. UpdateCurrentWorkspace passes the
 * workspace setting on to the utilities.
 */
#include "qiro/utilities/storedpaths.h"

#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/documentplace.h"
#include "platform/text/relativepath.h"
#include "platform/text/variantvalue.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/utilities/folderworkspaces.h"
#include "src/utilities/valuepaths.h"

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
  // With the name "a.shp" the folder ".\data" gives ".\data\a.shp" and "C:/data" gives
  // "C:/data/a.shp".
  const bool relative = folder.StartsWith(L".");
  const wchar_t separator = relative || folder.Find(L'/') < 0 ? L'\\' : L'/';
  if (!name.IsEmpty() && !folder.IsEmpty() && folder.view().back() != separator) folder += separator;
  return folder + name;
}

// Relative paths begin with a dot and a separator: a hidden folder does not.
bool isDotRelative(std::wstring_view path) {
  const auto separatorAt = [&](std::size_t at) {
    return path.size() > at && (path[at] == L'/' || path[at] == L'\\');
  };
  // Passes ".\x" and "../x" but not ".git" or "..x", nor a bare "." or "..".
  return path.starts_with(L'.') && (separatorAt(1) || (path.starts_with(L"..") && separatorAt(2)));
}

NewPath relativePath(const String& base, const String& path) {
  String way;
  if (path.IsEmpty()) return {{}, false};
  const FolderAndName at(path);
  // The folder and the whole path are both asked about, as either may lead to a registered
  // workspace.
  const bool staysThere = !TravellingFolder::holds(path) &&
                          (DataByReferenceByLocation(at.folder) || DataByReferenceByLocation(path));
  if (staysThere || at.folder.FindNoCase(kPackageWorkspace) >= 0) return {};
  String folder;
  if (!qiro::ConvertToRelativePath(base, at.folder, folder)) return {{}, false};
  // The folder itself, or one around it, is found there whatever they are called.
  if (qiro::ConvertToRelativePath(base, path, way) && way.view().find_first_not_of(L".\\") == way.view().npos)
    return {way + L"\\"};
  if (folder.IsEmpty()) return {};
  // The bare forms are tested here because isDotRelative wants a separator after the dots. A
  // folder "data" becomes ".\data", so that fullPath can tell it from a path stored as it was; a
  // folder that came back unchanged gets no dot.
  const bool saysItself = folder == L"." || folder == L".." || isDotRelative(folder.view());
  if (folder.CompareNoCase(at.folder) != 0 && !saysItself) folder = L".\\" + folder;
  return {joined(folder, at.name)};
}

NewPath fullPath(const String& base, const String& path) {
  if (!isDotRelative(path.view())) return {{}, false};
  const FolderAndName at(path);
  String folder;
  return qiro::ConvertToFullPath(base, at.folder, folder) ? NewPath{joined(folder, at.name)} : NewPath{};
}

// The folder or connection file of the workspace that a name leads into; empty when there is none.
String workspacePath(IName* name) {
  const auto source = query<ICatalogWorkspaceSource>(name);
  ComPtr<IWorkspace> workspace;
  if (!source || FAILED(source->get_CatalogWorkspace(workspace.out())) || !workspace) return {};
  BString path;
  if (const auto place = query<IWorkspacePath>(workspace)) place->get_PathName(path.out());
  if (!path.IsEmpty()) return path.c_str();
  // A workspace without a path may still name its connection file, and then the folder of that
  // file is the answer.
  ComPtr<IPropertySet> connection;
  Variant file;
  workspace->get_ConnectionProperties(connection.out());
  if (connection) connection->GetProperty(L"ConnectionFile", file.out());
  return GPCatalogPath(file.text()).GetPath(false);
}

// A dataset answers with its workspace and a workspace name with itself; other names go to
// nameOfFolderWorkspace.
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
  changePaths(value, [&](const String& path) { return relativePath(base, path); });
}

void ConvertToFullPath(const String& base, IGPValue* value) {
  changePaths(value, [&](const String& path) { return fullPath(base, path); });
}

bool DataByReferenceByLocation(String path) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto options = query<IGPUtilitiesOptions>(utilities);
  VARIANT_BOOL answer = VARIANT_FALSE;
  if (options && SUCCEEDED(options->get_DataByReference(&answer)) && answer) return true;
  // A path that starts with a variable, such as %packageWorkspace%, is not looked up.
  if (!utilities || path.StartsWith(L"%")) return false;
  const auto places = create<IDataStoreRegistry>(CLSID_DataStoreRegistry);
  if (!places || FAILED(places->get_IsAvailable(&answer)) || !answer) return false;

  ComPtr<IName> name;
  utilities->GetNameForPath(path, name.out());
  // The registry is asked about workspaces, so the name is exchanged for that of the workspace's
  // own path when there is one.
  if (const String workspace = workspacePath(name.get()); !workspace.IsEmpty())
    utilities->GetNameForPath(workspace, name.out());
  const auto workspace = workspaceNameOf(name.get());
  // Registered remote databases do not count. Starting with their type keeps a call that succeeds
  // without setting it from giving true.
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
  // Without a workspace the utilities get null and not an empty text.
  utilities->put_CurrentWorkspace(path.IsEmpty() ? nullptr : path.c_str());
}

}  // namespace qiro::GeoprocessingUtil
