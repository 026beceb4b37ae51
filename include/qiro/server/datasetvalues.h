// Layers, tables, rasters and files as values that clients can take: record sets, raster data, data files.
// Without `loadData` a value only tells what it would hold: its fields or its name.
//
// Result options may ask for "KML" or "LPK": features and rasters then become a file of that format.
#pragma once

#include "platform/gp/servicevalues.h"
#include "platform/gp/toolbox.h"
#include "platform/text/bstring.h"

namespace qiro {

struct ICompositeLayer;
struct ITable;

namespace GPServerUtil {

// Of a table with more rows than `maxRecords` (negative: no limit) only the fields go, and the value says so.
HRESULT TableToGPRecordSet(ITable* table, IQueryFilter* filter, std::int32_t maxRecords, IGPValue** result);
HRESULT DataElementToRecordSet(IGPTool* tool, IGPParameter* parameter, IGPValue* value, bool loadData,
                               IGPResultOptions2* options, std::int32_t maxRecords, ICompositeLayer* group,
                               IGPValue** result);
HRESULT DataElementToRasterData(IGPTool* tool, IGPParameter* parameter, IGPValue* value, bool loadData,
                                IGPResultOptions2* options, ICompositeLayer* group, IGPValue** result);
HRESULT DataElementToKML(IGPTool* tool, IGPParameter* parameter, IGPValue* value, IGPResultOptions2* options,
                         ICompositeLayer* group, IGPValue** result);
HRESULT DataElementToLayerPackage(IGPTool* tool, IGPParameter* parameter, IGPValue* value,
                                  IGPResultOptions2* options, ICompositeLayer* group, IGPValue** result);
HRESULT DataElementToDataFile(IGPValue* value, bool loadData, IGPValue** result);

// The scratch workspace of the service's geoprocessor; null when none is set.
HRESULT GetWorkspacePath(BSTR* path);

}  // namespace GPServerUtil
}  // namespace qiro
