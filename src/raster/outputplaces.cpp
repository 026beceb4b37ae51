// Where an output may go that nobody has named yet: its workspace, its extension, and what a server puts in
// front of its name.
#include "platform/carto/layer.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/connection.h"
#include "platform/gp/domain.h"
#include "platform/gp/tables.h"
#include "platform/os/files.h"
#include "platform/os/folders.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// For outputs whose inputs lie where nothing can be written.
String fallbackFolder() {
  // The local folder is created on first use; if that fails, the temporary folder takes its place.
  const std::wstring own = QiroOSDir::GetAppDataLocalDir(L"Gridsage", true);
  return CreateDirectories(own) ? own : QiroOSDir::GetTempPathW();
}

// The folder or database around an input; empty where no output can lie beside it.
String placeBeside(const BString& input, const BString& container) {
  const String parent = GPCatalogPath(input.c_str()).GetPath();
  // What lies inside a netCDF file has that file as its parent: for C:\data\sea.nc\temp it is
  // C:\data\sea.nc, which is no folder to write into.
  const bool isForeign = parent.FindNoCase(L".nc") >= 0 || parent.FindNoCase(L"<WCS_GDAL") > 0;
  return container.IsEmpty() && !isForeign ? parent : String();
}

bool isWorkspace(IName* name, const String& path) {
  // A folder counts even if no name was found for it, so name may be null here.
  return query<IWorkspaceName>(name) || isFolder(path.view());
}

// A geodatabase in one file takes new data only where its folder can be written.
bool isReadOnly(const String& place) {
  // For C:\data\city.mdb the folder C:\data is tested; a geodatabase that is itself a folder is
  // tested directly.
  const bool isFile =
      GEOUTIL_GetWorkspaceType(place) == qiroLocalDatabaseWorkspace && !isFolder(place.view());
  return GEOUTIL_IsReadOnlyFolder(isFile ? String(GPCatalogPath(place).GetPath()) : place);
}

}  // namespace

// Gives the extension without its dot. For a type that has none here, the caller's text stays
// unchanged, with S_OK.
HRESULT GPRasterFuncBase::SetDefaultOutputExtension(IGPDataType* type, std::int32_t index,
                                                    const ParamRecord* record, IArray* parameters,
                                                    String& extension) {
  if (query<IGPShapeFileType>(type)) return extension = L"shp", S_OK;
  if (query<IDETableType>(type)) return extension = L"dbf", S_OK;
  if (query<IGPFileType>(type) && record && record->dataTypeCLSID &&
      *record->dataTypeCLSID == CLSID_DEFileType) {
    ComPtr<IGPDomain> domain;
    BString first;
    if (const auto parameter = elementAt<IGPParameter>(parameters, index))
      parameter->get_Domain(domain.out());
    const auto files = query<IGPFileDomain>(domain);
    if (!files) return S_OK;
    // A file domain whose first type cannot be read is a failure, unlike a missing domain, which
    // only leaves the extension alone.
    RETURN_IF_FAILED(files->get_FileType(0, first.out()));
    return extension = first.c_str(), S_OK;
  }
  if (query<IGPLayerType>(type)) extension = L"lyr";
  return S_OK;
}

HRESULT GPRasterFuncBase::GetInputPaths(IGPValue* input, BString& path, BString& containerPath) {
  // Both are emptied first, so constants and values without a path give two empty texts and S_OK.
  path = containerPath = BString();
  if (!input || query<IGPPathlessValue>(input) || query<IConstantValue>(input) || constantOf(input))
    return S_OK;
  auto element = query<IDataElement>(input);
  if (const auto layer = layerOf(input); layer && !element) layer->get_DataElement(element.out());
  String found = pathOf(element.get());
  // A band lies inside its dataset, so the path goes up one step: C:\data\dem.tif\Band_1 becomes
  // C:\data\dem.tif. Otherwise the raster itself would be taken for the place of the output.
  if (query<IDERasterBand>(element) || query<IDECoverageFeatureClass>(element))
    found = GetParentFromString(found, true, false);
  // For a value table the source text replaces whatever path was found; the text of the value is
  // used only when no path is there.
  if (const auto source = query<IGPValueTable>(input) ? query<ISourceText>(input) : nullptr) {
    BString text;
    source->get_SourceText(text.out());
    found = text.c_str();
  } else if (found.IsEmpty()) {
    found = textOf(input);
  }
  if (found.IsEmpty()) return S_OK;

  ComPtr<IName> container;
  // If the path cannot be qualified, the text found so far is used as it is.
  if (query<IGPUtilitiesData>(m_utilities)->QualifyPath(found, path.out()) != S_OK || path.IsEmpty())
    path = BString(found);
  const String parent = GetParentFromString(path.c_str(), true, false);
  m_utilities->GetNameForPath(parent, container.out());
  // Only a raster catalog counts as a container. Passed on to GetDefaultOutputWorkspaceInfo, it
  // keeps placeBeside from offering the catalog as a place.
  if (query<IRasterCatalogName>(container)) containerPath = BString(parent);
  return S_OK;
}

HRESULT GPRasterFuncBase::GetDefaultOutputWorkspaceInfo(const BString& inputPath,
                                                        const BString& containerPath, IGPDataType* type,
                                                        String& workspace, BOOL* notWorkspace,
                                                        IName** workspaceName, BOOL* reserved) {
  if (!notWorkspace || !workspaceName || !reserved) return E_POINTER;
  *notWorkspace = *reserved = 0, *workspaceName = nullptr;
  // This must be read before workspace is filled below, or a derived place would pass for one the
  // caller chose.
  const bool isChosen = !workspace.IsEmpty();
  ComPtr<IName> name;
  // Path and name change together through this; setting workspace alone would leave the name of
  // the old place.
  const auto settle = [&](const String& place) {
    workspace = place;
    m_utilities->GetNameForPath(workspace, name.out());
  };

  if (!isChosen) workspace = placeBeside(inputPath, containerPath);
  settle(workspace.IsEmpty() ? fallbackFolder() : workspace);
  // A dataset container is replaced even if it was chosen, but a place that is read-only only if
  // it was derived.
  if (query<IDatasetContainer>(name) || (!isChosen && isReadOnly(workspace))) settle(fallbackFolder());
  // A file among those of a geodatabase would go with it: it lies beside that, as those of other tools do.
  const GPCatalogPath database(GPCatalogPath(workspace).GetDatabase());
  // For a file, C:\data\city.gdb gives way to C:\data if that can be written, and otherwise to the
  // fallback. A plain folder outside a geodatabase stays.
  if (query<IGPFileType>(type) && !(isFolder(workspace.view()) && database.IsEmpty()))
    settle(isWritableFolder(database.GetPath().view()) ? database.GetPath() : fallbackFolder());
  // Something inside a local geodatabase, such as a feature dataset, is judged by the folder
  // around the geodatabase. This holds for a chosen place, too.
  if (name && !isWorkspace(name.get(), workspace) &&
      GEOUTIL_GetWorkspaceType(workspace) == qiroLocalDatabaseWorkspace &&
      GEOUTIL_IsReadOnlyFolder(GPCatalogPath(GPCatalogPath(workspace).GetDatabase()).GetPath()))
    settle(fallbackFolder());

  *notWorkspace = name && !isWorkspace(name.get(), workspace);
  // The separator goes only after the last change of place, so the path ends the same way
  // whichever step settled it.
  if (workspace.EndsWithNoCase(L"/") || workspace.EndsWithNoCase(L"\\"))
    workspace = workspace.Left(workspace.GetLength() - 1);
  return name ? name.copyTo(workspaceName) : S_OK;
}

// An empty qualifier with S_OK is the answer for folders and local databases, as well as for a
// server that cannot be opened.
HRESULT GPRasterFuncBase::GetOutputWorkspaceQualifier(IName* given, String& qualifier) {
  qualifier = L"";
  const auto name = workspaceNameOf(given);
  if (!name || GEOUTIL_GetWorkspaceType(name.get()) != qiroRemoteDatabaseWorkspace) return S_OK;
  ComPtr<IUnknown> opened;
  ComPtr<IPropertySet> connection;
  BString database, user;
  // A failed connection only means no qualifier; the error information is cleared so that it does
  // not appear to belong to a later call.
  if (FAILED(query<IName>(name)->Open(opened.out())) || !query<IDatabaseWorkspace>(opened))
    return SetErrorInfo(0, nullptr), S_OK;
  // The open workspace is asked first who is connected; the connection properties serve only where
  // it cannot tell.
  if (const auto info = query<IDatabaseUserInfo>(opened)) {
    info->get_ConnectedDatabase(database.out()), info->get_ConnectedUser(user.out());
  } else if (SUCCEEDED(name->get_ConnectionProperties(connection.out())) && connection) {
    Variant value;
    if (SUCCEEDED(connection->GetProperty(L"DATABASE", value.out()))) database = BString(value.text());
    if (SUCCEEDED(connection->GetProperty(L"USER", value.out()))) user = BString(value.text());
  }
  // The database comes before the user, each with its dot: gis and editor give "gis.editor.", and
  // editor alone gives "editor.", ready to stand before a name.
  for (const BString& part : {database, user}) {
    if (!part.IsEmpty()) qualifier += String(part.c_str()) + L".";
  }
  return S_OK;
}

}  // namespace qiro
