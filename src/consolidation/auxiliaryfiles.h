// What an image service has beside its raster: an elevation model, a reference image, raster types and
// functions. They come along, and "auxfilesinfo.xml" says where they are.
#pragma once

#include "platform/com/propertyset.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// `service`: the service's properties. `isRasterInPackage`: whether the raster itself was copied.
void copyAuxiliaryFiles(PackageRun& run, IPropertySet& service, bool isRasterInPackage);

}  // namespace qiro::consolidation
