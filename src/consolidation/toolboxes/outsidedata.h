// Toolboxes, scripts and stored results that go along as they are, with the folder that is packed.
#pragma once

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// Toolboxes, also those of Python, stored results and scripts.
bool isToolFile(const String& path);

// Names in warnings what the file uses from outside of the folder: that stays here.
void tellWhatStays(PackageRun& run, const String& file);

}  // namespace qiro::consolidation
