// The beginning of NetCDF files of the older kind, which tells how many dimensions, attributes and variables there are. The
// library that reads them believes that, takes the memory for it, and ends the program where there is not so much.
#pragma once

#include <string>

namespace qiro::raster {

// Whether the file is of that kind. Throws for one that announces more than it has; errors name `path`.
bool hasOlderHeader(const std::string& file, const std::wstring& path);

}  // namespace qiro::raster
