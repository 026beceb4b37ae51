// Plain folders as workspaces. Their names are those of files, since any folder may hold data.
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro {

// The workspace that datasets of a type have in a folder: of rasters, else of shapefiles and the tables
// beside them. Throws when the folder cannot be opened; the other one answers null then.
ComPtr<IWorkspace> folderWorkspace(const String& folder, qiroDatasetType type = qiroDTAny);
ComPtr<IWorkspace> openFolderWorkspace(const String& folder, qiroDatasetType type = qiroDTAny);

// The name of a folder's workspace, from the folder's own name; null for all others.
ComPtr<IWorkspaceName> nameOfFolderWorkspace(IName* folder);

}  // namespace qiro
