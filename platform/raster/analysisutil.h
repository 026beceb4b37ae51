// Short questions about rasters and extents that raster tools share.
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/raster/rastercatalog.h"
#include "platform/raster/rasterutil.h"
#include "platform/text/variantvalue.h"

namespace qiro {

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

}  // namespace qiro
