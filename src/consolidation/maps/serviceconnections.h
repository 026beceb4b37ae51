// The connections of a map service's definition, one by one: each leads to data that is copied, and to the copy
// from then on.
#pragma once

#include "platform/carto/map.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// For what the layers of a definition have not taken along themselves (layercopy.h), which know more of their
// data: fields, keys and conditions. Connections into the package stay, and those to data that nobody finds.
void packConnections(PackageRun& run, IMapDocument& definition);

}  // namespace qiro::consolidation
