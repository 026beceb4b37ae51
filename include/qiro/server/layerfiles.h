// Results as files that people open elsewhere: KMZ files and layer packages.
#pragma once

#include "platform/gp/servicevalues.h"
#include "platform/text/bstring.h"

namespace qiro {

struct ILayer;

namespace GPServerUtil {

// Replaces the features and rasters among the values by files in the output folder. The format is "KML" or
// "LPK"; others change nothing. What only names a service layer stays.
HRESULT ProcessFormat(IGPValues* values, const BString& format, IPropertySet* properties, String& outputDir);
HRESULT ProcessKMLFormat(IGPValues* values, IPropertySet* properties, String& outputDir);
HRESULT ProcessLayerPackageFormat(IGPValues* values, IPropertySet* properties, String& outputDir);

// S_FALSE for a value without features or a file.
HRESULT CreateLayerFromRecordSet(IGPFeatureRecordSetLayer* value, ILayer** layer);
HRESULT CreateLayerFromRasterData(IGPRasterDataLayer* value, ILayer** layer);

// The file is written to the path and described by a value.
HRESULT LayerToKML(ILayer* layer, IPropertySet* properties, const wchar_t* path, IGPValue** file);
HRESULT LayerToLayerPackage(ILayer* layer, IPropertySet* properties, const wchar_t* path, IGPValue** file);

}  // namespace GPServerUtil
}  // namespace qiro
