// What data a map uses: sources of layers and tables, what is joined to them and related, and networks.
//
// Recorded before anything is copied, in PackageRun::maps, each time that something uses it. What cannot be read
// is passed over: who copies it will be told.
#pragma once

#include "platform/carto/map.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// A layer with its members, a standalone table, or the name of a dataset.
void recordInputs(PackageRun& run, IUnknown* item);

// Whole geodatabases and folders that what was recorded needs as they are.
void packWorkspacesOfInputs(PackageRun& run);

}  // namespace qiro::consolidation
