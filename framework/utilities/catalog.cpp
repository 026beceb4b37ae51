#include "framework/utilities/catalog.h"

#include <map>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/os/files.h"
#include "platform/raster/formats.h"
#include "platform/text/catalogpath.h"

namespace qiro {
namespace {

// Files that are datasets of a folder, by their extension.
constexpr struct {
  const wchar_t* extension;
  const CLSID* factory;
} kDataFiles[] = {
    {L"shp", &CLSID_ShapefileWorkspaceFactory}, {L"dbf", &CLSID_ShapefileWorkspaceFactory},
    {L"csv", &CLSID_TextFileWorkspaceFactory},  {L"txt", &CLSID_TextFileWorkspaceFactory},
    {L"tab", &CLSID_TextFileWorkspaceFactory},
};

CLSID databaseFactory(const GPCatalogPath& database) {
  if (database.CompareNoCase(L"in_memory") == 0) return CLSID_InMemoryWorkspaceFactory;
  const String extension = database.GetExtension(false);
  if (extension.CompareNoCase(L"gdb") == 0) return CLSID_FileGeodatabaseWorkspaceFactory;
  if (extension.CompareNoCase(L"mdb") == 0) return CLSID_AccessWorkspaceFactory;
  if (extension.CompareNoCase(L"pld") == 0) return CLSID_PldWorkspaceFactory;
  return CLSID_SqliteWorkspaceFactory;
}

CLSID fileFactory(const GPCatalogPath& path) {
  const String extension = path.GetExtension(false);
  for (const auto& kind : kDataFiles) {
    if (extension.CompareNoCase(kind.extension) == 0) return *kind.factory;
  }
  const bool isRaster = !extension.IsEmpty() && rasterFormatOfFile(path.view());
  return isRaster ? CLSID_RasterWorkspaceFactory : CLSID_NULL;
}

// Files in the folder of another one; `factory` tells what kinds of files count.
CatalogPlace placeInFolder(const GPCatalogPath& file, const CLSID& factory) {
  return {factory, file.GetPath(), L"", file.GetFile()};
}

ComPtr<IName> fileName(const String& path) {
  const auto name = create<IFileName>(CLSID_FileName);
  if (name) name->put_Path(path);
  return query<IName>(name);
}

struct Memory {
  int depth = 0;
  std::map<String, ComPtr<IName>> names;  // null for nothing there
};
thread_local Memory memory;

ComPtr<IName> lookUp(const String& path);

HRESULT openWorkspaceAt(const CatalogPlace& place, ComPtr<IWorkspace>& workspace) {
  const auto factory = create<IWorkspaceFactory>(place.factory);
  if (!factory)
    return reportError(REGDB_E_CLASSNOTREG, L"'" + place.workspace.str() + L"' cannot be opened here.");
  return factory->OpenFromFile(place.workspace, 0, workspace.out());
}

ComPtr<IName> nameInWorkspace(const CatalogPlace& place) {
  ComPtr<IWorkspace> workspace;
  ComPtr<IDatasetName> found;
  if (FAILED(openWorkspaceAt(place, workspace))) return nullptr;
  const auto names = query<IWorkspaceNames>(workspace);
  // The rasters of a catalog have names of their own there.
  if (VARIANT_BOOL inCatalog = VARIANT_FALSE;
      names && !place.container.IsEmpty() &&
      SUCCEEDED(names->NameExists(qiroDTRasterCatalog, place.container, &inCatalog)) && inCatalog) {
    names->GetName(qiroDTRasterDataset, place.container + L"/" + place.name, found.out());
    return query<IName>(found);
  }
  if (names && SUCCEEDED(names->GetName(qiroDTAny, place.name, found.out()))) return query<IName>(found);
  // The .dbf of a shapefile is no dataset beside it, and a table for those who ask for it.
  ComPtr<ITable> table;
  ComPtr<IName> name;
  if (place.factory == CLSID_ShapefileWorkspaceFactory &&
      SUCCEEDED(query<IFeatureWorkspace>(workspace)->OpenTable(place.name, table.out())))
    query<IDataset>(table)->get_FullName(name.out());
  return name;
}

// Outputs in folders may be named without the extension that their file has.
ComPtr<IName> shapefileNamed(const String& path) {
  for (const wchar_t* extension : {L".shp", L".dbf"}) {
    if (!FileExists((path + extension).view())) continue;
    const GPCatalogPath file(path + extension);
    return nameInWorkspace({CLSID_ShapefileWorkspaceFactory, file.GetPath(), L"", file.GetFile()});
  }
  return nullptr;
}

}  // namespace

CatalogPlace catalogPlace(const String& text) {
  const GPCatalogPath path(text);
  const GPCatalogPath database(path.GetDatabase());
  CatalogPlace place;
  if (!database.IsEmpty()) {
    const FileSystemPath inner(path.GetInnerPath());
    place.factory = databaseFactory(database);
    place.workspace = database;
    place.container = inner.GetPath();
    place.name = inner.GetFile();
  } else if (place.factory = fileFactory(path); place.factory != CLSID_NULL) {
    place.workspace = path.GetPath();
    place.name = path.GetFile();
  } else {
    place.workspace = text;
  }
  return place;
}

String outputCatalogPath(const String& text, const String& currentWorkspace) {
  const GPCatalogPath path(text);
  if (text.IsEmpty() || !path.IsRelative() || path.GetDatabase().CompareNoCase(L"in_memory") == 0)
    return text;
  // The workspace may have a relative path itself.
  FileSystemPath full(currentWorkspace.IsEmpty() ? currentDirectory()
                                                 : outputCatalogPath(currentWorkspace, L""));
  full.AppendFile(text);
  return full;
}

String fullCatalogPath(const String& text, const String& currentWorkspace) {
  const String inWorkspace = outputCatalogPath(text, currentWorkspace);
  const String inFolder = outputCatalogPath(text, L"");
  return inWorkspace != inFolder && !existingName(inWorkspace) && existingName(inFolder) ? inFolder
                                                                                         : inWorkspace;
}

RememberedLookups::RememberedLookups() { ++memory.depth; }
RememberedLookups::~RememberedLookups() {
  if (--memory.depth == 0) memory = {};
}

ComPtr<IName> existingName(const String& path) {
  if (memory.depth == 0) return lookUp(path);
  const auto known = memory.names.find(path);
  return known != memory.names.end() ? known->second : memory.names[path] = lookUp(path);
}

namespace {
ComPtr<IName> lookUp(const String& path) {
  const KeptError kept;  // a failed look-up is an answer: its sentence must not be taken for an error later
  if (path.IsEmpty()) return nullptr;
  CatalogPlace place = catalogPlace(path);
  // A raster may have any name.
  if (place.factory == CLSID_NULL && isRasterFile(path.view()))
    place = placeInFolder(path, CLSID_RasterWorkspaceFactory);
  if (place.factory == CLSID_NULL) return FileExists(path.view()) ? fileName(path) : shapefileNamed(path);
  if (!place.name.IsEmpty()) {
    const auto name = nameInWorkspace(place);
    // A text file that is no table is still a file.
    return name || GPCatalogPath(path).GetDatabase().IsEmpty() == false || !FileExists(path.view())
               ? name
               : fileName(path);
  }
  VARIANT_BOOL exists = VARIANT_FALSE;
  const auto factory = create<IWorkspaceFactory>(place.factory);
  if (!factory || FAILED(factory->IsWorkspace(place.workspace, &exists)) || !exists) return nullptr;
  return workspaceName(place);
}
}  // namespace

ComPtr<IName> workspaceName(const CatalogPlace& place) {
  if (place.factory == CLSID_NULL) return place.workspace.IsEmpty() ? nullptr : fileName(place.workspace);
  const auto name = create<IWorkspaceName>(CLSID_WorkspaceName);
  const String progId = progIdOf(place.factory);
  if (!name || progId.IsEmpty()) return nullptr;
  name->put_PathName(place.workspace);
  name->put_WorkspaceFactoryProgID(progId);
  return query<IName>(name);
}

ComPtr<IName> newDatasetName(const String& path, REFCLSID kind) {
  CatalogPlace place = catalogPlace(path);
  if (place.factory == CLSID_NULL) {
    // A bare name in a folder: its datasets are shapefiles and the tables beside them.
    place = placeInFolder(path, CLSID_ShapefileWorkspaceFactory);
  }
  const bool inFolder = GPCatalogPath(path).GetDatabase().IsEmpty();
  if (kind == CLSID_RasterDatasetName && inFolder) place = placeInFolder(path, CLSID_RasterWorkspaceFactory);
  const auto name = create<IDatasetName>(kind);
  const auto workspace = query<IWorkspaceName>(workspaceName(place));
  if (!name || !workspace) return nullptr;
  name->put_Name(place.name);
  name->putref_WorkspaceName(workspace.get());
  if (const auto member = query<IFeatureClassName>(name); member && !place.container.IsEmpty()) {
    const auto container = create<IDatasetName>(CLSID_FeatureDatasetName);
    container->put_Name(place.container);
    container->putref_WorkspaceName(workspace.get());
    member->putref_FeatureDatasetName(container.get());
  }
  return query<IName>(name);
}

HRESULT openDatasetAt(const String& path, ComPtr<IUnknown>& dataset) {
  if (const auto name = existingName(path)) return name->Open(dataset.out());
  return reportError(STG_E_FILENOTFOUND, L"'" + path.str() + L"' does not exist.");
}

String progIdOf(REFCLSID classId) {
  wchar_t* text = nullptr;
  if (FAILED(ProgIDFromCLSID(classId, &text))) return {};
  const String progId(text);
  CoTaskMemFree(text);
  return progId;
}

String catalogPathOf(IName* name) {
  BString text;
  if (const auto file = query<IFileName>(name)) return file->get_Path(text.out()), String(text.c_str());
  if (const auto workspace = query<IWorkspaceName>(name))
    return workspace->get_PathName(text.out()), String(text.c_str());
  const auto dataset = query<IDatasetName>(name);
  ComPtr<IWorkspaceName> workspace;
  if (!dataset || FAILED(dataset->get_WorkspaceName(workspace.out())) || !workspace) return {};
  workspace->get_PathName(text.out());
  FileSystemPath path(text.c_str());
  ComPtr<IDatasetName> container;
  if (const auto member = query<IFeatureClassName>(name)) member->get_FeatureDatasetName(container.out());
  if (container && SUCCEEDED(container->get_Name(text.out()))) path.AppendFile(text);
  dataset->get_Name(text.out());
  path.AppendFile(text);
  return path;
}

String catalogPathOf(IDataset* dataset) {
  ComPtr<IName> name;
  return dataset && SUCCEEDED(dataset->get_FullName(name.out())) ? catalogPathOf(name.get()) : String();
}

}  // namespace qiro
