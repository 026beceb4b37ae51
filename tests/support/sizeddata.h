// Datasets that are told from each other by their size: so many rows, or columns of a raster.
#pragma once

#include "platform/geodatabase/place.h"

namespace qiro::test {

void writeSized(const Place& place, DataKind kind, int size);
// As tools do it: rasters make room for themselves.
void replaceSized(const Place& place, DataKind kind, int size);
int sizeOf(const Place& place);  // -1 for nothing

}  // namespace qiro::test
