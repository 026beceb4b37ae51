// Some formats take cells from other files, wherever they lie, and some drivers find more than they were told of. Whoever
// sends such a raster would be shown what lies there. So each is asked before its cells are read.
#pragma once

#include <string>

namespace qiro::raster {

// All throw for a raster that is led out of its own files. Errors name `path`.

// NetCDF files; throws also for one that is of no kind that is known here.
void refuseCellsElsewhere(const std::wstring& file, const std::wstring& path);
// MRF files.
void refuseNamesElsewhere(const std::wstring& file, const std::wstring& path);
// IMAGINE files: the drivers, a list of the library below, open the raster once more.
void refuseForeignFinds(const std::wstring& file, const std::wstring& path, char** drivers);

}  // namespace qiro::raster
