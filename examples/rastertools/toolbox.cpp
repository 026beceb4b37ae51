// The toolbox of raster tools. A new tool needs its class, and a line in this table.
#include "qiro/toolbase/tooltable.h"
#include "rastertool.h"

namespace rastertools {

// Each tool defines its maker in its own file. These declarations repeat the signature, so a maker
// that differs in name or namespace fails only when linking.
ComPtr<IGPFunction> makeMovingWindow();
ComPtr<IGPFunction> makeReplaceValues();
ComPtr<IGPFunction> makeSlope();
ComPtr<IGPFunction> makeZoneTable();

namespace {

// An entry holds the tool's name, the label and description shown to users, and the maker that
// creates it.
constexpr ToolEntry kTools[] = {
    {L"MovingWindow", L"Moving Window", L"Tells something about the cells around each cell.",
     makeMovingWindow},
    {L"ReplaceValues", L"Replace Values",
     L"Gives the cells of each range of values a new one. '0 10 1;10 20 2' makes 1 of 0 to 10 and 2 of 10 to "
     L"20. The end of a range belongs to it unless another range begins there.",
     makeReplaceValues},
    {L"Slope", L"Slope", L"Tells for each cell of a surface how steep it is.", makeSlope},
    {L"ZoneTable", L"Zone Table", L"Tells something about the cells of each zone, as a table.",
     makeZoneTable},
};

struct RasterToolbox final : Object<ToolTable> {
  RasterToolbox() : Object(CLSID_RasterToolbox, L"Raster Tools", L"raster", kTools) {}
};

// Nothing reads this constant. It exists for its initializer, which registers the toolbox class
// when the module's statics are set up.
const ClassRegistration registration =
    registerClass<RasterToolbox>(CLSID_RasterToolbox, L"rastertools.Toolbox", {CATID_GPFunctionFactories});

}  // namespace
}  // namespace rastertools
