// Rasters and raster catalogs on their way into the package.
#pragma once

#include "platform/raster/raster.h"
#include "src/consolidation/packagerun.h"
#include "src/consolidation/source.h"

namespace qiro::consolidation {

// A raster or raster catalog, cut to the options' extent. `convert`: it goes into the target's geodatabase,
// else as files into its common-data folder. `name`: what it is called there. Null, after a warning, where
// only schemas are copied.
ComPtr<IDataset> copyRaster(PackageRun& run, const Source& source, Target& target, const String& name,
                            bool convert);

// After the table of an old raster catalog was copied: the images that its rows name come along, into
// "images" beside the copy, and the rows name these.
void copyImagesOfCatalog(PackageRun& run, ITable& source, ITable& copy);

}  // namespace qiro::consolidation
