// The table of the toolbox. A new tool needs its class, and a line here.
#include "qiro/toolbase/tooltable.h"
#include "toolboxes/management/tools.h"

namespace management {
namespace {

constexpr ToolEntry kTools[] = {
    {L"ClearSelection", L"Clear Selection", L"Ends what is selected in a layer.", makeClearSelection},
    {L"CopyRaster", L"Copy Raster", L"Saves a raster in the format that its new name tells.", makeCopyRaster},
    {L"CopyRasterCatalogItems", L"Copy Raster Catalog Items",
     L"Copies the rasters of a catalog into another one, which is made when it is missing.",
     makeCopyRasterCatalogItems},
    {L"CreateFileGDB", L"Create File GDB", L"Makes an empty geodatabase in a folder.", makeCreateFileGDB},
};

struct ManagementToolbox final : Object<ToolTable> {
  ManagementToolbox() : Object(CLSID_ManagementToolbox, L"Data Management Tools", L"management", kTools) {}
};

const ClassRegistration registration = registerClass<ManagementToolbox>(
    CLSID_ManagementToolbox, L"qiro.ManagementToolbox", {CATID_GPFunctionFactories});

}  // namespace
}  // namespace management
