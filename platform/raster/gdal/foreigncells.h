// Files of several rasters may take cells from other files of the machine. Whoever sends such a file would be shown
// what lies there.
#pragma once

#include <string>

namespace qiro::raster {

// Throws for such a file, and for one that is of no kind that is known here. Errors name `path`.
void refuseCellsElsewhere(const std::wstring& file, const std::wstring& path);

}  // namespace qiro::raster
