// Data on its way into a package by the path that names it, as tools and scripts do.
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// The copy of data that an element names: a dataset, a file, a folder or a whole workspace. Empty where only
// a warning was told. `path` is the data's own.
String packData(PackageRun& run, const String& path);

// What data is called that is not here: as if it lay in the package. Where it was is nobody's business there.
String placeOfMissing(const PackageRun& run, const String& path);

}  // namespace qiro::consolidation
