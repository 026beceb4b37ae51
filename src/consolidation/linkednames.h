// Data that has several names here, since links lead to it, is copied once. What scripts put together may lead to
// any of the names: at the end it has all of them in the package, too.
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Whether the copy of what lies at a path will also lie where that path leads to in the package.
bool noteName(PackageRun& run, const String& path, const String& copy);
// Scripts go through it, or read what lies there. Links are copied as what they lead to: a folder that comes along by
// two names has its data twice, and a warning says so at the end.
void noteFolder(PackageRun& run, const String& folder);
// When the copies are whole.
void copyToNames(PackageRun& run);

}  // namespace qiro::consolidation
