// The formats in which a layer leaves the service as a file.
#pragma once

#include "platform/carto/layer.h"
#include "platform/gp/servicevalues.h"
#include "platform/text/string.h"

namespace qiro {

struct LayerFormat {
  const wchar_t* name;
  const wchar_t* extension;
  HRESULT (*write)(ILayer* layer, IPropertySet* properties, const wchar_t* path, IGPValue** file);
};
const LayerFormat* layerFormatNamed(const String& name);  // null for none
extern const LayerFormat kKml, kPackage;

// A new file in the folder, under the first free name, as a value. Throws.
ComPtr<IGPValue> layerFile(const LayerFormat& format, ILayer& layer, const String& baseName,
                           IPropertySet* properties, const String& folder, qiroGDSTransportType transport);

}  // namespace qiro
