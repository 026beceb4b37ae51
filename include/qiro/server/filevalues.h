// Values of rasters and files, as they travel, and the files and datasets that tools work with.
//
//   LoadRasterData(layer, folder, L"heights.tif", L"TIFF", qiroGDSTransportTypeEmbedded, nullptr, value);
//   SaveRasterData(value, target, true, element);   // on the other side
#pragma once

#include "platform/geodatabase/dataelement.h"
#include "platform/gp/servicevalues.h"
#include "platform/text/filesystempath.h"

namespace qiro {

struct IRaster;
struct ISpatialReference;

namespace GPServerUtil {

// Write the value's file to the target, or fetch it there, and describe it. A value by a local path is that
// file, which is right for a client's own values; what clients sent goes through 'GetInputValue'. The
// raster's target takes the ending of its format.
HRESULT SaveRasterData(IGPRasterData* value, FileSystemPath& target, bool openAfterSaving,
                       IDataElement** element);
HRESULT SaveDataFile(IGPDataFile* value, FileSystemPath& target, IDataElement** element);

// Fills a value from a layer or dataset: a TIFF file in the folder, in another spatial reference if one is
// given. The layer and its raster stay as they are; embedded, the file goes again. An empty input changes
// nothing.
HRESULT LoadRasterData(IGPValue* input, const wchar_t* folder, const wchar_t* fileName, const wchar_t* format,
                       qiroGDSTransportType type, ISpatialReference* reference, IGPRasterData* value);
HRESULT LoadDataFile(IGPValue* input, qiroGDSTransportType type, IGPDataFile* value);

HRESULT ProjectRaster(IRaster* raster, ISpatialReference* reference, IGPValue* unused);  // S_FALSE: it has it
// 0 when data must be projected from one to the other.
std::int32_t CheckSpatialReference(ISpatialReference* current, ISpatialReference* wanted);

}  // namespace GPServerUtil
}  // namespace qiro
