// Where an existing raster lies: what whoever writes over it needs to know.
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/name.h"
#include "platform/gp/utilities.h"
#include "qiro/outputs/rasters.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

ComPtr<IDatasetName> nameAt(IGPUtilities& utilities, const wchar_t* path) {
  ComPtr<IName> name;
  utilities.GetNameForPath(path, name.out());
  return query<IDatasetName>(name);
}

// Null for an extension that such files cannot have.
const wchar_t* formatOfFile(const GPCatalogPath& path) {
  const String extension = path.GetExtension(false);
  if (extension.IsEmpty()) return L"GRID";
  if (extension.CompareNoCase(L"tif") == 0) return L"TIFF";
  return extension.CompareNoCase(L"img") == 0 ? L"IMAGINE Image" : nullptr;
}

}  // namespace

HRESULT GetRasterFileInfo(IDEGeoDataset* element, IGPUtilities* utilities, BString& name, BString& format,
                          IWorkspace** workspace) {
  if (workspace) *workspace = nullptr;
  const auto data = query<IDataElement>(element);
  if (!data || !utilities || !workspace) return E_POINTER;
  BString text;
  if (FAILED(data->get_CatalogPath(text.out())) || text.IsEmpty()) return E_FAIL;
  const GPCatalogPath path(text.c_str());
  name = BString(path.GetFile());

  auto raster = nameAt(*utilities, path.GetPath());
  if (query<IRasterCatalogName>(raster)) {
    // A raster in a catalog is called by both names.
    BString catalog;
    raster->get_Name(catalog.out());
    name = BString(String::formatted(L"%s\\%s", catalog.c_str(), path.GetFile().c_str()));
  } else if (raster = nameAt(*utilities, path); !raster) {
    return E_FAIL;
  }
  ComPtr<IWorkspace> place;
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  RETURN_IF_FAILED(outputs::openWorkspaceOf(raster.get(), place));
  RETURN_IF_FAILED(place->get_Type(&type));
  place.copyTo(workspace);
  const wchar_t* const known = type == qiroFileSystemWorkspace       ? formatOfFile(path)
                               : type == qiroRemoteDatabaseWorkspace ? L"PLR"
                                                                     : L"IMAGINE Image";
  format = known ? known : L"GRID";
  return known ? S_OK : E_FAIL;
}

}  // namespace qiro
