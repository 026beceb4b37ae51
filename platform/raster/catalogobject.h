// Tables with a field of rasters. Those that were made as raster catalogs are datasets of that kind.
#pragma once

#include <set>

#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/raster/rastercatalog.h"

namespace qiro {

std::unique_ptr<TablePart> partOfRasterField(TableObject& table);  // null for a table without one
void markCatalogs(WorkspaceObject& workspace, std::vector<store::DatasetInfo>& datasets);

// The files of a workspace that belong to the rows of a table, and to those of all its tables.
std::vector<std::wstring> filesOfRows(WorkspaceObject& workspace, std::wstring_view table);
std::set<std::wstring> filesOfCatalogs(WorkspaceObject& workspace);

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
