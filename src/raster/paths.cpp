// From the path of an output to its workspace, its name there and its format.
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/os/folders.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/rasterdataset.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/outputs/workspaces.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

constexpr const wchar_t* kMemory = L"in_memory";

struct FileFormat {
  const wchar_t *extension, *format;
};
constexpr FileFormat kFileFormats[] = {
    {L"", L"GRID"},        {L".tif", L"TIFF"},  {L".img", L"IMAGINE Image"},
    {L".cache", L"CACHE"}, {L".crf", L"CACHE"}, {L".yrv", L"YRV"}};
constexpr FileFormat kExtensionOfFormat[] = {
    {L"", L"GRID"}, {L"", L"GRID Stack 7.x"}, {L".img", L"IMAGINE Image"}, {L".tif", L"TIFF"}};

bool isWhole(const String& path) {
  const FileSystemPath file(path);
  const String folder = file.GetPath();
  return !file.IsRelative() || (!folder.IsEmpty() && !folder.StartsWith(L"."));
}

bool isFileGeodatabase(IWorkspaceName* workspace) {
  BString progId;
  if (!workspace || FAILED(workspace->get_WorkspaceFactoryProgID(progId.out()))) return false;
  return String(progId.c_str()).StartsWithNoCase(L"qiroDataSourcesGDB.FileGDBWorkspaceFactory");
}

// Where a database is told by its path, no factory need be asked.
const wchar_t* formatInWorkspace(qiroWorkspaceType type, IWorkspaceName* workspace) {
  switch (type) {
    case qiroInMemoryWorkspace:
      return L"MEM";
    case qiroRemoteDatabaseWorkspace:
      return L"PLR";
    case qiroLocalDatabaseWorkspace:
      return isFileGeodatabase(workspace) ? L"FGDBR" : L"IMAGINE Image";
    default:
      return L"GRID";
  }
}

}  // namespace

ComPtr<IWorkspaceName> rastertools::workspaceNameOf(IName* name) {
  auto workspace = query<IWorkspaceName>(name);
  if (const auto dataset = query<IDatasetName>(name); dataset && !workspace)
    dataset->get_WorkspaceName(workspace.out());
  return workspace;
}

HRESULT rastertools::formatOfFile(const String& path, BString& format) {
  const String extension = GPCatalogPath(path).GetExtension(true);
  for (const FileFormat& known : kFileFormats) {
    if (extension.CompareNoCase(known.extension) == 0) return format = known.format, S_OK;
  }
  return format = L"GRID", E_FAIL;
}

namespace {

bool holdsDatasets(IDatasetName& name) {
  qiroDatasetType type = qiroDTAny;
  name.get_Type(&type);
  return type == qiroDTContainer || type == qiroDTFeatureDataset || type == qiroDTRasterCatalog;
}

}  // namespace

BOOL GPRasterFuncBase::IsFullFileSystemPath(const wchar_t* path) { return path && isWhole(path); }
BOOL GPRasterFuncBase::OutputDEHasFullPath(IDataElement* element) { return isWhole(pathOf(element)); }

void GPRasterFuncBase::CreateFullPath(IWorkspace* workspace, const BString& name, FileSystemPath& path) {
  if (IsFullFileSystemPath(name)) {
    path = FileSystemPath(name.c_str());
    return;
  }
  path = workspace ? FileSystemPath(GEOUTIL_GetWorkspacePathName(workspace, false))
                   : FileSystemPath(QiroOSDir::GetTempPathW().c_str());
  path.AppendFile(name);
}

void GPRasterFuncBase::GetGxFullPath(const BString& name, FileSystemPath& path) {
  ComPtr<IName> found;
  BString workspace;
  path = FileSystemPath(name.c_str());
  if (SUCCEEDED(m_utilities->GetNameForPath(name, found.out())) && found) return;
  m_utilities->get_CurrentWorkspace(workspace.out());
  path = workspace.IsEmpty() ? FileSystemPath(QiroOSDir::GetTempPathW().c_str())
                             : FileSystemPath(workspace.c_str());
  path.AppendFile(name);
}

String GPRasterFuncBase::GetParentFromString(const String& path, bool withoutSeparator, bool resolve) {
  if (path.IsEmpty()) return {};
  BString whole;
  if (resolve) query<IGPUtilitiesData>(m_utilities)->QualifyPath(path, whole.out());
  return GPCatalogPath(whole.IsEmpty() ? path : String(whole.c_str())).GetPath(!withoutSeparator);
}

HRESULT GPRasterFuncBase::CreateParentFromCatalogPath(const wchar_t* path, IName** name, bool resolve) {
  if (!name) return E_POINTER;
  ComPtr<IName> found;
  const String parent = GetParentFromString(path, true, resolve);
  if (parent.IsEmpty()) return E_FAIL;
  RETURN_IF_FAILED(m_utilities->GetNameForPath(parent, found.out()));
  return found ? found.copyTo(name) : E_FAIL;
}

HRESULT GPRasterFuncBase::GetOutDEWorkspaceInfo(IDataElement* element, BOOL* inDatabase, BString& path,
                                                IName** workspace) {
  if (!element || !inDatabase || !workspace) return E_POINTER;
  *inDatabase = 0, *workspace = nullptr;
  BString given;
  path = BString();
  RETURN_IF_FAILED(element->get_CatalogPath(given.out()));
  if (given.IsEmpty()) return E_FAIL;
  if (query<IGPUtilitiesData>(m_utilities)->QualifyPath(given, path.out()) != S_OK || path.IsEmpty())
    path = given;
  const String parent = GetParentFromString(path.c_str(), true, true);
  *inDatabase = GEOUTIL_GetWorkspaceType(parent) != qiroFileSystemWorkspace;

  ComPtr<IName> name;
  if (const auto named = query<IDataElementName>(element)) named->get_NameObject(name.out());
  if (const auto own = query<IDatasetName>(name) ? workspaceNameOf(name.get()) : nullptr)
    return query<IName>(own).copyTo(workspace);
  RETURN_IF_FAILED(m_utilities->GetNameForPath(parent, name.out()));
  const auto parentDataset = query<IDatasetName>(name);
  if (!name || (parentDataset && !holdsDatasets(*parentDataset) && !query<IDERasterBand>(element)))
    return E_FAIL;
  // An output in a feature dataset goes into the database around it.
  const auto database = *inDatabase ? query<IName>(workspaceNameOf(name.get())) : name;
  return (database ? database : name).copyTo(workspace);
}

HRESULT GPRasterFuncBase::MakeRasterWorkspace(IDEWorkspace* element, IWorkspace** workspace) {
  if (!element || !workspace) return E_POINTER;
  *workspace = nullptr;
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  String path;
  element->get_WorkspaceType(&type);
  if (type == qiroFileSystemWorkspace) path = pathOfWorkspace(element);
  if (path.IsEmpty() || path.StartsWithNoCase(kMemory)) {
    const auto environment = create<IRasterAnalysisEnvironment>(CLSID_RasterAnalysisEnvironment);
    return environment ? environment->get_OutWorkspace(workspace) : E_FAIL;
  }
  return GEOUTIL_OpenWorkspace(CLSID_RasterWorkspaceFactory, path, workspace);
}

String rastertools::pathOfWorkspace(IDEWorkspace* element) {
  const String path = pathOf(query<IDataElement>(element).get());
  ComPtr<IPropertySet> connection;
  Variant database;
  BString text;
  if (!path.IsEmpty()) return path;
  element->get_ConnectionProperties(connection.out());
  if (connection && SUCCEEDED(connection->GetProperty(L"DATABASE", database.out())) &&
      !database.text().IsEmpty())
    return database.text();
  element->get_ConnectionString(text.out());
  return text.c_str();
}

BOOL GPRasterFuncBase::IsSameSourceWorkspace(IWorkspace* one, IWorkspace* other) {
  return one && other && outputs::factoryClassOf(one) == outputs::factoryClassOf(other);
}
BOOL GPRasterFuncBase::IsShapefileWorkspace(IWorkspace* workspace) {
  return workspace && outputs::isShapefileWorkspace(workspace);
}

GPRasterFuncBase::GPRA_WSF_ENUM GPRasterFuncBase::GetFCWorkspaceFactoryEnum(IName* workspace,
                                                                            const String& extension) {
  static constexpr struct {
    const wchar_t* factory;
    GPRA_WSF_ENUM kind;
  } kDatabases[] = {{L"qiroDataSourcesGDB.PGDBWorkspaceFactory", GPRA_WSF_PGDB},
                    {L"qiroDataSourcesGDB.FileGDBWorkspaceFactory", GPRA_WSF_FILEGDB},
                    {L"qiroDataSourcesGDB.PLDWorkspaceFactory", GPRA_WSF_PLD}};
  BString progId;
  if (const auto name = query<IWorkspaceName>(workspace)) {
    name->get_WorkspaceFactoryProgID(progId.out());
    for (const auto& database : kDatabases) {
      if (String(progId.c_str()).StartsWithNoCase(database.factory)) return database.kind;
    }
    return GPRA_WSF_OTHER;
  }
  if (extension.IsEmpty()) return GPRA_WSF_COVERAGE;
  return extension.CompareNoCase(L".shp") == 0 ? GPRA_WSF_SHAPEFILE : GPRA_WSF_OTHER;
}

HRESULT GPRasterFuncBase::GetInputRasterFormat(IDEGeoDataset* element, BString& format) {
  if (!element) return E_POINTER;
  format = L"GRID";
  if (const auto dataset = query<IDERasterDataset>(element)) return dataset->get_Format(format.out());
  const auto layer = layerOf<IGPRasterLayer>(element);
  if (!layer) return E_FAIL;
  ComPtr<IDataElement> shown;
  query<IGPLayer>(layer)->get_DataElement(shown.out());
  if (const auto dataset = query<IDERasterDataset>(shown)) return dataset->get_Format(format.out());
  ComPtr<IRaster> raster;
  ComPtr<IRasterDataset> dataset;
  m_rasterHelper->GetRasterOfLayer(layer.get(), raster.out());
  if (raster) raster->get_RasterDataset(dataset.out());
  return dataset ? dataset->get_Format(format.out()) : E_FAIL;
}

HRESULT GPRasterFuncBase::GetOutputRasterFormat(const BString& text, BString& format, IName* given) {
  const String path(text.c_str());
  format = L"GRID";
  if (path.StartsWithNoCase(kMemory)) return format = L"MEM", S_OK;
  if (isAddress(path)) return format = L"CACHE", S_OK;
  const auto type = GEOUTIL_GetWorkspaceType(GetParentFromString(path, true, true));
  if (type == qiroFileSystemWorkspace) return formatOfFile(path, format);
  ComPtr<IName> name(given);
  if (!workspaceNameOf(given)) CreateParentFromCatalogPath(path, name.out(), false);
  return format = formatInWorkspace(type, workspaceNameOf(name.get()).get()), S_OK;
}

BOOL GPRasterFuncBase::GetExtensionFromOutRasterFormat(const wchar_t* format, BString& extension) {
  extension = L"";
  for (const FileFormat& known : kExtensionOfFormat) {
    if (String(format).CompareNoCase(known.format) == 0) return extension = known.extension, 1;
  }
  return 0;
}

String GPRasterFuncBase::QuoteName(const String& text) {
  String quoted = text;
  quoted.Replace(L"'", L"''");
  return L"'" + quoted + L"'";
}

}  // namespace qiro
