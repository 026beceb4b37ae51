// Where rasters of an analysis come from and go: workspaces, and free names in them.
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/place.h"
#include "platform/geometry/geometry.h"
#include "platform/os/files.h"
#include "platform/raster/analysisutil.h"

namespace qiro {
namespace {

// The number stays whole and the prefix gives way to it: "raster", 12 and a length of 7 give
// "raste12", since 7 - 2 leaves five characters. The length must leave room for the digits.
String withinLength(const String& prefix, int number, std::int32_t length) {
  const String count = String::formatted(L"%d", number);
  return prefix.Left(std::min(prefix.GetLength(), length - count.GetLength())) + count;
}

}  // namespace

// Judged from the text alone, without opening anything. Backslashes become slashes before the path
// is parsed. A path without a database part counts as a folder, and a database is local unless its
// extension is "pld".
qiroWorkspaceType GEOUTIL_GetWorkspaceType(const wchar_t* text) {
  String path(text);
  path.Replace(L'\\', L'/');
  const GPCatalogPath database(GPCatalogPath(path).GetDatabase());
  if (database.IsEmpty()) return qiroFileSystemWorkspace;
  if (database.CompareNoCase(L"in_memory") == 0) return qiroInMemoryWorkspace;
  const bool isRemote = database.GetExtension(false).CompareNoCase(L"pld") == 0;
  return isRemote ? qiroRemoteDatabaseWorkspace : qiroLocalDatabaseWorkspace;
}
qiroWorkspaceType GEOUTIL_GetWorkspaceType(IWorkspace* workspace) {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  // The result code is not looked at: a null workspace counts as a folder.
  if (workspace) workspace->get_Type(&type);
  return type;
}
qiroWorkspaceType GEOUTIL_GetWorkspaceType(IWorkspaceName* workspace) {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  if (workspace) workspace->get_Type(&type);
  return type;
}

String GEOUTIL_GetWorkspacePathName(IWorkspace* workspace, bool withSeparator) {
  BString path;
  if (workspace) workspace->get_PathName(path.out());
  String text(path.c_str());
  // An empty path stays empty; with a separator it would name the root.
  if (withSeparator && !text.IsEmpty() && !text.EndsWithNoCase(L"/")) text += L"/";
  return text;
}

std::int32_t GEOUTIL_IsSameWorkspace(IWorkspace* one, IWorkspace* other) {
  // Null is the same as nothing, not even as another null.
  if (!one || !other) return 0;
  // A folder is a workspace for each kind of files.
  return isSameObject(one, other) || Place::of(one) == Place::of(other);
}

// A path that is no folder gives 0, so 0 does not mean that one can write there.
std::int32_t GEOUTIL_IsReadOnlyFolder(const wchar_t* path) {
  return isFolder(String(path).view()) && !isWritableFolder(String(path).view());
}

HRESULT GEOUTIL_OpenWorkspace(REFCLSID factoryClass, const wchar_t* path, IWorkspace** workspace) {
  if (!workspace) return E_POINTER;
  *workspace = nullptr;
  const auto factory = create<IWorkspaceFactory>(factoryClass);
  return factory ? factory->OpenFromFile(path, 0, workspace) : E_FAIL;
}

HRESULT GEOUTIL_GetDatasetFullPath(IDataset* dataset, String& path) {
  if (!dataset) return E_POINTER;
  ComPtr<IWorkspace> workspace;
  BString name;
  RETURN_IF_FAILED(dataset->get_Workspace(workspace.out()));
  RETURN_IF_FAILED(dataset->get_Name(name.out()));
  GPCatalogPath full(GEOUTIL_GetWorkspacePathName(workspace.get(), false));
  // A dataset that is itself a workspace already has its full path, so no name is put behind it.
  if (!query<IWorkspace>(dataset)) full.AppendFile(name);
  const bool isShapefile = full.GetExtension(false).CompareNoCase(L"shp") == 0;
  // Takes off the four characters of ".shp": "d/roads.shp" becomes "d/roads".
  path = isShapefile ? full.Left(full.GetLength() - 4) : String(full);
  return S_OK;
}

// Counts up from 1 until nothing has the path. It is only tested, not created, so a second call
// gives the same path until the caller has made something there.
String GEOUTIL_CreateTempName(const wchar_t* folder, const wchar_t* prefix, std::int32_t maximumLength) {
  for (int number = 1;; ++number) {
    FileSystemPath path(folder);
    path.AppendFile(withinLength(prefix, number, maximumLength));
    if (!path.Exists()) return path;
  }
}
String GEOUTIL_CreateTempNameExt(const wchar_t* folder, const wchar_t* prefix, const wchar_t* extension) {
  for (int number = 1;; ++number) {
    FileSystemPath path(folder);
    // The extension is put on as it is and must bring its dot: "tmp", 1 and ".tif" give
    // "tmp1.tif".
    path.AppendFile(String::formatted(L"%s%d%s", prefix, number, extension));
    if (!path.Exists()) return path;
  }
}

}  // namespace qiro
