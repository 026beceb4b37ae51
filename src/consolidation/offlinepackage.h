// The last step of a package of a map that works offline: unused fields go, and tables tell where each dataset came from.
#pragma once

#include "platform/geodatabase/table.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// For the end of a run, when all is known that names fields. What fails is told in a warning; what leaves a
// dataset damaged is thrown.
void finishOfflinePackage(PackageRun& run);

// Writes a dataset anew, in its place, without some of its fields, if the options ask for that. All else that belongs to
// it stays, and so do the ids of its rows: others may refer to them.
void trimDataset(PackageRun& run, IDataset& dataset, const StringArray& unusedFields);

}  // namespace qiro::consolidation
