// The files that a raster is kept in, out of all that its driver reads with it.
//
// What a file is and how it is called tells whose it is, not who names it: an ".img" names the files with its other
// cells, and so does an ".aux" that old programs left beside any raster. Whoever prepared one might name any file
// there, and what belongs to a raster is renamed, replaced and deleted with it.
#pragma once

#include <string>
#include <vector>

#include "platform/raster/gdal/datasets.h"

namespace qiro::raster {

// The raster itself first.
std::vector<std::wstring> ownPartsOf(DatasetHandle dataset);

// By its short name, as "HFA".
bool isReadBy(DatasetHandle dataset, const char* driver);

}  // namespace qiro::raster
