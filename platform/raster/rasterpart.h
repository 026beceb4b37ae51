// Rasters as a part of a workspace: of a folder of files, of the workspace in memory, of a geodatabase that
// is a folder or lies on a server. Geodatabases in one file hold none.
#pragma once

#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/raster/rasterstore.h"
#include "platform/raster/rasterworkspace.h"

namespace qiro {

std::unique_ptr<RasterStore> rasterFolder(std::wstring folder);
std::unique_ptr<RasterStore> rastersInMemory();
// `workspace` keeps a row for every raster; it outlives the answer.
std::unique_ptr<RasterStore> geodatabaseRasters(WorkspaceObject& workspace);
// The same for a workspace whose store has `store::RasterTables`.
std::unique_ptr<RasterStore> serverRasters(WorkspaceObject& workspace);

}  // namespace qiro
