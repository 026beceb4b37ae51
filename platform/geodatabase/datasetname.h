// Names of workspaces and of the datasets in them.
#pragma once

#include "platform/geodatabase/store/rowstore.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {

ComPtr<IName> makeWorkspaceName(std::wstring_view path, REFCLSID factory);
ComPtr<IDatasetName> makeDatasetName(IWorkspaceName* workspace, const store::DatasetInfo& dataset);

// "Feature Class" and the like; empty for kinds that have no word.
const wchar_t* categoryOf(qiroDatasetType type);

// The name of an open dataset, and where it lies; empty for anything else.
std::wstring datasetNameOf(IUnknown* dataset);
ComPtr<IWorkspace> workspaceOf(IUnknown* dataset);

}  // namespace qiro
