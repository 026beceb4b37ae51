// Files that tools and toolboxes name beside their data: help pages with what these show, and layer files
// that say how an output is drawn. Each has one copy in the package, whoever names it.
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Both answer the copy's path; empty, after a warning, when there is none. What lies at an address stays
// there.
String packSymbology(PackageRun& run, const String& path);
String packHelp(PackageRun& run, const String& path);

// For a page or a description that has its copy already: the pictures, style sheets and pages that it names
// come along when they lie in the toolbox's folder. Others are named by a warning.
void packWhatItShows(PackageRun& run, const String& page, const String& copy);

}  // namespace qiro::consolidation
