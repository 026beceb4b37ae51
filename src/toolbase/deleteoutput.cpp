// Making room for an output: names that a geodatabase uses already, and existing outputs deleted.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/raster/rasterdataset.h"
#include "qiro/support/texthelpers.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/replaceable.h"

namespace qiro {
namespace {

enum : std::int32_t {
  kOutputExists = 258,
  kNoExclusiveLock = 464,
  kMayNotBeDeleted = 600,
  kDeletionFailed = 601,
  kNameInUse = 605,
};

String nameOf(IDataset* dataset) {
  BString name;
  dataset->get_Name(name.out());
  return name.c_str();
}

// On servers the database and the owner stand before a name; paths may leave them out.
bool isCalled(IDataset* dataset, std::wstring_view name) {
  const String own = nameOf(dataset);
  return equalNoCase(own.view(), name) || (!name.empty() && own.EndsWithNoCase(L"." + std::wstring(name)));
}

// The first dataset of the enumeration with the name; null when there is none.
ComPtr<IDataset> findByName(IEnumDataset* datasets, const String& name) {
  ComPtr<IDataset> dataset;
  while (datasets && datasets->Next(dataset.out()) == S_OK) {
    if (isCalled(dataset.get(), name.view())) return dataset;
  }
  return nullptr;
}

HRESULT reportNameInUse(IDataset* holder, const String& name, const String& place, IGPUtilities* utilities,
                        IGPMessages* messages, IName** existing) {
  if (existing) holder->get_FullName(existing);
  const auto service = query<IGPErrorService>(utilities);
  if (messages && service) service->AddWithInserts(qiroGPMessageTypeError, kNameInUse, name, place, messages);
  return E_FAIL;
}

// The workspace that will hold a dataset path; null when the path has none that can be opened.
HRESULT workspaceOfPath(const String& path, const String& rootPath, IGPUtilities* utilities,
                        ComPtr<IWorkspace>& workspace) {
  ComPtr<IName> name;
  RETURN_IF_FAILED(utilities->MakeDatasetName(path, name.out()));
  if (!name && !rootPath.IsEmpty()) RETURN_IF_FAILED(utilities->MakeDatasetName(rootPath, name.out()));
  const auto dataset = query<IDatasetName>(name);
  ComPtr<IWorkspaceName> workspaceName;
  if (!dataset || FAILED(dataset->get_WorkspaceName(workspaceName.out())) || !workspaceName) return S_OK;
  ComPtr<IUnknown> opened;
  const auto full = query<IName>(workspaceName);
  if (full) RETURN_IF_FAILED(full->Open(opened.out()));
  workspace = query<IWorkspace>(opened);
  return S_OK;
}

// The rasters in one may be called like datasets elsewhere.
bool isRasterCatalog(IWorkspace* workspace, const wchar_t* name) {
  const auto names = query<IWorkspaceNames>(workspace);
  VARIANT_BOOL is = VARIANT_FALSE;
  return names && SUCCEEDED(names->NameExists(qiroDTRasterCatalog, name, &is)) && is;
}

// A raster of a catalog gives way when the new one takes its row.
bool goesWithItsRow(IUnknown* dataset) {
  const auto raster = query<IDataset>(query<IRasterDataset>(dataset));
  VARIANT_BOOL can = VARIANT_TRUE;
  return raster && SUCCEEDED(raster->CanDelete(&can)) && !can;
}

// A shapefile or a table file named without its extension gets it, so that it can be found.
void addFileExtension(IDataElement& output) {
  BString path;
  output.get_CatalogPath(path.out());
  const wchar_t* const extension = query<IDEFeatureClass>(&output) ? L".shp" : L".dbf";
  const String named(path.c_str());
  if (query<IDETable>(&output) && !named.EndsWithNoCase(extension)) output.put_CatalogPath(named + extension);
}

}  // namespace

String GPFunctionBase::GetParentFromString(const String& path, bool withoutSeparator) {
  if (path.IsEmpty()) return {};
  GPCatalogPath catalog(path);
  catalog.Replace(L'/', L'\\');
  return catalog.GetPath(!withoutSeparator);
}

HRESULT GPFunctionBase::DoesFileExistInWorkspace(const wchar_t* givenPath, IGPUtilities* utilities,
                                                 IGPMessages* messages, IName** existing) {
  if (!givenPath || !utilities) return E_POINTER;
  FileSystemPath database;
  bool exists = false;
  BString path, folder, name, container, level;
  if (const auto data = query<IGPUtilitiesData>(utilities)) data->QualifyPath(givenPath, path.out());
  if (path.IsEmpty()) path = BString(givenPath);
  GeoprocessingUtil::ParseCatalogPath(path, database, exists, folder, name, container, level);
  const bool inFeatureDataset = !level.IsEmpty() && level.CompareNoCase(L"in_memory") != 0;
  FileSystemPath atRoot(database);
  atRoot.AppendFile(name);
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(
      workspaceOfPath(path.c_str(), inFeatureDataset ? atRoot : FileSystemPath(), utilities, workspace));
  if (!workspace || isRasterCatalog(workspace.get(), level)) return S_OK;

  const String baseName = GPCatalogPath(path.c_str()).GetFile();
  BString place;
  workspace->get_PathName(place.out());
  ComPtr<IEnumDataset> datasets;
  ComPtr<IDataset> holder;
  workspace->get_Datasets(qiroDTFeatureDataset, datasets.out());
  while (datasets && datasets->Next(holder.out()) == S_OK) {
    const auto group = query<IDatasetContainer>(holder);
    ComPtr<IEnumDataset> members;
    if (!group || isCalled(holder.get(), level.view()) || FAILED(group->get_Members(members.out()))) continue;
    if (const auto found = findByName(members.get(), baseName)) {
      const String where = String(place.c_str()) + L"\\" + nameOf(holder.get());
      return reportNameInUse(found.get(), baseName, where, utilities, messages, existing);
    }
  }
  if (inFeatureDataset && SUCCEEDED(workspace->get_Datasets(qiroDTFeatureClass, datasets.out()))) {
    if (const auto found = findByName(datasets.get(), baseName)) {
      return reportNameInUse(found.get(), baseName, place.c_str(), utilities, messages, existing);
    }
  }
  return S_OK;
}

HRESULT GPFunctionBase::DeleteOutput(IDataElement* output, VARIANT_BOOL overwrite, IGPUtilities* utilities,
                                     IGPMessages* messages) {
  if (!output || query<IGPPathlessValue>(output)) return S_OK;
  if (!utilities) return E_POINTER;
  const auto service = query<IGPErrorService>(utilities);
  const auto fail = [&](std::int32_t code, HRESULT hr) {
    BString path;
    output->get_CatalogPath(path.out());
    if (service && messages) service->AddWithInsert(qiroGPMessageTypeError, code, path, messages);
    return hr;
  };
  const auto value = query<IGPValue>(output);
  BString path;
  VARIANT_BOOL exists = VARIANT_FALSE;
  output->get_CatalogPath(path.out());
  if (value) utilities->Exists(value.get(), &exists);

  ComPtr<IUnknown> dataset;
  if (exists) {
    utilities->OpenDataset(value.get(), dataset.out());
  } else {
    // The element may lead to data only through its name object.
    ComPtr<IName> name;
    utilities->GetNameForDataElement(output, name.out());
    if (!name || FAILED(name->Open(dataset.out())) || !dataset)
      return DoesFileExistInWorkspace(path, utilities, messages, nullptr);
  }
  RETURN_IF_FAILED(DoesFileExistInWorkspace(path, utilities, messages, nullptr));
  if (!exists) {
    ComPtr<IWorkspace> workspace;
    VARIANT_BOOL folder = VARIANT_FALSE;
    const auto found = query<IDataset>(dataset);
    if (found && SUCCEEDED(found->get_Workspace(workspace.out())) && workspace)
      workspace->IsDirectory(&folder);
    if (folder) addFileExtension(*output);
  }
  if (!overwrite) return fail(kOutputExists, E_FAIL);
  if (goesWithItsRow(dataset.get())) return S_OK;
  if (!mayReplace(*output, dataset.get()) || isInUse(dataset.get())) return fail(kMayNotBeDeleted, E_FAIL);

  if (const HRESULT hr = proveUnused(*utilities, dataset.get()); FAILED(hr)) {
    if (service && messages) service->AddByCode(qiroGPMessageTypeError, kNoExclusiveLock, messages);
    return hr;
  }
  auto* const replaced = ReplacingRun::current();
  if (replaced && (query<ITable>(dataset) || query<IRasterDataset>(dataset))) {
    const HRESULT hr = replaced->setAside(query<IDataset>(dataset).get());
    return FAILED(hr) ? fail(kDeletionFailed, hr) : S_OK;
  }
  if (exists) {
    dataset.reset();
    const HRESULT hr = utilities->Delete(value.get());
    return FAILED(hr) ? fail(kDeletionFailed, hr) : S_OK;
  }
  const auto found = query<IDataset>(dataset);
  const HRESULT hr = found ? found->Delete() : E_FAIL;
  if (FAILED(hr)) return fail(kDeletionFailed, hr);
  // The name led to what is gone now.
  if (const auto named = query<IDataElementName>(output)) named->putref_NameObject(nullptr);
  return S_OK;
}

}  // namespace qiro
