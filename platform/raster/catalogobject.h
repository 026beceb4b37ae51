// Tables with a field of rasters. Those that were made as raster catalogs are datasets of that kind.
#pragma once

#include <optional>
#include <set>

#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterdataset.h"

namespace qiro {

std::unique_ptr<TablePart> partOfRasterField(TableObject& table);  // null for a table without one
void markCatalogs(WorkspaceObject& workspace, std::vector<store::DatasetInfo>& datasets);

// The files of a workspace that belong to the rows of a table, and to those of all its tables.
std::vector<std::wstring> filesOfRows(WorkspaceObject& workspace, std::wstring_view table);
std::set<std::wstring> filesOfCatalogs(WorkspaceObject& workspace);

// "sheets/north", or "sheets/OBJECTID=12": a raster of a catalog, which may still have to be made. Nothing
// for a name that leads into no catalog.
struct NamedItem {
  ComPtr<IRasterCatalog> catalog;
  String name;
  std::int32_t rowId = -1;
};
std::optional<NamedItem> catalogItemNamed(IWorkspace* workspace, std::wstring_view name);
HRESULT saveAsCatalogItem(const NamedItem& item, const RasterCopy& copy, IRasterDataset** saved);
std::wstring nameOfCatalogItem(IRasterCatalog* catalog, std::int64_t rowId);

struct NewCatalog {
  const wchar_t* name;
  IFields* fields;
  const wchar_t* shapeField;
  const wchar_t* rasterField;
  const wchar_t* keyword;
};
ComPtr<IRasterCatalog> createCatalog(WorkspaceObject& workspace, const NewCatalog& wanted);
ComPtr<IRasterCatalog> openCatalog(WorkspaceObject& workspace, std::wstring_view name);

}  // namespace qiro
