// The shape of a partition as a tool gets it: in the coordinate system of the tool's output.
#pragma once

#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"

namespace qiro {

// Null for one that cannot be read. Throws.
ComPtr<IGeometry> shapeIn(IFeature& partition);

// Edges run there as on the partitions' own map, and have a vertex wherever a neighbour has a corner. So
// partitions that share an edge share it there, too, whatever their sizes. One across 180 degrees is the area that is
// meant. Throws.
ComPtr<IGeometry> partitionIn(ISpatialReference* reference, IGeometry* partition, IFeatureClass* partitions);

}  // namespace qiro
