// "Data Management Tools", the toolbox that comes with the framework. It is written like any other one, with
// the helpers that the sample toolbox shows.
#pragma once

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/environment.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/parameters.h"

namespace management {

using namespace qiro;

inline constexpr CLSID CLSID_ManagementToolbox = "{033AF2DF-3D14-48D5-B1AD-AEE6D1036D90}"_guid;

// The settings of a run with another configuration keyword; those of the run for an empty one.
ComPtr<IGPEnvironmentManager> withKeyword(IGPEnvironmentManager* environments, const BString& keyword);

ComPtr<IGPFunction> makeClearSelection();
ComPtr<IGPFunction> makeCopyRaster();
ComPtr<IGPFunction> makeCopyRasterCatalogItems();
ComPtr<IGPFunction> makeCreateFileGDB();

}  // namespace management
