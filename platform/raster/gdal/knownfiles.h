// Opens a raster that looks at nothing else beside it than the files that it is told of.
//
//   char* names[] = {"a.tif", "a.tif.aux.xml", nullptr};
//   Dataset dataset = openAmong(names, "/maps/a.tif", GDAL_OF_RASTER, drivers);  // reads no "a_metadata.txt"
#pragma once

#include <string>

#include "platform/raster/gdal/datasets.h"

namespace qiro::raster {

// Null when no driver can open it. Without names, drivers look for themselves.
Dataset openAmong(char** names, const std::string& file, unsigned flags, char** drivers);

}  // namespace qiro::raster
