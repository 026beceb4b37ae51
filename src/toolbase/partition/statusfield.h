// The fields in which a partition class keeps how far a run is: STATUS, and MACHINE_NAME where the class has
// it.
#pragma once

#include "platform/geodatabase/table.h"

namespace qiro {

// Throws when the class has other content in them, which a run would overwrite.
void checkStatusFields(IFeatureClass* partitions);

}  // namespace qiro
