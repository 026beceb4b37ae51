// Short questions about rasters and extents that raster tools share.
#pragma once

#include <optional>

#include "platform/geodatabase/workspace.h"
#include "platform/raster/cellgrid.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterutil.h"
#include "platform/text/variantvalue.h"

namespace qiro {

struct IRasterAnalysisEnvironment;
struct IRasterWorkspaceEx;
struct IRow;

// Splits the name of an output in a catalog: "OBJECTID=7" is an existing item with its row, any other name
// that of a new item, or of the existing one that has it. 0 on success.
std::int32_t ParsingRcRdsNames(IRasterCatalog* catalog, String& name, String& second, std::int32_t* objectId,
                               String& itemName, IRow** row);

// The smallest type that holds the range and one value more, which becomes the NoData value. `flag`: 0 for
// whole numbers. `option` is for callers of old.
rstPixelType GEOUTIL_GetPixelTypeFromMinMax2(double minimum, double maximum, VARIANT_BOOL flag,
                                             Variant& noData, VARIANT_BOOL option = VARIANT_TRUE);
// Gives the raster a pixel type that the format stores, and a NoData value of that type.
HRESULT GEOUTIL_SetSaveAsPixelTypeNoData(IRaster* raster, IWorkspace* workspace, String& format,
                                         std::int32_t option = 0);

std::int32_t GEOUTIL_IsSameSpatialReference(ISpatialReference* a, ISpatialReference* b);
// 0 when a cell size must be projected from one to the other.
std::int32_t GEOUTIL_IsRasterSpatialRefCompatiable(ISpatialReference* from, ISpatialReference* to);
// The size of the extent's cells in another reference. The extent is in `from`.
HRESULT GEOUTIL_ProjectCellSize(IEnvelope* extent, ISpatialReference* from, double cellSize,
                                ISpatialReference* to, double* result);
// The nearest whole numbers of rows and columns, at least one for an extent that is no point.
HRESULT GEOUTIL_GetRowColCountFromExtentCellSize(IEnvelope* extent, double cellX, double cellY,
                                                 std::int32_t* rows, std::int32_t* columns);

// --- Extents. Valid ones have an area; the first envelope is changed in place
// ----------------------------------
std::int32_t GEOUTIL_IsValidExtent(IEnvelope* extent);
std::int32_t GEOUTIL_IsValidSpatialReference(ISpatialReference* reference);  // not null, not unknown
// A copy, also where there is nothing to project from or to.
HRESULT GEOUTIL_ProjectExtent(IEnvelope* extent, ISpatialReference* reference, IEnvelope** projected);
// The second one is projected into the first one's reference.
void GEOUTIL_UnionExtents(IEnvelope* extent, IEnvelope* other);
void GEOUTIL_IntersectExtents(IEnvelope* extent, IEnvelope* other);
// Moves one corner outwards: 0 the lower left one, 2 the upper right one.
void GEOUTIL_ExpandExtent(IEnvelope* extent, std::int32_t vertex, double distance);
// Moves the upper right corner outwards, to whole cells from the lower left one. `snapped`: it lay there.
void GEOUTIL_SnapExtentUR(IEnvelope* extent, double cellSize, VARIANT_BOOL* snapped);

// --- Workspaces and paths
// -------------------------------------------------------------------------------------
qiroWorkspaceType GEOUTIL_GetWorkspaceType(const wchar_t* path);
qiroWorkspaceType GEOUTIL_GetWorkspaceType(IWorkspace* workspace);
qiroWorkspaceType GEOUTIL_GetWorkspaceType(IWorkspaceName* workspace);
String GEOUTIL_GetWorkspacePathName(IWorkspace* workspace, bool withSeparator);
std::int32_t GEOUTIL_IsSameWorkspace(IWorkspace* one, IWorkspace* other);
std::int32_t GEOUTIL_IsReadOnlyFolder(const wchar_t* path);
HRESULT GEOUTIL_OpenWorkspace(REFCLSID factory, const wchar_t* path, IWorkspace** workspace);
HRESULT GEOUTIL_GetDatasetFullPath(IDataset* dataset, String& path);  // a shapefile without its extension
// A free path in a folder. The name has `maximumLength` characters at most; the extension stands behind it.
String GEOUTIL_CreateTempName(const wchar_t* folder, const wchar_t* prefix, std::int32_t maximumLength);
String GEOUTIL_CreateTempNameExt(const wchar_t* folder, const wchar_t* prefix, const wchar_t* extension);

// --- Rasters
// -------------------------------------------------------------------------------------------------- Formats
// that obey the naming rules of grids.
std::int32_t GEOUTIL_IsQiroRasterFormat(const wchar_t* format);
HRESULT GEOUTIL_IsIntegerRasterData(IRaster* raster, VARIANT_BOOL* integer, VARIANT_BOOL* unused);
std::int32_t GEOUTIL_GetBandCount(IUnknown* dataset);
// From 0; null when there is none.
ComPtr<IGeoDataset> GEOUTIL_GetNthBandAsGDS(IUnknown* dataset, std::int32_t index, bool asRaster);
// The dataset that a raster delivers as it is; null for one whose cells are changed or computed.
ComPtr<IRasterDataset> storedRaster(IUnknown* raster);
// The raster delivers the cells of the environment: its reference, cell size and extent, as far as they are
// given. A null environment changes nothing.
HRESULT GEOUTIL_MatchRasterPropsToSettings(IRaster* raster, IRasterAnalysisEnvironment* environment,
                                           std::int32_t option);
// The cells that an environment gives, from its lower left corner; none while it leaves something open.
std::optional<raster::CellGrid> cellsOfEnvironment(IRasterAnalysisEnvironment* environment);
std::int32_t GEOUTIL_ConvertCompressionType(std::int32_t setting);  // to a qiroRasterCompression
// Into a geodatabase, stored and described as the environment asks.
HRESULT GEOUTIL_SaveGeoDatabaseRaster(IRaster* raster, IRasterWorkspaceEx* workspace, const wchar_t* name,
                                      const wchar_t* format, IRasterAnalysisEnvironment* environment,
                                      IDataset** saved);
// As the environment asks; a null one asks for none. What was gathered while saving is enough for it.
HRESULT GEOUTIL_ComputeStats(IRasterDatasetEdit* dataset, VARIANT_BOOL approximate,
                             IRasterAnalysisEnvironment* environment);

}  // namespace qiro
