/*
 * Decides whether a tool is shown, by comparing its name with fixed lists of hidden ones. An
 * object can arrive in two ways, and each has its own lists. A function name is checked against
 * kHidden and then against the lists of its factory in kFactories. A tool or a tool name is
 * checked against the list of its toolbox in kToolboxes alone. A name that should disappear in
 * both ways therefore has to be entered for both.
 */
#include "qiro/scripting/toolvisibility.h"

#include <span>

#include "platform/geodatabase/name.h"
#include "platform/gp/toolbox.h"
#include "platform/text/bstring.h"
#include "platform/text/string.h"

namespace qiro::GeoprocessingUtil {
namespace {

using Names = std::span<const wchar_t* const>;

// Hidden wherever they stand, when they are named by their factory.
constexpr const wchar_t* kHidden[] = {L"GenerateMapServerCache",
                                      L"UpdateMapServerCache",
                                      L"GenerateGlobeServerCache",
                                      L"UpdateGlobeServerCache",
                                      L"DeleteGlobeServerCache",
                                      L"ManageGlobeServerCacheTiles",
                                      L"SetCADAlias",
                                      L"CreateCADXData",
                                      L"ImportCAD",
                                      L"CalculateGeodesicAngle",
                                      L"SurfaceLength",
                                      L"SurfaceSpot",
                                      L"AddTerrainPoints",
                                      L"RemoveTerrainPoints",
                                      L"TINAspect",
                                      L"TINContour",
                                      L"TINDifference",
                                      L"TINPolygonVolume",
                                      L"TINSlope",
                                      L"MultiOutputMapAlgebra",
                                      L"SingleOutputMapAlgebra",
                                      L"PostVersion",
                                      L"WorkspaceToGeodatabase",
                                      L"WorkspaceToMosaic",
                                      L"WorkspaceToNewMosaic",
                                      L"WorkspaceToNewRasterCatalog",
                                      L"CADLinestoPolygonFeatures",
                                      L"CADtoFeatureClass",
                                      L"CADtoFeatureClasswithAttributeofNearestPoint",
                                      L"CreateFeatureClasswithAllJoinsfromStagingGeodatabase",
                                      L"PolygonFeatureClasstoCADLines",
                                      L"SubModelMemoryLayerWithAllJoins",
                                      L"CreateFeaturesFromTextFile",
                                      L"WriteFeaturesToTextFile",
                                      L"TransposeTimeFields",
                                      L"CalculateEndDate",
                                      L"Checkout",
                                      L"Checkin",
                                      L"ExporttoDelta",
                                      L"CheckinDelta",
                                      L"BatchDefine",
                                      L"UpgradeParcelFabric",
                                      L"UpgradeNetwork",
                                      L"CreateVersionedView",
                                      L"ExtractDepths",
                                      L"ExtractDepthsToAscii",
                                      L"DepthsToAscii",
                                      L"CreateJobs"};

// These two are missing from kHidden on purpose of effect: a function name for them is hidden
// under the factory Globe Tools and shown under others.
constexpr const wchar_t* kEarthFiles[] = {L"MapToKML", L"LayerToKML"};
// All of these stand in kManagement too, so they are hidden under Data Management Tools both as
// function names and as tools. Under Cartography Tools, for example, SimplifyLine stays visible.
constexpr const wchar_t* kGeneralization[] = {L"AggregatePolygons", L"CollapseDualLinesToCenterline",
                                              L"SimplifyBuilding",  L"SimplifyPolygon",
                                              L"SimplifyLine",      L"SmoothPolygon",
                                              L"SmoothLine",        L"CollapsePolygonToCenterline"};

// Shared by Server Tools and Globe Tools, so a change here affects both. DeleteGlobeServerCache
// and ManageGlobeServerCacheTiles stand in kHidden but not here: their function names are hidden,
// while tools of those names in these toolboxes are shown.
constexpr const wchar_t* kServer[] = {L"GenerateMapServerCache",
                                      L"UpdateMapServerCache",
                                      L"GenerateGlobeServerCache",
                                      L"UpdateGlobeServerCache",
                                      L"MapToKML",
                                      L"LayerToKML"};
// The same three names stand in kHidden, so they are hidden as function names whatever their
// factory, but as tools only in this toolbox.
constexpr const wchar_t* kConversion[] = {L"SetCADAlias", L"CreateCADXData", L"ImportCAD"};
constexpr const wchar_t* kCartography[] = {L"CalculateGeodesicAngle"};
// ReconcileVersion, CalculateValue, MergeBranch and SelectData are in neither kHidden nor
// kGeneralization. They are hidden as tools of this toolbox, while their function names stay
// visible.
constexpr const wchar_t* kManagement[] = {L"TransposeTimeFields",
                                          L"CalculateEndDate",
                                          L"Checkout",
                                          L"Checkin",
                                          L"ExporttoDelta",
                                          L"CheckinDelta",
                                          L"PostVersion",
                                          L"ReconcileVersion",
                                          L"CreateVersionedView",
                                          L"AggregatePolygons",
                                          L"CollapseDualLinesToCenterline",
                                          L"SimplifyBuilding",
                                          L"SimplifyPolygon",
                                          L"SimplifyLine",
                                          L"SmoothPolygon",
                                          L"SmoothLine",
                                          L"CollapsePolygonToCenterline",
                                          L"CalculateValue",
                                          L"MergeBranch",
                                          L"SelectData"};
// Each of these is in kHidden as well. A tool that bears one of the names in a toolbox other than
// Samples is still shown.
constexpr const wchar_t* kSamples[] = {L"WorkspaceToGeodatabase",
                                       L"WorkspaceToMosaic",
                                       L"WorkspaceToNewMosaic",
                                       L"WorkspaceToNewRasterCatalog",
                                       L"CADLinestoPolygonFeatures",
                                       L"CADtoFeatureClass",
                                       L"CADtoFeatureClasswithAttributeofNearestPoint",
                                       L"CreateFeatureClasswithAllJoinsfromStagingGeodatabase",
                                       L"PolygonFeatureClasstoCADLines",
                                       L"SubModelMemoryLayerWithAllJoins",
                                       L"CreateFeaturesFromTextFile",
                                       L"WriteFeaturesToTextFile",
                                       L"BatchDefine"};
// The last two also stand in kServer, because a toolbox is matched with one list and that list has
// to be complete for it. MapToKML in Conversion Tools is in no list that applies there, and is
// shown.
constexpr const wchar_t* kSurfaces[] = {
    L"SurfaceLength", L"SurfaceSpot", L"AddTerrainPoints", L"RemoveTerrainPoints",
    L"TINAspect",     L"TINContour",  L"TINDifference",    L"TINPolygonVolume",
    L"TINSlope",      L"MapToKML",    L"LayerToKML"};
constexpr const wchar_t* kGrids[] = {L"MultiOutputMapAlgebra", L"SingleOutputMapAlgebra"};
constexpr const wchar_t* kParcels[] = {L"UpgradeParcelFabric"};
constexpr const wchar_t* kRoutes[] = {L"UpgradeNetwork"};
// Neither name is in kHidden, so this list acts on tools and tool names but not on function names.
constexpr const wchar_t* kGeocoding[] = {L"ConsolidateLocator", L"PackageLocator"};
constexpr const wchar_t* kTasks[] = {L"CreateJobs"};
constexpr const wchar_t* kDepths[] = {L"ExtractDepths", L"ExtractDepthsToAscii", L"DepthsToAscii"};
// As with the locators above, none of these is in kHidden, and a function name for one of them
// stays visible.
constexpr const wchar_t* kStatistics[] = {L"ClustersOutliersRendered", L"CollectEventsRendered",
                                          L"HotSpotsRendered",         L"ZRenderer",
                                          L"CalculateAreas",           L"CountRenderer"};

// The span only points at one of the arrays above, so that array has to live as long as the entry
// does. Those at namespace scope do.
struct Toolbox {
  const wchar_t* name;
  Names hidden;
};
// By the toolbox that a tool stands in.
constexpr Toolbox kToolboxes[] = {{L"Server Tools", kServer},
                                  {L"Globe Tools", kServer},
                                  {L"Conversion Tools", kConversion},
                                  {L"Cartography Tools", kCartography},
                                  {L"Data Management Tools", kManagement},
                                  {L"Samples", kSamples},
                                  {L"Voxsage Tools", kSurfaces},
                                  {L"Gridsage Tools", kGrids},
                                  {L"Parcel Fabric Tools", kParcels},
                                  {L"Routesage Tools", kRoutes},
                                  {L"Geocoding Tools", kGeocoding},
                                  {L"Taskloom Tools", kTasks},
                                  {L"Bathymetry Tools", kDepths},
                                  {L"Spatial Statistics Tools", kStatistics}};
// By the factory that names a tool.
constexpr Toolbox kFactories[] = {{L"Globe Tools", kEarthFiles}, {L"Data Management Tools", kGeneralization}};

// Compares whole names without regard to case: mergebranch matches MergeBranch, but MergeBranches
// does not.
bool contains(Names names, const String& name) {
  for (const wchar_t* const each : names)
    if (name.CompareNoCase(each) == 0) return true;
  return false;
}
// The first entry with the toolbox's name decides. A second entry for the same toolbox would not
// be reached, so further names belong in the list it already has. A toolbox that has no entry
// hides nothing.
bool isHidden(std::span<const Toolbox> toolboxes, const BString& toolbox, const String& tool) {
  for (const Toolbox& each : toolboxes)
    if (toolbox.CompareNoCase(each.name) == 0) return contains(each.hidden, tool);
  return false;
}

}  // namespace

// Null is not visible. An object of none of the kinds asked for below keeps both names empty,
// matches no toolbox and counts as visible.
bool IsVisibleTool(IUnknown* object) {
  BString name, toolboxName;
  if (!object) return false;
  // Both interfaces are needed to take this way. An object with IGPName alone goes on to the
  // questions about tools.
  if (const auto function = query<IGPName>(object); function && query<IGPFunctionName>(object)) {
    ComPtr<IUnknown> factory;
    function->get_Name(name.out()), function->get_Factory(factory.out());
    // If the factory cannot give its name, the toolbox name stays empty. No entry of kFactories
    // then matches, and kHidden alone decides.
    if (const auto tools = query<IGPFunctionFactory>(factory)) tools->get_Name(toolboxName.out());
    return !contains(kHidden, name.c_str()) && !isHidden(kFactories, toolboxName, name.c_str());
  }
  if (const auto tool = query<IGPTool>(object)) {
    ComPtr<IGPToolbox> toolbox;
    tool->get_Name(name.out()), tool->get_Toolbox(toolbox.out());
    // A tool that stands in no toolbox leaves this name empty and is therefore shown.
    if (toolbox) toolbox->get_Name(toolboxName.out());
  } else if (const auto toolName = query<IGPToolName>(object)) {
    ComPtr<IName> toolbox;
    toolName->get_Name(name.out()), toolName->get_ToolboxName(toolbox.out());
    // The toolbox's name as a dataset is preferred, since the entries hold plain toolbox names.
    // The name string is used only when the object is no dataset name.
    if (const auto dataset = query<IDatasetName>(toolbox)) {
      dataset->get_Name(toolboxName.out());
    } else if (toolbox) {
      toolbox->get_NameString(toolboxName.out());
    }
  }
  // kHidden plays no part here. MergeBranch gives false in Data Management Tools and true in
  // Samples, whose list does not hold it.
  return !isHidden(kToolboxes, toolboxName, name.c_str());
}

}  // namespace qiro::GeoprocessingUtil
