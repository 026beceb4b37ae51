// Names of datasets: what a workspace holds, and which feature dataset something lies in.
#pragma once

#include "platform/com/array.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/workspace.h"

namespace qiro::GeoprocessingUtil {

// The feature dataset that a dataset lies in. Left as it was for names that know none.
void GetFeatureDatasetName(IName* name, IDatasetName** featureDataset);

// All datasets of a workspace, each before those inside it; null for none.
void GetAllDatasetNames(IWorkspace* workspace, IArray** names);

// Tells a workspace's extension that a dataset in a feature dataset has changed. S_OK also when there is
// nobody to tell.
HRESULT RefreshWorkspaceExtensionCache(IWorkspace* workspace, IDataset* dataset);
HRESULT RefreshWorkspaceExtensionCache(IName* name);
HRESULT RefreshWorkspaceExtensionCache(IDataElement* element);

// Builds a network over its whole extent; other datasets are left alone.
void BuildNetworkDataset(IDataset* dataset);

}  // namespace qiro::GeoprocessingUtil
