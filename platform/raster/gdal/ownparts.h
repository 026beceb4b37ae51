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

// Where an ".img" has its cells, if not in itself. Others may have theirs there, too: "new.img" is a copy of "dem.img"
// that goes on naming "dem.ige". So a copy needs the file, and it goes with no other raster than the one of its name.
std::wstring cellsNamedBy(DatasetHandle dataset);

// By its short name, as "HFA".
bool isReadBy(DatasetHandle dataset, const char* driver);

}  // namespace qiro::raster
