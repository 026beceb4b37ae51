// Relationships of packaged tables: they come along when both of their tables did.
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// For the end of a run, when all tables are there. What cannot be made is told.
void copyRelationships(PackageRun& run);

}  // namespace qiro::consolidation
