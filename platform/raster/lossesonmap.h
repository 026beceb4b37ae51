// What the copy at hand tells (platform/com/losses.h) of cells that come to the map of another system. `cells` are
// those of the source, or the part of them that is wanted; `wanted` those of the copy.
#pragma once

#include "platform/raster/cellgrid.h"

namespace qiro::raster {

// A source in which no cell of the copy has its centre is lost.
// Near a pole, or far from where it is meant to be used, a system may have no places. Who gave an extent that leaves
// out more knows that the rest is missing.
void tellLeftOut(const CellGrid& cells, const CoordinateSystem* from, const CellGrid& wanted,
                 const CoordinateSystem* to);
// A copy may be far larger than its source: because it lies across the ends of its map and is as wide as that, or where
// the map stretches it.
void tellGrown(const CellGrid& cells, const CoordinateSystem* from, const CellGrid& wanted,
               const CoordinateSystem* to);

}  // namespace qiro::raster
