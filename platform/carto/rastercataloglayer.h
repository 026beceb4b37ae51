// A layer of images that a table names, a row each: IMAGE is the path, absolute or as seen from the table's
// folder, and XMIN, YMIN, XMAX and YMAX are the image's box.
//
//   const auto layer = create<IDataLayer>(CLSID_RasterCatalogLayer);
//   RETURN_IF_FAILED(layer->put_DataSourceName(nameOfTheTable));
#pragma once

#include "platform/carto/layerkinds.h"

namespace qiro {

// ILayer, IRasterCatalogLayer, IDataLayer, ITableDefinition, ITableSelection, IClone, IPersistStream
inline constexpr CLSID CLSID_RasterCatalogLayer = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B561}"_guid;

}  // namespace qiro
