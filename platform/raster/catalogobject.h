// Tables with a raster field as raster catalogs.
#pragma once

#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/raster/rastercatalog.h"

namespace qiro {

std::unique_ptr<TablePart> catalogPartOf(TableObject& table);  // null for a table without a raster field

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
