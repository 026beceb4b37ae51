// Tables with a raster field as raster catalogs.
#pragma once

#include <set>

#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/raster/rastercatalog.h"

namespace qiro {

std::unique_ptr<TablePart> catalogPartOf(TableObject& table);  // null for a table without a raster field

// The files that the rows of a workspace's catalogs hold.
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
